#pragma once

// What the solvers have in common: the grid as the caller describes it, checks, and the commit,
// which sets up transforms and tables and folds what is known at the sides into the right-hand
// side.

#include <cmath>
#include <numbers>
#include <optional>

#include "kernel_api/poisson.hpp"
#include "pde/handle.hpp"
#include "pde/messages.hpp"
#include "pde/shapes.hpp"
#include "pde/trig.hpp"

namespace qel::pde {

struct Axis {
  int64_t n;  // intervals
  int64_t low, high;
  int64_t begin, end;    // nodes with unknown values
  int64_t first, count;  // nodes that the grid holds

  Axis(int64_t n, int64_t low, int64_t high, bool reduced)
      : n(n),
        low(low),
        high(high),
        begin(low == dirichlet),
        end(n + (high == neumann)),
        first(reduced ? begin : 0),
        count(reduced ? end - begin : n + 1) {}
  bool is_periodic() const { return low == periodic; }
  bool is_mixed() const { return low + high == 1; }
  bool is_known() const {
    return low >= 0 && low <= periodic && high >= 0 && high <= periodic &&
           (low == periodic) == (high == periodic);
  }
  Kind kind() const {
    return low == periodic   ? Kind::periodic
           : low == neumann  ? (high == neumann ? Kind::cosine1 : Kind::cosine2)
           : high == neumann ? Kind::sine2
                             : Kind::sine1;
  }
};

// Of the tables in the reals.
struct Places {
  PdeRange tables[2], areas[2], second_areas[2];
};

// Until a commit the first table has no place.
inline bool is_committed(const PdeParams& p) { return p.tables[0].first != 0; }
inline void forget_commit(PdeParams& p) { p.tables[0].first = 0; }

// What a commit does: each digit of the caller's `state` is 0, or 9 to leave out a phase.
struct Phases {
  bool sets_up, folds, scales;
};
constexpr int64_t no_phase = 999;

using Handles = void** [2];
template <class T>
using Boundary = const T* [6];  // values or slopes at the sides, in the order of PdeParams

// One call for a problem.
template <class T>
struct Problem {
  const Shape& shape;
  PdeParams& params;
  T* const reals;
  int64_t* const status;
  T* const step = reals;  // lengths before the set-up
  T& q = reals[3];
  T& tolerance = reals[4];

  int64_t end(int64_t result) { return *status = params.state = result; }
  void report(int64_t code) const {
    report_problem(code, reinterpret_cast<const int64_t*>(&params), reals);
  }
  bool fail(int64_t code, Status result = wrong) {
    report(code);
    end(result);
    return false;
  }

  bool is_reduced() const { return shape.own_steps && params.reduced; }
  Axis axis(int d) const {
    if (d >= shape.dims) return {0, neumann, neumann, false};
    if (shape.sphere) {  // a pole is the end of an interval, and has one value
      const Side side = d == 0 ? (shape.circles ? periodic : dirichlet)
                               : (shape.circles && params.kind == 0 ? neumann : dirichlet);
      return {params.n[d], side, side, false};
    }
    return {shape.own_steps ? params.given[d] : params.n[d], params.sides[2 * d],
            params.sides[2 * d + 1], is_reduced()};
  }
  // Of transformed axis i: its eigenvalues. For a sphere, 1: the sines of the latitudes.
  T* table(int i) const { return reals + params.tables[i].first - 1; }
  // What f and the systems are scaled by, but for the square.
  T scale() const { return shape.own_steps ? 1 : step[shape.solved]; }

  bool check_sizes(const int64_t (&codes)[3]) {
    for (int d = 0; d < shape.dims; ++d)
      if (params.n[d] < 1 || (shape.own_steps && params.n[d] != axis(d).count - 1))
        return fail(codes[d]);
    return true;
  }
  bool check_grid() {
    return check_sizes(shape.codes.sizes) &&
           (!shape.circles || params.n[0] % 2 == 0 || fail(shape.codes.odd));
  }
  bool check_kind() {
    return static_cast<uint64_t>(params.kind) < (shape.dims == 3 ? 64 : 16) ||
           fail(shape.codes.kind);
  }
  bool check_sides() {
    for (int i = 0; i < 2 * shape.dims; ++i)
      if (params.sides[i] < dirichlet || params.sides[i] > periodic)
        return fail(shape.codes.sides[i]);
    return true;
  }
  bool check_description() {  // the kind of a rectangle is not read here
    if ((shape.dims == 3 && !check_kind()) || !check_sides()) return false;
    for (int d = 0; d < shape.dims; ++d)
      if (!axis(d).is_known()) return fail(shape.codes.pairs[d]);
    return true;
  }

