/*
 * Measures routines on compact batches, where many small matrices of one order are interleaved so
 * that a vector register holds the same element of several of them. Groups builds such a batch of
 * identity matrices, in_place runs a routine over one and counts the arithmetic for the whole
 * batch, and the COMPACT macro supplies the calls and their operation counts for real and complex
 * doubles. At the end, moves times the conversion between ordinary matrices and a batch, with one
 * argument list for both directions.
 */
#include "kernel_api/compact.hpp"

#include <vector>

#include "bench/support.hpp"
#include "kernel_api/compact_lapack.hpp"

namespace qel::bench {
namespace {

// Column-major identity matrices of one order, as many as the first cache holds beside two more
// such batches. Every routine leaves them as they are, so it can run on them again and again.
template <class T>
struct Groups {
  // `parts` is 1 for real and 2 for complex types. `w` is the number of matrices in one group, as
  // many as there are reals in 32 bytes: 4 for double, 8 for float.
  static constexpr int64_t parts = sizeof(T) / sizeof(Real<T>), w = 32 / sizeof(Real<T>);
  // The count is a whole number of groups, and at least one however large the order. Doubles of
  // order 4 take 512 bytes per group, so 8 kB hold 16 groups or 64 matrices; at order 16 one group
  // fills the 8 kB exactly. The 16 spare reals are at least 64 bytes even for float, enough to
  // move `values` up to the next cache line.
  explicit Groups(int64_t n, int64_t bytes = 8 << 10)
      : n(n),
        count(w * std::max<int64_t>(1, bytes / (n * n * w * sizeof(T)))),
        size(count * n * n * parts),
        memory(size + 16),
        values(
            reinterpret_cast<Real<T>*>((reinterpret_cast<uintptr_t>(memory.data()) + 63) & -64)) {
    // From the outside in, the layout is group, element by columns, real or imaginary part, matrix
    // within the group. An element is on the diagonal if its index in the matrix is a multiple of
    // n + 1, and only its real part becomes 1. For ComplexDouble of order 8, i = 72 to 75 belong
    // to element 72 / 8 = 9, the second on the diagonal, and are set to 1; 76 to 79 are its
    // imaginary parts and stay 0.
    for (int64_t i = 0; i < size; ++i)
      values[i] = i / (w * parts) % (n * n) % (n + 1) == 0 && i / w % parts == 0;
  }
  // The constructor computes each member from those before it, so this order of declaration must
  // stay. `values` points into `memory`, and a copied object would still point into the original's
  // buffer; pass Groups by reference.
  int64_t n, count, size;
  std::vector<Real<T>> memory;
  Real<T>* values;  // from a cache line on
};

// `terms` are the multiply-adds for each matrix in n^3.
template <class T, class Work>
void in_place(benchmark::State& state, double terms, Work work, int64_t bytes = 24 << 10) {
  // The default of 24 kB lets a routine with a single operand use the room that three batches of 8
  // kB would share. The work is counted for all a.count matrices, since one call handles the whole
  // batch.
  const int64_t n = state.range(0);
  Groups<T> a(n, bytes);
  compute<T>(state, flops<T> * terms * n * n * n * a.count, [&] { work(a); });
}

// These are named objects because the LAPACK routines take their address, while the
// multiplication, the solve and the conversions take them by value. Groups lays out its batches by
// hand, so `format` and its `w` have to agree.
constexpr int32_t by_columns = 102, upper = 121, format = 182;

// The second argument of in_place is the leading term of the operation count: at order 8 the
// inverse takes 2/3 * 512, or about 341 multiply-adds per matrix. The fractions start from 1. or
// 2. because integer division would make them 0. Routines with further operands pass 8 kB so that
// the batches fit side by side. `tau` needs one entry per column of each matrix: 192 matrices of
// doubles of order 4 use 768 of its 24,576.
#define COMPACT(p, T)                                                                              \
  void p##gemm_compact(benchmark::State& state) {                                                  \
    const Groups<T> x(state.range(0)), y(state.range(0));                                          \
    in_place<T>(                                                                                   \
        state, 1,                                                                                  \
        [&](Groups<T>& a) {                                                                        \
          qel_blas_avx2_x##p##gemm_compact(by_columns, 111, 111, a.n, a.n, a.n, T{1}, x.values,    \
                                           a.n, y.values, a.n, T{1}, a.values, a.n, format,        \
                                           a.count);                                               \
        },                                                                                         \
        8 << 10);                                                                                  \
  }                                                                                                \
  void p##trsm_compact(benchmark::State& state) {                                                  \
    const Groups<T> l(state.range(0));                                                             \
    in_place<T>(                                                                                   \
        state, 0.5,                                                                                \
        [&](Groups<T>& a) {                                                                        \
          qel_blas_avx2_x##p##trsm_compact(by_columns, 141, 122, 111, 131, a.n, a.n, T{1},         \
                                           l.values, a.n, a.values, a.n, format, a.count);         \
        },                                                                                         \
        8 << 10);                                                                                  \
  }                                                                                                \
  void p##getrfnp_compact(benchmark::State& state) {                                               \
    in_place<T>(state, 1. / 3, [](Groups<T>& a) {                                                  \
      int64_t info;                                                                                \
      qel_lapack_ps_avx2_##p##getrfnp_compact_ps(&by_columns, &a.n, &a.n, a.values, &a.n, &info,   \
                                                 &format, &a.count);                               \
    });                                                                                            \
  }                                                                                                \
  void p##getrinp_compact(benchmark::State& state) {                                               \
    in_place<T>(state, 2. / 3, [](Groups<T>& a) {                                                  \
      int64_t info, lwork = 1;                                                                     \
      Real<T> work;                                                                                \
      qel_lapack_ps_avx2_##p##getrinp_compact_ps(&by_columns, &a.n, a.values, &a.n, &work, &lwork, \
                                                 &info, &format, &a.count);                        \
    });                                                                                            \
  }                                                                                                \
  void p##potrf_compact(benchmark::State& state) {                                                 \
    in_place<T>(state, 1. / 6, [](Groups<T>& a) {                                                  \
      int64_t info;                                                                                \
      qel_lapack_ps_avx2_##p##potrf_compact_ps(&by_columns, &upper, &a.n, a.values, &a.n, &info,   \
                                               &format, &a.count);                                 \
    });                                                                                            \
  }                                                                                                \
  void p##geqrf_compact(benchmark::State& state) {                                                 \
    std::vector<Real<T>> tau(24 << 10);                                                            \
    in_place<T>(state, 2. / 3, [&](Groups<T>& a) {                                                 \
      int64_t info, lwork = 1;                                                                     \
      Real<T> work;                                                                                \
      qel_lapack_ps_avx2_##p##geqrf_compact_ps(&by_columns, &a.n, &a.n, a.values, &a.n,            \
                                               tau.data(), &work, &lwork, &info, &format,          \
                                               &a.count);                                          \
    });                                                                                            \
  }
