// Products of a sparse matrix behind a handle with a vector. The number of threads shows in the
// result only where lines of the matrix add to y at any place.
//
// An export calls multiply(), Product::run() picks a road by what is at hand of op(A), and the
// threads call the kernels of src/sparse/products for some rows at a time. Rows of general matrices
// go through the loops of sparse_sums.hpp, and tiny matrices through those of sparse_few.hpp.

#include "core/sparse_few.hpp"
#include "core/sparse_rows.hpp"
#include "core/sparse_sums.hpp"
#include "sparse/shared/subtract.hpp"

using namespace qel;
using namespace qel::sparse;

namespace {

// ---- places in a vector ----

struct Span {
  int64_t from = 0, to = 0;
  Span with(Span other) const {
    if (from == to) return other;
    return {std::min(from, other.from), std::max(to, other.to)};
  }
};

// Where the products of some lines may go: to their columns, and to the places of the lines. All
// are those of blocks, if there are any.
template <class Int>
Span places_of(const MatrixRecord<Int>& m, int64_t first, int64_t last, int64_t length) {
  const Int *const begin = m.row_begin.data, *const end = m.row_end.data, base = m.index_base;
  Span all{std::min(first, length), std::min(last, length)};
  const auto widen = [&](int64_t from, int64_t to) {
    const Int* const column = m.col_index.data - base;
    Int low = std::numeric_limits<Int>::max(), high = 0;  // of the stored numbers
    for (int64_t i = from; i < to; ++i) {
      low = std::min(low, column[i]);
      high = std::max(high, column[i]);
    }
    if (from < to) all = all.with({low - base, int64_t{high} - base + 1});
  };
  if (first < last && m.col_index.data && m.contiguous())
    widen(begin[first], end[last - 1]);
  else if (m.col_index.data)
    for (int64_t r = first; r < last; ++r) widen(begin[r], end[r]);
  return all;
}

// ---- what optimize prepares ----

constexpr int64_t height = 8;

// op(A) in slices of eight rows or, where that would leave too many places empty, by rows.
template <class T, class Int>
struct Prepared : Plan {
  Int count = 0, last_rows = 0;  // of slices; the last one is full when it has 0
  Array<T> values;
  Array<Int> column, begin;  // a slice ends where the next one begins
  std::unique_ptr<MatrixRecord<Int>> rows;
};

// Products with and without a dot product share a plan. A copy of the descriptor would have to wait
// until its fields, which have just been written one by one, are in memory.
template <class Int>
const Plan* plan_for(const SparseMatrixHandle<Int>& a, SparseOp operation,
                     const SparseMatrixDescriptor& matrix) {
  for (const HintRecord* h = a.hints; h; h = h->next)
    if (h->plan && (h->use.task == Task::mv || h->use.task == Task::dotmv) &&
        h->use.operation == operation && h->use.matrix == matrix)
      return h->plan.get();
  return nullptr;
}

// Short rows end with zeros, which meet the first element of x: it has to be finite.
template <class T, class Int>
void fill_slice(const MatrixRecord<Int>& m, const T* values, int64_t slice,
                const Prepared<T, Int>& to) {
  const int64_t from = to.begin.data[slice], width = (to.begin.data[slice + 1] - from) / height;
  for (int64_t i = 0; i < height; ++i) {
    const int64_t r = std::min<int64_t>(slice * height + i, m.rows - 1);
    const int64_t begin = int64_t{m.row_begin.data[r]} - m.index_base;
    const int64_t count = int64_t{m.row_end.data[r]} - m.row_begin.data[r];
    for (int64_t j = 0; j < width; ++j) {
      const int64_t at = from + j * height + i;
      to.values.data[at] = j < count ? values[begin + j] : T{};
      to.column.data[at] = j < count ? m.col_index.data[begin + j] - m.index_base : 0;
    }
  }
}

// False where some row has no entries or too many places stay empty.
template <class T, class Int>
bool make_slices(const MatrixRecord<Int>& m, const T* values, Prepared<T, Int>& made) {
  const int64_t count = (m.rows + height - 1) / height;
  if (!made.begin.make((count + 1) * sizeof(Int))) return false;
  int64_t places = 0, entries = 0;
  for (int64_t s = 0; s < count; ++s) {
    made.begin.data[s] = places;
    int64_t width = 0;
    for (int64_t r = s * height; r < std::min<int64_t>((s + 1) * height, m.rows); ++r) {
      const int64_t length = int64_t{m.row_end.data[r]} - m.row_begin.data[r];
      if (length <= 0) return false;
      width = std::max(width, length), entries += length;
    }
    places += width * height;
    if (places > std::numeric_limits<Int>::max()) return false;
  }
  if (places >= 1.25 * entries || !made.values.make(places * sizeof(T)) ||
      !made.column.make(places * sizeof(Int)))
    return false;
  made.begin.data[count] = places;
  made.count = count, made.last_rows = m.rows % height;
  const Pieces<Int> pieces(made.begin.data, count, places);
  threads::run(pieces.count, [&](int64_t i) {
    for (int64_t s = pieces[i]; s < pieces[i + 1]; ++s) fill_slice(m, values, s, made);
  });
  return true;
}

// Whether one triangle stands for both.
template <class Int>
bool mirrors(const SparseMatrixHandle<Int>& a, SparseOp operation,
             const SparseMatrixDescriptor& matrix) {
  return case_of(matrix, operation, a.format == SparseFormat::csc).walk == Walk::mirror;
}

template <class T, class Int>
std::unique_ptr<Plan> prepare(const SparseMatrixHandle<Int>& a, const Use& use) {
  std::unique_ptr<Prepared<T, Int>> made(new (std::nothrow) Prepared<T, Int>);
  if (!made) return nullptr;
  if (use.matrix.matrix_kind == SparseMatrixKind::general) {
    const MatrixRecord<Int>* const rows = a.by_rows(use.operation != SparseOp::none);
    const T* const values = rows ? values_of<T>(*rows, use.operation) : nullptr;
    if (!values || !make_slices(*rows, values, *made)) return nullptr;
  } else {
    auto rows = written_out<T>(a, use.operation, use.matrix);
    if (!rows) return nullptr;
    if (!make_slices(*rows, static_cast<const T*>(rows->values.data), *made)) {
      // The triangle is half as long as its rows written out, which only help threads.
      if (threads::count() == 1 && mirrors(a, use.operation, use.matrix)) return nullptr;
      made->rows = std::move(rows);
    }
  }
  return made;
}

// It takes the time of some products.
template <class Int>
SparseStatus optimize(SparseMatrixHandle<Int>* a, HintRecord* hint) {
  constexpr int64_t enough_calls = 10;
  const Use& use = hint->use;
  const bool diagonal = use.matrix.matrix_kind == SparseMatrixKind::diagonal ||
                        use.matrix.matrix_kind == SparseMatrixKind::block_diagonal;
  if (a->may_copy && hint->expected_calls >= enough_calls && !diagonal && a->matrix->values.data &&
      !plan_for(*a, use.operation, use.matrix))
    hint->plan = with_type(a->value_type, [&]<class T>(T) { return prepare<T>(*a, use); });
  return SparseStatus::success;
}

// ---- products ----

// y := alpha * op(A) * x + beta * y and, where `dot` is given, the sum of x * y.
template <class T, class Int>
struct Product {
  using K = Kernels<T, Int>;
  const SparseMatrixHandle<Int>& a;
  SparseOp operation;
  const SparseMatrixDescriptor& matrix;
  T alpha;
  const T* x;
  T beta;
  T *y, *dot;
  const bool blocks = a.format == SparseFormat::bsr;

