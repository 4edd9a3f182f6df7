#pragma once

// From a right-hand side that a commit has prepared to the solution, in place.

#include <atomic>
#include <numeric>

#include "pde/problem.hpp"
#include "pde/stages.hpp"

namespace qel::pde {

template <class T>
class Solution {
  using V = Group<T>;

 public:
  Solution(const Problem<T>& problem, T* f)
      : p_(problem),
        f_(f),
        axes_{p_.axis(0), p_.axis(1), p_.axis(2)},
        solved_(axes_[p_.shape.solved]) {
    for (int d = 0; d < 3; ++d) size_[d] = axes_[d].count;
  }

  // Whether the solution is right up to a constant only.
  bool is_singular() const {
    for (const Axis& a : axes_)
      if (a.low == dirichlet || a.high == dirichlet) return false;
    const T q = std::abs(p_.q), step = p_.step[p_.shape.solved], square = step * step;
    // A commit on a sphere has scaled q with the right-hand side.
    if (p_.shape.sphere) return q == 0 || q < p_.tolerance * square;
    // Small beside 1 on a fine grid, and beside the differences on a coarse one.
    return q <= p_.tolerance && q * square <= p_.tolerance;
  }

  // The code of what failed, or 0.
  int64_t run(const Handles& handles) {
    const Shape& shape = p_.shape;
    const int transformed = shape.dims - 1;
    size_t bytes = solved_.count * sizeof(V) + System<T>::work_bytes(solved_.count);
    double scale = 1;
    for (int i = 0; i < transformed; ++i) {
      const Axis& a = axes_[shape.transformed[i]];
      if (!*handles[i]) return shape.codes.transform_stage;
      const auto& t = kept_in<Trig<V>>(*handles[i]);
      if (t.kind != a.kind() || t.n != a.n) return shape.codes.transform_stage;
      transforms_[i] = &t;
      bytes = std::max(bytes, a.count * sizeof(V) + t.work_bytes());
      scale /= a.is_periodic() ? a.n : 2 * a.n;
    }
    if (!take_memory(whole_lines(bytes))) return shape.codes.transform_stage;
    make_waves();
    make_rows(scale);
    clear_sides();

    run_steps();
    close_circles();
    if (shape.sphere) close_latitudes();
    return solved_all_ ? 0 : shape.codes.system_stage;
  }

  // Of all nodes, to 0.
  void remove_mean() {
    const int64_t points = size_[0] * size_[1] * size_[2];
    double sums[16] = {};  // side by side, as one addition would wait for the other
    int64_t i = 0;
    for (; i + 16 <= points; i += 16)
      EACH(k, 16) sums[k] += f_[i + k];
    for (; i < points; ++i) sums[0] += f_[i];
    const T mean = std::accumulate(sums, sums + 16, 0.) / points;
    for (i = 0; i < points; ++i) f_[i] -= mean;
  }

 private:
  // The share of a mode that has no place at a node: the answer there is 0 in all digits.
  static constexpr T held = 1e9, held_at_pole = 1e25;

  bool take_memory(size_t bytes) {
    const int64_t points = size_[0] * size_[1] * size_[2], some = 1 << 14;
    const int64_t threads =
        std::min({p_.params.threads, int64_t{core::qel_serv_max_threads()}, points / some});
    team_ = {std::max<int64_t>(threads, 1), bytes, nullptr};
    team_.memory = memory_.take<char>(team_.threads * bytes);
    if (!team_.memory) team_.threads = 1, team_.memory = memory_.take<char>(bytes);
    for (int d = 0; d < 3; ++d)
      if (!(waves_[d] = memory_.take<T>(size_[d]))) return false;
    system_.rows = memory_.take<Row<T>>(solved_.count);
    return team_.memory && system_.rows;
  }

  // There through the transformed axes, the systems, and back.
  int axis_of(int step) const {
    const int last = 2 * p_.shape.dims - 2;
    return step == last / 2 ? p_.shape.solved : p_.shape.transformed[std::min(step, last - step)];
  }
  // The whole grid, or one of its planes.
  struct Part {
    T* f;
    int64_t size[3], z;
    Team team;
    bool by_rows = false;

