// SYRK and HERK without the panels of the blocked road. C is cut into blocks along its diagonal; in
// their triangles dot products are added in a stated order, and what lies beside them is GEMM.

#include "blas/level3/gemm.hpp"
#include "blas/level3/operations.hpp"
#include "blas/level3/split_complex.hpp"
#include "blas/level3/unpacked/unpacked.hpp"
#include "blas/scale.hpp"
#include "core_api/memory.hpp"
#include "kernel_api/level3.hpp"

namespace qel {
namespace {

// One call with its options decoded. C is n by n, op(A) is n by k, and for a Hermitian update
// alpha and beta are real, so they are widened to T where GEMM or the scaling needs them.
template <class T, bool hermitian = false>
struct Update {
  using Scalar = ScalarOf<T, hermitian>;

  bool upper, transposed;
  int64_t n, k;
  Scalar alpha;
  const T* a;
  int64_t lda;
  Scalar beta;
  T* c;
  int64_t ldc;

  Uplo uplo() const { return upper ? Uplo::upper : Uplo::lower; }
  Op left() const { return left_op<hermitian>(transposed); }
  Op right() const { return right_op<hermitian>(transposed); }
  MatrixProduct<T> product() const {
    return {left(), right(), n, n, k, T{alpha}, a, lda, a, lda, T{beta}, c, ldc};
  }
  // Row i of op(A) from element l on; its elements lie `step` apart.
  const T* row(int64_t i, int64_t l = 0) const {
    return transposed ? a + l + i * lda : a + i + l * lda;
  }
  // A row of op(A) is a column of A when transposed, hence contiguous; otherwise it runs across
  // the columns of A.
  int64_t step() const { return transposed ? 1 : lda; }

  // Without a product A is not read, and what remains is to scale the triangle.
  bool is_product() const { return k > 0 && !is_zero(alpha); }
  bool is_nothing() const { return n < 1 || (is_one(beta) && !is_product()); }
  void scale() const { scale_triangle(upper, hermitian, n, n, 0, T{beta}, c, ldc); }

  // The rows from i on times the rows from j on.
  void multiply(int64_t i, int64_t rows, int64_t j, int64_t columns, T factor, T* out,
                int64_t ld) const {
    // Both operands come from A, offset to their first row. The whole rectangle is written, so it
    // must not cross the diagonal unless `out` is a scratch block.
    gemm<T>(
        {left(), right(), rows, columns, k, T{alpha}, row(i), lda, row(j), lda, factor, out, ld});
  }
  // What the stored triangle has beside the block [i, end) on the far side of its diagonal.
  void add_beside(int64_t i, int64_t end) const {
    // The factor is 1, so C must have been multiplied by beta before. With n = 300 and the block
    // [128, 256), an upper triangle gets rows 128 to 255 of columns 256 to 299, a lower one the
    // mirror image. For the last block n - end is 0.
    if (upper)
      multiply(i, end - i, end, n - end, T{1}, c + i + end * ldc, ldc);
    else
      multiply(end, n - end, i, end - i, T{1}, c + end + i * ldc, ldc);
  }
};

// ---- real: blocks of 32 ----

// Two products of neighbours, of which the odd one is rounded first.
template <class V>
struct PairTerm {
  Parts<V> x, y;
};
// Fused, the odd product enters the sum first and the even one second, with a rounding each.
// Otherwise the pair is finished on its own and then added. Regrouping the terms would change the
// last bits of the result.
template <bool fused, class V>
V add_term(V sum, PairTerm<V> t) {
  if constexpr (fused)
    return fma(t.x.re, t.y.re, fma(t.x.im, t.y.im, sum));
  else
    return fma(t.x.re, t.y.re, t.x.im * t.y.im) + sum;
}

// The orders of pairs on the diagonal and in single rows, and of single terms in tiles.
template <class R>
constexpr SumPlan diagonal_order = plan({.accumulators = 2, .lanes = 8});
template <>
constexpr SumPlan diagonal_order<double> =
    plan({.accumulators = 2, .lanes = 4, .step = 16, .fused = 0b0011}, {.lanes = 4});
// 32 / sizeof(R) lanes fill one 32-byte vector: 8 floats or 4 doubles.
template <class R>
constexpr SumPlan row_order = plan({.accumulators = 2, .lanes = 32 / sizeof(R)});
template <class R>
constexpr SumPlan tile_order = plan({.lanes = 32 / sizeof(R), .fused = fused}, Rest::fused);

// One diagonal block of C together with a contiguous copy of its rows of op(A). alpha and ldc hold
// for the whole update; size, c and beta are set for each block, and fill must run before a
// triangle is added, as it sets `terms` and the panel.
template <class R>
struct RealSquare {
  // The depth is even, so pairs stay whole in each full chunk and a term without a partner can
  // occur just in the last one. For k = 101 the chunks have 72 and 29 terms.
  static constexpr int64_t order = 32, depth = 72;

