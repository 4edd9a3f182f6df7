// What the other tests rely on: a kernel that writes beside its operands does not pass.

#include <gtest/gtest-spi.h>

#include "tests/blas/vector.hpp"

namespace qel::test {
namespace {

constexpr const char* complaint = "beside the elements";

TEST(Guards, of_a_matrix_lie_between_its_columns) {
  EXPECT_NONFATAL_FAILURE((Matrix<float>(2, 3, 4).data()[2] = 0), complaint);
  EXPECT_NONFATAL_FAILURE((Matrix<float>(2, 3, 4).data()[7] = 0), complaint);
  EXPECT_NONFATAL_FAILURE(
      {
        Matrix<ComplexDouble> a(1, 2, 2);
        a.data()[1].im = 0;
        a = Matrix<ComplexDouble>(1, 1, 1);
      },
      complaint);
  Matrix<float>(2, 3, 4, 1.f)(1, 2) = 0;  // an element
}

TEST(Guards, of_a_vector_lie_around_its_elements) {
  for (const int64_t at : {-1, 1, 3})
    EXPECT_NONFATAL_FAILURE((Vector<double>(3, -2).data()[at] = 0), complaint);
  Vector<double>(3, -2)[1] = 0;
}

}  // namespace
}  // namespace qel::test
