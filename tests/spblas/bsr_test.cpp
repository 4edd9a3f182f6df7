// Every kernel for matrices of small dense blocks, looked up by its name, against the plain
// definition of its codes.

#include <algorithm>
#include <array>

#include "kernel_api/spblas.hpp"
#include "tests/spblas/dense.hpp"
#include "tests/spblas/names.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

// Blocks in compressed rows, with a gap behind each row. Elements are poison until they are set.
template <class T, class Int>
struct Blocks {
  Int m, size, shift = 0;
  // Blocks are stored by columns in a one-based matrix and by rows in a zero-based one. The
  // default reads one_based, which therefore has to be declared first.
  bool one_based, by_columns = one_based;
  // Block row and block column count from 0, and position is the index among the stored blocks,
  // gaps included. A block that occurs twice has two places.
  struct Place {
    int64_t row, column, position;
  };
  std::vector<Place> places;
  Array<T> value;
  Array<Int> column, begin, end;

  Blocks(Int m, Int size, bool one_based, const std::vector<std::vector<int>>& columns, Int origin,
         Int gap, Int shift = 0)
      : m(m), size(size), shift(shift), one_based(one_based), begin(m), end(m) {
    int64_t at = 0;
    for (Int r = 0; r < m; ++r) {
      // The gap comes in front of each row but the first, so the arrays end with the last block. A
      // gap of 2 puts the first three rows of pattern at 0 to 3, 5 to 5 and 7 to 12, ends
      // excluded, before origin is added.
      if (r) at += gap;
      begin[r] = at + origin;
      for (int c : columns[r]) places.push_back({r, c, at++});
      end[r] = at + origin;
    }
    value = Array<T>(at * size * size);
    column = Array<Int>(at);
    // A zero-based matrix has shift added to its column numbers, a one-based one has it taken
    // away. Column 4 is stored as 4 - 3 = 1 for a zero-based shift of -3, and as 4 + 1 - 1 = 4 for
    // a one-based shift of 1.
    for (const Place& p : places) column[p.position] = p.column + (one_based ? 1 - shift : shift);
  }
  // For size 3, position 2, row 1 and column 0, the index is (2 * 3 + 1) * 3 + 0 = 21 by rows and
  // (2 * 3 + 0) * 3 + 1 = 19 by columns.
  T& at(const Place& p, int64_t r, int64_t c) {
    return value[(p.position * size + (by_columns ? c : r)) * size + (by_columns ? r : c)];
  }
  // take(row, column, element) with the rows and columns of the whole matrix.
  template <class Take>
  void visit(const Take& take) {
    // Elements go out by reference, so a callback can set one and use it in the same step. The
    // order does not depend on the layout inside the blocks, so equal random numbers land on equal
    // elements in both layouts.
    for (const Place& p : places)
      for (Int r = 0; r < size; ++r)
        for (Int c = 0; c < size; ++c) take(p.row * size + r, p.column * size + c, at(p, r, c));
  }
};

// A kind of matrix and the codes of a call.
struct Kind {
  std::string name;
  int op = 0, fill = 0, diag = 0;