  SparseStatus run() const {
    const bool general = matrix.matrix_kind == SparseMatrixKind::general;
    const bool turned = operation != SparseOp::none;
    if (const Plan* plan = plan_for(a, operation, matrix)) {
      const auto& own = static_cast<const Prepared<T, Int>&>(*plan);
      if (own.rows) return done(multiply_rows(*own.rows, static_cast<T*>(own.rows->values.data)));
      if (is_zero(x[0] - x[0])) return done(multiply_slices(own));  // finite
    }
    if (const auto* rows = a.by_rows(turned); general && rows && follow(*rows)) {
      if (!rows->values.data && !blocks) return done(multiply_pattern(*rows));
      if (const T* const values = values_of(*rows))
        return done(blocks ? multiply_blocks(*rows) : multiply_rows(*rows, values));
    }
    if (!a.matrix->values.data && a.matrix->col_index.data) return SparseStatus::not_supported;
    if (const auto* rows = a.by_rows(!turned);
        general && !blocks && rows && follow(*rows) && values_of(*rows))
      if (team_for(pieces_of(*rows)) == 1) return done(add_rows(*rows));
    return multiply_lines();
  }

 private:
  SparseStatus done(T sum) const {
    if (dot) *dot = sum;
    return SparseStatus::success;
  }
  static int64_t team_for(const Pieces<Int>& pieces) {
    return std::min(threads::count(), pieces.count);
  }
  const T* values_of(const MatrixRecord<Int>& m) const {
    return sparse::values_of<T>(m, operation);
  }
  T dot_of(int64_t first, int64_t last) const {
    if (!dot) return T{};
    constexpr SumPlan order = in_lanes<T>(4 * 32 / sizeof(T), fused);
    return lane_sum<order>(last - first, T{}, [&]<class V>(int64_t i) {
      return Factors<V>{load<V>(x + first + i), load<V>(y + first + i)};
    });
  }