  int64_t size, terms;  // of the block and of the depth that the panel holds
  R alpha, beta;
  R* c;
  int64_t ldc;
  alignas(32) R panel[order * depth];

  // Row i of the block starts at panel + i * depth even when fewer terms are held, and its terms
  // are adjacent for either form of op(A).
  void fill(const Update<R>& update, int64_t first, int64_t l) {
    terms = std::min(depth, update.k - l);
    for (int64_t i = 0; i < size; ++i) {
      const R* const row = update.row(first + i, l);
      for (int64_t p = 0; p < terms; ++p) panel[i * depth + p] = row[p * update.step()];
    }
  }

  // Computes rows * columns elements of C at once, numbered row by row: in a tile of 4 by 2, sum 5
  // belongs to row i + 2 and column j + 1. Both factors are read from the same panel, since B is
  // A.
  template <SumPlan plan, bool pairs, int rows, int columns>
  void add(int64_t i, int64_t j) {
    R sums[rows * columns] = {};
    const auto x = [&](int s) { return panel + (i + s / columns) * depth; };
    const auto y = [&](int s) { return panel + (j + s % columns) * depth; };
    if constexpr (pairs) {
      lane_sums<plan>(terms / 2, sums, [&]<class V>(int64_t p, int s) {
        return PairTerm<V>{load_parts<V>(x(s) + 2 * p), load_parts<V>(y(s) + 2 * p)};
      });
      // Of 29 terms, 14 pairs went through the lanes; term 28 is fused onto each finished sum.
      if (terms % 2)
        for (int s = 0; s < rows * columns; ++s)
          sums[s] = fma(x(s)[terms - 1], y(s)[terms - 1], sums[s]);
    } else {
      lane_sums<plan>(terms, sums, [&]<class V>(int64_t p, int s) {
        return Factors<V>{load<V>(x(s) + p), load<V>(y(s) + p)};
      });
    }
#pragma GCC unroll 8  // else the compiler computes with C even where beta is zero
    for (int s = 0; s < rows * columns; ++s)
      write_sum(sums[s], alpha, beta, c[i + s / columns + (j + s % columns) * ldc]);
  }
  void add_diagonal(int64_t i) { add<diagonal_order<R>, true, 1, 1>(i, i); }
  void add_rows(int64_t begin, int64_t end, int64_t j) {
    for (int64_t i = begin; i < end; ++i) add<row_order<R>, true, 1, 2>(i, j);
  }
  // The number of rows must be a multiple of four, or the last tile would run past `end`. Both
  // callers round their bounds for this.
  void add_tiles(int64_t begin, int64_t end, int64_t j) {
    for (int64_t i = begin; i < end; i += 4) add<tile_order<R>, false, 4, 2>(i, j);
  }

