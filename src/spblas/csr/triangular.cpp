// y := beta * y + alpha * op(A) * x and x := inverse of op(A) * x for a triangle or the diagonal of
// a matrix in compressed rows, and one vector. Products have their loops here; exports of solves
// call solve(), which takes solve_lower(), solve_upper() or solve_by_columns() of solves.hpp.

#include "spblas/solves.hpp"

namespace qel::spblas {
namespace {

// value and x[column] where a column counts, zeros elsewhere. Columns that do not count may be any:
// x is not read there.
template <class V, class T, class Int>
inline Factors<V> counted_factors(const T* value, const T* x, const Int* column,
                                  Side<Int> counted) {
  // Columns holds four 64-bit or eight 32-bit integers, and Halves views the same 32 bytes as
  // eight words, so that one mask can select both the elements of x and the stored values.
  typedef Int Columns __attribute__((vector_size(32)));
  typedef int32_t Halves __attribute__((vector_size(32)));
  const auto columns = [&](int i) { return load<Vec<Int, 32 / sizeof(Int)>>(column + i).v; };
  // A flip of -1 turns c into -c - 1 and so reverses the order, which lets one signed comparison
  // serve either triangle. With flip -1 and limit -5, column 5 becomes -6 and counts, while 4
  // becomes -5 and does not. Lanes that count come out as all ones, the others as zero.
  const auto counts = [&](Columns c) { return (Columns)((c ^ counted.flip) < counted.limit); };
  const Columns first = columns(0), in = counts(first);
  using Native = typename V::Native;
  Native picked;
  // The gathers below look at the top bit of a lane's mask. Where it is clear they keep the zero
  // of the source operand and do not touch memory.
  Halves mask = (Halves)in;
  if constexpr (std::same_as<T, double>) {
    // This gather reads `first` as four 64-bit indices, so doubles need 64-bit columns here.
    picked = (Native)_mm256_mask_i64gather_pd(__m256d{}, x, (__m256i)first, (__m256d)mask, 8);
  } else if constexpr (sizeof(Int) == 4) {
    picked = (Native)_mm256_mask_i32gather_ps(__m256{}, x, (__m256i)first, (__m256)mask, 4);
  } else {
    // Eight floats need two registers of 64-bit columns. A lane of either mask is all ones or
    // zero, so its lower word says enough: the even words 0 to 14 give eight masks in the order of
    // the values.
    const Columns second = columns(4);
    mask = __builtin_shufflevector(mask, (Halves)counts(second), 0, 2, 4, 6, 8, 10, 12, 14);
    const __m256 both = (__m256)mask;
    picked = (Native)_mm256_set_m128(
        _mm256_mask_i64gather_ps(__m128{}, x, (__m256i)second, _mm256_extractf128_ps(both, 1), 4),
        _mm256_mask_i64gather_ps(__m128{}, x, (__m256i)first, _mm256_castps256_ps128(both), 4));
  }
  // The value is masked as well as x. A column that does not count thus gives 0 * 0, and an
  // infinity or NaN stored there cannot reach the sum.
  const Native stored = load<V>(value).v;
  return {{picked}, {(Native)((Halves)stored & mask)}};
}

// y(r) := alpha * sum of value * x(column) + beta * y(r)
template <SumPlan order, class T, class Int>
[[gnu::noinline]] void multiply_triangle(int64_t first, int64_t last, const Csr<T, Int>& a,
                                         Variant v, T alpha, const T* x, T* y, T beta) {
  // With beta zero y(r) is not read, so a NaN left in it does not survive.
  const bool overwrite = is_zero(beta), conjugated = is_conjugated(v.op);
  constexpr bool apart = order.rest == Rest::apart;
  const FetchPages fetch(a, first, last);
  for (int64_t r = first; r < last; ++r) {
    Row<T, Int> row = a[r];
    fetch(row);
    // x arrives shifted down by the index base and y does not. With base 1, row 0 has own = 1, and
    // x[1] is the caller's first element; the result still goes to y[0].
    const Int own = r + v.base;
    const Side<Int> counted(v.upper, own, !v.unit);
    // A unit diagonal enters as x[own] itself. Side leaves out stored diagonal entries in that
    // case, so they are not added a second time.
    T sum = v.unit ? x[own] : T{}, in_front{};
    if constexpr (order.stages[0].step > 0) {
      if (const int64_t taken = in_lanes(order, row.count); taken > 0) {
        (apart ? in_front : sum) =
            lane_sum<order>(taken, apart ? T{} : sum, [&]<class V>(int64_t i) {
              if constexpr (lanes<V> == 1)
                return Factors<V>{};  // none is left for these
              else
                return counted_factors<V>(row.value + i, x, row.column + i, counted);
            });
        // What the lanes took is cut off the front, so the loop below sees just the remaining
        // entries.
        row = {row.value + taken, row.column + taken, row.count - taken};
      }
    }
    for_counted(row, conjugated, counted,
                [&](Int column, T value) { sum = add_product<true>(sum, x[column], value); });
    // Where the rest is kept apart, the lanes have gone to in_front, and the diagonal and the
    // remaining entries to sum; they meet here, before alpha is applied once to the total.
    const T product = scaled(apart ? in_front + sum : sum, alpha);
    y[r] = overwrite ? product : add_scaled(product, y[r], beta);
  }
}

// y(column) += alpha * value * x(r). With 64-bit integers and a unit diagonal alpha meets the value
// first, else x(r).
template <class T, class Int>
[[gnu::noinline]] void scatter_triangle(int64_t m, const Csr<T, Int>& a, Variant v, T alpha,
                                        const T* x, T* y) {
  const bool conjugated = is_conjugated(v.op), value_first = wide<Int> && v.unit;
  const FetchPages fetch(a, 0, m);
  // Different rows can add to the same y(column), so two ranges of rows could not run at once on
  // one y as they can in multiply_triangle().
  for (int64_t r = 0; r < m; ++r) {
    const Int own = r + v.base;
    const Side<Int> counted(v.upper, own, !v.unit);
    const T factor = value_first ? x[r] : scaled(x[r], alpha);
    Row<T, Int> row = a[r];
    fetch(row);
    if constexpr (Complex<T>) {  // the products of a register at once
      using V = Vec<T>;
      // With four lanes, a row of 11 entries takes two rounds here and leaves three to
      // for_counted().
      for (; row.count >= V::lanes;
           row.value += V::lanes, row.column += V::lanes, row.count -= V::lanes) {
        const V stored = load<V>(row.value), value = conjugated ? conj(stored) : stored;
        // Products are formed for the whole register, including columns that do not count; the
        // test comes when they are added. Adding lane by lane also keeps both terms if a column
        // occurs twice in a register.
        const V term = value_first ? scaled(scaled(value, splat<V>(alpha)), splat<V>(factor))
                                   : mul(value, splat<V>(factor));
        EACH(i, V::lanes)
          if (counted(row.column[i])) y[row.column[i]] = y[row.column[i]] + term[i];
      }
    }
    for_counted(row, conjugated, counted, [&](Int column, T value) {
      T& target = y[column];
      target = value_first ? add_scaled(target, scaled(value, alpha), factor)
                           : add_product<true>(target, value, factor);
    });
    // The ones of a unit diagonal add alpha * x(r). factor already contains alpha unless the value
    // goes first.
    if (v.unit) y[own] = value_first ? add_scaled(y[own], factor, alpha) : y[own] + factor;
  }
}

template <Variant v, class T, class Int>
inline void solve(Int m, const Csr<T, Int>& a, T* vector) {
  constexpr bool conjugated = is_conjugated(v.op);
  // The solve works in place: vector holds the right side on entry and the solution on return.
  // Shifting it by the base lets stored columns index it directly.
  const TriangleRule t = triangle_rule(v, m);
  const SeparateColumns<T> x{vector - v.base, 0};
  const auto by_rows = [&](auto x) {
    // Upper triangles are solved from the last row up, so data must be fetched from earlier
    // addresses; hence v.upper as the direction.
    with_fetch(a, 0, m, v.upper, [&](auto fetch) {
      if constexpr (v.upper)
        solve_upper<upper_sum<T, Int>(Columns::one, v.base), conjugated>(a, t, x, fetch);
      else
        solve_lower<conjugated>(a, t, x, fetch);
    });
  };
  // Rows of A are columns of op(A) when it is transposed, so that solve goes by columns instead of
  // summing rows.
  if constexpr (is_transposed(v.op))
    solve_by_columns<1>({0, m}, a, t, fours<Int>(v, false), x);
  else if constexpr (std::same_as<T, ComplexDouble>)  // whole in a register: half the time
    by_rows(AdjacentColumns<Vec<T, 1>, T>{x.first, 1});
  else
    by_rows(x);
}

}  // namespace
}  // namespace qel::spblas

