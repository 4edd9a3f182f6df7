// Kernels that multiply a vector by a matrix of small dense blocks, looked up by name, against the
// plain product. What does not count in the matrix is NaN.

#include "kernel_api/sparse_mv.hpp"
#include "tests/sparse/products.hpp"

namespace qel::test {
namespace {

constexpr int64_t block_rows = 5;

// Rows of blocks that follow each other; row 1 is empty, and some blocks are stored twice.
template <class T, class Int>
struct Blocks {
  Int size, base;
  bool by_columns;
  Array<Int> ptr{block_rows + 1}, column{13};
  Array<T> value{column.size() * size * size};

  Blocks(Int size, Int base, bool by_columns) : size(size), base(base), by_columns(by_columns) {
    const int ends[] = {0, 3, 3, 7, 9, 13}, columns[] = {1, 0, 3, 4, 2, 0, 4, 0, 1, 3, 1, 4, 3};
    ptr.fill([&](int64_t r) { return ends[r] + base; });
    column.fill([&](int64_t p) { return columns[p] + base; });
  }
  int64_t rows() const { return block_rows * size; }
  T& at(int64_t p, int64_t r, int64_t c) {
    return value[(p * size + (by_columns ? c : r)) * size + (by_columns ? r : c)];
  }
  // take(block row, block column, row, column, element)
  template <class Take>
  void visit(const Take& take) {
    for (int64_t r = 0; r < block_rows; ++r)
      for (int64_t p = ptr[r] - base; p < ptr[r + 1] - base; ++p)
        for (int64_t i = 0; i < size; ++i)
          for (int64_t j = 0; j < size; ++j) {
            const int64_t c = column[p] - base;
            take(r, c, r * size + i, c * size + j, at(p, i, j));
          }
  }
};

template <class Types>
struct BlockProduct : SparseProduct<Types> {
  using typename SparseProduct<Types>::T;
  using typename SparseProduct<Types>::Int;
  using typename SparseProduct<Types>::Entry;

  static void multiply(Int first, Int last, T alpha, Blocks<T, Int>& a, const T* x, T beta, T* y,
                       SparseOp operation, const SparseMatrixDescriptor& matrix) {
    EXPECT_EQ((SparseProduct<Types>::template kernel<int32_t(QEL_SPARSE_BSR_MV_DEFAULT(T, Int))>(
                  "bsr_mv_def_ker")(first, last, a.base, a.ptr.data(), a.ptr.data() + 1,
                                    a.column.data(), a.value.data(), alpha, beta, x, y, operation,
                                    &matrix, a.by_columns, a.size)),
              0);
  }
  static void multiply(const std::string& kind, Int first, Int last, T alpha, Blocks<T, Int>& a,
                       const T* x, T beta, T* y, const SparseMatrixDescriptor& matrix) {
    const std::string name = (a.by_columns ? "bsr1" : "bsr0") + kind + "_n_mv_ker";
    const auto call = [&](auto* kernel, auto... descriptor) {
      kernel(first, last, a.size, a.base, beta, alpha, y, x, a.value.data(), a.ptr.data(),
             a.column.data(), descriptor...);
    };
    if (kind == "ng")
      call(SparseProduct<Types>::template kernel<void(QEL_SPARSE_BSR_MV(T, Int))>(name));
    else
      call(SparseProduct<Types>::template kernel<void(QEL_SPARSE_BSR_MV(T, Int),
                                                      const SparseMatrixDescriptor*)>(name),
           &matrix);
  }

