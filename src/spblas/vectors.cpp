// What callers of the classic sparse kernels need around them: work memory, scalars, dense blocks,
// and the sum of what several threads made of one vector.

#include "blas/rows.hpp"
#include "core_api/memory.hpp"
#include "kernel_api/spblas_matrices.hpp"
#include "spblas/rows.hpp"

namespace qel::spblas {
namespace {

// B := beta * B + A; a zero beta does not read B.
template <class T>
void update(int64_t m, int64_t n, T* b, int64_t ldb, const T* a, int64_t lda, T beta) {
  // Columns start ldb and lda elements apart. With a zero beta the column is copied, so a NaN or
  // infinity left in B does not reach the result, as it would through a product.
  for (int64_t j = 0; j < n; ++j, b += ldb, a += lda)
    if (is_zero(beta))
      std::copy_n(a, std::max<int64_t>(m, 0), b);
    else
      in_rows(b, 0, m, [&]<class V>(int64_t i) {
        store(b + i, add_scaled(load<V>(a + i), load<V>(b + i), splat<V>(beta)));
      });
}

// y += the vectors part(0), part(1), ..., each in turn.
template <class T, class Part>
void add_parts(int64_t n, int64_t count, const Part& part, T* y) {
  // With one thread split_par passes a count of 0, and y then stays untouched.
  if (count < 1) return;
  // Eight registers hold a stretch of y while all parts are added to it, so y is loaded and stored
  // once per stretch, not once per part.
  constexpr int together = 8;
  using V = Vec<T>;
  int64_t i = 0;
  for (; n - i >= together * V::lanes; i += together * V::lanes) {
    V sum[together];
    EACH(k, together) sum[k] = load<V>(y + i + k * V::lanes);
    for (int64_t p = 0; p < count; ++p) {
      const T* x = part(p) + i;
      EACH(k, together) sum[k] += load<V>(x + k * V::lanes);
    }
    EACH(k, together) store(y + i + k * V::lanes, sum[k]);
  }
  // The rest takes the parts in the same order as the registers do, so the rounding of an element
  // does not depend on where it lies.
  for (; i < n; ++i)
    for (int64_t p = 0; p < count; ++p) y[i] += part(p)[i];
}

// A row by itself: each round of parts goes to the running sums in turn.
template <Stage order, class V, class Part>
V add_in_rounds(int64_t count, V y, const Part& part) {
  // A lane of the order is a whole V here: the rows within a V stay apart, and the order only says
  // which parts share a running sum.
  constexpr int lanes = order.lanes, sums = order.accumulators * lanes;
  // y enters sum 0 alone, ahead of every part; the other sums start empty.
  V sum[sums] = {y};
  int64_t p = 0;
  // With a step of 8 and 4 sums, parts 0 and 4 go to sum 0, parts 1 and 5 to sum 1.
  for (; count - p >= order.step; p += order.step)
    EACH(k, order.step) sum[k % sums] += part(p + k);
#pragma GCC unroll 4
  // Folds the accumulators into the first. With 4 of 2 lanes, in turn, sum 0 takes sums 2, 4 and
  // 6; by halves, sum 0 takes 2 and sum 4 takes 6, then sum 0 takes 4. The order decides the
  // rounding.
  for (int gap = lanes; gap < sums; gap = order.in_turn ? gap + lanes : 2 * gap)
#pragma GCC unroll 16
    for (int a = 0; a + gap < sums; ++a)
      if (a % (order.in_turn ? sums : 2 * gap) < lanes) sum[a] += sum[a + gap];
#pragma GCC unroll 2
  for (int half = lanes / 2; half > 0; half /= 2)
    EACH(l, half) sum[l] += sum[l + half];
  // Parts short of a full round come last, after the fold.
  for (; p < count; ++p) sum[0] += part(p);
  return sum[0];
}

// The same for a triangle, which leaves short vectors and the last rows of long ones to such sums.
template <bool upper, class T, class Part>
void add_triangle_parts(int64_t n, int64_t count, const Part& part, T* y) {
  // Fewer parts than a round would be added in turn anyway, so add_parts takes all rows. Otherwise
  // 99 rows all go in rounds, while of 103 the first 100 go in turn and 3 in rounds.
  const int64_t whole = count < part_order<T>(upper).step ? n : n < 100 ? 0 : n & ~3;
  add_parts(whole, count, part, y);
  in_rows(y, whole, n, [&]<class V>(int64_t i) {
    store(y + i, add_in_rounds<part_order<T>(upper)>(
                     count, load<V>(y + i), [&](int64_t p) { return load<V>(part(p) + i); }));
  });
}

}  // namespace
}  // namespace qel::spblas

// Positions count from 1: first 5 and last 8 give from = 4 and four elements. In split_syml_par,
// block 2 of 4 parts adds part[1] + n and part[2] + n. In split_symu_par, before = 3 adds part[1]
// + 2 * length, part[2] + length and part[3].
#define VECTORS(build, Int, p, T)                                                              \
  QEL_EXPORT void build##p##ones(T* x) { *x = T{1}; }                                          \
  QEL_EXPORT void build##p##neones(T* x) {                                                     \
    using namespace qel;                                                                       \
    *x = -*x;                                                                                  \
  }                                                                                            \
  QEL_EXPORT void build##p##zerocheck(const T* x, Int* flag) { *flag = !qel::is_zero(*x); }    \
  QEL_EXPORT void build##p##zeros(T* x, const Int* n) { std::fill_n(x, *n, T{}); }             \
  QEL_EXPORT void build##p##matcopy(QEL_MATCOPY(T, Int)) {                                     \
    qel::spblas::update(*m, *n, b, *ldb, a, *lda, *beta);                                      \
  }                                                                                            \
  QEL_EXPORT void build##p##split_par(QEL_SPLIT_PAR(T, Int)) {                                 \
    const int64_t from = *first - int64_t{1};                                                  \
    qel::spblas::add_parts(                                                                    \
        *last - from, int64_t{*parts} - 1, [&](int64_t i) { return work + i * *ld + from; },   \
        y + from);                                                                             \
  }                                                                                            \
  QEL_EXPORT void build##p##split_syml_par(QEL_SPLIT_SYML_PAR(T, Int)) {                       \
    const int64_t from = *block - int64_t{1};                                                  \
    qel::spblas::add_triangle_parts<false>(                                                    \
        *n, *parts - 1 - from, [&](int64_t i) { return part[from + i] + from * *n; }, y);      \
  }                                                                                            \
  QEL_EXPORT void build##p##split_symu_par(QEL_SPLIT_SYMU_PAR(T, Int)) {                       \
    qel::spblas::add_triangle_parts<true>(                                                     \
        *n, *before, [&](int64_t i) { return part[i + 1] + (*before - 1 - i) * *length; }, y); \
  }
QEL_SPBLAS_SDCZ(VECTORS)

#define MEMORY(build)                                                  \
  QEL_EXPORT void* build##spmalloc(const int64_t* bytes) {             \
    return *bytes ? qel::core::qel_serv_malloc(*bytes, 128) : nullptr; \
  }                                                                    \
  QEL_EXPORT void build##spfree(void** block) { qel::core::qel_serv_free(*block); }
MEMORY(qel_spblas_avx2_)
MEMORY(qel_spblas_lp64_avx2_)
