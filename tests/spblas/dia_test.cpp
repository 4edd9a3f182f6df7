// Every kernel for matrices stored by diagonals, looked up by its name, against the plain
// definition of what the letters say, and against plain loops in the stated order of additions.

#include <algorithm>
#include <array>

#include "base/divided.hpp"
#include "kernel_api/spblas.hpp"
#include "tests/spblas/names.hpp"
#include "tests/support/wide.hpp"

namespace qel::test {
namespace {

// Diagonals of a matrix with so many rows and columns; what lies outside it must not be read.
template <class T, class Int>
struct Diagonals {
  // The sizes are those of the stored matrix, so for a turned name they are the swapped sizes of
  // op(A). Each diagonal takes ld places in value, three more than the matrix has rows.
  int64_t rows, columns, ld;
  Array<Int> distance;
  // The element of diagonal g in row r lies at g * ld + r, whatever the sign of the distance.
  // Places whose column falls outside the matrix exist but belong to no element.
  Array<T> value;

  // Distances are kept in the given order, and one given twice gets two diagonals of its own whose
  // elements add up.
  Diagonals(int64_t rows, int64_t columns, const std::vector<int64_t>& distances)
      : rows(rows),
        columns(columns),
        ld(rows + 3),
        distance(distances.size()),
        value(distances.size() * ld) {
    std::copy(distances.begin(), distances.end(), distance.begin());
  }
  int64_t count() const { return distance.size(); }
  // take(row, column, place in `value`) for the elements of diagonal g.
  template <class Take>
  void visit(int64_t g, Take take) const {
    const int64_t d = distance[g];
    // These bounds keep both r and r + d inside the matrix. With 45 rows and 38 columns, distance
    // -44 leaves just (44, 0), 37 leaves just (0, 37), and 50 or -60 leave nothing, because the
    // loop starts at or past its end.
    for (int64_t r = std::max<int64_t>(-d, 0); r < std::min(rows, columns - d); ++r)
      take(r, r + d, g * ld + r);
  }
};

// What the letters of a name say: operation, matrix, triangle, diagonal.
struct Letters {
  // Four characters, with an underscore where a letter does not apply, so that positions 0 to 3
  // can be read for all names.
  std::string text;
  char op() const { return text[0]; }
  char shape() const { return text[1]; }
  bool unit() const { return text[3] == 'u'; }
  bool turned() const {  // the stored matrix is the transpose of the other one
    // Shapes `s` and `h` are missing here because their transpose needs no exchange of indices:
    // expand handles it by conjugation alone. Shape `a` is turned in expand, and just for `t`.
    return (op() == 't' || op() == 'c') && (shape() == 'g' || shape() == 't');
  }
  bool upper() const {  // in `ta` the letter names the triangle of the transpose
    // For `tau_` both sides are true, so the result is false and the stored elements below the
    // main diagonal are the ones that count.
    return (text[2] == 'u') != (op() == 't' && shape() == 'a');
  }
  // Decides for whole diagonals, as all elements of one lie on the same side. The order of the
  // tests matters: `g` and `d` return before the triangle letter is read, which is an underscore
  // in their names.
  bool counts(int64_t distance) const {
    if (shape() == 'g') return true;
    if (shape() == 'd') return distance == 0;
    // A unit diagonal does not count even if it is stored. Callers that form the expected result
    // must add the ones themselves.
    if (distance == 0) return shape() != 'a' && !unit();
    return upper() == (distance > 0);
  }
  // add(i, j, element, mirrored) for what a stored element at (r, c) brings to op(A). Where both
  // have the same row, the direct one comes first, but with many columns the lower one.
  template <class T, class Add>
  void expand(int64_t r, int64_t c, T value, bool many, Add add) const {
    const bool both = r != c && (shape() == 's' || shape() == 'h' || shape() == 'a');
    // The transpose of a Hermitian matrix is its conjugate, so `th` conjugates in place instead of
    // exchanging indices. Its main diagonal is left as stored.
    const bool conjugated = op() == 'c' || (shape() == 'h' && op() == 't' && r != c);
    T direct = conjugated ? conj(value) : value;
    // Derived from direct, not from value, so the conjugation above is already in it. For `th` the
    // direct element is conj(value) and the mirror is value again.
    T mirror = shape() == 'h' ? conj(direct) : shape() == 'a' ? -direct : direct;
    // The exchange comes before the order of the two calls is chosen, so r < c below speaks of
    // places in op(A), not of stored ones.
    const bool swapped = turned() || (shape() == 'a' && op() == 't');
    if (swapped) std::swap(r, c);
    // With many columns, element (2, 5) of `nsun` gives (5, 2) first and then (2, 5); with one
    // vector it is the other way round. An element stored below the diagonal gives its direct
    // place first in both cases.
    if (both && many && r < c) add(c, r, mirror, true);
    add(r, c, direct, false);
    if (both && !(many && r < c)) add(c, r, mirror, true);
  }
};

// The names to test for one precision. A real type has 17, or 19 with many columns; a complex type
// has 37 or 39. A name listed here without an export fails the test in find.
template <class T>
std::vector<std::string> products(bool many) {
  std::vector<std::string> all{"ng__", "tg__", "nal_", "nau_", "nd_n"}, triangles{"nt", "tt", "ns"};
  if (many) all.insert(all.end(), {"tal_", "tau_"});
  if (Complex<T>) {
    all.insert(all.end(), {"cg__", "cal_", "cau_", "cd_n"});
    triangles.insert(triangles.end(), {"ct", "cs", "nh", "th"});
  }
  for (const auto& kind : triangles)
    for (const char* triangle : {"ln", "lu", "un", "uu"}) all.push_back(kind + triangle);
  return all;
}

// y += alpha * op(A) * x; several columns go in two calls.
template <class T, class Int>
void multiply(const Letters& letters, T alpha, const Diagonals<T, Int>& a, const Matrix<T>& x,
              Matrix<T>& y, bool many) {
  // For double with 64-bit integers and `ng__` this begins qel_spblas_avx2_ddia1ng__f__, to which
  // the kind of product is added below.
  const std::string name = build<Int>() + letter<T> + "dia1" + letters.text + "f__";
  // The kernel gets the sizes of op(A), taken from y and x, and not those of the stored matrix.
  // The copies have type Int because the sizes go by address.
  const Int m = y.rows, k = x.rows, ld = a.ld, count = a.count(), ldb = x.ld, ldc = y.ld;
  if (!many) {
    // A missing export is recorded as a failure by find, which then returns null; the test goes on
    // without the call.
    if (const auto f = find<void(QEL_DIA_MVOUT_PAR(T, Int))>(name + "mvout_par"))
      f(nullptr, nullptr, &m, &k, &alpha, a.value.data(), &ld, a.distance.data(), &count, x.data(),
        y.data());
  } else if (const auto f = find<void(QEL_DIA_MMOUT_PAR(T, Int))>(name + "mmout_par")) {
    // Column ranges count from one and include their end, while the data pointers stay at the
    // first column. Six columns go as 1 to 3 and 4 to 6, three as 1 and 2 to 3. A single column
    // gives 1 to 0 first, an empty range that must change nothing.
    for (const auto& [first, last] : {std::pair<Int, Int>{1, y.cols / 2}, {y.cols / 2 + 1, y.cols}})
      f(&first, &last, &m, &k, &alpha, a.value.data(), &ld, a.distance.data(), &count, x.data(),
        &ldb, nullptr, y.data(), &ldc);
  }
}

// The fixture holds no state; its parameter just selects the integer width, and with it the group
// of exports.
template <class Width>
class DiaKernels : public testing::Test {};
TYPED_TEST_SUITE(DiaKernels, Widths);

// Distances in no order, some twice, some outside the matrix; ten diagonals with their mirrors are
// more than go together. With three columns there are more than a list holds.
TYPED_TEST(DiaKernels, multiply_by_the_matrix_the_name_describes) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    Random random;
    for (const int columns : {1, 3, 6})
      for (const bool many : {false, true})
        for (const auto& text : products<T>(many)) {
          if (!many && columns > 1) continue;
          const Letters letters{text};
          // A general matrix is rectangular here, so mixed up sizes show. The other shapes must be
          // square, since their elements are mirrored or a unit diagonal is added.
          const int64_t m = 45, k = letters.shape() == 'g' ? 38 : m;
          const bool turned = letters.turned();
          std::vector<int64_t> distances{3, -1, 0, 50, 7, -7, 1, -44, 37, 0, -1, -60, 20, -20};
          // Adds 71 distances to the 14 above, so 85 diagonals, many of them at a distance that is
          // already there.
          for (int64_t d = -35; columns == 3 && d <= 35; ++d) distances.push_back(d);
          Diagonals<T, Int> a(turned ? k : m, turned ? m : k, distances);
          // The leading dimensions exceed the rows by different amounts, so one taken for another
          // shows. The copy in got is what the kernel updates, while y keeps the start values for
          // the expected sums.
          Matrix<T> x(k, columns, k + 2, random), y(m, columns, m + 1, random), got = y;
          const T alpha = random.value<T>();
          std::vector<Sum<T>> want(m * columns);
          for (int64_t j = 0; j < columns; ++j)
            for (int64_t i = 0; i < m; ++i) {
              want[i + j * m].add(wide(y(i, j)));
              // The ones of a unit diagonal, which counts leaves out below. Row i exists in x too,
              // because names with a unit letter have k equal to m.
              if (letters.unit()) want[i + j * m].add(wide(alpha) * wide(x(i, j)));
            }
          for (int64_t g = 0; g < a.count(); ++g)
            if (letters.counts(a.distance[g]))
              a.visit(g, [&](int64_t r, int64_t c, int64_t at) {
                // Elements that do not count get no number, so they stay as the constructor left
                // them and have no part in the expected sums.
                a.value[at] = random.value<T>();
                letters.expand(r, c, a.value[at], many, [&](int64_t i, int64_t l, T value, bool) {
                  for (int64_t j = 0; j < columns; ++j)
                    want[i + j * m].add(wide(alpha) * wide(value) * wide(x(l, j)));
                });
              });
          // Has to follow the loop above, which fills the values as it sums them up.
          multiply(letters, alpha, a, x, got, many);
          for (int64_t j = 0; j < columns; ++j)
            for (int64_t i = 0; i < m; ++i)
              ASSERT_LE(distance(got(i, j), want[i + j * m]), 8)
                  << letter<T> << text << " row " << i << " column " << j << " of " << columns;
        }
  });
}

