#pragma once

// What the files behind products of small integers share.

#include <cmath>

#include "base/options.hpp"
#include "kernel_api/integer_records.hpp"

namespace qel {

// Halves away from zero; what does not fit becomes the nearest value, and NaN the lowest.
inline int32_t round_i32(double x) {
  constexpr double lowest = -2147483648., highest = 2147483647.;
  x += std::copysign(0.5, x);
  x = x > lowest ? x : lowest;
  return static_cast<int32_t>(x < highest ? x : highest);
}

// Rows of a panel of A, with dot-product instructions and without.
constexpr int64_t strip_height(bool dot_products) { return dot_products ? 24 : 16; }

const char* integer_gemm_name(int64_t elem_size);

// What the records of a call hold, apart from what depends on the processor.
void integer_scale(const IntegerMatDesc* c, const float* beta, OffsetKind offsetc);
template <bool a_is_packed>
int64_t integer_driver(const IntegerOpDesc* op, const IntegerMatDesc* a, const IntegerMatDesc* b,
                       const IntegerMatDesc* c, const IntegerBufs* given,
                       const IntegerKernelInfo* info);
template <class A, class B>
void integer_fallback(const IntegerOpDesc* op, const IntegerMatDesc* a, const IntegerMatDesc* b,
                      const IntegerMatDesc* c);

// C := alpha * (op(A) + ao) * (op(B) + bo) + beta * C + co
template <class A, class B>
struct IntegerCall {
  Op opa, opb;
  OffsetKind offsetc;
  int64_t m, n, k;
  float alpha, beta;
  const A* a;
  int64_t lda;
  const A* ao;
  const B* b;
  int64_t ldb;
  const std::make_signed_t<B>* bo;
  int32_t* c;
  int64_t ldc;
  const int32_t* co;
};

// Small products need neither the core library's memory nor the records of its routines. False
// where the problem is not small, or a factor has to be rounded.
template <class A, class B>
bool multiply_in_one_block(const IntegerCall<A, B>&);

void default_integer_blocking(blk_info*);
template <class A, class B>
void initialize_kernel_info(const IntegerOpDesc* op, const IntegerMatDesc* a,
                            const IntegerMatDesc* b, const blk_info* given,
                            IntegerKernelInfo* info);

}  // namespace qel
