#pragma once

// The sine and cosine transforms of the first kind: even results are waves, odd ones sums of waves.
// As sums gather errors, there are three ways to them:
//   halve  the odd results are waves of half the length, the even ones the same transform of it
//   split  an odd length: even and odd results are waves of that length
//   add    from the first odd result on, or in one line from knots: odd results found before

#include "pde/waves.hpp"

namespace qel::pde {

template <class V>
class Sums {
  using T = Number<V>;
  using C = typename Harmonics<V>::C;
  static constexpr bool one_line = std::same_as<V, T>;

 public:
  dft::Status make(bool sine, int64_t n, dft::Memory& memory) {
    sine_ = sine, n_ = choose_ways(n);
    turns_ = make_turns<C>(n_ / 2, 2 * n_, memory);
    halves_ = memory.take<Waves<V>>(halvings_);
    if (!turns_ || !halves_) return dft::no_memory;
    for (int i = 0; i < halvings_; ++i)
      if (const auto status = halves_[i].make(n /= 2, memory)) return status;
    if (apart_)
      if (const auto status = knots_.make(n_ / 2 / apart_, memory)) return status;
    return splits_ && one_line ? make_line(n_, memory, &both_) : harmonics_.make(n_, memory);
  }
  size_t work_bytes() const {
    size_t own = splits_ ? split_bytes() : harmonics_.work_bytes();
    if (apart_) own = knots_bytes() + std::max(own, knots_bytes() + knots_.work_bytes());
    return halvings_ ? rest_bytes() + std::max(own, halves_->work_bytes()) : own;
  }

  template <class In, class Out>
  void run(void* work, const In& in, const Out& out) const {
    if (!halvings_) return transform_rest(work, in, out);
    V* const rest = static_cast<V*>(work);
    void* const own = static_cast<char*>(work) + rest_bytes();
    const auto from_rest = [=](int64_t k) { return rest[k]; };
    halve(0, own, in, rest, out);
    for (int i = 1; i < halvings_; ++i) halve(i, own, from_rest, rest, out);
    transform_rest(own, from_rest, [&](int64_t k, const V& v) { out(k << halvings_, v); });
  }

 private:
  // Returns what is left of the length. Sums err by the root of their number, but short lines would
  // lose more time than digits.
  int64_t choose_ways(int64_t n) {
    // Groups take up to 1.7 times as long without sums: only long lines of floats need that.
    const bool without_sums = one_line || (sizeof(T) == 4 && n > 500);
    while (n > (halvings_ ? 100 : 200)) {
      // Where halving could go on, it takes more time than knots in short lines of floats only.
      if (one_line && (n % 4 == 2 || (n % 4 == 0 && sizeof(T) == 4 && n < 5000)))
        apart_ = distance_of_knots(n / 2);
      if (apart_ || n % (without_sums ? 2 : 4)) break;
      n /= 2, ++halvings_;
    }
    splits_ = without_sums && n % 2 && n > 100;
    return n;
  }

  template <class In, class Out>
  void halve(int i, void* work, const In& in, V* rest, const Out& out) const {
    const Waves<V>& half = halves_[i];
    const int64_t n = half.n();
    const auto odd = [&](int64_t k, const V& v) { out((2 * k + 1) << i, v); };
    if (!sine_) {
      rest[n] = T(2) * in(n);
      return half.cosine3(
          work,
          [&](int64_t k) {
            const V a = in(k), b = in(2 * n - k);
            rest[k] = a + b;
            return a - b;
          },
          odd);
    }
    half.cosine3(
        work,
        [&](int64_t k) {
          const V a = in(n - k), b = in(n + k);
          rest[n - k] = a - b;
          return a + b;
        },
        [&](int64_t k, const V& v) { odd(k, k % 2 ? -v : v); });
  }
  template <class In, class Out>
  void transform_rest(void* work, const In& in, const Out& out) const {
    if (splits_) return split(work, in, out);
    const V* knots = nullptr;
    if constexpr (one_line)
      if (apart_) knots = find_knots(work, in), work = static_cast<char*>(work) + knots_bytes();
    sine_ ? sine1(knots, work, in, out) : cosine1(knots, work, in, out);
  }
  size_t rest_bytes() const { return whole_lines((halves_->n() + 1) * sizeof(V)); }