  bool has_all_codes() const { return name == "sym" || name == "her" || name == "tr"; }
  bool on_side(int64_t r, int64_t c) const { return fill == 1 ? r > c : r < c; }
  // Rows and columns are those of the whole matrix, so a diagonal block is cut through: with fill
  // 1 a symmetric kind takes only what lies below the diagonal, and the diagonal itself if diag is
  // 1. The diagonal of skew is left out whatever the codes say.
  bool counts(int64_t r, int64_t c) const {
    if (name == "gen") return true;
    if (name == "diag" || name == "tr") return r == c ? diag == 1 : name == "tr" && on_side(r, c);
    return r == c ? name != "skew" && diag != 0 : on_side(r, c);
  }
  // add(i, j, value) for what the stored element at (r, c) brings.
  template <class T, class Add>
  void expand(int64_t r, int64_t c, T a, const Add& add) const {
    if (!counts(r, c)) return;
    if (name == "diag") return add(r, r, a);
    // Operation 1 takes the matrix as stored, 0 its transpose and 2 its conjugate transpose. For
    // tr, 2 transposes without conjugating.
    if (name == "gen") return op == 1 ? add(r, c, a) : add(c, r, op ? conj(a) : a);
    if (name == "tr") return op == 1 ? add(r, c, a) : add(c, r, a);
    if (name == "skew") return add(r, c, a), add(c, r, -a);
    // A stored element off the diagonal brings two terms, in place and mirrored. For her,
    // operation 0 conjugates the mirrored one, 1 the one in place and 2 both: 1 + 2i at (4, 2)
    // with operation 1 brings 1 - 2i there and 1 + 2i at (2, 4). The diagonal keeps its imaginary
    // part.
    const bool hermitian = name == "her";
    if (r == c) return add(r, r, op == 2 ? conj(a) : a);
    add(r, c, (hermitian ? op != 0 : op == 2) ? conj(a) : a);
    add(c, r, (hermitian ? op != 1 : op == 2) ? conj(a) : a);
  }
};
template <class T>
std::vector<Kind> kinds() {
  // This comes to 43 kinds for a complex type and 31 for a real one, which goes without her.
  std::vector<Kind> all{{"skew", 0, 0}, {"skew", 0, 1}, {"diag", 0, 0, 0}, {"diag", 0, 0, 1}};
  for (int op : {0, 1, 2}) {
    all.push_back({"gen", op});
    for (const char* name : {"sym", "tr", "her"})
      for (int codes = 0; codes < 4 && (Complex<T> || *name != 'h'); ++codes)
        all.push_back({name, op, codes / 2, codes % 2});
  }
  return all;
}

template <class T, class Int>
void multiply(const Kind& kind, Int n, T alpha, const Blocks<T, Int>& a, const T* b, Int ldb, T* c,
              Int ldc) {
  const std::string name =
      build<Int>() + (a.one_based ? "" : "cspblas_") + letter<T> + "bsrmm" + kind.name;
  // The single code means something else for each kernel that takes just one: the operation for
  // gen, the fill for skew, the diagonal for diag.
  const Int op = kind.op, fill = kind.fill, diag = kind.diag,
            single = kind.name == "gen"    ? op
                     : kind.name == "skew" ? fill
                                           : diag;
  const auto call = [&](auto* f, auto... codes) {
    if (f)
      f(codes..., &a.m, &n, &a.size, &alpha, a.value.data(), a.column.data(), a.begin.data(),
        a.end.data(), b, &ldb, c, &ldc, &a.shift);
  };
  if (kind.has_all_codes())
    call(find<void(const Int*, const Int*, const Int*, QEL_BSRMM(T, Int))>(name), &op, &fill,
         &diag);
  else
    call(find<void(const Int*, QEL_BSRMM(T, Int))>(name), &single);
}

template <class Width>
class BsrKernels : public testing::Test {};
TYPED_TEST_SUITE(BsrKernels, Widths);

// In no order, some twice, and the diagonal missing, in the middle, last and twice.
const std::vector<std::vector<int>> pattern{{1, 0, 3}, {}, {4, 2, 0, 4, 2}, {0, 1}, {3, 1, 4}};
// Has to agree with the number of lists in pattern, since Blocks reads one for each block row. The
// column numbers stay below it too, as the matrix is square.
constexpr int block_rows = 5;

struct Setting {
  int origin, gap, shift, columns;
};

