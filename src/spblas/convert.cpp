// Conversions between compressed rows and other storages. Values are moved and never changed.

#include "core_api/memory.hpp"
#include "spblas/csr/result.hpp"
#include "spblas/dense.hpp"

namespace qel::spblas {
namespace {

// ---- one entry after another ----

template <class T, class Int>
void csr_to_coo(const Int* job, Int m, const T* a, const Int* ja, const Int* ia, Int* nnz, T* val,
                Int* row, Int* column, Int* info) {
  const int64_t count = int64_t{ia[m]} - ia[0], base = job[1], coo_base = job[2];
  // job[5] is cumulative: 1 gives row indices, 2 adds columns and 3 adds values. Both this and the
  // room in job[4] are checked before anything but info is written.
  const int parts = job[5];
  *info = count > job[4] ? 1 : parts < 1 || parts > 3 ? 2 : 0;
  if (*info) return;
  // Each row number is repeated over the range of its entries: with base 1 and ia = {1, 3, 4}, row
  // 0 fills places 0 and 1, and row 1 fills place 2. The maximum turns a range whose end lies
  // before its start into an empty one.
  for (int64_t r = 0; r < m; ++r)
    std::fill(row + (ia[r] - base), row + std::max<int64_t>(ia[r + 1] - base, ia[r] - base),
              Int(r + coo_base));
  if (parts >= 2)
    std::transform(ja, ja + count, column, [=](Int c) { return c - base + coo_base; });
  if (parts == 3) std::copy_n(a, count, val);
  *nnz = count;
}

// The two lambdas split the work: entries names the zero-based row of each triple and its index k,
// and place copies triple k to its final position while changing the column base.
template <class T, class Int>
void coo_to_csr(const Int* job, Int m, T* a, Int* ja, Int* ia, Int nnz, const T* val,
                const Int* row, const Int* column) {
  const int64_t base = job[1], coo_base = job[2];
  const auto entries = [&](const auto& take) {
    for (int64_t k = 0; k < nnz; ++k) take(row[k] - coo_base, k);
  };
  const auto place = [&](int64_t to, int64_t k) {
    a[to] = val[k];
    ja[to] = column[k] - coo_base + base;
  };
  // Here ia is neither read nor written and every triple keeps its index, so the triples must
  // already lie row by row as ia describes. This mode returns before the sort that job[0] == 2
  // asks for.
  if (job[5] == 2) {
    for (int64_t k = 0; k < nnz; ++k) place(k, k);
    return;
  }
  if (job[5] == 1)
    find_groups(m, base, ia, entries);
  else
    sort_into_groups(m, base, ia, entries, place);
  if (job[0] == 2) sort_rows(m, ia, base, ja, a);
}

// Serves both directions between compressed rows and compressed columns, since either one is the
// other storage of the transpose. The matrix is square, of order m, and a negative m counts as 0.
// Without values only the indices and pointers are made.
template <class T, class Int>
void transpose(Int m, const Csr<T, Int>& a, int64_t base, T* val, Int* row, Int* start,
               int64_t row_base, bool values) {
  qel::transpose(std::max<Int>(m, 0), std::max<Int>(m, 0), a, base, row_base, start,
                 [&](int64_t to, int64_t r, int64_t from) {
                   row[to] = r + row_base;
                   if (values) val[to] = a.value[from];
                 });
}

// ---- dense ----

// Which columns of a row belong to the part that a job names.
struct Span {
  // Half-open range. Part 0 is the lower triangle, 1 the upper, 2 the whole row, and other codes
  // give nothing. For row 2 of 5 columns part 0 gives [0, 3) and part 1 gives [2, 5). The minimum
  // keeps rows below a wide triangle in range: row 7 of 5 columns gives [5, 5) for part 1.
  int64_t begin, end;
  Span(int part, int64_t row, int64_t n)
      : begin(part == 1 ? std::min(row, n) : 0),
        end(part == 0                ? std::min(row + 1, n)
            : part == 1 || part == 2 ? n
                                     : 0) {}
};

// Returns 0, or the one-based number of the row at which the room in job[4] ran out. In that case
// the pointer after this row and those of later rows are not set.
template <class T, class Int>
Int dense_to_csr(const Int* job, Int m, Int n, const Dense<T>& dense, T* a, Int* ja, Int* ia) {
  const int64_t base = job[2];
  // With job[5] == 0 only ia is made. The -1 becomes the largest unsigned value, so the test for
  // room cannot stop a run that stores nothing.
  const uint64_t room = job[5] ? job[4] : -1;
  ia[0] = base;
  if (job[3] < 0 || job[3] > 2) return 0;
  uint64_t count = 0;
  for (int64_t r = 0; r < m; ++r) {
    const Span span(job[3], r, n);
    for (int64_t c = span.begin; c < span.end; ++c) {
      const T x = dense(r, c);
      if (is_zero(x)) continue;
      // Tested after zeros are passed over and before the store, so exactly job[4] nonzeros fit
      // and only one more is an error.
      if (count >= room) return r + 1;
      if (job[5]) ja[count] = c + base, a[count] = x;
      ++count;
    }
    ia[r + 1] = count + base;
  }
  return 0;
}

// job[3] limits only what is cleared beforehand, and the rest of the dense matrix keeps its old
// elements. Entries are then stored wherever they fall, a later duplicate replacing an earlier
// one.
template <class T, class Int>
Int csr_to_dense(const Int* job, Int m, Int n, const Dense<T>& dense, const Csr<T, Int>& a) {
  const int64_t base = job[2];
  // Cleared line by line as it is stored. What is lower by rows is upper by columns.
  const bool by_rows = dense.column == 1, triangle = job[3] == 0 || job[3] == 1;
  for (int64_t line = 0; line < (by_rows ? m : n); ++line) {
    const Span span(triangle && !by_rows ? 1 - job[3] : job[3], line, by_rows ? n : m);
    T* const at = dense.at + line * (by_rows ? dense.row : dense.column);
    if (span.begin < span.end) std::fill(at + span.begin, at + span.end, T{});
  }
  for (int64_t r = 0; r < m; ++r) {
    const Row<T, Int> row = a[r];
    for (int64_t i = 0; i < row.count; ++i) {
      const int64_t c = row.column[i] - base;
      // The row is reported from 1, as 0 means success. By then the part has been cleared and
      // earlier entries have been stored.
      if (c < 0 || c >= n) return r + 1;
      dense(r, c) = row.value[i];
    }
  }
  return 0;
}

// ---- skylines: lines that end at the diagonal ----

template <class T, class Int>
void csr_to_skyline(const Int* job, Int m, const Csr<T, Int>& a, T* val, Int* start, Int* info) {
  // Two passes over the entries: the first finds how far each line reaches from the diagonal, the
  // second stores. Lines are rows for the lower triangle and columns for the upper one, and
  // entries of the other triangle are left out.
  const int64_t base = job[2];
  const bool lower = job[3] == 0;
  const auto entries = [&](const auto& take) {  // take(line, distance from the diagonal, from)
    visit(m, m, a, job[1], [&](int64_t r, int64_t c, int64_t from) {
      const int64_t distance = lower ? r - c : c - r;
      if (distance >= 0) take(lower ? r : c, distance, from);
    });
  };
  *info = 0;
  // Starting from 1 gives each line room for its diagonal element even if the matrix has none
  // there. An entry at distance 2 raises the length of its line to 3.
  std::fill_n(start, std::max<int64_t>(m, 0) + 1, Int{1});
  entries([&](int64_t line, int64_t distance, int64_t) {
    start[line + 1] = std::max<Int>(start[line + 1], distance + 1);
  });
  // This sum is what the last pointer will be, so it is compared with the range of Int before
  // add_up() forms the pointers.
  int64_t all = base;  // pointers may be too narrow for it
  for (int64_t line = 0; line < m; ++line) all += start[line + 1];
  if (all > std::numeric_limits<Int>::max()) {
    *info = 1;
    return;
  }
  add_up(m, base, start);
  // A nonzero job[5] asks for the pointers alone. They are also complete when the room in job[4]
  // turns out too small below, but val is then left as it was.
  if (job[5]) return;
  const int64_t count = start[std::max<Int>(m, 0)] - base;
  if (count > job[4]) {
    *info = 1;
    return;
  }
  // Gaps between the first entry of a line and its diagonal are part of the skyline and have to
  // read as zero.
  std::fill_n(val, count, T{});
  entries([&](int64_t line, int64_t distance, int64_t from) {
    // The diagonal is the last element of its line. If the next line starts at 7 with base 1,
    // distance 0 goes to index 5 and distance 2 to index 3.
    val[start[line + 1] - base - 1 - distance] = a.value[from];
  });
}

template <class T, class Int>
void skyline_to_csr(const Int* job, Int m, T* a, Int* ja, Int* ia, const T* val, const Int* start) {
  const int64_t base = job[1], lines = std::max<Int>(m, 0);
  const auto entries =
      [=](const auto& take) {  // take(line, where it meets the diagonal's, element)
        for (int64_t line = 0; line < lines; ++line) {
          const int64_t end = start[line + 1],
                        first = std::max<int64_t>(start[line], end - 1 - line);
          for (int64_t p = first; p < end; ++p)
            if (const T* const x = val + (p - job[2]); !is_zero(*x))
              take(line, line - (end - 1 - p), x);
        }
      };
  const auto place = [=](int64_t to, int64_t c, const T* x) { ja[to] = c + base, a[to] = *x; };
  // Lines of an upper skyline are columns, so line and position change places and the elements
  // have to be regrouped by row.
  if (job[3] != 0)
    return sort_into_groups(
        lines, base, ia,
        [&](const auto& take) {
          entries([&](int64_t c, int64_t r, const T* x) { take(r, c, x); });
        },
        place);
  // Lines are rows, and in order.
  std::fill_n(ia, lines + 1, Int{});
  int64_t count = 0;
  // Counts go one place up, into ia[r + 1], so that add_up() can turn them into pointers in place.
  entries([&](int64_t r, int64_t c, const T* x) { ++ia[r + 1], place(count++, c, x); });
  add_up(lines, base, ia);
}

// ---- diagonals ----

template <class T, class Int>
Int csr_to_diagonals(const Int* job, Int m, const Csr<T, Int>& a, T* val, int64_t ld, Int* distance,
                     Int* ndiag, T* rem_a, Int* rem_ja, Int* rem_ia) {
  const int64_t base = job[1], rem_base = job[2];
  // Two decimal digits of job[5]: the tens tell whether the diagonals are chosen here or given in
  // distance and ndiag, the units whether entries off them go to the remainder. So 10 chooses
  // without a remainder, and 1 takes the given ones and keeps the rest.
  const bool chosen = job[5] / 10 != 0, remainder = job[5] % 10 != 0;
  // For every diagonal the number of its entries, and then the column that it has or -1.
  const int64_t all = std::max<int64_t>(2 * int64_t{m} - 1, 0);
  const core::Work<Int> diagonals(all, 128);
  if (diagonals.refused()) return -1;
  // Shifted so that a distance from 1 - m to m - 1 is itself the index: for m = 4, of[-3] is the
  // first element of the table and of[3] the seventh.
  Int* const of = diagonals.data + (m - 1);
  if (chosen) {
    std::fill_n(diagonals.data, all, Int{});
    visit(m, m, a, base, [&](int64_t r, int64_t c, int64_t) { ++of[c - r]; });
    // Every diagonal with an entry is collected, so distance and val need room for up to 2m - 1 of
    // them.
    Int* end = distance;
    for (int64_t d = 1 - int64_t{m}; d < m; ++d)
      if (of[d] > 0) *end++ = d;
    // Fullest diagonals come first. Equal counts are ordered by distance, which makes the result
    // independent of how std::sort treats ties.
    std::sort(distance, end, [&](Int x, Int y) { return of[x] != of[y] ? of[x] > of[y] : x < y; });
    *ndiag = end - distance;
  }
  std::fill_n(diagonals.data, all, Int{-1});
  // Going backwards lets the first of several equal distances win, as it is written last. A
  // distance outside the matrix has no place in the table, but its column of val is still cleared,
  // over all ld elements.
  for (int64_t k = *ndiag - 1; k >= 0; --k) {
    if (-m < distance[k] && distance[k] < m) of[distance[k]] = k;
    std::fill_n(val + k * ld, ld, T{});
  }
  if (remainder) std::fill_n(rem_ia, std::max<int64_t>(m, 0) + 1, Int{});
  int64_t count = 0;
  visit(m, m, a, base, [&](int64_t r, int64_t c, int64_t from) {
    // val is indexed by row on every diagonal: the entry (2, 5) has distance 3, and if that is
    // column 1 with ld = 8 it goes to val[10]. An entry on an unlisted diagonal is dropped unless
    // a remainder is wanted.
    if (const int64_t k = of[c - r]; k >= 0) {
      val[r + k * ld] = a.value[from];
    } else if (remainder) {
      ++rem_ia[r + 1];
      rem_ja[count] = c + rem_base;
      rem_a[count++] = a.value[from];
    }
  });
  if (remainder) add_up(m, rem_base, rem_ia);
  return 0;
}

// Columns within a row come out in the order of distance, so they ascend only if the distances do:
// with {0, -1}, row 1 gives column 1 and then 0.
template <class T, class Int>
void diagonals_to_csr(const Int* job, Int m, T* a, Int* ja, Int* ia, const T* val, Int ld,
                      const Int* distance, Int ndiag) {
  const int64_t base = job[1];
  int64_t count = 0;
  ia[0] = base;
  for (int64_t r = 0; r < m; ++r) {
    for (int64_t k = 0; k < ndiag; ++k) {
      const int64_t c = r + distance[k];
      // Positions where a diagonal has left the matrix are padding, and their values are not read.
      if (c < 0 || c >= m) continue;
      const T x = val[r + k * ld];
      // Zeros inside the matrix are left out only for job[5] == 0; any other value keeps them as
      // entries.
      if (job[5] == 0 && is_zero(x)) continue;
      ja[count] = c + base;
      a[count++] = x;
    }
    ia[r + 1] = count + base;
  }
}

// ---- blocks ----

template <class T, class Int>
Int csr_to_blocks(const Int* job, Int m, Int size, Int ld, const Csr<T, Int>& a, T* val,
                  Int* column, Int* start) {
  if (size < 1) return 1;
  // Rounds up, so a last partial block row counts: m = 7 and size = 3 give 6 / 3 + 1 = 3.
  const int64_t rows = m > 0 ? (int64_t{m} - 1) / size + 1 : 0, base = job[2];
  const core::Work<Int> work(rows, 128);  // the place of each block column, from 0, or a mark
  if (work.refused()) return -1;
  if (int64_t{size} * size > ld) return 2;
  std::fill_n(work.data, rows, -1);
  // One-based blocks are stored by columns, zero-based ones by rows.
  const int64_t by_row = base ? 1 : size, by_column = base ? size : 1;
  const bool counting = job[5] == -1, values = job[5] > 0;
  int64_t count = 0;
  start[0] = base;
  for (int64_t k = 0; k < rows; ++k) {
    const int64_t before = count;
    for (int64_t r = k * size; r < std::min<int64_t>((k + 1) * size, m); ++r) {
      const Row<T, Int> row = a[r];
      for (int64_t i = 0; i < row.count; ++i) {
        const int64_t c = row.column[i] - int64_t{job[1]}, q = c / size;
        // A negative c needs a test of its own, because division truncates towards zero: -1 / 3 is
        // 0 and would pass as the first block column.
        if (c < 0 || q >= rows) continue;
        Int& place = work.data[q];
        // The mark -2 - k differs for each block row and from the initial -1, so a block is
        // counted once per row and the table needs no clearing in between.
        if (counting) {
          count += place != -2 - k;
          place = -2 - k;
          continue;
        }
        // A place below before is either -1 or belongs to an earlier block row, so this block is
        // new. Blocks are therefore numbered in the order in which they are first met, not by
        // column. Only size * size elements are cleared, and a gap up to ld stays untouched.
        if (place < before) {
          place = count++;
          column[place] = q + base;
          if (values) std::fill_n(val + place * int64_t{ld}, size * size, T{});
        }
        // With size 2 and base 0, the entry (3, 5) lies in block row 1 and block column 2, at
        // offset (3 - 2) * 2 + (5 - 4) = 3 of its block.
        if (values)
          val[place * int64_t{ld} + (r - k * size) * by_row + (c - q * size) * by_column] =
              row.value[i];
      }
    }
    if (!counting) start[k + 1] = count + base;
  }
  // A counting run gives its result in start[0], replacing the base put there at first; the other
  // pointers, column and val are not written.
  if (counting) start[0] = count;
  return 0;
}

// Here m counts block rows, so m * size rows come out and ia needs one pointer more than that.
template <class T, class Int>
void blocks_to_csr(const Int* job, Int m, Int size, Int ld, T* a, Int* ja, Int* ia, const T* val,
                   const Int* column, const Int* start) {
  const int64_t base = job[1], by_row = job[2] ? 1 : size, by_column = job[2] ? size : 1;
  const bool filtered = job[3] == 1, values = job[5] != 0;
  int64_t count = 0;
  *ia++ = base;
  for (int64_t k = 0; k < m; ++k)
    for (int64_t r = 0; r < size; ++r) {
      // Row r is taken from all blocks of the block row before r + 1 begins, so each compressed
      // row is written in one piece.
      for (int64_t t = int64_t{start[k]} - job[2]; t < int64_t{start[k + 1]} - job[2]; ++t)
        for (int64_t c = 0; c < size; ++c) {
          const T* x = val + t * ld + r * by_row + c * by_column;
          // The filter reads val even when job[5] == 0 asks for the structure alone. Without
          // filter and values, val is not read.
          if (filtered && is_zero(*x)) continue;
          if (values) a[count] = *x;
          // With block base 1, size 3 and column[t] = 2, the element c = 1 has column (2 - 1) * 3
          // + 1 = 4, to which the base of the rows is added.
          ja[count++] = (column[t] - job[2]) * int64_t{size} + c + base;
        }
      *ia++ = count + base;
    }
}

}  // namespace
}  // namespace qel::spblas