// Terms come by tiles of 20,000 rows and 5,000 columns, the last of which take what is left.
TEST(DiaOrder, takes_the_terms_of_a_product_tile_by_tile) {
  // Replays the additions one by one in working precision and then demands equal results, so a
  // changed order of terms can show even where the sums are equally good.
  const auto check = []<class T, class Int>(T, Int, const char* text, bool many, int64_t m,
                                            int64_t k, int64_t vectors = 1) {
    const Letters letters{text};
    const bool turned = letters.turned();
    Random random;
    Diagonals<T, Int> a(turned ? k : m, turned ? m : k, {3, -3, 0, -5001, 4999, 1, -1});
    Matrix<T> x(k, vectors, k, random), y(m, vectors, m, random), got = y;
    const T alpha = random.value<T>();
    random.fill(a.value);
    const auto tile = [](int64_t i, int64_t n, int64_t size) {
      // The index is capped at the last full tile, which so takes the rest. With n = 40003 and
      // size 20000 there are two tiles, and row 40001 goes from 2 back to 1. With n = 9999 there
      // is one tile and all rows give 0.
      return std::min(i / size, std::max<int64_t>(n / size, 1) - 1);
    };
    const int64_t rows = std::max<int64_t>(m / 20000, 1), columns = std::max<int64_t>(k / 5000, 1);
    // The tile of columns changes fastest: t is the tile of rows times columns plus the tile of
    // columns. For 40003 by 40003 there are 2 times 8 tiles. Inside a tile the diagonals go in
    // stored order, with two passes over each: first calls of expand, then second ones.
    for (int64_t t = 0; t < rows * columns; ++t)
      for (int64_t g = 0; g < a.count(); ++g)
        for (const bool second : {false, true})
          if (letters.counts(a.distance[g]))
            a.visit(g, [&](int64_t r, int64_t c, int64_t at) {
              // Counts the calls that expand makes for this element. The pass for second = false
              // takes call 0 and the other takes call 1, so elements without a mirror add nothing
              // in the second pass.
              int terms = 0;
              letters.expand(r, c, a.value[at], many,
                             [&](int64_t i, int64_t j, T v, bool mirrored) {
                               // A mirrored term is put back to the place of its direct partner,
                               // so both belong to the same tile even if their own rows are in
                               // different ones.
                               const int64_t row = mirrored ? j : i, column = mirrored ? i : j;
                               if (terms++ != second ||
                                   tile(row, m, 20000) * columns + tile(column, k, 5000) != t)
                                 return;
                               // Alpha goes into the matrix element before x does. Multiplying in
                               // another order could round differently and break the exact
                               // comparison.
                               const T term = scaled(v, alpha);
                               for (int64_t l = 0; l < vectors; ++l)
                                 y(i, l) = many && std::same_as<T, ComplexFloat>
                                               ? add_product<true>(y(i, l), term, x(j, l))
                                               : add_product<true>(y(i, l), x(j, l), term);
                             });
            });
    multiply(letters, alpha, a, x, got, many);
    for (int64_t l = 0; l < vectors; ++l)
      for (int64_t i = 0; i < m; ++i)
        ASSERT_TRUE(got(i, l) == y(i, l)) << text << " row " << i << " of " << m << " by " << k;
  };
  // The sizes lie around the limits: 9999 has one tile of columns, 10000 has two, and 40003 has
  // several in both directions with a remainder.
  for (const bool many : {false, true})
    for (const int64_t m : {9999, 10000, 40003}) {
      for (const char* text : {"ng__", "tg__", "nsun", "nsln", "nal_"})
        check(double{}, int64_t{}, text, many, m, m);
      for (const char* text : {"ng__", "cg__", "nhun"})
        check(ComplexFloat{}, int32_t{}, text, many, m, m);
      check(double{}, int32_t{}, "ng__", many, 12000, m);
      check(ComplexDouble{}, int64_t{}, "tg__", many, m, 12000);
    }
  // The 70000 by 17 doubles of x take about 9.5 MB. The order of terms has to be the same as for
  // small sizes.
  check(double{}, int64_t{}, "ng__", true, 9999, 70000, 17);  // x does not stay in the caches
}

