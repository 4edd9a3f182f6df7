// Solvers of Poisson and Helmholtz problems. Init describes a problem in the caller's arrays, a
// commit prepares transforms and the right-hand side (problem.hpp), and a solve goes through
// `solve` here to Solution (solution.hpp): the lines of all axes but one are transformed
// (trig.hpp), the systems along that one are solved (stages.hpp), and back.

#include "kernel_api/poisson.hpp"
#include "pde/solution.hpp"

namespace qel::pde {
namespace {

// Any other letter, and the 0 that ends a string, gives -1, which is no Side. init stores it
// without complaint; solve asks knows_sides() before it goes on.
int64_t side_called(char letter) {
  switch (letter) {
    case 'd':
    case 'D':
      return dirichlet;
    case 'n':
    case 'N':
      return neumann;
    case 'p':
    case 'P':
      return periodic;
    default:
      return -1;
  }
}

// Only the first shape.dims pointers are read, and two-dimensional shapes leave the third null.
// reals gets lengths from 0 on, q at 3 and a tolerance at 4.
template <class T>
void init(const Shape& shape, const T* const (&low)[3], const T* const (&high)[3],
          const int64_t* const (&n)[3], const char* sides, T q, PdeParams* params, T* reals,
          int64_t* status) {
  params->errors = params->warnings = params->from_0 = 1;
  params->kind = 0;
  // What an earlier use left in params must not pass for a commit: on the word of is_committed(),
  // free would release the handles.
  forget_commit(*params);
  for (int d = 0; d < shape.dims; ++d) {
    params->n[d] = *n[d];
    reals[d] = *high[d] - *low[d];
  }
  reals[3] = q;
  // Spheres have two dimensions here, so in single precision they get 1e-4 as the rectangle does;
  // boxes get 1e-10 in both precisions.
  reals[4] = sizeof(T) == 4 && shape.dims == 2 ? 1e-4 : 1e-10;
  if (shape.sphere) {
    // Solution::link needs the angle where the rows start, not just their length. A sphere has two
    // axes, so this place is free.
    reals[2] = *low[1];
    // Rounded to T first, so an end given as the float nearest to pi differs by 0. An end of
    // 3.14159 is about 2.6e-6 away: a pole in float, but not in double.
    const T pi = std::numbers::pi;
    const bool to_poles = std::abs(*low[1]) <= reals[4] && std::abs(pi - *high[1]) <= reals[4];
    params->kind = !(shape.circles && to_poles);
  }
  // Without a string, as for spheres, params->sides stays as it was. The pointer stops at the
  // closing 0, so a short string is not overrun: DN for a rectangle gives 0, 1, -1, -1.
  for (int i = 0; sides && i < 2 * shape.dims; ++i) {
    const char letter = *sides;
    if (letter) ++sides;
    params->sides[i] = side_called(letter);
  }
  // Comes after the sizes and sides, which describe an axis. The caller's sizes are kept in
  // `given` because the loop replaces each with the number of nodes less one.
  if (sizeof(T) == 4 && shape.dims == 3) {
    std::copy_n(params->n, 3, params->given);
    const Problem<T> problem{shape, *params, reals, status};
    for (int d = 0; d < 3; ++d) params->n[d] = problem.axis(d).count - 1;
  }
  // An upper bound: Solution::take_memory also allows at most one thread for each 16384 points, so
  // 32767 points run on one.
  core::qel_pdepl_pl_get_max_thread(&params->threads, status);
  *status = params->state = ok;
}

template <class T>
void solve(Problem<T> p, T* f, const Boundary<T>& boundary, const Handles& handles) {
  const Shape& shape = p.shape;
  PdeParams& params = p.params;
  // A warning does not bar a solve. The state alone is not enough, as init and free leave it at ok
  // too.
  if ((params.state != ok && params.state != warned) || !is_committed(params))
    return void(p.fail(shape.codes.state, out_of_order));
  if (!p.check_sizes(shape.codes.sizes_in_solve)) return;
  p.end(running);
  const bool moved = shape.sphere && !p.has_places();
  if (moved) p.report(903);
  if (!p.knows_sides()) return void(p.fail(13));

  Solution<T> solution(p, f);
  // Handles that do not match and missing memory are found before f is touched. A singular system
  // is found on the way, when the right-hand side in f has already been overwritten.
  if (const int64_t code = solution.run(handles)) return void(p.fail(code));
  // With no Dirichlet side and q within the tolerance, a constant can be added to the solution.
  // The one with a plain mean of 0 over the stored nodes is taken: 1, 2, 3 becomes -1, 0, 1.
  const bool singular = solution.is_singular();
  if (singular) {
    p.report(900);
    solution.remove_mean();
  }
  // Has to follow run(), which clears the lines of Dirichlet sides. Spheres come with an empty
  // boundary.
  if (!shape.sphere && !p.is_reduced()) p.set_known_values(f, boundary);
  p.end(singular || moved ? warned : ok);
  if (!shape.sphere) params.state = ok;
}

// Before a commit the handles may hold anything.
template <class... Handle>
void free(PdeParams* params, int64_t* status, Handle... handles) {
  if (is_committed(*params)) (release(handles), ...);
  // Otherwise a second free would release the same handles again.
  forget_commit(*params);
  *status = params->state = ok;
}

}  // namespace
}  // namespace qel::pde

using namespace qel;
using namespace qel::pde;

