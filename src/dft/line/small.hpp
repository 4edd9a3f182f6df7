#pragma once

// Transforms of one small length in registers. Whoever instantiates them is marked
// [[gnu::flatten]]: left to itself, the compiler keeps some of the many small functions as calls.

#include <algorithm>
#include <numeric>
#include <utility>

#include "simd/vec.hpp"

namespace qel::dft {

// cos(2 pi k / n), exact at multiples of an eighth turn.
constexpr long double cosine(int64_t k, int64_t n) {
  constexpr long double turn = 6.28318530717958647692528676655900577L;
  k = (k % n + n) % n;
  if (2 * k > n) k = n - k;
  if (4 * k == n) return 0;
  if (4 * k > n) return -cosine(n - 2 * k, 2 * n);
  if (8 * k > n) return __builtin_sinl(turn * (n - 4 * k) / (4 * n));
  return __builtin_cosl(turn * k / n);
}
constexpr long double sine(int64_t k, int64_t n) { return cosine(4 * k - n, 4 * n); }

// The same for all k, for functions that learn k when they are in line.
template <int n>
struct Circle {
  long double cosine[n], sine[n];
};
template <int n>
constexpr Circle<n> circle = [] {
  Circle<n> x{};
  for (int k = 0; k < n; ++k) x.cosine[k] = cosine(k, n), x.sine[k] = sine(k, n);
  return x;
}();

// f(0), ..., f(n - 1) with constants for arguments. An f of int is one function, put in line n
// times. An f of auto is n functions with all that they instantiate, which takes the compiler long.
template <int n, class F>
void repeat(const F& f) {
  [&]<int... i>(std::integer_sequence<int, i...>) { (f(Constant<i>{}), ...); }
  (std::make_integer_sequence<int, n>{});
}

// ---- complex elements and real constants ----

template <class V>
V splat_parts(Real<typename V::Element> c) {
  return {splat<Vec<decltype(c), V::reals>>(c).v};
}
// a + c * b
template <class T, int N>
Vec<T, N> add(Vec<T, N> a, long double c, Vec<T, N> b) {
  return fma(splat_parts<Vec<T, N>>(c), b, a);
}
// a + i * b and a - i * b: both exchange the parts of b, which is done once for the two.
template <class V>
V add_i(V a, V b) {
  return add_alternately(a, swap_parts(b));
}
template <class T, int N>
Vec<T, N> subtract_i(Vec<T, N> a, Vec<T, N> b) {
  return fmsubadd(a, splat_parts<Vec<T, N>>(1), swap_parts(b));
}
// a * (c + i * s)
template <class T, int N>
Vec<T, N> turned(long double c, long double s, Vec<T, N> a) {
  return fmaddsub(splat_parts<Vec<T, N>>(c), a,
                  multiply_parts(splat_parts<Vec<T, N>>(s), swap_parts(a)));
}

// ---- powers of two ----

// P[k] and Q[k], k = 0 .. L / 2: sums of y(j) cos(2 pi j k / L) and y(j) sin(2 pi j k / L). Q[0]
// and Q[L / 2] are zero and not set.
template <int L, class V, class Y>
void sums(const Y& y, V* P, V* Q) {
  if constexpr (L == 1) {
    P[0] = y(0);
  } else if constexpr (L == 2) {
    const V a = y(0), b = y(1);
    P[0] = a + b, P[1] = a - b;
  } else {
    constexpr int H = L / 2, F = L / 4, G = L / 8;
    V pe[F + 1], qe[F + 1], pa[G + 1], qa[G + 1], pb[G + 1], qb[G + 1];
    sums<F>([&](int i) { return y(4 * i + 1); }, pa, qa);
    sums<F>([&](int i) { return y((4 * i + L - 1) % L); }, pb, qb);
    sums<H>([&](int i) { return y(2 * i); }, pe, qe);
    P[0] = pe[0] + (pa[0] + pb[0]), P[H] = pe[0] - (pa[0] + pb[0]);
    P[F] = pe[F], Q[F] = pa[0] - pb[0];
    repeat<std::max(G - 1, 0)>([&](auto i) {
      constexpr int k = i + 1;
      constexpr long double c = cosine(k, L), t = sine(k, L) / c;
      const V ax = add(pa[k], -t, qa[k]), ay = add(qa[k], t, pa[k]);
      const V bx = add(pb[k], t, qb[k]), by = add(qb[k], -t, pb[k]);
      const V tx = ax + bx, ty = ay + by, dx = ax - bx, dy = ay - by;
      P[k] = add(pe[k], c, tx), P[H - k] = add(pe[k], -c, tx);
      Q[k] = add(qe[k], c, ty), Q[H - k] = add(-qe[k], c, ty);
      P[F + k] = add(pe[F - k], -c, dy), P[F - k] = add(pe[F - k], c, dy);
      Q[F + k] = add(-qe[F - k], c, dx), Q[F - k] = add(qe[F - k], c, dx);
    });
    if constexpr (G > 0) {
      constexpr long double c = cosine(1, 8);
      const V tx = pa[G] + pb[G], ty = pa[G] - pb[G];
      P[G] = add(pe[G], c, tx), P[H - G] = add(pe[G], -c, tx);
      Q[G] = add(qe[G], c, ty), Q[H - G] = add(-qe[G], c, ty);
    }
  }
}

// ---- any small length ----

// The least factor from the square root on; 0 for a prime.
constexpr int factor_of(int n) {
  for (int a = 2; a < n; ++a)
    if (n % a == 0 && a * a >= n) return a;
  return 0;
}

template <int N, class V, class In, class Out>
void dft(const In& in, const Out& out);

template <int N, class V, class In, class Out>
void dft_of_prime(const In& in, const Out& out) {
  constexpr int H = N / 2;
  const V first = in(0);
  V sum[H + 1], difference[H + 1], total = first;
#pragma GCC unroll 8
  for (int j = 1; j <= H; ++j) {
    const V a = in(j), b = in(N - j);
    sum[j] = a + b, difference[j] = a - b;
    total += sum[j];
  }
  out(0, total);
  repeat<H>([&](int k0) {
    const int k = k0 + 1;
    V p = first, q{};
    repeat<H>([&](int j0) {
      const int j = j0 + 1;
      const long double c = circle<N>.cosine[j * k % N], s = circle<N>.sine[j * k % N];
      p = add(p, c, sum[j]);
      q = j == 1 ? multiply_parts(splat_parts<V>(s), difference[1]) : add(q, s, difference[j]);
    });
    out(k, subtract_i(p, q)), out(N - k, add_i(p, q));
  });
}

constexpr int64_t largest_factor(int64_t n) {  // that is prime
  for (int64_t p = 2; p * p <= n; ++p)
    while (n % p == 0 && n > p) n /= p;
  return n;
}
constexpr bool is_prime(int64_t n) { return n > 1 && largest_factor(n) == n; }

// The least number whose powers are all indices but 0, modulo a prime.
constexpr int generator_of(int prime) {
  const auto power = [=](int64_t x, int64_t exponent) {
    int64_t y = 1;
    for (; exponent; exponent /= 2, x = x * x % prime)
      if (exponent % 2) y = y * x % prime;
    return y;
  };
  // Other powers return to 1 after (prime - 1) / q of them, for a factor q.
  const auto generates = [=](int g) {
    for (int64_t rest = prime - 1, q; rest > 1; rest /= q) {
      q = largest_factor(rest);
      if (power(g, (prime - 1) / q) == 1) return false;
    }
    return true;
  };
  int g = 2;
  while (!generates(g)) ++g;
  return g;
}
// The first `count` powers of that, from 1 on.
template <class Int>
constexpr void list_powers(int prime, int64_t count, Int* to) {
  const int generator = generator_of(prime);
  for (int64_t i = 0, power = 1; i < count; ++i, power = power * generator % prime) to[i] = power;
}

// Larger primes share a loop. With the indices as powers of a generator, which of the roots meets
// which element depends on the sum of two exponents only: neighbouring frequencies read
// neighbouring roots.
constexpr int largest_unrolled_prime = 13, largest_prime = 89;
template <class C>
struct PrimeCircle {
  int n;
  int power[largest_prime / 2];  // of the generator, modulo n; the other half are their negatives
  C root[largest_prime];         // exp(2 pi i power / n)
};
template <class C, int N>
constexpr auto prime_circle = [] {
  PrimeCircle<C> circle{N};
  list_powers(N, N / 2, circle.power);
  for (int i = 0; i < N - 1; ++i) {
    const int p = i < N / 2 ? circle.power[i] : N - circle.power[i - N / 2];
    circle.root[i] = {static_cast<Real<C>>(cosine(p, N)), static_cast<Real<C>>(sine(p, N))};
  }
  return circle;
}();

template <int N, class V, class C = typename V::Element>
[[gnu::noinline]] void dft_of_large_prime(const V* x, V* y) {
  constexpr auto& circle = prime_circle<C, N>;
  constexpr int H = N / 2, together = H == 9 ? 3 : 4;  // frequencies that share what they load
  V sum[H], difference[H], total = x[0];
  for (int i = 0; i < H; ++i) {
    const V a = x[circle.power[i]], b = x[N - circle.power[i]];
    sum[i] = a + b, difference[i] = a - b;
    total += sum[i];
  }
  y[0] = total;
  for (int k0 = 0; k0 < H; k0 += together) {
    const int k = std::min(k0, H - together);  // the last ones overlap
    V p[together], q[together] = {};
    for (V& start : p) start = x[0];
    for (int i = 0; i < H; ++i)
      EACH(t, together) {
        const C& root = circle.root[k + i + t];
        p[t] = fma(splat_parts<V>(root.re), sum[i], p[t]);
        q[t] = fma(splat_parts<V>(root.im), difference[i], q[t]);
      }
    for (int t = 0; t < together; ++t) {
      const int at = circle.power[k + t];
      y[at] = subtract_i(p[t], q[t]), y[N - at] = add_i(p[t], q[t]);
    }
  }
}

// N = A * B: transforms of A residues each, then of B. Coprime factors need no products in between.
template <int N, class V, class In, class Out>
void dft_of_product(const In& in, const Out& out) {
  constexpr int A = factor_of(N), B = N / A;
  constexpr bool coprime = std::gcd(A, B) == 1;
  // 1 modulo one factor and 0 modulo the other.
  constexpr auto unit = [](int one, int zero) {
    int i = zero;
    while (coprime && i % one != 1) i += zero;
    return i;
  };
  constexpr int unit_a = unit(A, B), unit_b = unit(B, A);
  V y[N];
  repeat<B>([&](int b) {
    dft<A, V>([&](int a) { return in(coprime ? (a * B + b * A) % N : a * B + b); },
              [&](int a, V x) { y[a * B + b] = x; });
  });
  if constexpr (!coprime)
    repeat<N>([&](int i) {
      const int turns = i / B * (i % B);
      if (turns) y[i] = turned(circle<N>.cosine[turns], -circle<N>.sine[turns], y[i]);
    });
  EACH(a, A)
    dft<B, V>([&](int b) { return y[a * B + b]; },
              [&](int b, V x) { out(coprime ? (a * unit_a + b * unit_b) % N : a + b * A, x); });
}

// out(k, sum over j of in(j) exp(-2 pi i j k / N)) for all k. Every in() comes before the first
// out().
template <int N, class V, class In, class Out>
void dft(const In& in, const Out& out) {
  if constexpr (N == 1) {
    out(0, in(0));
  } else if constexpr (N == 2) {
    const V a = in(0), b = in(1);
    out(0, a + b), out(1, a - b);
  } else if constexpr (N == 4 || N == 8 || N == 16) {
    V P[N / 2 + 1], Q[N / 2 + 1];
    sums<N, V>(in, P, Q);
    out(0, P[0]), out(N / 2, P[N / 2]);
#pragma GCC unroll 8
    for (int k = 1; k < N / 2; ++k) {
      out(k, subtract_i(P[k], Q[k]));
      out(N - k, add_i(P[k], Q[k]));
    }
  } else if constexpr (factor_of(N)) {
    dft_of_product<N, V>(in, out);
  } else if constexpr (N <= largest_unrolled_prime) {
    dft_of_prime<N, V>(in, out);
  } else {
    const auto moved = [](V x) {
      asm("" : "+x"(x.v));  // else the compiler copies all by one instruction, which takes longer
      return x;
    };
    V x[N], y[N];
#pragma GCC unroll 1
    for (int j = 0; j < N; ++j) x[j] = moved(in(j));
    dft_of_large_prime<N>(x, y);
#pragma GCC unroll 1
    for (int k = 0; k < N; ++k) out(k, moved(y[k]));
  }
}

}  // namespace qel::dft
