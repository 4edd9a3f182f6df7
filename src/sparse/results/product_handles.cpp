// Products of handles with a sparse result.
//
// A front end checks its arguments, finds or makes the handle of the result and calls
// multiply_handles() or multiply_symmetric(). shared/build.hpp then has all threads count and fill
// rows, by the loops of result_rows.hpp.

#include "kernel_api/sparse_products.hpp"
#include "sparse/results/result_rows.hpp"
#include "sparse/shared/build.hpp"

using namespace qel::sparse;

namespace qel::sparse {
namespace {

using enum SparseStatus;

// fill(stands, inner, outer) with what a product writes: columns, values or both. `blocks` are the
// products of blocks.
template <class T, class Int, class Fill>
void with_cells(const Result<T, Int>& to, bool stands,
                const std::pair<Blocks<T>, Blocks<T>>& blocks, const Fill& fill) {
  // The loops take `stands` as a template argument, so the run-time flag becomes one of two
  // constants here and each gets its own instance of `fill`.
  const auto pass = [&](const auto& inner, const auto& outer) {
    stands ? fill(Constant<true>{}, inner, outer) : fill(Constant<false>{}, inner, outer);
  };
  // Only the first of the pair is asked for its scale, as both have the same block size. Blocks of
  // one element have scale 1 and take the plain element loops; blocks of 2 by 2 have scale 4 and
  // keep their block products.
  const auto& [inner, outer] = blocks;
  // Without a value array there are only columns to write, so `stands` goes in as false whatever
  // the caller gave.
  if (!to.value)
    fill(Constant<false>{}, Nothing{}, Nothing{});
  else if (inner.scale == 1)
    pass(Elements<T, false>{}, Elements<T, false>{});
  else
    pass(inner, outer);
}

// A stage that finishes earlier work may go on only if the row offsets of that work are there; the
// other stages need no more than a record.
template <class Int>
SparseStatus check_result(Stage stage, const SparseMatrixHandle<Int>& c) {
  if (!c.matrix || (finishes(stage) && !c.matrix->row_begin.data)) return internal_error;
  // The subtraction is unsigned, so one comparison tests both ends of the range 90 to 94: 95 gives
  // 5, and 89 wraps to 4294967295, which is also above 4.
  return uint32_t(stage) - 90 > 4 ? invalid_value : success;
}

// What a product makes of C. `work` finds out whether C has been counted for the same matrices.
template <class T, class Int, class Work>
SparseStatus build_result(Stage stage, bool allocate, MatrixRecord<Int>& c, int64_t terms,
                          Work&& work, const SparseMatrixHandle<Int>& a,
                          SparseMatrixHandle<Int>& result) {
  // build() runs `work` over ranges of rows, and `fits` can be read only after it has returned. It
  // is still true unless some range met a row that does not match what was counted for C.
  QEL_TRY((build<T, Int>(stage, allocate, c, terms, work)));
  if (!work.fits) return invalid_value;
  // These fields and the record change only after both checks, so a mismatch returns before
  // replace(). Afterwards c has been moved from, and `work`, which refers to it, must not run
  // again.
  result.value_type = a.value_type, result.format = a.format, result.may_copy = a.may_copy;
  replace(result, std::move(c));
  return success;
}

// The rows of C := A * B.
template <class T, class Int>
struct GeneralProduct {
  // Operands and C are held by reference and have to outlive the product. build() works on the
  // same record that `c` names here.
  const Operand<T, Int>&a, &b;
  const MatrixRecord<Int>& c;
  // Both are initialised from the operands, so they have to stay declared behind `a` and `b`.
  const Factor<T, Int> x = a.rows(), y = b.rows();
  // Several threads may run fill() on this one object. The flag only goes from true to false, so a
  // plain store is enough and the order of the threads does not matter.
  std::atomic<bool> fits = true;
  using Own = Scratch<T, Int>;

