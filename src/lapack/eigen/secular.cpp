// The last step of the divide-and-conquer SVD: roots of the secular equation, from secular.hpp, and
// the vectors that belong to them.

#include "lapack/eigen/secular.hpp"

#include "blas/level1/norm.hpp"
#include "blas/level1/scal.hpp"
#include "core_api/blas.hpp"
#include "core_api/errors.hpp"
#include "kernel_api/eigen.hpp"

using namespace qel;
using namespace qel::lapack;

namespace {

// The merge step: two halves of nl and nr rows and one row between them become one problem. The
// positions of the secular problem are sorted into the row between and three groups, which enter
// the upper half, the lower half, and both.
template <class R>
struct Merge {
  int64_t nl, nr, sqre, k;
  Columns<R> q, u;
  Columns<const R> u2;
  Columns<R> vt, vt2;
  const int64_t *idxc, *ctot;

  int64_t rows() const { return nl + nr + 1; }
  int64_t columns() const { return rows() + sqre; }

  int64_t wrong_argument() const {
    const int64_t n = rows(), m = columns();
    if (k < 1 || k > n) return 4;
    if (q.ld < k) return 7;
    if (u.ld < n) return 10;
    if (u2.ld < n) return 12;
    if (vt.ld < m) return 14;
    if (vt2.ld < m) return 16;
    return nl < 1 ? 1 : nr < 1 ? 2 : sqre != 0 && sqre != 1 ? 3 : 0;
  }

  void single_root(const R* z, R* d) const {
    d[0] = std::abs(z[0]);
    for (int64_t j = 0; j < columns(); ++j) vt[j][0] = vt2[j][0];
    for (int64_t i = 0; i < rows(); ++i) u[0][i] = z[0] > 0 ? u2[0][i] : -u2[0][i];
  }

  // Leaves dsigma - d(j) in column j of u and dsigma + d(j) in column j of vt.
  int64_t find_roots(const R* dsigma, R* z, R* d) const {
    const R norm = nrm2(k, z, 1);
    lascl(norm, R{1}, [&](R factor) { scal(k, factor, z, 1); });
    for (int64_t j = 0; j < k; ++j)
      if (const int64_t info = lasd4(k, j, dsigma, z, u[j], norm * norm, d[j], vt[j])) return info;
    return 0;
  }

  // The weights for which the computed roots are exact, for lanes<V> poles from i on. Vectors made
  // from these come out orthogonal however close the roots are.
  template <class V>
  void rebuild_weights(int64_t i, const R* dsigma, const R* sign, R* z) const {
    const V own = load<V>(dsigma + i);
    const auto distances = [&](int64_t j) { return load<V>(u[j] + i) * load<V>(vt[j] + i); };
    V product = distances(k - 1);
    const auto take = [&](int64_t j, V pole) {
      product = product * (distances(j) / (own - pole) / (own + pole));
    };
    // Every pole but the own one in turn; in between some lanes have passed theirs.
    constexpr int width = lanes<V>;
    for (int64_t j = 0; j < i; ++j) take(j, splat<V>(dsigma[j]));
    for (int64_t j = i; j < i + width - 1; ++j) {
      R poles[width];
      for (int l = 0; l < width; ++l) poles[l] = dsigma[j < i + l ? j : j + 1];
      take(j, load<V>(poles));
    }
    for (int64_t j = i + width - 1; j < k - 1; ++j) take(j, splat<V>(dsigma[j + 1]));
    R squares[width];
    store(squares, product);
    for (int l = 0; l < width; ++l) {
      const R root = std::sqrt(std::abs(squares[l]));
      z[i + l] = sign[i + l] < 0 && root > 0 ? -root : root;
    }
  }

  // Vectors of the secular problem, right ones in the columns of vt and left ones in those of u.
  void form_vectors(const R* dsigma, const R* z) const {
    for (int64_t i = 0; i < k; ++i) {
      R *const left = u[i], *const right = vt[i];
      for (int64_t j = 0; j < k; ++j) {
        right[j] = z[j] / left[j] / right[j];
        left[j] = dsigma[j] * right[j];
      }
      left[0] = -1;
    }
  }

  // Brings a vector to the norm 1 and its elements into the order of the groups.
  void sort_unit_vector(R* x, R* sorted, int64_t stride) const {
    const R norm = nrm2(k, x, 1);
    for (int64_t j = 0; j < k; ++j) x[j] /= norm;
    sorted[0] = x[0];
    for (int64_t j = 1; j < k; ++j) sorted[j * stride] = x[idxc[j] - 1];
  }

