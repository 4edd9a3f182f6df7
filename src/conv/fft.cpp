// Long sums as products of spectra. In one dimension the elements are cut into blocks, each with
// the n - 1 elements before it; results are right from place n - 1 of a block on.

#include "conv/operands.hpp"
#include "core_api/threads.hpp"
#include "dft/line/line.hpp"

namespace qel::conv {
namespace {

using core::each_part;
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

// from(j) to from(j + 1): one of nearly equal shares of n
struct Share {
  int64_t n, parts;
  int64_t from(int64_t j) const { return n / parts * j + std::min(j, n % parts); }
};

int64_t good_length(int64_t n) { return dft::good_length(n, n > 8 ? 4 : 1); }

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
    work_bytes = (work_bytes + 63) / 64 * 64;
    return dft::ok;
  }
  // `work` has work_bytes for each part.
  void forward(C* data, char* work, int64_t parts) const {
    rows(data, work, parts, [&](C* row, void* own) {
      if constexpr (is_real)
        real_.forward_row(reinterpret_cast<S*>(row), row, 1, own);
      else
        line_[0].row(Dir::forward, row, row, 1, own);
    });
    columns(Dir::forward, data, work, parts);
  }
  void backward(C* data, char* work, int64_t parts) const {  // divided by the number of values
    Real<S> scale = 1;
    for (const int64_t n : n_) scale /= n;
    columns(Dir::backward, data, work, parts);
    rows(data, work, parts, [&](C* row, void* own) {
      if constexpr (is_real)
        real_.backward_row(row, reinterpret_cast<S*>(row), scale, own);
      else
        line_[0].row(Dir::backward, row, row, scale, own);
    });
  }
  size_t work_bytes = 0;

 private:
  template <class Transform>
  void rows(C* data, char* work, int64_t parts, const Transform& transform) const {
    const Share share{size / row_, parts};
    each_part(parts, [&](int64_t j) {
      for (int64_t i = share.from(j); i < share.from(j + 1); ++i)
        transform(data + i * row_, work + j * work_bytes);
    });
  }
  void columns(Dir dir, C* data, char* work, int64_t parts) const {
    int64_t lines = row_;
    for (int d = 1; d < max_dims; lines *= n_[d++]) {
      if (n_[d] == 1) continue;
      const Share share{lines, parts};
      each_part(parts, [&](int64_t j) {
        const int64_t from = share.from(j), count = share.from(j + 1) - from;
        if (count)
          for (C* at = data + from; at < data + size; at += lines * n_[d])
            line_[d].columns(dir, count, at, lines, at, lines, 1, work + j * work_bytes);
      });
    }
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

// Results from to end along dimension 0, out of a block that begins with element `first`.
template <class S, class T>
void pick(const Spectrum<S>& spectrum, const typename Spectrum<S>::C* data, int64_t first,
          const Problem<T>& a, int64_t from, int64_t end) {
  each_row(a.z.n, [&](const Sizes& k) {
    Sizes at;
    for (int d = 0; d < max_dims; ++d) at[d] = a.p[d] + a.q[d] * k[d] + a.u.n[d] - 1;
    const S* in = reinterpret_cast<const S*>(data) + place(spectrum.step, at) - first;
    T* out = a.z[k];
    for (int64_t i = from; i < end; ++i) out[i * a.z.step[0]] = convert<T>(in[i * a.q[0]]);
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
  // Threads share the blocks, or the rows of the only one.
  const int64_t together = whole ? a.z.n[0] : (n[0] - taps) / a.q[0] + 1,
                blocks = (a.z.n[0] - 1) / together + 1,
                threads = spectrum.size * blocks < 1 << 15 ? 1 : core::qel_serv_max_threads(),
                teams = std::min(threads, blocks),
                members = blocks > 1 || a.dims == 1 ? 1 : threads;
  const core::Work<C> u(spectrum.size, 128), v(spectrum.size * teams, 128);
  const core::Work<char> work(spectrum.work_bytes * std::max(teams, members), 64);
  if (!u.data || !v.data || (spectrum.work_bytes && !work.data)) return no_memory;

  Strided<const T> reversed = a.u;
  reversed.reverse();
  fill(spectrum, reversed, 0, taps, u.data);
  spectrum.forward(u.data, work.data, members);
  const Share share{blocks, teams};
  each_part(teams, [&](int64_t team) {
    C* const block = v.data + team * spectrum.size;
    char* const own = work.data + team * spectrum.work_bytes;
    for (int64_t b = share.from(team); b < share.from(team + 1); ++b) {
      const int64_t from = b * together, end = std::min(a.z.n[0], from + together),
                    first = whole ? 0 : a.p[0] + a.q[0] * from;
      fill(spectrum, a.v, first, n[0], block);
      spectrum.forward(block, own, members);
      multiply(spectrum.size, u.data, block);
      spectrum.backward(block, own, members);
      pick(spectrum, block, first, a, from, end);
    }
  });
  return ok;
}

#define THROUGH_FFT(p, T) template int32_t through_fft<T>(const Problem<T>&);
QEL_FOR_SDCZ(THROUGH_FFT)
template int32_t through_fft<double>(const Problem<float>&);
template int32_t through_fft<ComplexDouble>(const Problem<ComplexFloat>&);

}  // namespace qel::conv
