#pragma once

// One line whose length is an odd prime: sums over pairs of elements with cosines, and over their
// differences with sines, for as many frequencies at once as the registers hold.

#include "dft/line/complex_lanes.hpp"
#include "dft/line/line.hpp"
#include "dft/line/roots.hpp"
#include "simd/parts.hpp"

namespace qel::dft {

template <class T>  // of the elements: complex, or real with half a spectrum
class PrimeLine {
  using R = Real<T>;
  using V = Vec<R>;
  static constexpr int L = V::lanes, parts = sizeof(T) / sizeof(R);
  static constexpr int shortest = 17, longest = 113;

 public:
  static bool serves(int64_t n) { return n >= shortest && n <= longest && is_prime(n); }

  template <class C>
  Status make(const Roots<C>& roots, Memory& memory) {
    n_ = static_cast<int>(roots.n);
    R* root = memory.take<R>(half() * 2 * vectors() * L);
    if (!root) return no_memory;
    roots_ = root;
    for (int j = 1; j <= half(); ++j)
      for (const bool is_sine : {false, true})
        for (int v = 0; v < vectors(); ++v)
          for (int l = 0; l < L; ++l) {
            const C value = roots(j * (frequency(v) + place(l)) % n_);
            *root++ = is_sine ? -value.im : value.re;
          }
    return ok;
  }

  [[gnu::flatten]] void run(Dir dir, const T* in, T* out, R scale) const {
    const V turn = splat<V>(dir == Dir::forward ? R{1} : R{-1});
    const auto write = [=, this](int k, const V(&p)[parts], const V(&q)[parts]) {
      const V re = turn * q[parts - 1], im = turn * q[0];
      store_pair(out + k, Parts<V>{p[0] + re, p[parts - 1] - im});
      store_pair(out + mirrored(k), Parts<V>{reversed(p[0] - re), reversed(p[parts - 1] + im)});
    };
    out[0] = transform(in[0], pairs(in), scale, write);
  }
  template <class C>
  [[gnu::flatten]] void forward(const R* in, C* out, R scale) const {
    const auto write = [=](int k, const V(&p)[1], const V(&q)[1]) {
      store_parts(out + k, Parts<V>{p[0], -q[0]});
    };
    out[0] = {transform(in[0], pairs(in), scale, write), 0};
  }
  template <class C>
  [[gnu::flatten]] void backward(const C* in, R* out, R scale) const {
    const auto read = [=, this](int i) {
      const Parts<V> x = load_parts<V>(in + 1 + i);
      return Pair{x.re + x.re, x.im + x.im};
    };
    const auto write = [=, this](int k, const V(&p)[1], const V(&q)[1]) {
      store(out + k, p[0] - q[0]), store(out + mirrored(k), reversed(p[0] + q[0]));
    };
    out[0] = transform(in[0].re, read, scale, write);
  }

 private:
  using Some = Vec<T>;
  struct Pair {
    Some sum, difference;  // of elements and those as far from the end
  };
  struct Elements {
    alignas(64) R sum[longest / 2 * parts + L], difference[longest / 2 * parts + L];
  };

  int half() const { return n_ / 2; }
  int vectors() const { return (half() + L - 1) / L; }
  int frequency(int v) const { return 1 + std::min(v * L, half() - L); }  // the first of a vector
  // Of a lane's frequency among those of a vector: complex results are stored by store_pair.
  static constexpr int place(int lane) {
    constexpr int half = L / 2, pair = L / 4;
    return parts == 1 ? lane : lane / half * pair + lane % half / pair * half + lane % pair;
  }
  int mirrored(int k) const { return n_ - k - (L - 1); }

  auto pairs(const T* in) const {
    return [=, this](int i) {
      const Some a = load<Some>(in + 1 + i), b = reversed(load<Some>(in + n_ - i - Some::lanes));
      return Pair{a + b, a - b};
    };
  }

  // write(k, ...) gets the sums with cosines and with sines for the frequencies from k on. Returns
  // the sum of all elements.
  template <class Read, class Write>
  T transform(T first, const Read& read, R scale, const Write& write) const {
    Elements x;
    Some total = first_lane<Some>(first);
    const auto take = [&](int i) {
      const Pair pair = read(i);
      store(x.sum + i * parts, pair.sum), store(x.difference + i * parts, pair.difference);
      return pair.sum;
    };
    int i = 0;
    for (; i + Some::lanes <= half(); i += Some::lanes) total += take(i);
    if (i < half()) {
      const int known = i + Some::lanes - half();
      const Some sum = take(half() - Some::lanes);
      total += select(detail::first_lanes<T, Some::lanes>(known), Some{}, sum);
    }
    constexpr int most = 6 / parts;  // vectors that share what they load
    for (int left = vectors(), begin = 0; left > 0;) {
      const int count = left <= most ? left : std::min((left + 1) / 2, most);
      repeat<most>([&](auto c) {
        if (c + 1 == count) add_up<c + 1>(x, first, begin, scale, write);
      });
      begin += count, left -= count;
    }
    return multiply_parts(splat_parts<Some>(scale), splat<Some>(sum_halves(total)))[0];
  }
  template <int count, class Write>
  void add_up(const Elements& x, T first, int begin, R scale, const Write& write) const {
    V p[count][parts], q[count][parts] = {};
    const R* const first_parts = reinterpret_cast<const R*>(&first);
    EACH(v, count)
      EACH(part, parts) p[v][part] = splat<V>(first_parts[part]);
    const R* root = roots_ + begin * L;
    const auto add = [&](const R* element, V(&sums)[count][parts]) {
      V a[parts];
      EACH(part, parts) a[part] = splat<V>(element[part]);
      EACH(v, count) {
        V factor = load<V>(root + v * L);
        asm("" : "+x"(factor.v));  // in a register: else each product loads it anew
        EACH(part, parts) sums[v][part] = fma(factor, a[part], sums[v][part]);
      }
      root += vectors() * L;
    };
    for (int i = 0; i < half() * parts; i += parts) add(x.sum + i, p), add(x.difference + i, q);
    const V by = splat<V>(scale);
    EACH(v, count) {
      EACH(part, parts) p[v][part] = p[v][part] * by, q[v][part] = q[v][part] * by;
      write(frequency(begin + v), p[v], q[v]);
    }
  }

  int n_;
  const R* roots_;  // for each pair of elements the cosines of all frequencies, then the sines
};

}  // namespace qel::dft
