/*
 * Solves a triangular system for `count` right-hand sides together, in strips of whole registers.
 * The call operator picks one of three ways: by rows, where a row takes off what is known and is
 * then divided; by columns, where a row found is taken off the later ones; or by rows of blocks.
 * Rows go in the order in which they depend on each other, the last first for `upper`, and `x` is
 * both the result and the source of the unknowns found so far. `block` is overwritten on the way,
 * so solves that run at the same time need separate ones.
 */
#pragma once

// Triangular solves for right-hand sides that lie side by side, whole registers of them: an entry
// of the matrix serves them all.

#include "core/sparse_system.hpp"
#include "sparse/shared/columns.hpp"

namespace qel::sparse {

template <class T, class Int>
struct SolveColumns : System<T, Int> {
  using Base = System<T, Int>;
  using Base::alpha, Base::conjugated, Base::factors, Base::m, Base::shape, Base::values;
  using V = Vec<T>;

  int64_t count;  // a multiple of the lanes
  Dense<const T> b;
  Dense<T> x;  // may be b
  // Holds block_size * count elements, one right-hand side after the other. divide_by_block() uses
  // it, when `whole` is set and `unit` is not.
  T* block;    // for one row of blocks by columns, if whole ones divide

  void operator()() const {
    // A matrix reduced to its diagonal takes the way of blocks even if it has none, because that
    // way can skip the entries beside the diagonal; solve_by_rows() would take them off.
    if (shape.by_columns)
      solve_by_columns();
    else if (!shape.blocks && !shape.diagonal)
      shape.upper ? solve_by_rows<true>() : solve_by_rows<false>();
    else
      solve_rows_of_blocks();
  }

 private:
  T element(const T& a) const { return conjugated ? conj(a) : a; }
  int64_t line(int64_t k) const { return shape.upper ? m.rows - 1 - k : k; }

  // work(regs, j) for strips of the right-hand sides, `regs` registers from column j on.
  template <class Work>
  [[gnu::always_inline]] void for_strips(const Work& work) const {
    sparse::for_strips<V::lanes>(
        count, [&](auto regs, int64_t j, auto) __attribute__((always_inline)) { work(regs, j); });
  }
  [[gnu::always_inline]] static V subtracted(V left, V a, V other) {
    if constexpr (Complex<T>)
      return left - mul(a, other);
    else
      return fnma(a, other, left);
  }
  [[gnu::always_inline]] static V divided_by(V left, T d) {
    if constexpr (std::same_as<T, ComplexDouble>) {  // one division for all, in range as all are
      return mul(left, splat<V>(quotient(T{1}, d)));
    } else if constexpr (Complex<T>) {
      T each[V::lanes];
      store(each, left);
#pragma GCC unroll 1  // several at once would wait for their shuffles
      for (T& x : each) x = quotient(x, d);
      return load<V>(each);
    } else {
      return left / splat<V>(d);
    }
  }
  // A null `d` stands for a unit diagonal and stores `left` undivided. `left` changes in place:
  // solve_by_columns() goes on with the quotients, not with what it passed in.
  template <int regs>
  [[gnu::always_inline]] static void store_quotient(V (&left)[regs], const T* d, T* to) {
    EACH(g, regs) {
      if (d) left[g] = divided_by(left[g], *d);
      store(to + g * V::lanes, left[g]);
    }
  }

