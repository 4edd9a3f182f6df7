#pragma once

// One line whose length is a large prime. Opposite elements, at k and n - k, are taken together:
// their sums meet cosines, their differences sines. With indices as powers of a generator, which
// root meets which of them depends on the sum of two exponents only, so that both are a
// PaddedProduct.

#include "dft/line/complex_lanes.hpp"
#include "dft/line/padded_product.hpp"

namespace qel::dft {

template <class T>  // of the elements: complex, or real with half a spectrum
class PaddedLine {
  using R = Real<T>;
  using C = std::conditional_t<sizeof(R) == 8, ComplexDouble, ComplexFloat>;
  using V = Vec<C>;
  using Reals = Vec<R, V::reals>;
  using Half = Vec<R, V::lanes>;
  static constexpr int L = V::lanes, parts = sizeof(T) / sizeof(R);

 public:
  static bool serves(int64_t n) { return PaddedProduct<C>::serves(n / 2); }

  Status make(const Roots<C>& roots, Memory& memory) {
    n_ = roots.n;
    const int64_t half = n_ / 2;
    const int generator = generator_of(n_);
    const core::Work<int64_t> powers(n_ - 1, 64);
    if (!powers.data) return no_memory;
    for (int64_t i = 0, power = 1; i < n_ - 1; ++i, power = power * generator % n_)
      powers.data[i] = power;
    const auto root = [&](int64_t i) { return roots(powers.data[i % (n_ - 1)]); };
    const Status status = product_.make(
        half, [&](int64_t i) { return root(i).re; }, [&](int64_t i) { return -root(i).im; },
        memory);
    if (status) return status;
    auto* const places = memory.take<Opposites>(size());
    auto* const kept = memory.take<int32_t>(size());
    auto* const signs = memory.take<R>(size());
    if (!places || !kept || !signs) return no_memory;
    for (int64_t place = 0; place < size(); ++place) {
      const int64_t i = product_.index(place), at = i < half ? powers.data[i] : 0;
      const int64_t opposite = at ? n_ - at : 0;
      places[place] = {static_cast<int32_t>(at * parts), static_cast<int32_t>(opposite * parts)};
      kept[place] = static_cast<int32_t>(std::min(at, opposite));
      signs[place] = at <= half ? -1 : 1;
    }
    places_ = places, kept_ = kept, signs_ = signs;
    return ok;
  }
  size_t work_bytes() const {
    return copy_bytes() + whole_lines((parts * size() / L + product_.work()) * sizeof(V));
  }

  // From elements that are `step` apart.
  [[gnu::noinline]] void run(Dir dir, const T* in, int64_t step, T* out, R scale,
                             void* work) const requires Complex<T> {
    if (step != 1) {
      T* const copy = static_cast<T*>(work);
      for (int64_t i = 0; i < n_; ++i) copy[i] = in[i * step];
      in = copy;
    }
    Reals *const y = after_copy(work), *const z = y + size() / L;
    product_.run(&in->re, places_, y, z + size() / L);
    product_.run(&in->im, places_, z, z + size() / L);
    const V by = splat_parts<V>(scale), start = multiply_parts(by, splat<V>(in[0]));
    const V all = multiply_parts(by, splat<V>(sum(in)));
    R* const results = &out->re;
    for_vectors([=](int64_t i, const Opposites* places) {
      const auto [c, s] = joined(y[i], z[i]);
      const V cosines = fma(by, c, start), sines = multiply_parts(by, s);
      const V a = subtract_i(cosines, sines), b = add_i(cosines, sines);
      scatter(dir == Dir::forward ? a : b, [=](int l) { return results + places[l].first; });
      scatter(dir == Dir::forward ? b : a, [=](int l) { return results + places[l].second; });
    });
    out[0] = all[0];
  }

  [[gnu::noinline]] void forward(const R* in, C* out, R scale, void* work) const {
    Reals* const y = after_copy(work);
    product_.run(in, places_, y, y + size() / L);
    const Half by = splat<Half>(scale), start = splat<Half>(scale * in[0]);
    const R all = scale * sum(in);
    for_vectors([=, kept = kept_, signs = signs_](int64_t i, const Opposites*) {
      const Half sines = by * half_of<1>(y[i]) * load<Half>(signs + i * L);
      scatter(join<C>(fma(by, half_of<0>(y[i]), start), sines),
              [=](int l) { return out + kept[i * L + l]; });
    });
    out[0] = {all, 0};
  }
  [[gnu::noinline]] void backward(const C* in, R* out, R scale, void* work) const {
    R* const copy = static_cast<R*>(work);
    Reals* const y = after_copy(work);
    copy[0] = in[0].re;
    for (int64_t k = 1; k <= n_ / 2; ++k)
      copy[k] = in[k].re - in[k].im, copy[n_ - k] = in[k].re + in[k].im;
    product_.run(copy, places_, y, y + size() / L);
    const Half by = splat<Half>(scale), start = splat<Half>(scale * copy[0]);
    for_vectors([=](int64_t i, const Opposites* places) {
      const Half cosines = fma(by, half_of<0>(y[i]), start), sines = by * half_of<1>(y[i]);
      const Half first = cosines + sines, second = cosines - sines;
      EACH(l, L) out[places[l].first] = first[l], out[places[l].second] = second[l];
    });
    out[0] = scale * sum(copy);
  }

 private:
  int64_t size() const { return product_.size(); }
  size_t copy_bytes() const { return whole_lines(n_ * sizeof(T)); }
  Reals* after_copy(void* work) const {
    return reinterpret_cast<Reals*>(static_cast<char*>(work) + copy_bytes());
  }
  T sum(const T* x) const {
    using W = Vec<T>;
    constexpr int together = 4;
    W sums[together] = {};
    int64_t i = 0;
    for (; i + together * W::lanes <= n_; i += together * W::lanes)
      EACH(u, together) sums[u] += load<W>(x + i + u * W::lanes);
    for (; i < n_; i += W::lanes) sums[i / W::lanes % 2] += load_count<W>(x + i, n_ - i);
    const W last = (sums[0] + sums[1]) + (sums[2] + sums[3]);
    T all = last[0];
    for (int l = 1; l < W::lanes; ++l) all += last[l];
    return all;
  }

  // What `visit` writes could be members, which it would load anew.
  template <class Visit>
  void for_vectors(const Visit& visit) const {
    const Opposites* const places = places_;
    for (int64_t i = 0, end = size() / L; i < end; ++i) visit(i, places + i * L);
  }
  // Complex elements from their parts: of the first sequence, then of the second.
  static std::pair<V, V> joined(Reals re, Reals im) {
    V a, b;
    if constexpr (L == 2)
      a = {_mm256_unpacklo_pd(re.v, im.v)}, b = {_mm256_unpackhi_pd(re.v, im.v)};
    else
      a = {_mm256_unpacklo_ps(re.v, im.v)}, b = {_mm256_unpackhi_ps(re.v, im.v)};
    const auto half = [=](auto upper) {
      const auto x = (__m256d)a.v, y = (__m256d)b.v;
      return V{(typename V::Native)_mm256_permute2f128_pd(x, y, upper ? 0x31 : 0x20)};
    };
    return {half(Constant<0>{}), half(Constant<1>{})};
  }

  int64_t n_;
  PaddedProduct<C> product_;
  const Opposites* places_;  // of elements and results; unused ones are those of the first
  const int32_t* kept_;      // which of the two is in half a spectrum,
  const R* signs_;           // and the sign of its imaginary part
};

}  // namespace qel::dft
