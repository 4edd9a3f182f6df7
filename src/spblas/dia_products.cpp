// y += alpha * op(A) * x for a matrix stored by diagonals, with one vector or many columns.
// Exports call multiply(), which makes a list of the diagonals of op(A); add_by_tiles() hands it to
// add_diagonals() of diagonals.hpp in the right order.

#include "spblas/diagonals.hpp"

namespace qel::spblas {
namespace {

template <class T, class Int>
struct Dia {
  const T* value;
  int64_t ld;
  const Int* distance;
  int64_t count;
};

// Calls add(diagonal, mirrored) for those of op(A) that stored diagonal g gives: none, one, or one
// on each side. Then the direct one comes first; with many columns the lower one does.
template <class T, class Int, class Add>
inline void expand(const Variant& v, bool many, T alpha, const Dia<T, Int>& a, int64_t g,
                   const Add& add) {
  const bool hermitian = v.shape == Shape::hermitian;
  const bool antisymmetric = v.shape == Shape::antisymmetric;
  const bool both = hermitian || antisymmetric || v.shape == Shape::symmetric;
  const bool transposed = v.op == Op::transpose ? !hermitian : is_transposed(v.op) && !both;
  const int64_t d = a.distance[g], side = v.upper != (antisymmetric && transposed) ? -d : d;
  if (v.shape == Shape::diagonal && d != 0) return;
  if (both || v.shape == Shape::triangular)
    if (side > 0 || (d == 0 && (v.unit || antisymmetric))) return;
  const T* const value = a.value + g * a.ld;
  const bool conjugated = is_conjugated(v.op) || (hermitian && v.op == Op::transpose && d != 0);
  Diagonal<T> direct{d, value, conjugated, alpha}, mirror{-d, value - d, conjugated, alpha};
  if (transposed) std::swap(direct, mirror);
  mirror.conjugated ^= hermitian;
  if (antisymmetric) mirror.factor = -alpha;
  const bool twice = both && d != 0, lower_first = many && mirror.distance < 0;
  if (twice && lower_first) add(mirror, true);
  add(direct, false);
  if (twice && !lower_first) add(mirror, true);
}

// Terms come by tiles of the stored matrix, and within a tile in the order of storage. The last
// tiles take what is left.
constexpr int64_t tile_rows = 20000, tile_columns = 5000;
constexpr int64_t tile_number(int64_t i, int64_t n, int64_t size) {
  return std::min(i / size, std::max<int64_t>(n / size, 1) - 1);
}

template <class T>
struct Ranked : Diagonal<T> {
  bool mirrored;  // stored at (i + distance, i)
  int place;
  int64_t rank = 0, until = 0;  // among the terms of a row, and the row where that ends

  static constexpr int most = 64;
  void find(int64_t i, int64_t m, int64_t k) {
    const int64_t row = mirrored ? i + this->distance : i,
                  column = mirrored ? i : i + this->distance;
    rank = until = INT64_MAX;  // outside the matrix
    if (row < 0 || column < 0) {
      until = i - std::min(row, column);
    } else if (row < m && column < k) {
      const int64_t tile = tile_number(row, m, tile_rows) * (k / tile_columns + 1) +
                           tile_number(column, k, tile_columns);
      rank = tile * most + place;
      until = i + std::min({m - row, k - column, tile_rows - row % tile_rows,
                            tile_columns - column % tile_columns});
    }
  }
};

// So many diagonals have an element in a row, and their ranks hold until another one.
struct RowTerms {
  int count;
  int64_t until;
};
template <class T>
RowTerms rank_terms(int64_t i, int64_t m, int64_t k, Ranked<T>* diagonals, int count) {
  RowTerms row{0, INT64_MAX};
  for (Ranked<T>* d = diagonals; d != diagonals + count; ++d) {
    if (d->until <= i) d->find(i, m, k);
    row.count += d->rank != INT64_MAX;
    row.until = std::min(row.until, d->until);
  }
  return row;
}

// Rows go together as long as they have the same terms in the same order, and fit the caches.
template <Terms terms, class T>
void add_by_tiles(int64_t m, int64_t k, Ranked<T>* diagonals, int count, DenseColumns<const T> x,
                  DenseColumns<T> y) {
  const int64_t together = y.count > 1 ? 1024 : 16384, rows = std::max(m, k);
  RowTerms next = rank_terms(0, m, k, diagonals, count);
  for (int64_t begin = 0, end; begin < rows; begin = end) {
    for (int g = 1; g < count; ++g)  // few change their places
      for (int to = g; to > 0 && diagonals[to].rank < diagonals[to - 1].rank; --to)
        std::swap(diagonals[to], diagonals[to - 1]);
    const int inside = next.count;
    const int64_t limit = std::min(rows, (begin / together + 1) * together);
    do {
      end = std::min(next.until, limit);
      next = rank_terms(end, m, k, diagonals, count);
    } while (end < limit && next.count == inside &&
             std::ranges::is_sorted(diagonals, diagonals + count, {}, &Ranked<T>::rank));
    Diagonal<T> batch[8];
    for (int g = 0, n; g < inside; g += n) {
      n = std::min(8, inside - g);
      std::copy_n(diagonals + g, n, batch);
      add_diagonals<terms>(begin, end, false, batch, n, x, y);
    }
  }
}

template <class T, class Int>
[[gnu::noinline]] void multiply(Variant v, bool many, int64_t m, int64_t k, T alpha,
                                const Dia<T, Int>& a, DenseColumns<const T> x, DenseColumns<T> y) {
  if (v.unit)
    for (int64_t j = 0; j < y.count; ++j) add_identity(m, alpha, x.at + j * x.ld, y.at + j * y.ld);
  if (m < 1 || k < 1) return;
  constexpr bool single_complex = std::same_as<T, ComplexFloat>;
  Ranked<T> diagonals[Ranked<T>::most];
  int count = 0;
  const int64_t rows = std::max(m, k);
  // Beside few columns the processor follows x by itself.
  const int64_t line = y.count * sizeof(T);
  const bool far = line >= 64 && rows * line > 4 << 20;
  const auto add = [&](auto value_leads) {
    (far ? add_by_tiles<Terms{true, value_leads, true}, T>
         : add_by_tiles<Terms{true, value_leads, false}, T>)(m, k, diagonals, count, x, y);
  };
  const auto flush = [&] {
    if (single_complex && many)
      add(Constant<single_complex>{});
    else
      add(std::false_type{});
    count = 0;
  };
  for (int64_t g = 0; g < a.count; ++g)
    if (-rows < a.distance[g] && a.distance[g] < rows)
      expand(v, many, alpha, a, g, [&](const Diagonal<T>& d, bool mirrored) {
        diagonals[count] = {d, mirrored, count};
        if (++count == Ranked<T>::most) flush();
      });
  flush();
}

// Diagonal matrices with one vector: alpha meets x first.
template <class T, class Int>
void multiply_diagonal(bool conjugated, int64_t m, T alpha, const Dia<T, Int>& a, const T* x,
                       T* y) {
  for (int64_t g = 0; g < a.count; ++g)
    if (a.distance[g] == 0)
      map(
          m,
          [=]<class V>(V& y, const V& x, const V& value) {
            y = add_product<true>(y, conjugated ? conj(value) : value, scaled(x, splat<V>(alpha)));
          },
          Strided<T>{y, 1}, Strided<const T>{x, 1}, Strided<const T>{a.value + g * a.ld, 1});
}

}  // namespace
}  // namespace qel::spblas

