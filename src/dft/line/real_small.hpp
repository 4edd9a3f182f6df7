#pragma once

// Transforms of one small length of real numbers in registers.

#include "dft/line/complex_lanes.hpp"
#include "dft/line/small.hpp"
#include "simd/parts.hpp"

namespace qel::dft {

template <int N, class V, class Y>
void real_sums(const Y& y, V* P, V* Q);

// All pairs of elements meet all pairs of frequencies.
template <int N, class V, class Y>
void real_sums_of_odd(const Y& y, V* P, V* Q) {
  constexpr int H = N / 2;
  const V first = y(0);
  V sum[H + 1], difference[H + 1];
  P[0] = first;
#pragma GCC unroll 8
  for (int j = 1; j <= H; ++j) {
    const V a = y(j), b = y(N - j);
    sum[j] = a + b, difference[j] = a - b;
    P[0] += sum[j];
  }
  repeat<H * H>([&](int i) {
    const int k = i / H + 1, j = i % H + 1;
    const long double c = circle<N>.cosine[j * k % N], s = circle<N>.sine[j * k % N];
    P[k] = add(j == 1 ? first : P[k], c, sum[j]);
    Q[k] = j == 1 ? multiply_parts(splat_parts<V>(s), difference[1]) : add(Q[k], s, difference[j]);
  });
}

// The odd part of N, or a factor of it that has nothing in common with the rest; 1 if there is
// none.
constexpr int odd_factor(int n) {
  for (int a = 3; a * a <= n || n % 2 == 0; a += 2)
    if (a > n)
      return 1;
    else if (n % a == 0 && std::gcd(a, n / a) == 1)
      return a;
  return 1;
}

// N = A * B, coprime: an angle is one of A and one of B, whose sines and cosines are summed in
// turn.
template <int N, class V, class Y>
void real_sums_of_product(const Y& y, V* P, V* Q) {
  constexpr int A = odd_factor(N), B = N / A, HA = A / 2, HB = B / 2;
  V p[HA + 1][B], q[HA + 1][B];
  repeat<B>([&](int b) {
    V pa[HA + 1], qa[HA + 1];
    real_sums<A>([&](int a) { return y((a * B + b * A) % N); }, pa, qa);
#pragma GCC unroll 16
    for (int k = 0; k <= HA; ++k) p[k][b] = pa[k], q[k][b] = qa[k];
  });
  // The frequency that is a modulo A and b modulo B.
  constexpr auto frequency = [](int a, int b) {
    int k = a;
    while (k % B != (b + B) % B) k += A;
    return k;
  };
  const auto sum_up = [](const V* x, V* P, V* Q) {
    real_sums<B>([=](int b) { return x[b]; }, P, Q);
  };
  repeat<HA + 1>([&](auto a) {
    V pp[HB + 1], pq[HB + 1], qp[HB + 1], qq[HB + 1];
    sum_up(p[a], pp, pq);
    if constexpr (a > 0) sum_up(q[a], qp, qq);
    repeat<HB + 1>([&](auto b) {
      constexpr bool single = b == 0 || 2 * b == B;
      constexpr int k = frequency(a, b), l = frequency(a, -b);
      if constexpr (a == 0) {
        constexpr int at = std::min(k, N - k);
        P[at] = pp[b];
        if constexpr (!single) Q[at] = k == at ? pq[b] : -pq[b];
      } else if constexpr (single) {
        constexpr int at = std::min(k, N - k);
        P[at] = pp[b], Q[at] = k == at ? qp[b] : -qp[b];
      } else {
        constexpr int at = std::min(k, N - k), other = std::min(l, N - l);
        P[at] = pp[b] - qq[b], Q[at] = k == at ? qp[b] + pq[b] : -(qp[b] + pq[b]);
        P[other] = pp[b] + qq[b], Q[other] = l == other ? qp[b] - pq[b] : pq[b] - qp[b];
      }
    });
  });
}

// P[k] and Q[k], k = 0 .. N / 2: sums of y(j) cos(2 pi j k / N) and y(j) sin(2 pi j k / N). Q[0]
// and, for even N, Q[N / 2] are zero and not set.
template <int N, class V, class Y>
void real_sums(const Y& y, V* P, V* Q) {
  if constexpr ((N & (N - 1)) == 0)
    sums<N>(y, P, Q);
  else if constexpr (odd_factor(N) > 1)
    real_sums_of_product<N>(y, P, Q);
  else
    real_sums_of_odd<N>(y, P, Q);
}

// ---- half a spectrum, by pairs of reals ----

constexpr bool is_real(int k, int n) { return k == 0 || 2 * k == n; }

template <int N, class V, class Read, class Write>
void to_spectrum(const Read& read, const Write& write) {
  V P[N / 2 + 1], Q[N / 2 + 1];
  real_sums<N>([&](int j) { return read(j ? N - j : 0); }, P, Q);
#pragma GCC unroll 32
  for (int k = 0; 2 * k <= N; ++k) write(2 * k, P[k]), write(2 * k + 1, is_real(k, N) ? V{} : Q[k]);
}

// By itself, it takes half the steps.
template <class V, class Read, class Write>
void from_spectrum_of_8(const Read& read, const Write& write) {
  const V first = read(0), middle = read(8), re2 = read(4), im2 = read(5);
  const V re = read(2) + read(6), im = read(3) - read(7);
  const V re_turned = read(2) - read(6), im_turned = read(3) + read(7);
  const V a = add(first + middle, 2, re2), b = add(first + middle, -2, re2);
  const V c = add(first - middle, -2, im2), d = add(first - middle, 2, im2);
  constexpr long double root = 2 * cosine(1, 8);
  const V p = re_turned - im_turned, q = re_turned + im_turned;
  write(0, add(a, 2, re)), write(4, add(a, -2, re));
  write(2, add(b, -2, im)), write(6, add(b, 2, im));
  write(1, add(c, root, p)), write(5, add(c, -root, p));
  write(3, add(d, -root, q)), write(7, add(d, root, q));
}

// The real parts are the same at k and N - k, the imaginary parts opposite: in one line of their
// sums, the former meet the cosines only and the latter the sines.
template <int N, class V, class Read, class Write>
void from_spectrum(const Read& read, const Write& write) {
  if constexpr (N == 8) return from_spectrum_of_8<V>(read, write);
  V P[N / 2 + 1], Q[N / 2 + 1];
  const auto sum = [&](int k) {
    const int at = 2 * std::min(k, N - k);
    if (is_real(k, N)) return read(at);
    return 2 * k < N ? read(at) + read(at + 1) : read(at) - read(at + 1);
  };
  real_sums<N>(sum, P, Q);
#pragma GCC unroll 32
  for (int j = 0; 2 * j <= N; ++j)
    if (is_real(j, N))
      write(j, P[j]);
    else
      write(j, P[j] - Q[j]), write(N - j, P[j] + Q[j]);
}

// ---- a single line of an odd number of reals, with a lane to each frequency or element ----

// The sums of real_sums_of_odd in the same order, from element 1 on.
template <int N, class R>
struct SideBySide {
  static constexpr int H = N / 2, L = H < Vec<R>::lanes ? 4 : Vec<R>::lanes,
                       count = (H + L - 1) / L;
  using V = Vec<R, L>;
  static constexpr int first(int v) {
    return std::min(1 + L * v, H - L + 1);
  }  // some are twice there
  struct Roots {
    R cosine[H][count][L], sine[H][count][L];
  };
  static constexpr Roots roots = [] {
    Roots x{};
    for (int j = 0; j < H; ++j)
      for (int i = 0; i < L * count; ++i) {
        const int turns = (j + 1) * (first(i / L) + i % L);
        x.cosine[j][i / L][i % L] = static_cast<R>(dft::cosine(turns, N));
        x.sine[j][i / L][i % L] = static_cast<R>(dft::sine(turns, N));
      }
    return x;
  }();