  T multiply_slices(const Prepared<T, Int>& s) const {
    const Pieces<Int> pieces(s.begin.data, s.count, s.begin.data[s.count]);
    return for_pieces<T>(pieces, [&](Int first, Int last) {
      const Int rest = last == s.count ? s.last_rows : 0, *const begin = s.begin.data + first;
      const T* const values = s.values.data + *begin;
      const Int* const column = s.column.data + *begin;
      T sum{}, *const to = y + first * height;
      if (first == last) return sum;
      if (dot)
        K::ESB_SpDOTMV_8(first, last, rest, nullptr, values, column, begin, begin + 1, x, to, &sum,
                         nullptr, alpha, beta);
      else
        K::xESB_SpMV_8(first, last, rest, nullptr, values, column, begin, begin + 1, x, to, nullptr,
                       alpha, beta);
      return sum;
    });
  }

  T multiply_rows(const MatrixRecord<Int>& m, const T* values) const {
    return for_pieces<T>(pieces_of(m), [&](Int first, Int last) {
      for_row_sums(m, values, first, last, x,
                   [y = y, alpha = alpha, beta = beta](int64_t r, T sum) {
                     y[r] = is_zero(beta) ? scaled(sum, alpha)
                                          : spblas::combined<false>(sum, alpha, beta, y[r]);
                   });
      return dot_of(first, last);
    });
  }

  T multiply_blocks(const MatrixRecord<Int>& m) const {
    return for_pieces<T>(pieces_of(m), [&](Int first, Int last) {
      const auto call = [&](const auto& kernel) {
        kernel(first, last, m.block_size, m.index_base, beta, alpha, y, x, values_of(m),
               m.row_begin.data, m.col_index.data);
      };
      m.col_major_blocks ? call(K::bsr1ng_n_mv_ker) : call(K::bsr0ng_n_mv_ker);
      return dot_of(int64_t{first} * m.block_size, int64_t{last} * m.block_size);
    });
  }

  T multiply_pattern(const MatrixRecord<Int>& m) const {
    return for_pieces<T>(pieces_of(m), [&](Int first, Int last) {
      const Int *const ptr = m.row_begin.data, *const column =
                                                   m.col_index.data + (ptr[first] - m.index_base);
      K::csr_ng_n_mv_ker_b(first, last, m.index_base, beta, alpha, y, x - m.index_base, ptr,
                           column);
      return dot_of(first, last);
    });
  }