  // One place for each column of B, which are also the columns of C.
  bool memory(Own& own) const { return own.make(b.record->cols); }
  void count(Own& own, Int first, Int last, Int* size) const {
    // Stored columns of B index the places directly once the base is taken off the pointer: with
    // base 1, column 1 uses place.data[0]. The marks are -2 - r, so they differ from row to row
    // and stay negative, as write_rows() needs its places to be at the start.
    sparse::count<Int>(first, last, own.place.data - y.base, a.pattern(), b.pattern(), size);
  }
  [[gnu::flatten]] void fill(Own& own, Int first, Int last, const Result<T, Int>& to, bool stands) {
    // The storage of the blocks is given for A, B and C in this order. For a result by columns,
    // `a` and `b` have been swapped already, so these are the left and the right factor of the
    // transposed product.
    const Blocks<T> blocks{{stands ? Pass::values : Pass::all, c.block_size,
                            a.record->col_major_blocks, b.record->col_major_blocks,
                            c.col_major_blocks}};
    // There is one multiplication, so both of the pair are the same and the second is ignored. The
    // last number handed to multiply() turns columns of B into columns of C: with B counted from 1
    // and C from 0 it is -1, and column 5 is written as 4.
    with_cells(to, stands, {blocks, blocks}, [&](auto stands, const auto& cells, const auto&) {
      if (!multiply<stands.value>(first, last, own.place.data - y.base, x, y, to,
                                  Int(to.base - y.base), cells))
        fits = false;
    });
  }
};

// A result by columns is the product of the transposes by rows.
template <class T, class Int>
SparseStatus multiply_handles(SparseOp op_a, const SparseMatrixHandle<Int>& a, SparseOp op_b,
                              const SparseMatrixHandle<Int>& b, Stage stage,
                              SparseMatrixHandle<Int>& result, bool allocate) {
  QEL_TRY(check_formats(a, b));
  // Block sizes must agree before anything else is compared, since one size serves A, B and C in
  // the block products.
  if (a.matrix->block_size != b.matrix->block_size) return not_supported;
  if (!fit(op_a, a, op_b, b)) return invalid_value;
  QEL_TRY(check_result(stage, result));
  if (has_values(stage) && (lacks_values(a) || lacks_values(b))) return not_supported;
  // Arrays by columns are the rows of the transpose. As the transpose of A * B is B' * A', the
  // loops by rows can serve this format too, if each factor is transposed once more and the two
  // change places.
  const bool csc = a.format == SparseFormat::csc;
  Operand<T, Int> left, right;
  // The second argument asks for the rows of A or of its transpose, and `csc` flips it. For a
  // conjugate transpose by columns the two transpositions cancel, which leaves A conjugated; so
  // conjugation is passed on its own.
  QEL_TRY(left.find(a, (op_a != SparseOp::none) != csc, op_a == SparseOp::conjugate_transpose));
  QEL_TRY(right.find(b, (op_b != SparseOp::none) != csc, op_b == SparseOp::conjugate_transpose));
  if (csc) std::swap(left, right);
  // Bound only after the swap, so that they name the factors in the order of the loops.
  const MatrixRecord<Int>&l = *left.record, &r = *right.record;

  MatrixRecord<Int> c;
  // For A of m by k and B of k by n by columns, the left factor is n by k and the right one k by
  // m, so the record gets n rows and m columns.
  c.rows = l.rows, c.cols = r.cols, c.block_size = l.block_size;
  // C counts from 1 only if both factors do: 1 & 1 is 1, 1 & 0 is 0. In the same way its blocks
  // lie by columns only if those of both factors do.
  c.index_base = l.index_base & r.index_base;
  c.col_major_blocks = l.col_major_blocks && r.col_major_blocks;
  // Both cases use what `result` already holds: the rows counted by an earlier stage, or arrays
  // that the caller has provided.
  if (finishes(stage) || !allocate) QEL_TRY(go_on_from<T>(result, c));
  // The product is a temporary that lives until build_result() returns, and so do the operands and
  // the record it refers to.
  return build_result<T>(stage, allocate, c, terms_of(l, r), GeneralProduct<T, Int>{left, right, c},
                         a, result);
}

// All of a matrix of which one triangle is stored.
template <class T, class Int>
std::unique_ptr<MatrixRecord<Int>> completed(const MatrixRecord<Int>& m, bool lower,
                                             bool hermitian) {
  // Says how a block gets to its place: as it is stored, transposed to the other side, or on the
  // diagonal, where only a part of it counts.
  enum class From { here, mirror, diagonal };
  // Walks over the entries of the full matrix. It is used to count them and again to place them,
  // so both walks must yield the same entries or the arrays would not have the right size.
  const auto entries = [&](const auto& take) {
    for_entries<false>(m, [&](int64_t r, int64_t c, int64_t from) {
      // A diagonal entry is taken once; mirrored as well, it would appear twice in its row.
      if (r == c) return take(r, c, from, From::diagonal);
      // Entries of the triangle that does not count are skipped even if they are stored. With
      // `lower`, (2, 5) is dropped, while (5, 2) is taken both there and at (2, 5).
      if ((c < r) != lower) return;
      take(r, c, from, From::here);
      take(c, r, from, From::mirror);
    });
  };
  int64_t count = 0;
  entries([&](auto&&...) { ++count; });
  const T* const old = static_cast<const T*>(m.values.data);
  const int64_t size = old ? m.block_size : 0, area = size * size;  // a pattern has no elements
  // Null from here is the only failure, which multiply_symmetric() reports as no_memory.
  auto result = new_rows<Int>(m.rows, m.cols, m.index_base, m.block_size, count, sizeof(T) * area);
  if (!result) return nullptr;
  result->col_major_blocks = m.col_major_blocks;
  T* const value = static_cast<T*>(result->values.data);
  // Mirrored entries turn up out of row order, so they are grouped by row here, which also fills
  // the row offsets.
  sort_into_groups(m.rows, m.index_base, result->row_begin.data, entries,
                   [&](int64_t to, int64_t c, int64_t at, From from) {
                     result->col_index.data[to] = c + m.index_base;
                     for (int64_t i = 0; i < size; ++i)  // of the block as it lies in memory
                       for (int64_t j = 0; j < size; ++j) {
                         // Tells the elements of a diagonal block that lie in the triangle that
                         // does not count. Here i and j are positions in memory, so storage by
                         // columns swaps the meaning of j < i, and the second comparison makes up
                         // for it.
                         const bool other_side = i != j && (j < i) != (lower != m.col_major_blocks);
                         const bool turn =
                             from == From::mirror || (from == From::diagonal && other_side);
                         // Swapping i and j transposes a block in either storage. With size 2,
                         // `lower` and blocks by rows, element (0, 1) of a diagonal block is read
                         // from 1 * 2 + 0 = 2, where (1, 0) lies.
                         const T x = old[at * area + (turn ? j * size + i : i * size + j)];
                         // Only turned elements are conjugated. Those on the diagonal itself are
                         // copied as stored, imaginary part included.
                         value[to * area + i * size + j] = turn && hermitian ? conj(x) : x;
                       }
                   });
  return result;
}

// The rows of the upper triangle of C := A * B * T, or A * T.
template <class T, class Int>
struct SymmetricProduct {
  // `t` is the transpose of `a`, conjugated where the product asks for it, with ascending columns
  // in each row; FromDiagonal depends on that order.
  const Operand<T, Int>&a, &t;
  const MatrixRecord<Int>*b, &c;  // without B it is null
  const Factor<T, Int> x = a.rows(), z = t.rows(),
                       y = b ? a.rows_of(*b, static_cast<const T*>(b->values.data))
                             : Factor<T, Int>{};
  std::atomic<bool> fits = true;
  using Own = Scratch<T, Int>;

