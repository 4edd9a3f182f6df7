/*
 * Transforms a whole line of certain fixed lengths in two passes, as a matrix of R1 rows and R2
 * columns. find() picks the radices for a length, and kernel() pairs them with the functions for
 * both directions. The first pass reads all input before the second writes any output, so both may
 * be the same array.
 */
#include "dft/line/short_line.hpp"

namespace qel::dft {
namespace {

template <class V, int R1, int R2, Dir dir, class C = typename V::Element>
[[gnu::flatten]] void whole(const C* in, C* out, const C* factors) {
  alignas(32) C mid[R1 * R2];
  // Integer division drops a remainder, so both radices must be multiples of V::lanes. For 96 = 12
  // * 8, eight columns of 12 become eight rows of 12 in `mid`.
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
    case 16:
      return kernel<Vec<C>, 4, 4>();
    case 32:
      return kernel<Vec<C>, 8, 4>();
    case 64:
      return kernel<Vec<C>, 8, 8>();
    case 96:
      return kernel<Vec<C>, 12, 8>();
    case 128:
      return kernel<Vec<C>, 16, 8>();
    case 144:
      return kernel<Vec<C>, 12, 12>();
    case 256:
      return kernel<Vec<C>, 16, 16>();
    case 512:
      return kernel<Vec<C>, 32, 16>();
  }
  if constexpr (sizeof(C) == 16) switch (n) {  // single precision is no faster so
      case 24:
        return kernel<Vec<C>, 6, 4>();
      case 36:
        return kernel<Vec<C>, 6, 6>();
      case 48:
        return kernel<Vec<C>, 8, 6>();
      case 60:
        return kernel<Vec<C>, 10, 6>();
      case 100:
        return kernel<Vec<C>, 10, 10>();
      case 120:
        return kernel<Vec<C>, 12, 10>();
      case 1024:
        return kernel<Vec<C>, 32, 32>();
    }
  // Null functions mark a length without a kernel.
  return {};
}

template class ShortLine<ComplexFloat>;
template class ShortLine<ComplexDouble>;

}  // namespace qel::dft