  // Columns go in pairs, from the diagonal's end in an upper triangle and from its begin in a lower
  // one; rows go in tiles of four as far as whole ones lie away from the diagonal.
  void add_upper() {
    // For size 7 the first pair is columns 5 and 6: a tile for rows 0 to 3, single rows 4 and 5,
    // then element (6, 6) alone. The single row j contains the diagonal element of column j, so
    // add_diagonal is needed just for column j + 1. An odd size leaves element (0, 0).
    for (int64_t j = size - 2; j >= 0; j -= 2) {
      add_tiles(0, j / 4 * 4, j);
      add_rows(j / 4 * 4, j + 1, j);
      add_diagonal(j + 1);
    }
    if (size % 2) add_diagonal(0);
  }
  void add_lower() {
    for (int64_t j = 0; j + 2 <= size; j += 2) {
      // The single rows take the remainder, so that size - tiles is a multiple of four. For size 7
      // and j = 0 this is 0 + 1 + 6 % 4 = 3: rows 1 and 2 go singly, rows 3 to 6 as a tile.
      // Element (j, j + 1) lies above the diagonal and is not touched.
      const int64_t tiles = j + 1 + (size - 1 - j) % 4;
      add_diagonal(j);
      add_rows(j + 1, tiles, j);
      add_tiles(tiles, size, j);
    }
    if (size % 2) add_diagonal(size - 1);
  }
};

template <class R>
void syrk_real(const Update<R>& update) {
  if (update.is_nothing()) return;
  if (!update.is_product()) return update.scale();
  constexpr int64_t order = RealSquare<R>::order;
  const int64_t n = update.n, ldc = update.ldc;
  RealSquare<R> square;
  square.alpha = update.alpha;
  square.ldc = ldc;
  for (int64_t done = 0; done < n; done += order) {
    const int64_t size = square.size = std::min(order, n - done);
    // An upper triangle is cut from its first row and a lower one from its last, so the short
    // block comes last in both. For n = 70 the blocks begin at 0, 32 and 64, or at 38, 6 and 0.
    const int64_t first = update.upper ? done : n - done - size, end = first + size;
    const int64_t row = update.upper ? 0 : end, rows = update.upper ? first : n - end;
    // The rectangle above the block, or below it in a lower triangle, gets its beta here. The
    // triangle gets it from the first chunk of the depth.
    update.multiply(row, rows, first, size, update.beta, update.c + row + first * ldc, ldc);
    square.c = update.c + first * (ldc + 1);
    square.beta = update.beta;
    for (int64_t l = 0; l < update.k; l += square.depth) {
      square.fill(update, first, l);
      update.upper ? square.add_upper() : square.add_lower();
      // Later chunks add to what the first one wrote; keeping beta would apply it once per chunk.
      square.beta = 1;
    }
  }
}

// ---- real, order 4: ten sums in registers ----

// The elements from l on of the four rows of op(A).
template <class R, class V>
inline void load_four(const Update<R>& update, int64_t l, V (&rows)[4]) {
  // Loads four elements from each of four neighbouring columns of A and transposes them, so that
  // row[i] holds four successive terms of row i. The struct is there because an array cannot be
  // returned.
  const auto columns = [&](int64_t first) {
    struct {
      Vec<R, 4> row[4];
    } block;
    EACH(p, 4) block.row[p] = load<Vec<R, 4>>(update.row(0, first + p));
    transpose(block.row);
    return block;
  };
  if (update.transposed) {
    EACH(i, 4) rows[i] = load<V>(update.row(i, l));
  } else if constexpr (V::lanes == 4) {
    const auto block = columns(l);
    EACH(i, 4) rows[i] = block.row[i];
  } else {
    // Eight lanes are joined from two blocks of four, as a load of eight down a column would read
    // beyond the four rows of A.
    const auto low = columns(l), high = columns(l + 4);
    EACH(i, 4)
      rows[i] = {__builtin_shufflevector(low.row[i].v, high.row[i].v, 0, 1, 2, 3, 4, 5, 6, 7)};
  }
}

// Handles n = 4 and passes other orders on to syrk. The ten elements of the triangle are summed
// side by side, and C is not touched until the sums are complete.
template <class R>
void syrk_four(const Update<R>& update) {
  using V = Vec<R>;
  constexpr int lanes = V::lanes;
  if (update.n != 4) return syrk<R, false>(update.uplo(), update.product());
  if (update.is_nothing()) return;
  if (!update.is_product()) return update.scale();

  // Visits the pairs i <= j column by column: (0, 0) is sum 0, (0, 1) is 1, (1, 1) is 2, and (2,
  // 3) is 8.
  const auto for_each_pair = [](const auto& visit) {
    int s = 0;
    EACH(j, 4)
#pragma GCC unroll 4
      for (int i = 0; i <= j; ++i) visit(i, j, s++);
  };
  const auto element = [&](int i, int64_t l) { return update.row(i)[l * update.step()]; };
  R sums[10];
  // The first term is a plain product rather than one fused onto zero. It exists because
  // is_product has made sure that k > 0.
  for_each_pair([&](int i, int j, int s) { sums[s] = element(i, 0) * element(j, 0); });
  int64_t l = 1;
  if (update.k - 1 >= lanes) {
    V parts[10];
    // The first products must enter the vector sums here, since the reduced parts replace sums[s]
    // afterwards. For k = 10 and four lanes, terms 1 to 8 go through the vectors and term 9
    // through the loop after them.
    for (int s = 0; s < 10; ++s) parts[s] = first_lane<V>(sums[s]);
    for (; l + lanes <= update.k; l += lanes) {
      V rows[4];
      load_four(update, l, rows);
      for_each_pair([&](int i, int j, int s) { parts[s] = fma(rows[i], rows[j], parts[s]); });
    }
    for (int s = 0; s < 10; ++s) sums[s] = sum_halves(parts[s]);
  }
  for (; l < update.k; ++l)
    for_each_pair(
        [&](int i, int j, int s) { sums[s] = fma(element(i, l), element(j, l), sums[s]); });

  for_each_pair([&](int i, int j, int s) {
    // The product is symmetric, so the sum for (i, j) also serves the mirrored place in a lower
    // triangle.
    R& out = update.upper ? update.c[i + j * update.ldc] : update.c[j + i * update.ldc];
    if (is_one(update.beta))
      out = fma(update.alpha, sums[s], out);
    else
      write_sum(sums[s], update.alpha, update.beta, out);
  });
}

// ---- complex symmetric: each block is a product of its own, of which one triangle is used ----

template <class T>
void syrk_complex(const Update<T>& update) {
  constexpr int64_t most = 128;
  if (update.is_nothing()) return;
  if (is_zero(update.alpha)) return update.scale();
  const core::Work<T> work(most * most, 128, std::same_as<T, ComplexFloat> ? "CSYRK" : "ZSYRK");
  // This way out has to come before C is scaled, because product() still carries beta and would
  // apply it a second time.
  if (work.refused()) return gemmt_unpacked(update.uplo(), update.product());
  if (is_zero(update.beta)) update.scale();
  const FullTriangle<T> c{update.c, update.n, update.ldc, update.uplo()};
  if (!is_zero(update.beta) && !is_one(update.beta))
    for (int64_t j = 0; j < c.n; ++j) {
      const Column<T> column = c(j);
      const int64_t rows = column.end - column.begin;
      multiply(rows, update.beta, column.at + column.begin, led_rows<T>(rows, 8));
    }

  const int64_t order = update.transposed && std::same_as<T, ComplexDouble> ? 32 : most;
  for (int64_t first = 0; first < c.n; first += order) {
    const int64_t size = std::min(order, c.n - first);
    // The full square goes to the scratch block with a zero factor, which discards the previous
    // block's values. C itself cannot be the target, as its other triangle must stay as it is.
    update.multiply(first, size, first, size, T{}, work.data, most);
    for (int64_t j = 0; j < size; ++j)
      for (int64_t i = j; i < size; ++i) {
        // The lower half of the scratch block is used in both cases. For an upper triangle its
        // element (5, 2) is added to row first + 2 and column first + 5 of C.
        const int64_t row = first + (update.upper ? j : i), column = first + (update.upper ? i : j);
        update.c[row + column * c.ld] += work.data[i + j * most];
      }
    update.add_beside(first, first + size);
  }
}

// ---- Hermitian ----

// |x|^2 of complex elements.
template <class V>
struct Square {
  Parts<V> x;
};
// The square of the imaginary part is rounded, that of the real part is fused onto it, and the
// result is added to the sum. Fused or not, the steps are the same.
template <bool, class V>
V add_term(V sum, Square<V> s) {
  return sum + fma(s.x.re, s.x.re, s.x.im * s.x.im);
}

// The orders of one triangle, for elements off and on the diagonal. They are template arguments of
// add_square, so the choice costs nothing inside its loops.
struct HermitianOrder {
  SumPlan beside, diagonal;
};
template <class T>
constexpr HermitianOrder even_and_odd = {plan({.lanes = 2, .step = 8}),
                                         plan({.lanes = 2, .step = 8})};
constexpr HermitianOrder lower_order = {plan({.lanes = 4, .step = 8}),
                                        plan({.accumulators = 2, .lanes = 4})},
                         upper_order = {plan({.accumulators = 2, .lanes = 4}),
                                        plan({.accumulators = 2, .lanes = 8})};

// The triangle of a block, by chunks of the depth. The conjugated factor leads in the last terms
// of a chunk, or with lead_first in the others.
template <HermitianOrder order, bool lead_first, class T>
void add_square(const Update<T, true>& update, int64_t first, int64_t size) {
  using R = Real<T>;
  // The panel has room for 16 rows, so `size` must not exceed that; herk_direct passes at most 16
  // or 8.
  constexpr int64_t depth = 48, most = 16;
  T panel[most * depth];
  for (int64_t l = 0; l < update.k; l += depth) {
    const int64_t terms = std::min(depth, update.k - l);
    for (int64_t i = 0; i < size; ++i)
      for (int64_t p = 0; p < terms; ++p)
        panel[i * depth + p] = update.row(first + i, l)[p * update.step()];
    for (int64_t j = 0; j < size; ++j)
      for (int64_t i = update.upper ? 0 : j; i < (update.upper ? j + 1 : size); ++i) {
        T& out = update.c[first + i + (first + j) * update.ldc];
        // x is the factor to be conjugated. Element (i, j) of A * A^H conjugates row j, whereas
        // that of A^H * A conjugates row i of op(A).
        const T *const x = panel + (update.transposed ? i : j) * depth,
                       *const y = panel + (update.transposed ? j : i) * depth;
        if (i == j) {
          const R sum = lane_sum<order.diagonal>(
              terms, R{}, [&]<class V>(int64_t p) { return Square<V>{load_parts<V>(x + p)}; });
          // The diagonal of a Hermitian matrix is real, so its imaginary part is set to zero
          // whatever C held there.
          out = {fma(sum, update.alpha, out.re), 0};
        } else {
          const T sum = lane_sum<order.beside>(terms, T{}, [&]<class V>(int64_t p) {
            const V lead = conj(load<V>(x + p)), other = load<V>(y + p);
            return (lanes<V> > 1) == lead_first ? Factors<V>{lead, other} : Factors<V>{other, lead};
          });
          // The real alpha stands in both parts because each part of the sum is multiplied by it
          // separately.
          out = fma(sum, T{update.alpha, update.alpha}, out);
        }
      }
  }
}

template <class T>
void herk_direct(const Update<T, true>& update) {
  constexpr bool single = std::same_as<T, ComplexFloat>;
  if (update.is_nothing()) return;
  // C is scaled up front since both the blocks and the rectangles beside them are purely added.
  // This also completes the call when there is no product.
  if (!is_one(update.beta)) update.scale();
  if (!update.is_product()) return;
  const int64_t order = single ? 16 : 8;
  for (int64_t first = 0; first < update.n; first += order) {
    const int64_t size = std::min(order, update.n - first);
    if (!single || !update.transposed)
      add_square<even_and_odd<T>, false>(update, first, size);
    else if constexpr (single)
      update.upper ? add_square<upper_order, true>(update, first, size)
                   : add_square<lower_order, false>(update, first, size);
    update.add_beside(first, first + size);
  }
}

}  // namespace
}  // namespace qel

