// What a caller is going to do with a matrix, and what is prepared for it.
//
// optimize() calls the core library for each hint: core/sparse_*.cpp have the plans.

#include "core_api/sparse.hpp"
#include "kernel_api/sparse_handles.hpp"
#include "sparse/shared/convert.hpp"

using namespace qel::sparse;

namespace qel::sparse {
namespace {

// The core library's routine for a task and a format; where there is none, the hint is refused.
template <class Int>
struct Routine {
  // Task and format together are the key by which routine_for() searches.
  Task task;
  SparseFormat format;
  // Captureless lambdas convert to this plain pointer, so the table can be constexpr.
  SparseStatus (*prepare)(SparseMatrixHandle<Int>*, HintRecord*);
};
// Exists to be specialised by ROUTINES; the specialisations must come before routine_for() uses
// them.
template <class Int>
constexpr Routine<Int> routines[] = {};
// One table entry. The arguments are used both as enumerators and as parts of the core routine's
// name, so the two have to be spelled alike.
#define ROUTINE(format, task, w, Int)                                                   \
  {Task::task, SparseFormat::format, [](SparseMatrixHandle<Int>* a, HintRecord* hint) { \
     return core::qel_sparse_optimize_##format##_##task##_##w(a, hint);                 \
   }},
#define ROUTINES(w, Int) \
  template <>            \
  constexpr Routine<Int> routines<Int>[] = {QEL_SPARSE_OPTIMIZE(ROUTINE, w, Int)};
QEL_SPARSE_WIDTHS(ROUTINES)

template <class Int>
const Routine<Int>* routine_for(Task task, SparseFormat format) {
  // A null result means that the pair is not served; add_hint() turns that into not_supported.
  const auto found = std::ranges::find_if(
      routines<Int>, [=](const auto& r) { return r.task == task && r.format == format; });
  return found == std::end(routines<Int>) ? nullptr : found;
}

// For these tasks the hint also carries the layout and the number of columns of the dense
// operands.
constexpr bool has_dense(Task task) { return task == Task::mm || task == Task::trsm; }
constexpr bool is_solve(Task task) { return task == Task::trsv || task == Task::trsm; }

// The one descriptor that a SORV hint accepts, compared as a whole in check_task().
constexpr SparseMatrixDescriptor sorv_matrix{SparseMatrixKind::symmetric, SparseFill::full,
                                             SparseDiag::unit};

// What a task does not serve although the hint is sound.
template <class Int>
SparseStatus check_task(const SparseMatrixHandle<Int>& a, const Use& use) {
  using enum SparseStatus;
  const bool general = use.matrix.matrix_kind == SparseMatrixKind::general;
  if (use.task == Task::lu_smoother && (!general || use.operation != SparseOp::none))
    return not_supported;
  if (use.task == Task::sorv && use.matrix != sorv_matrix) return not_supported;
  if (!is_solve(use.task)) return success;
  // A solve needs a matrix kind other than general, and as many rows as columns.
  if (general) return not_supported;
  if (!a.matrix) return internal_error;
  return a.matrix->rows == a.matrix->cols ? success : invalid_value;
}

// The order of the tests decides which status a call with several faults gets. Nothing in the
// handle changes until all have passed.
template <class Int>
SparseStatus add_hint(SparseMatrixHandle<Int>* a, Use use, const SparseMatrixDescriptor* descriptor,
                      Int calls, uint32_t sor_kind = 110) {
  using enum SparseStatus;
  if (!a || !descriptor) return null_pointer;
  // The subtraction is unsigned, so one test covers both ends: 109 wraps round to a huge number
  // and 113 gives 3, both refused. 111 and 112 pass here but end in not_supported further down,
  // after the other arguments were checked.
  if (sor_kind - 110 > 2) return invalid_value;
  // Relies on the order of the enumerators: z and whatever follows it are refused.
  if (use.task == Task::lu_smoother && a->value_type >= SparseValueType::z) return not_supported;
  if (!known(use.operation)) return invalid_value;
  // The descriptor is stored first and checked in place, so the later comparisons and the hint
  // itself use it as check() leaves it.
  use.matrix = *descriptor;
  if (const SparseStatus status = check(use.matrix); status != success) return status;
  if (has_dense(use.task) && (!known(use.layout) || use.columns < 1)) return invalid_value;
  if (calls < 1) return invalid_value;
  if (sor_kind != 110) return not_supported;
  if (const SparseStatus status = check_task(*a, use); status != success) return status;
  // A use is listed only once. If a hint for 5 calls was tried without getting a plan, repeating
  // it with 100 raises the count and clears `done`, so the next optimize() tries again. With a
  // plan, or with no more calls than before, nothing changes.
  if (HintRecord* const same = a->hint(use)) {
    // What did not pay for so few calls may now.
    if (!same->plan && calls > same->expected_calls)
      same->expected_calls = calls, same->done = false;
    return success;
  }
  // Refusing here lets optimize() call the routine of every listed hint without testing for null.
  if (!routine_for<Int>(use.task, a->format)) return not_supported;
  HintRecord* const hint = new (std::nothrow) HintRecord{{}, use, calls};
  if (!hint) return no_memory;
  // The new hint goes to the front and takes the old list as its tail, so optimize() meets the
  // latest hint first.
  hint->next = std::exchange(a->hints, hint);
  return success;
}

// Arrays of our own let callers release theirs. New values will come in the order of the first.
// Rows by themselves serve solves with either operation, but for rows of blocks.
template <class Int>
void prepare_matrix(SparseMatrixHandle<Int>& a) {
  // One pass over all hints collects what they need together, so that the copy and the transpose
  // are each made at most once per call.
  bool plain = false, turned = false, conjugated = false;
  for (const HintRecord* h = a.hints; h; h = h->next) {
    const SparseMatrixKind kind = h->use.matrix.matrix_kind;
    // A symmetric or Hermitian matrix needs no transposed rows, since its transpose differs from
    // it by conjugation at most.
    const bool turns = kind != SparseMatrixKind::symmetric && kind != SparseMatrixKind::hermitian &&
                       !(is_solve(h->use.task) && a.format == SparseFormat::csr);
    plain |= h->use.operation == SparseOp::none && h->use.task != Task::sorv;
    turned |= turns && h->use.operation != SparseOp::none;
    conjugated |= turns && h->use.operation == SparseOp::conjugate_transpose;
  }
  // Copies only if there are hints and the arrays are the caller's, and then only if some hint
  // reads the rows as they stand or the rows have gaps. If the copy fails, the caller's arrays
  // stay in use.
  if (a.hints && !a.matrix->row_begin.own && (plain || !a.matrix->contiguous()))
    if (auto own = copied(*a.matrix, a.value_type)) {
      // What was derived from the old record is let go before that record is replaced.
      a.drop_derived();
      a.matrix = std::move(own);
    }
  // An existing transpose is kept. If making one fails, the conjugates are left out too, and
  // optimize() still goes on.
  if (turned && !a.transposed) a.transposed = compressed(*a.matrix, a.value_type, true);
  if (conjugated && a.transposed) add_conjugates(*a.transposed, a.value_type);
}

template <class Int>
SparseStatus optimize(SparseMatrixHandle<Int>* a) {
  if (!a) return SparseStatus::null_pointer;
  if (!a->matrix) return SparseStatus::internal_error;
  // Nothing is prepared for COO, and that counts as success.
  if (a->format == SparseFormat::coo) return SparseStatus::success;
  // Has to come before the routines, since it may replace the arrays they work from.
  if (a->may_copy) prepare_matrix(*a);
  // `done` is set before the routine runs, so a hint is not tried again by a second optimize()
  // unless add_hint() clears it. The routine's status is dropped: a hint without a plan is no
  // failure.
  for (HintRecord* h = a->hints; h; h = h->next)
    if (!std::exchange(h->done, true)) routine_for<Int>(h->use.task, a->format)->prepare(a, h);
  return SparseStatus::success;
}

template <class Int>
SparseStatus set_memory_hint(SparseMatrixHandle<Int>* a, uint32_t policy) {
  if (!a) return SparseStatus::null_pointer;
  // Unsigned again: only 80 and 81 pass. 81 permits prepare_matrix() and 80 forbids it, from the
  // next optimize() on; copies already made remain.
  if (policy - 80 > 1) return SparseStatus::invalid_value;
  a->may_copy = policy == 81;
  return SparseStatus::success;
}

template <class Int>
SparseStatus set_qr_hint(SparseMatrixHandle<Int>* a, uint32_t kind) {
  if (!a) return SparseStatus::null_pointer;
  // Kind 0 sets the flag; any other value is accepted without effect and does not clear it.
  if (kind == 0) a->with_pivots = true;
  return SparseStatus::success;
}

}  // namespace
}  // namespace qel::sparse

