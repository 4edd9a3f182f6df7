// C := alpha * op(A) * op(B) + beta * C for a real A and complex B and C. The parts of the scaled
// op(B) stand side by side in one real matrix, so one real product gives both parts of the result.

#include "kernel_api/mixed_gemm.hpp"

#include "base/dispatch.hpp"
#include "blas/level3/gemm.hpp"
#include "blas/level3/split_complex.hpp"
#include "blas/level3/unpacked/product_column.hpp"
#include "blas/scale.hpp"
#include "core_api/memory.hpp"

namespace qel {
namespace {

// ---- straight on the caller's arrays: for thin problems, and for any without work memory ----

// A term of a sum: a real factor, twice for each element, and complex elements.
template <class V>
struct RealFactor {
  // With the factor doubled, a plain product lane by lane scales both parts: {2, 2} times {3, 5}
  // adds {6, 10}.
  V factor, x;
};
// The flag has no name because it changes nothing: the term is fused into the sum either way.
template <bool, class V>
inline V add_term(V sum, RealFactor<V> f) {
  return fma(f.factor, f.x, sum);
}

// V::lanes counts complex elements, so that many reals are read, and a0 a1 becomes a0 a0 a1 a1.
// The last branch is written for four lanes.
template <class V, class R>
V twice(Line<R> a, int64_t i) {
  if constexpr (lanes<V> == 1) {
    return {a[i], a[i]};
  } else {
    const auto x = a.template get<Vec<R, V::lanes>>(i).v;
    if constexpr (V::lanes == 2)
      return {__builtin_shufflevector(x, x, 0, 0, 1, 1)};
    else
      return {__builtin_shufflevector(x, x, 0, 0, 1, 1, 2, 2, 3, 3)};
  }
}

// One column of C, made in one of two ways. add runs along the columns of op(A) and needs beta
// applied to C beforehand; write_sums runs along its rows and applies beta itself.
template <Complex T, class R = Real<T>>
struct MixedColumn {
  int64_t m, k;
  T alpha;
  const R* a;  // op(A)(i, l) = a[i * down + l * across]
  int64_t down, across;
  Line<T> b;
  T* c;

  // C += op(A) * (alpha * b), one term after the other.
  void add() const {
    // Four terms at a time, so that an element of C is loaded and stored once for all four. With k
    // = 10 the depths are 4, 4 and 2, each a constant for the compiler.
    for (int64_t l = 0; l < k; l += 4)
      with_constant<1, 4>(std::min<int64_t>(4, k - l), [&](auto depth) {
        T by[depth];
        // alpha goes into the elements of b here, once for each term instead of once for each row.
        for (int t = 0; t < depth; ++t) by[t] = mul(alpha, b[l + t]);
        each_row<T>(0, m, [&]<class V>(int64_t i) {
          store(c + i, add_terms<depth>(load<V>(c + i), i, l, by));
        });
      });
  }

  // C := alpha * (op(A) * b) + beta * C, each element from a finished sum over neighbours in A.
  template <bool transposed_b>
  void write_sums(T beta) const {
    if (k < 4)  // no partial sums: as well with the rows side by side
      return with_constant<1, 3>(k, [&](auto depth) {
        // Unlike in add, these stay without alpha, because write multiplies the finished sum by
        // it.
        T by[depth];
        for (int t = 0; t < depth; ++t) by[t] = b[t];
        each_row<T>(0, m,
                    [&]<class V>(int64_t i) { write(i, add_terms<depth>(V{}, i, 0, by), beta); });
      });
    int64_t i = 0;
    // With m = 10, rows 0 to 7 go in two groups of four, rows 8 and 9 alone. The plan of the sum
    // does not depend on the count, so both follow the same order.
    for (; i + 4 <= m; i += 4) write_rows<transposed_b, 4>(i, beta);
    for (; i < m; ++i) write_rows<transposed_b, 1>(i, beta);
  }

 private:
  // Adds the terms from l on to the rows from i on.
  template <int depth, class V>
  V add_terms(V sum, int64_t i, int64_t l, const T* by) const {
    // Term l + t starts at its column of op(A) and takes the rows from i on with stride down, so
    // this serves both orientations of A.
    EACH(t, depth)
      sum = fma(twice<V>(Line<R>{a + (l + t) * across, down}, i), splat<V>(by[t]), sum);
    return sum;
  }

  template <class V>
  void write(int64_t i, V sum, T beta) const {
    V x = mul(splat<V>(alpha), sum);
    // For beta = 0 the old C is not even loaded, so a NaN or an unset value there cannot reach the
    // result.
    if (is_one(beta))
      x = load<V>(c + i) + x;
    else if (!is_zero(beta))
      x = mul(splat<V>(beta), load<V>(c + i)) + x;
    store(c + i, x);
  }

