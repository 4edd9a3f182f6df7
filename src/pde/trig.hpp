#pragma once

// Sine and cosine transforms of lines with n intervals. An element V is a number, or a Group of
// neighbouring lines.

#include "dft/line/small.hpp"
#include "kernel_api/trig.hpp"
#include "pde/harmonics.hpp"

namespace qel::pde {

// The state of a transform after init; those inside a solver are described in the same way.
inline void set_defaults(int64_t n, int64_t type, TrigParams* p) {
  p->n = n, p->type = type, p->status = 0;
  p->errors = p->warnings = p->prepares = p->from_0 = p->threads = 1;
  p->bare = 0;
}

// Named after the way back, from amplitudes to values. `periodic` is the DFT in real form: cosines
// have their amplitudes at m, sines at n - m.
enum class Kind { sine1, cosine1, cosine2, sine2, periodic };

// Made once and only read: any number of threads may use it, each with `work_bytes` of its own,
// aligned to 64.
//
// cosine2 and cosine3 turn a line into waves that the DFT finds, and sine2 reads theirs backwards.
// For sine1 and cosine1 the even results are waves too, the odd ones sums of waves. As sums gather
// errors, there are three ways to them:
//   halve  the odd results are waves of half the length, the even ones the same transform of it
//   split  an odd length of one line: even and odd results are waves of that length
//   sums   from the first odd result on, or in one line from knots: odd results found before
template <class V>
class Trig {
 public:
  using T = Number<V>;

  dft::Status make(Kind kind, int64_t n, dft::Memory& memory) {
    const bool first_kind = kind == Kind::sine1 || kind == Kind::cosine1;
    if (first_kind) n = choose_ways(n);
    kind_ = kind, n_ = n;
    const int64_t circle = first_kind ? 2 * n : 4 * n;
    Turn* const turns = memory.take<Turn>(n / 2 + 1);
    halves_ = memory.take<Trig>(halvings_);
    knots_ = apart_ ? memory.take<Trig>(1) : nullptr;
    if (!turns || !halves_ || (apart_ && !knots_)) return dft::no_memory;
    for (int64_t k = 0; k <= n / 2; ++k)
      turns[k] = {T(dft::cosine(k, circle)), T(dft::sine(k, circle))};
    turns_ = turns;
    for (int i = halvings_; i-- > 0; n *= 2)
      if (const auto status = (new (halves_ + i) Trig)->make(Kind::cosine2, n, memory))
        return status;
    if (knots_)
      if (const auto status = (new (knots_) Trig)->make(Kind::cosine2, n_ / 2 / apart_, memory))
        return status;
    return splits_ ? make_line(n_, memory, &both_) : harmonics_.make(n_, memory);
  }
  size_t work_bytes() const {
    size_t own =
        splits_ ? both_bytes() + both_.work_bytes : values_bytes() + harmonics_.work_bytes();
    if (knots_) own = knots_bytes() + std::max(own, knots_bytes() + knots_->work_bytes());
    return halvings_ ? rest_bytes() + std::max(own, halves_->work_bytes()) : own;
  }

  // Values are taken from in(k), and results are handed to out(k, value) when all values are taken.
  // k counts the nodes from 0 to n; an end that belongs to no wave is left out: both of sine1, n of
  // cosine2 and periodic, 0 of sine2. Forward and backward, one after the other, multiply by 2n,
  // periodic by n.
  template <class In, class Out>
  void forward(void* work, const In& in, const Out& out) const {
    switch (kind_) {
      case Kind::sine1:
      case Kind::cosine1:
        return either_way(work, in, out);
      case Kind::cosine2:
        return cosine3(work, in, out);
      case Kind::sine2:
        return cosine3(
            work, [&](int64_t k) { return in(n_ - k); },
            [&](int64_t k, const V& v) { out(k + 1, k % 2 ? -v : v); });
      case Kind::periodic:
        return analyse(work, in, out);
    }
  }
  template <class In, class Out>
  void backward(void* work, const In& in, const Out& out) const {
    switch (kind_) {
      case Kind::sine1:
      case Kind::cosine1:
        return either_way(work, in, out);
      case Kind::cosine2:
        return cosine2(work, in, out);
      case Kind::sine2:
        return cosine2(
            work,
            [&](int64_t k) {
              const V v = in(k + 1);
              return k % 2 ? -v : v;
            },
            [&](int64_t k, const V& v) { out(n_ - k, v); });
      case Kind::periodic:
        return synthesise(work, in, out);
    }
  }