// What the kind does not count stays poison.
TYPED_TEST(BsrKernels, multiply_dense_matrices_as_their_codes_say) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    Random random;
    int call = 0;
    for (const Kind& kind : kinds<T>())
      for (const bool one_based : {false, true})
        for (const Int size : {1, 2, 3, 4, 5, 6, 7, 8, 9, 12, 17}) {
          // The counter moves to another setting with each call. Eleven sizes and four settings
          // have no common factor, so a size meets all four settings within four rounds.
          const Setting s = std::array<Setting, 4>{
              Setting{0, 0, 0, 1}, {1, 1, 1, 17}, {100, 2, -3, 2}, {1, 0, 0, 5}}[call++ % 4];
          Blocks<T, Int> a(block_rows, size, one_based, pattern, s.origin, s.gap, s.shift);
          // These one-based kernels work on one column whatever number they are given. The arrays
          // then hold just one, while the call below still passes s.columns.
          const bool single =
              one_based && (kind.name == "skew" || kind.name == "diag" || kind.name == "tr");
          const int64_t n = block_rows * size, columns = single ? 1 : s.columns,
                        gap = columns == 1 ? 0 : 3;
          Dense<T> x(n, columns, one_based, random, gap), y(n, columns, one_based, random, gap);
          const T alpha = random.value<T>();
          std::vector<Sum<T>> want(n * columns);
          const auto add = [&](int64_t i, int64_t j, T value) {
            for (int64_t c = 0; c < columns; ++c)
              want[i * columns + c].add(wide(alpha) * wide(value) * wide(x(j, c)));
          };
          for (int64_t i = 0; i < n; ++i)
            for (int64_t c = 0; c < columns; ++c) want[i * columns + c].add(wide(y(i, c)));
          a.visit([&](int64_t r, int64_t c, T& element) {
            if (kind.counts(r, c)) element = random.value<T>();
            kind.expand(r, c, element, add);
            // A unit diagonal of tr comes in once for each stored diagonal block. In pattern,
            // block row 2 stores its diagonal block twice and takes its part of x twice, while
            // block row 3 has none and takes nothing.
            if (kind.name == "tr" && kind.diag != 1 && r == c) add(r, r, T{1});
          });
          // For diag the ones do not depend on stored blocks: each row gets alpha * x once, even
          // where it has no block.
          if (kind.name == "diag" && kind.diag != 1)
            for (int64_t i = 0; i < n; ++i) add(i, i, T{1});
          multiply<T, Int>(kind, s.columns, alpha, a, x.stored.data(), x.stored.ld, y.stored.data(),
                           y.stored.ld);
          for (int64_t i = 0; i < n; ++i)
            for (int64_t c = 0; c < columns; ++c)
              ASSERT_LE(distance(y(i, c), want[i * columns + c]), 8)
                  << letter<T> << kind.name << ' ' << kind.op << kind.fill << kind.diag << " base "
                  << one_based << " size " << size << " columns " << columns << " at " << i << ' '
                  << c;
        }
  });
}

// Rows or columns of C that lie on one another keep every update.
TEST(BsrProducts, add_up_lines_at_one_place) {
  for (const char* name : {"sym", "her", "skew"})
    for (const bool one_based : {false, true}) {
      using T = ComplexDouble;
      if (one_based && *name == 's' && name[1] == 'k') continue;  // one column
      Random random;
      Blocks<T, int64_t> a(block_rows, 3, one_based, pattern, 0, 0);
      // Small whole numbers keep the sums exact, so the updates may come in any order and still be
      // compared for equality.
      a.visit([&](int64_t, int64_t, T& element) { element = {Real<T>(random.integer(-9, 9)), 1}; });
      constexpr int64_t n = 3 * block_rows, columns = 5;
      Dense<T> x(n, columns, one_based, T{1}, 0), apart(n, columns, one_based, T{}, 0);
      // A leading dimension of 0 lays the lines of C on one another: its columns, of n elements,
      // in a one-based call and its rows in a zero-based one. want adds up the same lines from a
      // product in which they lie apart.
      std::vector<T> line(one_based ? n : columns), want = line;
      const Kind kind{name, 1, 1, 1};
      multiply<T, int64_t>(kind, columns, T{2}, a, x.stored.data(), x.stored.ld,
                           apart.stored.data(), apart.stored.ld);
      multiply<T, int64_t>(kind, columns, T{2}, a, x.stored.data(), x.stored.ld, line.data(), 0);
      for (int64_t i = 0; i < n; ++i)
        for (int64_t j = 0; j < columns; ++j)
          want[one_based ? i : j] = want[one_based ? i : j] + apart(i, j);
      for (size_t i = 0; i < line.size(); ++i) EXPECT_TRUE(line[i] == want[i]) << name << one_based;
    }
}

// y := beta * y + alpha * A * x, and the two symmetric kernels, which add to y.
enum class Vector { general, lower, upper };
template <class T, class Int>
void multiply(Vector kind, Int first, Int last, T alpha, const Blocks<T, Int>& a, const T* x,
              T beta, T* y) {
  const std::string name = build<Int>() + letter<T> + "bsr" + char('0' + a.one_based),
                    end = a.one_based ? "f__" : "c__";
  if (kind == Vector::general) {
    if (const auto f = find<void(QEL_BSR_GEMVOUT_PAR(T, Int))>(name + "ng__" + end + "gemvout_par"))
      f(&first, &last, nullptr, &a.size, &alpha, a.value.data(), a.column.data(), a.begin.data(),
        a.end.data(), x, &beta, y);
    return;
  }
  const bool upper = kind == Vector::upper;
  // The upper kernel gets x and y from row first on. Its elements have r <= c, so it needs nothing
  // before that row: a first of 4 and a size of 3 skip 9 elements.
  const Int skipped = upper ? (first - 1) * a.size : 0;
  if (const auto f = find<void(QEL_BSR_MVOUT_PAR(T, Int))>(name + (upper ? "nsun" : "nsln") + end +
                                                           "mvout_par"))
    f(&first, &last, nullptr, &a.size, &alpha, a.value.data(), a.column.data(), a.begin.data(),
      a.end.data(), x + skipped, y + skipped);
}