  T add_rows(const MatrixRecord<Int>& m) const {
    const Int* const ptr = m.row_begin.data;
    const int64_t from = int64_t{*ptr} - m.index_base;
    K::csr_ng_t_mv_ker(m.rows, m.cols, m.index_base, beta, alpha, y, x, values_of(m) + from, ptr,
                       m.col_index.data + from);
    return dot_of(0, m.cols);
  }

  // As the descriptor tells it. Sums of its own for each element are better than adding to all of
  // y, and either form of the matrix may give them.
  SparseStatus multiply_lines() const {
    const auto adds = [&](bool by_columns) {
      const Walk walk = case_of(matrix, operation, by_columns).walk;
      return walk == Walk::scatter || walk == Walk::mirror;
    };
    const bool csc = a.format == SparseFormat::csc,
               other = !blocks && a.transposed && adds(csc) && !adds(!csc);
    const MatrixRecord<Int>& m = other ? *a.transposed : *a.matrix;
    const Pieces<Int> pieces = pieces_of(m);
    const auto lines = [&](Int first, Int last, T* to) {
      const auto call = [&](const auto& kernel, auto... of_blocks) {
        kernel(first, last, m.index_base, m.row_begin.data, m.ends(), m.col_index.data,
               static_cast<const T*>(m.values.data), alpha, beta, x, to, operation, &matrix,
               of_blocks...);
      };
      if (blocks)
        call(K::bsr_mv_def_ker, m.col_major_blocks, m.block_size);
      else
        csc != other ? call(K::csc_mv_def_ker) : call(K::csr_mv_def_ker);
    };
    if (!adds(csc != other))
      return done(for_pieces<T>(pieces, [&](Int first, Int last) {
        lines(first, last, y);
        return dot_of(int64_t{first} * m.block_size, int64_t{last} * m.block_size);
      }));

    const int64_t length =
        (csc == (operation != SparseOp::none) ? a.matrix->rows : a.matrix->cols) *
        int64_t{m.block_size};
    if (is_zero(beta) && team_for(pieces) == 1) return done(add_to_result(m, length, lines));
    return add_up(m, pieces, lines);
  }
  // One thread needs no other vector if nothing of y stays.
  template <class Lines>
  T add_to_result(const MatrixRecord<Int>& m, int64_t length, const Lines& lines) const {
    std::fill_n(y, length, T{});
    lines(0, m.rows, y);
    if (!(alpha == T{1})) K::csr_mv_merge(0, length, 0, 1, alpha, T{}, y, y);
    return dot_of(0, length);
  }