  template <class Gemm>
  void left_vectors(const Gemm& gemm) const {
    for (int64_t i = 0; i < k; ++i) sort_unit_vector(u[i], q[i], 1);
    const auto multiply = [&](int64_t row, int64_t rows, int64_t from, int64_t inner, R beta) {
      gemm(rows, k, inner, u2[from] + row, u2.ld, q[0] + from, q.ld, beta, u[0] + row, u.ld);
    };
    if (k == 2) return multiply(0, rows(), 0, k, 0);
    const int64_t lower = 1 + ctot[0], both = lower + ctot[1];
    if (ctot[0] > 0) multiply(0, nl, 1, ctot[0], 0);
    if (ctot[2] > 0) multiply(0, nl, both, ctot[2], ctot[0] > 0);
    for (int64_t j = 0; j < k; ++j) {
      if (ctot[0] <= 0 && ctot[2] <= 0) std::copy_n(u2[j], nl, u[j]);
      u[j][nl] = q[j][0];
    }
    multiply(nl + 1, nr, lower, ctot[1] + ctot[2], 0);
  }

  template <class Gemm>
  void right_vectors(const Gemm& gemm) const {
    for (int64_t i = 0; i < k; ++i) sort_unit_vector(vt[i], q[0] + i, q.ld);
    const auto multiply = [&](int64_t column, int64_t columns, int64_t from, int64_t inner,
                              R beta) {
      gemm(k, columns, inner, q[from], q.ld, vt2[column] + from, vt2.ld, beta, vt[column], vt.ld);
    };
    if (k == 2) return multiply(0, columns(), 0, k, 0);
    const int64_t between = ctot[0], both = 1 + ctot[0] + ctot[1];
    multiply(0, nl + 1, 0, 1 + ctot[0], 0);
    if (both < vt2.ld) multiply(0, nl + 1, both, ctot[2], 1);
    // The row between joins the groups of the lower half.
    if (between > 0) {
      std::copy_n(q[0], k, q[between]);
      for (int64_t j = nl + 1; j < columns(); ++j) vt2[j][between] = vt2[j][0];
    }
    multiply(nl + 1, nr + sqre, between, 1 + ctot[1] + ctot[2], 0);
  }

  template <class Gemm>
  int64_t solve(const Gemm& gemm, const R* dsigma, R* z, R* d) const {
    if (k == 1) return single_root(z, d), 0;
    R* const sign = q[0];
    std::copy_n(z, k, sign);
    if (const int64_t info = find_roots(dsigma, z, d)) return info;
    using V = Vec<R>;
    int64_t i = 0;
    for (; i + V::lanes <= k; i += V::lanes) rebuild_weights<V>(i, dsigma, sign, z);
    for (; i < k; ++i) rebuild_weights<R>(i, dsigma, sign, z);
    form_vectors(dsigma, z);
    left_vectors(gemm);
    right_vectors(gemm);
    return 0;
  }
};

}  // namespace

#define SECULAR(p, T, P)                                                                         \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##lasd4(const int64_t* n, const int64_t* i, const T* d,  \
                                                const T* z, T* delta, const T* rho, T* sigma,    \
                                                T* work, int64_t* info) {                        \
    *info = lasd4(*n, *i - 1, d, z, delta, *rho, *sigma, work);                                  \
  }                                                                                              \
  QEL_EXPORT void qel_lapack_ps_avx2_##p##lasd3(                                                 \
      const int64_t* nl, const int64_t* nr, const int64_t* sqre, const int64_t* k, T* d, T* q,   \
      const int64_t* ldq, T* dsigma, T* u, const int64_t* ldu, const T* u2, const int64_t* ldu2, \
      T* vt, const int64_t* ldvt, T* vt2, const int64_t* ldvt2, const int64_t* idxc,             \
      const int64_t* ctot, T* z, int64_t* info) {                                                \
    const Merge<T> merge{*nl,         *nr,         *sqre,         *k,   {q, *ldq}, {u, *ldu},    \
                         {u2, *ldu2}, {vt, *ldvt}, {vt2, *ldvt2}, idxc, ctot};                   \
    const int64_t wrong = merge.wrong_argument();                                                \
    *info = -wrong;                                                                              \
    if (wrong) return core::qel_serv_xerbla(P "LASD3", &wrong, 6);                               \
    const auto gemm = [](int64_t m, int64_t n, int64_t k, const T* a, int64_t lda, const T* b,   \
                         int64_t ldb, T beta, T* c, int64_t ldc) {                               \
      const T one = 1;                                                                           \
      core::qel_blas_##p##gemm("N", "N", &m, &n, &k, &one, a, &lda, b, &ldb, &beta, c, &ldc);    \
    };                                                                                           \
    *info = merge.solve(gemm, dsigma, z, d);                                                     \
  }
SECULAR(s, float, "S")
SECULAR(d, double, "D")
