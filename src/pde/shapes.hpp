/*
 * Describes each kind of problem as a constant, so that one set of templates serves planes, boxes
 * and spheres. A Shape tells which axis keeps its tridiagonal systems and which are transformed,
 * and its Codes give the numbers to report when a step fails. The init, commit and solve of one
 * problem have to use the same constant, as each relies on what the step before it stored. Members
 * that an initializer leaves out are 0 or false.
 */
#pragma once

// The problems that can be solved, as data: their axes, and the numbers of their messages.

#include <cstdint>

namespace qel::pde {

enum Side : int64_t { dirichlet, neumann, periodic };

// Numbers of messages.
struct Codes {
  int64_t state, sizes[3], sizes_in_solve[3], kind, sides[6], pairs[3], lengths[3], negative_q;
  int64_t transform, short_circle[2], no_circle[2];  // of a transformed axis; when it is periodic
  int64_t odd, table, no_step, no_scaling;
  // Solution::run returns the first for a missing or unfit transform or a lack of memory, the
  // second for a singular system.
  int64_t transform_stage, system_stage;
};

// How the problems differ.
struct Shape {
  int dims, solved;    // axis of the tridiagonal systems
  int transformed[2];  // the others, in the order of handles and tables
  bool sphere, circles, own_steps;
  Codes codes;
};
constexpr Codes plane_codes{.state = 12,
                            .sizes = {0, 1, 11},
                            .sizes_in_solve = {0, 1, 11},
                            .kind = 5,
                            .sides = {6, 7, 8, 9, 20, 21},
                            .pairs = {10067, 10089, 10020},
                            .lengths = {3, 4, 18},
                            .negative_q = 904,
                            .transform = 24,
                            .short_circle = {10024, 10024},
                            .no_circle = {10030, 10030},
                            .table = 26,
                            .no_step = 15,
                            .transform_stage = 25,
                            .system_stage = 26};
// Starts from the plane's numbers. In single precision short_circle becomes 23, 24 and no_circle
// 10030, 30; in double both stay as they were.
constexpr Codes box_codes(bool single) {
  Codes c = plane_codes;
  c.kind = 19, c.no_step = 33, c.transform_stage = 31;
  if (single) {
    c.pairs[2] = 22;
    c.short_circle[0] = 23, c.short_circle[1] = 24, c.no_circle[1] = 30;
  }
  return c;
}
constexpr Codes sphere_codes{.state = 10012,
                             .sizes = {10000, 1},
                             .sizes_in_solve = {10000, 10001},
                             .lengths = {10003, 10004},
                             .negative_q = 10904,
                             .transform = 10024,
                             .short_circle = {10024},
                             .no_circle = {10030},
                             .odd = 10202,
                             .table = 10026,
                             .no_step = 10015,
                             .no_scaling = 10016,
                             .transform_stage = 25,
                             .system_stage = 26};

// `transformed` is left at 0, 0, and a solve reads dims - 1 = 1 entry of it: x.
constexpr Shape rectangle{.dims = 2, .solved = 1, .codes = plane_codes};
template <class T>
constexpr Shape box{
    .dims = 3, .solved = 2, .transformed = {0, 1}, .codes = box_codes(sizeof(T) == 4)};
// Uneven steps rule out a transform of x, so its systems are solved. Handles follow `transformed`,
// so the first one, xhandle, belongs to z.
constexpr Shape own_steps{
    .dims = 3, .solved = 0, .transformed = {2, 1}, .own_steps = true, .codes = box_codes(true)};
constexpr Shape sector{.dims = 2, .solved = 1, .sphere = true, .codes = sphere_codes};
constexpr Shape circles{
    .dims = 2, .solved = 1, .sphere = true, .circles = true, .codes = sphere_codes};

}  // namespace qel::pde