// Rows first to last count from 1 and include last: 1 and 100 become the half-open range 0 to 100.
// An empty range leaves y alone. A call writes y in its own rows only, so disjoint ranges can
// share the work.
#define MULTIPLY(name, build, Int, p, T)                                                         \
  QEL_EXPORT void build##p##csr##name##__mvout_par(                                              \
      const Int* first, const Int* last, const Int*, const Int*, const T* alpha, const T* val,   \
      const Int* indx, const Int* pntrb, const Int* pntre, const T* x, T* y, const T* beta) {    \
    constexpr auto v = qel::spblas::variant(#name);                                              \
    if (*last < *first) return;                                                                  \
    qel::spblas::multiply_triangle<qel::spblas::triangle_sum<T, Int>(v.base, v.unit), T, Int>(   \
        int64_t{*first} - 1, *last, {val, indx, pntrb, pntre}, v, *alpha, x - v.base, y, *beta); \
  }
// y must be scaled before the scatter, or beta would also multiply the new terms. It has *k
// elements, one for each column of A. Here y is shifted by the base and x is not, the reverse of
// MULTIPLY.
#define MULTIPLY_TRANSPOSED(name, build, Int, p, T)                                    \
  QEL_EXPORT void build##p##csr##name##__mvout_seq(QEL_CSR_MVOUT_SEQ(T, Int)) {        \
    constexpr auto v = qel::spblas::variant(#name);                                    \
    qel::spblas::scale_result(*k, *beta, y);                                           \
    qel::spblas::scatter_triangle<T, Int>(*m, {val, indx, pntrb, pntre}, v, *alpha, x, \
                                          y - v.base);                                 \
  }
#define SOLVE(name, build, Int, p, T)                                                          \
  QEL_EXPORT void build##p##csr##name##__svout_seq(QEL_CSR_SVOUT_SEQ(T, Int)) {                \
    qel::spblas::solve<qel::spblas::variant(#name), T, Int>(*m, {val, indx, pntrb, pntre}, x); \
  }
// x is shifted here because solve_diagonal() is called directly, whereas solve() shifts its own
// vector. alpha is passed on here; SOLVE hands none to solve().
#define DIVIDE(name, build, Int, p, T)                                                      \
  QEL_EXPORT void build##p##csr##name##__svout_seq(QEL_CSR_DIAGONAL_SVOUT_SEQ(T, Int)) {    \
    constexpr auto v = qel::spblas::variant(#name);                                         \
    qel::spblas::solve_diagonal<1, T, Int>({0, *m}, {val, indx, pntrb, pntre},              \
                                           qel::spblas::triangle_rule(v, *m), *alpha,       \
                                           qel::spblas::SeparateColumns<T>{x - v.base, 0}); \
  }
#define ALL(...)                                             \
  QEL_SPBLAS_TRIANGLES(MULTIPLY, nt, __VA_ARGS__)            \
  QEL_SPBLAS_TRIANGLES(MULTIPLY_TRANSPOSED, tt, __VA_ARGS__) \
  QEL_SPBLAS_TRIANGLES(SOLVE, nt, __VA_ARGS__)               \
  QEL_SPBLAS_TRIANGLES(SOLVE, tt, __VA_ARGS__)               \
  QEL_SPBLAS_BASES(DIVIDE, nd_n, __VA_ARGS__)
// Conjugation leaves real values as they are, so these are made for the complex types alone. The
// st names go by rows like nt, the ct names scatter like tt.
#define CONJUGATED(...)                                      \
  QEL_SPBLAS_TRIANGLES(MULTIPLY, st, __VA_ARGS__)            \
  QEL_SPBLAS_TRIANGLES(MULTIPLY_TRANSPOSED, ct, __VA_ARGS__) \
  QEL_SPBLAS_TRIANGLES(SOLVE, st, __VA_ARGS__)               \
  QEL_SPBLAS_TRIANGLES(SOLVE, ct, __VA_ARGS__)               \
  QEL_SPBLAS_BASES(DIVIDE, cd_n, __VA_ARGS__)
QEL_SPBLAS_SDCZ(ALL)
QEL_SPBLAS_CZ(CONJUGATED)