// A zero beta overwrites without reading.
TYPED_TEST(BsrKernels, multiply_one_vector_by_ranges_of_rows) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    Random random;
    for (const Vector vector : {Vector::general, Vector::lower, Vector::upper})
      for (const bool one_based : {false, true})
        for (const Int size : {1, 2, 3, 4, 5, 6, 7, 8, 9, 12, 17})
          for (const Int ranges : {1, 3}) {
            const bool general = vector == Vector::general;
            const Kind kind = general ? Kind{"gen", 1} : Kind{"sym", 0, vector == Vector::lower, 1};
            Blocks<T, Int> a(block_rows, size, one_based, pattern, ranges, ranges);
            const int64_t n = block_rows * size;
            Array<T> x(n, random), y(n, random);
            // The symmetric kernels take no beta, which amounts to 1. The general one gets 0 for
            // odd sizes and a random number for even ones.
            const T alpha = random.value<T>(), beta = !general   ? T{1}
                                                      : size % 2 ? T{}
                                                                 : random.value<T>();
            if (is_zero(beta)) y = Array<T>(n);
            std::vector<Sum<T>> want;
            for (const T& old : y) want.emplace_back(beta, old);
            a.visit([&](int64_t r, int64_t c, T& element) {
              if (kind.counts(r, c)) element = random.value<T>();
              kind.expand(r, c, element, [&](int64_t i, int64_t j, T value) {
                want[i].add(wide(alpha) * wide(value) * wide(x[j]));
              });
            });
            // Three ranges over five rows are 1 to 1, 2 to 3 and 4 to 5, with both ends included.
            // A symmetric range also adds to mirrored rows outside itself, so no row can be
            // checked before the last call.
            for (Int part = 0; part < ranges; ++part)
              multiply<T, Int>(vector, block_rows * part / ranges + 1,
                               block_rows * (part + 1) / ranges, alpha, a, x.data(), beta,
                               y.data());
            for (int64_t i = 0; i < n; ++i)
              ASSERT_LE(distance(y[i], want[i]), 8) << letter<T> << int(vector) << " base "
                                                    << one_based << " size " << size << " at " << i;
          }
  });
}

// Column 0 of C += alpha * op(A) * B, with the same numbers whatever the width and the layout.
template <class T, class Int>
Array<T> first_column(const Kind& kind, bool one_based, Int size, Int columns) {
  Random random;
  Blocks<T, Int> a(block_rows, size, one_based, pattern, 0, 0);
  a.visit([&](int64_t, int64_t, T& element) { element = random.value<T>(); });
  const int64_t n = block_rows * size;
  // The matrix is drawn before these, so the number of columns cannot change it. They use up more
  // numbers the wider they are, which is why column 0 is then overwritten from a generator of its
  // own.
  Dense<T> x(n, columns, one_based, random, 0), y(n, columns, one_based, random, 0);
  // These do not depend on the number of columns.
  Random own(2);
  for (int64_t i = 0; i < n; ++i) x(i, 0) = own.value<T>(), y(i, 0) = own.value<T>();
  multiply<T, Int>(kind, columns, T{3}, a, x.stored.data(), x.stored.ld, y.stored.data(),
                   y.stored.ld);
  Array<T> column(n);
  column.fill([&](int64_t i) { return y(i, 0); });
  return column;
}

