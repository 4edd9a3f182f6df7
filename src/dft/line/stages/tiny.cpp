/*
 * Transforms several lines of one very short length, with any distance between elements and
 * between lines. find_tiny() turns the runtime length into a function compiled for it, or null.
 * That function takes a register full of lines at a time and the rest singly, both through
 * transform().
 */
#include "dft/line/tiny.hpp"

#include "dft/line/stage.hpp"

namespace qel::dft {
namespace {

// As many lines as fill a register, or one alone.
template <int R, Dir dir, class V, class C, class Scale>
inline void transform(const C* in, int64_t is, int64_t il, C* out, int64_t os, int64_t ol,
                      const Scale& scaled) {
  // A narrower V may still have two lanes, but then only its first holds a line and is stored.
  constexpr int lines = std::same_as<V, Vec<C>> ? V::lanes : 1;
  const auto read = [=](int j) {
    const C* const from = in + j * is;
    if constexpr (lines > 1)
      return gathered<V>([=](int l) { return from + l * il; });
    else if constexpr (V::lanes == 1)
      return load<V>(from);
    else
      return first_lane<V>(*from);
  };
  dft<R, V>(read, [=](int k, V x) {
    x = scaled(x);
    // Backward, result k goes to R - k: for R = 5, result 1 lands at 4, while 0 stays.
    C* const to = out + place<dir, R>(k) * os;
#pragma GCC unroll 4
    for (int l = 0; l < lines; ++l) to[l * ol] = x[l];
  });
}

template <class C, int R, Dir dir>
[[gnu::flatten]] void tiny(int64_t lines, const C* in, int64_t is, int64_t il, C* out, int64_t os,
                           int64_t ol, Real<C> scale) {
  using V = Vec<C>;
  using One = Vec<C, 16 / sizeof(C)>;
  const auto one_by_one = [=](int64_t l, const auto& scaled) {
    for (; l < lines; ++l) transform<R, dir, One>(in + l * il, is, 0, out + l * ol, os, 0, scaled);
  };
  // Scaled lines all go one by one; the wide loop below never scales.
  if (scale != 1) {
    const One by = splat_parts<One>(scale);
    return one_by_one(0, [=](One x) { return multiply_parts(by, x); });
  }
  const auto as_it_is = [](auto x) { return x; };
  int64_t l = 0;
  for (; l + V::lanes <= lines; l += V::lanes)
    transform<R, dir, V>(in + l * il, is, il, out + l * ol, os, ol, as_it_is);
  one_by_one(l, as_it_is);
}

}  // namespace

template <class C>
Tiny<C> find_tiny(Dir dir, int64_t n) {
  Tiny<C> found = nullptr;
  const auto look_at = [&]<int R>() {
    if (R == n) found = dir == Dir::forward ? tiny<C, R, Dir::forward> : tiny<C, R, Dir::backward>;
  };
  // Tries each R from 2 to longest_tiny, so at most one matches n.
  [&]<int... R>(std::integer_sequence<int, R...>) { (look_at.template operator()<R + 2>(), ...); }
  (std::make_integer_sequence<int, longest_tiny - 1>{});
  return found;
}
template Tiny<ComplexFloat> find_tiny(Dir, int64_t);
template Tiny<ComplexDouble> find_tiny(Dir, int64_t);

}  // namespace qel::dft