  // With odd n, even and odd results are waves of length n each, of the values and their mirror
  // image added or subtracted. No sums run.
  template <class In, class Out>
  void split(void* work, const In& in, const Out& out) const {
    const int64_t n = n_;
    const bool sine = sine_;
    const T mirror = sine ? -1 : 1;
    const V first = sine ? V{} : in(0), last = sine ? V{} : in(n);
    const auto fold = [&](const auto& put) {
      put(0, first + last, first - last);
      for (int64_t k = 1; 2 * k < n; ++k) {
        const V a = in(k), b = mirror * in(n - k), p = a + b, q = k % 2 ? b - a : a - b;
        put(k, p, q), put(n - k, mirror * p, mirror * q);
      }
    };
    if constexpr (one_line) {  // a complex line has both
      C* const z = static_cast<C*>(work);
      fold([=](int64_t k, V p, V q) { z[k] = {p, q}; });
      both_.row(dft::Dir::forward, z, z, 1, static_cast<char*>(work) + both_bytes());
      if (!sine) out(0, z[0].re), out(n, z[0].im);
      for (int64_t m = 1; 2 * m < n; ++m) {
        out(2 * m, sine ? -z[m].im : z[m].re);
        out(n - 2 * m, sine ? -z[m].re : z[m].im);
      }
    } else {
      V *const odd = static_cast<V*>(work), *const even = odd + n;
      fold([=](int64_t k, const V& p, const V& q) { even[k] = p, odd[k] = q; });
      const auto give = [&](V* x, const auto& to) {  // what lies behind x is done with
        harmonics_.analyse(x);
        if (!sine) to(0, x[0]);
        for (int64_t m = 1; 2 * m < n; ++m) {
          const Wave<V> w = harmonics_.wave(x, m);
          to(2 * m, sine ? w.sine : w.cosine);
        }
      };
      give(even, out);
      give(odd, [&](int64_t k, const V& v) { out(n - k, mirror * v); });
    }
  }
  size_t split_bytes() const {
    return one_line ? both_bytes() + both_.work_bytes : n_ * sizeof(V) + harmonics_.work_bytes();
  }
  size_t both_bytes() const { return whole_lines(n_ * sizeof(C)); }

  // With apart_ an odd factor of n / 2, every apart_-th odd result comes from a short transform of
  // folded values. Sums begin at these knots, and run half way to the next.
  static int64_t distance_of_knots(int64_t half) {
    for (const int64_t apart : {9, 7, 5, 11, 13, 3, 17, 19, 23, 29, 31})  // by digits and time
      if (half % apart == 0) return apart;
    return 0;
  }
  template <class In>
  const V* find_knots(void* work, const In& in) const {
    const int64_t n = n_, middle = n / 2;
    if (!sine_)
      return transform_folded(work, [&](int64_t k) {
        const V a = in(k), b = in(n - k);
        return a - b;
      });
    V* const knots =
        transform_folded(work, [&](int64_t k) { return in(middle - k) + in(middle + k); });
    for (int64_t k = apart_ / 2 % 2 ? 0 : 1; k < knots_.n(); k += 2) knots[k] = -knots[k];
    return knots;
  }
  // value(k) is the amplitude of the cosine k, 0 <= k < n / 2.
  template <class Value>
  V* transform_folded(void* work, const Value& value) const {
    const int64_t m = knots_.n();
    V* const knots = static_cast<V*>(work);
    V* const folded = reinterpret_cast<V*>(static_cast<char*>(work) + knots_bytes());
    for (int64_t k = 0; k < m; ++k) folded[k] = value(k);
    for (int64_t fold = 2 * m; fold < n_ / 2; fold += 2 * m) {
      const T sign = fold % (4 * m) ? -1 : 1;
      folded[0] = folded[0] + 2 * sign * value(fold);
      for (int64_t k = 1; k < m; ++k)
        folded[k] = folded[k] + sign * (value(fold - k) + value(fold + k));
    }
    knots_.cosine3(
        reinterpret_cast<char*>(folded) + knots_bytes(), [=](int64_t k) { return folded[k]; },
        [=](int64_t k, const V& v) { knots[k] = v; });
    return knots;
  }
  size_t knots_bytes() const { return whole_lines(knots_.n() * sizeof(V)); }

