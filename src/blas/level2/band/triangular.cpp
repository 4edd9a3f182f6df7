// x := op(A) * x and the solution of op(A) * x = b for a triangular band matrix, in place. The
// columns go in an order in which no element is overwritten before its last use.

#include "base/divided.hpp"
#include "blas/level1/axpy.hpp"
#include "blas/level1/dot.hpp"
#include "blas/level2/band/narrow.hpp"
#include "blas/level2/band/rows.hpp"
#include "blas/level2/column_sums.hpp"
#include "kernel_api/level2_band.hpp"

namespace qel {
namespace {

template <class T, class X>
struct BandTriangular {
  const BandTriangle<const T>& a;
  bool unit;
  X x;
  static constexpr bool adjacent = std::is_pointer_v<X>;
  static constexpr int width = Vec<T>::lanes;
  const bool upper = a.uplo == Uplo::upper;
  const int64_t n = a.n, k = std::min(a.k, n);
  const bool narrow = is_narrow<T>(n, a.ld, k + 1);

  // Column j without its diagonal.
  Column<const T> beside(int64_t j) const {
    const auto [at, begin, end] = a(j);
    return upper ? Column<const T>{at, begin, j} : Column<const T>{at, j + 1, end};
  }
  T diagonal(int64_t j) const { return a(j).at[j]; }

  // body(j, step) for all columns. Where short columns follow each other towards lower addresses,
  // the processor fetches ahead only once it sees the lines touched in that order.
  template <class Body>
  void sweep(bool ascending, const Body& body, int64_t done = 0) const {
    constexpr int64_t ahead = 4096, line = 64;
    const int64_t bytes = (k + 1) * sizeof(T);
    for (int64_t step = done; step < n; ++step) {
      const int64_t j = ascending ? step : n - 1 - step;
      if (!ascending && bytes <= ahead)
        for (int64_t i = bytes; (i -= line) > -line;)
          __builtin_prefetch(reinterpret_cast<const char*>(a.a + j * a.ld) - ahead + i);
      body(j, step);
    }
  }

  void add_column(int64_t j, T t) const {
    const auto [at, begin, end] = beside(j);
    in_fixed_rows(x, begin, end, [&]<class V>(int64_t i) {
      store(&x[i], chained(rows<V>(x, i), splat<V>(t), load<V>(at + i)));
    });
  }

  // ---- without transposition ----