// Places of the diagonals that a solve needs, as the search of its kind gives them.
template <class Int>
struct Places {
  // Places count from one. In the cases below, missing is -1 if `ln` or `un` finds no distance 0,
  // and 0 otherwise.
  Int first, last, band_first, band_last, missing;
  bool operator==(const Places&) const = default;

  static Places find(const std::string& kind, const Array<Int>& distance) {
    // No expected place is -9, so a field that the search does not write makes the comparison
    // fail.
    Places p{-9, -9, -9, -9, -9};
    const Int count = distance.size();
    // Qualified because plain find would mean this member function.
    if (const auto f = test::find<void(const Int*, const Int*, Int*, Int*, Int*, Int*, Int*)>(
            build<Int>() + "find_diag_par_" + kind))
      f(distance.data(), &count, &p.first, &p.last, &p.band_first, &p.band_last, &p.missing);
    return p;
  }
};

TYPED_TEST(DiaKernels, find_the_diagonals_of_a_triangle) {
  using Int = TypeParam;
  struct Case {
    std::vector<Int> distances;
    Places<Int> ln, un, uu;  // `lu` as `ln`, but nothing is missing
  };
  // An empty range has last one below first for `ln` and `uu`: nothing lies below the main
  // diagonal in {0, 3}, so `ln` gives 1 and 0. `un` differs: for {-1, 0} both are 2, the place of
  // the main diagonal itself, where `uu` gives 3 and 2.
  for (const Case& c :
       std::vector<Case>{{{-3, -1, 0, 2, 5}, {1, 2, 1, 3, 0}, {4, 5, 3, 5, 0}, {4, 5, 3, 5, 0}},
                         {{-2, 1, 4}, {1, 1, 1, 2, -1}, {3, 3, 2, 3, -1}, {2, 3, 2, 3, 0}},
                         {{-4, -2}, {1, 2, 1, 3, -1}, {2, 2, 3, 2, -1}, {3, 2, 3, 2, 0}},
                         {{-1, 0}, {1, 1, 1, 2, 0}, {2, 2, 2, 2, 0}, {3, 2, 2, 2, 0}},
                         {{0, 3}, {1, 0, 1, 1, 0}, {2, 2, 1, 2, 0}, {2, 2, 1, 2, 0}},
                         {{}, {1, 0, 1, 1, -1}, {0, 0, 1, 0, -1}, {1, 0, 1, 0, 0}}}) {
    Array<Int> distance(c.distances.size());
    std::copy(c.distances.begin(), c.distances.end(), distance.begin());
    Places<Int> lu = c.ln;
    lu.missing = 0;
    EXPECT_TRUE(Places<Int>::find("ln", distance) == c.ln) << c.distances.size();
    EXPECT_TRUE(Places<Int>::find("lu", distance) == lu) << c.distances.size();
    EXPECT_TRUE(Places<Int>::find("un", distance) == c.un) << c.distances.size();
    EXPECT_TRUE(Places<Int>::find("uu", distance) == c.uu) << c.distances.size();
  }
}

