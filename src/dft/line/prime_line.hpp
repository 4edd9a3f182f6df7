#pragma once

// One line whose length is an odd prime. Where the number of its pairs is a multiple of three,
// powers of a generator bring them into an order in which the sums are a convolution of three
// blocks: four products of a third of the length instead of nine.

#include "dft/line/complex_lanes.hpp"
#include "dft/line/prime_sums.hpp"
#include "dft/line/roots.hpp"
#include "simd/parts.hpp"

namespace qel::dft {

// Pairs have numbers, as they come or by powers. A register takes one end of neighbouring pairs.
enum class End { first, last };
template <int fixed>  // the length, or 0: the compiler takes the loops apart where it knows it
struct PairsInOrder {
  int given;
  int n() const { return fixed ? fixed : given; }
  int count() const { return n() / 2; }
  template <End end, class V, class T>
  V get(const T* x, int i) const {
    return end == End::first ? load<V>(x + 1 + i) : reversed(load<V>(x + n() - i - V::lanes));
  }
  template <End end, class V, class T>
  void put(T* x, int i, V value) const {
    if constexpr (end == End::first)
      store(x + 1 + i, value);
    else
      store(x + n() - i - V::lanes, reversed(value));
  }
};
struct PairsByPowers {
  unsigned n;
  const unsigned* place;
  int count() const { return n / 6; }  // in a block
  template <End end>
  unsigned at(int i) const {
    return end == End::first ? place[i] : n - place[i];
  }
  template <End end, class V, class T>
  V get(const T* x, int i) const {
    return gathered<V>([=, this](int l) { return x + at<end>(i + l); });
  }
  template <End end, class V, class T>
  void put(T* x, int i, V value) const {
    const auto to = [=, this](int l) { return x + at<end>(i + l); };
    if constexpr (Complex<T>)
      scatter(value, to);
    else
      EACH(l, V::lanes) store(to(l), value[l]);
  }
};

template <class T>  // of the elements: complex, or real with half a spectrum
class PrimeLine {
  using R = Real<T>;
  using V = Vec<R>;
  static constexpr int L = V::lanes, parts = sizeof(T) / sizeof(R), lines = 2 * parts;
  // A CyclicLine takes 1.1 times as long just before these end, and .85 times just beyond.
  static constexpr int shortest = 17, longest_in_thirds = 139, longest = sizeof(T) == 16 ? 83 : 89;
  static constexpr int most_pairs = longest / 2;
  // Shorter ones would take 1.2 times as long as in order.
  static bool is_in_thirds(int64_t n) { return n % 3 == 1 && n / 2 >= 5 * L; }

 public:
  static bool serves(int64_t n) {
    return n >= shortest && n <= (is_in_thirds(n) ? longest_in_thirds : longest) && is_prime(n);
  }

  template <class C>
  Status make(const Roots<C>& roots, Memory& memory) {
    n_ = static_cast<int>(roots.n), in_thirds_ = is_in_thirds(n_);
    const int half = n_ / 2;
    const int pairs = in_thirds_ ? half / 3 : half;
    unsigned* const place = memory.take<unsigned>(half);
    R* const sign = memory.take<R>(half);
    if (!place || !sign) return no_memory;
    place_ = place, sign_ = sign;
    in_thirds_ ? list_powers(n_, half, place) : std::iota(place, place + half, 1);
    // Behind the last power begin their negatives. With those in the middle block instead, the
    // sines go round as the cosines do.
    for (int i = 0; i < half; ++i) {
      const int at = place[i];
      place[i] = std::min(at, n_ - at);
      sign[i] = (at > half) == (i / pairs == 1) ? 1 : -1;
    }
    C circle[longest_in_thirds];
    for (int k = 0; k < n_; ++k) circle[k] = conj(roots(k));
    const auto factor = [&](int i, int k) {
      const C x = circle[place[i] * place[k] % n_];
      return C{x.re, x.im * sign[i] * sign[k]};
    };
    if (!in_thirds_) return products_[0].make(pairs, memory, factor);
    for (int m = 0; m < 4; ++m) {
      const auto factor_of_product = [&](int i, int k) {
        const C a = factor(i, k), b = factor(i, pairs + k), c = factor(i, 2 * pairs + k);
        const C sum = a + b + c, mean = {sum.re / 3, sum.im / 3};
        return m == 0 ? mean : m == 1 ? b - mean : m == 2 ? a - b : c - b;
      };
      if (const Status status = products_[m].make(pairs, memory, factor_of_product)) return status;
    }
    return ok;
  }

