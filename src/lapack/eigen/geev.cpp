// Eigenvalues and vectors of small general matrices: balanced and reduced in geev_hessenberg.hpp,
// made triangular in geev_schur.hpp, with vectors from geev_vectors.hpp.

#include "base/options.hpp"
#include "core_api/errors.hpp"
#include "kernel_api/eigen.hpp"
#include "lapack/eigen/geev_vectors.hpp"

using namespace qel;
using namespace qel::lapack;
using namespace qel::lapack::dgeev_small;

namespace {

// The largest size of an element; NaN if there is one.
double lange(int64_t n, Matrix a) {
  double largest = 0;
  for (int64_t j = 0; j < n; ++j) {
    const double size = extreme_magnitude<Extreme::largest>(n, a[j]);
    if (size > largest || size != size) largest = size;
  }
  return largest;
}

// Eigenvalues and, for the sides that have an array, eigenvectors of a finite matrix. `work` takes
// 3 * n elements, and 4 * n with vectors. Returns 0 or the row, from 1, where the iteration got
// stuck; `window` is what the balancing left to it.
int64_t geev(int64_t n, Matrix a, double* wr, double* wi, Matrix vl, Matrix vr, double* work,
             Window& window) {
  double *const record = work, *const tau = work + n, *const scratch = work + 2 * n;
  window = gebal(n, a, record);
  std::fill_n(tau, n - 1, 0.0);
  gehrd(n, window, a, tau, scratch);

  const bool with_vectors = vl.first || vr.first;
  const Matrix schur = vl.first ? vl : vr;
  if (with_vectors) {
    for (int64_t j = 0; j < n; ++j) std::copy(a[j] + j, a[j] + n, schur[j] + j);
    orghr(n, window, schur, tau);
  }
  const int64_t info = Hseqr(with_vectors, n, window, a, wr, wi, schur).run();
  if (vl.first && vr.first)
    for (int64_t j = 0; j < n; ++j) std::copy_n(vl[j], n, vr[j]);
  if (info != 0 || !with_vectors) return info;

  const Trevc vectors(n, a, work + n);
  if (vr.first) vectors.right(vr);
  if (vl.first) vectors.left(vl);
  for (const Side side : {Side::left, Side::right})
    if (const Matrix v = side == Side::left ? vl : vr; v.first) {
      gebak(side, n, window, record, v);
      normalize(n, v, wi, work + n);
    }
  return 0;
}

// The same for any matrix: one with very large or very small elements is scaled on the way.
int64_t geev_scaled(int64_t n, Matrix a, double* wr, double* wi, Matrix vl, Matrix vr,
                    double* work) {
  const double size = lange(n, a);
  if (!std::isfinite(size)) {
    const int64_t position = 3;
    core::qel_serv_xerbla("DGEBAL", &position, 6);
    std::fill_n(wr, n, std::numeric_limits<double>::quiet_NaN());
    std::fill_n(wi, n, std::numeric_limits<double>::quiet_NaN());
    return n;
  }
  constexpr double least = 0x1p-459, most = 0x1p459;
  const double wanted = size == 0 ? size : std::clamp(size, least, most);
  const auto rescale = [](double from, double to, int64_t rows, int64_t columns, Matrix x) {
    if (from == to) return;
    lascl(from, to, [&](double factor) {
      for (int64_t j = 0; j < columns; ++j) scale_by(factor, rows, x[j]);
    });
  };
  rescale(size, wanted, n, n, a);
  Window window;
  const int64_t info = geev(n, a, wr, wi, vl, vr, work, window);
  for (double* w : {wr, wi}) {
    rescale(wanted, size, n - info, 1, {w + info, n});
    if (info > 0) rescale(wanted, size, window.begin, 1, {w, n});
  }
  return info;
}

}  // namespace

QEL_EXPORT void qel_lapack_ps_avx2_dgeev_small(const char* jobvl, const char* jobvr,
                                               const int64_t* n, double* a, const int64_t* lda,
                                               double* wr, double* wi, double* vl,
                                               const int64_t* ldvl, double* vr, const int64_t* ldvr,
                                               double* work, const int64_t* lwork, int64_t* info) {
  const bool wants_left = same_letter(*jobvl, 'V'), wants_right = same_letter(*jobvr, 'V');
  const int64_t least = (wants_left || wants_right ? 4 : 3) * *n;
  *info = 0;
  if (*lwork < least) {
    work[0] = static_cast<double>(least);
    if (*lwork == -1) return;
    const int64_t position = 13;
    *info = -position;
    return core::qel_serv_xerbla("DGEEV", &position, 5);
  }
  if (*n > 0)
    *info = geev_scaled(*n, {a, *lda}, wr, wi, {wants_left ? vl : nullptr, *ldvl},
                        {wants_right ? vr : nullptr, *ldvr}, work);
}
