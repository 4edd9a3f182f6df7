// Long sums as products of spectra. In one dimension the elements are cut into blocks, each with
// the n - 1 elements before it; results are right from place n - 1 of a block on.

#include <memory>
#include <new>

#include "conv/operands.hpp"
#include "core_api/threads.hpp"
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

// part(from, end, i) for n things in nearly equal parts, by the threads of the core.
template <class Part>
void share(int64_t n, int64_t parts, const Part& part) {
  const auto from = [=](int64_t i) { return n / parts * i + std::min(i, n % parts); };
  core::each_part(parts, [&](int64_t i) { part(from(i), from(i + 1), i); });
}

int64_t good_length(int64_t n) { return dft::good_length(n, n > 8 ? 4 : 1); }

// Transforms of dense arrays in place. Rows of real data have room for n / 2 + 1 complex values.
template <class S>
class Spectrum : public Transforms {
 public:
  using C = typename ComplexOf<S>::type;
  static constexpr bool is_real = !Complex<S>;

  Sizes n, step;  // elements, and between them numbers of type S
  int64_t size;   // complex values
  size_t work_bytes = 0;

  dft::Status make(const Sizes& lengths) {
    std::copy_n(lengths, max_dims, n);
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
    for (const int64_t m : n) scale /= m;
    columns(Dir::backward, data, work, parts);
    rows(data, work, parts, [&](C* row, void* own) {
      if constexpr (is_real)
        real_.backward_row(row, reinterpret_cast<S*>(row), scale, own);
      else
        line_[0].row(Dir::backward, row, row, scale, own);
    });
  }

 private:
  template <class Transform>
  void rows(C* data, char* work, int64_t parts, const Transform& transform) const {
    share(size / row_, parts, [&](int64_t from, int64_t end, int64_t i) {
      for (; from < end; ++from) transform(data + from * row_, work + i * work_bytes);
    });
  }
  void columns(Dir dir, C* data, char* work, int64_t parts) const {
    int64_t lines = row_;
    for (int d = 1; d < max_dims; lines *= n[d++]) {
      if (n[d] == 1) continue;
      share(lines, parts, [&](int64_t from, int64_t end, int64_t i) {
        for (C* at = data + from; from < end && at < data + size; at += lines * n[d])
          line_[d].columns(dir, end - from, at, lines, at, lines, 1, work + i * work_bytes);
      });
    }
  }

  dft::Memory memory_;
  dft::RealLine<C> real_;
  dft::Line<C> line_[max_dims];
  int64_t row_;
};

int64_t place(const Sizes& step, const Sizes& k) {
  int64_t at = 0;
  for (int d = 0; d < max_dims; ++d) at += k[d] * step[d];
  return at;
}

// The elements of x from `first` on along dimension 0, with zeros around.
template <class S, class T>
void fill(const Spectrum<S>& spectrum, const StridedArray<const T>& x, int64_t first, int64_t parts,
          typename Spectrum<S>::C* data) {
  const Sizes& n = spectrum.n;
  const int64_t from = std::clamp<int64_t>(-first, 0, n[0]),
                end = std::clamp<int64_t>(x.n[0] - first, from, n[0]);
  share(rows_of(n), parts, [&](int64_t row, int64_t rows, int64_t) {
    each_row(n, row, rows, [&](const Sizes& k) {
      S* const to = reinterpret_cast<S*>(data) + place(spectrum.step, k);
      const bool outside = !std::equal(k + 1, k + max_dims, x.n + 1, std::less());
      if (outside) return std::fill_n(to, n[0], S{}), void();
      std::fill_n(to, from, S{});
      copy(end - from, x[k] + (first + from) * x.step[0], x.step[0], to + from, 1);
      std::fill(to + end, to + n[0], S{});
    });
  });
}

// Results from to end along dimension 0, out of a block that begins with element `first`.
template <class S, class T>
void pick(const Spectrum<S>& spectrum, const typename Spectrum<S>::C* data, int64_t first,
          const Problem<T>& a, int64_t from, int64_t end, int64_t parts) {
  share(rows_of(a.z.n), parts, [&](int64_t row, int64_t rows, int64_t) {
    each_row(a.z.n, row, rows, [&](const Sizes& k) {
      Sizes at;
      for (int d = 0; d < max_dims; ++d) at[d] = a.p[d] + a.q[d] * k[d] + a.u.n[d] - 1;
      const S* const in = reinterpret_cast<const S*>(data) + place(spectrum.step, at) - first;
      copy(end - from, in + from * a.q[0], a.q[0], a.z[k] + from * a.z.step[0], a.z.step[0]);
    });
  });
}