COMPACT(d, double)
COMPACT(z, ComplexDouble)

BENCHMARK(dgemm_compact)->Arg(4)->Arg(8)->Arg(16);
// The solve has the identity as its triangle, so the right-hand sides come out unchanged.
BENCHMARK(dtrsm_compact)->Arg(4)->Arg(8)->Arg(16);
// Without pivoting the factorisation depends on nonzero pivots; the identity offers a 1 at every
// step, also when its own result is factored again.
BENCHMARK(dgetrfnp_compact)->Arg(4)->Arg(8)->Arg(16);
// The inverse starts from LU factors, and the identity is already its own factorisation, so no
// getrfnp call has to come first.
BENCHMARK(dgetrinp_compact)->Arg(4)->Arg(8);
BENCHMARK(dpotrf_compact)->Arg(4)->Arg(8);
BENCHMARK(dgeqrf_compact)->Arg(4)->Arg(8);
// A complex group of order 8 takes 4 kB, so the 8 kB batches hold 8 matrices and the 24 kB ones
// 24.
BENCHMARK(zgemm_compact)->Arg(8);
BENCHMARK(ztrsm_compact)->Arg(8);
BENCHMARK(zgetrfnp_compact)->Arg(8);
BENCHMARK(zgetrinp_compact)->Arg(8);
BENCHMARK(zpotrf_compact)->Arg(8);
BENCHMARK(zgeqrf_compact)->Arg(8);

// Into compact storage and back, beside a plain copy of as many bytes.
template <class Call>
void moves(benchmark::State& state, Call call) {
  // Order 8 in the default 8 kB gives 4 groups, thus 16 matrices and 1024 doubles.
  Groups<double> packed(8);
  std::vector<double> plain(packed.size);
  std::vector<double*> matrices;
  // The ordinary matrices lie one behind the other in `plain`, 8 * 8 = 64 doubles each. The
  // routines want a pointer to every one of them, so the list has as many entries as the batch has
  // matrices.
  for (int64_t p = 0; p < packed.count; ++p) matrices.push_back(&plain[p * 64]);
  // Bytes read and bytes written both count, hence the factor 2: 16 kB per call.
  copy(state, 2 * sizeof(double) * packed.size,
       [&] { call(by_columns, 8, 8, matrices.data(), 8, packed.values, 8, format, packed.count); });
}
// Packing and unpacking take the same arguments in the same order, with the ordinary matrices
// before the compact ones. Only the direction of the transfer differs, so moves needs no case for
// it.
void dgepack_compact(benchmark::State& state) { moves(state, qel_blas_avx2_xdgepack_compact); }
void dgeunpack_compact(benchmark::State& state) { moves(state, qel_blas_avx2_xdgeunpack_compact); }
BENCHMARK(dgepack_compact);
BENCHMARK(dgeunpack_compact);

}  // namespace
}  // namespace qel::bench