  // The unknowns found last leave a row last: it waits for them.
  template <bool upper>
  void solve_by_rows() const {
    const Int *const column = m.col_index.data, base = m.index_base;
    const int64_t n = m.rows;
    for (int64_t k = 0; k < n; ++k) {
      const int64_t r = upper ? n - 1 - k : k;
      const Range entries = this->template side<upper>(r);
      const T d = shape.unit ? T{1} : element(values[this->at(r)]);
      for_strips([&](auto width, int64_t j) __attribute__((always_inline)) {
        constexpr int regs = width;
        V left[regs];
        // Row r of b is read before row r of x is written, and the rows still to come are
        // untouched, so the solve also works in place.
        const T* const right = &b(r, j);
        EACH(g, regs) left[g] = mul(splat<V>(alpha), load<V>(right + g * V::lanes));
        const auto take = [&](int64_t p) __attribute__((always_inline)) {
          const V a = splat<V>(element(values[p]));
          const T* const found = &x(column[p] - base, j);
          EACH(g, regs) left[g] = subtracted(left[g], a, load<V>(found + g * V::lanes));
        };
        if (upper)
          for (int64_t p = entries.to; --p >= entries.from;) take(p);
        else
          for (int64_t p = entries.from; p < entries.to; ++p) take(p);
        store_quotient(left, shape.unit ? nullptr : &d, &x(r, j));
      });
    }
  }
  void solve_rows_of_blocks() const {
    const int64_t size = m.block_size;
    for (int64_t k = 0; k < m.rows; ++k) {
      const int64_t r = line(k);
      const Range entries = shape.diagonal ? Range{}
                            : shape.upper  ? this->template side<true>(r)
                                           : this->template side<false>(r);
      // The elements of the diagonal block count unless the block is divided as a whole
      // afterwards. With a unit diagonal the block may be absent, hence has_diagonal(); if it is
      // there, the elements beside its diagonal still have to be taken off.
      const bool by_elements = !shape.whole && (!shape.unit || this->has_diagonal(r));
      const T* const own = by_elements ? values + this->at(r) * size * size : nullptr;
      const auto solve = [&](auto regs, int64_t j) {
        // Four registers by two lines and two registers by four lines both keep eight sums going.
        // With two registers, a block of 5 is done as 4 lines and then 1.
        constexpr int most = regs == 4 ? 2 : 4;
        for (int64_t i = 0; i < size; i += most)
          with_constant<1, most>(std::min<int64_t>(most, size - i), [&](auto lines) {
            solve_lines<lines, regs>(r, i, j, entries, own);
          });
      };
      for_strips([&](auto width, int64_t j) __attribute__((always_inline)) {
        // Blocks of one or two have no more than two lines to offer, so four registers stay
        // together. Larger ones split them into two pairs, which lets solve() take up to four
        // lines at a time.
        if (width < 4 || size < 3) return solve(width, j);
        solve(Constant<2>{}, j), solve(Constant<2>{}, j + 2 * V::lanes);
      });
      if (shape.whole && !shape.unit) divide_by_block(r);
    }
  }

  // The next lines of row r of blocks after `done` ones, side by side: the sums of one by itself
  // would wait for each other. `own` is the diagonal block if its elements count.
  template <int lines, int regs>
  [[gnu::noinline]] void solve_lines(int64_t r, int64_t done, int64_t j, Range entries,
                                     const T* own) const {
    const int64_t size = m.block_size;
    const int64_t down = m.col_major_blocks ? 1 : size, across = m.col_major_blocks ? size : 1;
    // Upper blocks are solved from their last line upwards: with size 5 and 4 lines done, `first`
    // is 0, where a lower block would be at 4.
    const int64_t first = shape.upper ? size - 1 - done : done, step = shape.upper ? -1 : 1;
    const auto load_row = [=](const auto& from, int64_t i, V(&to)[regs])
        __attribute__((always_inline)) {
      const T* const at = &from(r * size + i, j);
      EACH(g, regs) to[g] = load<V>(at + g * V::lanes);
    };
    V left[lines][regs];
    EACH(l, lines) {
      load_row(b, first + l * step, left[l]);
      EACH(g, regs) left[l][g] = mul(splat<V>(alpha), left[l][g]);
    }
    const auto take = [&](V(&left)[regs], T a, const V(&found)[regs])
        __attribute__((always_inline)) {
      EACH(g, regs) left[g] = subtracted(left[g], splat<V>(element(a)), found[g]);
    };
    for (int64_t k = entries.from; k < entries.to; ++k) {
      const int64_t p = shape.upper ? entries.from + entries.to - 1 - k : k;
      const T* const block = values + p * size * size + first * down;
      // Relative to row r, because load_row() adds r * size again. With r = 2, block column 0 and
      // size 3 this is -6, which lands on row 0 of x.
      const int64_t from = (int64_t{m.col_index.data[p]} - m.index_base - r) * size;
      for (int64_t n = 0; n < size; ++n) {
        const int64_t e = shape.upper ? size - 1 - n : n;
        V found[regs];
        load_row(x, from + e, found);
        EACH(l, lines) take(left[l], block[l * step * down + e * across], found);
      }
    }
    EACH(l, lines) {
      const int64_t i = first + l * step;
      // Takes off the unknowns of the same block, including those that this loop has stored for
      // the lines before l, so the lines have to be finished in order. With done = 4 and l = 1
      // there are five.
      for (int64_t n = 0; n < done + l && own && !shape.diagonal; ++n) {
        const int64_t e = shape.upper ? size - 1 - n : n;
        V found[regs];
        load_row(x, e, found);
        take(left[l], own[i * down + e * across], found);
      }
      // The step of size + 1 follows the diagonal in blocks stored by rows and by columns alike.
      const T d = own && !shape.unit ? element(own[i * (size + 1)]) : T{1};
      store_quotient(left[l], own && !shape.unit ? &d : nullptr, &x(r * size + i, j));
    }
  }