  T scale(int64_t j) const {
    const T old = x[j];
    if (!unit) x[j] = mul(old, diagonal(j));
    return old;
  }
  [[gnu::flatten]] void multiply() const {
    // The last k columns of a lower band go one by one all the same.
    const int64_t few = upper ? 8 : std::max<int64_t>(16, Complex<T> ? 4 * k : k + 8);
    if constexpr (adjacent)
      if (narrow && n > few) return multiply_narrow();
    // Adjacent real columns of a lower band that no edge cuts go in pairs, the left one first: the
    // right one waits for it.
    const int64_t paired = !upper && adjacent && !Complex<T> ? n - k : 0;
    T waiting{};
    sweep(upper, [&](int64_t j, int64_t step) {
      const T t = scale(j);
      const bool left = j < paired && (step - k) % 2, right = j < paired && !left && j > 0;
      if (!right) add_column(j, t);
      if (left) add_column(j + 1, waiting);
      waiting = t;
    });
  }
  [[gnu::noinline, gnu::flatten]] void multiply_narrow() const {
    const int64_t whole = upper ? n : n - k, ahead = fetch_distance<T>(n, a.ld);
    const auto scaled = [=, this]<class V>(int64_t i) {
      const V old = load<V>(x + i);
      if (unit || i >= whole) return old;
      return mul(old, gathered<V>([=, this](int l) { return &a(i + l).at[i + l]; }));
    };
    if (upper) {
      const NarrowBand<T> band{a.a + a.k, a.ld, -1, k - 1, ahead};
      return band.in_blocks(0, n, [&](int64_t top, int64_t bottom) {
        band.template multiply<Taking::ascending>(top, bottom, n, Real<T>{1}, x, x, scaled);
      });
    }
    const NarrowBand<T> band{a.a, a.ld, k, k - 1, -ahead};
    for (int64_t j = n - 1; j >= whole; --j) add_column(j, scale(j));
    for (int64_t end = n, top = whole; end > 0;
         end = top, top = std::max<int64_t>(top - band.block, 0))
      band.template multiply<Complex<T> ? Taking::descending : Taking::pairs_down>(
          top, end, whole, Real<T>{1}, x, x, scaled);
  }
  void solve_column(int64_t j) const {
    if (!unit) x[j] = divided(x[j], diagonal(j));
    add_column(j, -x[j]);
  }
  // As many unknowns at a time as a register has lanes. What the others add to their rows is the
  // product of a narrow band; the rest is a small triangle.
  template <int step>
  [[gnu::noinline, gnu::flatten]] void solve_narrow() const {
    using V = Vec<T>;
    constexpr bool up = step < 0;  // through an upper band
    const int64_t ahead = fetch_distance<T>(n, a.ld);
    const NarrowBand<T> band =
        up ? NarrowBand<T>{a.a + a.k, a.ld, -1, k - 1} : NarrowBand<T>{a.a, a.ld, k, k - 1};
    const auto solve_rows = [&]<class V>(V, int64_t done) {
      constexpr int count = lanes<V>, edge = count - 1;
      const int64_t first = up ? n - 1 - done : done, i = up ? first - edge : first;
      V row[1] = {load<V>(x + i)};
      if constexpr (up)
        band.template add<Taking::descending>(i, i + count, n, x, row);
      else
        band.template add<Taking::ascending>(i, 0, i, x, row);
      T unknown[count];
      if constexpr (count == 1)
        unknown[0] = row[0];
      else
        EACH(c, count) unknown[c] = row[0][up ? edge - c : c];
      EACH(c, count) {
        const T* const column = a(first + c * step).at;
        if (!unit) unknown[c] /= column[first + c * step];
        x[first + c * step] = unknown[c];
#pragma GCC unroll 8
        for (int r = c + 1; r < count; ++r)
          if (r - c <= k) unknown[r] = fma(-unknown[c], column[first + r * step], unknown[r]);
      }
    };
    int64_t done = 0;
    for (; n - done >= width; done += width) {
      const T* const columns = a.a + (up ? n - done - width : done) * a.ld;
      fetch_along(columns, columns + width * a.ld, up ? -ahead : ahead);
      solve_rows(V{}, done);
    }
    for (; done < n; ++done) solve_rows(T{}, done);
  }
  [[gnu::flatten]] void solve() const {
    if constexpr (adjacent && !Complex<T>) {
      const int64_t bytes = (k + 1) * sizeof(T);
      if (narrow && bytes <= (upper ? 200 : 160))
        return upper ? solve_narrow<-1>() : solve_narrow<1>();
      // Wide columns that follow each other towards lower addresses arrive sooner one by one.
      if (!upper && bytes > 64 && a.ld < 2 * (k + 1)) return solve_fours();
    }
    sweep(!upper, [&](int64_t j, int64_t) { solve_column(j); });
  }
  // Four unknowns at a time, whose columns then go to the other rows together: each by itself would
  // wait for the one before.
  [[gnu::noinline, gnu::flatten]] void solve_fours() const {
    Prefetcher prefetcher(n * a.ld * sizeof(T));
    int64_t j = 0;
    for (; n - j >= 4; j += 4) {
      Column<const T> column[4];
      T t[4];
      EACH(c, 4) {
        T& own = x[j + c];
        column[c] = beside(j + c);
        if (!unit) own /= column[c].at[j + c];
        t[c] = -own;
#pragma GCC unroll 4
        for (int64_t i = j + c + 1; i < j + 4; ++i) x[i] = fma(t[c], column[c].at[i], x[i]);
        column[c].begin = j + 4;
      }
      prefetcher.fetch(&column[0].at[j], &column[3].at[column[3].end]);
      add_band_columns(column, t, x);
    }
    for (; j < n; ++j) solve_column(j);
  }

