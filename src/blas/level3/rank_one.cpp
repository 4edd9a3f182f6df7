// GEMM with k = 1: C := alpha * a * b + beta * C for a column a and a row b.

#include "blas/level3/unpacked/rows.hpp"
#include "blas/scale.hpp"
#include "kernel_api/gemm.hpp"

namespace qel {
namespace {

// The cases of beta are told apart at compile time, so that no test is left in the loop over the
// rows.
enum class Beta { zero, one, other };

// For a general beta the new product is rounded first and beta * c is then added to it; for beta =
// 1 the product is added straight to c.
template <Beta beta_is, class V>
V updated(V factor, V a, V beta, V c) {
  if constexpr (beta_is == Beta::zero) return mul(factor, a);
  if constexpr (beta_is == Beta::one) return add_product<true>(c, factor, a);
  return add_product<true>(mul(factor, a), beta, c);
}

// One column of C; `factor` is alpha times its element of b.
template <Beta beta_is, class T>
void update_column(int64_t m, T factor, const T* a, int64_t inca, bool conjugate, T beta, T* c) {
  each_row<T>(0, m, [&]<class V>(int64_t i) {
    // Element i lies at a + i * inca, so with a step of 3 the lanes from i = 8 on read a + 24, a +
    // 27 and so on. The start is not moved for a negative step.
    const V x =
        inca == 1 ? load<V>(a + i) : gathered<V>([=](int64_t r) { return a + (i + r) * inca; });
    // With a zero beta C is not read, so a NaN in it does not survive.
    const V old = beta_is == Beta::zero ? V{} : load<V>(c + i);
    store(c + i, updated<beta_is>(splat<V>(factor), conjugate ? conj(x) : x, splat<V>(beta), old));
  });
}

template <class T>
void rank_one(bool conjugate_a, bool conjugate_b, int64_t m, int64_t n, T alpha, const T* a,
              const int64_t* inca, const T* b, const int64_t* incb, T beta, T* c, int64_t ldc) {
  // With a zero alpha neither the vectors nor their steps are read, which is why the steps arrive
  // as pointers.
  if (is_zero(alpha)) {
    if (!is_one(beta)) scale(m, n, beta, c, ldc);
    return;
  }
  const auto update = is_zero(beta)  ? update_column<Beta::zero, T>
                      : is_one(beta) ? update_column<Beta::one, T>
                                     : update_column<Beta::other, T>;
  for (int64_t j = 0; j < n; ++j, c += ldc) {
    // alpha is multiplied into the element of b once per column, after any conjugation.
    const T bj = b[j * *incb];
    update(m, mul(alpha, conjugate_b ? conj(bj) : bj), a, *inca, conjugate_a, beta, c);
  }
}

// The letter says no more than that; real routines do not read it.
template <class T>
bool conjugates(const char* trans) {
  return Complex<T> && is_conjugated(decode_op(*trans, Op::conjugate_transpose));
}

}  // namespace
}  // namespace qel

// An empty C returns before anything but m and n is read.
#define GEMMGER(p, T)                                                                             \
  QEL_EXPORT void qel_blas_avx2_x##p##gemmger(                                                    \
      const char* transa, const char* transb, const int64_t* m, const int64_t* n, const T* alpha, \
      const T* a, const int64_t* inca, const T* b, const int64_t* incb, const T* beta, T* c,      \
      const int64_t* ldc) {                                                                       \
    if (*m > 0 && *n > 0)                                                                         \
      qel::rank_one(qel::conjugates<T>(transa), qel::conjugates<T>(transb), *m, *n, *alpha, a,    \
                    inca, b, incb, *beta, c, *ldc);                                               \
  }
QEL_FOR_SDCZ(GEMMGER)