  // Fills what counts, and gives the entries of op(A). Block triangles and block diagonals have
  // whole diagonal blocks, and so do matrices that are stored in full; ones replace them.
  std::vector<Entry> fill(const Meaning& m, Blocks<T, Int>& a) {
    const bool full = m.one_of(symmetric, hermitian) && !m.is_mirrored();
    const bool whole_blocks = full || m.one_of(block_triangular, block_diagonal);
    std::vector<Entry> all;
    a.visit([&](int64_t br, int64_t bc, int64_t r, int64_t c, T& element) {
      if (!(whole_blocks ? m.counts(br, bc) : m.counts(r, c))) return;
      element = this->random.template value<T>();
      if constexpr (Complex<T>)
        if (m.matrix.matrix_kind == hermitian && r == c) element.im = 0;
      all.push_back({r, c, element});
      if (m.is_mirrored() && r != c) all.push_back(m.mirror(all.back()));
    });
    for (int64_t i = 0; i < a.rows() && m.has_ones(); ++i) all.push_back({i, i, T{1}});
    // What is stored in full is taken for its own transpose, or conjugate transpose.
    const bool turns = m.operation != SparseOp::none && !(full && m.overwrites());
    const bool conjugates = m.operation == SparseOp::conjugate_transpose;
    for (Entry& e : all) {
      if (turns) std::swap(e.row, e.column);
      if (turns && conjugates) e.value = conj(e.value);
    }
    return all;
  }
};
TYPED_TEST_SUITE(BlockProduct, Types);

constexpr int sizes[] = {1, 2, 3, 4, 5, 7, 8, 9, 17};

// In one range and in three. Those that add to y read neither alpha nor beta.
TYPED_TEST(BlockProduct, is_that_of_the_matrix_the_descriptor_means) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  int calls = 0;
  for (const SparseOp operation : operations)
    for (int kind = 20; kind <= 26; ++kind)
      for (int fill = 40; fill <= 42; ++fill)
        for (int diag = 50; diag <= 51; ++diag)
          for (const Int size : sizes) {
            const Meaning m{
                {SparseMatrixKind(kind), SparseFill(fill), SparseDiag(diag)}, operation, false};
            if (m.is_triangle() && fill == 42) continue;
            ++calls;
            Blocks<T, Int> a(size, calls / 2 % 2, calls % 2);
            const auto effective = this->fill(m, a);
            T alpha = this->random.template value<T>(),
              beta = calls % 3 ? this->random.template value<T>() : T{};
            Array<T> x(a.rows(), this->random), y(a.rows());
            const bool adds = !m.overwrites();
            if (adds) alpha = beta = T{1};
            if (!is_zero(beta)) this->random.fill(y);
            const auto want = this->product(effective, alpha, beta, x, y);
            if (adds) alpha = beta = poison<T>();
            const Int ranges = calls % 5 ? 1 : 3;
            for (Int i = 0; i < ranges; ++i)
              this->multiply(block_rows * i / ranges, block_rows * (i + 1) / ranges, alpha, a,
                             x.data(), beta, y.data(), operation, m.matrix);
            this->expect_near(want, y,
                              (testing::Message() << m.name() << " size " << size).GetString());
          }
}

// These take the stored diagonal also where the descriptor speaks of ones.
TYPED_TEST(BlockProduct, of_the_optimised_kernels) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  int calls = 0;
  for (const std::string name : {"ng", "nt", "nblt"})
    for (const SparseMatrixKind kind :
         {general, triangular, block_triangular, block_diagonal, diagonal})
      for (const SparseFill fill : {SparseFill::lower, SparseFill::upper})
        for (const Int size : sizes) {
          const bool served = name == "ng"   ? kind == general
                              : name == "nt" ? kind == triangular
                                             : kind == block_triangular || kind == block_diagonal;
          const Meaning m{{kind, fill, SparseDiag::non_unit}, SparseOp::none, false};
          if (name == "ng" && !served) continue;
          ++calls;
          Blocks<T, Int> a(size, calls / 2 % 2, calls % 2);
          const auto effective = served ? this->fill(m, a) : decltype(this->fill(m, a)){};
          const T alpha = this->random.template value<T>(),
                  beta = calls % 3 ? this->random.template value<T>() : T{};
          Array<T> x(a.rows(), this->random), y(a.rows());
          if (!is_zero(beta)) this->random.fill(y);
          const Array<T> old = y;
          const auto want = this->product(effective, alpha, beta, x, y);
          for (Int i = 0; i < 3; ++i)
            this->multiply(name, block_rows * i / 3, block_rows * (i + 1) / 3, alpha, a, x.data(),
                           beta, y.data(), {kind, fill, SparseDiag::unit});
          if (!served) {
            EXPECT_TRUE(y == old) << name << ' ' << int(kind);
            continue;
          }
          this->expect_near(
              want, y, (testing::Message() << name << m.name() << " size " << size).GetString());
          if (name != "ng") continue;
          Array<T> same = old;
          EXPECT_EQ(
              (this->template kernel<int32_t(QEL_SPARSE_BSR_SP_MV(T, Int))>("bsr_ng_avx512_sp_mv")(
                  block_rows, block_rows, size, a.ptr.data(), a.column.data(), a.value.data(),
                  alpha, x.data(), beta, same.data(), a.base, a.by_columns)),
              0);
          EXPECT_TRUE(same == y) << size;
        }
}