  // Each thread adds to a vector of its own, which has the places that its lines come to.
  template <class Lines>
  SparseStatus add_up(const MatrixRecord<Int>& m, const Pieces<Int>& pieces,
                      const Lines& lines) const {
    const bool csc = a.format == SparseFormat::csc, turned = operation != SparseOp::none;
    const int64_t size = m.block_size, length = csc == turned ? a.matrix->rows : a.matrix->cols;
    const int64_t team = team_for(pieces);
    struct Part {
      int64_t first, last;
      Span places;
      Array<T> sums;
    };
    const std::unique_ptr<Part[]> parts(new (std::nothrow) Part[team]);
    if (!parts) return SparseStatus::no_memory;
    threads::run(team, [&](int64_t i) {
      auto& p = parts[i];
      p.first = pieces[pieces.count * i / team], p.last = pieces[pieces.count * (i + 1) / team];
      const Span at = team == 1 ? Span{0, length} : places_of(m, p.first, p.last, length);
      p.places = {at.from * size, at.to * size};
    });
    for (int64_t i = 0; i < team; ++i)
      if (!parts[i].sums.make((parts[i].places.to - parts[i].places.from) * sizeof(T)))
        return SparseStatus::no_memory;
    threads::run(team, [&](int64_t i) {
      const auto& p = parts[i];
      std::fill_n(p.sums.data, p.places.to - p.places.from, T{});
      lines(p.first, p.last, p.sums.data - p.places.from);
    });
    return done(for_pieces<T>(
        Pieces<Int>(nullptr, length * size, length * size), [&](int64_t first, int64_t last) {
          for (int64_t r = first; r < last; ++r) y[r] = is_zero(beta) ? T{} : scaled(y[r], beta);
          for (int64_t i = 0; i < team; ++i) {
            const Span& at = parts[i].places;
            const int64_t from = std::max(first, at.from);
            K::csr_mv_merge(0, std::min(last, at.to) - from, 0, 1, alpha, T{1},
                            parts[i].sums.data + (from - at.from), y + from);
          }
          return dot_of(first, last);
        }));
  }
};

template <class T, class Int>
SparseStatus multiply(SparseOp operation, const SparseMatrixDescriptor* descriptor,
                      const SparseMatrixHandle<Int>* a, T alpha, const T* x, T beta, T* y, T* dot,
                      bool with_dot) {
  using enum SparseFormat;
  SparseMatrixDescriptor matrix;
  const auto checked = [&](std::initializer_list<SparseFormat> formats) {
    return check<T>(operation, descriptor, a, {x, y, with_dot ? dot : y}, formats, matrix);
  };
  const SparseStatus status = with_dot ? checked({csr, csc}) : checked({csr, csc, bsr});
  if (status != SparseStatus::success) return status;
  if (with_dot && a->matrix->rows != a->matrix->cols) return SparseStatus::invalid_value;
  return Product<T, Int>{*a, operation, matrix, alpha, x, beta, y, dot}.run();
}

template <class T, class Int>
[[gnu::noinline]] SparseStatus multiply_any(QEL_SPARSE_MV(T, Int)) {
  return multiply<T, Int>(operation, descriptor, a, alpha, x, beta, y, nullptr, false);
}

// Most calls for tiny matrices end here.
template <class T, class Int>
SparseStatus multiply(QEL_SPARSE_MV(T, Int)) {
  const MatrixRecord<Int>* const m = few_entries<T>(a);
  const bool turned = operation == SparseOp::transpose;
  if (m && descriptor && x && y && (operation == SparseOp::none || turned)) {
    const auto [kind, fill, diag] = *descriptor;
    const bool triangle = fill == SparseFill::lower || fill == SparseFill::upper;
    if (kind == SparseMatrixKind::general) {
      const MatrixRecord<Int>* const rows = a->by_rows(turned);
      return rows ? multiply_few(*rows, alpha, x, beta, y) : add_few(*m, alpha, x, beta, y);
    }
    if (kind == SparseMatrixKind::symmetric && triangle && diag == SparseDiag::non_unit &&
        is_zero(beta) && m->rows == m->cols)
      return (fill == SparseFill::upper) != (a->format == SparseFormat::csc)
                 ? mirror_few<true>(*m, alpha, x, y)
                 : mirror_few<false>(*m, alpha, x, y);
  }
  return multiply_any(operation, descriptor, a, alpha, x, beta, y);
}

}  // namespace

#define PRODUCTS(w, Int, p, T)                                                        \
  QEL_EXPORT SparseStatus qel_sparse_##p##_mv_##w(QEL_SPARSE_MV(T, Int)) {            \
    return multiply<T, Int>(operation, descriptor, a, alpha, x, beta, y);             \
  }                                                                                   \
  QEL_EXPORT SparseStatus qel_sparse_##p##_dotmv_##w(QEL_SPARSE_MV(T, Int), T* dot) { \
    return multiply<T, Int>(operation, descriptor, a, alpha, x, beta, y, dot, true);  \
  }
QEL_SPARSE_SDCZ(PRODUCTS)

QEL_SPARSE_WIDTHS(QEL_EXPORT_OPTIMIZE, csr_mv)
QEL_SPARSE_WIDTHS(QEL_EXPORT_OPTIMIZE, csr_dotmv)
