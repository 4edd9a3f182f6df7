#pragma once

// The secular equation of the divide-and-conquer SVD: for poles 0 <= d(0) < d(1) < ..., weights z
// and rho > 0,
//
//   1 / rho + sum of z(j)^2 / ((d(j) - sigma) * (d(j) + sigma)) = 0
//
// has one root sigma above each pole. The roots are wanted as distances from the poles: sigma alone
// would lose them to rounding.

#include <algorithm>
#include <cmath>

#include "lapack/common.hpp"

namespace qel::lapack {

// Of the roots of c * x^2 - a * x + b, (a + s) / (2 * c) and (a - s) / (2 * c), without
// cancellation. Rounding can turn the radicand negative.
template <class R>
inline R upper_root(R a, R b, R c) {
  const R s = std::sqrt(std::abs(a * a - 4 * b * c));
  return a >= 0 ? (a + s) / (2 * c) : 2 * b / (a - s);
}
template <class R>
inline R lower_root(R a, R b, R c) {
  return -upper_root(-a, b, c);
}

// The i-th root for two poles: a quadratic equation in sigma^2. It is solved for the distance from
// the nearer pole, in the next wider type, which holds every square and loses nothing that counts
// when the poles and the weights nearly balance.
template <class R>
R lasd5(int64_t i, const R* d, const R* z, R rho, R* delta, R* work) {
  using Wide = std::conditional_t<std::same_as<R, float>, double, long double>;
  const Wide low = d[0], high = d[1], gap = (high - low) * (high + low);
  const Wide a = Wide{rho} * z[0] * z[0], b = Wide{rho} * z[1] * z[1];
  const bool is_low = i == 0 && gap - 2 * a + 2 * b > 0;
  const Wide origin = is_low ? low : high;
  Wide square;  // sigma^2 - origin^2
  if (is_low)
    square = 2 * a * gap / (gap + a + b + std::sqrt((gap - a + b) * (gap - a + b) + 4 * a * b));
  else if (i == 0)
    square = lower_root<Wide>(a + b - gap, -b * gap, 1);
  else
    square = upper_root<Wide>(a + b - gap, -b * gap, 1);
  const Wide tau = square == 0 ? 0 : square / (origin + std::sqrt(origin * origin + square));
  for (int j = 0; j < 2; ++j) {
    delta[j] = (d[j] - origin) - tau;
    work[j] = (d[j] + origin) + tau;
  }
  return origin + tau;
}

// The root nearest to 0 of c + sum of weight(j) / (pole(j) - x), which lies between the upper two
// poles or between the lower two; `value` is the function at 0. In each step the third pole is
// replaced by what it adds to the other two and to the constant, right to the second derivative,
// and the quadratic equation that is left is solved. False if that leads nowhere.
template <class R>
bool laed6(bool between_upper, R c, const R* pole, const R* weight, R value, R& root) {
  // With the largest pole near 1 no product of two leaves the range.
  const R largest = std::max({std::abs(pole[0]), std::abs(pole[1]), std::abs(pole[2])});
  if (!std::isnormal(largest)) return false;
  const R scale = std::scalbn(R{1}, -std::ilogb(largest));
  const int at[3] = {between_upper ? 1 : 0, between_upper ? 2 : 1, between_upper ? 0 : 2};
  R p[3], y[3];
  for (int j = 0; j < 3; ++j) {
    p[j] = pole[at[j]] * scale;
    y[j] = weight[at[j]] * scale;
  }
  const R at_zero = value;
  R x = 0, low = value < 0 ? 0 : p[0], high = value < 0 ? p[1] : 0;
  for (int step = 0; step < 50; ++step) {
    const R below = p[0] - x, above = p[1] - x, outer = p[2] - x;
    const R by_below = below / outer, by_above = above / outer, span = p[1] - p[0];
    const R constant = c + y[2] / outer * ((p[2] - p[0]) / outer) * ((p[2] - p[1]) / outer);
    const R from_below = y[0] + y[2] * by_below * by_below * by_below * ((p[1] - p[2]) / span);
    const R from_above = y[1] + y[2] * by_above * by_above * by_above * ((p[2] - p[0]) / span);
    const R move = lower_root(constant * (below + above) + from_below + from_above,
                              below * above * value, constant);
    R next = x + move;
    if (!(next > low && next < high)) next = low + (high - low) / 2;
    const R moved = std::abs(next - x);
    x = next;
    // From the value at 0, which a sum of the terms would bury under their rounding errors.
    value = 0;
    for (int j = 0; j < 3; ++j) value += y[j] / (p[j] * (p[j] - x));
    value = at_zero + x * value;
    (value < 0 ? low : high) = x;
    // Steps triple the number of right digits.
    if (moved <= R{0x1p-18} * std::min({std::abs(x), x - p[0], p[1] - x})) {
      root = x / scale;
      return true;
    }
  }
  return false;
}

// A trial root and what the equation says there.
template <class R>
struct Secular {
  int64_t n;
  const R *d, *z;
  R rho;
  R *delta, *work;  // d - sigma, d + sigma
  R inverse = 1 / rho;
  R sigma = 0;