 private:
  // Returns what is left of the length. Sums err by the root of their number, but short lines would
  // lose more time than digits.
  int64_t choose_ways(int64_t n) {
    while (n > (halvings_ ? 100 : 200)) {
      // Where halving could go on, it takes more time than knots in short lines of floats only.
      if (one_line && (n % 4 == 2 || (n % 4 == 0 && sizeof(T) == 4 && n < 5000)))
        apart_ = distance_of_knots(n / 2);
      if (apart_ || n % (one_line ? 2 : 4)) break;
      n /= 2, ++halvings_;
    }
    splits_ = one_line && n % 2 && n > 100;
    return n;
  }

  template <class In, class Out>
  void either_way(void* work, const In& in, const Out& out) const {
    if (!halvings_) return sums(work, in, out);
    V* const rest = static_cast<V*>(work);
    void* const own = static_cast<char*>(work) + rest_bytes();
    const auto from_rest = [=](int64_t k) { return rest[k]; };
    halve(0, own, in, rest, out);
    for (int i = 1; i < halvings_; ++i) halve(i, own, from_rest, rest, out);
    sums(own, from_rest, [&](int64_t k, const V& v) { out(k << halvings_, v); });
  }
  template <class In, class Out>
  void halve(int i, void* work, const In& in, V* rest, const Out& out) const {
    const Trig& half = halves_[i];
    const int64_t n = half.n_;
    const auto odd = [&](int64_t k, const V& v) { out((2 * k + 1) << i, v); };
    if (kind_ == Kind::cosine1) {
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
  void sums(void* work, const In& in, const Out& out) const {
    const V* knots = nullptr;
    if constexpr (one_line) {
      if (splits_) return split(work, in, out);
      if (knots_) {
        knots = find_knots(work, in);
        work = static_cast<char*>(work) + knots_bytes();
      }
    }
    kind_ == Kind::sine1 ? sine1(knots, work, in, out) : cosine1(knots, work, in, out);
  }
  size_t rest_bytes() const { return whole_lines((halves_->n_ + 1) * sizeof(V)); }

  // With odd n, even and odd results are waves of length n each, of the values and their mirror
  // image added or subtracted. One complex line has both, and no sums run.
  template <class In, class Out>
  void split(void* work, const In& in, const Out& out) const {
    C* const z = static_cast<C*>(work);
    const int64_t n = n_;
    const bool sine = kind_ == Kind::sine1;
    if (sine) {
      z[0] = {};
    } else {
      const V first = in(0), last = in(n);
      z[0] = {first + last, first - last};
    }
    const V mirror = sine ? -1 : 1;
    for (int64_t k = 1; 2 * k < n; ++k) {
      const V a = in(k), b = mirror * in(n - k), p = a + b, q = k % 2 ? b - a : a - b;
      z[k] = {p, q}, z[n - k] = {mirror * p, mirror * q};
    }
    both_.row(dft::Dir::forward, z, z, 1, static_cast<char*>(work) + both_bytes());
    if (!sine) out(0, z[0].re), out(n, z[0].im);
    for (int64_t m = 1; 2 * m < n; ++m) {
      out(2 * m, sine ? -z[m].im : z[m].re);
      out(n - 2 * m, sine ? -z[m].re : z[m].im);
    }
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
    V* const knots = static_cast<V*>(work);
    const int64_t n = n_, middle = n / 2;
    if (kind_ == Kind::cosine1) {
      transform_folded(work, [&](int64_t k) {
        const V a = in(k), b = in(n - k);
        return a - b;
      });
    } else {
      transform_folded(work, [&](int64_t k) { return in(middle - k) + in(middle + k); });
      for (int64_t k = apart_ / 2 % 2 ? 0 : 1; k < knots_->n_; k += 2) knots[k] = -knots[k];
    }
    return knots;
  }
  // value(k) is the amplitude of the cosine k, 0 <= k < n / 2.
  template <class Value>
  void transform_folded(void* work, const Value& value) const {
    const int64_t m = knots_->n_;
    V* const knots = static_cast<V*>(work);
    V* const folded = reinterpret_cast<V*>(static_cast<char*>(work) + knots_bytes());
    for (int64_t k = 0; k < m; ++k) folded[k] = value(k);
    for (int64_t fold = 2 * m; fold < n_ / 2; fold += 2 * m) {
      const T sign = fold % (4 * m) ? -1 : 1;
      folded[0] = folded[0] + 2 * sign * value(fold);
      for (int64_t k = 1; k < m; ++k)
        folded[k] = folded[k] + sign * (value(fold - k) + value(fold + k));
    }
    knots_->cosine3(
        reinterpret_cast<char*>(folded) + knots_bytes(), [=](int64_t k) { return folded[k]; },
        [=](int64_t k, const V& v) { knots[k] = v; });
  }
  size_t knots_bytes() const { return whole_lines(knots_->n_ * sizeof(V)); }

  struct Turn {
    T c, s;
  };

  size_t values_bytes() const { return whole_lines(harmonics_.size() * sizeof(V)); }
  V* analysed(void* work) const {
    harmonics_.analyse(static_cast<V*>(work), static_cast<char*>(work) + values_bytes());
    return static_cast<V*>(work);
  }
  V* synthesised(void* work) const {
    harmonics_.synthesise(static_cast<V*>(work), static_cast<char*>(work) + values_bytes());
    return static_cast<V*>(work);
  }

  // The sums of next(1) to next(m) and `first` are handed to take(m, sum), up to m = last. They go
  // by parts of 8: that rounds less, and a part need not wait for the one before.
  template <class Next, class Take>
  static void running_sum(V first, int64_t last, const Next& next, const Take& take) {
    const auto add = [&](int64_t m, int64_t count) {
      V part{};
      for (int64_t i = m; i < m + count; ++i) part = part + next(i), take(i, first + part);
      first = first + part;
    };
    int64_t m = 1;
    for (; m + 7 <= last; m += 8) add(m, 8);
    add(m, last + 1 - m);
  }
  // The same sums, if those at the knots are known.
  template <class Next, class Take>
  void sums_from_knots(const V* knots, const Next& next, const Take& take) const {
    const int64_t half = apart_ / 2;
    for (int64_t k = 0, m = half; k < knots_->n_; ++k, m += apart_) {
      if (k) next(m - half);  // for what else it does
      V up = knots[k], down = up;
      take(m, up);
      for (int64_t i = 1; i <= half; ++i) {
        down = down - next(m - i + 1), take(m - i, down);
        up = up + next(m + i), take(m + i, up);
      }
    }
  }

  // 2 sum f[j] sin(pi j k / n). In a function of its own: within its callers, which are large,
  // waves would be read by calls.
  template <class In, class Out>
  [[gnu::noinline]] void sine1(const V* knots, void* work, const In& in, const Out& out) const {
    V* const x = static_cast<V*>(work);
    const int64_t n = n_;
    const Turn* const turns = turns_;
    x[0] = V{};
#pragma GCC ivdep
    for (int64_t k = 1; 2 * k <= n; ++k) {
      const V a = in(k), b = in(n - k), sum = 2 * turns[k].s * (a + b), difference = a - b;
      x[k] = sum + difference, x[n - k] = sum - difference;
    }
    analysed(work);
    const auto next = [&](int64_t m) {
      const Wave<V> w = harmonics_.wave(x, m);
      out(2 * m, w.sine);
      return w.cosine;
    };
    const auto take = [&](int64_t m, const V& sum) { out(2 * m + 1, sum); };
    if constexpr (one_line)
      if (knots) return sums_from_knots(knots, next, take);
    const V half = T(.5) * x[0];
    out(1, half);
    running_sum(half, n / 2 - 1, next, take);
    if (n % 2) next(n / 2);
  }

  // f[0] + (-1)^k f[n] + 2 sum f[j] cos(pi j k / n)
  template <class In, class Out>
  [[gnu::noinline]] void cosine1(const V* knots, void* work, const In& in, const Out& out) const {
    V* const x = static_cast<V*>(work);
    const int64_t n = n_;
    const Turn* const turns = turns_;
    const V first = in(0), last = in(n);
    x[0] = first + last;
    const auto fold = [&](int64_t k) {
      const V a = in(k), b = in(n - k), sum = a + b, difference = T(2) * (a - b);
      const V turned = turns[k].s * difference;
      x[k] = sum - turned, x[n - k] = sum + turned;
      return difference;
    };
    V odd = first - last;
    if (one_line && knots) {
#pragma GCC ivdep
      for (int64_t k = 1; k <= n / 2; ++k) fold(k);
    } else {
      for (int64_t k = n / 2; k > 0; --k) odd = odd + turns[k].c * fold(k);
    }
    analysed(work);
    out(0, x[0]);
    const auto next = [&](int64_t m) {
      const Wave<V> w = harmonics_.wave(x, m);
      out(2 * m, w.cosine);
      return w.sine;
    };
    const auto take = [&](int64_t m, const V& sum) { out(2 * m + 1, sum); };
    if (n % 2 == 0) next(n / 2);
    if constexpr (one_line)
      if (knots) return sums_from_knots(knots, next, take);
    out(1, odd);
    running_sum(odd, (n - 1) / 2, next, take);
  }

  // The even places of a line from the front, then the odd ones from the back: its cosines are
  // waves in this order. op(j, place)
  template <class Op>
  void for_folded(const Op& op) const {
    const int64_t n = n_;
    for (int64_t i = 0; 2 * i < n; ++i) op(2 * i, i);
    for (int64_t i = 0; 2 * i + 1 < n; ++i) op(2 * i + 1, n - 1 - i);
  }

  // 2 sum f[j] cos(pi k (2j + 1) / 2n)
  template <class In, class Out>
  void cosine2(void* work, const In& in, const Out& out) const {
    V* const x = static_cast<V*>(work);
    for_folded([&](int64_t j, int64_t place) { x[place] = in(j); });
    analysed(work);
    const int64_t n = n_;
    const Turn* const turns = turns_;
    out(0, T(2) * x[0]);
    for (int64_t k = 1; 2 * k < n; ++k) {
      const T c = 2 * turns[k].c, s = 2 * turns[k].s;
      const Wave<V> w = harmonics_.wave(x, k);
      out(k, c * w.cosine - s * w.sine);
      out(n - k, s * w.cosine + c * w.sine);
    }
    if (n % 2 == 0) out(n / 2, 2 * turns[n / 2].c * harmonics_.wave(x, n / 2).cosine);
  }

  // f[0] + 2 sum f[k] cos(pi k (2j + 1) / 2n)
  template <class In, class Out>
  void cosine3(void* work, const In& in, const Out& out) const {
    V* const x = static_cast<V*>(work);
    const int64_t n = n_;
    const Turn* const turns = turns_;
    x[0] = in(0);
#pragma GCC ivdep  // `in` may write, but takes no element twice
    for (int64_t k = 1; 2 * k < n; ++k) {
      const auto [c, s] = turns[k];
      const V a = in(k), b = in(n - k);
      harmonics_.set_wave(x, k, {c * a + s * b, c * b - s * a});
    }
    if (n % 2 == 0) harmonics_.set_wave(x, n / 2, {2 * turns[n / 2].c * in(n / 2), V{}});
    synthesised(work);
    for_folded([&](int64_t j, int64_t place) { out(j, x[place]); });
  }

  template <class In, class Out>
  void analyse(void* work, const In& in, const Out& out) const {
    V* const x = static_cast<V*>(work);
    for (int64_t j = 0; j < n_; ++j) x[j] = in(j);
    analysed(work);
    out(0, x[0]);
    for (int64_t m = 1; 2 * m <= n_; ++m) {
      const Wave<V> w = harmonics_.wave(x, m);
      if (2 * m < n_) out(n_ - m, w.sine);
      out(m, w.cosine);
    }
  }
  template <class In, class Out>
  void synthesise(void* work, const In& in, const Out& out) const {
    V* const x = static_cast<V*>(work);
    x[0] = in(0);
    for (int64_t m = 1; 2 * m <= n_; ++m)
      harmonics_.set_wave(x, m, {in(m), 2 * m < n_ ? in(n_ - m) : V{}});
    synthesised(work);
    for (int64_t j = 0; j < n_; ++j) out(j, x[j]);
  }

  static constexpr bool one_line = std::same_as<V, T>;
  using C = typename Harmonics<V>::C;
  Kind kind_;
  int64_t n_;  // after the halvings
  bool splits_ = false;
  dft::Line<C> both_;
  const Turn* turns_;
  Harmonics<V> harmonics_;
  int halvings_ = 0;
  Trig* halves_;
  int64_t apart_ = 0;
  Trig* knots_;  // null without any
};

}  // namespace qel::pde