  void divide_by_block(int64_t r) const {
    const int64_t n = m.block_size;
    const auto move = [&](const auto& to) {
      for (int64_t i = 0; i < n; ++i)
        for (int64_t j = 0; j < count; ++j) to(x(r * n + i, j), block[j * n + i]);
    };
    // With the diagonal alone the matrix is as it is stored.
    const bool turned = shape.diagonal && shape.turned;
    // The solver reads blocks by columns, so one stored by rows looks transposed to it and needs
    // 'T'. Turning swaps the two cases: stored by rows and turned gives 'N'.
    const char trans = m.col_major_blocks != turned ? 'N' : 'T';
    int64_t info = 0;
    // Conjugating before and after lets the same factors serve the conjugated block: conj(A) * x =
    // r is the same as A * conj(x) = conj(r).
    move([&](const T& a, T& to) { to = element(a); });
    core::Lu<T>::solve(&trans, &n, &count, static_cast<const T*>(factors->factors.data) + r * n * n,
                       &n, factors->pivots.data + r * n, block, &n, &info);
    move([&](T& to, const T& a) { to = element(a); });
  }

  // Each row of x leaves the later ones as soon as it is found.
  void solve_by_columns() const {
    const Int* const column = m.col_index.data;
    // The whole of x has to be filled before the first row is solved, since the loop below changes
    // rows that it has not reached yet.
    for (int64_t r = 0; r < m.rows; ++r)
      for (int64_t j = 0; j < count; j += V::lanes)
        store(&x(r, j), mul(splat<V>(alpha), load<V>(&b(r, j))));
    for (int64_t k = 0; k < m.rows; ++k) {
      // A stored line is a column of the system here, so the side taken is the opposite of
      // `upper`: going upwards, the rows still to be changed are those before c.
      const int64_t c = line(k);
      const auto [from, to] =
          shape.upper ? this->template side<false>(c) : this->template side<true>(c);
      const T d = shape.unit ? T{1} : element(values[this->at(c)]);
      for_strips([&](auto width, int64_t j) __attribute__((always_inline)) {
        constexpr int regs = width;
        V found[regs];
        T* const own = &x(c, j);
        EACH(g, regs) found[g] = load<V>(own + g * V::lanes);
        store_quotient(found, shape.unit ? nullptr : &d, own);
        for (int64_t i = from; i < to; ++i) {
          const int64_t p = shape.upper ? from + to - 1 - i : i;
          T* const later = &x(column[p] - m.index_base, j);
          const V a = splat<V>(element(values[p]));
          EACH(g, regs)
            store(later + g * V::lanes, subtracted(load<V>(later + g * V::lanes), a, found[g]));
        }
      });
    }
  }
};

}  // namespace qel::sparse