  [[gnu::flatten]] void run(Dir dir, const T* in, T* out, R scale) const {
    const R turn = dir == Dir::forward ? 1 : -1;
    with_pairs([=, this](const auto& pairs) {
      const auto write = [=](int k, const Sums& x) {
        put<End::first>(pairs, out, k, {x.of[0] + x.of[3], x.of[1] - x.of[2]});
        put<End::last>(pairs, out, k, {x.of[0] - x.of[3], x.of[1] + x.of[2]});
      };
      out[0] = transform(pairs, in[0], elements(pairs, in), {scale, scale * turn}, write);
    });
  }
  template <class C>
  [[gnu::flatten]] void forward(const R* in, C* out, R scale) const {
    with_pairs([=, this](const auto& pairs) {
      const auto write = [=](int k, const Sums& x) {
        put<End::first>(pairs, out, k, {x.of[0], x.of[1]});
      };
      out[0] = {transform(pairs, in[0], elements(pairs, in), {scale, -scale}, write), 0};
    });
  }
  template <class C>
  [[gnu::flatten]] void backward(const C* in, R* out, R scale) const {
    with_pairs([=, this](const auto& pairs) {
      const auto read = [=](int i) {
        using W = Vec<C>;
        const auto x = split_pair(pairs.template get<End::first, W>(in, i),
                                  pairs.template get<End::first, W>(in, i + W::lanes));
        return Pair{exchange_order(x.re + x.re), exchange_order(x.im + x.im)};
      };
      const auto write = [=](int k, const Sums& x) {
        pairs.template put<End::first>(out, k, exchange_order(x.of[0] - x.of[1]));
        pairs.template put<End::last>(out, k, exchange_order(x.of[0] + x.of[1]));
      };
      out[0] = transform(pairs, in[0].re, read, {scale, scale}, write);
    });
  }

 private:
  using Sums = typename PrimeSums<R>::template Sums<parts>;
  using Some = Vec<T>;
  struct Pair {
    Some sum, difference;
    Pair operator+(Pair x) const { return {sum + x.sum, difference + x.difference}; }
    Pair operator-(Pair x) const { return {sum - x.sum, difference - x.difference}; }
  };
  struct Elements {
    alignas(64) R of[2][most_pairs * parts + L];  // sums and differences
    void put(int i, const Pair& pair) {
      store(of[0] + i * parts, pair.sum), store(of[1] + i * parts, pair.difference);
    }
    typename PrimeSums<R>::Pairs pairs() const { return {of[0], of[1], parts}; }
  };
  struct Scales {
    R cosines, sines;
  };

  static V exchange_order(V x) {  // that of store_pair and the natural one
    return {(typename V::Native)_mm256_permute4x64_pd((__m256d)x.v, 0xd8)};
  }
  template <End end, class Pairs, class C>
  static void put(const Pairs& pairs, C* out, int k, Parts<V> x) {
    C both[L];
    store_pair(both, x);
    EACH(i, 2) pairs.template put<end>(out, k + i * (L / 2), load<Vec<C>>(both + i * (L / 2)));
  }

  template <class Work>
  void with_pairs(const Work& work) const {
    if (in_thirds_) return work(PairsByPowers{static_cast<unsigned>(n_), place_});
    if (n_ == 17) return work(PairsInOrder<17>{});
    if constexpr (sizeof(T) < 16) {  // 1.3 times as fast as loops; complex doubles .93 times
      if (n_ == 19) return work(PairsInOrder<19>{});
      if (n_ == 23) return work(PairsInOrder<23>{});
      if (n_ == 29) return work(PairsInOrder<29>{});
      if (n_ == 31) return work(PairsInOrder<31>{});
    }
    work(PairsInOrder<0>{n_});
  }
  template <class Pairs>
  static auto elements(const Pairs& pairs, const T* in) {
    return [=](int i) {
      const Some a = pairs.template get<End::first, Some>(in, i);
      const Some b = pairs.template get<End::last, Some>(in, i);
      return Pair{a + b, a - b};
    };
  }
  Some signs(int i) const {
    Some x;
    EACH(l, Some::reals) x.v[l] = sign_[i + l / parts];
    return x;
  }

