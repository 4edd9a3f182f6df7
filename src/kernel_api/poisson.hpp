#pragma once

// Poisson and Helmholtz problems, -div grad u + q u = f, on a rectangle, a box and a sphere. The
// calls come in this order: init, commit, solve, free. All state is the caller's and serves one
// call at a time. A new right-hand side needs a new commit, with 9 as the state in the parameters:
// otherwise u is wrong, and the status 0.
//
// An axis with n intervals has n + 1 nodes; n is at least 2, and 4 if the axis is periodic. f holds
// the right-hand side at all nodes, x the fastest, and u after the solve. The two ends of a
// periodic axis are one node: f has to be the same there. `sides` has a letter for each side, in
// the order ax, bx, ay, by, az, bz: D where u is known, N where its slope is, P at both ends of a
// circle. The arrays bd_ax to bd_bz have what is known there, at all nodes of the side in the order
// of f; slopes point outward. For periodic sides they may be null. Where two N sides meet, a slope
// counts as the mean of itself and the next one on its side; in a box, only slopes at x and y sides
// do, where these meet a z side. Commit and solve get the same arrays. `reals` has to have
// 3 * (nx + ny + nz) + 14 elements.
//
// On a sphere f has np + 1 longitudes, from ap to bp, the fastest, and nt + 1 angles from the north
// pole, from at to bt, in radians. The routines with sph_np solve a part of each circle, with u = 0
// at its ends; those with sph_p whole circles, of which np has to be even. u is 0 at the first and
// last angle, too, but for whole circles from pole to pole, with all digits of pi in bt. Before
// another commit, reals[3] has to be q again, and with whole circles reals[0] and reals[1] the
// lengths bp - ap and bt - at.
//
// The status is 0, or 1 for a warning: q < 0 at a commit, or a solution that is right up to a
// constant, with 0 as the mean of all elements of f. Below 0 it is an error, and a message tells
// which. There the parameters are numbers, PdeIntParams[0] and so on, and `reals` is PdeRealParams.

#include "kernel_api/trig.hpp"

struct PdeRange {
  int64_t first, last;  // within the reals, counted from 1
};

struct PdeParams {
  // For a commit, digits of 9 leave out, from the right: the set-up; the boundary values and the
  // halving of f on N sides; the scaling of f, and on a sphere of q. Afterwards 0 or 1, or what
  // went wrong.
  int64_t state;
  int64_t errors, warnings;  // 0 silent, positive: screen, negative: QEL_Poisson_Library_Log.txt
  int64_t unused0;
  int64_t reduced;   // own x steps, to be set before init: 1 if f and the arrays of sides leave out
                     // known nodes and the second end of a periodic axis, else 0; f has two or
                     // more along each
  int64_t kind;      // on a sphere: 0 the whole of it, 1 a part; else 0
  int64_t sides[6];  // of x, y, z: 0 Dirichlet, 1 Neumann, 2 periodic
  int64_t n[3];      // intervals
  PdeRange tables[2], areas[2];
  int64_t from_0;  // messages count the elements of arrays from 0, else from 1
  int64_t threads;
  PdeRange second_areas[2];
  int64_t unused1[11];
  struct {
    TrigParams params;
    int64_t unused[9];
  } transforms[4];
  int64_t reciprocals;  // own x steps: their place in the reals, counted from 0
  int64_t unused2;
  int64_t given[3];  // the intervals that init was called with
};
static_assert(offsetof(PdeParams, tables) == 15 * 8 && offsetof(PdeParams, from_0) == 23 * 8);
static_assert(offsetof(PdeParams, transforms) == 40 * 8 && offsetof(PdeParams, given) == 122 * 8);

// The reals begin with the lengths of the axes (after a commit the steps), q, and the largest |q|
// that may count as 0 without D sides: 1e-10, or 1e-4 in single precision but for boxes. Set this
// to 0 after init if a smaller positive q matters. A sphere has the first latitude in the place of
// the third length.

// ---- what the routines take ----

#define QEL_INIT_2D(T)                                                                      \
  const T *ax, const T *bx, const T *ay, const T *by, const int64_t *nx, const int64_t *ny, \
      const char *sides, const T *q, PdeParams *params, T *reals, int64_t *status
#define QEL_INIT_3D(T)                                                                             \
  const T *ax, const T *bx, const T *ay, const T *by, const T *az, const T *bz, const int64_t *nx, \
      const int64_t *ny, const int64_t *nz, const char *sides, const T *q, PdeParams *params,      \
      T *reals, int64_t *status
