/*
 * Makes plans and runs them. Making one checks the settings, builds the lines that the dimensions
 * need and lays out a route for each direction, with the kernels and work sizes of its passes.
 * Running one picks the route by direction and placement, then hands it with typed pointers to a
 * Call, which divides one block of memory among threads and starts a Worker on each. A plan is
 * only read while it runs, and what a run changes lies in its Call, its block and the caller's
 * arrays. Large real transforms backward may take an extra complex transform first and use the
 * output as their work array.
 */
#include "dft/plan/plan.hpp"

#include "core_api/memory.hpp"
#include "core_api/threads.hpp"
#include "dft/line/engine.hpp"
#include "dft/plan/worker.hpp"

namespace qel::dft {
namespace {

// ---- what takes the lines of a pass ----

// Tiny rows with separate parts have to be copied anyway: any number of them goes in company, which
// can change the bits.
bool wants_company(const DftConfig& c, const Pass& p) {
  // A pass without other axes has one entry of count 1 with both steps 0, so a nonzero step tells
  // that there is another axis to take lines from.
  return is_separate(c) && p.way == Pass::rows && p.n < longest_tiny &&
         (p.over[0].in || p.over[0].out);
}

// Dense lines and crowded ones have better kernels.
template <class C>
TinyLines find_tiny_lines(const Pass& p, Dir dir, bool is_real) {
  if (is_real)
    return dir == Dir::forward ? tiny_lines<Real<C>, C>(p, dir) : tiny_lines<C, Real<C>>(p, dir);
  const bool is_dense = p.way == Pass::rows && p.in == 1 && p.out == 1;
  // An empty result leaves p.tiny unset, and the pass goes to the ordinary engine.
  if (is_dense && ShortLine<C>::serves(p.n)) return {};
  // The bitwise or of two steps is divisible by just those powers of two that divide both: 64 | 96
  // is 96, a multiple of 32 but not of 64.
  if (p.way == Pass::columns && crowded(p.n + p.n / 2, (p.in | p.out) * sizeof(C))) return {};
  return tiny_lines<C, C>(p, dir);
}

template <class C>
size_t work_for(const Pass& p, bool is_real) {
  const bool by_rows = p.way == Pass::rows;
  if (is_real) return by_rows ? Worker<C>::real(p).row_bytes() : Worker<C>::real(p).work_bytes;
  return by_rows ? Worker<C>::line(p).engine->row_bytes() : Worker<C>::line(p).work_bytes;
}

// Completes what lay_out returns: it chooses the kernel of each pass and sizes the work array of
// one thread. That array is the largest line work of all passes plus the largest block, as passes
// take turns in it. Line works of 4096 and 1024 bytes with blocks of 0 and 8192 make 12288.
template <class C>
Route make_route(const DftConfig& c, const Lines& lines, Dir dir, bool in_place, int32_t threads,
                 bool is_in_output = false) {
  Route r = lay_out(c, lines, dir, in_place, threads, is_in_output);
  for (int k = r.first; k < r.levels; ++k) {
    Pass& p = r.pass[k];
    // The batch is an axis without a line and has no pass of its own.
    if (!p.line) continue;
    const bool real = is_real(c) && k == r.first;
    if (!is_separate(c)) p.tiny = find_tiny_lines<C>(p, dir, real);
    // This has to come before the sizes below, which depend on the way and the block.
    if (wants_company(c, p)) p.way = Pass::blocks, p.block = lines_of_block(p.n, sizeof(C));
    r.line_work = std::max(r.line_work, whole_lines(work_for<C>(p, real)));
    if (p.way != Pass::columns) r.work = std::max(r.work, Worker<C>::block_bytes(p, real));
  }
  r.work += r.line_work;
  return r;
}

// ---- one call ----

// All the input, without gaps.
template <class T>
void copy_input(const Axis* axis, int depth, T* in, T* copy) {
  // Goes from the outermost axis inwards and moves the lines of axis[0] whole. The steps called
  // out are the dense ones of the copy: counts of 4 and 3 have steps 1 and 4 there. The depth must
  // be at least 1.
  const Axis& a = axis[depth - 1];
  if (depth == 1) return move(a.count, 1, View<T*>{in, a.in, 0}, View<T*>{copy, a.out, 0});
  for (int64_t i = 0; i < a.count; ++i)
    copy_input(axis, depth - 1, in + i * a.in, copy + i * a.out);
}
template <class C>
void copy_input(const Axis* axis, int depth, Separate<C> in, Separate<C> copy) {
  copy_input(axis, depth, in.re, copy.re);
  copy_input(axis, depth, in.im, copy.im);
}
// A block with room for n elements.
template <class Data>
Data data_in(char* block, int64_t n) {
  if constexpr (std::is_pointer_v<Data>) {
    return reinterpret_cast<Data>(block);
  } else {
    // Separate parts share the block, n real parts first and the n imaginary ones right behind.
    auto* const parts = reinterpret_cast<Real<Dense<Data>>*>(block);
    return {parts, parts + n};
  }
}

// One execution, used once: run() sizes and divides the memory, may turn `in` to the copy, and
// then has every thread call work() on the same object, which is const for them.
template <class C, class In, class Out>
struct Call {
  const DftConfig& config;
  const Route& route;
  Dir dir;
  In in;
  Out out;
  Ends<C> ends = {};  // for a route through the output