  // write(k, ...) gets the sums for the frequencies of the pairs from k on. Returns the sum of all
  // elements.
  template <int fixed, class Read, class Write>
  T transform(const PairsInOrder<fixed>& pairs, T first, const Read& read, Scales scales,
              const Write& write) const {
    const int n = pairs.count();
    Elements x;
    const T total = first + add_all(n, [&](int i) {
                      const Pair pair = read(i);
                      x.put(i, pair);
                      return pair.sum;
                    });
    PrimeSums<R> product = products_[0];
    product.n = n;  // which the compiler may know
    const V by = splat<V>(scales.cosines), by_sines = splat<V>(scales.sines);
    product.template add_up<parts>(parts_of(first), x.pairs(), [&](int v, const Sums& sums) {
      write(product.first_of(v), scaled(sums, by, by_sines));
    });
    return scaled(total, scales.cosines);
  }
  template <class Read, class Write>
  T transform(const PairsByPowers& pairs, T first, const Read& read, Scales scales,
              const Write& write) const {
    const int n = pairs.count();
    Elements x[4];
    const T total = first + add_all(n, [&](int i) { return split(n, i, read, x); });
    Sums sums[4][most_pairs / L + 1];
    for (int m = 0; m < 4; ++m, first = {})
      products_[m].template add_up<parts>(parts_of(first), x[m].pairs(),
                                          [&](int v, const Sums& y) { sums[m][v] = y; });
    const V by = splat<V>(scales.cosines), by_sines = splat<V>(scales.sines);
    for (int v = 0; v < products_[0].vectors(); ++v) {
      Sums y[3];
      EACH(l, lines) {
        const V all = sums[0][v].of[l], both = sums[1][v].of[l];
        const V a = both + sums[2][v].of[l], b = both + sums[3][v].of[l];
        y[0].of[l] = all + a, y[1].of[l] = all + b, y[2].of[l] = all - (a + b);
      }
      EACH(block, 3) {
        const int k = block * n + products_[0].first_of(v);
        write(k, scaled(y[block], by, by_sines * exchange_order(load<V>(sign_ + k))));
      }
    }
    return scaled(total, scales.cosines);
  }
  static const R* parts_of(const T& x) { return reinterpret_cast<const R*>(&x); }
  static Sums scaled(Sums x, V by, V by_sines) {
    EACH(l, lines) x.of[l] = x.of[l] * (l < parts ? by : by_sines);
    return x;
  }
  static T scaled(T x, R by) { return multiply_parts(splat_parts<Some>(by), splat<Some>(x))[0]; }
  // From all three blocks to the elements of the products. Returns their sums.
  template <class Read>
  Some split(int pairs, int i, const Read& read, Elements (&x)[4]) const {
    Pair block[3];
    EACH(b, 3) {
      const int at = b * pairs + i;
      block[b] = read(at);
      block[b].difference = multiply_parts(block[b].difference, signs(at));
    }
    const Pair a = block[0] - block[2], b = block[1] - block[2],
               all = block[0] + block[1] + block[2];
    x[0].put(i, all), x[1].put(i, a + b), x[2].put(i, a), x[3].put(i, b);
    return all.sum;
  }
  // The sum of what take(i) returns for all pairs, which it gets a register at a time.
  template <class Take>
  static T add_all(int pairs, const Take& take) {
    Some total{};
    int i = 0;
    for (; i + Some::lanes <= pairs; i += Some::lanes) total += take(i);
    if (i < pairs) {
      const Some last = take(pairs - Some::lanes);
      const auto known = detail::first_lanes<T, Some::lanes>(i + Some::lanes - pairs);
      total += select(known, Some{}, last);
    }
    return sum_halves(total);
  }

  int n_;
  bool in_thirds_;
  const unsigned* place_;     // of the first element of each pair,
  const R* sign_;             // which trades places with the last one where this is -1
  PrimeSums<R> products_[4];  // one, or those of the blocks
};

}  // namespace qel::dft