TEST(BsrBits, depend_neither_on_the_width_of_integers_nor_on_other_columns) {
  for_all_precisions([]<class T>(T) {
    for (const Kind& kind : kinds<T>())
      for (const int size : {1, 3, 4, 7, 8, 17}) {
        Array<T> by_rows;
        for (const bool one_based : {false, true}) {
          // Two columns serve as the reference. A single column is compared only between the
          // widths of integers, as it may be added up in another order.
          const auto expected = first_column<T, int64_t>(kind, one_based, size, 2);
          for (const int columns : {1, 2, 5, 17}) {
            const auto wide = first_column<T, int64_t>(kind, one_based, size, columns);
            EXPECT_TRUE((wide == first_column<T, int32_t>(kind, one_based, size, columns)));
            EXPECT_TRUE(columns == 1 || wide == expected) << kind.name << size << ' ' << columns;
          }
          // Both layouts agree where neither the diagonal nor a rule for one column comes in.
          if (!one_based) by_rows = expected;
          const bool same = kind.diag == 0 && (kind.name == "sym" || kind.name == "her");
          EXPECT_TRUE(!one_based || !same || expected == by_rows) << kind.name << size;
        }
      }
  });
}

// y begins with 1; a large number and its opposite meet x = 1 in row 0, in columns or blocks of the
// row. The 1 survives where they cancel before they reach y.
struct Meeting {
  const char* kind;
  bool one_based;
  int size, columns;
  int large, opposite;  // columns of row 0, from block 1 on
  bool survives;
};
template <class T>
void expect_survivors(std::initializer_list<Meeting> cases) {
  for (const Meeting& c : cases) {
    const bool mirrored = *c.kind == 's';  // then row 0 is column 0 of the stored triangle
    // Row 0 reaches blocks 1 and 2: directly for gen, and for sym through the first block column
    // of rows 1 and 2, mirrored.
    Blocks<T, int64_t> a(3, c.size, c.one_based,
                         mirrored ? std::vector<std::vector<int>>{{}, {0}, {0}}
                                  : std::vector<std::vector<int>>{{1, 2}, {}, {}},
                         0, 0);
    // Large enough to swallow the 1: for double it is 2^54, above which neighbouring numbers are 4
    // apart. So 1 + large rounds to large, and taking large away again leaves 0.
    const Real<T> large = 4 / std::numeric_limits<Real<T>>::epsilon();
    a.visit([&](int64_t row, int64_t column, T& element) {
      // Counted from the first column of block 1, so for size 4 a value of 4 means the first
      // column of block 2.
      const int64_t i = (mirrored ? row : column) - c.size, other = mirrored ? column : row;
      element = T{other != 0 ? 0 : i == c.large ? large : i == c.opposite ? -large : 0};
    });
    std::vector<T> x(3 * c.size * c.columns, T{1}), y = x;
    const int64_t ld = c.one_based ? 3 * c.size : c.columns;
    multiply<T, int64_t>({c.kind, mirrored ? 0 : 1, 1, 0}, c.columns, T{1}, a, x.data(), ld,
                         y.data(), ld);
    EXPECT_EQ(y[0] == T{1}, c.survives) << letter<T> << c.kind << " base " << c.one_based
                                        << " size " << c.size << " columns " << c.columns;
  }
}

TEST(BsrOrder, adds_totals_of_small_blocks_for_one_column_and_single_products_elsewhere) {
  for_all_precisions([]<class T>(T) {
    // With one column, the sizes lie on both sides of a limit. gen keeps the 1 at size 4 and loses
    // it at 7; sym keeps it at 6 and loses it at 7 if one-based, at 9 if zero-based.
    expect_survivors<T>({{"gen", false, 4, 1, 0, 1, true},
                         {"gen", true, 4, 1, 0, 1, true},
                         {"gen", false, 4, 1, 0, 4, false},  // in two blocks
                         {"gen", false, 7, 1, 0, 1, false},
                         {"gen", true, 7, 1, 0, 1, false},
                         {"gen", false, 4, 2, 0, 1, false},
                         {"gen", true, 4, 2, 0, 1, true},  // each column by itself
                         {"gen", true, 9, 2, 0, 1, false},
                         {"sym", false, 6, 1, 0, 1, true},
                         {"sym", true, 6, 1, 0, 1, true},
                         {"sym", false, 9, 1, 0, 1, false},
                         {"sym", true, 7, 1, 0, 1, false},
                         {"sym", false, 4, 2, 0, 1, false},
                         {"sym", true, 4, 2, 0, 1, false}});
  });
  // Lanes of mirrored blocks by columns.
  expect_survivors<float>({{"sym", true, 8, 1, 1, 5, true}, {"sym", true, 8, 1, 0, 5, false}});
  // Columns 1 and 5 are four apart and cancel within one lane, while 1 and 2 fall into different
  // lanes. For complex double a distance of two is enough, as with 1 and 3.
  expect_survivors<double>({{"sym", true, 8, 1, 1, 5, true}, {"sym", true, 8, 1, 1, 2, false}});
  expect_survivors<ComplexDouble>({{"sym", true, 8, 1, 1, 3, true}});
}

