#pragma once

// Lines of one odd prime length whose elements alternate, two at a time.

#include "dft/line/prime_line.hpp"

namespace qel::dft {

template <class C>
class PrimeLines {
  using R = Real<C>;
  using V = Vec<R>;
  static constexpr int L = V::lanes, longest = 113;

 public:
  // Longer ones with a multiple of three pairs are 1.15 times as fast one by one.
  static bool serves(int64_t n) {
    return PrimeLine<C>::serves(n) && n <= longest && (n % 3 != 1 || n / 2 < 6 * L);
  }

  Status make(const Roots<C>& roots, Memory& memory) {
    n_ = static_cast<int>(roots.n);
    return sums_.make(n_ / 2, memory,
                      [&](int i, int k) { return conj(roots((i + 1) * (k + 1) % n_)); });
  }

  // Element j of line l is in[j * step + l], its result k out[l * pitch + k].
  void run(Dir dir, int64_t lines, const C* in, int64_t step, C* out, int64_t pitch) const {
    int64_t l = 0;
    for (; l + 2 <= lines; l += 2) some<2>(dir, in + l, step, out + l * pitch, pitch);
    if (l < lines) some<1>(dir, in + l, step, out + l * pitch, pitch);
  }

 private:
  template <int lines>
  [[gnu::noinline, gnu::flatten]] void some(Dir dir, const C* in, int64_t step, C* out,
                                            int64_t pitch) const {
    using Some = Vec<C, lines>;
    constexpr int parts = 2 * lines;
    alignas(64) R sums[longest / 2 * parts], differences[longest / 2 * parts];
    Some total = load<Some>(in);
    const C *from = in, *back = in + n_ * step;
    for (int i = 0; i < n_ / 2; ++i) {
      from += step, back -= step;
      const Some a = load<Some>(from), b = load<Some>(back), sum = a + b;
      total += sum;
      store(sums + i * parts, sum), store(differences + i * parts, a - b);
    }
    EACH(l, lines) out[l * pitch] = total[l];
    const V turn = splat<V>(dir == Dir::forward ? R{1} : R{-1});
    sums_.template add_up<parts>(&in->re, {sums, differences, parts}, [=, this](int v, auto x) {
      const int k = 1 + sums_.first_of(v), mirrored = n_ - k - (L - 1);
      EACH(l, lines) {
        C* const line = out + l * pitch;
        const V re = x.of[2 * l], im = x.of[2 * l + 1];
        const V a = turn * x.of[parts + 2 * l + 1], b = turn * x.of[parts + 2 * l];
        store_pair(line + k, Parts<V>{re + a, im - b});
        store_pair(line + mirrored, reversed(Parts<V>{re - a, im + b}));
      }
    });
  }

  int n_;
  PrimeSums<R> sums_;
};

}  // namespace qel::dft