  // The terms of the poles below and above the origin, and their derivatives by sigma^2; the whole
  // function likewise; and how much of it may be rounding errors.
  R below = 0, below_slope = 0, above = 0, above_slope = 0, value = 0, slope = 0, bound = 0;

  R pole(int64_t j) const { return delta[j] * work[j]; }  // d(j)^2 - sigma^2
  R factor(int64_t j) const { return z[j] / pole(j); }
  R term(int64_t j) const { return z[j] * z[j] / pole(j); }

  void place(int64_t origin, R tau) {
    const R from = d[origin];
    sigma = tau + from;
    for (int64_t j = 0; j < n; ++j) delta[j] = (d[j] - from) - tau, work[j] = (from + d[j]) + tau;
  }
  void move(R step) {
    sigma += step;
    for (int64_t j = 0; j < n; ++j) delta[j] -= step, work[j] += step;
  }
  // The step of sigma for one of sigma^2.
  R step_for(R square) const {
    const R moved = sigma * sigma + square;
    return square / (moved > 0 ? std::sqrt(moved) + sigma : sigma);
  }

  // From the pole `first` to the one before `end`, in steps of 1 or -1.
  void add_terms(int64_t first, int64_t end, int64_t step, R& sum_of_terms, R& sum_of_slopes) {
    R sum = 0, slopes = 0, error = bound;
    constexpr int64_t block = 32;
    R factors[block];
    while (first != end) {
      const int64_t count = std::min(block, (end - first) * step),
                    low = step > 0 ? first : first - count + 1;
      for (int64_t j = 0; j < count; ++j) factors[j] = factor(low + j);
      for (int64_t j = 0; j < count; ++j) {
        const int64_t at = step > 0 ? j : count - 1 - j;
        const R t = factors[at];
        sum += z[low + at] * t;
        slopes += t * t;
        error += sum;
      }
      first += count * step;
    }
    sum_of_terms = sum, sum_of_slopes = slopes, bound = error;
  }
  void evaluate_below(int64_t origin) {
    bound = 0;
    add_terms(0, origin, 1, below, below_slope);
    bound = std::abs(bound);
  }
  bool is_root() const { return lamch<R>::eps * bound >= std::abs(value); }
};

inline constexpr int last_iteration = 400;

// The root above all poles; false if it was not reached.
template <class R>
bool find_last_root(Secular<R>& s) {
  const int64_t last = s.n - 1;
  const R low = s.d[last - 1], high = s.d[last], rho = s.rho;
  const R low_weight = s.z[last - 1] * s.z[last - 1], high_weight = s.z[last] * s.z[last];
  s.place(last, rho / 2 / (std::sqrt(high * high + rho / 2) + high));
  R others = 0;
  for (int64_t j = 0; j < last - 1; ++j) others += s.term(j);
  const R c = s.inverse + others;
  R tau = rho;
  const auto is_far = [&] {
    if (c + s.term(last - 1) + s.term(last) > 0) return false;
    const R far = std::sqrt(high * high + rho);
    return c <=
           low_weight / ((low + far) * ((high - low) + rho / (far + high))) + high_weight / rho;
  };
  if (!is_far()) {
    const R gap = (high - low) * (high + low);
    const R square = upper_root(-(gap * c) + low_weight + high_weight, -(high_weight * gap), c);
    tau = square / (std::sqrt(high * high + square) + high);
  } else if (const R most = rho / (std::sqrt(high * high + rho) + high); tau > 16 * most) {
    tau = most;  // large poles: the distances would drown in a shift far beyond the root
  }
  s.place(last, tau);

  const auto evaluate = [&] {
    s.evaluate_below(last);
    const R t = s.factor(last);
    s.above = t * s.z[last];
    s.above_slope = t * t;
    s.bound = 8 * -(s.above + s.below) + s.bound - s.above + s.inverse;
    s.value = s.inverse + s.above + s.below;
    s.slope = s.below_slope + s.above_slope;
  };
  evaluate();
  for (int iteration = 2; iteration <= last_iteration; ++iteration) {
    if (s.is_root()) return true;
    const bool is_first = iteration == 2;
    const R p = s.pole(last - 1), q = s.pole(last);
    const R a = (p + q) * s.value - p * q * s.slope, b = p * q * s.value;
    R c = s.value - p * s.below_slope - q * s.above_slope;
    if (is_first) c = std::abs(c);
    R square = is_first && c == 0 ? rho - s.sigma * s.sigma : upper_root(a, b, c);
    if (s.value * square > 0) square = -(s.value / s.slope);
    if (is_first && square - q > rho) square = q + rho;
    if (!is_first && square - q <= 0) square /= 2;
    s.move(s.step_for(square));
    evaluate();
  }
  return false;
}

// The root between poles i and i + 1; false if it was not reached.
template <class R>
class InnerRoot {
 public:
  InnerRoot(Secular<R>& s, int64_t i) : s(s), i(i) {}

