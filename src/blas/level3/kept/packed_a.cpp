// GEMM with an op(A) that is packed once and serves many products, for single threads and for teams
// that share the work of each product.

#include <memory>
#include <utility>

#include "blas/level3/blocked/panels.hpp"
#include "blas/level3/gemm.hpp"
#include "blas/level3/kept/team.hpp"
#include "blas/scale.hpp"
#include "core_api/memory.hpp"
#include "core_api/mode.hpp"

namespace qel {
namespace {

// Each phase reads what it needs and no more.
template <class T>
struct Arguments {
  const char *transa, *transb;
  const int64_t *m, *n, *k;
  const T *alpha, *a;
  const int64_t* lda;
  const T* b;
  const int64_t* ldb;
  const T* beta;
  T* c;
  const int64_t* ldc;

  Op opa() const { return decode_op(*transa, Op::transpose); }
  Op opb() const { return decode_op(*transb, Op::transpose); }
  int64_t row_distance() const { return is_transposed(opa()) ? *lda : 1; }  // of op(A)
};

// A thread in its team. A single thread is a team of one.
struct Member {
  int64_t thread = 0, threads = 1;
  TeamBarrier* barrier = nullptr;
  bool leads() const { return thread == 0; }
  void meet() const { team_barrier(barrier, thread, threads); }
};

struct Release {
  void operator()(void* block) const { core::qel_serv_deallocate(block); }
};
template <class T>
using Panel = std::unique_ptr<T[], Release>;
template <class T>
Panel<T> allocate(int64_t count) {
  return Panel<T>(static_cast<T*>(core::qel_serv_allocate(count * sizeof(T), 128)));
}

template <class T>
int64_t block_columns(int64_t n) {
  constexpr int64_t tile = tile_columns<T>;
  return std::clamp(round_up(n, tile), tile, most_columns<T>);
}

// The packed op(A) of one team.
template <class T>
class GemmPackedARecord {
 public:
  // Room for an op(A) of m by k.
  bool obtain(int64_t m, int64_t k) {
    most_m_ = m;
    most_k_ = k;
    panel_ = allocate<T>(std::max<int64_t>(m * k, 1));
    return panel_ != nullptr;
  }

  int64_t pack(const Arguments<T>& x, const Member& member) {
    const int64_t m = *x.m, k = *x.k;
    if (!panel_ || m > most_m_ || k > most_k_) return 1;
    if (member.leads()) lock_alone();
    member.meet();
    const auto [first, count] = partition_blocks(member.thread, member.threads, m, tile_rows<T>);
    qel::pack<T, tile_rows<T>>(k, count, x.a + first * x.row_distance(), *x.lda, *x.alpha,
                               panel_.get() + first * k, is_transposed(x.opa()),
                               is_conjugated(x.opa()));
    member.meet();
    if (member.leads()) {
      key_a_ = x.a, key_m_ = m, key_k_ = k, key_lda_ = *x.lda, key_transa_ = *x.transa;
      core::qel_serv_unlock(&lock_);
    }
    return 0;
  }

  // C := (packed A) * op(B) + beta * C; 1 when another A is packed, and C is as it was.
  int64_t compute(const Arguments<T>& x, const Member& member, T* b_panel) {
    if (!panel_ || !b_panel) return 1;
    if (member.leads()) enter();
    member.meet();
    const int64_t row = row_of(x);
    member.meet();  // before the key may change
    if (row >= 0) multiply_rows(x, row, member, b_panel);
    if (member.leads()) leave();
    return row < 0;
  }

  void invalidate() {
    lock_alone();
    key_a_ = nullptr;
    core::qel_serv_unlock(&lock_);
  }

 private:
  // Whoever packs or invalidates holds the lock; whoever computes is counted.
  void lock_alone() {
    const auto alone = [this] { return readers_.load(std::memory_order_acquire) == 0; };
    for (;;) {
      core::qel_serv_lock(&lock_);
      if (alone()) return;
      core::qel_serv_unlock(&lock_);
      wait_until(alone);
    }
  }
  void enter() {
    core::qel_serv_lock(&lock_);
    ++readers_;
    core::qel_serv_unlock(&lock_);
  }
  void leave() { --readers_; }

