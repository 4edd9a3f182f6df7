#pragma once

// The blocked loop of all operations that multiply packed panels, and the drivers around it.

#include <algorithm>

#include "core_api/memory.hpp"
#include "kernel_api/gemm_records.hpp"

namespace qel {

// The panel memory of one call, released at its end.
template <class Bufs>
class Panels {
 public:
  explicit Panels(const Bufs& plan) : bufs(plan) { bufs.get(&bufs); }
  ~Panels() { bufs.free(&bufs); }
  Panels(const Panels&) = delete;
  Bufs bufs;
};

// C := alpha * A * B + beta * C with beta 0 or 1, where A and B stand for op(A) and op(B), block by
// block through the routines of `info`. d places the diagonal in C, for operations on a triangle.
// With `a_is_packed`, `bufs` holds all of A, and the depth is not cut.
template <class T>
void multiply_blocks(T alpha, const GemmMatDesc& a, const GemmMatDesc& b, T beta,
                     const GemmMatDesc& c, int64_t d, const gemm_bufs& bufs,
                     const kernel_info<T>& info, bool a_is_packed) {
  const T one{1};
  const int64_t m = c.rows, n = c.cols, k = a.cols;
  const int64_t mb = a_is_packed ? m : bufs.mb, kb = a_is_packed ? k : bufs.kb, nb = bufs.nb;
  GemmMatDesc a_panel = bufs.a_panel, b_panel = bufs.b_panel;
  for (int64_t i0 = 0; i0 < m; i0 += mb) {
    const int64_t i1 = std::min(i0 + mb, m);
    for (int64_t p = 0; p < k; p += kb) {
      const int64_t depth = std::min(kb, k - p);
      const T into = p ? one : beta;
      for (int64_t j = 0; j < n; j += nb) {
        const int64_t columns = std::min(nb, n - j), below_column = p - j;
        const GemmMatDesc b_block = part(b, p, j, depth, columns);
        info.pack_b(&b_block, &b_panel, &one, &below_column);

        // The first columns meet A strip by strip, each just packed and still in the cache. When
        // there are no others, the strips all go to the same place.
        const bool pack_a = j == 0 && !a_is_packed;
        const int64_t strip = pack_a ? tile_rows<T> : i1 - i0;
        for (int64_t i = i0; i < i1; i += strip) {
          const int64_t rows = std::min(strip, i1 - i), right_of_row = p - i;
          const int64_t place = columns == n ? 0 : (i - i0) * depth;
          a_panel.base = static_cast<T*>(bufs.a_panel.base) + place;
          a_panel.rows = depth;
          a_panel.cols = rows;
          if (pack_a) {
            const GemmMatDesc a_block = part(a, i, p, rows, depth);
            info.pack_a(&a_block, &a_panel, &alpha, &right_of_row);
          }
          const GemmMatDesc c_block = part(c, i, j, rows, columns);
          const int64_t diagonal = d + i - j;
          info.multiply(&one, &a_panel, &b_panel, &into, &c_block, &diagonal);
        }
      }
    }
  }
}

// Scales C by a beta that is neither 0 nor 1, or clears it when no product will, and multiplies.
// `given` holds a packed A, or is null. Returns 2 without memory; C is then scaled, and op->beta
// says by how much it still has to be.
template <class T, class Scale>
int32_t scale_and_multiply(GemmOpDesc<T>* op, const GemmMatDesc& a, const GemmMatDesc& b,
                           const GemmMatDesc& c, int64_t d, const gemm_bufs* given,
                           const kernel_info<T>& info, const Scale& scale) {
  if (c.rows < 1 || c.cols < 1) return 0;
  const bool nothing_to_add = a.cols < 1 || is_zero(op->alpha);
  if (!is_one(op->beta) && (nothing_to_add || !is_zero(op->beta))) {
    scale(&op->beta);
    op->beta = T{1};
  }
  if (nothing_to_add) return 0;

  if (given) {
    if (!core::usable(given->raw, info.name)) return 2;
    multiply_blocks(op->alpha, a, b, op->beta, c, d, *given, info, true);
    return 0;
  }
  gemm_bufs plan;
  initialize_buffers<T>(&a, &b, &info.blocking, &plan);
  plan.mode = gemm_bufs::both;
  const Panels panels(plan);
  if (!core::usable(panels.bufs.raw, info.name)) return 2;
  multiply_blocks(op->alpha, a, b, op->beta, c, d, panels.bufs, info, false);
  return 0;
}

// GEMM, SYMM and HEMM. `bufs` matters only to the form with a packed A.
template <class T, bool a_is_packed>
int32_t gemm_driver(GemmOpDesc<T>* op, const GemmMatDesc* a, const GemmMatDesc* b,
                    const GemmMatDesc* c, gemm_bufs* bufs, const kernel_info<T>* info) {
  GemmMatDesc left = *a, right = *b;
  if (op->op == Operation::symm || op->op == Operation::hemm) {
    if (op->side)
      std::swap(left, right);
    else
      left.addr = blas_mat_desc_addr_t;
  }
  const int32_t status = scale_and_multiply(op, left, right, *c, 0, a_is_packed ? bufs : nullptr,
                                            *info, [&](const T* beta) { info->scale(c, beta); });
  return status ? info->fallback(op, a, b, c) : 0;
}

// The same on one triangle of C, for SYRK, HERK, SYR2K, HER2K and GEMMT.
template <class T, bool a_is_packed>
int32_t triangle_driver(GemmOpDesc<T>* op, const GemmMatDesc* a, const GemmMatDesc* b,
                        const GemmMatDesc* c, const int64_t* d, gemm_bufs* bufs,
                        const kernel_info<T>* info) {
  GemmOpDesc<T> left = *op;
  const int32_t status =
      scale_and_multiply(&left, *a, *b, *c, *d, a_is_packed ? bufs : nullptr, *info,
                         [&](const T* beta) { info->scale_triangle(c, beta, d); });
  if (status) op->beta = left.beta;  // for the caller's slower path
  return status;
}

}  // namespace qel