// op(A) * x = y in place, after a search; several columns go in two calls.
template <class T, class Int>
void solve(const Letters& letters, const Diagonals<T, Int>& a, Matrix<T>& y, bool many) {
  const std::string name = build<Int>() + letter<T> + "dia1" + letters.text + "f__",
                    kind = letters.text.substr(2);
  const Int m = y.rows, ld = a.ld, count = a.count(), ldy = y.ld;
  const T* const val = a.value.data();
  const Int* const dist = a.distance.data();
  // A diagonal matrix needs no search and has its own argument lists. All columns go in one call
  // here, as the kernel takes their number instead of a range.
  if (letters.shape() == 'd') {
    const Int n = y.cols;
    if (many) {
      if (const auto f = find<void(const Int*, const Int*, const T*, const Int*, const Int*,
                                   const Int*, T*, const Int*)>(name + "smout_seq"))
        f(&m, &n, val, &ld, dist, &count, y.data(), &ldy);
    } else if (const auto f =
                   find<void(const Int*, const T*, const Int*, const Int*, const Int*, T*)>(
                       name + "svout_seq")) {
      f(&m, val, &ld, dist, &count, y.data());
    }
    return;
  }
  // Each kind gets just the places that it reads.
  const Places<Int> p = Places<Int>::find(kind, a.distance);
  // The types of the leading arguments are deduced from the call, and the places are appended
  // after them. The signature given to find therefore follows the arguments: a change in their
  // order or type at a call below changes the function type as well.
  const auto call = [&]<class... First>(const std::string& export_name, const First*... given) {
    if (kind == "ln") {
      if (const auto f =
              find<void(const First*..., const Int*, const Int*, const Int*, const Int*)>(
                  export_name))
        f(given..., &p.first, &p.last, nullptr, &p.band_last);
    } else if (kind == "un") {
      if (const auto f =
              find<void(const First*..., const Int*, const Int*, const Int*)>(export_name))
        f(given..., &p.first, &p.last, &p.band_first);
    } else if (const auto f = find<void(const First*..., const Int*, const Int*)>(export_name)) {
      f(given..., &p.first, &p.last);
    }
  };
  // Const because call takes its arguments as pointers to const; the kernel still writes the
  // solution through it, over the right side.
  const T* const out = y.data();  // all pointers pass alike
  if (!many) return call(name + "svout_seq", &m, val, &ld, dist, out);
  for (const auto& [first, last] : {std::pair<Int, Int>{1, y.cols / 2}, {y.cols / 2 + 1, y.cols}})
    call(name + "smout_par", &first, &last, &m, val, &ld, dist, &count, out, &ldy);
}