  bool find() {
    place();
    const R others = evaluate();
    with_three_poles = k > 0 && k < s.n - 1 && (is_low ? others < 0 : others > 0);
    for (int iteration = 2; iteration <= last_iteration; ++iteration) {
      if (s.is_root()) return true;
      if (s.value <= 0)
        least = std::max(least, tau);
      else
        most = std::min(most, tau);
      const R before = s.value;
      step();
      evaluate();
      const bool is_slow = std::abs(s.value) > std::abs(before) / 10;
      if (iteration == 2)
        has_fixed_weights = (is_low ? -s.value : s.value) > std::abs(before) / 10;
      else if (s.value * before > 0 && is_slow)
        has_fixed_weights = !has_fixed_weights;
    }
    return false;
  }

 private:
  // Chooses the nearer pole as the origin and a first shift from there.
  void place() {
    const R low = s.d[i], high = s.d[i + 1], half_gap = gap() / 2;
    const R middle = std::sqrt((low * low + high * high) / 2);
    s.place(i, half_gap / (middle + low));
    R below = 0, above = 0;
    for (int64_t j = 0; j < i; ++j) below += s.term(j);
    for (int64_t j = s.n - 1; j > i + 1; --j) above += s.term(j);
    const R c = s.inverse + below + above;
    const R low_weight = s.z[i] * s.z[i], high_weight = s.z[i + 1] * s.z[i + 1];
    is_low = c + s.term(i) + s.term(i + 1) > 0;
    if (is_low) {
      k = i, least = 0, most = half_gap / (middle + low);
      const R square = lower_root(c * gap() + low_weight + high_weight, low_weight * gap(), c);
      tau = square / (std::sqrt(low * low + square) + low);
      const R tiny = std::sqrt(lamch<R>::eps);
      is_geometric = low <= tiny * high && std::abs(s.z[i]) <= tiny && low > 0;
      if (is_geometric) tau = std::min(10 * low, most);
    } else {
      k = i + 1, least = -(half_gap / (middle + high)), most = 0;
      const R square = -upper_root(c * gap() - low_weight - high_weight, -(high_weight * gap()), c);
      tau = square / (std::sqrt(std::abs(high * high + square)) + high);
    }
    s.place(k, tau);
  }

  // Returns the function without the term of the origin.
  R evaluate() {
    s.evaluate_below(k);
    s.add_terms(s.n - 1, k, -1, s.above, s.above_slope);
    const R others = s.inverse + s.above + s.below, t = s.factor(k), own = t * s.z[k];
    s.slope = s.below_slope + s.above_slope + t * t;
    s.value = others + own;
    s.bound = 8 * (s.above - s.below) + s.bound + 2 * s.inverse + 3 * std::abs(own);
    return others;
  }

