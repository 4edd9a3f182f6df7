#pragma once

// Discrete Fourier transforms of one length, complex and real: one line, or many side by side.

#include <algorithm>
#include <cstddef>
#include <utility>

#include "base/types.hpp"

struct DftBumpState;

namespace qel::dft {

enum Status : int32_t { ok = 0, no_memory = 1, invalid = 3, unsupported = 6, failed = 7 };
enum class Dir { forward, backward };  // exp(-2 pi i j k / n), exp(+2 pi i j k / n)

// Blocks that belong together and are released together: a plan is plain structs in one Memory.
// They are the core library's, or lie in an arena of the caller, who releases that as a whole.
class Memory {
 public:
  explicit Memory(DftBumpState* arena = nullptr) : arena_(arena) {}
  ~Memory();
  Memory(Memory&& other) noexcept
      : arena_(other.arena_), last_(std::exchange(other.last_, nullptr)), taken_(other.taken_) {}
  Memory& operator=(Memory other) noexcept {
    std::swap(arena_, other.arena_), std::swap(last_, other.last_), std::swap(taken_, other.taken_);
    return *this;
  }
  void* take(size_t bytes);  // aligned to 64, null when refused
  template <class T>
  T* take(int64_t n) {
    return size_t(n) > PTRDIFF_MAX / sizeof(T) ? nullptr : static_cast<T*>(take(n * sizeof(T)));
  }
  size_t taken() const { return taken_; }  // what an arena needs for these blocks

 private:
  DftBumpState* arena_;
  void* last_ = nullptr;  // each block leads to the one before
  size_t taken_ = 0;
};

template <class C>
struct LineEngine;
template <class C>
struct RealEngine;

// Read-only once made: any number of threads may use it, each with work memory of its own. A scale
// of exactly 1 is left out; any other, NaN included, is multiplied in.
template <class C>  // ComplexFloat, ComplexDouble
struct Line {
  int64_t n;
  size_t work_bytes;  // `work` is aligned to 64
  // Also in place, which lines that are made of others rely on.
  void row(Dir, const C* in, C* out, Real<C> scale, void* work) const;
  // Element j of line l is in[j * is + l]. In place with is == os.
  void columns(Dir, int64_t lines, const C* in, int64_t is, C* out, int64_t os, Real<C> scale,
               void* work) const;

  size_t row_bytes() const;  // of the work memory, for rows only: whole cache lines

  Status make(int64_t n, Memory& memory, bool spares_work);  // for make_line
  const LineEngine<C>* engine;
};

// n reals and the n / 2 + 1 values of their spectrum; steps count elements of their own side. Rows
// may be transformed in place, both sides beginning at one address; columns may not. The values at
// 0 and, for even n, at n / 2 have exact zeros as imaginary parts; backward, whatever stands there
// is ignored.
template <class C>
struct RealLine {
  int64_t n;
  size_t work_bytes;
  void forward_row(const Real<C>* in, C* out, Real<C> scale, void* work) const;
  void backward_row(const C* in, Real<C>* out, Real<C> scale, void* work) const;
  void forward_columns(int64_t lines, const Real<C>* in, int64_t is, C* out, int64_t os,
                       Real<C> scale, void* work) const;
  void backward_columns(int64_t lines, const C* in, int64_t is, Real<C>* out, int64_t os,
                        Real<C> scale, void* work) const;

  size_t row_bytes() const;  // of the work memory, for rows only

  Status make(int64_t n, Memory& memory, bool spares_work);
  const RealEngine<C>* engine;
};

// Line or RealLine. Without memory for all of it, nothing of `line` may be used. If it spares work,
// what rows need does not grow with them from 65536 on, unless n has a large prime factor or is an
// odd number of reals.
template <class L>
Status make_line(int64_t n, Memory& memory, L* line, bool spares_work = false) {
  return n < 1 ? invalid : line->make(n, memory, spares_work);
}

// For callers that may choose: the next length from n on that is `least` times small factors.
inline int64_t good_length(int64_t n, int64_t least) {
  int64_t best = INT64_MAX;
  for (const int64_t odd : {1, 3, 5, 9, 15, 25, 27, 45, 75}) {
    int64_t m = odd * least;
    while (m < n) m *= 2;
    best = std::min(best, m);
  }
  return best;
}

}  // namespace qel::dft