  // A thread that has whole transforms to itself has a work array of its own.
  bool owns_middle() const {
    // A split beyond the axes that the middle array covers gives each thread whole transforms.
    // With a split inside them, threads fill and read the same array together, so there must be
    // just one.
    return route.split > (route.is_packed ? route.levels - 1 : route.top);
  }

  char* common = nullptr;  // the copy of the input, then a common work array
  size_t copy_bytes = 0, middle_bytes = 0, each = 0;
  char* own = nullptr;  // `each` bytes for every thread
  Barrier* barrier = nullptr;

  int32_t run() {
    copy_bytes = whole_lines(route.copy_length * sizeof(Dense<In>));
    middle_bytes = whole_lines(route.middle * sizeof(C));
    const int32_t threads =
        route.threads > 1 ? std::min(route.threads, core::qel_serv_max_threads()) : 1;
    const size_t shared = copy_bytes + (owns_middle() ? 0 : middle_bytes);
    each = route.work + (owns_middle() ? middle_bytes : 0);
    // With a copy of 4096 bytes, a middle of 8192 and 16384 of work, one thread needs 28672 bytes,
    // which fit into the local array. Four threads that share the middle need 77824, which are
    // allocated.
    const size_t bytes = shared + threads * each;

    alignas(64) char local[64 << 10];
    const core::Work<char> block(bytes > sizeof local ? bytes : 0, 64);
    common = bytes > sizeof local ? block.data : local;
    // A small call requests nothing and uses the local array, so it is a refusal that counts here,
    // not a null pointer.
    if (block.refused()) return no_memory;
    own = common + shared;
    // Has to be done before any thread starts, since results may overwrite the input in place.
    // From here on the steps in the route are those of the copy.
    if (route.copied) {
      const In copy = data_in<In>(common, route.copy_length);
      copy_input(route.copy, route.copied, in, copy);
      in = copy;
    }
    if (route.threads > 1) {
      Barrier gate(threads);
      barrier = &gate;
      const auto worker = [](int64_t i, int64_t n, void* record) -> int32_t {
        const Call& call = *static_cast<const Call*>(record);
        call.work({i, n, call.barrier});
        return ok;
      };
      // After -1 this thread does everything alone below, in the share of member 0 and without the
      // barrier, which ends with this scope.
      if (core::qel_serv_run_threads(threads, worker, this) != -1) return ok;
    }
    work({0, 1, nullptr});
    return ok;
  }

