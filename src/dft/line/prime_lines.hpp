#pragma once

// Lines of one odd prime length whose elements alternate: sums over pairs of elements with cosines,
// and over their differences with sines, for as many frequencies at once as the registers hold.

#include "dft/line/prime_line.hpp"

namespace qel::dft {

template <class C>
class PrimeLines {
  using R = Real<C>;
  using V = Vec<R>;
  static constexpr int L = V::lanes, longest = 113;

 public:
  // Longer ones with a multiple of three pairs go faster one by one.
  static bool serves(int64_t n) {
    return PrimeLine<C>::serves(n) && n <= longest && (n % 3 != 1 || n / 2 < 6 * L);
  }

  Status make(const Roots<C>& roots, Memory& memory) {
    n_ = static_cast<int>(roots.n);
    R* root = memory.take<R>(2 * half() * width());
    if (!root) return no_memory;
    cosines_ = root, sines_ = root + half() * width();
    for (const bool is_sine : {false, true})
      for (int j = 1; j <= half(); ++j)
        for (int v = 0; v < vectors(); ++v)
          for (int l = 0; l < L; ++l) {
            const C value = roots(j * (frequency(v) + place(l)) % n_);
            *root++ = is_sine ? -value.im : value.re;
          }
    return ok;
  }

  // Element j of line l is in[j * step + l], its result k out[l * pitch + k].
  void run(Dir dir, int64_t lines, const C* in, int64_t step, C* out, int64_t pitch) const {
    int64_t l = 0;
    for (; l + 2 <= lines; l += 2) some<2>(dir, in + l, step, out + l * pitch, pitch);
    if (l < lines) some<1>(dir, in + l, step, out + l * pitch, pitch);
  }

 private:
  int half() const { return n_ / 2; }
  int vectors() const { return (half() + L - 1) / L; }
  int width() const { return vectors() * L; }
  int frequency(int v) const { return 1 + std::min(v * L, half() - L); }  // the first of a vector
  // Of a lane's frequency among those of a vector, as store_pair wants it.
  static constexpr int place(int lane) {
    constexpr int half = L / 2, pair = L / 4;
    return lane / half * pair + lane % half / pair * half + lane % pair;
  }

  template <int lines>
  struct Elements {
    static constexpr int parts = 2 * lines;
    alignas(64) R sum[longest / 2 * parts], difference[longest / 2 * parts];
    Vec<C, lines> first;
  };

  template <int lines>
  [[gnu::noinline, gnu::flatten]] void some(Dir dir, const C* in, int64_t step, C* out,
                                            int64_t pitch) const {
    using Some = Vec<C, lines>;
    Elements<lines> x;
    x.first = load<Some>(in);
    Some total = x.first;
    const C *from = in, *back = in + n_ * step;
    for (int i = 0; i < half(); ++i) {
      from += step, back -= step;
      const Some a = load<Some>(from), b = load<Some>(back), sum = a + b;
      total += sum;
      store(x.sum + i * x.parts, sum), store(x.difference + i * x.parts, a - b);
    }
    EACH(l, lines) out[l * pitch] = total[l];
    constexpr int most = 3;  // vectors that share what they load
    for (int left = vectors(), begin = 0; left > 0;) {
      const int count = left <= most ? left : std::min((left + 1) / 2, most);
      repeat<most>([&](auto c) {
        if (c + 1 == count) add_up<lines, c + 1>(dir, x, begin, out, pitch);
      });
      begin += count, left -= count;
    }
  }

  // Into a register: else each product would load it anew.
  static V load_once(const R* p) {
    V x = load<V>(p);
    asm("" : "+x"(x.v));
    return x;
  }

  template <int lines, int count>
  void add_up(Dir dir, const Elements<lines>& x, int begin, C* out, int64_t pitch) const {
    constexpr int parts = 2 * lines;
    V p[count][parts], q[count][parts] = {};
    EACH(v, count)
      EACH(part, parts) p[v][part] = splat<V>(x.first.v[part]);
    const auto add = [](const R* root, const R* element, V(&sums)[count][parts]) {
      V factor[count];
      EACH(v, count) factor[v] = load_once(root + v * L);
      EACH(part, parts) {
        const V a = splat<V>(element[part]);
        EACH(v, count) sums[v][part] = fma(factor[v], a, sums[v][part]);
      }
    };
    const R *cosines = cosines_ + begin * L, *sines = sines_ + begin * L;
    const int end = half() * parts, next = width();
    if constexpr (2 * parts * count <= 12) {  // all sums at once
      for (int i = 0; i < end; i += parts, cosines += next, sines += next)
        add(cosines, x.sum + i, p), add(sines, x.difference + i, q);
    } else {
      for (int i = 0; i < end; i += parts, cosines += next) add(cosines, x.sum + i, p);
      for (int i = 0; i < end; i += parts, sines += next) add(sines, x.difference + i, q);
    }
    const V turn = splat<V>(dir == Dir::forward ? R{1} : R{-1});
    EACH(v, count) {
      const int k = frequency(begin + v), mirrored = n_ - k - (L - 1);
      EACH(l, lines) {
        C* const line = out + l * pitch;
        const V re = p[v][2 * l], im = p[v][2 * l + 1];
        const V a = turn * q[v][2 * l + 1], b = turn * q[v][2 * l];
        store_pair(line + k, Parts<V>{re + a, im - b});
        store_pair(line + mirrored, Parts<V>{reversed(re - a), reversed(im + b)});
      }
    }
  }

  int n_;
  const R *cosines_, *sines_;  // for each pair of elements those of all frequencies
};

}  // namespace qel::dft
