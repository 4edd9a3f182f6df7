/*
 * Times products and triangular solves of many small matrices in one kernel call. The matrices are
 * interleaved: a group has one matrix per lane, with equal positions side by side. Groups sizes,
 * aligns and fills the storage, and the benchmarks pass on its pointer, format and number of
 * matrices and count the operations of them all.
 */
#include "kernel_api/compact.hpp"

#include <algorithm>
#include <vector>

#include "bench/support.hpp"

namespace qel::bench {
namespace {

// Column-major matrices of one order, as many as the first cache holds beside each other.
template <class T>
struct Groups {
  // Format 182 means 16 << 1 = 32 bytes, which is 4 lanes of double, for complex elements too. The
  // pointer values leads into memory, so a copy of the object would still point to the original.
  explicit Groups(int64_t n, int32_t format = 182)
      : format(format),
        n(n),
        lanes((16 << (format - 181)) / sizeof(Real<T>)),
        groups(std::max<int64_t>(1, in_cache / 2 / (n * n * lanes * sizeof(T)))),
        size(groups * n * n * lanes * (sizeof(T) / sizeof(Real<T>))),
        memory(size + 16),
        values(
            reinterpret_cast<Real<T>*>((reinterpret_cast<uintptr_t>(memory.data()) + 63) & -64)) {
    for (int64_t i = 0; i < size; ++i) values[i] = Real<T>(i * 7919 % 101) / 101 - 0.5;
    // a strong real diagonal serves every routine
    const int64_t slot = size / (groups * n * n);
    // A slot holds the real parts of all lanes, then any imaginary parts, which become zero here.
    // The other entries stay within 0.5 per part, so a diagonal of n + 1 outweighs the rest of its
    // row.
    for (int64_t g = 0; g < groups; ++g)
      for (int64_t i = 0; i < n; ++i)
        for (int64_t s = 0; s < slot; ++s)
          values[((g * n + i) * n + i) * slot + s] = s < lanes ? Real<T>(n + 1) : 0;
  }
  int64_t matrices() const { return groups * lanes; }
  int32_t format;
  int64_t n, lanes, groups, size;
  std::vector<Real<T>> memory;
  Real<T>* values;  // from a cache line on
};

template <class T, class Call>
void products(benchmark::State& state, Call call) {
  const int64_t n = state.range(0);
  const Groups<T> a(n), b(n);
  Groups<T> c(n);
  compute<T>(state, flops<T> * n * n * n * a.matrices(), [&] {
    call(102, 111, 111, n, n, n, T{1}, a.values, n, b.values, n, T{}, c.values, n, a.format,
         a.matrices());
  });
}

// The triangle is on the left; the systems start anew each time, or they would grow.
template <class T, class Call>
void solves(benchmark::State& state, Call call) {
  const int64_t n = state.range(0);
  const Groups<T> a(n), b(n);
  Groups<T> x(n);
  compute<T>(state, flops<T> / 2 * n * n * n * a.matrices(), [&] {
    // The solve overwrites x, so b keeps the right-hand sides. The copy is part of the measured
    // time.
    std::copy_n(b.values, b.size, x.values);
    call(102, 141, 122, 111, 131, n, n, T{1}, a.values, n, x.values, n, a.format, a.matrices());
  });
}

#define COMPACT(p, T)                                     \
  void p##trsm_compact(benchmark::State& state) {         \
    solves<T>(state, qel_blas_avx2_x##p##trsm_compact);   \
  }                                                       \
  void p##gemm_compact(benchmark::State& state) {         \
    products<T>(state, qel_blas_avx2_x##p##gemm_compact); \
  }                                                       \
  BENCHMARK(p##trsm_compact)->Arg(4)->Arg(8)->Arg(16);    \
  BENCHMARK(p##gemm_compact)->Arg(4)->Arg(8)->Arg(16);
COMPACT(d, double)
COMPACT(z, ComplexDouble)

}  // namespace
}  // namespace qel::bench