  V total, p[count], q[count];
  // pair(j) has the sum and the difference of elements N - j and j.
  template <class Pair>
  SideBySide(R start, const Pair& pair) : total(splat<V>(start)) {
    EACH(v, count) p[v] = total;
    repeat<H>([&](auto i) {
      const auto [sum, difference] = pair(i + 1);
      total += sum;
      EACH(v, count) {
        const V sine = load<V>(roots.sine[i][v]);
        p[v] = fma(load<V>(roots.cosine[i][v]), sum, p[v]);
        q[v] = i ? fma(sine, difference, q[v]) : sine * difference;
      }
    });
  }

  static std::pair<V, V> pair_of(V a, V b) { return {a + b, a - b}; }
};

template <int N, class R, class C>
[[gnu::flatten]] void side_by_side(const R* in, C* out) {
  using S = SideBySide<N, R>;
  using V = typename S::V;
  const S x(in[0], [=](int j) { return S::pair_of(splat<V>(in[N - j]), splat<V>(in[j])); });
  out[0] = {x.total[0], 0};
  EACH(v, S::count) store_parts(out + S::first(v), Parts<V>{x.p[v], x.q[v]});
}
template <int N, class C, std::floating_point R>
[[gnu::flatten]] void side_by_side(const C* in, R* out) {
  using S = SideBySide<N, R>;
  using V = typename S::V;
  const S x(in[0].re, [=](int k) {
    const V re = splat<V>(in[k].re), im = splat<V>(in[k].im);
    return S::pair_of(re + im, re - im);
  });
  out[0] = x.total[0];
  EACH(v, S::count) {
    store(out + S::first(v), x.p[v] - x.q[v]);
    store(out + N - S::first(v) - S::L + 1, reversed(x.p[v] + x.q[v]));
  }
}

// ---- the same for 2 * N reals, as two lines: those at even places and those at odd ones ----

template <int N, class R>
struct TwoSideBySide : SideBySide<N, R> {
  using S = SideBySide<N, R>;
  using typename S::V;
  struct Turns {
    R re[S::count][S::L], im[S::count][S::L];
  };
  static constexpr Turns turns = [] {
    Turns x{};
    for (int i = 0; i < S::L * S::count; ++i) {
      const int k = S::first(i / S::L) + i % S::L;
      x.re[i / S::L][i % S::L] = static_cast<R>(cosine(k, 2 * N));
      x.im[i / S::L][i % S::L] = static_cast<R>(sine(k, 2 * N));
    }
    return x;
  }();
  // Where those mirrored at N / 2 begin.
  static constexpr int mirrored(int v) { return N - S::first(v) - S::L + 1; }
};

template <int N, class R, class C>
[[gnu::flatten]] void two_side_by_side(const R* in, C* out) {
  using S = TwoSideBySide<N, R>;
  using V = typename S::V;
  const auto line = [=](int r) {
    return SideBySide<N, R>(in[r], [=](int j) {
      return S::pair_of(splat<V>(in[2 * (N - j) + r]), splat<V>(in[2 * j + r]));
    });
  };
  const auto even = line(0), odd = line(1);
  out[0] = {even.total[0] + odd.total[0], 0}, out[N] = {even.total[0] - odd.total[0], 0};
  EACH(v, S::count) {
    const V c = load<V>(S::turns.re[v]), s = load<V>(S::turns.im[v]);
    const V re = fma(s, odd.q[v], c * odd.p[v]), im = fnma(s, odd.p[v], c * odd.q[v]);
    store_parts(out + S::first(v), Parts<V>{even.p[v] + re, even.q[v] + im});
    store_parts(out + S::mirrored(v), reversed(Parts<V>{even.p[v] - re, im - even.q[v]}));
  }
}
template <int N, class C, std::floating_point R>
[[gnu::flatten]] void two_side_by_side(const C* in, R* out) {
  using S = TwoSideBySide<N, R>;
  using V = typename S::V;
  R re[2][N / 2 + 1], im[2][N / 2 + 1];
  re[0][0] = in[0].re + in[N].re, re[1][0] = in[0].re - in[N].re;
  EACH(v, S::count) {
    const V c = load<V>(S::turns.re[v]), s = load<V>(S::turns.im[v]);
    const auto a = load_parts<V>(in + S::first(v));
    const auto b = reversed(load_parts<V>(in + S::mirrored(v)));
    const V x = a.re - b.re, y = a.im + b.im;
    const auto put = [&](int r, V p, V q) {  // twice, as both this one and its conjugate count
      store(re[r] + S::first(v), p + p), store(im[r] + S::first(v), q + q);
    };
    put(0, a.re + b.re, a.im - b.im), put(1, fnma(s, y, c * x), fma(s, x, c * y));
  }
  const auto line = [&](int r) {
    return SideBySide<N, R>(
        re[r][0], [&](int k) { return std::pair(splat<V>(re[r][k]), splat<V>(im[r][k])); });
  };
  const auto even = line(0), odd = line(1);
  C* const pairs = reinterpret_cast<C*>(out);
  pairs[0] = {even.total[0], odd.total[0]};
  EACH(v, S::count) {
    store_parts(pairs + S::first(v), Parts<V>{even.p[v] - even.q[v], odd.p[v] - odd.q[v]});
    store_parts(pairs + S::mirrored(v),
                reversed(Parts<V>{even.p[v] + even.q[v], odd.p[v] + odd.q[v]}));
  }
}

}  // namespace qel::dft