  // The places serve the columns of A * B and then those of C, hence the larger number. For A of 3
  // by 5 with blocks of 2 by 2 and a B, that is 5 places, 5 counters for the rows of T, and a work
  // row of 5 columns and 5 * 4 = 20 values. Without B no work row is needed.
  bool memory(Own& own) const {
    const int64_t inner = b ? a.record->cols : 0, area = int64_t{c.block_size} * c.block_size;
    return own.make(std::max<int64_t>(c.rows, inner), t.record->rows, inner, inner * area);
  }
  // Unlike the count of a general product, both loops add to size[r + 1] instead of assigning it.
  // Rows have to come in ascending order within a range, because the counters in `passed` only
  // move forward.
  void count(Own& own, Int first, Int last, Int* size) const {
    const Memory<char, Int> memory{own.place.data, own.passed.data, own.column.data};
    if (b)
      count_triple<Int>(first, last, memory, a.pattern(), a.template rows_of<char>(*b, nullptr),
                        t.pattern(), size, Uncounted{});
    else
      count_upper<Int>(first, last, memory, a.pattern(), t.pattern(), size, Uncounted{});
  }
  [[gnu::flatten]] void fill(Own& own, Int first, Int last, const Result<T, Int>& to, bool stands) {
    const Memory<T, Int> memory{own.place.data, own.passed.data, own.column.data, own.value.data};
    // The storage of C stands for that of B as well, since multiply_symmetric() gives C the
    // storage of B.
    const auto blocks =
        triple_blocks<T>(c.block_size, a.record->col_major_blocks, c.col_major_blocks);
    // Without B only `outer` is used. It fits there too: C then has the storage of A, so all three
    // layouts in it are the same.
    with_cells(to, stands, blocks, [&](auto stands, const auto& inner, const auto& outer) {
      if (!(b ? multiply_triple<stands.value>(first, last, memory, x, y, z, to, inner, outer)
              : multiply_upper<stands.value>(first, last, memory, x, z, to, outer)))
        fits = false;
    });
  }
};

// The upper triangle of C := op(A) * B * op(A)', conjugated if complex, for a B of which `lower`
// or the upper triangle counts. Without B it is the unit matrix.
struct Middle {
  // Only completed() reads these, so callers without B pass an empty one.
  bool lower, hermitian;
};
template <class T, class Int>
SparseStatus multiply_symmetric(SparseOp op, const SparseMatrixHandle<Int>& a,
                                const SparseMatrixHandle<Int>* b, Middle kind, Stage stage,
                                SparseMatrixHandle<Int>& result) {
  QEL_TRY(check_result(stage, result));
  if (has_values(stage) && (lacks_values(a) || (b && lacks_values(*b)))) return not_supported;
  Operand<T, Int> left, right;
  // The left factor comes first, because for a transposed A the right one is made from its record.
  QEL_TRY(left.find(a, op != SparseOp::none, op == SparseOp::conjugate_transpose));
  // Its rows have to ascend, which those of a transpose do.
  QEL_TRY(op == SparseOp::none ? right.find(a, true, true)
                               : right.turn(*left.record, op == SparseOp::transpose));
  const MatrixRecord<Int>&l = *left.record, &r = *right.record;
  // Owned here because the product keeps a bare pointer to it; it must last until build_result()
  // is done.
  std::unique_ptr<MatrixRecord<Int>> whole;
  // The loops read whole rows of B, so its missing triangle is filled in before they start.
  if (b && !(whole = completed<T>(*b->matrix, kind.lower, kind.hermitian))) return no_memory;

  MatrixRecord<Int> c;
  c.rows = c.cols = l.rows, c.block_size = l.block_size;
  // Base and block storage follow B if there is one, otherwise A; they are not combined from both
  // as in a general product.
  c.index_base = (b ? *b->matrix : l).index_base;
  c.col_major_blocks = (b ? *b->matrix : l).col_major_blocks;
  if (finishes(stage)) QEL_TRY(go_on_from<T>(result, c));
  // With B there are two multiplications. The second is measured by the rows of B, as those of A *
  // B are found only during the work.
  const int64_t terms = b ? terms_of(l, *whole) + terms_of(*whole, r) : terms_of(l, r);
  return build_result<T>(stage, true, c, terms,
                         SymmetricProduct<T, Int>{left, right, whole.get(), c}, a, result);
}

// The arrays of C become its caller's.
template <class Int>
SparseStatus lend_arrays(const SparseMatrixHandle<Int>& a, const SparseMatrixHandle<Int>& b,
                         SparseMatrixHandle<Int>& c) {
  if (!a.matrix || !b.matrix || !c.matrix) return null_pointer;
  MatrixRecord<Int>& m = *c.matrix;
  // All four arrays are given up together, offsets included, so that none of them counts as owned
  // by the record any longer.
  m.row_begin.own = m.row_end.own = m.col_index.own = m.values.own = false;
  // The same rule as in multiply_handles(), so the base agrees with the columns written there.
  m.index_base = a.matrix->index_base & b.matrix->index_base;
  return success;
}

// ---- front ends ----

// An empty result for the product of A with another matrix.
template <class Int>
SparseStatus new_result(SparseValueType type, const SparseMatrixHandle<Int>& a,
                        SparseMatrixHandle<Int>** out) {
  // A local pointer keeps `*out` as it was if publish() fails.
  SparseMatrixHandle<Int>* made;
  QEL_TRY(publish(std::unique_ptr<MatrixRecord<Int>>(new (std::nothrow) MatrixRecord<Int>), type,
                  a.format, &made));
  made->may_copy = a.may_copy;
  *out = made;
  return success;
}

// work(handle) on the handle in `out` if the stage goes on with it, else on a new one, which is
// only put there when all went well.
template <class Int, class Work>
SparseStatus with_result(Stage stage, const SparseMatrixHandle<Int>& a,
                         SparseMatrixHandle<Int>** out, const Work& work) {
  // For such a stage product() and sypr() have already refused a null `*out`.
  if (finishes(stage)) return work(**out);
  SparseMatrixHandle<Int>* made;
  QEL_TRY(new_result(a.value_type, a, &made));
  // Deletes the new handle if the work fails; release() hands it over only after success.
  std::unique_ptr<SparseMatrixHandle<Int>> owner(made);
  QEL_TRY(work(*made));
  *out = owner.release();
  return success;
}

template <class Int>
SparseStatus product(SparseOp op_a, const SparseMatrixHandle<Int>* a, SparseOp op_b,
                     const SparseMatrixHandle<Int>* b, Stage stage, SparseMatrixHandle<Int>** out) {
  if (!a || !b || !out || (finishes(stage) && !*out)) return null_pointer;
  // Later code only compares with `none` and `conjugate_transpose`, so an unknown operation would
  // pass for a plain transpose if it were not refused here.
  if (!known(op_a) || !known(op_b)) return invalid_value;
  return with_result(stage, *a, out, [&](SparseMatrixHandle<Int>& c) {
    // The argument of the lambda carries nothing but the type that belongs to the value type of A.
    return with_type(a->value_type, [&]<class T>(T) {
      return multiply_handles<T>(op_a, *a, op_b, *b, stage, c, true);
    });
  });
}

// The same with descriptors, which have to name general matrices.
template <class Int>
SparseStatus product(SparseOp op_a, const SparseMatrixDescriptor* a_is,
                     const SparseMatrixHandle<Int>* a, SparseOp op_b,
                     const SparseMatrixDescriptor* b_is, const SparseMatrixHandle<Int>* b,
                     Stage stage, SparseMatrixHandle<Int>** out) {
  if (!a || !a_is || !b || !b_is || !out || (finishes(stage) && !*out)) return null_pointer;
  if (!known(op_a) || !known(op_b)) return invalid_value;
  // Only the kind is read from the descriptors here; their fill and diagonal have no effect.
  constexpr SparseMatrixKind general = SparseMatrixKind::general;
  if (a_is->matrix_kind != general || b_is->matrix_kind != general) return not_supported;
  return product(op_a, a, op_b, b, stage, out);
}

template <class Int>
SparseStatus symmetric_product(SparseOp op, const SparseMatrixHandle<Int>& a,
                               const SparseMatrixHandle<Int>* b, Middle kind, Stage stage,
                               SparseMatrixHandle<Int>** out) {
  // There is no swap of factors for storage by columns as in multiply_handles(), so only formats
  // by rows are taken.
  if (a.format != SparseFormat::csr && a.format != SparseFormat::bsr) return not_supported;
  if (!a.matrix || (b && !b->matrix)) return internal_error;
  if (b) {
    if (a.value_type != b->value_type) return invalid_value;
    if (a.matrix->block_size != b->matrix->block_size) return not_supported;
    // B stands between op(A) and its transpose, so it must be square with as many rows as op(A)
    // has columns: for A of 3 by 5 that is 5, or 3 if A is transposed.
    const Int n = sizes(a, op != SparseOp::none).second;
    if (b->matrix->rows != n || b->matrix->cols != n) return invalid_value;
  }
  return with_result(stage, a, out, [&](SparseMatrixHandle<Int>& c) {
    return with_type(a.value_type,
                     [&]<class T>(T) { return multiply_symmetric<T>(op, a, b, kind, stage, c); });
  });
}

template <class Int>
SparseStatus sypr(SparseOp op, const SparseMatrixHandle<Int>* a, const SparseMatrixHandle<Int>* b,
                  const SparseMatrixDescriptor* descriptor, SparseMatrixHandle<Int>** out,
                  Stage stage) {
  // A null `b` is no error yet, as the descriptor may say that B is the unit matrix.
  if (!a || !out || !descriptor || (finishes(stage) && !*out)) return null_pointer;
  if (!known(op)) return invalid_value;
  SparseMatrixDescriptor m = *descriptor;
  QEL_TRY(check(m));
  const bool unit = m.diag == SparseDiag::unit;
  // A diagonal kind is taken only as the unit matrix, which leaves A * T. `b` is then never looked
  // at, and the stages for the structure alone are refused.
  if (m.matrix_kind == SparseMatrixKind::diagonal) {
    if (!unit || stage == Stage::structure || stage == Stage::finish_structure)
      return not_supported;
    return symmetric_product<Int>(op, *a, nullptr, {}, stage, out);
  }
  const bool hermitian = m.matrix_kind == SparseMatrixKind::hermitian;
  // What remains needs one triangle to be named, because completed() rebuilds the other from it,
  // and a diagonal that is stored.
  if ((!hermitian && m.matrix_kind != SparseMatrixKind::symmetric) || m.fill == SparseFill::full ||
      unit)
    return not_supported;
  if (!b) return null_pointer;
  if (a->format != b->format) return not_supported;
  return symmetric_product(op, *a, b, {m.fill == SparseFill::lower, hermitian}, stage, out);
}

}  // namespace
}  // namespace qel::sparse