  void commit(T* f, const Boundary<T>& boundary, const Handles& handles, const T* x_steps);
  std::optional<Phases> phases() const;
  bool set_up(const Handles& handles);
  bool measure_again();
  Places places() const;
  bool make_transforms(const Handles& handles);
  bool make_transform(int i, void** handle);
  bool measure();
  bool write_tables();
  bool scale_right_side(T* f);
  void take_reciprocals(const T* x_steps);
  struct Weights {
    T value, slope;
  };
  Weights weights(int side) const;
  void fold(T* f, const Boundary<T>& boundary) const;
  void add_values(T* f, int side, const T* given) const;
  void add_slopes(T* f, int side, const T* given) const;
  bool has_places() const;
  bool knows_sides() const;
  void set_known_values(T* f, const Boundary<T>& boundary) const;

  // The place of a side along its axis.
  int64_t node_of(int side) const { return side % 2 ? axis(side / 2).count - 1 : 0; }
  // op(x, k, i, j) for the nodes x of a side: value k of those given for it, place i along the
  // first of the other axes and j along the second.
  template <class Op>
  void for_side(T* f, int d, int64_t place, const Op& op) const {
    const int64_t step[] = {1, axis(0).count, axis(0).count * axis(1).count};
    const int a = d == 0, b = d == 2 ? 1 : 2;
    const int64_t count = axis(a).count;
    f += place * step[d];
    for (int64_t j = 0; j < axis(b).count; ++j)
      for (int64_t i = 0; i < count; ++i) op(f[i * step[a] + j * step[b]], i + j * count, i, j);
  }
};

template <class T>
std::optional<Phases> Problem<T>::phases() const {
  const int64_t digits[] = {params.state % 10, params.state / 10 % 10, params.state / 100};
  for (const int64_t digit : digits)
    if (digit != 0 && digit != 9) return {};
  return Phases{.sets_up = digits[0] == 0,
                .folds = digits[1] == 0 && !shape.sphere,
                .scales = digits[2] == 0 && !shape.own_steps};
}

template <class T>
void Problem<T>::commit(T* f, const Boundary<T>& boundary, const Handles& handles,
                        const T* x_steps) {
  const auto phases = this->phases();
  if (!phases) return void(fail(shape.codes.state, out_of_order));
  const auto [sets_up, folds, scales] = *phases;
  if (sets_up)
    for (void** const handle : handles)
      if (handle) *handle = nullptr;
  if (params.state != no_phase && !check_grid()) return;
  *status = running;
  if (!(sets_up ? set_up(handles) : measure_again())) return;
  if (scales && !scale_right_side(f)) return;
  if (folds && !sets_up && !(check_kind() && check_sides())) return;
  if (shape.own_steps) take_reciprocals(x_steps);
  if (folds) fold(f, boundary);
  end(sets_up && q < 0 ? warned : ok);
}

template <class T>
bool Problem<T>::set_up(const Handles& handles) {
  if (!shape.sphere && !(check_description() && measure())) return false;
  if (q < 0) report(shape.codes.negative_q);
  if (make_transforms(handles) && (!shape.sphere || measure()) && write_tables()) return true;
  for (void** const handle : handles)
    if (handle) release(handle);
  return false;
}

// Whole circles take the lengths anew in every commit. That alone is no set-up.
template <class T>
bool Problem<T>::measure_again() {
  if (!shape.circles) return true;
  const bool committed = is_committed(params);
  if (!measure() || !write_tables()) return false;
  if (!committed) forget_commit(params);
  return true;
}

// The reals: a table for each transformed axis, or one and the sines of the latitudes; then room
// for one or two transforms of each.
template <class T>
Places Problem<T>::places() const {
  Places p{};
  const Axis a = axis(shape.transformed[0]), b = axis(shape.dims == 3 ? shape.transformed[1] : 1);
  const bool box = shape.dims == 3;
  p.tables[0] = {6, a.n + 6};
  if (!box && (shape.sphere || a.is_periodic())) ++p.tables[0].last;
  int64_t last = p.tables[0].last;
  if (box || shape.sphere || a.is_periodic())
    p.tables[1] = {last + 1, last + b.n + 1 + !box}, last = p.tables[1].last;
  for (int i = 0; i < shape.dims - 1; ++i) {
    const Axis& axis = i ? b : a;
    const int64_t room = axis.is_periodic() ? 3 * axis.n / 4 : 3 * axis.n / 2 + box;
    p.areas[i] = {last + 1, last + 1 + room};
    last = p.areas[i].last;
    if (axis.is_periodic())
      p.second_areas[i] = {last + 1, last + 1 + room}, last = p.second_areas[i].last;
    else if (box && i == 0)
      p.second_areas[i] = {last, last};
  }
  return p;
}

template <class T>
bool Problem<T>::make_transforms(const Handles& handles) {
  for (int i = 0; i < shape.dims - 1; ++i)
    if (!make_transform(i, handles[i])) return false;
  return true;
}

// The integers describe a periodic axis by two transforms of half the length.
template <class T>
bool Problem<T>::make_transform(int i, void** handle) {
  const Axis a = axis(shape.transformed[i]);
  const bool twice = a.is_periodic();
  const int64_t n = twice ? a.n / 2 : a.n;
  for (int k = 0; k <= twice; ++k) {
    TrigParams& t = params.transforms[i + 2 * k].params;
    set_defaults(n, twice ? k : a.is_mixed() ? 2 : a.low, &t);
    t.errors = params.errors, t.warnings = params.warnings;
    t.from_0 = params.from_0, t.threads = params.threads;
  }
  const Codes& c = shape.codes;
  if (n < 2) return fail(twice ? c.short_circle[i] : c.transform, no_transform);
  if (keep<Trig<Group<T>>>(handle, a.kind(), a.n))
    return fail(twice ? c.no_circle[i] : c.transform, no_transform);
  return true;
}

// Lengths become steps.
template <class T>
bool Problem<T>::measure() {
  const Places p = places();
  std::copy_n(p.tables, 2, params.tables);
  std::copy_n(p.areas, 2, params.areas);
  for (int i = 0; i < 2; ++i)
    if (p.second_areas[i].first) params.second_areas[i] = p.second_areas[i];
  if (shape.sphere) {
    const T from = reals[2], to = from + step[1], between = (to - from) / params.n[1];
    for (int64_t j = 0; j <= params.n[1]; ++j)
      table(1)[j] = std::sin(double(fma(T(j), between, from)));
  }
  for (int d = 0; d < shape.dims; ++d) {
    if (!(step[d] > 0)) return fail(shape.codes.lengths[d]);
    step[d] /= axis(d).n;
  }
  return true;
}

// Of each transformed axis the eigenvalues of -u'', scaled as f, and q with those of x.
template <class T>
bool Problem<T>::write_tables() {
  for (int i = 0; i < shape.dims - 1; ++i) {
    const int d = shape.transformed[i];
    const Axis a = axis(d);
    if (a.n == 0 || step[d] == 0) return fail(shape.codes.table, no_table);
    const bool mixed = a.is_mixed(), moved = a.first && a.high == dirichlet;
    const double half_turns = a.is_periodic() ? 1 : mixed ? .25 : .5;
    const T angle = T(half_turns * std::numbers::pi) / a.n, h = scale(), ratio = 2 * h / step[d],
            least = d == 0 && !shape.sphere ? h * q * h : 0;  // x is transformed with equal steps
    for (int64_t k = 0; k <= a.n; ++k) {
      const T sine = std::sin(double(angle * T(mixed ? 2 * k + 1 : k + moved))),
              root = shape.own_steps ? 2 * sine / step[d] : ratio * sine;
      table(i)[k] = fma(root, root, least);
    }
  }
  return true;
}

template <class T>
bool Problem<T>::scale_right_side(T* f) {
  const bool has_sines = is_committed(params) || shape.circles;
  if (shape.sphere && !has_sines) return fail(shape.codes.state, out_of_order);
  if (!(step[shape.solved] > 0)) return fail(shape.codes.no_step);
  if (shape.sphere && step[0] == 0) return fail(shape.codes.no_scaling, no_table);
  const T square = scale() * scale();
  const int64_t row = axis(0).count, rows = axis(1).count * axis(2).count;
  if (shape.sphere) q *= square;
  for (int64_t j = 0; j < rows; ++j) {
    const T factor = shape.sphere ? square * table(1)[j] : square;
    for (int64_t i = 0; i < row; ++i) f[i + j * row] *= factor;
  }
  return true;
}

template <class T>
void Problem<T>::take_reciprocals(const T* x_steps) {
  params.reciprocals = 13 + 5 * (params.given[1] + params.given[2]) / 2;
  T* const r = reals + params.reciprocals;
  const int64_t n = params.given[0];
  for (int64_t i = 0; i < n; ++i) r[i] = 1 / x_steps[i];
  if (n > 0) r[n] = r[n - 1];
}

// What known values and slopes at a side add to a node that lies beside it or on it.
template <class T>
auto Problem<T>::weights(int side) const -> Weights {
  const int d = side / 2;
  const bool high = side % 2;
  const Axis a = axis(d);
  if (shape.own_steps && d == 0) {
    const T* const r = reals + params.reciprocals + (high ? a.n - 1 : 0);
    const T next = a.n > 1 ? 1 / r[high ? -1 : 1] : 0;
    return {*r * 2 / (1 / *r + next), *r};
  }
  const T ratio = scale() / step[d];
  // With one interval the node beside the side lies on the other one, and counts half.
  return {ratio * ratio * (a.n > 1 ? 1 : 2), ratio * scale()};
}

// Known values leave the equations of their neighbours, and known slopes those of their own nodes,
// which then count half.
template <class T>
void Problem<T>::fold(T* f, const Boundary<T>& boundary) const {
  for (int side = 0; side < 2 * shape.dims; ++side) {
    if (params.sides[side] == dirichlet) add_values(f, side, boundary[side]);
    if (params.sides[side] == neumann) add_slopes(f, side, boundary[side]);
  }
  for (int side = 0; side < 2 * shape.dims; ++side) {
    if (params.sides[side] == dirichlet && !is_reduced())
      for_side(f, side / 2, node_of(side), [](T& x, auto...) { x = 0; });
    if (params.sides[side] == neumann)
      for_side(f, side / 2, node_of(side), [](T& x, auto...) { x /= 2; });
  }
}

template <class T>
void Problem<T>::add_values(T* f, int side, const T* given) const {
  const T weight = weights(side).value;
  const int64_t beside = is_reduced() ? 0 : side % 2 ? -1 : 1;
  for_side(f, side / 2, node_of(side) + beside,
           [=](T& x, int64_t k, auto...) { x += weight * given[k]; });
}

// Where two sides with slopes meet, seen along one axis, the mean of a slope and its neighbour.
template <class T>
void Problem<T>::add_slopes(T* f, int side, const T* given) const {
  const T weight = weights(side).slope;
  const bool plane = shape.dims == 2;
  const int d = side / 2, along = plane ? 1 - d : 2;
  const Axis line = axis(along);
  const int64_t start = line.low == neumann ? 0 : -1, end = line.count - (line.high == neumann),
                next = plane ? 1 : axis(d == 0).count;
  for_side(f, d, node_of(side), [=](T& x, int64_t k, int64_t i, int64_t j) {
    const int64_t at = plane ? i : j;
    const bool within = d == along || (at > start && at < end);
    x += weight * (given[k] + given[within ? k : at ? k - next : k + next]);
  });
}

// ---- for a solve ----

// Whether the tables are where a commit puts them.
template <class T>
bool Problem<T>::has_places() const {
  const auto same = [](const PdeRange& a, const PdeRange& b) {
    return a.first == b.first && a.last == b.last;
  };
  const Places p = places();
  return same(p.tables[0], params.tables[0]) && same(p.tables[1], params.tables[1]) &&
         same(p.areas[0], params.areas[0]) &&
         (!shape.circles || same(p.second_areas[0], params.second_areas[0]));
}

template <class T>
bool Problem<T>::knows_sides() const {
  for (int d = 0; d < shape.dims; ++d)
    if (!axis(d).is_known()) return false;
  return !shape.circles || params.kind == 0 || params.kind == 1;
}

template <class T>
void Problem<T>::set_known_values(T* f, const Boundary<T>& boundary) const {
  for (int side = 0; side < 2 * shape.dims; ++side)
    if (params.sides[side] == dirichlet)
      for_side(f, side / 2, node_of(side),
               [given = boundary[side]](T& x, int64_t k, auto...) { x = given[k]; });
}

}  // namespace qel::pde