  // ---- transposed, real ----

  // start plus, or minus, the products of rows begin to end, walking up or down.
  template <SumPlan order, bool minus = false>
  T sum(T start, const T* at, int64_t begin, int64_t end) const {
    return sum<order, minus>(start, at + begin, from(x, begin), end - begin);
  }
  template <SumPlan order, bool minus = false>
  T sum_down(T start, const T* at, int64_t begin, int64_t end) const {
    return sum<order, minus>(start, back_from(at, end - 1), back_from(x, end - 1), end - begin);
  }
  template <SumPlan order, bool minus, class A, class B>
  static T sum(T start, A a, B x, int64_t count) {
    return lane_sum<order>(count, start, [=]<class V>(int64_t i) {
      const V element = rows<V>(a, i);
      return Factors<V>{minus ? -element : element, rows<V>(x, i)};
    });
  }

  // The sums of a product, by turns.
  static constexpr SumPlan even = fused_sum<T>, odd = half_fused_sum<T>;

  [[gnu::flatten]] void multiply_transposed() const {
    using Sums = ColumnSums<T>;
    const int64_t paired = (n - k) / 2 * 2;
    const auto multiply = [&](int64_t j, int64_t step) {
      const auto [at, begin, end] = beside(j);
      const T start = unit ? x[j] : x[j] * at[j];
      if constexpr (adjacent)
        x[j] = step >= paired ? sum<Sums::alone>(start, at, begin, end)
               : step % 2     ? sum<odd>(start, at, begin, end)
                              : sum<even>(start, at, begin, end);
      else
        x[j] = upper ? sum_down<Sums::strided_down>(start, at, begin, end)
                     : sum<Sums::strided>(start, at, begin, end);
    };
    sweep(!upper, multiply, adjacent && narrow ? multiply_together(paired) : 0);
  }
  // As many columns of a narrow band at a time as a register has lanes; returns how many are done.
  [[gnu::noinline, gnu::flatten]] int64_t multiply_together(int64_t count) const {
    int64_t done = 0;
    const int64_t ahead = fetch_distance<T>(n, a.ld);
    if constexpr (adjacent)
      for (; count - done >= width; done += width) {
        const int64_t j = upper ? n - done - width : done, beside = upper ? -k : 1;
        const T *const diagonal = &a(j).at[j], *const at = diagonal + beside,
                       *const others = x + j + beside;
        fetch_along(diagonal, diagonal + width * a.ld, upper ? -ahead : ahead);
        T start[width];
        EACH(c, width) start[c] = unit ? x[j + c] : x[j + c] * diagonal[c * a.ld];
        store(x + j,
              upper ? sums_across<odd, even, RowShift::single>(k, start, at, a.ld - 1, others)
                    : sums_across<even, odd, RowShift::single>(k, start, at, a.ld - 1, others));
      }
    return done;
  }

  // The columns of a pair share all rows but one each: the first one's is the farthest from the
  // diagonal, the second one's is the first one's result.
  template <bool upper>
  [[gnu::noinline, gnu::flatten]] void solve_pairs(int64_t step, int64_t end) const {
    using Sums = ColumnSums<T>;
    constexpr int next = upper ? 1 : -1;
    // Between columns that lie far apart there would be much to fetch for nothing.
    const int64_t ahead = a.ld < 2 * (k + 1) ? next * fetch_distance<T>(n, a.ld) : 0;
    for (; step < end; step += 2) {
      const int64_t j = upper ? step : n - 1 - step, far = j - next * k,
                    from = upper ? far + 1 : j + 1, to = from + k - 1;
      const T *const first = a(j).at, *const second = a(j + next).at;
      fetch_along(first + from, first + from + 2 * a.ld, ahead);
      const auto with_far = [=, this](T s) { return fma(-first[far], x[far], s); };
      T s = sum<Sums::first, true>(upper ? x[j] : with_far(x[j]), first, from, to);
      if (upper) s = with_far(s);
      x[j] = s = unit ? s : s / first[j];
      s = fma(-second[j], s, sum<Sums::second, true>(x[j + next], second, from, to));
      x[j + next] = unit ? s : s / second[j + next];
    }
  }

