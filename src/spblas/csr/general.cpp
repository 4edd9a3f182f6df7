// y := beta * y + alpha * op(A) * x for a general matrix in compressed rows.
//
// Exports call multiply(), which takes gather_rows() of products.hpp, or a loop of this file where
// the average length of the rows decides about the order: of sums, or of transposed products.

#include "spblas/products.hpp"
#include "spblas/walks.hpp"

namespace qel::spblas {
namespace {

template <class Fetch>
[[gnu::noinline, gnu::flatten]] void gather_by_average(int64_t first, int64_t last, bool long_rows,
                                                       double alpha, const Csr<double, int32_t>& a,
                                                       const double* x, double* y, double beta,
                                                       Fetch fetch) {
  if (long_rows)
    return for_rows(first, last, alpha, beta, y, [&](int64_t r) {
      const Row<double, int32_t> row = a[r];
      fetch(row);
      return row_sum<long_row_sum, false>(row, x);
    });
  const bool overwrite = is_zero(beta);
  const auto gather = [&](int64_t r, const Row<double, int32_t>& row)
      __attribute__((always_inline)) {
    const double sum = row_sum<short_row_sum, false>(row, x);
    y[r] = overwrite ? scaled(sum, alpha) : combined<false>(sum, alpha, beta, y[r]);
  };
  for_lengths(first, last, a, fetch, gather);
}

// Rows first to last spread over all of y. The average length of the rows decides which factor
// leads in complex products: steps of one and two entries give way to the factor, steps of four to
// the value, and what is left of a row to the other one.
template <class T, class Int, bool conjugated>
[[gnu::noinline, gnu::noclone]] void scatter_by_average(Int first, Int last, T alpha,
                                                        const Csr<T, Int>& a, const T* x, T* y) {
  if (last < first) return;
  const double average =
      double(int64_t{a.end[last - 1]} - a.begin[first - 1]) / double(int64_t{last} - first + 1);
  const int step = !Complex<T> || average < 6 ? 1 : average < 30 ? 2 : 4;
  const FetchPages fetch(a, int64_t{first} - 1, last);
  for (int64_t r = int64_t{first} - 1; r < last; ++r) {
    const Row<T, Int> row = a[r];
    fetch(row);
    const T factor = scaled(x[r], alpha);
    const int64_t whole = row.count - row.count % step;
    add_multiple<conjugated>(row, 0, whole, factor, step == 4, y);
    if constexpr (Complex<T>) add_multiple<conjugated>(row, whole, row.count, factor, step == 2, y);
  }
}

template <Variant v, class T, class Int>
inline void multiply(Int first, Int last, const Int* m, const Int* k, T alpha, const Csr<T, Int>& a,
                     const T* x, T* y, T beta) {
  constexpr bool conjugated = is_conjugated(v.op);
  if constexpr (is_transposed(v.op)) {
    scale_result(*k, beta, y);
    scatter_by_average<T, Int, conjugated>(first, last, alpha, a, x, y - v.base);
  } else if constexpr (std::same_as<T, double> && !wide<Int>) {
    const bool long_rows = *m >= 11 && a.end[*m - 1] / *m >= 11;
    with_fetch(a, int64_t{first} - 1, last, false, [&](const auto& fetch) {
      gather_by_average(int64_t{first} - 1, last, long_rows, alpha, a, x - v.base, y, beta, fetch);
    });
  } else {
    gather_rows<conjugated, 1>({int64_t{first} - 1, last}, a, alpha,
                               SeparateColumns<const T>{x - v.base, 0}, SeparateColumns<T>{y, 0},
                               beta);
  }
}

// A chain of fused steps for each group of four entries; its second product comes first.
template <class Int>
void multiply_plain(Int first, Int last, const Csr<double, Int>& a, const double* x, double* y) {
  for (int64_t r = int64_t{first} - 1; r < last; ++r) {
    const Row<double, Int> row = a[r];
    const auto add = [&](double sum, int64_t i) {
      return fma(x[row.column[i]], row.value[i], sum);
    };
    const auto pair = [&](int64_t i) { return add(row.value[i + 1] * x[row.column[i + 1]], i); };
    double sum = 0;
    int64_t i = 0;
    for (; i + 4 <= row.count; i += 4) sum += add(add(pair(i), i + 2), i + 3);
    const int64_t left = row.count - i;
    if (left == 3) sum += add(pair(i), i + 2);
    if (left == 2) sum += pair(i);
    if (left == 1) sum = add(sum, i);
    y[r] = sum;
  }
}

}  // namespace
}  // namespace qel::spblas

#define ALL(...)                                     \
  QEL_SPBLAS_BASES(QEL_CSR_MVOUT, ng__, __VA_ARGS__) \
  QEL_SPBLAS_BASES(QEL_CSR_MVOUT, tg__, __VA_ARGS__)
#define CONJUGATED(...)                              \
  QEL_SPBLAS_BASES(QEL_CSR_MVOUT, sg__, __VA_ARGS__) \
  QEL_SPBLAS_BASES(QEL_CSR_MVOUT, cg__, __VA_ARGS__)
QEL_SPBLAS_SDCZ(ALL)
QEL_SPBLAS_CZ(CONJUGATED)

#define MULTIPLY_PLAIN(build, Int, p, T)                                                    \
  QEL_EXPORT void build##p##csr1ng__f__gemvout_par(QEL_CSR_GEMVOUT_PAR(T, Int)) {           \
    qel::spblas::multiply_plain<Int>(*first, *last, {val, indx, pntr, pntr + 1}, x - 1, y); \
  }
QEL_SPBLAS_WIDTHS(MULTIPLY_PLAIN, d, double)