// job[0] == 0 converts from compressed rows and other values convert back, except in dnscsr, where
// 0 starts from the dense matrix, 1 goes back to it and the rest do nothing. The pointer ia + 1
// serves as the row ends, and job + 1 or job + 2 points to the index base of the storage that is
// read.
#define CONVERT(build, Int, p, T)                                                                 \
  QEL_EXPORT void build##qel_##p##csrcoo(QEL_CSRCOO(T, Int)) {                                    \
    using namespace qel::spblas;                                                                  \
    *info = 0;                                                                                    \
    if (job[0] == 0)                                                                              \
      csr_to_coo(job, *m, a, ja, ia, nnz, val, row, column, info);                                \
    else                                                                                          \
      coo_to_csr(job, *m, a, ja, ia, *nnz, val, row, column);                                     \
  }                                                                                               \
  QEL_EXPORT void build##qel_##p##csrcsc(QEL_CSRCSC(T, Int)) {                                    \
    using namespace qel::spblas;                                                                  \
    *info = 0;                                                                                    \
    if (job[0] == 0)                                                                              \
      transpose<T, Int>(*m, {a, ja, ia, ia + 1, job + 1}, job[1], val, row, start, job[2],        \
                        job[5]);                                                                  \
    else                                                                                          \
      transpose<T, Int>(*m, {val, row, start, start + 1, job + 2}, job[2], a, ja, ia, job[1],     \
                        job[5]);                                                                  \
  }                                                                                               \
  QEL_EXPORT void build##qel_##p##dnscsr(QEL_DNSCSR(T, Int)) {                                    \
    using namespace qel::spblas;                                                                  \
    const Dense<T> all{dense, job[1] ? 1 : *ld, job[1] ? *ld : 1};                                \
    *info = job[0] == 0   ? dense_to_csr(job, *m, *n, all, a, ja, ia)                             \
            : job[0] == 1 ? csr_to_dense<T, Int>(job, *m, *n, all, {a, ja, ia, ia + 1, job + 2})  \
                          : 0;                                                                    \
  }                                                                                               \
  QEL_EXPORT void build##qel_##p##csrsky(QEL_CSRSKY(T, Int)) {                                    \
    using namespace qel::spblas;                                                                  \
    *info = 0;                                                                                    \
    if (job[0] == 0)                                                                              \
      csr_to_skyline<T, Int>(job, *m, {a, ja, ia, ia + 1, job + 1}, val, start, info);            \
    else                                                                                          \
      skyline_to_csr(job, *m, a, ja, ia, val, start);                                             \
  }                                                                                               \
  QEL_EXPORT void build##qel_##p##csrdia(QEL_CSRDIA(T, Int)) {                                    \
    using namespace qel::spblas;                                                                  \
    *info = 0;                                                                                    \
    if (job[0] == 0)                                                                              \
      *info = csr_to_diagonals<T, Int>(job, *m, {a, ja, ia, ia + 1, job + 1}, val, *ld, distance, \
                                       ndiag, rem_a, rem_ja, rem_ia);                             \
    else                                                                                          \
      diagonals_to_csr(job, *m, a, ja, ia, val, *ld, distance, *ndiag);                           \
  }                                                                                               \
  QEL_EXPORT void build##qel_##p##csrbsr(QEL_CSRBSR(T, Int)) {                                    \
    using namespace qel::spblas;                                                                  \
    *info = 0;                                                                                    \
    if (job[0] == 0)                                                                              \
      *info = csr_to_blocks<T, Int>(job, *m, *size, *ld, {a, ja, ia, ia + 1, job + 1}, val,       \
                                    column, start);                                               \
    else                                                                                          \
      blocks_to_csr(job, *m, *size, *ld, a, ja, ia, val, column, start);                          \
  }
QEL_SPBLAS_SDCZ(CONVERT)