// (1 + e)(1 - e) = 1 - e * e is rounded to 1 unless it is fused onto y = -1.
template <class T>
constexpr Real<T> e = std::same_as<Real<T>, float> ? 0x1p-13 : 0x1p-28;

TEST(BsrOrder, scales_the_element_the_operand_or_the_total) {
  // Gives true if element times alpha is rounded to 1 before it meets y = -1. Where alpha scales x
  // or the finished total instead, the fused last step leaves -e * e, for float -2^-26.
  const auto rounds_element = []<class T>(T, bool one_based, int64_t size, int64_t columns) {
    Blocks<T, int64_t> a(1, size, one_based, {{0}}, 0, 0);
    a.visit([&](int64_t r, int64_t c, T& element) { element = r || c ? T{} : 1 + e<T>; });
    std::vector<T> x(size * columns, T{1}), y(size * columns, T{-1});
    const int64_t ld = one_based ? size : columns;
    multiply<T, int64_t>({"gen", 1}, columns, 1 - e<T>, a, x.data(), ld, y.data(), ld);
    return y[0] == 0;
  };
  // Zero-based kernels scale the element for the large blocks and for two columns, one-based ones
  // do not. With size 4 and one column neither does.
  for (const bool one_based : {false, true}) {
    EXPECT_EQ(rounds_element(float{}, one_based, 8, 1), !one_based);
    EXPECT_EQ(rounds_element(double{}, one_based, 9, 1), !one_based);
    EXPECT_FALSE(rounds_element(double{}, one_based, 4, 1));
    EXPECT_EQ(rounds_element(double{}, one_based, 4, 2), !one_based);
  }
}

// ---- solves ----

struct Solve {
  bool by_rows, one_based, lower, nonunit;
  bool counts(int64_t r, int64_t c) const { return r == c ? nonunit : lower ? r > c : r < c; }
};
template <class T, class Int>
void solve(const Solve& s, const Blocks<T, Int>& a, Int n, T* x, Int ldx) {
  const std::string name = build<Int>() + letter<T> + (s.by_rows ? "bsr_" : "bsc_") +
                           (s.one_based ? "" : "cspblas_") + "gauss";
  const Int lower = s.lower, nonunit = s.nonunit;
  if (const auto f = find<void(QEL_BSR_SOLVE(T, Int))>(name))
    f(&lower, &nonunit, &a.m, &n, &a.size, a.value.data(), a.column.data(), a.begin.data(),
      a.end.data(), x, &ldx, &a.shift);
}

// Arrays by block columns hold the transpose, block by block.
TYPED_TEST(BsrKernels, solve_with_either_triangle) {
  using Int = TypeParam;
  const std::vector<std::vector<int>> full{{0, 1, 2, 3}, {0, 1, 3}, {0, 2}, {1, 2, 3}};
  for_all_precisions([&]<class T>(T) {
    Random random;
    for (int codes = 0; codes < 16; ++codes)
      for (const Int size : {1, 2, 3, 4, 5, 8, 9, 17})
        for (const Int columns : {1, 3}) {
          // A 0 bit stands for true: codes 0 is by rows, one-based, lower and with a stored
          // diagonal.
          const Solve s{codes % 2 == 0, codes / 2 % 2 == 0, codes / 4 % 2 == 0, codes / 8 == 0};
          Blocks<T, Int> a(4, size, s.one_based, full, 1, 1, columns);
          const int64_t n = 4 * size, gap = columns == 1 ? 0 : 2;
          // The solve overwrites x, so the right side is kept as a copy. The check multiplies the
          // triangle by the solution and compares the product with it.
          Dense<T> x(n, columns, s.one_based, random, gap), right = x;
          std::vector<Sum<T>> got(n * columns);
          std::vector<std::tuple<int64_t, int64_t, T>> elements;
          a.visit([&](int64_t r, int64_t c, T& element) {
            // By block columns, what is stored at (r, c) belongs at (c, r). The swap has to come
            // before counts, which judges the side of the diagonal in the matrix itself.
            if (!s.by_rows) std::swap(r, c);
            if (!s.counts(r, c)) return;
            element = random.value<T>();
            // The diagonal is moved by 3 and the other elements are divided by n, so the sum of a
            // row does not grow with the order and one bound can serve orders from 4 to 68.
            if constexpr (Complex<T>)
              element = r == c ? element + T{3, 0} : T{element.re / n, element.im / n};
            else
              element = r == c ? element + 3 : element / n;
            elements.push_back({r, c, element});
          });
          solve<T, Int>(s, a, columns, x.stored.data(), x.stored.ld);
          for (int64_t j = 0; j < columns; ++j) {
            for (const auto& [r, c, element] : elements)
              got[r * columns + j].add(wide(element) * wide(x(c, j)));
            for (int64_t r = 0; r < n; ++r) {
              Sum<T>& sum = got[r * columns + j];
              if (!s.nonunit) sum.add(wide(x(r, j)));
              ASSERT_LE(distance(right(r, j), sum), 16)
                  << letter<T> << ' ' << codes << " size " << size << " at " << r << ' ' << j;
            }
          }
        }
  });
}

