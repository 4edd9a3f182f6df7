#pragma once

#include "dft/line/line.hpp"
#include "kernel_api/dft.hpp"

namespace qel::dft {

// Element j of line l is in[j * is + l * il], its result k out[k * os + l * ol].
struct Spread {
  int64_t lines, is, il, os, ol;
};

// Transforms of one small length, from C to C, or between Real<C> and half a spectrum. In place,
// each line has its own places. All are null if there are none.
template <class In, class Out>
struct Tiny {
  using Lines = void (*)(const Spread&, const In* in, Out* out, Real<Out> scale);
  Lines dense, adjacent, stepping;  // with is = os = 1, with il = ol = 1, with any steps
  void (*dense_line)(const In* in, Out* out);
  DftCompute compute;  // the same for a descriptor

  explicit operator bool() const { return dense; }
  Lines lines(const Spread& s) const {
    return s.is == 1 && s.os == 1 ? dense : s.il == 1 && s.ol == 1 ? adjacent : stepping;
  }
  void row(const In* in, Out* out, Real<Out> scale) const {
    if (scale == 1) return dense_line(in, out);
    scaled_row(in, out, scale);
  }

 private:
  // Apart, as its record would cost every row a part of the stack.
  [[gnu::noinline]] void scaled_row(const In* in, Out* out, Real<Out> scale) const {
    dense({1, 1, 0, 1, 0}, in, out, scale);
  }
};

inline constexpr int64_t longest_tiny = 16;
template <class In, class Out>
Tiny<In, Out> find_tiny(Dir dir, int64_t n);

// `Lines` of any types, or none. Whoever calls them knows the types.
class TinyLines {
 public:
  TinyLines() = default;
  template <class... Arguments>
  TinyLines(void (*lines)(Arguments...)) : lines_(reinterpret_cast<void (*)()>(lines)) {}
  explicit operator bool() const { return lines_; }

  template <class In, class Out>
  void operator()(const Spread& spread, const In* in, Out* out, Real<Out> scale) const {
    reinterpret_cast<typename Tiny<In, Out>::Lines>(lines_)(spread, in, out, scale);
  }

 private:
  void (*lines_)();
};

}  // namespace qel::dft