  // Odd result 2m + 1 is `first` and the sum of next(1) to next(m), up to m = last. The sums go by
  // parts of 8: that rounds less, and a part need not wait for the one before.
  template <class Next, class Out>
  static void running_sum(V first, int64_t last, const Next& next, const Out& out) {
    const auto add = [&](int64_t m, int64_t count) {
      V part{};
      for (int64_t i = m; i < m + count; ++i) part = part + next(i), out(2 * i + 1, first + part);
      first = first + part;
    };
    out(1, first);
    int64_t m = 1;
    for (; m + 7 <= last; m += 8) add(m, 8);
    add(m, last + 1 - m);
  }
  // The same sums, if those at the knots are known.
  template <class Next, class Out>
  void sums_from_knots(const V* knots, const Next& next, const Out& out) const {
    const int64_t half = apart_ / 2;
    for (int64_t k = 0, m = half; k < knots_.n(); ++k, m += apart_) {
      if (k) next(m - half);  // for what else it does
      V up = knots[k], down = up;
      out(2 * m + 1, up);
      for (int64_t i = 1; i <= half; ++i) {
        down = down - next(m - i + 1), out(2 * (m - i) + 1, down);
        up = up + next(m + i), out(2 * (m + i) + 1, up);
      }
    }
  }

  // 2 sum f[j] sin(pi j k / n). In a function of its own: within its callers, which are large,
  // waves would be read by calls.
  template <class In, class Out>
  [[gnu::noinline]] void sine1(const V* knots, void* work, const In& in, const Out& out) const {
    V* const x = static_cast<V*>(work);
    const int64_t n = n_;
    const C* const turns = turns_;
    x[0] = V{};
#pragma GCC ivdep
    for (int64_t k = 1; 2 * k <= n; ++k) {
      const V a = in(k), b = in(n - k), sum = 2 * turns[k].im * (a + b), difference = a - b;
      x[k] = sum + difference, x[n - k] = sum - difference;
    }
    harmonics_.analyse(x);
    const auto next = [&](int64_t m) {
      const Wave<V> w = harmonics_.wave(x, m);
      out(2 * m, w.sine);
      return w.cosine;
    };
    if constexpr (one_line)
      if (knots) return sums_from_knots(knots, next, out);
    running_sum(T(.5) * x[0], n / 2 - 1, next, out);
    if (n % 2) next(n / 2);
  }

  // f[0] + (-1)^k f[n] + 2 sum f[j] cos(pi j k / n)
  template <class In, class Out>
  [[gnu::noinline]] void cosine1(const V* knots, void* work, const In& in, const Out& out) const {
    V* const x = static_cast<V*>(work);
    const int64_t n = n_;
    const C* const turns = turns_;
    const V first = in(0), last = in(n);
    x[0] = first + last;
    const auto fold = [&](int64_t k) {
      const V a = in(k), b = in(n - k), sum = a + b, difference = T(2) * (a - b);
      const V turned = turns[k].im * difference;
      x[k] = sum - turned, x[n - k] = sum + turned;
      return difference;
    };
    V odd = first - last;
    if (one_line && knots) {
#pragma GCC ivdep
      for (int64_t k = 1; k <= n / 2; ++k) fold(k);
    } else {
      for (int64_t k = n / 2; k > 0; --k) odd = odd + turns[k].re * fold(k);
    }
    harmonics_.analyse(x);
    out(0, x[0]);
    const auto next = [&](int64_t m) {
      const Wave<V> w = harmonics_.wave(x, m);
      out(2 * m, w.cosine);
      return w.sine;
    };
    if (n % 2 == 0) next(n / 2);
    if constexpr (one_line)
      if (knots) return sums_from_knots(knots, next, out);
    running_sum(odd, (n - 1) / 2, next, out);
  }

  bool sine_;
  int64_t n_;  // after the halvings
  int halvings_ = 0;
  Waves<V>* halves_;
  int64_t apart_ = 0;  // 0 without knots
  Waves<V> knots_;
  bool splits_ = false;
  dft::Line<C> both_;
  const C* turns_;
  Harmonics<V> harmonics_;
};

}  // namespace qel::pde