template <class T, class Int>
void divide(const Blocks<T, Int>& a, Int n, T* x, Int ldx) {
  const std::string name =
      build<Int>() + letter<T> + "bsr_" + (a.one_based ? "" : "cspblas_") + "invdiag";
  if (const auto f = find<void(QEL_BSR_DIVIDE(T, Int))>(name))
    f(&a.m, &n, &a.size, a.value.data(), a.column.data(), a.begin.data(), a.end.data(), x, &ldx,
      &a.shift);
}

TYPED_TEST(BsrKernels, divide_by_the_first_diagonal_block_of_each_row) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    for (const bool one_based : {false, true})
      for (const Int columns : {1, 3}) {
        Blocks<T, Int> a(3, 2, one_based, {{2, 0}, {1, 0, 1}, {2}}, 1, 0, 4);
        // Just the diagonals of the first diagonal blocks are set, to 1, 2, 4 and so on up to 32.
        // All else, such as the second diagonal block of row 1, stays poison and would show in the
        // result.
        for (int r = 0; r < 6; ++r) {
          const auto first = std::find_if(a.places.begin(), a.places.end(), [&](auto& p) {
            return p.row == r / 2 && p.column == r / 2;
          });
          a.at(*first, r % 2, r % 2) = T{Real<T>(1 << r)};
        }
        // Row r turns 64 into 64 >> r, from 64 down to 2. One-based calls are checked on a single
        // column of six consecutive elements, even where columns is 3.
        const int64_t used = one_based ? 1 : columns;
        std::vector<T> x(6 * columns, T{64});
        divide<T, Int>(a, columns, x.data(), columns);
        for (int64_t i = 0; i < 6 * used; ++i)
          EXPECT_TRUE(x[i] == T{Real<T>(64 >> i / used)}) << letter<T> << one_based << ' ' << i;
      }
  });
}

// The squares of such elements leave the range of double.
TEST(BsrSolves, divide_by_very_large_complex_numbers) {
  for (const bool one_based : {false, true}) {
    Blocks<ComplexDouble, int64_t> a(1, 1, one_based, {{0}}, 0, 0);
    // The quotient is 2 / (1 + i) = 1 - i, but the sum of the divisor's squares would be 2^1201,
    // beyond the largest double.
    a.value[0] = {0x1p600, 0x1p600};
    for (const bool by_rows : {false, true}) {
      ComplexDouble x{0x1p601, 0};
      solve<ComplexDouble, int64_t>({by_rows, one_based, true, true}, a, 1, &x, 1);
      EXPECT_TRUE((x == ComplexDouble{1, -1}));
    }
    ComplexDouble x{0x1p601, 0};
    divide<ComplexDouble, int64_t>(a, 1, &x, 1);
    EXPECT_TRUE((x == ComplexDouble{1, -1}));
  }
}