// For n < 1 the call returns before the other arguments are read. A letter other than 'U' means
// the lower triangle, and one other than 'N' the transposed form.
#define DIRECT(name, T, hermitian, run)                                                           \
  QEL_EXPORT void qel_blas_avx2_##name(                                                           \
      const char* uplo, const char* trans, const int64_t* n, const int64_t* k,                    \
      const qel::ScalarOf<T, hermitian>* alpha, const T* a, const int64_t* lda,                   \
      const qel::ScalarOf<T, hermitian>* beta, T* c, const int64_t* ldc) {                        \
    if (*n > 0)                                                                                   \
      qel::run(qel::Update<T, hermitian>{qel::same_letter(*uplo, 'U'),                            \
                                         !qel::same_letter(*trans, 'N'), *n, *k, *alpha, a, *lda, \
                                         *beta, c, *ldc});                                        \
  }
#define REAL(p, T) DIRECT(p##syrk_pst, T, false, syrk_real) DIRECT(p##syrk_4k, T, false, syrk_four)
#define COMPLEX(p, T) \
  DIRECT(p##syrk_pst, T, false, syrk_complex) DIRECT(p##herk_pst, T, true, herk_direct)
QEL_FOR_SD(REAL)
QEL_FOR_CZ(COMPLEX)
