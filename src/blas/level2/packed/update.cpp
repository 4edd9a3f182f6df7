// Rank-1 and rank-2 updates of a symmetric or Hermitian matrix in packed storage.

#include "blas/level2/rank_update.hpp"
#include "blas/rows.hpp"
#include "kernel_api/level2_band.hpp"

namespace qel {
namespace {

// column := column + t * x + u * y in some rows.
template <class T, class X>
void add_multiples(T* column, int64_t begin, int64_t end, T t, X x, T u, X y) {
  in_rows(column, begin, end, [&]<class V>(int64_t i) {
    // The term of t is rounded into the element before that of u joins it, so swapping the two
    // pairs of arguments can change the last bit of the result.
    const V sum = fma(splat<V>(t), rows<V>(x, i), load<V>(column + i));
    store(column + i, fma(splat<V>(u), rows<V>(y, i), sum));
  });
}

// A := alpha * x * y' + alpha * y * x' + A. An element takes the term of x first; beside strided
// vectors, whole blocks of a column take that of y first.
template <std::floating_point T>
[[gnu::flatten]] void spr2(const PackedTriangle<T>& a, T alpha, const T* x, int64_t incx,
                           const T* y, int64_t incy) {
  // Returns before x and y are read, so a NaN or infinity in them does not reach A.
  if (is_zero(alpha)) return;
  with_vectors(a.n, x, incx, a.n, y, incy, [&](auto x, auto y) {
    constexpr int64_t block = std::is_pointer_v<decltype(x)> ? 0 : 64 / sizeof(T);
    for (int64_t j = 0; j < a.n; ++j) {
      // One zero is not enough to skip: the other vector still contributes, and the multiple by
      // zero is added along with it.
      if (is_zero(x[j]) && is_zero(y[j])) continue;
      const auto [column, begin, end] = a(j);
      const T t = alpha * y[j], u = alpha * x[j];
      int64_t rest = begin;
      // For 21 stored rows of doubles, 21 % 8 = 5: the first 16 take y first, the last 5 take x
      // first. With a block of 0 the first call below gets an empty range.
      if constexpr (block > 0) rest = end - (end - begin) % block;
      add_multiples(column, begin, rest, u, y, t, x);
      add_multiples(column, rest, end, t, x, u, y);
    }
  });
}

}  // namespace
}  // namespace qel

// `update` is a call written in the names declared here, `a` among them. alpha is real even for
// complex elements, so that a Hermitian diagonal stays real.
#define PACKED_RANK1(name, T, update)                                                              \
  QEL_EXPORT void qel_blas_avx2_##name(const char* uplo, const int64_t* n,                         \
                                       const qel::Real<T>* alpha, const T* x, const int64_t* incx, \
                                       T* ap) {                                                    \
    if (*n <= 0) return;                                                                           \
    const qel::PackedTriangle<T> a{ap, *n, qel::decode_uplo(*uplo)};                               \
    update;                                                                                        \
  }
#define PACKED_RANK2(name, T, update)                                                      \
  QEL_EXPORT void qel_blas_avx2_##name(const char* uplo, const int64_t* n, const T* alpha, \
                                       const T* x, const int64_t* incx, const T* y,        \
                                       const int64_t* incy, T* ap) {                       \
    if (*n <= 0) return;                                                                   \
    const qel::PackedTriangle<T> a{ap, *n, qel::decode_uplo(*uplo)};                       \
    update;                                                                                \
  }
// syr accepts whatever yields the stored rows of a column, so it serves packed storage too. spr2
// cannot be swapped for syr2, which takes y first in other rows and so rounds differently.
#define SYMMETRIC(p, T)                                               \
  PACKED_RANK1(p##spr, T, qel::syr(a, {0, *n}, *n, *alpha, x, *incx)) \
  PACKED_RANK2(p##spr2, T, qel::spr2(a, *alpha, x, *incx, y, *incy))
#define HERMITIAN(p, T)                                      \
  PACKED_RANK1(p##hpr, T, qel::her(a, *n, *alpha, x, *incx)) \
  PACKED_RANK2(p##hpr2, T, qel::her2(a, *n, *alpha, x, *incx, y, *incy))
QEL_FOR_SD(SYMMETRIC)
QEL_FOR_CZ(HERMITIAN)
