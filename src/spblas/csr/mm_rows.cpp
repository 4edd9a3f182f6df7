// C := beta * C + alpha * op(A) * B for a general matrix in compressed rows that is not transposed.
//
// Exports call multiply_columns(): by columns it takes gather_rows() of products.hpp, by rows
// add_rows() or, for complex matrices, add_complex_rows().

#include "spblas/products.hpp"

namespace qel::spblas {

// sums += factor * x(column)
template <RowOrder order, bool fused, int count, class T, class X>
inline void add_entry(typename X::Part (&sums)[count], X x, int64_t column, T factor) {
  using Part = typename X::Part;
  // One factor serves all columns of the entry, so it is spread over the lanes once, outside the
  // loop.
  const Part weight = splat<Part>(factor);
  EACH(p, count) {
    const Part element = load<Part>(x.at(column, p));
    // For real numbers the order of the factors makes no difference, but in a complex product it
    // can alter the last bits of the rounded result.
    sums[p] = order.x_leads ? add_product<fused>(sums[p], element, weight)
                            : add_product<fused>(sums[p], weight, element);
  }
}

// y := beta * y + alpha * op(A) * x for real matrices and single columns. alpha meets the values of
// a few entries at once.
template <RowOrder order, int count, class T, class Int, class X, class Y>
[[gnu::noinline]] void add_rows(Range rows, const StoredCsr<T, Int>& a, T alpha, X x, Y y, T beta) {
  using Part = typename X::Part;
  using V = Vec<T>;
  const bool conjugated = a.conjugated;
  const bool overwrite = is_zero(beta);
  // Conjugation comes before alpha, because op applies to the matrix alone. For a value of 1+2i
  // and an alpha of i this gives (1-2i) * i = 2+i; conjugating the product instead would give
  // -2-i.
  const auto weighted = [&]<class W>(W value) {
    return scaled(conjugated ? conj(value) : value, splat<W>(alpha));
  };
  for (int64_t r = rows.begin; r < rows.end; ++r) {
    const Row<T, Int> row = a[r];
    fetch_row_ahead<count>(a, r, rows.all, x);
    Part sums[count];
    // With a beta of zero y is not read, so a NaN in it does not survive.
    EACH(p, count) sums[p] = overwrite ? Part{} : scaled(load<Part>(y.at(r, p)), splat<Part>(beta));
    int64_t i = 0;
    // Takes whole vectors only and so never loads past the end of the row. With four lanes, a row
    // of 7 entries gives 4 here, 2 to the loop of pairs and 1 to the last step.
    for (; i + V::lanes <= row.count; i += V::lanes) {
      const V factors = weighted(load<V>(row.value + i));
      // Uses column 0 and sums[0] alone, so complex matrices may come here only with a count of 1.
      // The products are formed together but added one after another, in the order of the entries.
      if constexpr (Complex<T>) {  // the products in lanes, too
        const V elements = gathered<V>([&](int k) { return x.at(row.column[i + k], 0); });
        const V products = order.x_leads ? mul(elements, factors) : mul(factors, elements);
        EACH(k, V::lanes) sums[0] = sums[0] + products[k];
      } else {
        // Real entries go in pairs, whose two steps may differ in being fused. The number of lanes
        // has to be even, so that the loop of pairs below carries on with the same alternation.
        T factor[V::lanes];
        store(factor, factors);
#pragma GCC unroll 4
        for (int k = 0; k < V::lanes; k += 2) {
          add_entry<order, order.first>(sums, x, row.column[i + k], factor[k]);
          add_entry<order, order.second>(sums, x, row.column[i + k + 1], factor[k + 1]);
        }
      }
    }
    for (; i + 2 <= row.count; i += 2) {
      add_entry<order, order.first>(sums, x, row.column[i], weighted(row.value[i]));
      add_entry<order, order.second>(sums, x, row.column[i + 1], weighted(row.value[i + 1]));
    }
    // The odd entry at the end is fused whatever the order says about pairs.
    if (i < row.count) add_entry<order, true>(sums, x, row.column[i], weighted(row.value[i]));
    EACH(p, count) store(y.at(r, p), sums[p]);
  }
}

// What a sum begins with: nothing, so that y is not read; y times beta; or y as it stands, for the
// later pieces of a row whose first piece has already dealt with beta.
enum class Start { zero, scaled, old };

// y := start + sum of factor[i] * x(column[i])
template <RowOrder order, int count, class T, class Int, class X, class Y>
inline void add_weighted(int64_t entries, const Int* column, const T* factor, Start start, T beta,
                         X x, Y y) {
  using Part = typename X::Part;
  // y is addressed as row 0, so the caller has to move it to the row in question. The factors
  // already hold alpha and the conjugation. Without entries the start value is still stored.
  Part sums[count];
  EACH(p, count) {
    sums[p] = start == Start::zero ? Part{} : load<Part>(y.at(0, p));
    if (start == Start::scaled) sums[p] = scaled(sums[p], splat<Part>(beta));
  }
  for (int64_t i = 0; i < entries; ++i) add_entry<order, true>(sums, x, column[i], factor[i]);
  EACH(p, count) store(y.at(0, p), sums[p]);
}

// The same for complex matrices and several columns. There alpha * value costs as much as two
// terms: it is formed once for all columns and waits in a buffer. A longer row goes in pieces.
template <RowOrder order, class T, class Int>
[[gnu::noinline, gnu::flatten]] void add_complex_rows(Range rows, Range columns,
                                                      const StoredCsr<T, Int>& a, T alpha,
                                                      Operand<const T> b, Operand<T> c, T beta) {
  using V = Vec<T>;
  const bool conjugated = a.conjugated;
  // Has to be a multiple of the number of lanes, as whole vectors are stored into the buffer, even
  // for the last few entries.
  constexpr int64_t most = 256;
  T factor[most];
  for (int64_t r = rows.begin; r < rows.end; ++r) {
    Row<T, Int> row = a[r];
    Start start = is_zero(beta) ? Start::zero : Start::scaled;
    // Runs at least once, because a row without entries still needs its y scaled or cleared.
    do {
      const int64_t entries = std::min(row.count, most);
      for (int64_t i = 0; i < entries; i += V::lanes) {
        const T* const from = row.value + i;
        const int64_t left = entries - i;
        // The last load is told how many entries are left, so as not to read beyond them. The
        // store fills a whole vector all the same: with 5 entries and two lanes, factor[5] is
        // written too, but add_weighted() reads only the first 5.
        const V value = left < V::lanes ? load_repeated<V>(from, left) : load<V>(from);
        store(factor + i, scaled(conjugated ? conj(value) : value, splat<V>(alpha)));
      }
      for_panels<false, 8>({r, r + 1}, columns, b, c, [&](auto count, Range, auto x, auto y) {
        fetch_row_ahead<count>(a, r, rows.end, x);
        // x stays put, since it is addressed by stored columns; y moves to row r, because
        // add_weighted() writes to row 0.
        y.first += r * c.ld;
        add_weighted<order, count>(entries, row.column, factor, start, beta, x, y);
      });
      // beta may be applied only once for each row. A row of 600 entries goes in pieces of 256,
      // 256 and 88; the first scales y, the other two add to what was stored before.
      start = Start::old;
      row = {row.value + most, row.column + most, row.count - most};
    } while (row.count > 0);
  }
}

namespace {

// Real matrices take add_rows() for any number of columns. Complex ones do so for a single column,
// where a buffered factor would be used just once, and otherwise take add_complex_rows().
template <RowOrder order, class T, class Int>
[[gnu::noinline]] void add_by_rows(Range rows, Range columns, const StoredCsr<T, Int>& a, T alpha,
                                   Operand<const T> b, Operand<T> c, T beta) {
  if constexpr (!Complex<T>)
    for_panels<false, 8>(rows, columns, b, c, [&](auto count, Range some, auto x, auto y) {
      add_rows<order, count>(some, a, alpha, x, y, beta);
    });
  else if (columns.end == 1)
    add_rows<order, 1>(rows, a, alpha, AdjacentColumns<T, const T>{b.first, b.ld},
                       AdjacentColumns<T, T>{c.first, c.ld}, beta);
  else
    add_complex_rows<order>(rows, columns, a, alpha, b, c, beta);
}

// By rows, the number of columns chooses at run time between two orders of the steps, each
// compiled separately.
template <bool by_columns, class T, class Int>
[[gnu::noinline]] void multiply_columns(const Variant& v, const DenseProduct<T, Int>& p) {
  // Stored columns can then index b directly. c is addressed by rows counted from 0 and stays
  // unshifted.
  const Operand<const T> b = p.b.counted_from(v.base, by_columns);
  if constexpr (by_columns)
    for_all_panels<true, 4>(
        p.a, *p.m, p.range, b, p.c, [&](auto count, Range rows, auto x, auto y) {
          // For real types both branches name the same instance, as Complex<T> is false there.
          p.a.conjugated ? gather_rows<Complex<T>, count>(rows, p.a, p.alpha, x, y, p.beta)
                         : gather_rows<false, count>(rows, p.a, p.alpha, x, y, p.beta);
        });
  else
    (is_special<T>(*p.n)
         ? add_by_rows<general_row_order<T, Int>(true), T, Int>
         : add_by_rows<general_row_order<T, Int>(false), T, Int>)(p.range, {0, *p.n}, p.a, p.alpha,
                                                                  b, p.c, p.beta);
}

}  // namespace
}  // namespace qel::spblas

#define ALL(...) QEL_SPBLAS_LAYOUTS(QEL_CSR_MMOUT, ng__, __VA_ARGS__)
#define CONJUGATED(...) QEL_SPBLAS_LAYOUTS(QEL_CSR_MMOUT, sg__, __VA_ARGS__)
QEL_SPBLAS_SDCZ(ALL)
QEL_SPBLAS_CZ(CONJUGATED)
