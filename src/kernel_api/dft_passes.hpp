#pragma once

// Parts of transforms, for callers that go through the dimensions of a committed descriptor
// themselves. Data begin at the first element, offsets included; separate parts are given by the
// address of both pointers. Steps, distances and counts of single passes go by address.

#include "kernel_api/dft.hpp"

// ---- whole transforms on this thread, as many as are given ----

#define QEL_DFT_SAME(T) DftDescriptor *descriptor, T *data, int64_t count, void * /* work */
#define QEL_DFT_APART(In, Out) \
  DftDescriptor *descriptor, In *in, Out *out, int64_t count, void * /* work */

// ---- planes of the first two dimensions ----

#define QEL_DFT_PLANE(C)                                                     \
  C *data, const int64_t *step1, const int64_t *step2, DftNode::Kernel rows, \
      DftNode::Kernel columns, const DftNode *first, void *work
#define QEL_DFT_REAL_PLANE(In, Out)                                                             \
  In *in, Out *out, const int64_t *in_step1, const int64_t *in_step2, const int64_t *out_step1, \
      const int64_t *out_step2, DftDescriptor *descriptor, void * /* work */

// ---- some lines of one dimension; the status is stored ----

#define QEL_DFT_LINES(T)                                                       \
  T *data, const int64_t *step, const int64_t *distance, const int64_t *count, \
      DftNode::Kernel kernel, const DftNode *node, int32_t *status, void *work
#define QEL_DFT_LINES_APART(In, Out)                                                             \
  In *in, Out *out, const int64_t *in_step, const int64_t *in_distance, const int64_t *out_step, \
      const int64_t *out_distance, const int64_t *count, DftNode::Kernel kernel,                 \
      const DftNode *node, int32_t *status, void *work
// Columns of a plane; `first` leads to the second dimension. Apart, they are read with the input or
// forward strides of the descriptor and written with the output or backward ones, in both
// directions.
#define QEL_DFT_COLUMNS(T)                                                   \
  T *data, const int64_t *step1, const int64_t *step2, const int64_t *count, \
      DftNode::Kernel kernel, const DftNode *first, int32_t *status, void *work
#define QEL_DFT_COLUMNS_APART(In, Out)                                                  \
  In *in, Out *out, const int64_t *count, DftNode::Kernel kernel, const DftNode *first, \
      int32_t *status, void *work

// ---- slabs: `count` indices of the last dimension, or of the one before for lines along that ----

#define QEL_DFT_SLAB_PLANES(C)                                                  \
  C *data, const int64_t *count, DftNode::Kernel rows, DftNode::Kernel columns, \
      const DftNode *first, void *work
#define QEL_DFT_SLAB_PLANES_APART(In, Out)                                               \
  In *in, Out *out, const int64_t *count, DftNode::Kernel rows, DftNode::Kernel columns, \
      const DftNode *first, void *work
#define QEL_DFT_SLAB_REAL_PLANES(R, C)                                                         \
  R *in, C *out, const int64_t *count, DftNode::Kernel, DftNode::Kernel, const DftNode *first, \
      void * /* work */
#define QEL_DFT_SLAB_LINES(C)                                                    \
  C *data, const int64_t *count, const int64_t *dimension, const DftNode *first, \
      DftNode::Kernel kernel, const DftNode *node, void *work

