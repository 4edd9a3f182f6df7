#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstdint>

extern "C" int32_t dll_cpu_version();

// What the core library asks first; the names themselves are checked against the lists.
TEST(Identity, answers_are_fixed) {
  EXPECT_EQ(dll_cpu_version(), 5);
  const struct {
    const char* name;
    int32_t answer;
  } cases[] = {{"get_kernel_api_version", 2},  {"get_ikernel_api_version", 2},
               {"get_hkernel_api_version", 1}, {"get_e5m2kernel_api_version", 1},
               {"sgemm_api_support", 4},       {"zgemm_api_support", 4}};
  for (const auto& c : cases) {
    const auto ask = reinterpret_cast<int32_t (*)()>(
        dlsym(RTLD_DEFAULT, (std::string("qel_blas_avx2_") + c.name).c_str()));
    ASSERT_NE(ask, nullptr) << c.name;
    EXPECT_EQ(ask(), c.answer) << c.name;
  }
}
