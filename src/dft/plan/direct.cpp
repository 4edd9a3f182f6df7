// Lines of one dimension that a single call takes go there without detours.

#include "dft/line/tiny.hpp"
#include "dft/plan/plan.hpp"
#include "dft/plan/route.hpp"

namespace qel::dft {
namespace {

template <class In, class Out, Dir dir>
int32_t compute(DftDescriptor* d, void* in, void* out, void*, void*) {
  const Plan& plan = *static_cast<const Plan*>(d->plan);
  const bool in_place = d->array_count == 1;
  if (!in || (!in_place && (!out || out == in))) {
    void* const arrays[] = {in, out};
    return run(plan, dir, arrays);
  }
  const Direct& a = plan.direct[dir == Dir::backward];
  reinterpret_cast<decltype(Tiny<In, Out>::lines)>(a.tiny)(
      a.lines, static_cast<const In*>(in) + a.in_offset, a.in, a.in_apart,
      static_cast<Out*>(in_place ? in : out) + a.out_offset, a.out, a.out_apart,
      static_cast<Real<Out>>(a.scale));
  return ok;
}

// Null if there is more to do than that.
template <class In, class Out, Dir dir>
DftCompute find(Plan& plan) {
  const Route& r = plan.route[dir == Dir::backward];
  const Pass& p = r.pass[r.first];
  if (!p.tiny || p.depth > 1 || r.threads > 1 || r.copied || r.is_packed) return nullptr;
  const DftConfig& c = plan.config;
  const Axis& lines = p.over[0];
  const Direct all = {lines.count,  p.in,
                      lines.in,     p.out,
                      lines.out,    r.in_offset,
                      r.out_offset, dir == Dir::forward ? c.forward_scale : c.backward_scale,
                      p.tiny};
  plan.direct[dir == Dir::backward] = all;
  const bool is_dense_line = all.lines == 1 && all.in == 1 && all.out == 1 && !all.in_offset &&
                             !all.out_offset && all.scale == 1;
  return is_dense_line ? find_tiny<In, Out>(dir, p.n).compute : compute<In, Out, dir>;
}

template <class C>
bool serve(Plan& plan, DftDescriptor* d) {
  using R = Real<C>;
  const bool is_real = plan.config.domain == DFT_REAL;
  const DftCompute forward =
      is_real ? find<R, C, Dir::forward>(plan) : find<C, C, Dir::forward>(plan);
  const DftCompute backward =
      is_real ? find<C, R, Dir::backward>(plan) : find<C, C, Dir::backward>(plan);
  if (!forward || !backward) return false;
  d->compute_forward = forward, d->compute_backward = backward;
  return true;
}

}  // namespace

bool serve_directly(Plan& plan, DftDescriptor* d) {
  if (plan.config.rank > 1) return false;
  return plan.config.precision == DFT_SINGLE ? serve<ComplexFloat>(plan, d)
                                             : serve<ComplexDouble>(plan, d);
}

}  // namespace qel::dft
