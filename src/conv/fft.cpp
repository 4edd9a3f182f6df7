// Long sums as products of spectra. In one dimension the elements are cut into blocks, each with
// the n - 1 elements before it; results are right from place n - 1 of a block on.

#include "conv/operands.hpp"
#include "dft/line/line.hpp"

namespace qel::conv {
namespace {

using dft::Dir;

template <class S>
struct ComplexOf {
  using type = S;
};
template <>
struct ComplexOf<float> {
  using type = ComplexFloat;
};
template <>
struct ComplexOf<double> {
  using type = ComplexDouble;
};

// The next length with small factors only.
int64_t good_length(int64_t n) {
  int64_t best = INT64_MAX;
  for (const int64_t odd : {1, 3, 5, 9, 15, 25, 27, 45, 75}) {
    int64_t m = odd * (n > 8 ? 4 : 1);
    while (m < n) m *= 2;
    best = std::min(best, m);
  }
  return best;
}

// Transforms of dense arrays in place. Rows of real data have room for n / 2 + 1 complex values.
template <class S>
class Spectrum {
 public:
  using C = typename ComplexOf<S>::type;
  static constexpr bool is_real = !Complex<S>;

  Sizes step;    // between elements, in numbers of type S
  int64_t size;  // complex values

  dft::Status make(const Sizes& n) {
    std::copy_n(n, max_dims, n_);
    row_ = is_real ? n[0] / 2 + 1 : n[0];
    size = row_;
    step[0] = 1;
    for (int d = 1; d < max_dims; ++d) {
      step[d] = size * (is_real ? 2 : 1);
      if (size > (int64_t{1} << 43) / n[d]) return dft::no_memory;
      size *= n[d];
    }
    if constexpr (is_real) {
      if (const auto status = make_line(n[0], memory_, &real_)) return status;
      work_bytes = real_.work_bytes;
    }
    for (int d = is_real; d < max_dims; ++d) {
      if (d && n[d] == 1) continue;
      if (const auto status = make_line(n[d], memory_, &line_[d])) return status;
      work_bytes = std::max(work_bytes, line_[d].work_bytes);
    }
    return dft::ok;
  }
  void forward(C* data, void* work) const {
    for (C* row = data; row < data + size; row += row_)
      if constexpr (is_real)
        real_.forward_row(reinterpret_cast<S*>(row), row, 1, work);
      else
        line_[0].row(Dir::forward, row, row, 1, work);
    columns(Dir::forward, data, work);
  }
  void backward(C* data, void* work) const {  // divided by the number of values
    Real<S> scale = 1;
    for (const int64_t n : n_) scale /= n;
    columns(Dir::backward, data, work);
    for (C* row = data; row < data + size; row += row_)
      if constexpr (is_real)
        real_.backward_row(row, reinterpret_cast<S*>(row), scale, work);
      else
        line_[0].row(Dir::backward, row, row, scale, work);
  }
  size_t work_bytes = 0;

 private:
  void columns(Dir dir, C* data, void* work) const {
    int64_t lines = row_;
    for (int d = 1; d < max_dims; lines *= n_[d++])
      if (n_[d] > 1)
        for (C* at = data; at < data + size; at += lines * n_[d])
          line_[d].columns(dir, lines, at, lines, at, lines, 1, work);
  }

  dft::Memory memory_;
  dft::RealLine<C> real_;
  dft::Line<C> line_[max_dims];
  Sizes n_;
  int64_t row_;
};

int64_t place(const Sizes& step, const Sizes& k) {
  int64_t at = 0;
  for (int d = 0; d < max_dims; ++d) at += k[d] * step[d];
  return at;
}

// The elements of x from `first` on along dimension 0, n of them, with zeros around.
template <class S, class T>
void fill(const Spectrum<S>& spectrum, const Strided<const T>& x, int64_t first, int64_t n,
          typename Spectrum<S>::C* data) {
  std::fill_n(data, spectrum.size, typename Spectrum<S>::C{});
  const int64_t from = std::max<int64_t>(0, first), to = std::min(x.n[0], first + n);
  each_row(x.n, [&](const Sizes& k) {
    const T* row = x[k];
    S* out = reinterpret_cast<S*>(data) + place(spectrum.step, k) - first;
    for (int64_t i = from; i < to; ++i) out[i] = convert<S>(row[i * x.step[0]]);
  });
}

template <class C>
void multiply(int64_t n, const C* u, C* v) {
  using V = Vec<C>;
  int64_t i = 0;
  for (; i + V::lanes <= n; i += V::lanes) store(v + i, mul(load<V>(u + i), load<V>(v + i)));
  for (; i < n; ++i) v[i] = mul(u[i], v[i]);
}

int64_t block_length(int64_t taps, int64_t all) {
  return good_length(std::min(all, std::max<int64_t>(taps < 128 ? 1024 : 4096, 8 * taps)));
}

}  // namespace

template <class S, class T>
int32_t through_fft(const Problem<T>& a) {
  using C = typename Spectrum<S>::C;
  Sizes n;
  for (int d = 0; d < max_dims; ++d) n[d] = good_length(a.u.n[d] + a.v.n[d] - 1);
  const int64_t all = n[0], taps = a.u.n[0];
  if (a.dims == 1) n[0] = block_length(taps, all);
  const bool whole = n[0] == all;

  Spectrum<S> spectrum;
  if (const auto status = spectrum.make(n)) return status == dft::no_memory ? no_memory : failed;
  const core::Work<C> u(spectrum.size, 128), v(spectrum.size, 128);
  const core::Work<char> work(spectrum.work_bytes, 64);
  if (!u.data || !v.data || (spectrum.work_bytes && !work.data)) return no_memory;

  Strided<const T> reversed = a.u;
  reversed.reverse();
  fill(spectrum, reversed, 0, taps, u.data);
  spectrum.forward(u.data, work.data);
  const int64_t together = whole ? a.z.n[0] : (n[0] - taps) / a.q[0] + 1;
  for (int64_t k0 = 0; k0 < a.z.n[0]; k0 += together) {
    const int64_t first = whole ? 0 : a.p[0] + a.q[0] * k0;
    fill(spectrum, a.v, first, n[0], v.data);
    spectrum.forward(v.data, work.data);
    multiply(spectrum.size, u.data, v.data);
    spectrum.backward(v.data, work.data);
    const int64_t end = std::min(a.z.n[0], k0 + together);
    each_row(a.z.n, [&](const Sizes& k) {
      Sizes at;
      for (int d = 0; d < max_dims; ++d) at[d] = a.p[d] + a.q[d] * k[d] + a.u.n[d] - 1;
      const S* from = reinterpret_cast<const S*>(v.data) + place(spectrum.step, at) - first;
      T* to = a.z[k];
      for (int64_t i = k0; i < end; ++i) to[i * a.z.step[0]] = convert<T>(from[i * a.q[0]]);
    });
  }
  return ok;
}

#define THROUGH_FFT(p, T) template int32_t through_fft<T>(const Problem<T>&);
QEL_FOR_SDCZ(THROUGH_FFT)
template int32_t through_fft<double>(const Problem<float>&);
template int32_t through_fft<ComplexDouble>(const Problem<ComplexFloat>&);

}  // namespace qel::conv