  void step() {
    R square = 0;
    if (with_three_poles) with_three_poles = three_pole_step(square);
    if (!with_three_poles) square = two_pole_step();
    if (s.value * square >= 0) square = -(s.value / s.slope);
    R eta = s.step_for(square);
    if (tau + eta > most || tau + eta < least) {
      const R end = s.value < 0 ? most : least;
      eta = (end - tau) / 2;
      if (is_geometric && (s.value < 0 ? tau : least) > 0) eta = std::sqrt(end * tau) - tau;
    }
    tau += eta;
    s.move(eta);
  }

  // The function is modelled by the poles i and i + 1 and a constant.
  R two_pole_step() const {
    const R low = s.pole(i), high = s.pole(i + 1), far = is_low ? high : low;
    const R own = s.factor(k) * s.factor(k), weight = s.z[k] * s.z[k];
    R c, if_flat;
    if (has_fixed_weights) {
      const R below = is_low ? s.below_slope + own : s.below_slope;
      const R above = is_low ? s.above_slope : s.above_slope + own;
      c = s.value - low * below - high * above;
      if_flat = low * low * below + high * high * above;
    } else {
      c = s.value - far * s.slope + (is_low ? gap() : -gap()) * own;
      if_flat = weight + far * far * (s.below_slope + s.above_slope);
    }
    const R a = (low + high) * s.value - low * high * s.slope, b = low * high * s.value;
    if (c == 0) return b / (a == 0 ? if_flat : a);
    return lower_root(a, b, c);
  }

  // The model has the origin's own term and those of its neighbours.
  bool three_pole_step(R& square) const {
    const int64_t outer = is_low ? k - 1 : k + 1, inner = is_low ? k + 1 : k - 1;
    const R pole[3] = {s.pole(k - 1), s.pole(k), s.pole(k + 1)};
    R weight[3] = {0, s.z[k] * s.z[k], 0};
    R &outer_weight = weight[outer - k + 1], &inner_weight = weight[inner - k + 1];
    const R outer_slope = is_low ? s.below_slope : s.above_slope;
    const R inner_slope = is_low ? s.above_slope : s.below_slope;
    const R outer_pole = s.pole(outer), inner_pole = s.pole(inner);
    R c = s.inverse + s.below + s.above;
    if (has_fixed_weights) {
      c = c - pole[0] * s.below_slope - pole[2] * s.above_slope;
      outer_weight = outer_pole * outer_pole * outer_slope;
      inner_weight = inner_pole * inner_pole * inner_slope;
    } else {
      const R r = s.factor(outer) * s.factor(outer);
      c = c - inner_pole * (s.below_slope + s.above_slope) -
          (s.d[outer] - s.d[inner]) * (s.d[outer] + s.d[inner]) * r;
      outer_weight = s.z[outer] * s.z[outer];
      inner_weight =
          inner_pole * inner_pole * (outer_slope < r ? inner_slope : outer_slope - r + inner_slope);
    }
    return laed6(is_low, c, pole, weight, s.value, square);
  }

  R gap() const { return (s.d[i + 1] - s.d[i]) * (s.d[i + 1] + s.d[i]); }

  Secular<R>& s;
  int64_t i, k = 0;                // the origin is the pole k, i or i + 1
  R tau = 0, least = 0, most = 0;  // sigma - d(k) and its bracket
  bool is_low = false, is_geometric = false, with_three_poles = false, has_fixed_weights = false;
};

// The i-th root, counted from 0, with d - sigma and d + sigma. Returns 1 if it was not reached.
template <class R>
int64_t lasd4(int64_t n, int64_t i, const R* d, const R* z, R* delta, R rho, R& sigma, R* work) {
  if (n == 1) {
    sigma = std::sqrt(d[0] * d[0] + rho * z[0] * z[0]);
    delta[0] = work[0] = 1;
    return 0;
  }
  if (n == 2) {
    sigma = lasd5(i, d, z, rho, delta, work);
    return 0;
  }
  Secular<R> s{n, d, z, rho, delta, work};
  const bool is_found = i == n - 1 ? find_last_root(s) : InnerRoot<R>(s, i).find();
  sigma = s.sigma;
  return !is_found;
}

}  // namespace qel::lapack
