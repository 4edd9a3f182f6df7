#pragma once

// Sine and cosine transforms of lines with n intervals. An element V is a number, or a Group of
// neighbouring lines.

#include "kernel_api/trig.hpp"
#include "pde/sums.hpp"

namespace qel::pde {

// The state of a transform after init; those inside a solver are described in the same way.
inline void set_defaults(int64_t n, int64_t type, TrigParams* p) {
  p->n = n, p->type = type, p->status = 0;
  p->errors = p->warnings = p->prepares = p->from_0 = p->threads = 1;
  p->bare = 0;
}

// Named after the way back, from amplitudes to values. `periodic` is the DFT in real form: cosines
// have their amplitudes at m, sines at n - m.
enum class Kind { sine1, cosine1, cosine2, sine2, periodic };

// Made once and only read: any number of threads may use it, each with `work_bytes` of its own,
// aligned to 64.
template <class V>
struct Trig {
  Kind kind;
  int64_t n;

  dft::Status make(Kind kind, int64_t n, dft::Memory& memory) {
    this->kind = kind, this->n = n;
    return has_sums() ? sums_.make(kind == Kind::sine1, n, memory) : waves_.make(n, memory);
  }
  size_t work_bytes() const { return has_sums() ? sums_.work_bytes() : waves_.work_bytes(); }

  // Values are taken from in(k), and results are handed to out(k, value) when all values are taken.
  // k counts the nodes from 0 to n; an end that belongs to no wave is left out: both of sine1, n of
  // cosine2 and periodic, 0 of sine2. Forward and backward, one after the other, multiply by 2n,
  // periodic by n.
  template <class In, class Out>
  void forward(void* work, const In& in, const Out& out) const {
    if (has_sums()) return sums_.run(work, in, out);
    if (kind == Kind::periodic) return waves_.analyse(work, in, out);
    if (kind == Kind::cosine2) return waves_.cosine3(work, in, out);
    waves_.cosine3(
        work, [&](int64_t k) { return in(n - k); },
        [&](int64_t k, const V& v) { out(k + 1, k % 2 ? -v : v); });
  }
  template <class In, class Out>
  void backward(void* work, const In& in, const Out& out) const {
    if (has_sums()) return sums_.run(work, in, out);
    if (kind == Kind::periodic) return waves_.synthesise(work, in, out);
    if (kind == Kind::cosine2) return waves_.cosine2(work, in, out);
    waves_.cosine2(
        work, [&](int64_t k) { return k % 2 ? -in(k + 1) : in(k + 1); },
        [&](int64_t k, const V& v) { out(n - k, v); });
  }

 private:
  bool has_sums() const { return kind == Kind::sine1 || kind == Kind::cosine1; }

  Sums<V> sums_;
  Waves<V> waves_;  // of kinds without sums
};

}  // namespace qel::pde
