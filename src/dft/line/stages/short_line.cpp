#include "dft/line/short_line.hpp"

namespace qel::dft {
namespace {

template <class V, int R1, int R2, Dir dir, class C = typename V::Element>
[[gnu::flatten]] void whole(const C* in, C* out, const C* factors) {
  alignas(32) C mid[R1 * R2];
  butterflies<V, R1, Mode::crossed, dir>(1, R2 / V::lanes, in, {R2, 0}, mid, {0, R1}, factors);
  butterflies<V, R2, Mode::plain, dir>(1, R1 / V::lanes, mid, {R1, 0}, out, {R1, 0}, factors);
}

}  // namespace

template <class C>
template <class V, int R1, int R2>
constexpr auto ShortLine<C>::kernel() -> Kernel {
  return {R1, V::lanes, {whole<V, R1, R2, Dir::forward>, whole<V, R1, R2, Dir::backward>}};
}

template <class C>
auto ShortLine<C>::find(int64_t n) -> Kernel {
  switch (n) {
    case 8:
      return kernel<Vec<C, 2>, 4, 2>();
    case 16:
      return kernel<Vec<C>, 4, 4>();
    case 32:
      return kernel<Vec<C>, 8, 4>();
    case 64:
      return kernel<Vec<C>, 8, 8>();
  }
  return {};
}

template class ShortLine<ComplexFloat>;
template class ShortLine<ComplexDouble>;

}  // namespace qel::dft
