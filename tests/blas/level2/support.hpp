/*
 * Lets the level 2 tests compare a vector with expected sums, element by element, within an error
 * bound that grows with the number of terms.
 */
#pragma once

#include <string>
#include <vector>

#include "tests/blas/vector.hpp"
#include "tests/support/call.hpp"

namespace qel::test {

template <class T>
Wide<T> wide(T x, bool conjugated) {
  return wide(conjugated ? conj(x) : x);
}

template <class T>
void expect_close(const Vector<T>& got, const std::vector<Sum<T>>& want, int64_t terms,
                  const std::string& what) {
  for (int64_t i = 0; i < got.n; ++i)
    ASSERT_LE(distance(got[i], want[i]), terms + 4) << what << " at " << i;
}

}  // namespace qel::test