  template <bool transposed_b, int count>
  void write_rows(int64_t i, T beta) const {
    // The order of summation is part of the result, since rounding depends on it: another number
    // of accumulators or lanes may change the last bits.
    constexpr SumPlan order =
        std::same_as<R, double> ? plan({.accumulators = 2, .lanes = 2, .fused = fused})
        : transposed_b          ? plan({.lanes = 2, .step = 4, .fused = fused})
                                : plan({.accumulators = 2, .lanes = 4, .fused = fused});
    T sums[count] = {};
    lane_sums<order>(k, sums, [&]<class V>(int64_t l, int s) {
      // The plain load needs neighbours in memory and no conjugation. That holds because
      // write_sums<false> is called for an untransposed B alone; get follows the stride of the
      // line instead.
      const V x = transposed_b ? b.template get<V>(l) : load<V>(b.at + l);
      // Row i + s of op(A) is read as neighbours, which needs across = 1, so A has to be
      // transposed here.
      return RealFactor<V>{twice<V>(Line<R>{a + (i + s) * down}, l), x};
    });
    for (int s = 0; s < count; ++s) write(i + s, sums[s], beta);
  }
};

template <Complex T>
void multiply_directly(const MatrixProduct<T, Real<T>>& x) {
  auto [opa, opb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc] = x;
  // Element (3, 2) of op(A) with lda = 100 is a[3 + 200] if A is untransposed and a[300 + 2]
  // otherwise.
  const int64_t down = opa == Op::none ? 1 : lda, across = opa == Op::none ? lda : 1;
  for (int64_t j = 0; j < n; ++j, c += ldc) {
    const MixedColumn<T> column{m, k, alpha, a, down, across, column_of(opb, b, ldb, j), c};
    // Sums pay off where the rows of op(A) are neighbours in memory, which is when A is
    // transposed. A conjugated B goes term by term below, as does any B with an untransposed A.
    if (opa != Op::none && opb == Op::none) {
      column.template write_sums<false>(beta);
    } else if (opa != Op::none && opb == Op::transpose) {
      column.template write_sums<true>(beta);
    } else {
      // add only adds, so beta has to be in C before it.
      if (!is_one(beta)) scale(m, 1, beta, c, ldc);
      column.add();
    }
  }
}

// ---- by blocks ----

template <Complex T, class R = Real<T>>
void gemm_mixed(const MatrixProduct<T, R>& x) {
  const auto [opa, opb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc] = x;
  if (has_no_terms(m, n, k, alpha, beta, c, ldc)) return;
  constexpr int64_t most_rows = 1000, most_cols = 192, most_depth = 192;
  // A thin problem asks for no memory and so leaves by the same way as one whose allocation
  // failed.
  const bool small = m < 4 || n < 4 || k < 4;
  // Counted in reals: 2 * 192 * 192 = 73728 for the parts of B, then 2 * 192 * 1000 = 384000 for
  // the parts of the product. Larger limits need a larger buffer, which this formula follows.
  const core::Work<R> work(small ? 0 : 2 * most_cols * (most_depth + most_rows), 128);
  if (!work.data) return multiply_directly(x);
  R *const b_panel = work.data, *const c_panel = b_panel + 2 * most_cols * most_depth;

  using By = Change<T>;
  const bool plain = opb == Op::none, conjugated = opb == Op::conjugate_transpose;
  // alpha and the conjugation are applied while B is split, so the real product needs neither.
  // With a real alpha and no conjugation the parts do not mix, and the simpler kind will do.
  const By change{conjugated, alpha.im == 0 && !conjugated ? By::real : By::complex, alpha};
  for (int64_t i = 0; i < m; i += most_rows)
    for (int64_t j = 0; j < n; j += most_cols) {
      const int64_t rows = std::min(most_rows, m - i), cols = std::min(most_cols, n - j);
      // The depths add up in c_panel, and C is touched once after the last of them, so beta is
      // applied once. With k = 500 they are 192, 192 and 116.
      for (int64_t l = 0; l < k; l += most_depth) {
        const int64_t depth = std::min(most_depth, k - l);
        // The block of B keeps its orientation; its parts are neighbours in the direction of n.
        if (plain)
          split(depth, cols, b + l + j * ldb, ldb, change,
                {b_panel, b_panel + depth * cols, depth});
        else
          split(cols, depth, b + j + l * ldb, ldb, change, {b_panel, b_panel + cols, 2 * cols});
        // An untransposed B has its imaginary parts in the columns after the real ones, a
        // transposed one in the rows below them. Either way op(B) is depth by 2 * cols, and
        // c_panel gets cols real columns, then cols imaginary ones. The factor R(l > 0) is 0 for
        // the first depth, which overwrites what the last block left, and 1 after it.
        gemm<R>({opa, opb, rows, 2 * cols, depth, 1,
                 a + (opa == Op::none ? i + l * lda : l + i * lda), lda, b_panel,
                 plain ? depth : 2 * cols, R(l > 0), c_panel, rows});
      }
      add_split(rows, cols, {c_panel, c_panel + rows * cols, rows}, beta, c + i + j * ldc, ldc);
    }
}

// ---- the work area of the core library's own driver ----

template <class R>
void get_regions(void** block, void** (&regions)[4]) {
  // All three sizes are whole pages (panel is 4883 of them), so once the first region starts on a
  // page, the others do too.
  constexpr int64_t page = 4096, panel = 20000768, last = sizeof(R) == 8 ? 5120000 : 2560000;
  *block = core::qel_serv_allocate(2 * panel + 2 * last + 14848, 128);
  // Rounds up to a page, which skips at most 4095 of the 14848 spare bytes. The caller also gets
  // the unrounded block, since that is the pointer to free.
  char* next = reinterpret_cast<char*>((reinterpret_cast<int64_t>(*block) + page - 1) & -page);
  for (int r = 0; r < 4; ++r) {
    *regions[r] = *block ? next : nullptr;
    next += r < 2 ? panel : last;
  }
}

}  // namespace
}  // namespace qel

