// Whole transforms and real planes: the committed plan with other counts, steps or dimensions
// (run_as in plan/plan.cpp).

#include <algorithm>

#include "dft/plan/plan.hpp"
#include "dft/plan/route.hpp"
#include "kernel_api/dft_passes.hpp"

namespace qel::dft {
namespace {

// Works on a copy of the committed configuration, so the plan stays as it is and can serve calls
// with other counts.
int32_t transform(DftDescriptor* d, Dir dir, bool in_place, void* in, void* out, int64_t count) {
  // No lines are no error.
  if (count < 1) return ok;
  const Plan& plan = *static_cast<const Plan*>(d->plan);
  DftConfig c = plan.config;
  c.batch.length = count;
  // The caller's pointers are at the first element already; the committed offsets would be added a
  // second time.
  c.input_offset = c.output_offset = c.forward_offset = c.backward_offset = 0;
  // This has to come before the steps are settled, since they depend on the placement. Without
  // `in_place` the committed placement remains.
  if (in_place) c.placement = DFT_IN_PLACE;
  // What was committed in place has the steps of its input on both sides.
  if (is_in_place(c) && !is_real(c)) {
    const auto share_steps = [&](DftDimension& along) {
      // Both steps are worked out before `along` is overwritten, as they are derived from it. Real
      // data is left out here: its sides count in different elements, so their steps differ even
      // in place.
      const Steps steps = steps_of(c, along);
      along = {along.length, steps.in, steps.out, 0, 0};
    };
    std::for_each(c.dims, c.dims + c.rank, share_steps);
    share_steps(c.batch);
  }
  return run_as(plan, c, dir, in_place, in, out);
}

}  // namespace

// One plane of real data with steps of its own.
int32_t transform_plane(DftDescriptor* d, Dir dir, void* in, void* out, const Steps (&steps)[2]) {
  // The lengths of the first two dimensions are those of the plan; the steps come from the caller.
  // Further dimensions and the batch are dropped, so this computes exactly one plane, and
  // real_planes in lines.cpp loops over the rest.
  const Plan& plan = *static_cast<const Plan*>(d->plan);
  DftConfig c = plan.config;
  c.rank = 2;
  for (int k = 0; k < 2; ++k) c.dims[k] = {c.dims[k].length, steps[k].in, steps[k].out, 0, 0};
  c.batch = {1, 0, 0, 0, 0};
  c.input_offset = c.output_offset = 0;
  // Equal pointers alone make it a transform in place, whatever was committed.
  return run_as(plan, c, dir, in == out, in, out);
}

}  // namespace qel::dft

using namespace qel;
using enum dft::Dir;

// For one array with one element type on both sides.
#define IN_PLACE(name, dir, T)                                       \
  QEL_EXPORT int32_t qel_dft_avx2_x##name(QEL_DFT_SAME(T)) {         \
    return dft::transform(descriptor, dir, true, data, data, count); \
  }
// `in_place` is given apart from the pointers because the forms in place between reals and complex
// values also take two, one for each type.
#define APART(name, dir, in_place, In, Out)                           \
  QEL_EXPORT int32_t qel_dft_avx2_x##name(QEL_DFT_APART(In, Out)) {   \
    return dft::transform(descriptor, dir, in_place, in, out, count); \
  }
// The steps are regrouped by dimension, input before output, as transform_plane wants them.
#define PLANE(name, dir, In, Out)                                                    \
  QEL_EXPORT int32_t qel_dft_avx2_x##name##dft2d(QEL_DFT_REAL_PLANE(In, Out)) {      \
    return dft::transform_plane(descriptor, dir, in, out,                            \
                                {{*in_step1, *out_step1}, {*in_step2, *out_step2}}); \
  }
#define TRANSFORMS(r, c, R, C)                        \
  IN_PLACE(c##forward, forward, void)                 \
  IN_PLACE(c##backward, backward, void)               \
  APART(c##forward_out, forward, false, void, void)   \
  APART(c##backward_out, backward, false, void, void) \
  IN_PLACE(r##forward, forward, R)                    \
  IN_PLACE(r##backward, backward, R)                  \
  APART(r##forward_out, forward, false, R, R)         \
  APART(r##backward_out, backward, false, R, R)       \
  APART(r##c##forward, forward, true, R, C)           \
  APART(r##c##forward_out, forward, false, R, C)      \
  APART(c##r##backward, backward, true, C, R)         \
  APART(c##r##backward_out, backward, false, C, R)    \
  PLANE(r##c, forward, R, R)                          \
  PLANE(c##r, backward, R, R)                         \
  PLANE(r##c##c, forward, R, C)                       \
  PLANE(c##c##r, backward, C, R)
TRANSFORMS(s, c, float, ComplexFloat)
TRANSFORMS(d, z, double, ComplexDouble)