// The parameter names come from the QEL_INIT_2D and QEL_STEP_2D lists. Commit and solve must pass
// the same shape, and the boundary arrays in the same order. One handle is enough, as only x is
// transformed.
#define PLANE(p, T)                                                                            \
  QEL_EXPORT void qel_pdepl_avx2_##p##_init_helmholtz_2d(QEL_INIT_2D(T)) {                     \
    init<T>(rectangle, {ax, ay}, {bx, by}, {nx, ny}, sides, *q, params, reals, status);        \
  }                                                                                            \
  QEL_EXPORT void qel_pdepl_avx2_##p##_commit_helmholtz_2d(QEL_STEP_2D(T)) {                   \
    Problem<T>{rectangle, *params, reals, status}.commit(f, {bd_ax, bd_bx, bd_ay, bd_by},      \
                                                         {xhandle}, nullptr);                  \
  }                                                                                            \
  QEL_EXPORT void qel_pdepl_avx2_##p##_helmholtz_2d(QEL_STEP_2D(T)) {                          \
    solve<T>({rectangle, *params, reals, status}, f, {bd_ax, bd_bx, bd_ay, bd_by}, {xhandle}); \
  }
QEL_FOR_SD(PLANE)

#define SPACE(shape, p, problem, T, x_steps, ...)                                               \
  QEL_EXPORT void qel_pdepl_avx2_##p##_init_##problem(QEL_INIT_3D(T)) {                         \
    init<T>(shape, {ax, ay, az}, {bx, by, bz}, {nx, ny, nz}, sides, *q, params, reals, status); \
  }                                                                                             \
  QEL_EXPORT void qel_pdepl_avx2_##p##_commit_##problem(                                        \
      QEL_STEP_3D(T __VA_OPT__(, ) __VA_ARGS__)) {                                              \
    Problem<T>{shape, *params, reals, status}.commit(                                           \
        f, {bd_ax, bd_bx, bd_ay, bd_by, bd_az, bd_bz}, {xhandle, yhandle}, x_steps);            \
  }                                                                                             \
  QEL_EXPORT void qel_pdepl_avx2_##p##_##problem(QEL_STEP_3D(T)) {                              \
    solve<T>({shape, *params, reals, status}, f, {bd_ax, bd_bx, bd_ay, bd_by, bd_az, bd_bz},    \
             {xhandle, yhandle});                                                               \
  }
#define BOX(p, T) SPACE(box<T>, p, helmholtz_3d, T, nullptr)
QEL_FOR_SD(BOX)
SPACE(own_steps, s, helmholtz_nonuniform_3d, float, x_steps, const float* x_steps)

// The first handle of whole circles stays empty: they need one transform.
#define SPHERE(p, T)                                                                        \
  QEL_EXPORT void qel_pdepl_avx2_##p##_init_sph_np(QEL_INIT_SPHERE(T)) {                    \
    init<T>(sector, {ap, at}, {bp, bt}, {np, nt}, nullptr, *q, params, reals, status);      \
  }                                                                                         \
  QEL_EXPORT void qel_pdepl_avx2_##p##_commit_sph_np(QEL_STEP_SECTOR(T)) {                  \
    Problem<T>{sector, *params, reals, status}.commit(f, {}, {handle}, nullptr);            \
  }                                                                                         \
  QEL_EXPORT int64_t qel_pdepl_avx2_##p##_sph_np(QEL_STEP_SECTOR(T)) {                      \
    solve<T>({sector, *params, reals, status}, f, {}, {handle});                            \
    return *status;                                                                         \
  }                                                                                         \
  QEL_EXPORT void qel_pdepl_avx2_##p##_init_sph_p(QEL_INIT_SPHERE(T)) {                     \
    init<T>(circles, {ap, at}, {bp, bt}, {np, nt}, nullptr, *q, params, reals, status);     \
  }                                                                                         \
  QEL_EXPORT void qel_pdepl_avx2_##p##_commit_sph_p(QEL_STEP_CIRCLES(T)) {                  \
    Problem<T>{circles, *params, reals, status}.commit(f, {}, {handle2, handle1}, nullptr); \
  }                                                                                         \
  QEL_EXPORT int64_t qel_pdepl_avx2_##p##_sph_p(QEL_STEP_CIRCLES(T)) {                      \
    solve<T>({circles, *params, reals, status}, f, {}, {handle2, handle1});                 \
    return *status;                                                                         \
  }
QEL_FOR_SD(SPHERE)

QEL_EXPORT void qel_pdepl_avx2_free_helmholtz_2d(void** xhandle, PdeParams* params,
                                                 int64_t* status) {
  // The qualified name keeps this apart from free of the C library.
  pde::free(params, status, xhandle);
}
QEL_EXPORT void qel_pdepl_avx2_free_helmholtz_3d(void** xhandle, void** yhandle, PdeParams* params,
                                                 int64_t* status) {
  pde::free(params, status, xhandle, yhandle);
}
QEL_EXPORT void qel_pdepl_avx2_free_sph_np(void** handle, PdeParams* params, int64_t* status) {
  pde::free(params, status, handle);
}
// A solve reads handle2 alone, the first in its list, as one axis is transformed. Both are
// released here.
QEL_EXPORT void qel_pdepl_avx2_free_sph_p(void** handle1, void** handle2, PdeParams* params,
                                          int64_t* status) {
  pde::free(params, status, handle1, handle2);
}
