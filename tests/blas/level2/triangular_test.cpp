#include "kernel_api/level2.hpp"
#include "tests/blas/level2/support.hpp"
#include "tests/blas/triangles.hpp"

namespace qel::test {
namespace {

QEL_ROUTINE(trmv, qel_blas_avx2_x, trmv)
QEL_ROUTINE(trmv_part, qel_blas_avx2_x, trmv_in_thread)
QEL_ROUTINE(trsv, qel_blas_avx2_x, trsv)

template <class T>
class Triangular : public testing::Test {};
TYPED_TEST_SUITE(Triangular, Precisions);

template <class T>
struct Triangle {
  char uplo, trans, diag;
  Options o{Side::left, decode_uplo(uplo), decode_op(trans, Op::conjugate_transpose),
            decode_diag(diag)};
  Matrix<T> a;
  Triangle(char uplo, char trans, char diag, int64_t n, Random random)
      : uplo(uplo), trans(trans), diag(diag), a(triangle<T>(o, n, random)) {}
  bool upper() const { return o.uplo == Uplo::upper; }
  std::vector<Sum<T>> times(const Vector<T>& x) const {
    std::vector<Sum<T>> product(x.n);
    for (int64_t i = 0; i < x.n; ++i)
      for (int64_t j = 0; j < x.n; ++j) product[i].add(element(o, a, i, j) * wide(x[j]));
    return product;
  }
};

template <class T, class Work>
void for_triangles(int64_t n, Work work) {
  for (char uplo : {'U', 'l'})
    for (char trans : {'n', 'T', 'C'})
      for (char diag : {'N', 'u'}) work(Triangle<T>(uplo, trans, diag, n, Random(n)));
}
template <class T>
std::string name(const Triangle<T>& a, int64_t inc) {
  return std::string{a.uplo, a.trans, a.diag} + " n=" + std::to_string(a.a.cols) +
         " inc=" + std::to_string(inc);
}

TYPED_TEST(Triangular, products_and_solutions) {
  using T = TypeParam;
  Random random;
  for (int64_t n : {0, 1, 2, 3, 4, 5, 6, 7, 8, 15, 31, 32, 33, 47, 64, 65, 100})
    for (int64_t inc : {1, 2, -1, -3})
      for_triangles<T>(n, [&](const Triangle<T>& a) {
        Vector<T> x(n, inc, random);
        const std::vector<Sum<T>> product = a.times(x);
        Vector<T> solution = x;
        trmv<T>(a.uplo, a.trans, a.diag, n, a.a.data(), a.a.ld, x.data(), inc);
        expect_close(x, product, n, "product " + name(a, inc));

        // op(A) times the solution gives back what it was found for.
        const Vector<T> right_side = solution;
        trsv<T>(a.uplo, a.trans, a.diag, n, a.a.data(), a.a.ld, solution.data(), inc);
        expect_close(right_side, a.times(solution), n, "solution " + name(a, inc));
      });
}

TYPED_TEST(Triangular, parts_make_the_whole_product) {
  using T = TypeParam;
  const int64_t n = 150, ends[] = {0, 70, 71, 150};
  Random random;
  for (int64_t inc : {1, -2})
    for_triangles<T>(n, [&](const Triangle<T>& a) {
      const Vector<T> x(n, inc, random);
      Vector<T> incoming(n, 1);
      for (int64_t i = 0; i < n; ++i) incoming[i] = x[i];
      const bool plain = decode_op(a.trans, Op::transpose) == Op::none;
      for (int p = 0; p < 3; ++p) {
        const int64_t begin = ends[p], end = ends[p + 1];
        Vector<T> part(end - begin, inc);
        for (int64_t i = begin; i < end; ++i) part[i - begin] = x[i];
        // The part sees the triangle from its first element on, or up to its last one.
        const bool onwards = a.upper() == plain;
        const int64_t first = onwards ? begin : 0, size = (onwards ? n : end) - first;
        const T* const from = &a.a(plain ? begin : first, plain ? first : begin);
        trmv_part<T>(a.uplo, a.trans, a.diag, size, from, a.a.ld, part.data(), inc, end - begin,
                     &incoming[first]);
        const std::vector<Sum<T>> all = a.times(x);
        expect_close(part, {all.begin() + begin, all.begin() + end}, n,
                     "part " + std::to_string(p) + ' ' + name(a, inc));
      }
    });
}

// 2^60 in one row and -2^60 in another cancel; a 1 that meets either of them before is lost. What
// is left tells which rows were added up together.
TEST(TrsvOrder, a_transposed_solution_sums_lane_by_lane) {
  const struct {
    int64_t n, inc, big, one, minus_big;
    double left;
  } probes[] = {
      {18, 1, 0, 4, 8, 1}, {18, 1, 0, 8, 4, 0},  // the first of a pair: two sums of four lanes
      {17, 1, 0, 8, 4, 1}, {17, 1, 0, 1, 4, 1},  // a last one alone: four sums
      {17, 2, 0, 8, 2, 0}, {17, 2, 0, 4, 2, 1},  // beside a strided vector: four sums of two lanes
  };
  for (const auto& p : probes) {
    Matrix<double> a(p.n, p.n, p.n, 0);
    const int64_t j = 16;
    a(p.big, j) = 0x1p60, a(p.minus_big, j) = -0x1p60, a(p.one, j) = 1;
    Vector<double> x(p.n, p.inc);
    for (int64_t i = 0; i < p.n; ++i) x[i] = i == j ? 0 : 1;
    call(qel_blas_avx2_xdtrsv, 'U', 'T', 'U', p.n, a.data(), p.n, x.data(), p.inc);
    EXPECT_EQ(x[j], -p.left) << p.n << ' ' << p.inc << ": " << p.big << ',' << p.one << ','
                             << p.minus_big;
  }
}

// The same for the first row of a product, to which three neighbouring columns add 2^60, -2^60 and
// 1. They belong to the group of columns with the diagonal, or to the one beside it.
TEST(TrmvOrder, depends_on_the_stride) {
  const struct {
    int64_t inc, column;
    double left;
  } probes[] = {{1, 0, 0}, {2, 0, 1}, {1, 4, 1}, {2, 4, 0}};
  for (const auto& p : probes) {
    const int64_t n = 8;
    Matrix<double> a(n, n, n, 0);
    a(0, p.column) = 0x1p60, a(0, p.column + 1) = -0x1p60, a(0, p.column + 2) = 1;
    Vector<double> x(n, p.inc);
    for (int64_t i = 0; i < n; ++i) x[i] = 1;
    call(qel_blas_avx2_xdtrmv, 'U', 'N', 'N', n, a.data(), n, x.data(), p.inc);
    EXPECT_EQ(x[0], p.left) << p.inc << ' ' << p.column;
  }
}

}  // namespace
}  // namespace qel::test
