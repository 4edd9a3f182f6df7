// Lines of one dimension go to their kernels without detours.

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
  const Direct& a = plan.direct[dir == Dir::backward];
  transform(a, static_cast<const In*>(in) + a.in_offset,
            static_cast<Out*>(in_place ? in : out) + a.out_offset);
  return ok;
}

template <class In, class Out, Dir dir>
int32_t compute_tiny(DftDescriptor* d, void* in, void* out, void*, void*) {
  return with_arrays<In, Out, dir>(d, in, out, [](const Direct& a, const In* from, Out* to) {
    reinterpret_cast<decltype(Tiny<In, Out>::lines)>(a.tiny)(
        a.lines, from, a.in, a.in_apart, to, a.out, a.out_apart, static_cast<Real<Out>>(a.scale));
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

// Null if there is more to do than that.
template <class In, class Out, Dir dir>
DftCompute find(Plan& plan) {
  const DftConfig& c = plan.config;
  const Route& r = plan.route[dir == Dir::backward];
  const Pass& p = r.pass[r.first];
  if (p.depth > 1 || r.threads > 1 || r.copied || r.is_packed) return nullptr;
  const Axis& lines = p.over[0];
  Direct& all = plan.direct[dir == Dir::backward];
  all = {lines.count,  p.in,
         lines.in,     p.out,
         lines.out,    r.in_offset,
         r.out_offset, dir == Dir::forward ? c.forward_scale : c.backward_scale,
         p.tiny,       p.line};
  const bool is_dense = p.in == 1 && p.out == 1;
  if (p.tiny) {
    const bool is_one =
        is_dense && all.lines == 1 && all.scale == 1 && !all.in_offset && !all.out_offset;
    return is_one ? find_tiny<In, Out>(dir, p.n).compute : compute_tiny<In, Out, dir>;
  }
  const size_t copy = is_dense ? 0 : (p.n / 2 + 1) * 2 * sizeof(Out);
  if (p.way != Pass::rows || r.line_work > most_on_stack || copy > most_on_stack) return nullptr;
  return is_dense ? compute_rows<In, Out, dir> : compute_stepping<In, Out, dir>;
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
  if (c.rank > 1 || (c.domain == DFT_COMPLEX && c.complex_storage == DFT_SEPARATE_PARTS)) return;
  c.precision == DFT_SINGLE ? serve<ComplexFloat>(plan, d) : serve<ComplexDouble>(plan, d);
}

}  // namespace qel::dft
