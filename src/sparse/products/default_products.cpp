// Products with a matrix as its descriptor tells it, a range of stored rows at a time.
//
// The descriptor picks a case (shared/cases.hpp), and its walk one of the loops below.

#include "kernel_api/sparse_mv.hpp"
#include "sparse/orders.hpp"
#include "sparse/products/update.hpp"
#include "sparse/shared/cases.hpp"
#include "sparse/shared/mirrored_rows.hpp"
#include "sparse/widened.hpp"
#include "spblas/walks.hpp"

namespace qel::sparse {
namespace {

using namespace spblas;

// ---- single precision: sums that take conjugated values do so in double precision ----

template <class V>
inline auto wide(V a) {
  // The lanes keep their number and double their width.
  return converted<ComplexDouble>(a);
}
// Terms that are formed and added in double precision; each sum is then rounded to its own.
template <class V>
struct WidenedFactors {
  // Given to row_sum() in place of its usual pair of factors, so that overload resolution finds
  // the add_term() below for each term.
  V lead, other;
};
// The flag for fusing is ignored, as these terms are fused in any case. A product of two floats
// needs at most 24 + 24 = 48 bits and fits into the 53 of a double, so precision is lost only in
// adding and in the conversion back, which happens after every term.
template <bool, class V>
inline V add_term(V sum, WidenedFactors<V> f) {
  return converted<ComplexFloat>(add_product<true>(wide(sum), wide(f.lead), wide(f.other)));
}

// ---- orders ----

// A row's sum; `masked` where not all of its entries count.
template <class T>
constexpr SumPlan default_sum(bool conjugated, bool masked) {
  // The plans differ in how terms are grouped, not in which terms count, so changing one alters
  // the last bits of results.
  if (!Complex<T>) {
    // Conjugation does nothing to a float, yet the flag still selects another order here. It never
    // arrives set for double, since multiply() below does not pass it on.
    if (SinglePrecision<T> && conjugated && !masked)
      return plan({.lanes = 1, .step = 4, .fused = fused}, Rest::backwards);
    return plan({.lanes = 4, .folded = true}, masked ? Rest::separate_backwards : Rest::backwards);
  }
  if (SinglePrecision<T>)
    return conjugated ? plan({.accumulators = 2, .lanes = 2})
           : masked   ? plan({.accumulators = 2, .lanes = 4})
                      : plan({.lanes = 4});
  return masked ? plan({.accumulators = 4, .lanes = 2, .halves = true})
                : plan({.accumulators = 2, .lanes = 2});
}

// Whether complex row sums of a triangle go by strips of 64 entries in longer rows.
template <class T>
constexpr bool in_strips(bool conjugated, bool mirror_conjugated, bool unit) {
  // For example, a unit triangle with both flags set goes by strips in ComplexFloat but not in
  // ComplexDouble. Without unit, both complex types do.
  return Complex<T> && (!unit || (conjugated && !mirror_conjugated) ||
                        (SinglePrecision<T> && (conjugated || mirror_conjugated)));
}
template <class T>
constexpr SumPlan strip_sum() {
  // A register has 32 bytes: four lanes of ComplexFloat with one accumulator, or two lanes of
  // ComplexDouble with two. Either way four partial sums are kept.
  constexpr int lanes = 32 / sizeof(T);
  return plan({.accumulators = 4 / lanes, .lanes = lanes, .apart = true});
}

// ---- walks ----

template <bool conjugated, class T, class Int, class Counted>
[[gnu::always_inline]] inline T default_row_sum(const Row<T, Int>& row, const T* x,
                                                Counted counted) {
  // The type of the predicate alone tells whether entries are left out, so the order is settled
  // when the template is compiled.
  constexpr SumPlan order = default_sum<T>(conjugated, !std::same_as<Counted, EveryColumn>);
  if constexpr (conjugated && std::same_as<T, ComplexFloat>)
    return row_sum<order, true, WidenedFactors>(row, x, counted);
  else
    return row_sum<order, conjugated>(row, x, counted);
}

// work(predicate for row r), for the part of the rows that counts.
template <class Int, class Work>
inline void with_part(const Case& c, int base, const Work& work) {
  // Each branch hands over a predicate of a different type, so that the loops are compiled
  // separately and full rows need no test. Columns are numbered from `base`, hence a row's own
  // column is r + base. With unit the stored diagonal is left out, because the callers add x for
  // it themselves.
  if (c.part != Part::all)
    work([=](int64_t r) { return spblas::Side<Int>(c.part == Part::upper, r + base, !c.unit); });
  else if (c.unit)
    work([=](int64_t r) { return Beside<Int>{Int(r + base)}; });
  else
    work([](int64_t) { return EveryColumn{}; });
}

// y(r) := alpha * (the row's sum) + beta * y(r)
template <bool conjugated, class T, class Int, class Part>
[[gnu::noinline]] void gather_rows(const Csr<T, Int>& a, int base, bool unit, Part part,
                                   const Update<T>& update) {
  const auto [first, last, alpha, begin, beta, y] = update;
  // Shifted so that stored column numbers can be used as they are: with base 1, x[1] is the first
  // element. Row numbers start at 0 and need the base added.
  const T* const x = begin - base;
  for_rows(first, last, alpha, beta, y, [&](int64_t r) {
    const T sum = default_row_sum<conjugated>(a[r], x, part(r));
    // The ones of the diagonal join after the stored entries but before alpha is applied.
    return unit ? sum + x[r + base] : sum;
  });
}

// y(column) += value * x(r)
template <bool conjugated, class T, class Int, class Part>
[[gnu::noinline]] void scatter_rows(int64_t first, int64_t last, const Csr<T, Int>& a, const T* x,
                                    T* y, bool unit, int base, Part part) {
  // Alpha and beta have no part in this walk. Rows add to whatever columns they hold, so two
  // ranges can reach the same element of y and must not run at the same time on a shared one.
  constexpr bool all = std::same_as<decltype(part(0)), EveryColumn>;
  const InTurn entries(a);
  for (int64_t r = first; r < last; ++r) {
    const auto counted = part(r);
    const Multiples<conjugated, all || (SinglePrecision<T> && conjugated), T> multiples(x[r]);
    entries.take_row(a.begin[r], a.end[r], [&](Int column, const T& value) {
      // y comes in already shifted by the base, whereas x is indexed by the plain row number.
      if (counted(column)) multiples.add(y[column], value);
    });
    if (unit) y[r + base] += x[r];
  }
}

// y += A * x, where A is given by one triangle
template <Mirrored kind, class T, class Int>
[[gnu::noinline]] void mirror_rows(int64_t first, int64_t last, const Csr<T, Int>& a, int base,
                                   const T* x, T* y) {
  // Each entry beside the diagonal is used twice, for the sum of its own row and for y at its
  // column.
  constexpr bool strips = in_strips<T>(kind.conjugated, kind.mirror_conjugated, kind.unit);
  const InTurn entries(a);
  for (int64_t r = first; r < last; ++r) {
    const Row<T, Int> row = a[r];
    const Int own = r + base;
    const T element = x[own];
    T sum{};
    if (!strips || row.count <= 64) {
      sum = mirror_row<kind>(entries, a.begin[r], a.end[r], own, element, x, y);
    } else if constexpr (strips) {
      // The diagonal belongs to the sum only. If the scattered part took it as well, it would
      // count twice.
      const spblas::Side<Int> beside(kind.upper, own, false), counted(kind.upper, own, !kind.unit);
      const Multiples<kind.mirror_conjugated,
                      fuses<T>(kind.mirror_conjugated, kind.conjugated, kind.unit), T>
          multiples(element);
      // A row of 150 entries goes in strips of 64, 64 and 22. Each strip is first scattered and
      // then summed, and the sum so far is handed on to the next.
      for (int64_t i = 0; i < row.count; i += 64) {
        const Row<T, Int> strip{row.value + i, row.column + i,
                                std::min<int64_t>(row.count - i, 64)};
        // Positions here count from the start of the row, while `strip` has pointers that are
        // already moved on.
        for_entries(row, i, i + strip.count, [&](int64_t j) {
          if (beside(row.column[j])) multiples.add(y[row.column[j]], row.value[j]);
        });
        sum = row_sum<strip_sum<T>(), kind.conjugated>(strip, x, counted, sum);
      }
    }
    // y[own] is read only now and may hold what earlier rows scattered to it. Complex types add
    // the one of the diagonal last, real types add it to the sum first, which can round
    // differently.
    if constexpr (Complex<T>)
      y[own] = kind.unit ? (y[own] + sum) + element : y[own] + sum;
    else
      y[own] = (kind.unit ? sum + element : sum) + y[own];
  }
}

// y(r) := alpha * value * x(r) + beta * y(r) for the first entry on the diagonal
template <bool conjugated, class T, class Int>
void multiply_diagonal(const Csr<T, Int>& a, int base, const Update<T>& update) {
  const auto [first, last, alpha, x, beta, y] = update;
  const bool overwrite = is_zero(beta);
  for (int64_t r = first; r < last; ++r) {
    const Row<T, Int> row = a[r];
    const Int own = r + base;
    // A plain search from the front, so the columns need not be sorted. Further entries on the
    // diagonal are ignored.
    int64_t i = 0;
    while (i < row.count && row.column[i] != own) ++i;
    // A row without a diagonal entry counts as zero, so only beta * y is left.
    if (i >= row.count) {
      y[r] = overwrite ? T{} : scaled(y[r], beta);
      continue;
    }
    const T value = value_of<conjugated>(row.value[i]);
    if constexpr (conjugated && std::same_as<T, float>) {
      // alpha * x[r] is exact in double precision. The result is rounded to float when it is
      // assigned.
      const double product = double(alpha) * x[r] * value;
      y[r] = overwrite ? product : product + rounded(beta * y[r]);
    } else if constexpr (conjugated && std::same_as<T, ComplexFloat>) {
      // Alpha meets the value before x, all in double precision, but beta * y is formed in single
      // precision and widened afterwards.
      const ComplexDouble product = mul(mul(wide(alpha), wide(value)), wide(x[r]));
      y[r] = converted<T>(overwrite ? product : product + wide(mul(beta, y[r])));
    } else {
      const T product = mul(mul(alpha, value), x[r]);
      y[r] = overwrite ? product : add_product<true>(product, beta, y[r]);
    }
  }
}

template <bool conjugated, class T, class Int>
void multiply(const Case& c, const Csr<T, Int>& a, int base, const Update<T>& update) {
  const auto [first, last, alpha, x, beta, y] = update;
  // Gather, identity and diagonal walks apply alpha and beta themselves. Scatter and mirror only
  // add to y, so the two factors are not passed to them.
  switch (c.walk) {
    case Walk::none:
      return;
    case Walk::gather:
      return with_part<Int>(
          c, base, [&](auto part) { gather_rows<conjugated>(a, base, c.unit, part, update); });
    case Walk::scatter:
      return with_part<Int>(c, base, [&](auto part) {
        scatter_rows<conjugated>(first, last, a, x, y - base, c.unit, base, part);
      });
    case Walk::mirror: {
      constexpr Constant<true> yes{};
      constexpr Constant<false> no{};
      // Mirrored is a template argument, so flags known only at run time are turned into constants
      // here, one nested call for each.
      const auto run = [&](auto mirrored, auto unit) {
        const auto rows = [&](auto upper) {
          constexpr Mirrored kind{upper, conjugated, mirrored, unit};
          mirror_rows<kind>(first, last, a, base, x - base, y - base);
        };
        c.part == Part::upper ? rows(yes) : rows(no);
      };
      // Versions with a conjugated mirror are not compiled for double, where the flag is dropped.
      if constexpr (!std::same_as<T, double>)
        if (c.mirror_conjugated) return c.unit ? run(yes, yes) : run(yes, no);
      return c.unit ? run(no, yes) : run(no, no);
    }
    case Walk::identity:
      return for_rows<true>(first, last, alpha, beta, y, [=](int64_t r) { return x[r]; });
    case Walk::diagonal:
      return multiply_diagonal<conjugated>(a, base, update);
  }
}

template <class T, class Int>
int32_t multiply(const SparseMatrixDescriptor& matrix, SparseOp operation, bool by_columns,
                 const Csr<T, Int>& a, int base, const Update<T>& update) {
  if (update.first >= update.last) return 0;
  // A matrix stored by columns is walked as the rows of its transpose, so the format helps decide
  // the case.
  const Case c = case_of(matrix, operation, by_columns);
  // For double the template argument is false here too, which keeps a second, needless set of
  // loops from being compiled.
  if (!std::same_as<T, double> && c.conjugated)
    multiply<!std::same_as<T, double>>(c, a, base, update);
  else
    multiply<false>(c, a, base, update);
  return 0;
}

}  // namespace
}  // namespace qel::sparse

// The matrix receives the address of `base`, so it must not be kept beyond the call. Begins and
// ends of rows are separate arrays, as the loops take each row's end from the second.
#define PRODUCT(format, by_columns, w, Int, p, T)                                  \
  QEL_EXPORT int32_t qel_sparse_##p##_##format##_mv_def_ker_##w##_avx2(            \
      QEL_SPARSE_MV_DEFAULT(T, Int)) {                                             \
    return qel::sparse::multiply<T, Int>(*descriptor, operation, by_columns,       \
                                         {values, index, begin, end, &base}, base, \
                                         {first, last, alpha, x, beta, y});        \
  }
#define PRODUCTS(...) PRODUCT(csr, false, __VA_ARGS__) PRODUCT(csc, true, __VA_ARGS__)
QEL_SPARSE_SDCZ(PRODUCTS)