  // The packed row that the op(A) of a call begins with, or -1 when the panel does not hold it as
  // whole panels.
  int64_t row_of(const Arguments<T>& x) const {
    if (!key_a_ || *x.k != key_k_ || *x.lda != key_lda_ || *x.transa != key_transa_) return -1;
    const int64_t bytes = reinterpret_cast<intptr_t>(x.a) - reinterpret_cast<intptr_t>(key_a_);
    const int64_t unit = x.row_distance() * sizeof(T) * tile_rows<T>;
    if (bytes < 0 || bytes % unit) return -1;
    const int64_t row = bytes / unit * tile_rows<T>, end = row + *x.m;
    return end == key_m_ || (end < key_m_ && *x.m % tile_rows<T> == 0) ? row : -1;
  }

  // Each thread computes its own rows of C; the leader packs B for all.
  void multiply_rows(const Arguments<T>& x, int64_t row, const Member& member, T* b_panel) const {
    const int64_t n = *x.n, k = *x.k, ldc = *x.ldc, width = block_columns<T>(n);
    const auto [first, count] = partition_blocks(member.thread, member.threads, *x.m, tile_rows<T>);
    const T* const a = panel_.get() + (row + first) * k;
    T* const c = x.c + first;
    const bool overwrite = is_zero(*x.beta), strict = core::is_strict();
    const bool across = !is_transposed(x.opb());
    if (!is_one(*x.beta) && (!overwrite || k < 1)) scale(count, n, *x.beta, c, ldc);
    for (int64_t j = 0; j < n && k > 0; j += width) {
      const int64_t columns = std::min(width, n - j);
      if (member.leads())
        qel::pack<T, tile_columns<T>>(k, columns, x.b + j * (across ? *x.ldb : 1), *x.ldb, T{1},
                                      b_panel, across, is_conjugated(x.opb()));
      member.meet();
      multiply(count, columns, k, a, b_panel, !overwrite, strict, c + j * ldc, ldc);
      member.meet();
    }
  }

  Panel<T> panel_;
  int64_t most_m_ = 0, most_k_ = 0;
  const T* key_a_ = nullptr;  // null: nothing is packed
  int64_t key_m_, key_k_, key_lda_;
  char key_transa_;
  int32_t lock_ = 0;
  std::atomic<int64_t> readers_{0};
};

// What a handle stands for. The records of the teams lie behind it.
template <class T>
struct PackedA {
  int64_t teams, b_count, b_size;
  Panel<T> b_panels;  // shared by the threads of a team

