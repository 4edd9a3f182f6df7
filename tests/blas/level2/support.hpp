#pragma once

#include <string>
#include <vector>

#include "tests/blas/vector.hpp"
#include "tests/support/call.hpp"

namespace qel::test {

// A result that is a sum of products, and the sum of their magnitudes, by which errors are judged.
template <class T>
struct Sum {
  Wide<T> value = 0;
  long double size = 0;
  void add(Wide<T> term) { value += term, size += std::abs(term); }
};

template <class T>
Wide<T> wide(T x, bool conjugated) {
  return wide(conjugated ? conj(x) : x);
}

template <class T>
void expect_close(const Vector<T>& got, const std::vector<Sum<T>>& want, int64_t terms,
                  const std::string& what) {
  for (int64_t i = 0; i < got.n; ++i)
    ASSERT_LE(distance(got[i], want[i].value, want[i].size), terms + 4) << what << " at " << i;
  ASSERT_TRUE(got.gaps_intact()) << what;
}

}  // namespace qel::test