  [[gnu::flatten]] void solve_transposed() const {
    using Sums = ColumnSums<T>;
    const auto solve = [&](int64_t step) {
      const int64_t j = upper ? step : n - 1 - step;
      const auto [at, begin, end] = beside(j);
      T s;
      if constexpr (adjacent)
        s = sum<Sums::alone, true>(x[j], at, begin, end);
      else
        s = upper ? sum<Sums::strided, true>(x[j], at, begin, end)
                  : sum_down<Sums::strided_down, true>(x[j], at, begin, end);
      x[j] = unit ? s : s / at[j];
    };
    int64_t step = 0;
    if constexpr (adjacent)
      if (k > 0) {
        for (; step < k; ++step) solve(step);
        const int64_t paired = k + (n - k) / 2 * 2;
        upper ? solve_pairs<true>(k, paired) : solve_pairs<false>(k, paired);
        step = paired;
      }
    for (; step < n; ++step) solve(step);
  }

  // ---- transposed, complex ----

  template <bool conjugated>
  T dot_of(int64_t j) const {
    const auto [at, begin, end] = beside(j);
    int64_t inc = 1, lowest = begin;
    if constexpr (!adjacent) inc = x.inc, lowest = inc < 0 ? end - 1 : begin;
    if constexpr (conjugated)
      return dotc(end - begin, at + begin, 1, &x[lowest], inc);
    else
      return dot(end - begin, at + begin, 1, &x[lowest], inc);
  }
  template <bool conjugated>
  [[gnu::noinline, gnu::flatten]] void multiply_complex_transposed() const {
    sweep(!upper, [&](int64_t j, int64_t) {
      const T old = x[j], own = unit         ? old
                                : conjugated ? mul(conj(diagonal(j)), old)
                                             : mul(old, diagonal(j));
      x[j] = own + dot_of<conjugated>(j);
    });
  }
  template <bool conjugated>
  [[gnu::noinline, gnu::flatten]] void solve_complex_transposed() const {
    sweep(upper, [&](int64_t j, int64_t) {
      const T s = x[j] - dot_of<conjugated>(j);
      x[j] = unit ? s : divided(s, conjugated ? conj(diagonal(j)) : diagonal(j));
    });
  }
};

template <bool solves, class T>
void apply_band(Op op, const BandTriangle<const T>& a, Diag diag, T* x, int64_t incx) {
  with_vector(a.n, x, incx, [&](auto x) {
    const BandTriangular<T, decltype(x)> band{a, diag == Diag::unit, x};
    if (op == Op::none) {
      solves ? band.solve() : band.multiply();
    } else if constexpr (Complex<T>) {
      if (op == Op::transpose)
        solves ? band.template solve_complex_transposed<false>()
               : band.template multiply_complex_transposed<false>();
      else
        solves ? band.template solve_complex_transposed<true>()
               : band.template multiply_complex_transposed<true>();
    } else {
      solves ? band.solve_transposed() : band.multiply_transposed();
    }
  });
}

}  // namespace
}  // namespace qel

#define BAND_TRIANGLE(name, T, solves)                                                        \
  QEL_EXPORT void qel_blas_avx2_##name(const char* uplo, const char* trans, const char* diag, \
                                       const int64_t* n, const int64_t* k, const T* a,        \
                                       const int64_t* lda, T* x, const int64_t* incx) {       \
    using namespace qel;                                                                      \
    if (*n > 0)                                                                               \
      apply_band<solves>(decode_op(*trans, Op::conjugate_transpose),                          \
                         BandTriangle<const T>{a, *n, *k, *lda, decode_uplo(*uplo)},          \
                         decode_diag(*diag), x, *incx);                                       \
  }
#define BAND_TRIANGLES(p, T) BAND_TRIANGLE(p##tbmv, T, false) BAND_TRIANGLE(p##tbsv, T, true)
QEL_FOR_SDCZ(BAND_TRIANGLES)