  GemmPackedARecord<T>* record(int64_t team) {
    return reinterpret_cast<GemmPackedARecord<T>*>(this + 1) + team;
  }
  T* b_panel(int64_t index) const {
    return b_panels && 0 <= index && index < b_count ? b_panels.get() + index * b_size : nullptr;
  }
};

template <class T>
PackedA<T>* make(int64_t teams) {
  void* const memory =
      core::qel_serv_allocate(sizeof(PackedA<T>) + teams * sizeof(GemmPackedARecord<T>), 128);
  if (!memory) return nullptr;
  auto* const packed = new (memory) PackedA<T>{.teams = teams};
  std::uninitialized_value_construct_n(packed->record(0), teams);
  return packed;
}

template <class T>
void destroy(PackedA<T>* packed) {
  std::destroy_n(packed->record(0), packed->teams);
  std::destroy_at(packed);
  core::qel_serv_deallocate(packed);
}

template <class T>
void multiply_without(const Arguments<T>& x, const Member& member) {
  const auto [first, count] = partition_range(member.thread, member.threads, *x.m);
  if (count > 0)
    gemm<T>({x.opa(), x.opb(), count, *x.n, *x.k, *x.alpha, x.a + first * x.row_distance(), *x.lda,
             x.b, *x.ldb, *x.beta, x.c + first, *x.ldc});
}

// Null for a single thread. Each phase reads what it needs and no more.
struct Team {
  const int64_t *index, *teams, *b_panel, *b_panels;
};

template <class T>
int64_t create(const Arguments<T>& x, PackedA<T>** handle, const Team* team) {
  if (team && *team->index) return !*handle;  // the team before has done it
  *handle = make<T>(team ? *team->teams : 1);
  if (!*handle) return 1;
  PackedA<T>& packed = **handle;
  bool complete = true;
  for (int64_t t = 0; t < packed.teams; ++t)
    complete = complete && packed.record(t)->obtain(*x.m, *x.k);
  if (team) {
    packed.b_count = *team->b_panels;
    packed.b_size = std::max<int64_t>(*x.k, 1) * most_columns<T>;
    packed.b_panels = allocate<T>(packed.b_count * packed.b_size);
    complete = complete && packed.b_panels;
  } else if (!complete) {
    destroy(std::exchange(*handle, nullptr));
  }
  return !complete;
}

// A team takes a panel for B that was made for it, a single thread gets one for the call.
template <class T>
int64_t compute(const Arguments<T>& x, const PackedA<T>* packed, GemmPackedARecord<T>* record,
                const Team* team, const Member& member) {
  Panel<T> own;
  if (record) {
    if (!team) own = allocate<T>(std::max<int64_t>(*x.k, 1) * block_columns<T>(*x.n));
    T* const b_panel = team ? packed->b_panel(*team->b_panel) : own.get();
    if (record->compute(x, member, b_panel) == 0) return 0;
  }
  multiply_without(x, member);
  return 1;
}

template <class T>
int64_t run(const Arguments<T>& x, GemmInternalPhase phase, void** slot, const Team* team,
            const Member& member) {
  using Phase = GemmInternalPhase;
  const bool for_one =
      phase == Phase::create || phase == Phase::invalidate || phase == Phase::destroy;
  if (for_one && !member.leads()) return 0;
  const auto handle = reinterpret_cast<PackedA<T>**>(slot);
  PackedA<T>* const packed = handle && phase != Phase::create ? *handle : nullptr;
  GemmPackedARecord<T>* const record = packed ? packed->record(team ? *team->index : 0) : nullptr;
  switch (phase) {
    case Phase::create:
      return handle ? create(x, handle, team) : 1;
    case Phase::pack:
      return record ? record->pack(x, member) : 1;
    case Phase::compute:
      return compute(x, packed, record, team, member);
    case Phase::invalidate:
      if (record) record->invalidate();
      return !record;
    case Phase::destroy:
      if (record) destroy(std::exchange(*handle, nullptr));
      return !record;
    case Phase::query:
      return !record || !team;
    default:
      return 1;
  }
}

}  // namespace
}  // namespace qel

#define GEMM_ARGUMENTS(T)                                                                       \
  const char *transa, const char *transb, const int64_t *m, const int64_t *n, const int64_t *k, \
      const T *alpha, const T *a, const int64_t *lda, const T *b, const int64_t *ldb,           \
      const T *beta, T *c, const int64_t *ldc, const qel::GemmInternalPhase *phase, void **handle
#define PACKED_A(p, T)                                                                         \
  QEL_EXPORT int64_t qel_blas_avx2_x##p##gemm_internal(GEMM_ARGUMENTS(T)) {                    \
    return qel::run<T>({transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc}, *phase, \
                       handle, nullptr, {});                                                   \
  }                                                                                            \
  QEL_EXPORT int64_t qel_blas_avx2_x##p##gemm_internal_team(                                   \
      GEMM_ARGUMENTS(T), const int64_t* index, const int64_t* teams, const int64_t* b_panel,   \
      const int64_t* b_panels, const int64_t* thread, const int64_t* threads,                  \
      qel::TeamBarrier* barrier) {                                                             \
    if (!thread || !threads || !barrier) return 1;                                             \
    const qel::Team team{index, teams, b_panel, b_panels};                                     \
    return qel::run<T>({transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc}, *phase, \
                       handle, &team, {*thread, *threads, barrier});                           \
  }
QEL_FOR_SDCZ(PACKED_A)
