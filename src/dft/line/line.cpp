#include "dft/line/line.hpp"

#include <algorithm>
#include <cmath>
#include <new>
#include <type_traits>

#include "base/complex.hpp"

namespace qel::dft {

template <class C>
struct LineEngine {
  int64_t n, largest;  // the largest prime factor
  C* roots;            // exp(-2 pi i k / n)

  // out = transform of the `count` elements at in, `step` apart: the transforms of their residues
  // modulo the least prime factor, then sums over these.
  void transform(int64_t count, const C* in, int64_t step, C* out, C* sums) const {
    if (count == 1) return void(*out = *in);
    int64_t p = 2;
    while (count % p) p = p * p < count ? p + 1 : count;
    const int64_t part = count / p, turn = n / count;
    for (int64_t r = 0; r < p; ++r) transform(part, in + r * step, step * p, out + r * part, sums);
    for (int64_t k = 0; k < part; ++k) {
      for (int64_t q = 0; q < p; ++q) {
        const int64_t by = (k + q * part) * turn;
        C sum = out[k];
        for (int64_t r = 1, at = by; r < p; ++r, at = (at + by) % n)
          sum += mul(roots[at], out[r * part + k]);
        sums[q] = sum;
      }
      for (int64_t q = 0; q < p; ++q) out[q * part + k] = sums[q];
    }
  }
};

template <class C>
struct RealEngine {
  Line<C> line;
};

namespace {

template <class C>
C times(C x, Real<C> scale) {
  return scale == 1 ? x : C{x.re * scale, x.im * scale};
}

template <class C, class Put>
void transform(const LineEngine<C>& engine, Dir dir, C* from, Real<C> scale, Put put) {
  const int64_t n = engine.n;
  C* const to = from + n;
  engine.transform(n, from, 1, to, to + n);
  for (int64_t k = 0; k < n; ++k) put(k, times(to[dir == Dir::backward && k ? n - k : k], scale));
}

}  // namespace

template <class C>
void Line<C>::columns(Dir dir, int64_t lines, const C* in, int64_t is, C* out, int64_t os,
                      Real<C> scale, void* work) const {
  C* const from = static_cast<C*>(work);
  for (int64_t l = 0; l < lines; ++l) {
    for (int64_t j = 0; j < n; ++j) from[j] = in[j * is + l];
    transform(*engine, dir, from, scale, [&](int64_t k, C x) { out[k * os + l] = x; });
  }
}

template <class C>
void Line<C>::row(Dir dir, const C* in, C* out, Real<C> scale, void* work) const {
  columns(dir, 1, in, 1, out, 1, scale, work);
}

template <class C>
void RealLine<C>::forward_columns(int64_t lines, const Real<C>* in, int64_t is, C* out, int64_t os,
                                  Real<C> scale, void* work) const {
  C* const from = static_cast<C*>(work);
  for (int64_t l = 0; l < lines; ++l) {
    for (int64_t j = 0; j < n; ++j) from[j] = {in[j * is + l], 0};
    transform(*engine->line.engine, Dir::forward, from, scale, [&](int64_t k, C x) {
      if (k <= n / 2) out[k * os + l] = {x.re, k == 0 || 2 * k == n ? 0 : x.im};
    });
  }
}

template <class C>
void RealLine<C>::backward_columns(int64_t lines, const C* in, int64_t is, Real<C>* out, int64_t os,
                                   Real<C> scale, void* work) const {
  C* const from = static_cast<C*>(work);
  for (int64_t l = 0; l < lines; ++l) {
    for (int64_t j = 0; j <= n / 2; ++j) {
      const C x = in[j * is + l];
      from[j] = {x.re, j == 0 || 2 * j == n ? 0 : x.im};
      if (j) from[n - j] = conj(from[j]);
    }
    transform(*engine->line.engine, Dir::backward, from, scale,
              [&](int64_t k, C x) { out[k * os + l] = x.re; });
  }
}

template <class C>
void RealLine<C>::forward_row(const Real<C>* in, C* out, Real<C> scale, void* work) const {
  forward_columns(1, in, 1, out, 1, scale, work);
}
template <class C>
void RealLine<C>::backward_row(const C* in, Real<C>* out, Real<C> scale, void* work) const {
  backward_columns(1, in, 1, out, 1, scale, work);
}

template <class L>
Status make_line(int64_t n, Memory& memory, L* line) {
  if (n < 1) return invalid;
  if constexpr (requires { line->engine->line; }) {
    using Engine = std::remove_cvref_t<decltype(*line->engine)>;
    auto* const engine = static_cast<Engine*>(memory.take(sizeof(Engine)));
    if (!engine) return no_memory;
    if (const Status status = make_line(n, memory, &engine->line)) return status;
    *line = {n, engine->line.work_bytes, engine};
  } else {
    using Engine = std::remove_cvref_t<decltype(*line->engine)>;
    using C = std::remove_pointer_t<decltype(Engine::roots)>;
    auto* const engine = static_cast<Engine*>(memory.take(sizeof(Engine)));
    auto* const roots = static_cast<C*>(memory.take(n * sizeof(C)));
    if (!engine || !roots) return no_memory;
    constexpr long double turn = 6.28318530717958647692528676655900577L;
    for (int64_t k = 0; k < n; ++k)
      roots[k] = {static_cast<Real<C>>(std::cos(turn * k / n)),
                  static_cast<Real<C>>(-std::sin(turn * k / n))};
    *engine = {n, n, roots};
    *line = {n, 3 * n * sizeof(C), engine};
  }
  return ok;
}

template struct Line<ComplexFloat>;
template struct Line<ComplexDouble>;
template struct RealLine<ComplexFloat>;
template struct RealLine<ComplexDouble>;
template Status make_line(int64_t, Memory&, Line<ComplexFloat>*);
template Status make_line(int64_t, Memory&, Line<ComplexDouble>*);
template Status make_line(int64_t, Memory&, RealLine<ComplexFloat>*);
template Status make_line(int64_t, Memory&, RealLine<ComplexDouble>*);

}  // namespace qel::dft