// What the core library calls below the front ends. C is there already; without `allocate` its
// arrays are filled.
#define DRIVERS(w, Int, p, T)                                                               \
  QEL_EXPORT SparseStatus qel_sparse_##p##_do_sp2m_##w##_avx2(                              \
      QEL_SPARSE_SP2M(Int), Stage stage, SparseMatrixHandle<Int>* c, uint32_t allocate) {   \
    if (a->value_type != value_type_of<T>) return SparseStatus::invalid_value;              \
    return multiply_handles<T>(op_a, *a, op_b, *b, stage, *c, allocate != 0);               \
  }                                                                                         \
  QEL_EXPORT SparseStatus qel_sparse_##p##_do_sp2m_allocate_C_handle_##w##_avx2(            \
      QEL_SPARSE_SP2M(Int), SparseMatrixHandle<Int>** out) {                                \
    QEL_TRY(new_result(value_type_of<T>, *a, out));                                         \
    (*out)->matrix->index_base = a->matrix->index_base & b->matrix->index_base;             \
    return SparseStatus::success;                                                           \
  }                                                                                         \
  QEL_EXPORT SparseStatus qel_sparse_##p##_update_C_handle_data_for_matmat_##w##_avx2(      \
      SparseMatrixHandle<Int>* a, SparseMatrixHandle<Int>* b, SparseMatrixHandle<Int>* c) { \
    return lend_arrays(*a, *b, *c);                                                         \
  }
