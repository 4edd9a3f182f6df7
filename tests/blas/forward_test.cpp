#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstdint>

// The kernel library hands the call to the core library, which comes back for the kernel. Both have
// a function of this name; though each is visible to the other, neither may call itself.
TEST(Forward, goes_round_once_when_both_libraries_are_loaded_globally) {
  const auto load = [](const char* path) { return dlopen(path, RTLD_NOW | RTLD_GLOBAL); };
  ASSERT_TRUE(load(QEL_LIBRARY_DIR "/libqel_core.so.2")) << dlerror();
  void* kernels = load(QEL_LIBRARY_DIR "/libqel_avx2.so.2");
  ASSERT_TRUE(kernels) << dlerror();
  const auto axpy =
      reinterpret_cast<void (*)(const int32_t*, const double*, const double*, const int32_t*,
                                double*, const int32_t*)>(dlsym(kernels, "qel_blas_lp64_daxpy"));
  ASSERT_TRUE(axpy);
  const int32_t n = 2, one = 1;
  const double alpha = 2, x[] = {1, 10};
  double y[] = {5, 7};
  axpy(&n, &alpha, x, &one, y, &one);
  EXPECT_EQ(y[0], 7);
  EXPECT_EQ(y[1], 27);
}