// The public name and the task are separate arguments because they can differ: sv stands for trsv
// and sm for trsm. The descriptor is left empty in the braces, as add_hint() fills it in after its
// null test.
#define HINT(w, Int, name, task)                                                          \
  QEL_EXPORT SparseStatus qel_sparse_set_##name##_hint_##w##_avx2(QEL_SPARSE_HINT(Int)) { \
    return add_hint(a, {Task::task, operation}, descriptor, calls);                       \
  }
QEL_SPARSE_WIDTHS(HINT, mv, mv)
QEL_SPARSE_WIDTHS(HINT, dotmv, dotmv)
QEL_SPARSE_WIDTHS(HINT, sv, trsv)
QEL_SPARSE_WIDTHS(HINT, symgs, symgs)
QEL_SPARSE_WIDTHS(HINT, lu_smoother, lu_smoother)

#define DENSE_HINT(w, Int, name, task)                                                          \
  QEL_EXPORT SparseStatus qel_sparse_set_##name##_hint_##w##_avx2(QEL_SPARSE_DENSE_HINT(Int)) { \
    return add_hint(a, {Task::task, operation, {}, layout, columns}, descriptor, calls);        \
  }
QEL_SPARSE_WIDTHS(DENSE_HINT, mm, mm)
QEL_SPARSE_WIDTHS(DENSE_HINT, sm, trsm)

#define HANDLES(w, Int)                                                                   \
  QEL_EXPORT SparseStatus qel_sparse_set_sorv_hint_##w##_avx2(                            \
      uint32_t kind, QEL_SPARSE_HANDLE(Int) a, const SparseMatrixDescriptor* descriptor,  \
      Int calls) {                                                                        \
    return add_hint(a, {Task::sorv, SparseOp::none}, descriptor, calls, kind);            \
  }                                                                                       \
  QEL_EXPORT SparseStatus qel_sparse_set_memory_hint_##w##_avx2(QEL_SPARSE_HANDLE(Int) a, \
                                                                uint32_t policy) {        \
    return set_memory_hint(a, policy);                                                    \
  }                                                                                       \
  QEL_EXPORT SparseStatus qel_sparse_set_qr_hint_##w##_avx2(QEL_SPARSE_HANDLE(Int) a,     \
                                                            uint32_t kind) {              \
    return set_qr_hint(a, kind);                                                          \
  }                                                                                       \
  QEL_EXPORT SparseStatus qel_sparse_optimize_##w##_avx2(QEL_SPARSE_HANDLE(Int) a) {      \
    return optimize(a);                                                                   \
  }
QEL_SPARSE_WIDTHS(HANDLES)