// The last row has no diagonal block, and nothing can be read behind it.
TEST(BsrSolves, take_a_missing_diagonal_block_for_zeros) {
  for (const bool one_based : {false, true}) {
    Blocks<double, int64_t> a(2, 2, one_based, {{0}, {0}}, 0, 0);
    // The first diagonal block is the identity, and the block below it is all ones. With a unit
    // diagonal the last two rows become 5 - (1 + 2) = 2 and 2 - (1 + 2) = -1.
    a.visit([](int64_t r, int64_t c, double& element) { element = r == c || r > 1; });
    std::vector<double> x{1, 2, 5, 2};
    solve<double, int64_t>({true, one_based, true, false}, a, 1, x.data(), 4);
    EXPECT_EQ(x, (std::vector<double>{1, 2, 2, -1}));
    // This solve goes on from the last result: row 2 becomes 2 - 3 = -1, which is then divided by
    // a zero of the missing block.
    solve<double, int64_t>({true, one_based, true, true}, a, 1, x.data(), 4);
    EXPECT_EQ(x[2], -std::numeric_limits<double>::infinity());
    divide<double, int64_t>(a, 1, x.data(), 4);
    EXPECT_EQ(x[1], 2);
    EXPECT_TRUE(std::isinf(x[3]));
    // An empty block column is passed over.
    Blocks<double, int64_t> empty(2, 1, one_based, {{0}, {}}, 0, 0);
    // The first element becomes 6 / 2 = 3. The 7 stays as it is instead of being divided by zero,
    // although the diagonal is not a unit one.
    empty.value[0] = 2;
    std::vector<double> y{6, 7};
    solve<double, int64_t>({false, one_based, true, true}, empty, 1, y.data(), 2);
    EXPECT_EQ(y, (std::vector<double>{3, 7}));
  }
}

// Sizes below 1 and unknown operations leave the output alone and follow no pointer to an array.
TEST(BsrKernelsWithBadSizes, leave_the_output_untouched) {
  const auto expect_nothing = [](const char* name, int64_t op, int64_t m, int64_t n, int64_t lb) {
    // A begin of 0 and an end of 1 announce one block while the arrays are null, so a kernel that
    // went on would read through a null pointer.
    const int64_t one = 1, zero = 0, position = 0;
    const double alpha = 1;
    const auto f =
        find<void(const int64_t*, const int64_t*, const int64_t*, QEL_BSRMM(double, int64_t))>(
            std::string("qel_spblas_avx2_") + name);
    f(&op, &one, &one, &m, &n, &lb, &alpha, nullptr, nullptr, &position, &one, nullptr, &one,
      nullptr, &one, &zero);
  };
  for (const char* name : {"dbsrmmsym", "cspblas_dbsrmmsym", "cspblas_dbsrmmtr"})
    for (const int64_t bad : {0, -1}) {
      expect_nothing(name, 0, bad, 1, 1);
      expect_nothing(name, 0, 1, bad, 1);
      expect_nothing(name, 0, 1, 1, bad);
      // The names that end in m, the symmetric ones, are also called with operation 3 and sizes
      // that are all valid.
      if (name[std::string(name).size() - 1] == 'm') expect_nothing(name, 3, 1, 1, 1);
    }
  // Ones on the diagonal would fit a positive product of two negative sizes.
  const int64_t ones = 0, bad = -1, n = 1, shift = 0, position = 0;
  const double alpha = 1;
  for (const char* name : {"dbsrmmdiag", "cspblas_dbsrmmdiag"})
    find<void(const int64_t*, QEL_BSRMM(double, int64_t))>(std::string("qel_spblas_avx2_") + name)(
        &ones, &bad, &n, &bad, &alpha, nullptr, nullptr, &position, &position, nullptr, &n, nullptr,
        &n, &shift);
  // Without columns no block is read.
  const int64_t stored = 1, one = 1;
  for (const int64_t none : {0, -1})
    find<void(const int64_t*, QEL_BSRMM(double, int64_t))>("qel_spblas_avx2_cspblas_dbsrmmdiag")(
        &stored, &one, &none, &one, &alpha, nullptr, nullptr, &position, &one, nullptr, &n, nullptr,
        &n, &shift);
  // One-based general products take any other operation for 2.
  for (const int op : {2, 3, -1}) {
    Blocks<ComplexDouble, int64_t> a(1, 1, true, {{0}}, 0, 0);
    a.value[0] = {1, 2};
    ComplexDouble x{1, 0}, y{};
    multiply<ComplexDouble, int64_t>({"gen", op}, 1, {1, 0}, a, &x, 1, &y, 1);
    EXPECT_TRUE((y == ComplexDouble{1, -2}));
  }
}

}  // namespace
}  // namespace qel::test
