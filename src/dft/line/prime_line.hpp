#pragma once

// One line whose length is an odd prime. With its indices as powers of a generator, which of the
// roots meets which element depends on the sum of two exponents only: neighbouring frequencies read
// neighbouring roots, and have a lane each.

#include "dft/line/roots.hpp"
#include "dft/line/stage.hpp"

namespace qel::dft {

template <class T>  // of the elements: complex, or real with half a spectrum
class PrimeLine {
  using R = Real<T>;
  using V = Vec<T>;
  static constexpr int L = V::lanes, shortest = 17, longest = Complex<T> ? 89 : 127;

 public:
  static bool serves(int64_t n) { return n >= shortest && n <= longest && is_prime(n); }

  template <class C>
  Status make(const Roots<C>& roots, Memory& memory) {
    n_ = static_cast<int>(roots.n);
    T* const cosines = memory.take<T>(2 * n_);
    if (!cosines) return no_memory;
    cosines_ = cosines, sines_ = cosines + n_;
    const int generator = generator_of(n_);
    for (int i = 0, p = 1; i < n_ - 1; ++i, p = p * generator % n_) {
      if (i < half()) power_[i] = p;
      const C root = roots(p);
      if constexpr (Complex<T>)
        cosines[i] = {root.re, root.re}, cosines[n_ + i] = {-root.im, -root.im};
      else
        cosines[i] = root.re, cosines[n_ + i] = -root.im;
    }
    return ok;
  }

  [[gnu::flatten]] void run(Dir dir, const T* in, T* out, R scale) const {
    const auto write = [=, this](int k, V p, V q) {
      const V a = subtract_i(p, q), b = add_i(p, q);
      write_pairs(k, dir == Dir::forward ? a : b, dir == Dir::forward ? b : a, out);
    };
    with_length([&] { out[0] = transform(in[0], elements(in), scale, write); });
  }
  template <class C>
  [[gnu::flatten]] void forward(const R* in, C* out, R scale) const {
    const auto write = [=, this](int k, V p, V q) {
      for (int l = 0; l < L; ++l) {
        const int at = power_[k + l];
        const C value = {p[l], q[l]};
        out[std::min(at, n_ - at)] = at <= half() ? conj(value) : value;
      }
    };
    with_length([&] { out[0] = {transform(in[0], elements(in), scale, write), 0}; });
  }
  template <class C>
  [[gnu::flatten]] void backward(const C* in, R* out, R scale) const {
    const auto read = [=, this](int i) {
      const int at = power_[i];
      const C x = at <= half() ? in[at] : conj(in[n_ - at]);
      return Pair{2 * x.re, 2 * x.im};
    };
    const auto write = [=, this](int k, V p, V q) { write_pairs(k, p - q, p + q, out); };
    with_length([&] { out[0] = transform(in[0].re, read, scale, write); });
  }

 private:
  int half() const { return n_ / 2; }
  // The compiler takes the loops apart where it knows the length, which the shortest gain from.
  template <class Work>
  void with_length(const Work& work) const {
    if (n_ == 17) return work();
    if (n_ == 19) return work();
    if (n_ == 23) return work();
    work();
  }

  struct Pair {
    T sum, difference;  // of the elements at a power of the generator and at its negative
  };
  auto elements(const T* in) const {
    return [=, this](int i) {
      const T a = in[power_[i]], b = in[n_ - power_[i]];
      return Pair{a + b, a - b};
    };
  }
  void write_pairs(int k, V a, V b, T* out) const {
    EACH(l, L) out[power_[k + l]] = a[l], out[n_ - power_[k + l]] = b[l];
  }

  // All elements, ready to meet the roots.
  struct Elements {
    T first;
    V sum[longest / 2], difference[longest / 2];
  };

  // write(k, ...) gets the sums with cosines and with sines for the frequencies from power k on.
  // Returns the sum of all elements.
  template <class Read, class Write>
  T transform(T first, const Read& read, R scale, const Write& write) const {
    const V by = splat_parts<V>(scale);
    Elements x;
    x.first = first;
    T total = first;
    for (int i = 0; i < half(); ++i) {
      const Pair pair = read(i);
      total += pair.sum;
      x.sum[i] = splat<V>(pair.sum), x.difference[i] = splat<V>(pair.difference);
    }
    constexpr int most = 5;  // vectors that share what they load
    const int vectors = (half() + L - 1) / L, blocks = (vectors + most - 1) / most;
    for (int block = 0; block < blocks; ++block) {
      const int begin = vectors * block / blocks, count = vectors * (block + 1) / blocks - begin;
      repeat<most>([&](auto c) {
        if (c + 1 == count) add_up<c + 1>(x, begin, by, write);
      });
    }
    return multiply_parts(by, splat<V>(total))[0];
  }
  template <int count, class Write>
  void add_up(const Elements& x, int begin, V by, const Write& write) const {
    V p[count], q[count] = {};
    const T* root[count];
    for (V& sum : p) sum = splat<V>(x.first);
    for (int v = 0; v < count; ++v) root[v] = cosines_ + std::min((begin + v) * L, half() - L);
    for (int i = 0; i < half(); ++i)
      EACH(v, count) {
        p[v] = fma(load<V>(root[v] + i), x.sum[i], p[v]);
        q[v] = fma(load<V>(root[v] + n_ + i), x.difference[i], q[v]);
      }
    for (int v = 0; v < count; ++v)
      write(static_cast<int>(root[v] - cosines_), multiply_parts(by, p[v]),
            multiply_parts(by, q[v]));
  }

  int n_;
  int power_[longest / 2];  // of the generator, modulo n; the other half are their negatives
  const T *cosines_, *sines_;
};

}  // namespace qel::dft