#define QEL_PASSES(r, c, R, C)                                                                     \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_x##c##forward, QEL_DFT_SAME(void))                     \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_x##c##backward, QEL_DFT_SAME(void))                    \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_x##c##forward_out, QEL_DFT_APART(void, void))          \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_x##c##backward_out, QEL_DFT_APART(void, void))         \
  /* packed spectra, then complex ones */                                                          \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_x##r##forward, QEL_DFT_SAME(R))                        \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_x##r##backward, QEL_DFT_SAME(R))                       \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_x##r##forward_out, QEL_DFT_APART(R, R))                \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_x##r##backward_out, QEL_DFT_APART(R, R))               \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_x##r##c##forward, QEL_DFT_APART(R, C))                 \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_x##r##c##forward_out, QEL_DFT_APART(R, C))             \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_x##c##r##backward, QEL_DFT_APART(C, R))                \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_x##c##r##backward_out, QEL_DFT_APART(C, R))            \
                                                                                                   \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_x##c##dft2d, QEL_DFT_PLANE(C))                         \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_x##r##c##dft2d, QEL_DFT_REAL_PLANE(R, R))              \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_x##c##r##dft2d, QEL_DFT_REAL_PLANE(R, R))              \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_x##r##c##c##dft2d, QEL_DFT_REAL_PLANE(R, C))           \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_x##c##c##r##dft2d, QEL_DFT_REAL_PLANE(C, R))           \
                                                                                                   \
  QEL_KERNEL_FUNCTION(void, qel_dft_avx2_##c##2_c_dft, QEL_DFT_LINES(C))                           \
  QEL_KERNEL_FUNCTION(void, qel_dft_avx2_##c##2_c_out_dft, QEL_DFT_LINES_APART(C, C))              \
  /* rows of reals and their spectra, packed in place or complex */                                \
  QEL_KERNEL_FUNCTION(void, qel_dft_avx2_##r##c##2_c_dft, QEL_DFT_LINES(R))                        \
  QEL_KERNEL_FUNCTION(void, qel_dft_avx2_##r##r##c##2_c_out_dft, QEL_DFT_LINES_APART(R, C))        \
  QEL_KERNEL_FUNCTION(void, qel_dft_avx2_##c##r##2_c_dft, QEL_DFT_LINES(R))                        \
  QEL_KERNEL_FUNCTION(void, qel_dft_avx2_##c##c##r##2_c_dft, QEL_DFT_LINES(R))                     \
  /* columns; those of packed spectra have their parts beside each other */                        \
  QEL_KERNEL_FUNCTION(void, qel_dft_avx2_##c##2_r_dft, QEL_DFT_COLUMNS(C))                         \
  QEL_KERNEL_FUNCTION(void, qel_dft_avx2_##r##c##2_r_dft, QEL_DFT_COLUMNS(R))                      \
  QEL_KERNEL_FUNCTION(void, qel_dft_avx2_##c##r##2_r_dft, QEL_DFT_COLUMNS(R))                      \
  QEL_KERNEL_FUNCTION(void, qel_dft_avx2_##c##r##2_r_out_dft, QEL_DFT_COLUMNS_APART(R, R))         \
  QEL_KERNEL_FUNCTION(void, qel_dft_avx2_##c##c##r##2_r_out_dft, QEL_DFT_COLUMNS_APART(C, R))      \
                                                                                                   \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_##c##2_nd_par, QEL_DFT_SLAB_PLANES(C))                 \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_##c##2_nd_out_par, QEL_DFT_SLAB_PLANES_APART(C, C))    \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_##c##1_nd_par, QEL_DFT_SLAB_LINES(C))                  \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_##c##1_nd_out_par, QEL_DFT_SLAB_LINES(C))              \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_##r##r##c##2_nd_out_par,                               \
                      QEL_DFT_SLAB_REAL_PLANES(R, C))                                              \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_##r##r##c##1_nd_out_par, QEL_DFT_SLAB_LINES(C))        \
  /* From a spectrum with the input or forward strides of the descriptor to one without gaps, and  \
     from there to reals with the output or backward ones. In place only rows with room for their  \
     spectra will do, set by input and output strides, and they stay where they are. */            \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_##c##c##r##1_nd_out_par, C* in, C* out,                \
                      const int64_t* count, const int64_t* dimension, DftNode::Kernel kernel,      \
                      const DftNode* first, const DftNode* node, void* work)                       \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_##c##c##r##2_nd_out_par, C* in, R* out,                \
                      const int64_t* count, DftDescriptor* descriptor, const DftNode* last,        \
                      void* work)                                                                  \
                                                                                                   \
  /* Element i of column j: dense[i + j * ld] and strided[i * step + j * distance]. */             \
  QEL_KERNEL_FUNCTION(void, qel_dft_avx2_scatter_##c##_##c, int64_t m, int64_t n, const C* dense,  \
                      int64_t ld, C* strided, int64_t step, int64_t distance)                      \
  QEL_KERNEL_FUNCTION(void, qel_dft_avx2_dft_##c##r##scal, const int64_t* n, const R* alpha, C* x, \
                      const int64_t* incx)
QEL_PASSES(s, c, float, ComplexFloat)
QEL_PASSES(d, z, double, ComplexDouble)
#undef QEL_PASSES

// Nothing is copied when an increment is 0; negative ones lead back from the given element.
#define QEL_COPY(p, T)                                                                \
  QEL_KERNEL_FUNCTION(void, qel_dft_avx2_dft_##p##copy, const int64_t* n, const T* x, \
                      const int64_t* incx, T* y, const int64_t* incy)
QEL_FOR_SDCZ(QEL_COPY)
#undef QEL_COPY

// ---- long lines as planes of p rows and q columns ----

struct DftFourStep {
  int64_t p, q, ld_p, ld_q;  // p <= q; distances of lines in blocks
  const DftNode *inner_p, *inner_q;
  const void* factors;        // exp(-2 pi i k / n) for k < q, then exp(-2 pi i k / p) for k < p
  uint32_t avoids_workspace;  // no work array between the steps
};

#define QEL_FOUR_STEP(c, C)                                                                        \
  /* Makes the record of a committed line: 0, 1 without memory, 102 for a prime length. */         \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_x##c##_init_data_1d_via_2d, DftNode* node,             \
                      DftDescriptor* descriptor)                                                   \
  /* `count` columns from `first` on, times their factors: into rows of a work array that lie ld_q \
     apart, or without one into lines of p of the output, which in place hold the input, too. Both \
     arrays begin with column `first`. Forward for direction 1. */                                 \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_x##c##_4step_1_2, DftDescriptor* descriptor,           \
                      int64_t p, int64_t q, C* data, C* target, DftNode::Kernel kernel,            \
                      int64_t count, void* work, const DftFourStep* plan, int64_t first,           \
                      int64_t direction)                                                           \
  /* `count` columns of q rows that lie `stride` apart, in place. */                               \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_x##c##_4step_3, C* data, int64_t stride, int64_t q,    \
                      int64_t ld_q, DftNode::Kernel kernel, int64_t count, const DftNode* inner,   \
                      void* work, qel::Real<C> scale)
QEL_FOR_CZ(QEL_FOUR_STEP)
#undef QEL_FOUR_STEP