// A real type gives 8 names and a complex one 12; with the diagonal matrices these become 9 and
// 14.
template <class T>
std::vector<std::string> solves(bool with_diagonal) {
  std::vector<std::string> all;
  if (with_diagonal) all = {"nd_n"};
  if (with_diagonal && Complex<T>) all.push_back("cd_n");
  for (const char* kind : {"nt", "tt", "ct"})
    for (const char* triangle : {"ln", "lu", "un", "uu"})
      if (kind[0] != 'c' || Complex<T>) all.push_back(std::string(kind) + triangle);
  return all;
}

// Ascending distances, as a solve expects, with a main diagonal that lets errors shrink.
template <class T, class Int>
Diagonals<T, Int> triangle(const Letters& letters, int64_t n, std::vector<int64_t> far,
                           bool opposite, Random& random) {
  std::vector<int64_t> distances{0};
  // The list far holds positive distances, and the triangle letter gives the sign. For a lower
  // triangle {60, 7} becomes -60, -7, 0 after sorting.
  for (const int64_t d : far) distances.push_back(letters.text[2] == 'u' ? d : -d);
  // A diagonal on the other side, which counts rejects. The search has to pass over it and the
  // solve must not use it.
  if (opposite) distances.push_back(letters.text[2] == 'u' ? -4 : 4);
  std::sort(distances.begin(), distances.end());
  Diagonals<T, Int> a(n, n, distances);
  for (int64_t g = 0; g < a.count(); ++g)
    if (letters.counts(a.distance[g]))
      a.visit(g, [&](int64_t r, int64_t c, int64_t at) {
        a.value[at] = scaled(random.value<T>(), T{Real<T>(0.25)});
        if (r == c) a.value[at] = a.value[at] + T{Real<T>(1.5)};
      });
  return a;
}

