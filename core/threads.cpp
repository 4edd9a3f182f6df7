#include "core/threads.hpp"

#include <pthread.h>
#include <sched.h>
#include <unistd.h>
#include <xmmintrin.h>

#include <algorithm>
#include <atomic>
#include <exception>
#include <memory>
#include <mutex>
#include <new>
#include <thread>
#include <utility>

#include "base/export.hpp"
#include "core/control.hpp"
#include "core_api/sync.hpp"
#include "core_api/threads.hpp"

namespace qel::threads {
namespace {

std::atomic<int32_t> chosen_count{0};  // 0: as many as there are processors
std::atomic<int32_t> processors{0};    // 0: not counted yet
thread_local bool within_task = false;

// The calls at work that may use threads, but for those within others.
std::atomic<int64_t> calls{0};
thread_local bool within_call = false;
struct Counted {
  const bool counts = !within_call && !within_task;
  Counted() {
    if (counts) within_call = true, ++calls;
  }
  ~Counted() {
    if (counts) within_call = false, --calls;
  }
};

void call(const Task& task, int64_t i) {
  const bool outer = std::exchange(within_task, true);
  task(i);
  within_task = outer;
}

// The processors that the process may use, whatever the calling thread may. False when unknown.
bool find_processors(cpu_set_t& own) { return !sched_getaffinity(getpid(), sizeof own, &own); }

// A new thread is bound to where its caller is, but will serve others, too.
void leave_caller() {
  cpu_set_t all, own;
  if (!find_processors(all) || sched_getaffinity(0, sizeof own, &own)) return;
  CPU_OR(&all, &all, &own);
  sched_setaffinity(0, sizeof all, &all);
}

// Waits until it is given a task, and is free again when that is done.
struct alignas(64) Worker {  // a cache line, which both sides watch
  enum : int32_t { free, called, at_work };
  std::atomic<int32_t> state{free};
  unsigned mode = 0;  // the caller's, for rounding and subnormals; then also what was raised
  const Task* task = nullptr;
  int64_t index = 0;
  Worker* next = nullptr;  // of the same call, or of those without work

  // In the one order of all: a weaker store could come after the look for sleepers.
  void change_to(int32_t next) {
    state.store(next);
    state.notify_one();
  }
  void serve() {
    leave_caller();
    for (;;) {
      core::await_change(state, free);
      if (int32_t old = called; !state.compare_exchange_strong(old, at_work)) continue;
      _mm_setcsr(mode);
      call(*task, index);
      mode = _mm_getcsr();
      change_to(free);
    }
  }
  void give(const Task& work, int64_t i) {
    task = &work, index = i, mode = _mm_getcsr();
    change_to(called);
  }
  // One that has not come yet may be called off: others can want its processor for long.
  void finish(bool may_stay_away) {
    int32_t now = called;
    if (may_stay_away && state.compare_exchange_strong(now, free)) return;
    while ((now = state) != free) core::await_change(state, now);
    _mm_setcsr(_mm_getcsr() | (mode & _MM_EXCEPT_MASK));
  }
};

// Null when the system refuses another thread.
Worker* make_worker() {
  std::unique_ptr<Worker> worker(new (std::nothrow) Worker);
  try {
    if (worker) std::thread(&Worker::serve, worker.get()).detach();
  } catch (const std::exception&) {
    return nullptr;
  }
  return worker.release();
}

// Workers in a list, which needs no memory of its own.
struct Team {
  Worker* first = nullptr;

  void add(Worker* worker) { worker->next = std::exchange(first, worker); }
  Worker* remove() { return std::exchange(first, first->next); }
};

// Idle workers. Their number grows to what was once needed at a time; they live as long as the
// process, so neither they nor the list are ever destroyed.
struct Pool {
  std::mutex lock;
  Team idle;

  // False with fewer than n when there are no more threads.
  bool take(int64_t n, Team& team) {
    {
      const std::lock_guard hold(lock);
      for (; n > 0 && idle.first; --n) team.add(idle.remove());
    }
    for (; n > 0; --n)
      if (Worker* const worker = make_worker())
        team.add(worker);
      else
        return false;
    return true;
  }
  void put_back(Team team) {
    const std::lock_guard hold(lock);
    while (team.first) idle.add(team.remove());
  }
};
constinit Pool pool;

// The child of a fork has none of the workers, and perhaps other processors.
void begin_anew() {
  std::construct_at(&pool);
  processors = 0;
  calls = within_call;
}
const int forks = pthread_atfork(nullptr, nullptr, begin_anew);

int32_t count_processors() {
  int32_t known = processors.load(std::memory_order_relaxed);
  if (known) return known;
  cpu_set_t own;
  known = find_processors(own) ? CPU_COUNT(&own) : std::thread::hardware_concurrency();
  return processors = std::max(known, 1);
}

// task(0) here, the others by the team, or by none if task(0) may do for them all.
void run_with(const Team& team, const Task& task, bool may_stay_away) {
  int64_t i = 0;
  for (Worker* worker = team.first; worker; worker = worker->next) worker->give(task, ++i);
  call(task, 0);
  for (Worker* worker = team.first; worker; worker = worker->next) worker->finish(may_stay_away);
}

}  // namespace

int64_t count() {
  const int32_t chosen = chosen_count.load(std::memory_order_relaxed);
  return chosen > 0 ? chosen : count_processors();
}

int64_t count_now() {
  if (within_task) return 1;
  const int64_t most = count(), all = std::max<int64_t>(most, count_processors());
  return std::clamp<int64_t>(all / (calls + !within_call), 1, most);
}

bool run_together(int64_t n, const Task& task) {
  if (n <= 0) return true;
  const Counted counted;
  Team team;
  const bool complete = pool.take(n - 1, team);
  if (complete) run_with(team, task, false);
  pool.put_back(team);
  return complete;
}

void run(int64_t n, const Task& task) {
  std::atomic<int64_t> next{0};
  const auto share = [&](int64_t) {
    for (int64_t i; (i = next.fetch_add(1, std::memory_order_relaxed)) < n;) task(i);
  };
  const int64_t members = std::clamp<int64_t>(n, 1, count_now());
  const Counted counted;
  if (members < 2) return share(0);
  Team team;
  pool.take(members - 1, team);  // fewer do it as well
  run_with(team, share, true);
  pool.put_back(team);
}

}  // namespace qel::threads

QEL_EXPORT void qel_core_set_threads(int32_t count) { qel::threads::chosen_count = count; }

QEL_EXPORT int32_t qel_core_get_threads() { return static_cast<int32_t>(qel::threads::count()); }

QEL_EXPORT int32_t qel_serv_max_threads() {
  return static_cast<int32_t>(qel::threads::count_now());
}

QEL_EXPORT void qel_pdepl_pl_get_max_thread(int64_t* count, int64_t* status) {
  *count = qel::threads::count();
  *status = 0;
}

QEL_EXPORT int32_t qel_serv_run_threads(int64_t n,
                                        int32_t (*worker)(int64_t i, int64_t n, void* record),
                                        void* record) {
  std::atomic<int32_t> failure{0};
  const auto task = [&](int64_t i) {
    int32_t none = 0;
    if (const int32_t status = worker(i, n, record)) failure.compare_exchange_strong(none, status);
  };
  return qel::threads::run_together(n, task) ? failure.load() : -1;
}

QEL_EXPORT void qel_conv_do_parallel(void (*worker)(int32_t i, int32_t n, void* record),
                                     void* record) {
  const int32_t n = qel_serv_max_threads();
  qel::threads::run(n, [=](int64_t i) { worker(static_cast<int32_t>(i), n, record); });
}
