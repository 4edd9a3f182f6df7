// Short lines go to their kernels without detours.

#include "dft/line/engine.hpp"
#include "dft/plan/plan.hpp"
#include "dft/plan/route.hpp"

namespace qel::dft {
namespace {

// For each buffer, in bytes. compute_stepping has two of them, so it takes twice this.
// find_for_lines turns away plans that need more.
constexpr size_t most_on_stack = 64 << 10;

// The type behind the untyped `line` of a step: Line if both sides are alike, else RealLine of
// whichever side is complex.
template <class In, class Out>
using LineOf = std::conditional_t<std::same_as<In, Out>, Line<Out>,
                                  RealLine<std::conditional_t<Complex<In>, In, Out>>>;

// All that a descriptor's arrays may be, but for one array for both sides of a batch: that goes the
// usual way.
template <class In, class Out, Dir dir, class Transform>
int32_t with_arrays(DftDescriptor* d, void* in, void* out, Transform transform) {
  const Plan& plan = *static_cast<const Plan*>(d->plan);
  // With one array `out` is ignored and the result goes to `in`, at the offset of the output.
  const bool in_place = d->array_count == 1;
  // Missing arrays, or equal ones where two are expected, go to `run`, whose status is passed on.
  // The direct ways below have no failure to report.
  if (!in || (!in_place && (!out || out == in))) {
    void* const arrays[] = {in, out};
    return run(plan, dir, arrays);
  }
  // The offsets are added here once, so each transform starts at its first element.
  const Direct& a = plan.direct[(int)dir];
  transform(a, static_cast<const In*>(in) + a.in_offset,
            static_cast<Out*>(in_place ? in : out) + a.out_offset);
  return ok;
}

// ---- the shortest lines ----

template <class In, class Out, Dir dir>
int32_t compute_tiny(DftDescriptor* d, void* in, void* out, void*, void*) {
  // The stored function has lost its types; the call must name those it was found for, which this
  // instance shares with the plan.
  return with_arrays<In, Out, dir>(d, in, out, [](const Direct& a, const In* from, Out* to) {
    a.step[0].tiny(a.step[0].lines, from, to, static_cast<Real<Out>>(a.scale));
  });
}

// Several dimensions of them, of so little data that each can go through all of it.
constexpr size_t most_together = 16 << 10;
// `lines` covers one of the other axes and `again` a second one. Without a second its count is 1,
// so the loop runs once.
template <class In, class Out>
void take_all(const Direct::Step& s, const In* in, Out* out, Real<Out> scale) {
  for (int64_t i = 0; i < s.again.count; ++i)
    s.tiny(s.lines, in + i * s.again.in, out + i * s.again.out, scale);
}
template <class In, class Out, Dir dir>
int32_t compute_dimensions(DftDescriptor* d, void* in, void* out, void*, void*) {
  return with_arrays<In, Out, dir>(d, in, out, [](const Direct& a, const In* from, Out* to) {
    const Real<Out> scale = static_cast<Real<Out>>(a.scale);
    // The first step carries the data to the output and applies the scale; the others stay there
    // with a scale of 1, so it is applied once. With real output the order turns round: the last
    // step makes the reals and has the scale.
    if constexpr (Complex<Out>) {
      take_all(a.step[0], from, to, scale);
      for (int k = 1; k < a.count; ++k) take_all(a.step[k], to, to, 1);
    } else {
      alignas(64) char work[most_together];
      // Half a spectrum does not fit into the real output in general, so steps before the last
      // work in `work`, or overwrite the input array if the route has no middle.
      // find_for_dimensions admits no more data than `work` holds.
      In* const middle = a.has_middle ? reinterpret_cast<In*>(work) : const_cast<In*>(from);
      take_all(a.step[0], from, middle, 1);
      for (int k = 1; k < a.count - 1; ++k) take_all(a.step[k], middle, middle, 1);
      take_all(a.step[a.count - 1], middle, to, scale);
    }
  });
}

// ---- rows ----

template <class C>
void row(const Line<C>& line, Dir dir, const C* in, C* out, Real<C> scale, void* work) {
  line.row(dir, in, out, scale, work);
}
// Between reals and complex values the types already tell the direction, so `dir` is not looked
// at.
template <class C>
void row(const RealLine<C>& line, Dir, const Real<C>* in, C* out, Real<C> scale, void* work) {
  line.forward_row(in, out, scale, work);
}
template <class C>
void row(const RealLine<C>& line, Dir, const C* in, Real<C>* out, Real<C> scale, void* work) {
  line.backward_row(in, out, scale, work);
}

// take(in, out) for each line.
template <class In, class Out, class Take>
void each_line(const Spread& s, const In* in, Out* out, const Take& take) {
  for (int64_t l = 0; l < s.lines; ++l) take(in + l * s.il, out + l * s.ol);
}

template <class In, class Out, Dir dir, bool is_dense>
int32_t compute_short(DftDescriptor* d, void* in, void* out, void*, void*) {
  return with_arrays<In, Out, dir>(d, in, out, [](const Direct& a, const In* from, Out* to) {
    const Spread& s = a.step[0].lines;
    // The pointer is set: find_for_lines chooses this function after testing it.
    const auto& line = *static_cast<const LineOf<In, Out>*>(a.step[0].line)->engine->short_line;
    const Real<Out> scale = static_cast<Real<Out>>(a.scale);
    each_line(s, from, to, [&](const In* x, Out* y) {
      if constexpr (is_dense)
        line.run(dir, x, y, scale);
      else
        line.run(dir, x, s.is, y, s.os, scale);
    });
  });
}

template <class In, class Out, Dir dir>
int32_t compute_rows(DftDescriptor* d, void* in, void* out, void*, void*) {
  return with_arrays<In, Out, dir>(d, in, out, [](const Direct& a, const In* from, Out* to) {
    const auto& line = *static_cast<const LineOf<In, Out>*>(a.step[0].line);
    const Real<Out> scale = static_cast<Real<Out>>(a.scale);
    // One workspace serves all lines in turn. find_for_lines has checked that line_work fits.
    alignas(64) char work[most_on_stack];
    each_line(a.step[0].lines, from, to,
              [&](const In* x, Out* y) { row(line, dir, x, y, scale, work); });
  });
}

// With any distance between elements.
template <class In, class Out, Dir dir>
int32_t compute_stepping(DftDescriptor* d, void* in, void* out, void*, void*) {
  return with_arrays<In, Out, dir>(d, in, out, [](const Direct& a, const In* from, Out* to) {
    const Spread& s = a.step[0].lines;
    const auto& line = *static_cast<const LineOf<In, Out>*>(a.step[0].line);
    const Real<Out> scale = static_cast<Real<Out>>(a.scale);
    // Half a spectrum counts for the complex side of a real transform alone. For n = 8, reals to
    // complex reads 8 and writes 5, complex to reals reads 5 and writes 8, and complex to complex
    // has 8 on both sides.
    const int64_t half = line.n / 2 + 1;
    const int64_t reads = Complex<In> && !Complex<Out> ? half : line.n;
    const int64_t writes = Complex<Out> && !Complex<In> ? half : line.n;
    alignas(64) char copy[most_on_stack], work[most_on_stack];
    // Input and result share the copy, so `row` runs in place and the whole line must be gathered
    // before it.
    In* const before = reinterpret_cast<In*>(copy);
    Out* const after = reinterpret_cast<Out*>(copy);
    each_line(s, from, to, [&](const In* x, Out* y) {
      for (int64_t j = 0; j < reads; ++j) before[j] = x[j * s.is];
      row(line, dir, before, after, scale, work);
      for (int64_t k = 0; k < writes; ++k) y[k * s.os] = after[k];
    });
  });
}

// ---- what serves a plan ----

Direct::Step step_of(const Pass& p) {
  // One index without a step, so that loops over `again` need no special case.
  constexpr Axis none = {1, 0, 0};
  return {p.tiny, p.line, spread_of(p), p.depth > 1 ? p.over[1] : none};
}

// Null if there is more to do than that.
template <class In, class Out, Dir dir>
DftCompute find_for_lines(const Route& r, Direct& all) {
  const Pass& p = r.pass[r.first];
  // Another axis would need a loop that these functions do not have. With null the descriptor
  // keeps the function it had.
  if (p.depth > 1) return nullptr;
  all.step[0] = step_of(p);
  const bool is_dense = p.in == 1 && p.out == 1;
  if (p.tiny) {
    // A single dense line with nothing to add or scale can skip the plan: the descriptor calls the
    // kernel's own function.
    const bool is_one =
        is_dense && p.over[0].count == 1 && all.scale == 1 && !r.in_offset && !r.out_offset;
    return is_one ? find_tiny<In, Out>(dir, p.n).compute : compute_tiny<In, Out, dir>;
  }
  if (p.way != Pass::rows) return nullptr;
  if (static_cast<const LineOf<In, Out>*>(p.line)->engine->short_line)
    return is_dense ? compute_short<In, Out, dir, true> : compute_short<In, Out, dir, false>;
  // Enough for either side: n + 2 elements of the output type if n is even. For 8 with doubles as
  // output that is 80 bytes, which also holds the 5 complex values read.
  const size_t copy = is_dense ? 0 : (p.n / 2 + 1) * 2 * sizeof(Out);
  if (r.line_work > most_on_stack || copy > most_on_stack) return nullptr;
  return is_dense ? compute_rows<In, Out, dir> : compute_stepping<In, Out, dir>;
}

// Adds the lines along axis k, if there are any, for all indices of the others. False if that is no
// matter of a few calls.
template <class In, class Out>
bool add_step(const Route& r, Dir dir, int k, Between sides, Direct& all) {
  // An axis without a line needs no transform, which is no reason to refuse.
  if (!r.axis[k].line) return true;
  Pass p = make_pass(r.axis[k], r.pass[k].n, sides, r.axis, r.axis + r.levels);
  p.tiny = tiny_lines<In, Out>(p, dir);
  // The step is added even if the answer is false; the caller then gives up the whole list. A step
  // has room for two other axes, hence the limit on the depth.
  all.step[all.count++] = step_of(p);
  return r.pass[k].tiny && p.depth <= 2;
}

template <class In, class Out, Dir dir>
DftCompute find_for_dimensions(const Route& r, Direct& all) {
  // Two reals for each index. In single precision 16 x 16 x 8 indices take 16384 bytes, which is
  // just within the limit.
  size_t bytes = 2 * sizeof(Real<Out>);
  for (int k = 0; k < r.levels; ++k) bytes *= r.axis[k].count;
  bool is_served = bytes <= most_together;
  if constexpr (Complex<Out>) {
    // Steps are added in the order in which compute_dimensions runs them: first across to the
    // output, then within it. After a refusal the && keeps later ones from being added.
    is_served = is_served && add_step<In, Out>(r, dir, r.first, across, all);
    for (int k = r.first + 1; k < r.levels; ++k)
      is_served = is_served && add_step<Out, Out>(r, dir, k, on_output, all);
  } else {
    if (r.top < 0) return nullptr;
    const Pass& top = r.pass[r.top];
    const bool has_batch = r.top < r.levels - 1 && r.axis[r.levels - 1].count > 1;
    // The top axis comes first here and has to be tiny itself. The first axis comes last, as it
    // turns half a spectrum into reals.
    if (has_batch || top.depth > 2 || !top.tiny) return nullptr;
    all.has_middle = r.middle;
    all.step[all.count++] = step_of(top);
    for (int k = r.top - 1; k > r.first; --k)
      is_served = is_served && add_step<In, In>(r, dir, k, on_input, all);
    is_served = is_served && add_step<In, Out>(r, dir, r.first, across, all);
  }
  return is_served ? compute_dimensions<In, Out, dir> : nullptr;
}

template <class In, class Out, Dir dir>
void serve(Plan& plan, DftCompute& compute) {
  const Route& r = plan.route[(int)dir];
  // Threads, copied data and packed formats need more than a few calls, so the descriptor's
  // function stays.
  if (r.threads > 1 || r.copied || r.is_packed) return;
  const DftConfig& c = plan.config;
  Direct& all = plan.direct[(int)dir];
  // Starts afresh; members that are not named become zero, among them the count that add_step
  // relies on.
  all = {.in_offset = r.in_offset,
         .out_offset = r.out_offset,
         .scale = dir == Dir::forward ? c.forward_scale : c.backward_scale};
  const auto find = c.rank == 1 ? find_for_lines<In, Out, dir> : find_for_dimensions<In, Out, dir>;
  // The steps stay in the plan, where the function finds them again through the descriptor, so the
  // plan must outlive its use.
  if (const DftCompute found = find(r, all)) compute = found;
}
template <class C>
void serve(Plan& plan, DftDescriptor* d) {
  if (is_real(plan.config)) {
    serve<Real<C>, C, Dir::forward>(plan, d->compute_forward);
    serve<C, Real<C>, Dir::backward>(plan, d->compute_backward);
  } else {
    serve<C, C, Dir::forward>(plan, d->compute_forward);
    serve<C, C, Dir::backward>(plan, d->compute_backward);
  }
}

}  // namespace

// Separate parts would need two arrays for each side, and the functions here take one, so such
// plans are left as they are.
void serve_directly(Plan& plan, DftDescriptor* d) {
  const DftConfig& c = plan.config;
  if (is_separate(c)) return;
  is_single(c) ? serve<ComplexFloat>(plan, d) : serve<ComplexDouble>(plan, d);
}

}  // namespace qel::dft
