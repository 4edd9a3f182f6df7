// Sums as products of spectra. Lines and large images are cut into parts, each with the n - 1
// elements before it in every dimension; results are right from place n - 1 of a part on.

#include <memory>
#include <new>

#include "conv/operands.hpp"
#include "core_api/threads.hpp"
#include "dft/line/line.hpp"

namespace qel::conv {
namespace {

using dft::Dir;

// The type of the spectrum for numbers of type S: complex types stand for themselves, real ones
// for the complex type of the same precision.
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
  // The first n % parts parts get one thing more: 10 things in 3 parts begin at 0, 4 and 7. If
  // parts exceeds n, the last ones are empty.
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

  // The units differ on purpose: for real data step counts real numbers, so a row of n[0] = 10
  // elements takes 6 complex values and step[1] is 12.
  Sizes n, step;  // elements, and between them numbers of type S
  int64_t size;   // complex values
  size_t work_bytes = 0;

  // Must succeed before forward or backward is called; on failure the object is only fit to be
  // destroyed.
  dft::Status make(const Sizes& lengths) {
    std::copy_n(lengths, max_dims, n);
    row_ = is_real ? n[0] / 2 + 1 : n[0];
    size = row_;
    step[0] = 1;
    for (int d = 1; d < max_dims; ++d) {
      step[d] = size * (is_real ? 2 : 1);
      // Dividing the limit instead of multiplying the size keeps the check itself from
      // overflowing.
      if (size > (int64_t{1} << 43) / n[d]) return dft::no_memory;
      size *= n[d];
    }
    if constexpr (is_real) {
      if (const auto status = make_line(n[0], memory_, &real_)) return status;
      work_bytes = real_.work_bytes;
    }
    for (int d = is_real; d < max_dims; ++d) {
      // A dimension of length 1 needs no transform and columns() skips it too. Dimension 0 is the
      // exception, since rows() runs whatever its length.
      if (d && n[d] == 1) continue;
      if (const auto status = make_line(n[d], memory_, &line_[d])) return status;
      work_bytes = std::max(work_bytes, line_[d].work_bytes);
    }
    work_bytes = whole_lines(work_bytes);
    return dft::ok;
  }
  // `work` has work_bytes for each part.
  void forward(C* data, char* work, int64_t parts) const {
    // Rows come first because they turn real data into complex values in the same memory; the
    // columns then work on complex values throughout.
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
    // The product of all lengths in elements, so n[0] counts and not the n[0] / 2 + 1 stored
    // values. It is applied once, in the rows.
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
    // Part i uses the i-th piece of work, so work must hold parts * work_bytes.
    share(size / row_, parts, [&](int64_t from, int64_t end, int64_t i) {
      for (; from < end; ++from) transform(data + from * row_, work + i * work_bytes);
    });
  }
  void columns(Dir dir, C* data, char* work, int64_t parts) const {
    // The distance between neighbours along dimension d, and also the number of columns that lie
    // side by side. With rows of 6 values and n[1] = 4, dimension 1 has 6 columns, and dimension 2
    // has 24.
    int64_t lines = row_;
    for (int d = 1; d < max_dims; lines *= n[d++]) {
      if (n[d] == 1) continue;
      share(lines, parts, [&](int64_t from, int64_t end, int64_t i) {
        // Each part keeps its range of columns and visits it in every block of lines * n[d]
        // values. An empty range ends at once.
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

// Some of the results, and the element that is the first of their transform.
struct Part {
  // from and count are in results, first is in elements of a.v and may be negative, which fill()
  // answers with zeros.
  Sizes from, count, first;
};

// The elements of x from `first` on, with zeros around.
template <class S, class T>
void fill(const Spectrum<S>& spectrum, const StridedArray<const T>& x, const Sizes& first,
          int64_t parts, typename Spectrum<S>::C* data) {
  const Sizes& n = spectrum.n;
  // Places before from and from end on lie outside x. With first[0] = -3, the row starts with
  // three zeros and x[0] lands in place 3. Clamping end to at least from leaves an empty copy if
  // nothing overlaps.
  const int64_t from = std::clamp<int64_t>(-first[0], 0, n[0]),
                end = std::clamp<int64_t>(x.n[0] - first[0], from, n[0]);
  share(rows_of(n), parts, [&](int64_t row, int64_t rows, int64_t) {
    each_row(n, row, rows, [&](const Sizes& k) {
      S* const to = reinterpret_cast<S*>(data) + place(spectrum.step, k);
      Sizes at = {first[0] + from};
      bool outside = false;
      for (int d = 1; d < max_dims; ++d) {
        at[d] = first[d] + k[d];
        outside |= at[d] < 0 || at[d] >= x.n[d];
      }
      if (outside) return std::fill_n(to, n[0], S{}), void();
      std::fill_n(to, from, S{});
      copy(end - from, x[at], x.step[0], to + from, 1);
      std::fill(to + end, to + n[0], S{});
    });
  });
}

template <class S, class T>
void pick(const Spectrum<S>& spectrum, const typename Spectrum<S>::C* data, const Problem<T>& a,
          const Part& part, int64_t parts) {
  share(rows_of(part.count), parts, [&](int64_t row, int64_t rows, int64_t) {
    each_row(part.count, row, rows, [&](const Sizes& k) {
      Sizes from, at;
      for (int d = 0; d < max_dims; ++d) {
        from[d] = part.from[d] + k[d];
        // The reversed taps put the sum that starts at element s in place s + taps - 1 of the
        // transform. In a part that starts at its own first result, with 5 taps and q = 2, results
        // lie in places 4, 6, 8 and so on.
        at[d] = a.p[d] + a.q[d] * from[d] + a.u.n[d] - 1 - part.first[d];
      }
      const S* const in = reinterpret_cast<const S*>(data) + place(spectrum.step, at);
      copy(part.count[0], in, a.q[0], a.z[from], a.z.step[0]);
    });
  });
}

// The product replaces v; u stays intact because the spectrum of the taps serves all parts.
template <class C>
void multiply(int64_t n, const C* u, C* v, int64_t parts) {
  using V = Vec<C>;
  share(n, parts, [=](int64_t i, int64_t end, int64_t) {
    for (; i + V::lanes <= end; i += V::lanes) store(v + i, mul(load<V>(u + i), load<V>(v + i)));
    for (; i < end; ++i) v[i] = mul(u[i], v[i]);
  });
}

// How results are cut into parts whose transforms stay in the caches.
class Cut {
 public:
  Sizes length;  // of the transforms
  int64_t parts = 1;

  template <class T>
  explicit Cut(const Problem<T>& a) {
    double all = 1;
    for (int d = 0; d < max_dims; ++d) {
      // What a transform wraps around must not meet a result.
      length[d] = good_length(std::max(a.v.n[d] - a.p[d], a.last(d) + a.u.n[d]));
      all *= length[d];
    }
    // In place, a finished part would overwrite elements that another part has yet to read, so
    // there must be only one.
    const bool cuts = !a.is_in_place() && (a.dims == 1 || (a.dims == 2 && all > 1 << 17));
    for (int d = 0; d < max_dims; ++d) {
      const int64_t whole = length[d], taps = a.u.n[d];
      if (cuts && d < a.dims)
        length[d] =
            a.dims == 1 ? part_of_line(taps, whole) : side_of_tile(taps, a.z.n[d], a.q[d], whole);
      is_whole_[d] = length[d] == whole;
      // Places taps - 1 to length - 1 are right, and every q-th of them is a result. A length of
      // 1024 with 100 taps gives 925 results for q = 1 and 463 for q = 2.
      together_[d] = is_whole_[d] ? a.z.n[d] : (length[d] - a.u.n[d]) / a.q[d] + 1;
      count_[d] = (a.z.n[d] - 1) / together_[d] + 1;
      parts *= count_[d];
    }
  }
  template <class T>
  Part part(const Problem<T>& a, int64_t i) const {
    Part part;
    // Reads i as a number with one digit per dimension, dimension 0 changing fastest, so that 0 to
    // parts - 1 covers each combination once.
    for (int d = 0; d < max_dims; i /= count_[d++]) {
      part.from[d] = i % count_[d] * together_[d];
      part.count[d] = std::min(together_[d], a.z.n[d] - part.from[d]);
      // An uncut dimension starts at element 0. A cut one starts at the element under the first
      // tap of its first result, which puts that result in place taps - 1.
      part.first[d] = is_whole_[d] ? 0 : a.p[d] + a.q[d] * part.from[d];
    }
    return part;
  }

 private:
  static int64_t part_of_line(int64_t taps, int64_t whole) {
    // At least eight times the taps, so that the overlap of neighbouring parts stays a small
    // share: 100 taps ask for 1024, 600 taps for 4800, unless the whole is shorter.
    return good_length(std::min(whole, std::max<int64_t>(taps < 128 ? 1024 : 4096, 8 * taps)));
  }
  // Long enough beside the taps and short enough for the caches; of those, the least work.
  static int64_t side_of_tile(int64_t taps, int64_t results, int64_t q, int64_t whole) {
    const int64_t longest = 192 + 5 * taps;
    if (whole <= longest) return whole;
    int64_t best = 0, least = INT64_MAX;
    for (int64_t n = good_length(longest / 2); n <= longest; n = good_length(n + 1)) {
      // Work is the number of tiles times their side. For 1000 results, 30 taps and q = 1, a side
      // of 200 needs 6 tiles and one of 300 needs 4, both 1200; on such a tie the longer side
      // wins.
      const int64_t together = (n - taps) / q + 1, work = ((results - 1) / together + 1) * n;
      if (work <= least) best = n, least = work;
    }
    return best;
  }

  Sizes together_, count_;
  bool is_whole_[max_dims];
};

// Keeps the transforms of the last execution if they fit.
template <class S>
int32_t prepare(const Sizes& length, std::unique_ptr<Transforms>& last) {
  // The cast gives null if nothing was kept or if it was made for another S, so equal lengths
  // alone are not enough for reuse.
  const auto* const fitting = dynamic_cast<const Spectrum<S>*>(last.get());
  if (fitting && std::equal(length, length + max_dims, fitting->n)) return ok;
  auto* const made = new (std::nothrow) Spectrum<S>;
  last.reset(made);
  if (!made) return no_memory;
  const auto status = made->make(length);
  return status == dft::ok ? ok : status == dft::no_memory ? no_memory : failed;
}

}  // namespace

template <class S, class T>
int32_t through_fft(Problem<T> a, KeptTransforms& kept) {
  using C = typename Spectrum<S>::C;
  a.crop_elements();
  a.crop_taps(1);
  a.find_line();
  // The sum is symmetric in its operands in this case, and the cut into parts pays only if the
  // shorter one serves as the taps.
  if (a.dims == 1 && a.u.n[0] > a.v.n[0]) a.exchange();
  const Cut cut(a);

  // Taking the transforms out makes this call their owner: another execution meanwhile finds none
  // and makes its own. On an early return they are destroyed, not put back.
  std::unique_ptr<Transforms> last(kept.exchange(nullptr));
  if (const int32_t status = prepare<S>(cut.length, last)) return status;
  const auto& spectrum = static_cast<const Spectrum<S>&>(*last);
  // Threads share the parts, or the rows of the only one, which takes many more calls of them.
  const bool alone = cut.parts == 1;
  // Small problems stay on one thread. Otherwise either teams or members exceeds 1, not both, so
  // the shares inside a part do not split again while parts run side by side.
  const int64_t enough = alone ? 1 << 17 : 1 << 15,
                threads = spectrum.size * cut.parts < enough ? 1 : core::qel_serv_max_threads(),
                teams = std::min(threads, cut.parts), members = alone && a.dims > 1 ? threads : 1;
  // The spectrum of the taps is shared, while each team has its own data and work.
  const core::Work<C> u(spectrum.size, 128), v(spectrum.size * teams, 128);
  const core::Work<char> work(spectrum.work_bytes * std::max(teams, members), 64);
  if (u.refused() || v.refused() || work.refused()) return no_memory;

  // A product of spectra runs one operand backwards; reversing the taps beforehand makes it the
  // sum of u[j] * v[s + j].
  StridedArray<const T> reversed = a.u;
  reversed.reverse();
  fill(spectrum, reversed, Sizes{}, members, u.data);
  spectrum.forward(u.data, work.data, members);
  share(cut.parts, teams, [&](int64_t i, int64_t end, int64_t team) {
    C* const data = v.data + team * spectrum.size;
    char* const own = work.data + team * spectrum.work_bytes;
    for (; i < end; ++i) {
      const Part part = cut.part(a, i);
      fill(spectrum, a.v, part.first, members, data);
      spectrum.forward(data, own, members);
      multiply(spectrum.size, u.data, data, members);
      spectrum.backward(data, own, members);
      pick(spectrum, data, a, part, members);
    }
  });
  // Hands the transforms back for the next execution. If another one has left its own there
  // meanwhile, those come back in exchange and are freed with last.
  last.reset(kept.exchange(last.release()));
  return ok;
}

#define THROUGH_FFT(p, T) template int32_t through_fft<T>(Problem<T>, KeptTransforms&);
QEL_FOR_SDCZ(THROUGH_FFT)
template int32_t through_fft<double>(Problem<float>, KeptTransforms&);
// Here the arrays are ComplexFloat but the transforms ComplexDouble: fill() widens the elements
// and pick() rounds the results.
template int32_t through_fft<ComplexDouble>(Problem<ComplexFloat>, KeptTransforms&);

}  // namespace qel::conv