template <class C>
void multiply(int64_t n, const C* u, C* v, int64_t parts) {
  using V = Vec<C>;
  share(n, parts, [=](int64_t i, int64_t end, int64_t) {
    for (; i + V::lanes <= end; i += V::lanes) store(v + i, mul(load<V>(u + i), load<V>(v + i)));
    for (; i < end; ++i) v[i] = mul(u[i], v[i]);
  });
}

int64_t block_length(int64_t taps, int64_t all) {
  return good_length(std::min(all, std::max<int64_t>(taps < 128 ? 1024 : 4096, 8 * taps)));
}

}  // namespace

template <class S, class T>
int32_t through_fft(Problem<T> a, KeptTransforms& kept) {
  using C = typename Spectrum<S>::C;
  a.crop_elements();
  a.crop_taps(1);
  a.find_line();
  if (a.dims == 1 && a.u.n[0] > a.v.n[0]) a.exchange();
  // What a transform wraps around must not meet a result.
  Sizes n;
  for (int d = 0; d < max_dims; ++d)
    n[d] = good_length(std::max(a.v.n[d] - a.p[d], a.last(d) + a.u.n[d]));
  const int64_t all = n[0], taps = a.u.n[0];
  if (a.dims == 1 && !a.is_in_place()) n[0] = block_length(taps, all);
  const bool whole = n[0] == all;

  std::unique_ptr<Transforms> last(kept.exchange(nullptr));
  auto* made = dynamic_cast<Spectrum<S>*>(last.get());
  if (!made || !std::equal(n, n + max_dims, made->n)) {
    last.reset(made = new (std::nothrow) Spectrum<S>);
    if (!last) return no_memory;
    if (const auto status = made->make(n)) return status == dft::no_memory ? no_memory : failed;
  }
  const Spectrum<S>& spectrum = *made;
  // Threads share the blocks, or the rows of the only one.
  const int64_t together = whole ? a.z.n[0] : (n[0] - taps) / a.q[0] + 1,
                blocks = (a.z.n[0] - 1) / together + 1,
                threads = spectrum.size * blocks < 1 << 15 ? 1 : core::qel_serv_max_threads(),
                teams = std::min(threads, blocks),
                members = blocks > 1 || a.dims == 1 ? 1 : threads;
  const core::Work<C> u(spectrum.size, 128), v(spectrum.size * teams, 128);
  const core::Work<char> work(spectrum.work_bytes * std::max(teams, members), 64);
  if (!u.data || !v.data || (spectrum.work_bytes && !work.data)) return no_memory;

  StridedArray<const T> reversed = a.u;
  reversed.reverse();
  fill(spectrum, reversed, 0, members, u.data);
  spectrum.forward(u.data, work.data, members);
  share(blocks, teams, [&](int64_t block, int64_t end, int64_t team) {
    C* const data = v.data + team * spectrum.size;
    char* const own = work.data + team * spectrum.work_bytes;
    for (; block < end; ++block) {
      const int64_t k = block * together, first = whole ? 0 : a.p[0] + a.q[0] * k;
      fill(spectrum, a.v, first, members, data);
      spectrum.forward(data, own, members);
      multiply(spectrum.size, u.data, data, members);
      spectrum.backward(data, own, members);
      pick(spectrum, data, first, a, k, std::min(a.z.n[0], k + together), members);
    }
  });
  last.reset(kept.exchange(last.release()));
  return ok;
}

#define THROUGH_FFT(p, T) template int32_t through_fft<T>(Problem<T>, KeptTransforms&);
QEL_FOR_SDCZ(THROUGH_FFT)
template int32_t through_fft<double>(Problem<float>, KeptTransforms&);
template int32_t through_fft<ComplexDouble>(Problem<ComplexFloat>, KeptTransforms&);

}  // namespace qel::conv
