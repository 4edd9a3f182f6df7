// C := inverse of op(A) * C for a triangle or the diagonal of a matrix in compressed rows.
// Exports call solve_columns(), and that solve_by_rows(), solve_by_columns() or solve_diagonal() of
// solves.hpp, panel by panel.

#include "spblas/solves.hpp"

namespace qel::spblas {
namespace {

// The range selects columns of C, while t.m rows take part in each solve. Columns are independent
// systems, so calls with disjoint ranges do not disturb one another.
template <bool by_columns, bool conjugated, class T, class Int>
[[gnu::noinline]] void solve_columns(const Variant& v, Range range, TriangleRule t, const T* alpha,
                                     const Csr<T, Int>& a, Operand<T> c) {
  constexpr Columns columns = by_columns ? Columns::separate : Columns::adjacent;
  // The second argument stands where solve() for one vector passes the index base. Here it must be
  // a constant, so it follows the layout: 1 by columns, 0 by rows.
  constexpr SumPlan order = upper_sum<T, Int>(columns, by_columns);
  // The shape is tested before the operation, since a diagonal is its own transpose. This branch
  // alone uses alpha.
  const auto solve = [&](auto count, Range rows, auto, auto x) {
    if (v.shape == Shape::diagonal)
      solve_diagonal<count>(rows, a, t, *alpha, x);
    else if (is_transposed(v.op))
      solve_by_columns<count>(rows, a, t, fours<Int>(v, true), x);
    else
      solve_by_rows<order, columns, conjugated, count>(rows, a, t, x);
  };
  // After this shift stored columns address rows of C directly. C is then passed twice, as source
  // and target, because the solution replaces it.
  c = c.counted_from(t.base, by_columns);
  for_all_panels<by_columns, by_columns || Complex<T> ? 4 : 8, false>(a, t.m, range, c, c, solve);
}

}  // namespace
}  // namespace qel::spblas

// The base comes from *shift at run time and replaces the one in the rule. By columns a shift of 0
// means base 1; by rows it means base 0.
#define SOLVE(name, build, Int, p, T)                                                        \
  QEL_EXPORT void build##p##csr##name##__smout_par(QEL_CSR_SMOUT_PAR(T, Int)) {              \
    constexpr auto v = qel::spblas::variant(#name);                                          \
    auto rule = qel::spblas::triangle_rule(v, *m);                                           \
    rule.base = v.by_columns ? 1 - int64_t{*shift} : *shift;                                 \
    qel::spblas::solve_columns<v.by_columns, qel::is_conjugated(v.op), T, Int>(              \
        v, {int64_t{*first} - 1, *last}, rule, alpha, {val, indx, pntrb, pntre}, {c, *ldc}); \
  }
#define ALL(...)                               \
  QEL_SPBLAS_TRIANGLES(SOLVE, nt, __VA_ARGS__) \
  QEL_SPBLAS_TRIANGLES(SOLVE, tt, __VA_ARGS__) QEL_SPBLAS_BASES(SOLVE, nd_n, __VA_ARGS__)
#define CONJUGATED(...)                        \
  QEL_SPBLAS_TRIANGLES(SOLVE, st, __VA_ARGS__) \
  QEL_SPBLAS_TRIANGLES(SOLVE, ct, __VA_ARGS__) QEL_SPBLAS_BASES(SOLVE, cd_n, __VA_ARGS__)
QEL_SPBLAS_SDCZ(ALL)
QEL_SPBLAS_CZ(CONJUGATED)