    // op as for for_lines, with the number of a line in the whole grid.
    template <class Op>
    void for_lines(int axis, const Op& op) const {
      const int64_t before = z * size[axis == 0];
      pde::for_lines(f, size, axis, by_rows, team,
                     [&](V* lines, int64_t first, void* work) { op(lines, before + first, work); });
    }
  };
  // Planes of x and y stay in the cache while all that can be done in them is done.
  void run_steps() {
    const int steps = 2 * p_.shape.dims - 1;
    // Steps of their own let the ends of a row differ much. Even rows end between two pairs.
    const bool by_rows = p_.shape.own_steps && size_[0] % 2;
    for (int i = 0; i < steps;) {
      if (p_.shape.dims == 2 || axis_of(i) == 2) {
        do_step(i++, {f_, {size_[0], size_[1], size_[2]}, 0, team_, by_rows});
        continue;
      }
      const int first = i;
      while (i < steps && axis_of(i) != 2) ++i;
      const int64_t plane = size_[0] * size_[1];
      team_.share(size_[2], [&](int64_t z, char* memory) {
        const Part part{f_ + z * plane, {size_[0], size_[1], 1}, z, {1, team_.bytes, memory}};
        for (int step = first; step < i; ++step) do_step(step, part);
      });
    }
  }
  void do_step(int step, const Part& part) {
    const int transformed = p_.shape.dims - 1;
    if (step < transformed)
      transform<true>(step, part);
    else if (step > transformed)
      transform<false>(2 * transformed - step, part);
    else
      solve_systems(part);
  }

  // What each node of a transformed axis adds to the mode.
  void make_waves() {
    for (int d = 0; d < 3; ++d) std::fill_n(waves_[d], size_[d], T(0));
    for (int i = 0; i < p_.shape.dims - 1; ++i) {
      const int d = p_.shape.transformed[i];
      const Axis& a = axes_[d];
      const T* const table = p_.table(i);
      const T q = p_.shape.own_steps && i == 0 ? p_.q : 0;
      const int64_t before =
          a.first ? 1 : a.kind() == Kind::sine2;  // the first entry belongs there
      for (int64_t k = 0; k < a.count; ++k) {
        const int64_t node = a.first + k, wave = node - before;
        waves_[d][k] = node < a.begin || node >= a.end
                           ? held
                           : table[a.is_periodic() ? std::min(wave, a.n - wave) : wave] + q;
      }
    }
  }

  // f is multiplied by `scale`, too.
  void make_rows(double scale) {
    const int64_t n = solved_.end - solved_.begin;
    system_.n = n;
    system_.cyclic = solved_.is_periodic();
    if (p_.shape.sphere)
      make_sphere_rows(scale);
    else
      make_plane_rows(scale);
    system_.before = system_.cyclic             ? system_.rows[n - 1].next
                     : solved_.low == dirichlet ? link(0)
                                                : 0;
  }
  // Between node k and the next one; 0 beyond the ends.
  double length(int64_t k) const {
    if (solved_.is_periodic()) k = (k + solved_.n) % solved_.n;
    if (k < 0 || k >= solved_.n) return 0;
    return p_.shape.own_steps ? 1 / double(p_.reals[p_.params.reciprocals + k]) : 1;
  }
  double link(int64_t k) const {
    const double step = p_.step[1];
    return p_.shape.sphere ? std::sin(p_.reals[2] + (k + .5) * step) : 1 / length(k);
  }
  void make_plane_rows(double scale) {
    for (int64_t k = solved_.begin; k < solved_.end; ++k) {
      const double share = (length(k - 1) + length(k)) / 2;
      const bool at_end = !solved_.is_periodic() && (k == 0 || k == solved_.n);
      // f counts half at a Neumann end already.
      system_.rows[k - solved_.begin] = {T(length(k) ? link(k) : 0), T(share), 0,
                                         T(scale * share * (at_end ? 2 : 1)), T(share)};
    }
  }
  void make_sphere_rows(double scale) {
    const T* const sine = p_.table(1);
    const double q = is_singular() ? 0 : p_.q;
    for (int64_t k = 1; k < solved_.n; ++k)
      system_.rows[k - solved_.begin] = {T(link(k)), 1 / sine[k], T(q * sine[k]), T(scale),
                                         sine[k]};
    if (solved_.begin > 0) return;
    const double cap = (1 - std::cos(p_.step[1] / 2.)) / p_.step[1];
    // A pole takes its right-hand side from the next row.
    for (const int64_t pole : {int64_t{0}, solved_.n}) {
      const double beside = solved_.n > 1 ? sine[pole ? pole - 1 : 1] : 1;
      system_.rows[pole] = {T(pole ? 0 : link(0)), held_at_pole, T(q * cap),
                            T(scale * cap / beside), T(cap)};
    }
  }

