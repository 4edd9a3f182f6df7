#pragma once

// Convolution and correlation in one to seven dimensions. A task fixes all but the data, and serves
// one call at a time.
//
// Convolutions add up r[k] = x[i] * y[k - i], for k from 0 to nx + ny - 2; correlations
// r[k] = x[i] * y[i + k], for k from 1 - nx to ny - 1, without conjugates. The result has
// z[j] = r[start + j * decimation] as far as its shape goes; without a start it begins with r[0],
// in correlations of kind 2 with the first r.
//
// Arrays have one entry per dimension, the fastest first; without strides, data are dense. A
// pointer names the lowest element in memory: with a negative stride, element 0 is at the far end.
// Results may take the place of either operand.
//
// Every call returns 0 or what is wrong; shapes, starts and decimations are judged when the task is
// executed:
//   -4            no memory for a task
//   -5            a null pointer to a task, a shape or a setting
//   -2000         double data and single internal precision in one dimension
//   -2001, -2800  no memory for the sums, or no transform for them
//   -2211, -2212  a setting that does not exist, or is fixed
//   -2230, -2240  an extension that cannot be copied, or released
//   -2301         the number of dimensions
//   -2302, -2303  a start outside of r; a decimation below 1, or a last result outside of r
//   -2311 ...     the shape of x, -2312 of y, -2313 of z
//   -2323         a stride of 0 in z
//   -2331 ...     null data for x, -2332 for y, -2333 for z

#include "kernel_api/function.hpp"

struct ConvTask {
  int64_t reserved0;
  int32_t status;  // of the last edit or execution; a failed task can only be deleted
  int32_t reserved1;
  int64_t reserved2;
  int32_t kind;  // 1 convolution, else correlation
  int32_t opaque_arg;
  int32_t mode;  // 1 direct sums, 2 Fourier transforms, else what is faster
  int32_t opaque_option;
  const int32_t *start, *decimation;           // first result and step, or null
  int32_t domain;                              // 2 complex, else real
  int32_t data_precision, internal_precision;  // 1 single, else double
  int32_t dims;
  const int32_t *x_shape, *y_shape, *z_shape, *x_stride;
  void* reserved3[2];
  const void* x_data;
  void* reserved4[2];
  int32_t start_copy[7], decimation_copy[7], x_shape_copy[7], y_shape_copy[7], z_shape_copy[7],
      x_stride_copy[7];
  int32_t reserved5[14];
  int32_t checked;
  void* extension;  // of the caller, from qel_serv_malloc
  int32_t (*extension_free)(ConvTask*, void* extension);
  int32_t (*extension_copy)(ConvTask* copy, void** extension);
};
static_assert(sizeof(ConvTask) == 400);

QEL_KERNEL_FUNCTION(int32_t, qel_conv_avx2_newtaskx, ConvTask** task, int32_t kind, int32_t opaque,
                    int32_t mode, int32_t domain, int32_t precision, int32_t dims,
                    const int32_t* x_shape, const int32_t* y_shape, const int32_t* z_shape,
                    const void* x, const int32_t* x_stride)
QEL_KERNEL_FUNCTION(int32_t, qel_conv_avx2_newtask, ConvTask** task, int32_t kind, int32_t opaque,
                    int32_t mode, int32_t domain, int32_t precision, int32_t dims,
                    const int32_t* x_shape, const int32_t* y_shape, const int32_t* z_shape)
// 3 mode, 4 opaque option, 5 start, 6 decimation, 9 internal precision
QEL_KERNEL_FUNCTION(int32_t, qel_conv_avx2_edittask, ConvTask* task, int32_t identifier,
                    const int32_t* value)
QEL_KERNEL_FUNCTION(int32_t, qel_conv_avx2_copytask, ConvTask** copy, const ConvTask* task)
QEL_KERNEL_FUNCTION(int32_t, qel_conv_avx2_deletetask, ConvTask** task)
QEL_KERNEL_FUNCTION(int32_t, qel_conv_avx2_exec, ConvTask* task, const void* x,
                    const int32_t* x_stride, const void* y, const int32_t* y_stride, void* z,
                    const int32_t* z_stride)
// With the x that the task was made with.
QEL_KERNEL_FUNCTION(int32_t, qel_conv_avx2_execx, ConvTask* task, const void* y,
                    const int32_t* y_stride, void* z, const int32_t* z_stride)