// These entries use `a`, `b` and `c` without the null checks of the front ends, so the caller must
// pass valid handles. The first one compares the value type of A with the type in its name; the
// last one works on offsets and ownership alone, and its type only makes the name.
QEL_SPARSE_SDCZ(DRIVERS)

#define FRONT_ENDS(w, Int)                                                              \
  QEL_EXPORT SparseStatus qel_sparse_sp2m_##w##_avx2(QEL_SPARSE_SP2M(Int), Stage stage, \
                                                     SparseMatrixHandle<Int>** c) {     \
    return product(op_a, descriptor_a, a, op_b, descriptor_b, b, stage, c);             \
  }                                                                                     \
  QEL_EXPORT SparseStatus qel_sparse_spmm_##w##_avx2(QEL_SPARSE_SPMM(Int)) {            \
    return product(operation, a, SparseOp::none, b, Stage::whole, c);                   \
  }                                                                                     \
  QEL_EXPORT SparseStatus qel_sparse_syrk_##w##_avx2(QEL_SPARSE_SYRK(Int)) {            \
    if (!a || !c) return SparseStatus::null_pointer;                                    \
    if (!known(operation)) return SparseStatus::invalid_value;                          \
    return symmetric_product<Int>(operation, *a, nullptr, {}, Stage::whole, c);         \
  }                                                                                     \
  QEL_EXPORT SparseStatus qel_sparse_sypr_##w##_avx2(QEL_SPARSE_SYPR(Int)) {            \
    return sypr(operation, a, b, descriptor, c, stage);                                 \
  }
QEL_SPARSE_WIDTHS(FRONT_ENDS)