#define ONE(name, build, Int, p, T)                                                   \
  QEL_EXPORT void build##p##dia##name##__mvout_par(QEL_DIA_MVOUT_PAR(T, Int)) {       \
    qel::spblas::multiply<T, Int>(qel::spblas::variant(#name), false, *m, *k, *alpha, \
                                  {val, *ld, dist, *ndiag}, {x, 0, 1}, {y, 0, 1});    \
  }
#define COLUMNS(name, k, build, Int, p, T)                                           \
  QEL_EXPORT void build##p##dia##name##__mmout_par(QEL_DIA_MMOUT_PAR(T, Int)) {      \
    const int64_t n = int64_t{*last} - *first + 1, j = int64_t{*first} - 1;          \
    qel::spblas::multiply<T, Int>(qel::spblas::variant(#name), true, *m, *k, *alpha, \
                                  {val, *ld, dist, *ndiag}, {b + j * *ldb, *ldb, n}, \
                                  {c + j * *ldc, *ldc, n});                          \
  }
#define MANY(name, ...) COLUMNS(name, k, __VA_ARGS__)
#define DIAGONAL(name, build, Int, p, T)                                                           \
  QEL_EXPORT void build##p##dia##name##__mvout_par(QEL_DIA_MVOUT_PAR(T, Int)) {                    \
    qel::spblas::multiply_diagonal<T, Int>(qel::is_conjugated(qel::spblas::variant(#name).op), *m, \
                                           *alpha, {val, *ld, dist, *ndiag}, x, y);                \
  }                                                                                                \
  COLUMNS(name, m, build, Int, p, T)
#define STRICT(M, name, ...) M(1##name##l_f, __VA_ARGS__) M(1##name##u_f, __VA_ARGS__)
#define TRIANGLES(M, name, ...) \
  M(1##name##lnf, __VA_ARGS__)  \
  M(1##name##luf, __VA_ARGS__) M(1##name##unf, __VA_ARGS__) M(1##name##uuf, __VA_ARGS__)
#define REAL(M, ...)            \
  M(1ng__f, __VA_ARGS__)        \
  M(1tg__f, __VA_ARGS__)        \
  TRIANGLES(M, nt, __VA_ARGS__) \
  TRIANGLES(M, tt, __VA_ARGS__) TRIANGLES(M, ns, __VA_ARGS__) STRICT(M, na, __VA_ARGS__)
#define COMPLEX(M, ...)         \
  M(1cg__f, __VA_ARGS__)        \
  TRIANGLES(M, ct, __VA_ARGS__) \
  TRIANGLES(M, cs, __VA_ARGS__) \
  TRIANGLES(M, nh, __VA_ARGS__) TRIANGLES(M, th, __VA_ARGS__) STRICT(M, ca, __VA_ARGS__)
#define ALL(...)         \
  REAL(ONE, __VA_ARGS__) \
  REAL(MANY, __VA_ARGS__) STRICT(MANY, ta, __VA_ARGS__) DIAGONAL(1nd_nf, __VA_ARGS__)
#define ALL_COMPLEX(...) \
  COMPLEX(ONE, __VA_ARGS__) COMPLEX(MANY, __VA_ARGS__) DIAGONAL(1cd_nf, __VA_ARGS__)
QEL_SPBLAS_SDCZ(ALL)
QEL_SPBLAS_CZ(ALL_COMPLEX)