  void work(Member me) const {
    const DftConfig& c = config;
    char* const mine = own + me.index * each;
    char* const middle = owns_middle() ? mine + route.work : common + copy_bytes;
    const double scale = dir == Dir::forward ? c.forward_scale : c.backward_scale;
    const Worker<C> worker = {.route = route,
                              .dir = dir,
                              .scale = static_cast<Real<C>>(scale),
                              .me = me,
                              .split = me.count > 1 ? route.split : route.levels,
                              .work = mine,
                              .middle = route.middle ? reinterpret_cast<C*>(middle) : nullptr,
                              .ends = ends};
    // The types select the path: reals on both sides mean packed data in either direction, reals
    // only in the output mean a half spectrum going back. The rest, complex data in both
    // directions included, goes forward through the passes, with dir telling the sign.
    if constexpr (std::same_as<In, Real<C>*> && std::same_as<Out, Real<C>*>)
      worker.packed({c.packed_format, c.dims[0].length, c.rank > 1 ? c.dims[1].length : 1,
                     route.cells[0], route.cells[1]},
                    in, out);
    else if constexpr (std::same_as<Out, Real<C>*>)
      worker.backward(route.levels - 1, in, out);
    else
      worker.forward(route.levels - 1, in, out);
  }
};

template <class C, class In, class Out>
int32_t call(const DftConfig& c, const Route& route, Dir dir, void* in, void* out) {
  // Offsets count elements of the pointer's type: reals for R*, complex values for C*.
  return Call<C, In, Out>{c, route, dir, static_cast<In>(in) + route.in_offset,
                          static_cast<Out>(out) + route.out_offset}
      .run();
}

// Puts a zero behind the reals of each packed line in place.
template <class R>
void end_lines(int64_t n, const Route& route, R* out) {
  R* const end = out + route.out_offset + n * route.cells[0];
  for (int64_t t = 0; t < route.batch.count; ++t) end[t * route.batch.out] = 0;
}

template <class C>
int32_t call(const DftConfig& c, const Route& route, Dir dir, void* const* in, void* const* out) {
  using R = Real<C>;
  if (is_separate(c)) {
    const auto side = [](void* const* arrays, int64_t offset) {
      return Separate<C>{static_cast<R*>(arrays[0]), static_cast<R*>(arrays[1])} + offset;
    };
    return Call<C, Separate<C>, Separate<C>>{c, route, dir, side(in, route.in_offset),
                                             side(out, route.out_offset)}
        .run();
  }
  if (!is_real(c)) return call<C, C*, C*>(c, route, dir, *in, *out);
  if (route.is_packed) {
    const int32_t status = call<C, R*, R*>(c, route, dir, *in, *out);
    // For even n, cell n of the input holds the real part of value n / 2, so the zero can only be
    // written once the transform has read it.
    if (!status && dir == Dir::backward && c.rank == 1 && leaves_zero(c))
      end_lines(c.dims[0].length, route, static_cast<R*>(*out));
    return status;
  }
  if (dir == Dir::forward) return call<C, R*, C*>(c, route, dir, *in, *out);
  return call<C, C*, R*>(c, route, dir, *in, *out);
}

// Out of place, but with one array for both sides: the results begin where the input does.
template <class C>
int32_t run_over_input(const Plan& plan, Dir dir, void* const* arrays) {
  const DftConfig& c = plan.config;
  Route route = make_route<C>(c, plan.lines, dir, true, plan.threads);
  // The two sides may differ in type, so the common start is worked out in bytes. An offset of 3
  // in double precision is 24 bytes for reals or separate parts and 48 for complex values. The
  // offsets of the route are then cleared, or they would be added twice.
  const bool reads_parts =
      is_separate(c) || (is_real(c) && (dir == Dir::forward || route.is_packed));
  const int64_t offset =
      plan.route[(int)dir].in_offset * (reads_parts ? sizeof(Real<C>) : sizeof(C));
  route.in_offset = route.out_offset = 0;
  void* const begin[] = {static_cast<char*>(arrays[0]) + offset,
                         is_separate(c) ? static_cast<char*>(arrays[1]) + offset : nullptr};
  return call<C>(c, route, dir, begin, begin);
}

// A row of n reals has room for n / 2 complex values, but its half spectrum has one more: for n =
// 8, four of five fit. The last value of every row is therefore transformed first, along the other
// dimensions, into an array of its own. Its settings have a scale of 1, so only the main call
// scales.
template <class C>
int32_t run_through_output(const Plan& plan, void* in, void* out) {
  const LastValues& last = *plan.last_values;
  const Route& route = plan.route[(int)Dir::backward];
  const Axis& batch = route.batch;
  C* const from = static_cast<C*>(in) + route.in_offset;
  Real<C>* const to = static_cast<Real<C>*>(out) + route.out_offset;
  const core::Work<C> values(batch.count * last.count, 64);
  if (values.refused()) return no_memory;
  for (int64_t t = 0; t < batch.count; ++t)
    if (const int32_t status = call<C, C*, C*>(last.config, last.route, Dir::backward,
                                               from + t * batch.in, values.data + t * last.count))
      return status;
  return Call<C, C*, Real<C>*>{plan.config, route, Dir::backward, from, to, {values.data, to}}
      .run();
}

template <class C>
int32_t run(const Plan& plan, Dir dir, void* const* in) {
  const DftConfig& c = plan.config;
  const Route& route = plan.route[(int)dir];
  const auto is_given = [&](void* const* side) { return side[0] && (!is_separate(c) || side[1]); };
  if (!is_given(in)) return invalid;
  if (is_in_place(c)) return call<C>(c, route, dir, in, in);
  void* const* const out = in + (is_separate(c) ? 2 : 1);
  // A null output means the input array, so this comes before the test of the output. After it,
  // only the second pointer of separate parts can still be null.
  if (!*out || *out == *in) return run_over_input<C>(plan, dir, in);
  if (!is_given(out)) return invalid;
  return route.is_in_output ? run_through_output<C>(plan, *in, *out)
                            : call<C>(c, route, dir, in, out);
}

// The route is made anew for each call, but the lines are the plan's, found by the index of the
// dimension. So the precision and the lengths in c must agree with those the plan was made for.
template <class C>
int32_t run_as(const Plan& plan, const DftConfig& c, Dir dir, bool in_place, void* in, void* out) {
  const Route route = make_route<C>(c, plan.lines, dir, in_place, 1);
  const auto arrays = [&](void*& side) {
    // Separate parts already come as the address of two pointers; any other side becomes an array
    // of one, the parameter itself.
    return is_separate(c) ? static_cast<void**>(side) : &side;
  };
  return call<C>(c, route, dir, arrays(in), arrays(out));
}

// ---- plans ----

template <class L>
Status make_line(const DftConfig& c, int k, Memory& memory, const void** line) {
  L* const made = static_cast<L*>(memory.take(sizeof(L)));
  *line = made;
  if (!made) return no_memory;
  return make_line(c.dims[k].length, memory, made, c.workspace == DFT_WORKSPACE_AVOIDED);
}

// Dimensions of the same length share a line.
template <class C>
Status make_lines(const DftConfig& c, Memory& memory, Lines& lines) {
  if (is_real(c))
    if (const Status status = make_line<RealLine<C>>(c, 0, memory, &lines.real)) return status;
  // For real data, line[0] stays null and the search starts at 1: a real line cannot stand in for
  // a complex one of the same length. Complex lengths 8, 8, 16 need two lines.
  for (int k = is_real(c); k < c.rank; ++k) {
    for (int other = is_real(c); other < k; ++other)
      if (c.dims[other].length == c.dims[k].length) lines.line[k] = lines.line[other];
    if (lines.line[k]) continue;
    if (const Status status = make_line<Line<C>>(c, k, memory, &lines.line[k])) return status;
  }
  return ok;
}

// Has large real data find their way back through the output.
template <class C>
Status save_work_array(Memory& memory, Plan* plan) {
  const DftConfig& c = plan->config;
  Route& route = plan->route[(int)Dir::backward];
  const Pass& rows = route.pass[0];
  // The route made before is kept unless its first pass goes by ordinary rows and suits_output
  // agrees, which takes even n, dense output and a middle array of at least 6 MiB, or 393216
  // values in double precision.
  if (rows.way != Pass::rows || rows.tiny || !suits_output(c, route)) return ok;
  auto* const last = static_cast<LastValues*>(memory.take(sizeof(LastValues)));
  if (!last) return no_memory;
  Lines others = {};
  // The settings of the last values lack the first dimension, so the lines move down by one as
  // well.
  std::copy(plan->lines.line + 1, plan->lines.line + c.rank, others.line);
  const DftConfig settings = settings_of_last_values(c);
  *last = {settings, make_route<C>(settings, others, Dir::backward, false, plan->threads), 1};
  // One value for each row of a transform: 30 for lengths 8, 6 and 5.
  for (int k = 1; k < c.rank; ++k) last->count *= c.dims[k].length;
  // Replaces the route only after the memory for the last values is there, so is_in_output comes
  // with last_values set, as run_through_output needs.
  route = make_route<C>(c, plan->lines, Dir::backward, false, plan->threads, true);
  plan->last_values = last;
  return ok;
}

template <class C>
Status make_plan(const DftConfig& config, int32_t threads, Memory& memory, Plan* plan) {
  if (const Status status = make_lines<C>(config, memory, plan->lines)) return status;
  const bool in_place = is_in_place(config);
  for (const Dir dir : {Dir::forward, Dir::backward})
    plan->route[(int)dir] = make_route<C>(config, plan->lines, dir, in_place, threads);
  return is_real(config) && !in_place ? save_work_array<C>(memory, plan) : ok;
}

}  // namespace

// Settings are checked before memory is taken. *made is set before the lines exist, so after a
// failure it may point to an incomplete plan, and the status decides whether it can be used.
Status make_plan(const DftConfig& config, int32_t threads, Memory& memory, Plan** made) {
  if (const Status status = check(config)) return status;
  void* const block = memory.take(sizeof(Plan));
  void* const nodes = memory.take(config.rank * sizeof(DftNode));
  if (!block || !nodes) return no_memory;
  Plan* const plan =
      new (block) Plan{.config = config, .threads = threads, .nodes = static_cast<DftNode*>(nodes)};
  *made = plan;
  return is_single(config) ? make_plan<ComplexFloat>(config, threads, memory, plan)
                           : make_plan<ComplexDouble>(config, threads, memory, plan);
}

int32_t run(const Plan& plan, Dir dir, void* const* arrays) {
  return is_single(plan.config) ? run<ComplexFloat>(plan, dir, arrays)
                                : run<ComplexDouble>(plan, dir, arrays);
}

int32_t run_as(const Plan& plan, const DftConfig& config, Dir dir, bool in_place, void* in,
               void* out) {
  return is_single(config) ? run_as<ComplexFloat>(plan, config, dir, in_place, in, out)
                           : run_as<ComplexDouble>(plan, config, dir, in_place, in, out);
}

}  // namespace qel::dft
