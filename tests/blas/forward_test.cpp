#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstdint>
#include <string>

#include "base/complex.hpp"
#include "base/export.hpp"

namespace qel::test {
namespace {

// y := 2 * x + y and the sum of the products x * y, by the routines whose names begin with `begin`.
template <class T, class Int>
void expect_sums(void* library, const std::string& begin) {
  using Axpy = void(const Int*, const T*, const T*, const Int*, T*, const Int*);
  using Dot = T(const Int*, const T*, const Int*, const T*, const Int*);
  using Dotu = void(T*, const Int*, const T*, const Int*, const T*, const Int*);
  void* const dot = dlsym(library, (begin + (Complex<T> ? "dotu" : "dot")).c_str());
  void* const axpy = dlsym(library, (begin + "axpy").c_str());
  ASSERT_TRUE(dot && axpy) << begin;
  const Int n = 2, stepx = 1, stepy = 2;
  const T alpha{2}, x[] = {T{1}, T{10}};
  T y[] = {T{5}, T{100}, T{7}}, sum;
  if constexpr (Complex<T>)
    reinterpret_cast<Dotu*>(dot)(&sum, &n, x, &stepx, y, &stepy);
  else
    sum = reinterpret_cast<Dot*>(dot)(&n, x, &stepx, y, &stepy);
  EXPECT_TRUE(sum == T{75}) << begin;
  reinterpret_cast<Axpy*>(axpy)(&n, &alpha, x, &stepx, y, &stepy);
  EXPECT_TRUE(y[0] == T{7} && y[1] == T{100} && y[2] == T{27}) << begin;
}

// The kernel library hands the call to the core library, which comes back for the kernel. Both have
// functions of these names; though each is visible to the other, neither may call itself.
TEST(Forward, goes_round_once_when_both_libraries_are_loaded_globally) {
  const auto load = [](const char* path) { return dlopen(path, RTLD_NOW | RTLD_GLOBAL); };
  void* const core = load(QEL_LIBRARY_DIR "/libqel_core.so.2");
  ASSERT_TRUE(core) << dlerror();
  void* const kernels = load(QEL_LIBRARY_DIR "/libqel_avx2.so.2");
  ASSERT_TRUE(kernels) << dlerror();
#define ALL(p, T)                                        \
  expect_sums<T, int32_t>(kernels, "qel_blas_lp64_" #p); \
  expect_sums<T, int32_t>(core, "qel_blas_lp64_" #p);    \
  expect_sums<T, int64_t>(core, "qel_blas_" #p);
  QEL_FOR_SDCZ(ALL)
}

}  // namespace
}  // namespace qel::test
