/*
 * Measures matrix multiplication at several levels: the complete routine over many shapes, the
 * inner kernel on one panel of A, the packing of A, and a multiplication split into phases. The
 * kernel benchmark skips the driver and must prepare by hand what that would provide: it describes
 * the three blocks, obtains the blocking from the thread mapping, lets the initialisation fill
 * `info` from all of these, and only then times info.multiply. Preparation stays outside the timed
 * lambdas throughout, so the speeds are those of the step named.
 */
#include "kernel_api/gemm.hpp"

#include <vector>

#include "bench/support.hpp"
#include "kernel_api/level3.hpp"
#include "kernel_api/packed_a.hpp"

namespace qel::bench {
namespace {

// Square, with a remainder in both directions, and of little depth; with one or two rows, and with
// few of anything; columns of A in the same places of the caches.
#define GEMM(p, T)                                                                                 \
  void p##product(benchmark::State& state, char transb) {                                          \
    const int64_t m = state.range(0), n = state.range(1), k = state.range(2);                      \
    const int64_t ldb = transb == 'N' ? k : n;                                                     \
    const T one{1};                                                                                \
    std::vector<T> a(m*k, one), b(k*n, one), c(m*n, one);                                          \
    compute<T>(state, flops<T> * m * n * k, [&] {                                                  \
      qel_blas_avx2_x##p##gemm("N", &transb, &m, &n, &k, &one, a.data(), &m, b.data(), &ldb, &one, \
                               c.data(), &m);                                                      \
    });                                                                                            \
    if (std::min({m, n, k}) >= 256) set_goal(state, 0.9);                                          \
  }                                                                                                \
  void x##p##gemm(benchmark::State& state) { p##product(state, 'N'); }                             \
  void x##p##gemm_nt(benchmark::State& state) { p##product(state, 'T'); }                          \
  BENCHMARK(x##p##gemm)                                                                            \
      ->Args({32, 32, 32})                                                                         \
      ->Args({47, 47, 47})                                                                         \
      ->Args({100, 100, 100})                                                                      \
      ->Args({256, 256, 256})                                                                      \
      ->Args({501, 501, 501})                                                                      \
      ->Args({1000, 1000, 48})                                                                     \
      ->Args({1, 200, 200})                                                                        \
      ->Args({2, 200, 200})                                                                        \
      ->Args({200, 4, 4})                                                                          \
      ->Args({1024, 8, 1024});                                                                     \
  BENCHMARK(x##p##gemm_nt)->Args({1, 200, 200})->Args({8, 512, 512});
// B is n by k in memory when transposed and k by n otherwise, so its leading dimension switches
// between n and k. The goal of 0.9 applies only if all three sizes reach 256: the squares of 256
// and 501 have it, whereas 1000 x 1000 x 48 and 1024 x 8 x 1024 run without one. The macro expects
// three arguments in the order m, n, k, so each Args list has to give all of them.
QEL_FOR_SDCZ(GEMM)

// One panel of A against panels of B, all in the first caches.
#define KERNEL(p, T)                                                                             \
  void p##gemm_kernel(benchmark::State& state) {                                                 \
    const int64_t m = tile_rows<T>, n = 16 * tile_columns<T>, k = 192, diagonal = 0;             \
    const T one{1};                                                                              \
    struct alignas(64) Line {                                                                    \
      char bytes[64];                                                                            \
    };                                                                                           \
    std::vector<Line> a(m*k * sizeof(T) / 64), b(n*k * sizeof(T) / 64), c(m*n * sizeof(T) / 64); \
    const auto panel = [](std::vector<Line>& x, int64_t rows, int64_t cols, int64_t ld) {        \
      return describe(reinterpret_cast<T*>(x.data()), rows, cols, ld);                           \
    };                                                                                           \
    const GemmMatDesc a_panel = panel(a, k, m, m), b_panel = panel(b, k, n, n);                  \
    const GemmMatDesc c_block = panel(c, m, n, m);                                               \
    const GemmOpDesc<T> op{.op = Operation::gemm};                                               \
    char thread[88] = {};                                                                        \
    blk_info blocking;                                                                           \
    qel_blas_avx2_##p##gemm_map_thread_to_kernel(thread, &blocking);                             \
    kernel_info<T> info;                                                                         \
    qel_blas_avx2_##p##gemm_initialize_kernel_info(&op, &a_panel, &b_panel, &c_block, &blocking, \
                                                   &info);                                       \
    compute<T>(state, flops<T> * m * n * k,                                                      \
               [&] { info.multiply(&one, &a_panel, &b_panel, &one, &c_block, &diagonal); });     \
    set_goal(state, 0.95);                                                                       \
  }                                                                                              \
  BENCHMARK(p##gemm_kernel);
QEL_FOR_SDCZ(KERNEL)

template <class Entry>
void pack(benchmark::State& state, Entry entry, Op op) {
  // The block is 96 by 192 after any transposition, so both variants move the same 18,432 doubles
  // and their speeds can be compared directly.
  const int64_t m = 96, k = 192;
  const double one = 1;
  std::vector<double> source(m * k, one), packed(m * k);
  // The sizes given are those of the block as the multiplication sees it, while the leading
  // dimension follows the storage. Untransposed, a stored column has m = 96 elements; transposed,
  // the source is stored as 192 by 96 and a column has k = 192.
  const GemmMatDesc block = describe(source.data(), m, k, op == Op::none ? m : k, op);
  // Only the base is given, and it must have room for the full block of m * k elements, which
  // `packed` provides.
  GemmMatDesc panel{.base = packed.data()};
  // Reading and writing are both counted: 2 * 18,432 * 8 = 294,912 bytes per call.
  copy(state, 2.0 * m * k * sizeof one, [&] { entry(&block, &panel, &one, nullptr); });
}
void dgemm_copyan(benchmark::State& state) { pack(state, qel_blas_avx2_dgemm_copyan, Op::none); }
// The copy routine and the Op have to match: the Op also decides the leading dimension in pack,
// and this routine is meant for a transposed source.
void dgemm_copyat(benchmark::State& state) {
  pack(state, qel_blas_avx2_dgemm_copyat, Op::transpose);
}
BENCHMARK(dgemm_copyan);
BENCHMARK(dgemm_copyat);

// The whole depth goes in one piece here, however long it is.
void xdgemm_internal(benchmark::State& state) {
  // Only the depth varies. A depth of 4000 makes A 480 * 4000 * 8 bytes, about 15 MB, against 768
  // kB for 200.
  const int64_t m = 480, n = 480, k = state.range(0);
  const double one = 1;
  std::vector<double> a(m * k, one), b(k * n, one), c(m * n, one);
  // Shared by all phases: each call receives its address, so what the first phase stores here
  // reaches the later ones. It has to outlive the timed loop.
  void* handle;
  // Every phase goes through the same entry point with the full argument list, and only `phase`
  // tells the calls apart. Keeping the list in one place ensures that sizes and pointers agree
  // from creation to destruction.
  const auto run = [&](GemmInternalPhase phase) {
    return qel_blas_avx2_xdgemm_internal("N", "N", &m, &n, &k, &one, a.data(), &m, b.data(), &k,
                                         &one, c.data(), &m, &phase, &handle);
  };
  // The order is fixed: the handle must exist before anything is packed into it, and packing must
  // be done before the first computation.
  run(GemmInternalPhase::create);
  run(GemmInternalPhase::pack);
  // The computation can repeat on one handle, so creation and packing are paid once and stay out
  // of the measured time. For k = 200 a run counts 2 * 480 * 480 * 200 = 92,160,000 operations.
  compute<double>(state, 2.0 * m * n * k, [&] { run(GemmInternalPhase::compute); });
  // This has to wait until the measurement has ended, because every run in it uses the handle.
  run(GemmInternalPhase::destroy);
}
BENCHMARK(xdgemm_internal)->Arg(200)->Arg(4000);

}  // namespace
}  // namespace qel::bench