// Without blocks that count alpha is left out, so that an infinite one does no harm.
TYPED_TEST(BlockProduct, leaves_empty_rows_to_beta) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  const T alpha{std::numeric_limits<Real<T>>::infinity()};
  for (const Int size : {4, 9}) {
    Blocks<T, Int> a(size, 0, false);
    Array<T> x(a.rows(), T{1}), y(a.rows(), T{2});
    this->multiply("ng", 1, 2, alpha, a, x.data(), T{3}, y.data(), whole);
    EXPECT_TRUE(y[size] == T{6} && y[0] == T{2});
    this->multiply("ng", 1, 2, alpha, a, x.data(), T{}, y.data(), whole);
    EXPECT_TRUE(y[size] == T{});
  }
}

// ---- order: a large number, 1 and its opposite in one row of op(A) ----

// Two blocks of 4 by 4 in the first row, or mirrored in the first column. y begins with 0, and
// where the kernel adds with 1.
struct Places {
  const char* kernel;  // or null: the default one
  bool by_columns, mirrored;
  int large, one, opposite;  // columns of the row, 4 to a block; -1: none
  bool survives;
};
TYPED_TEST(BlockProduct, adds_in_the_order_of_the_storage) {
  using T = typename TestFixture::T;
  using Int = typename TestFixture::Int;
  const Real<T> large = 4 / std::numeric_limits<Real<T>>::epsilon();
  // The last block is one of row 0 and column 1, and the first two rows of blocks are used.
  for (const Places& c : std::initializer_list<Places>{
           {"ng", false, false, 0, 1, 4, true},  // each column keeps its sum through the row
           {"ng", true, false, 0, 1, 4, false},
           {"ng", true, false, 4, 0, 5, true},
           {"nblt", false, false, 0, 1, 4, false},  // a total for each block
           {"nblt", false, false, 4, 0, 5, true},
           {"nblt", true, false, 0, 1, 4, false},
           {"nblt", true, false, 4, 0, 5, true},
           {nullptr, false, true, 0, -1, 1, false},  // every product at once
           {nullptr, true, true, 0, -1, 1, true}}) {
    Blocks<T, Int> a(4, 0, c.by_columns);
    a.value = Array<T>(a.value.size(), T{});
    a.ptr.fill([](int64_t r) { return r ? 2 : 0; });
    a.column[0] = 1, a.column[1] = 2;
    for (const auto& [place, value] : {std::pair{c.large, large}, {c.one, 1}, {c.opposite, -large}})
      if (place >= 0)
        (c.mirrored ? a.at(place / 4, place % 4, 0) : a.at(place / 4, 0, place % 4)) = T{value};
    Array<T> x(a.rows(), T{1}), y(a.rows(), T{Real<T>(c.mirrored)});
    if (c.kernel)
      this->multiply(c.kernel, 0, 1, T{1}, a, x.data(), T{}, y.data(),
                     {block_triangular, SparseFill::upper, SparseDiag::non_unit});
    else
      this->multiply(0, 1, T{1}, a, x.data(), T{1}, y.data(), SparseOp::transpose, whole);
    EXPECT_EQ((y[c.mirrored ? 4 : 0] == T{1}), c.survives)
        << (c.kernel ? c.kernel : "default") << c.by_columns << c.large << c.one << c.opposite;
  }
}

}  // namespace
}  // namespace qel::test
