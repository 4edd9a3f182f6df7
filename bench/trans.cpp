/*
 * Times kernels that transpose dense matrices, as a share of a plain loop that moves as many
 * bytes. Macros write one benchmark per element type for copies, for packing a GEMM operand and
 * for work in place; a batch and a sum are written out for double. Work from one array to another
 * goes through `copy` with the bytes of all operands, work in place through `update`, which
 * doubles the bytes itself. The thread count is shared state: benchmarks in place set it to 1
 * before they measure and to 0 after, so later ones do not inherit the single thread.
 */
#include "kernel_api/trans.hpp"

#include <cmath>
#include <vector>

#include "bench/support.hpp"
#include "core/control.hpp"
#include "kernel_api/gemm.hpp"
#include "kernel_api/packed_operands.hpp"

namespace qel::bench {
namespace {

// On one thread, beside a plain copy of as many bytes.
#define TRANSPOSE(p, T)                                                                        \
  void p##omatcopy_t(benchmark::State& state) {                                                \
    const size_t n = state.range(0), offset = state.range(1) / sizeof(T);                      \
    std::vector<T> a(n*n), b(n*n + 64);                                                        \
    T* const to = b.data() + -reinterpret_cast<uintptr_t>(b.data()) % 64 / sizeof(T) + offset; \
    copy(state, 2.0 * n * n * sizeof(T), [&] {                                                 \
      qel_trans_avx2_qel_##p##omatcopy2_seq('C', 'T', n, n, T{1}, a.data(), n, 1, to, n, 1);   \
    });                                                                                        \
  }                                                                                            \
  BENCHMARK(p##omatcopy_t)                                                                     \
      ->Args({64, 0})                                                                          \
      ->Args({1000, 0})                                                                        \
      ->Args({1024, 0})                                                                        \
      ->Args({4096, 0})                                                                        \
      ->Args({4097, 0});
// The destination is moved up to a boundary of 64 bytes, then by the second argument in bytes. An
// address 16 past a boundary gives 48 bytes, or 6 doubles. The 64 spare elements of `b` cover both
// moves. Sizes 1024 and 4096 put the elements of a column at strides of a power of two, which
// crowd into few cache sets; 1000 and 4097 avoid that.
QEL_FOR_SDCZ(TRANSPOSE)
BENCHMARK(domatcopy_t)->Args({4096, 8});

// An operand of GEMM that is kept for many products.
#define PACK(name, T, Factor, one)                                                            \
  void name##_pack_t(benchmark::State& state) {                                               \
    const int64_t n = state.range(0), ld = n + 64;                                            \
    const Factor alpha = one;                                                                 \
    std::vector<T> a(n*n), packed(n*ld);                                                      \
    copy(state, 2.0 * n * n * sizeof(T), [&] {                                                \
      qel_blas_avx2_x##name##_pack("A", "T", &n, &n, &n, &alpha, a.data(), &n, packed.data(), \
                                   &ld);                                                      \
    });                                                                                       \
  }                                                                                           \
  BENCHMARK(name##_pack_t)->Arg(100)->Arg(1000)->Arg(4096);
// The factor has a type of its own because it can differ from the elements: gemm_s8u8s32 packs
// bytes with an int, and hgemm passes both as 16-bit patterns. Lines of the packed array are n +
// 64 long, so it is allocated with that length and not with n.
PACK(sgemm, float, float, 1)
PACK(dgemm, double, double, 1)
PACK(hgemm, uint16_t, uint16_t, 0x3c00)
PACK(gemm_s8u8s32, uint8_t, int, 1)

// On all threads: one large matrix among small ones.
void domatcopy_batch(benchmark::State& state) {
  // One entry per group: 31 matrices of 4 by 4, then a large one. All are square, so `n` serves as
  // rows, columns and both line lengths.
  const size_t n[] = {4, size_t(state.range(0))}, count[] = {31, 1}, groups = 2;
  const double alpha[] = {1, 1};
  std::vector<double> a(n[1] * n[1]), b(a.size()), small(31 * 16);
  // Sources are only read, so all 32 may be the same array; a small matrix takes its first 16
  // elements.
  const std::vector<const double*> from(32, a.data());
  std::vector<double*> to(32, b.data());
  // Destinations must not overlap, so each small matrix gets 16 doubles of its own. The last
  // pointer stays at `b`, as the large group comes second.
  for (int i = 0; i < 31; ++i) to[i] = &small[16 * i];
  // The small matrices are left out of the amount: 496 elements beside 9000000.
  copy(state, 2.0 * a.size() * sizeof(double), [&] {
    qel_trans_avx2_qel_domatcopy_batch('C', "TT", n, n, alpha, from.data(), n, to.data(), n, groups,
                                       count);
  });
}
BENCHMARK(domatcopy_batch)->Arg(3000);

void domatadd_nt(benchmark::State& state) {
  const size_t n = state.range(0);
  std::vector<double> a(n * n), b(n * n), c(n * n);
  // Two operands are read and one is written, hence three times the matrix.
  copy(state, 3.0 * n * n * sizeof(double), [&] {
    qel_trans_avx2_qel_domatadd_seq('C', 'N', 'T', n, n, 2, a.data(), n, 3, b.data(), n, c.data(),
                                    n);
  });
}
BENCHMARK(domatadd_nt)->Arg(100)->Arg(1000)->Arg(4096);

// In place: squares, the shapes of the FFT, others, also with gaps between the lines, and a list of
// triples.
#define TRANSPOSE_IN_PLACE(p, T)                                                           \
  void p##imatcopy_t(benchmark::State& state) {                                            \
    const size_t m = state.range(0), n = state.range(1), gap = state.range(2);             \
    std::vector<T> ab(std::max((m + gap) * n, (n + gap) * m));                             \
    qel_core_set_threads(1);                                                               \
    update(state, sizeof(T) * m * n, [&] {                                                 \
      qel_trans_avx2_qel_##p##imatcopy('C', 'T', m, n, T{1}, ab.data(), m + gap, n + gap); \
    });                                                                                    \
    qel_core_set_threads(0);                                                               \
  }
// The array must hold the matrix before and after: n lines of m + gap, then m lines of n + gap.
// Each run takes the contents as m by n again instead of turning them back; they are all zero, so
// nothing depends on the order. Gaps are not counted as moved.
TRANSPOSE_IN_PLACE(s, float)
TRANSPOSE_IN_PLACE(d, double)
TRANSPOSE_IN_PLACE(z, ComplexDouble)
BENCHMARK(simatcopy_t)->Args({1025, 1025, 0})->Args({1030, 1030, 0});
// For 3000 by 1000 with a gap of 2000 the source needs 5000 * 1000 elements but the result 3000 *
// 3000, so here the second size decides.
BENCHMARK(dimatcopy_t)->Args({4097, 4097, 0})->Args({4100, 4100, 0})->Args({3000, 1000, 2000});
// 1009 and 1511 are primes, so these shapes have no common factor by which they could be cut into
// equal square blocks, unlike 300 by 500 with blocks of 100.
BENCHMARK(zimatcopy_t)
    ->Args({1024, 1024, 0})
    ->Args({4097, 4097, 0})
    ->Args({256, 512, 0})
    ->Args({1024, 2048, 0})
    ->Args({300, 500, 0})
    ->Args({1009, 1511, 0})
    ->Args({1009, 1511, 3})
    ->Args({3, 100000, 0});

}  // namespace
}  // namespace qel::bench