#define QEL_INIT_SPHERE(T)                                                                  \
  const T *ap, const T *bp, const T *at, const T *bt, const int64_t *np, const int64_t *nt, \
      const T *q, PdeParams *params, T *reals, int64_t *status

#define QEL_STEP_2D(T)                                                                  \
  T *f, const T *bd_ax, const T *bd_bx, const T *bd_ay, const T *bd_by, void **xhandle, \
      PdeParams *params, T *reals, int64_t *status
// `...` is x_steps where the x intervals have their own lengths.
#define QEL_STEP_3D(T, ...)                                                             \
  T *f, const T *bd_ax, const T *bd_bx, const T *bd_ay, const T *bd_by, const T *bd_az, \
      const T *bd_bz, void **xhandle, void **yhandle, PdeParams *params,                \
      T *reals __VA_OPT__(, ) __VA_ARGS__, int64_t *status
#define QEL_STEP_SECTOR(T) T *f, void **handle, PdeParams *params, T *reals, int64_t *status
#define QEL_STEP_CIRCLES(T) \
  T *f, void **handle1, void **handle2, PdeParams *params, T *reals, int64_t *status

#define QEL_PROBLEMS(p, T)                                                            \
  QEL_KERNEL_FUNCTION(void, qel_pdepl_avx2_##p##_init_helmholtz_2d, QEL_INIT_2D(T))   \
  QEL_KERNEL_FUNCTION(void, qel_pdepl_avx2_##p##_commit_helmholtz_2d, QEL_STEP_2D(T)) \
  QEL_KERNEL_FUNCTION(void, qel_pdepl_avx2_##p##_helmholtz_2d, QEL_STEP_2D(T))        \
  QEL_KERNEL_FUNCTION(void, qel_pdepl_avx2_##p##_init_helmholtz_3d, QEL_INIT_3D(T))   \
  QEL_KERNEL_FUNCTION(void, qel_pdepl_avx2_##p##_commit_helmholtz_3d, QEL_STEP_3D(T)) \
  QEL_KERNEL_FUNCTION(void, qel_pdepl_avx2_##p##_helmholtz_3d, QEL_STEP_3D(T))        \
  QEL_KERNEL_FUNCTION(void, qel_pdepl_avx2_##p##_init_sph_np, QEL_INIT_SPHERE(T))     \
  QEL_KERNEL_FUNCTION(void, qel_pdepl_avx2_##p##_commit_sph_np, QEL_STEP_SECTOR(T))   \
  QEL_KERNEL_FUNCTION(int64_t, qel_pdepl_avx2_##p##_sph_np, QEL_STEP_SECTOR(T))       \
  QEL_KERNEL_FUNCTION(void, qel_pdepl_avx2_##p##_init_sph_p, QEL_INIT_SPHERE(T))      \
  QEL_KERNEL_FUNCTION(void, qel_pdepl_avx2_##p##_commit_sph_p, QEL_STEP_CIRCLES(T))   \
  QEL_KERNEL_FUNCTION(int64_t, qel_pdepl_avx2_##p##_sph_p, QEL_STEP_CIRCLES(T))
QEL_FOR_SD(QEL_PROBLEMS)

QEL_KERNEL_FUNCTION(void, qel_pdepl_avx2_s_init_helmholtz_nonuniform_3d, QEL_INIT_3D(float))
QEL_KERNEL_FUNCTION(void, qel_pdepl_avx2_s_commit_helmholtz_nonuniform_3d,
                    QEL_STEP_3D(float, const float* x_steps))
QEL_KERNEL_FUNCTION(void, qel_pdepl_avx2_s_helmholtz_nonuniform_3d, QEL_STEP_3D(float))

QEL_KERNEL_FUNCTION(void, qel_pdepl_avx2_free_helmholtz_2d, void** xhandle, PdeParams* params,
                    int64_t* status)
QEL_KERNEL_FUNCTION(void, qel_pdepl_avx2_free_helmholtz_3d, void** xhandle, void** yhandle,
                    PdeParams* params, int64_t* status)
QEL_KERNEL_FUNCTION(void, qel_pdepl_avx2_free_sph_np, void** handle, PdeParams* params,
                    int64_t* status)
QEL_KERNEL_FUNCTION(void, qel_pdepl_avx2_free_sph_p, void** handle1, void** handle2,
                    PdeParams* params, int64_t* status)
