#pragma once

// Finds the stage for a radix. Each kind and precision has a file of its own, as stages take the
// compiler long.

#include "dft/line/stage.hpp"

namespace qel::dft {

template <class C, Mode mode, int... radices>
Stage<C> find_stage_among(Dir dir, int64_t radix, std::integer_sequence<int, radices...>) {
  Stage<C> found = nullptr;
  const auto look_at = [&]<int R>(Constant<R>) {
    if constexpr (mode == Mode::joined ? R <= 16 || is_prime(R)
                                       : mode != Mode::crossed || R >= Vec<C>::lanes)
      if (R == radix)
        found = dir == Dir::forward ? stage<C, R, mode, Dir::forward>
                                    : stage<C, R, mode, Dir::backward>;
  };
  (look_at(Constant<radices>{}), ...);
  return found;
}

// Beyond the last prime a convolution is faster.
template <class C, Mode mode>
Stage<C> find_stage(Dir dir, int64_t radix) {
  return find_stage_among<C, mode>(
      dir, radix,
      std::integer_sequence<int, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 19, 20,
                            23, 25, 29, 31, 32, 37, 41, 43, 47, 53, 59, 61, 64, 67, 71, 73, 79, 83,
                            89>{});
}

}  // namespace qel::dft