TYPED_TEST(DiaKernels, solve_with_the_matrix_the_name_describes) {
  using Int = TypeParam;
  for_all_precisions([]<class T>(T) {
    Random random;
    const int64_t n = 150;
    for (const std::vector<int64_t>& far :
         std::vector<std::vector<int64_t>>{{},
                                           {1},
                                           {60, 7},
                                           {90, 40, 20, 20},
                                           {31, 3, 1},
                                           {4, 3},
                                           {400, 9},
                                           {49, 48, 47, 46, 45, 44, 43, 42, 41, 40},
                                           {99, 98, 97, 96, 95, 94, 93, 92, 91, 90, 45}})
      for (const auto& text : solves<T>(true))
        for (const int columns : {1, 6})
          for (const bool many : {false, true}) {
            if (!many && columns > 1) continue;
            const Letters letters{text};
            // Lists of odd length also get the diagonal on the other side, so {1} becomes -1, 0, 4
            // for a lower triangle. Distance 400 in another list has no element in 150 rows, yet
            // still takes a place.
            const auto a = triangle<T, Int>(letters, n, far, far.size() % 2, random);
            const Matrix<T> y(n, columns, n + 1, random);
            Matrix<T> x = y;
            solve(letters, a, x, many);
            // The solution is checked by multiplying it back: op(A) * x, summed in wide numbers,
            // must come near the right side kept in y. The argument many makes no difference to
            // expand here, as triangles and diagonal matrices have no mirrored elements.
            std::vector<Sum<T>> back(n * columns);
            for (int64_t j = 0; j < columns; ++j)
              for (int64_t i = 0; i < n; ++i)
                if (letters.unit()) back[i + j * n].add(wide(x(i, j)));
            for (int64_t g = 0; g < a.count(); ++g)
              if (letters.counts(a.distance[g]))
                a.visit(g, [&](int64_t r, int64_t c, int64_t at) {
                  letters.expand(r, c, a.value[at], many, [&](int64_t i, int64_t l, T v, bool) {
                    for (int64_t j = 0; j < columns; ++j)
                      back[i + j * n].add(wide(v) * wide(x(l, j)));
                  });
                });
            for (int64_t j = 0; j < columns; ++j)
              for (int64_t i = 0; i < n; ++i)
                ASSERT_LE(distance(y(i, j), back[i + j * n]), 16)
                    << letter<T> << text << " row " << i << " column " << j << " of " << columns
                    << ", nearest " << (far.empty() ? 0 : far.back());
          }
  });
}