  // Lines of known values could reach their neighbours.
  void clear_sides() {
    for (int d = 0; d < p_.shape.dims; ++d) {
      const Axis& a = axes_[d];
      const bool at_poles = p_.shape.sphere && d == 1;
      if (a.first == 0 && (a.low == dirichlet || at_poles)) p_.for_side(f_, d, 0, clear);
      if (a.first + a.count > a.n && (a.high == dirichlet || at_poles))
        p_.for_side(f_, d, a.count - 1, clear);
    }
  }
  static constexpr auto clear = [](T& x, auto...) { x = 0; };

  // Equal lines may differ in their last digits after a transform.
  void close_circles() {
    for (int64_t d = 0, step = 1; d < p_.shape.dims; step *= size_[d++]) {
      const int64_t n = axes_[d].n, back = n * step;
      if (axes_[d].is_periodic() && size_[d] > n)
        p_.for_side(f_, d, n, [=](T& x, auto...) { x = (&x)[-back]; });
    }
  }

  // The first and the last one have one value: that of a pole, or 0. Their neighbours may have left
  // last digits there.
  void close_latitudes() {
    const Axis& a = axes_[1];
    for (const int64_t j : {int64_t{0}, a.n}) {
      T* const row = f_ + j * size_[0];
      std::fill_n(row, size_[0], a.low == dirichlet ? 0 : *row);
    }
  }

  template <bool forward>
  void transform(int i, const Part& part) {
    const int d = p_.shape.transformed[i];
    const Trig<V>& trig = *transforms_[i];
    const Axis& a = axes_[d];
    const bool whole = a.count == a.n + 1;
    part.for_lines(d, [&](V* line, int64_t, void* work) {
      const auto in = [=, first = a.first](int64_t k) { return line[k - first]; };
      const auto out = [=, first = a.first](int64_t k, const V& value) { line[k - first] = value; };
      V &low = line[0], &high = line[a.count - 1];
      if constexpr (forward) {
        if (a.low == neumann) low = T(2) * low;
        if (a.high == neumann) high = T(2) * high;
        if (a.is_periodic() && whole) low = T(.5) * (low + high);
        trig.forward(work, in, out);
        if (whole && a.low == dirichlet) low = {};
        if (whole && a.high != neumann) high = {};
      } else {
        trig.backward(work, in, out);
      }
    });
  }

  void solve_systems(const Part& part) {
    const int d = p_.shape.solved, fast = d == 0, slow = d == 2 ? 1 : 2;
    const int64_t all = size_[fast] * size_[slow];
    const bool singular = is_singular(), joins = solved_.is_periodic() && solved_.count > solved_.n;
    part.for_lines(d, [&](V* line, int64_t first, void* work) {
      alignas(64) T modes[V::lines];
      for (int64_t i = 0; i < V::lines; ++i) {
        const int64_t at = first + i;
        modes[i] =
            at < all ? waves_[fast][at % size_[fast]] + waves_[slow][at / size_[fast]] : held;
      }
      const bool constant = singular && first == 0;
      if (constant) modes[0] = 0;
      V* const f = line + (solved_.begin - solved_.first);
      if (joins) f[0] = T(.5) * (f[0] + f[solved_.n]);
      if (p_.shape.sphere && solved_.begin == 0) f[0] = f[1], f[solved_.n] = f[solved_.n - 1];
      if (p_.q < 0 && is_indefinite(*std::min_element(modes, modes + V::lines))) {
        for (int64_t i = 0; i < V::lines; ++i)
          if (!solve_indefinite(system_, modes[i], reinterpret_cast<T*>(f) + i, work))
            solved_all_ = false;
      } else {
        solve(system_, {load<Vec<T>>(modes), load<Vec<T>>(modes + V::lines / 2)}, constant, f,
              work);
      }
      // At known values, transforms have left last digits of the lines beside them. No system makes
      // them smaller, and the way back would return them.
      std::fill(line, f, V{}), std::fill(f + system_.n, line + solved_.count, V{});
      if (joins) f[solved_.n] = f[0];
    });
  }
  bool is_indefinite(T mode) const {
    return std::any_of(system_.rows, system_.rows + system_.n,
                       [=](const Row<T>& r) { return mode * r.share + r.own < 0; });
  }

  const Problem<T>& p_;
  T* const f_;
  const Axis axes_[3], &solved_;
  int64_t size_[3];
  dft::Memory memory_;
  Team team_;
  T* waves_[3];
  System<T> system_;
  const Trig<V>* transforms_[2];
  std::atomic<bool> solved_all_ = true;
};

}  // namespace qel::pde
