// Lines of one dimension, and planes of the smallest lengths, go to their kernels without detours.

#include "dft/line/engine.hpp"
#include "dft/plan/plan.hpp"
#include "dft/plan/route.hpp"

namespace qel::dft {
namespace {

constexpr size_t most_on_stack = 64 << 10;

template <class In, class Out>
using LineOf = std::conditional_t<std::same_as<In, Out>, Line<Out>,
                                  RealLine<std::conditional_t<Complex<In>, In, Out>>>;

// All that a descriptor's arrays may be, but for one array for both sides of a batch: that goes the
// usual way.
template <class In, class Out, Dir dir, class Transform>
int32_t with_arrays(DftDescriptor* d, void* in, void* out, Transform transform) {
  const Plan& plan = *static_cast<const Plan*>(d->plan);
  const bool in_place = d->array_count == 1;
  if (!in || (!in_place && (!out || out == in))) {
    void* const arrays[] = {in, out};
    return run(plan, dir, arrays);
  }
  const Direct& a = plan.direct[(int)dir][0];
  transform(a, static_cast<const In*>(in) + a.in_offset,
            static_cast<Out*>(in_place ? in : out) + a.out_offset);
  return ok;
}

template <class In, class Out>
void all_lines(const Direct& a, const In* in, Out* out) {
  reinterpret_cast<decltype(Tiny<In, Out>::lines)>(a.tiny)(
      a.lines, in, a.in, a.in_apart, out, a.out, a.out_apart, static_cast<Real<Out>>(a.scale));
}

template <class In, class Out, Dir dir>
int32_t compute_tiny(DftDescriptor* d, void* in, void* out, void*, void*) {
  return with_arrays<In, Out, dir>(d, in, out, all_lines<In, Out>);
}

// First the lines that read the input; reals come last.
template <class In, class Out, Dir dir>
int32_t compute_plane(DftDescriptor* d, void* in, void* out, void*, void*) {
  return with_arrays<In, Out, dir>(d, in, out, [](const Direct& a, const In* from, Out* to) {
    if constexpr (Complex<Out>) {
      all_lines(a, from, to);
      all_lines(*a.next, to, to);
    } else {
      alignas(64) In work[(longest_tiny / 2 + 1) * longest_tiny];
      In* const middle = a.keeps_input ? work : const_cast<In*>(from);
      all_lines(a, from, middle);
      all_lines(*a.next, middle, to);
    }
  });
}

template <class C>
void row(const Line<C>& line, Dir dir, const C* in, C* out, Real<C> scale, void* work) {
  line.row(dir, in, out, scale, work);
}
template <class C>
void row(const RealLine<C>& line, Dir, const Real<C>* in, C* out, Real<C> scale, void* work) {
  line.forward_row(in, out, scale, work);
}
template <class C>
void row(const RealLine<C>& line, Dir, const C* in, Real<C>* out, Real<C> scale, void* work) {
  line.backward_row(in, out, scale, work);
}

template <class In, class Out, Dir dir>
int32_t compute_rows(DftDescriptor* d, void* in, void* out, void*, void*) {
  return with_arrays<In, Out, dir>(d, in, out, [](const Direct& a, const In* from, Out* to) {
    const auto& line = *static_cast<const LineOf<In, Out>*>(a.line);
    alignas(64) char work[most_on_stack];
    for (int64_t l = 0; l < a.lines; ++l, from += a.in_apart, to += a.out_apart)
      row(line, dir, from, to, static_cast<Real<Out>>(a.scale), work);
  });
}

// With any distance between elements.
template <class In, class Out, Dir dir>
int32_t compute_stepping(DftDescriptor* d, void* in, void* out, void*, void*) {
  return with_arrays<In, Out, dir>(d, in, out, [](const Direct& a, const In* from, Out* to) {
    const auto& line = *static_cast<const LineOf<In, Out>*>(a.line);
    const Real<Out> scale = static_cast<Real<Out>>(a.scale);
    if constexpr (std::same_as<In, Out>)
      if (const auto& short_line = line.engine->short_line) {
        for (int64_t l = 0; l < a.lines; ++l, from += a.in_apart, to += a.out_apart)
          short_line->run(dir, from, a.in, to, a.out, scale);
        return;
      }
    const int64_t half = line.n / 2 + 1;
    const int64_t reads = Complex<In> && !Complex<Out> ? half : line.n;
    const int64_t writes = Complex<Out> && !Complex<In> ? half : line.n;
    alignas(64) char copy[most_on_stack], work[most_on_stack];
    In* const before = reinterpret_cast<In*>(copy);
    Out* const after = reinterpret_cast<Out*>(copy);
    for (int64_t l = 0; l < a.lines; ++l, from += a.in_apart, to += a.out_apart) {
      for (int64_t j = 0; j < reads; ++j) before[j] = from[j * a.in];
      row(line, dir, before, after, scale, work);
      for (int64_t k = 0; k < writes; ++k) to[k * a.out] = after[k];
    }
  });
}

Direct lines_of(const Pass& p, double scale) {
  const Axis& lines = p.over[0];
  return {.lines = lines.count,
          .in = p.in,
          .in_apart = lines.in,
          .out = p.out,
          .out_apart = lines.out,
          .scale = scale,
          .tiny = p.tiny,
          .line = p.line};
}

// These are null if there is more to do than that.
template <class In, class Out, Dir dir>
DftCompute find_lines(const Route& r, double scale, Direct& all) {
  const Pass& p = r.pass[r.first];
  if (p.depth > 1) return nullptr;
  all = lines_of(p, scale);
  const bool is_dense = p.in == 1 && p.out == 1;
  if (p.tiny) {
    const bool is_one = is_dense && all.lines == 1 && scale == 1 && !r.in_offset && !r.out_offset;
    return is_one ? find_tiny<In, Out>(dir, p.n).compute : compute_tiny<In, Out, dir>;
  }
  const size_t copy = is_dense ? 0 : (p.n / 2 + 1) * 2 * sizeof(Out);
  if (p.way != Pass::rows || r.line_work > most_on_stack || copy > most_on_stack) return nullptr;
  return is_dense ? compute_rows<In, Out, dir> : compute_stepping<In, Out, dir>;
}
template <class In, class Out, Dir dir>
DftCompute find_plane(const Route& r, double scale, Direct (&both)[2]) {
  const auto is_small = [](const Pass& p) { return p.tiny && p.depth == 1; };
  if (r.levels != 2 || r.first != 0 || !is_small(r.pass[0]) || !is_small(r.pass[1])) return nullptr;
  constexpr bool reals_last = !Complex<Out>;
  auto& [first, second] = both;
  first = lines_of(r.pass[reals_last], reals_last ? 1 : scale);
  second = lines_of(r.pass[!reals_last], reals_last ? scale : 1);
  first.next = &second;
  first.keeps_input = r.middle;
  return compute_plane<In, Out, dir>;
}

template <class In, class Out, Dir dir>
DftCompute find(Plan& plan) {
  const DftConfig& c = plan.config;
  const Route& r = plan.route[(int)dir];
  if (r.threads > 1 || r.copied || r.is_packed) return nullptr;
  const double scale = dir == Dir::forward ? c.forward_scale : c.backward_scale;
  Direct(&direct)[2] = plan.direct[(int)dir];
  const DftCompute found = c.rank == 1 ? find_lines<In, Out, dir>(r, scale, direct[0])
                                       : find_plane<In, Out, dir>(r, scale, direct);
  direct[0].in_offset = r.in_offset, direct[0].out_offset = r.out_offset;
  return found;
}

template <class C>
void serve(Plan& plan, DftDescriptor* d) {
  using R = Real<C>;
  const bool is_real = plan.config.domain == DFT_REAL;
  const DftCompute forward =
      is_real ? find<R, C, Dir::forward>(plan) : find<C, C, Dir::forward>(plan);
  const DftCompute backward =
      is_real ? find<C, R, Dir::backward>(plan) : find<C, C, Dir::backward>(plan);
  if (forward) d->compute_forward = forward;
  if (backward) d->compute_backward = backward;
}

}  // namespace

void serve_directly(Plan& plan, DftDescriptor* d) {
  const DftConfig& c = plan.config;
  if (c.rank > 2 || (c.domain == DFT_COMPLEX && c.complex_storage == DFT_SEPARATE_PARTS)) return;
  c.precision == DFT_SINGLE ? serve<ComplexFloat>(plan, d) : serve<ComplexDouble>(plan, d);
}

}  // namespace qel::dft
