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
  using Some = Vec<C, 2>;
  static constexpr int L = V::lanes, parts = sizeof(T) / sizeof(R);
  // Both parts go through one product if they fit in a register.
  using Product = PaddedProduct<C, parts * sizeof(R) == 8 ? parts : 1>;
  static constexpr int products = sizeof(T) == 16 ? 2 : 1, together = Product::together;

 public:
  static bool serves(int64_t n) { return Product::serves(n / 2); }

  Status make(const Roots<C>& roots, Memory& memory) {
    n_ = roots.n;
    const int64_t half = n_ / 2;
    const core::Work<int64_t> powers(n_ - 1, 64);
    if (powers.refused()) return no_memory;
    list_powers(n_, n_ - 1, powers.data);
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
    return copy_bytes() + whole_lines((products * size() / together + product_.work()) * sizeof(V));
  }

  [[gnu::noinline]] void run(Dir dir, const T* in, T* out, R scale,
                             void* work) const requires Complex<T> {
    Reals *const y = after_copy(work), *const z = y + (products - 1) * size() / together;
    product_.run(&in->re, places_, y, z + size() / together);
    if (products == 2) product_.run(&in->im, places_, z, z + size() / together);
    const Some by = splat_parts<Some>(scale), start = multiply_parts(by, splat<Some>(in[0]));
    const T all = sum(in, n_);
    R* const results = &out->re;
    for_vectors([=](int64_t i, const Opposites* places) {
      const auto [c, s] = joined(y[i], z[i]);
      const Some cosines = fma(by, c, start), sines = multiply_parts(by, s);
      const Some a = subtract_i(cosines, sines), b = add_i(cosines, sines);
      scatter(dir == Dir::forward ? a : b, [=](int l) { return results + places[l].first; });
      scatter(dir == Dir::forward ? b : a, [=](int l) { return results + places[l].second; });
    });
    out[0] = {all.re * scale, all.im * scale};
  }

  [[gnu::noinline]] void forward(const R* in, C* out, R scale, void* work) const {
    Reals* const y = after_copy(work);
    product_.run(in, places_, y, y + size() / together);
    const Half by = splat<Half>(scale), start = splat<Half>(scale * in[0]);
    const R all = scale * sum(in, n_);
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
    product_.run(copy, places_, y, y + size() / together);
    const Half by = splat<Half>(scale), start = splat<Half>(scale * copy[0]);
    for_vectors([=](int64_t i, const Opposites* places) {
      const Half cosines = fma(by, half_of<0>(y[i]), start), sines = by * half_of<1>(y[i]);
      const Half first = cosines + sines, second = cosines - sines;
      EACH(l, L) out[places[l].first] = first[l], out[places[l].second] = second[l];
    });
    out[0] = scale * sum(copy, n_);
  }

 private:
  int64_t size() const { return product_.size(); }
  size_t copy_bytes() const { return parts == 1 ? whole_lines(n_ * sizeof(T)) : 0; }
  Reals* after_copy(void* work) const {
    return reinterpret_cast<Reals*>(static_cast<char*>(work) + copy_bytes());
  }
  static T sum(const T* x, int64_t n) {
    if (n > 256) return sum(x, n / 2) + sum(x + n / 2, n - n / 2);  // longer chains round more
    using W = Vec<T>;
    constexpr int chains = 4;
    W sums[chains] = {};
    int64_t i = 0;
    for (; i + chains * W::lanes <= n; i += chains * W::lanes)
      EACH(u, chains) sums[u] += load<W>(x + i + u * W::lanes);
    for (; i < n; i += W::lanes) sums[i / W::lanes % 2] += load_count<W>(x + i, n - i);
    const W last = (sums[0] + sums[1]) + (sums[2] + sums[3]);
    T all = last[0];
    for (int l = 1; l < W::lanes; ++l) all += last[l];
    return all;
  }

  // What `visit` writes could be members, which it would load anew.
  template <class Visit>
  void for_vectors(const Visit& visit) const {
    const Opposites* const places = places_;
    for (int64_t i = 0, end = size() / together; i < end; ++i) visit(i, places + i * together);
  }
  // Two complex elements of the first sequence, and of the second.
  static std::pair<Some, Some> joined(Reals x, Reals im) {
    if constexpr (sizeof(R) == 4) {
      return {{half_of<0>(x).v}, {half_of<1>(x).v}};
    } else {
      const __m256d a = _mm256_unpacklo_pd(x.v, im.v), b = _mm256_unpackhi_pd(x.v, im.v);
      return {{_mm256_permute2f128_pd(a, b, 0x20)}, {_mm256_permute2f128_pd(a, b, 0x31)}};
    }
  }

  int64_t n_;
  Product product_;
  const Opposites* places_;  // of elements and results; unused ones are those of the first
  const int32_t* kept_;      // which of the two is in half a spectrum,
  const R* signs_;           // and the sign of its imaginary part
};

}  // namespace qel::dft