// The exports for one pair of types. What getbufs returns as block goes to freebufs, not a region.
// copyc_fwd splits C into its parts; copyc_bwd puts them back with a beta of zero, so they replace
// C.
#define MIXED(name, R, T)                                                                          \
  QEL_EXPORT void qel_blas_avx2_x##name(                                                           \
      const char* transa, const char* transb, const int64_t* m, const int64_t* n,                  \
      const int64_t* k, const T* alpha, const R* a, const int64_t* lda, const T* b,                \
      const int64_t* ldb, const T* beta, T* c, const int64_t* ldc) {                               \
    using namespace qel;                                                                           \
    if (*m > 0 && *n > 0)                                                                          \
      gemm_mixed<T>({decode_op(*transa, Op::transpose),                                            \
                     decode_op(*transb, Op::conjugate_transpose), *m, *n, *k, *alpha, a, *lda, b,  \
                     *ldb, *beta, c, *ldc});                                                       \
  }                                                                                                \
  QEL_EXPORT void qel_blas_avx2_##name##_getbufs(const void*, const void*, const void*,            \
                                                 void** block, void** region1, void** region2,     \
                                                 void** region3, void** region4) {                 \
    void** regions[] = {region1, region2, region3, region4};                                       \
    qel::get_regions<R>(block, regions);                                                           \
  }                                                                                                \
  QEL_EXPORT void qel_blas_avx2_##name##_freebufs(void* block) {                                   \
    qel::core::qel_serv_deallocate(block);                                                         \
  }                                                                                                \
  QEL_EXPORT void qel_blas_avx2_##name##_copyc_fwd(const int64_t* m, const int64_t* n, const T* c, \
                                                   const int64_t* ldc, R* re, R* im,               \
                                                   const int64_t* ldo) {                           \
    if (*m > 0 && *n > 0) qel::split(*m, *n, c, *ldc, qel::Change<T>{}, {re, im, *ldo});           \
  }                                                                                                \
  QEL_EXPORT void qel_blas_avx2_##name##_copyc_bwd(const int64_t* m, const int64_t* n, T* c,       \
                                                   const int64_t* ldc, const R* re, const R* im,   \
                                                   const int64_t* ldo) {                           \
    if (*m > 0 && *n > 0) qel::add_split(*m, *n, {re, im, *ldo}, T{}, c, *ldc);                    \
  }                                                                                                \
  QEL_EXPORT void qel_blas_avx2_##name##_mscale(const int64_t* m, const int64_t* n, const T* beta, \
                                                T* c, const int64_t* ldc) {                        \
    if (*m > 0 && *n > 0) qel::scale(*m, *n, *beta, c, *ldc);                                      \
  }
MIXED(scgemm, float, ComplexFloat)
MIXED(dzgemm, double, ComplexDouble)

QEL_EXPORT void qel_blas_avx2_dzgemm_copyb(const char* transb, const int64_t* m, const int64_t* n,
                                           const ComplexDouble* b, const int64_t* ldb, double* re,
                                           double* im, const int64_t* ldo,
                                           const ComplexDouble* alpha) {
  using namespace qel;
  if (*m < 1 || *n < 1) return;
  using By = Change<ComplexDouble>;
  const Op op = decode_op(*transb, Op::conjugate_transpose);
  // The conjugation is a flag of its own beside the kind of factor, so it is passed on even when
  // alpha is one and the multiplication is left out.
  const By change{is_conjugated(op), is_one(*alpha) ? By::none : By::complex, *alpha};
  const auto copy = op == Op::none ? split<ComplexDouble> : split_transposed<ComplexDouble>;
  copy(*m, *n, b, *ldb, change, {re, im, *ldo});
}