// Blocks as long as the nearest distance are divided and then subtracted from the rows they lead
// to: for `nt` of a lower triangle the farthest diagonal first, otherwise the nearest.
TEST(DiaOrder, subtracts_solved_blocks_as_stated) {
  const auto check = []<class T, class Int>(T, Int, const std::vector<int64_t>& far) {
    Random random;
    // The nearest distance must come last in far, because it sets the block length. No row then
    // depends on another one of its own block. The number of far diagonals is also the index of
    // the main one in a lower triangle, as distances ascend.
    const int64_t n = 203, length = far.back(), most = far.size();
    for (const bool many : {false, true})
      for (const auto& text : solves<T>(false)) {
        const Letters letters{text};
        // An upper triangle, or a transposed lower one, is solved from the last row up.
        const bool upper = text[2] == 'u', turned = letters.turned(), backward = upper != turned;
        const auto a = triangle<T, Int>(letters, n, far, false, random);
        Matrix<T> want(n, 1, n, random), got = want;
        const auto value = [&](int64_t g, int64_t r) {
          const T v = a.value[g * a.ld + r];
          return letters.op() == 'c' ? conj(v) : v;
        };
        const bool value_leads = many ? std::same_as<T, ComplexFloat> && letters.op() == 'c'
                                      : Complex<T> && upper && letters.op() == 'n';
        for (int64_t done = 0; done < n; done += length) {
          const int64_t end = std::min(done + length, n);
          // With n = 203 and length 50 a forward solve takes rows 0 to 49 first and ends with 200
          // to 202, while a backward one starts with 153 to 202 and ends with 0 to 2. The short
          // block comes last either way.
          const int64_t from = backward ? n - end : done, to = backward ? n - done : end;
          if (!letters.unit())
            for (int64_t i = from; i < to; ++i)
              want(i, 0) = divided(want(i, 0), value(upper ? 0 : most, i));
          for (int64_t s = 0; s < most; ++s) {
            const int64_t near = upper ? s + 1 : most - 1 - s, farthest = s;
            // For far {50, 10, 1} a lower triangle stores -50, -10, -1, 0: `nt` takes diagonals 0,
            // 1, 2 and `tt` takes 2, 1, 0. An upper triangle stores 0, 1, 10, 50 and takes 1, 2, 3
            // in both cases.
            const int64_t g = !upper && !turned ? farthest : near, d = a.distance[g];
            for (int64_t j = from; j < to; ++j) {  // the solved row, and one that needs it
              // With d = -10 and no transposition, solved row 3 is needed by row 13, and the
              // element is stored in row 13. Transposed, the element stored in row j leads to row
              // j + d, so its value is read from row j.
              const int64_t i = turned ? j + d : j - d;
              if (i < 0 || i >= n) continue;
              const T v = -value(g, turned ? j : i), x = want(j, 0);
              want(i, 0) = value_leads ? add_product<true>(want(i, 0), v, x)
                                       : add_product<true>(want(i, 0), x, v);
            }
          }
        }
        // The single column makes the first of the two calls for many columns an empty one.
        solve(letters, a, got, many);
        for (int64_t i = 0; i < n; ++i)
          ASSERT_TRUE(got(i, 0) == want(i, 0)) << letter<T> << text << (many ? " many" : "")
                                               << " row " << i << ", nearest " << length;
      }
  };
  for (const std::vector<int64_t>& far : std::vector<std::vector<int64_t>>{{1},
                                                                           {50, 10, 1},
                                                                           {100, 40, 3},
                                                                           {4, 3},
                                                                           {90, 41, 8},
                                                                           {12, 9},
                                                                           {140, 66, 33},
                                                                           {60, 50, 33},
                                                                           {50, 33, 33}}) {
    check(double{}, int64_t{}, far);
    check(float{}, int32_t{}, far);
    check(ComplexFloat{}, int64_t{}, far);
    check(ComplexDouble{}, int32_t{}, far);
  }
}

// Columns that lie on one another keep every update.
TEST(DiaProducts, add_up_columns_at_one_place) {
  Diagonals<double, int64_t> a(20, 20, {0});
  a.value.fill([](int64_t) { return 1; });
  const Matrix<double> x(20, 6, 20, 1.0);
  Array<double> y(20, 0.0);
  // With ldc = 0 all six columns of y begin at the same place. Each adds 1 * 1 * 1 to every
  // element, so 0 becomes 6. A kernel that loads several columns before it stores any of them
  // would lose updates.
  const int64_t first = 1, last = 6, n = 20, ld = a.ld, count = 1, ldc = 0;
  const double alpha = 1;
  if (const auto f =
          find<void(QEL_DIA_MMOUT_PAR(double, int64_t))>("qel_spblas_avx2_ddia1ng__f__mmout_par"))
    f(&first, &last, &n, &n, &alpha, a.value.data(), &ld, a.distance.data(), &count, x.data(), &n,
      nullptr, y.data(), &ldc);
  for (const double element : y) EXPECT_EQ(element, 6);
}

}  // namespace
}  // namespace qel::test
