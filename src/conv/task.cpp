// Convolution and correlation. A task keeps what the caller sets up; `execute` checks it and picks
// the types, and `compute` the road: direct sums (direct.cpp, sums.hpp) or Fourier transforms
// (fft.cpp). Both see every task as the same Problem (operands.hpp).

#include <new>

#include "conv/operands.hpp"
#include "kernel_api/conv.hpp"

namespace qel::conv {
namespace {

enum : int32_t {
  no_record = -4,
  null_pointer = -5,
  no_such_pair = -2000,
  unknown_setting = -2211,
  fixed_setting = -2212,
  copy_failed = -2230,
  release_failed = -2240,
  bad_dims = -2301,
  bad_start = -2302,
  bad_decimation = -2303,
  bad_shape = -2311,  // of x; then y and z
  null_stride = -2323,
  null_data = -2331,
};

// What callers know, and what only we do.
struct Record {
  // This has to stay the first member: transforms_of casts a ConvTask pointer back to the Record,
  // and the record's memory is freed through that same address.
  ConvTask task;
  KeptTransforms transforms;
};
ConvTask* new_record() {
  // Placement new is what leaves `transforms` holding a null pointer, so a record that never used
  // transforms can be deleted like the others.
  void* const place = core::qel_serv_malloc(sizeof(Record), 4096);
  return place ? &(new (place) Record)->task : nullptr;
}
// The cast holds only for tasks that came from new_record. Execution sees the task as const, yet
// the transforms kept beside it have to change.
KeptTransforms& transforms_of(const ConvTask& t) {
  return reinterpret_cast<Record*>(const_cast<ConvTask*>(&t))->transforms;
}

// The record's own copy; more dimensions than it holds are refused when it is executed.
const int32_t* keep(int32_t* copy, const int32_t* from, int32_t dims) {
  // Null stays null, since it has a meaning later: default start, no decimation, or dense strides.
  if (!from) return nullptr;
  std::copy_n(from, std::clamp(dims, 0, max_dims), copy);
  return copy;
}

// After a plain assignment the pointers in `t` still lead to the arrays of the caller or of the
// source task. They must be turned to the record's own copies, or they would dangle once those are
// gone.
void keep_arrays(ConvTask* t, const ConvTask& from) {
  t->start = keep(t->start_copy, from.start, from.dims);
  t->decimation = keep(t->decimation_copy, from.decimation, from.dims);
  t->x_shape = keep(t->x_shape_copy, from.x_shape, from.dims);
  t->y_shape = keep(t->y_shape_copy, from.y_shape, from.dims);
  t->z_shape = keep(t->z_shape_copy, from.z_shape, from.dims);
  t->x_stride = keep(t->x_stride_copy, from.x_stride, from.dims);
}

// Values are stored unchecked, and start and decimation are judged at execution. Identifiers from
// 1 to 19 without a case here are known but cannot be changed.
int32_t edit(ConvTask* t, int32_t identifier, const int32_t* value) {
  if (!value) return null_pointer;
  switch (identifier) {
    case 3:
      t->mode = *value;
      return ok;
    case 4:
      t->opaque_option = *value;
      return ok;
    case 5:
      t->start = keep(t->start_copy, value, t->dims);
      return ok;
    case 6:
      t->decimation = keep(t->decimation_copy, value, t->dims);
      return ok;
    case 9:
      t->internal_precision = *value;
      return ok;
  }
  return identifier >= 1 && identifier <= 19 ? fixed_setting : unknown_setting;
}

struct Call {
  const void *x, *y;
  void* z;
  const int32_t *x_stride, *y_stride, *z_stride, *start, *decimation;
};

// Codes count down by array: null data give -2331 for x, -2332 for y and -2333 for z. In one
// dimension, an x of length 0 with a null y gives -2311, not -2332.
int32_t check(const ConvTask& t, const Call& c) {
  const void* const data[] = {c.x, c.y, c.z};
  const int32_t* const shape[] = {t.x_shape, t.y_shape, t.z_shape};
  // Callers see which code comes first: in one dimension, a length before the next null pointer.
  for (int i = 0; i < 3; ++i) {
    if (!data[i]) return null_data - i;
    if (t.dims == 1 && shape[i][0] < 1) return bad_shape - i;
  }
  for (int d = 0; d < t.dims; ++d) {
    for (int i = 0; i < 3; ++i)
      if (shape[i][d] < 1) return bad_shape - i;
    // Only z is held to this: a zero step for x or y repeats one element, but results would all
    // land on the same one.
    if (c.z_stride && c.z_stride[d] == 0) return null_stride;
    const int64_t nx = t.x_shape[d], ny = t.y_shape[d], start = c.start[d], q = c.decimation[d];
    // The full result has nx + ny - 1 places. With nx = 3 and ny = 5 they run from 0 to 6 for kind
    // 1, and from -2 to 4 otherwise.
    const int64_t first = t.kind == 1 ? 0 : 1 - nx, last = first + nx + ny - 2;
    if (start < first || start > last || last > INT32_MAX) return bad_start;
    // The last result must still lie in the range. With last = 6, start = 1 and q = 2, three
    // results end at 5 and pass; a fourth would be at 7.
    if (q < 1 || start + q * (t.z_shape[d] - 1) > last) return bad_decimation;
  }
  return ok;
}

// Where direct sums are the faster road: for few taps, and where they are done before transforms
// are prepared.
template <class T>
bool is_short(Problem<T> a, int32_t mode) {
  const bool one = a.dims == 1;
  if (mode == 2 && !one) return false;
  // The problem came by value, so cropping serves the count alone. Groups of one tap will do, as
  // nothing is summed here.
  a.crop_elements();
  a.crop_taps(1);
  // Each count can reach 2^44, so their product would overflow 64-bit integers.
  const double products = double(a.u.count()) * a.z.count();
  // With a million results in one dimension, 50 taps make 5e7 products against a limit of about
  // 6e7 and go direct; 70 taps make 7e7 and go through transforms.
  return products < 2e5 || products < (one ? 60. : 90.) * a.v.count();
}

template <class S, class T>
int32_t compute(const ConvTask& t, const Call& c) {
  const Problem<T> problem(
      t.kind != 1, t.dims, {static_cast<const T*>(c.x), t.dims, t.x_shape, c.x_stride},
      {static_cast<const T*>(c.y), t.dims, t.y_shape, c.y_stride},
      {static_cast<T*>(c.z), t.dims, t.z_shape, c.z_stride}, c.start, c.decimation);
  // Mode 1 takes direct sums whatever their cost.
  return t.mode == 1 || is_short(problem, t.mode) ? direct<S>(problem)
                                                  : through_fft<S>(problem, transforms_of(t));
}

int32_t execute(const ConvTask& t, Call c) {
  // This comes before anything is indexed by dimension, because the kept arrays hold no more than
  // max_dims values.
  if (t.dims < 1 || t.dims > max_dims) return bad_dims;
  const bool is_single = t.data_precision == 1, in_single = t.internal_precision == 1;
  // Huge lines count as several dimensions, where single precision for doubles is no error.
  const bool is_huge = t.mode == 2 && t.data_precision == 2 && t.x_shape[0] > 1 << 25;
  if (t.dims == 1 && !is_single && in_single && !is_huge) return no_such_pair;

  int32_t start[max_dims] = {}, ones[max_dims];
  std::fill_n(ones, max_dims, 1);
  // Kind 2 starts by default at the lowest place that check accepts, -2 for an x of length 3. A
  // senseless length may give a senseless start here, but check refuses the length first.
  if (t.kind == 2)
    for (int d = 0; d < t.dims; ++d) start[d] = int32_t(1 - int64_t{t.x_shape[d]});
  c.start = t.start ? t.start : start;
  c.decimation = t.decimation ? t.decimation : ones;
  // Sizes below 1 must not get past this point: StridedArray::count divides by each of them.
  if (const int32_t status = check(t, c)) return status;
  // The first type is the one computed in, the second that of the data. Double data are computed
  // in double even where single internal precision was accepted.
  if (t.domain == 2)
    return !is_single  ? compute<ComplexDouble, ComplexDouble>(t, c)
           : in_single ? compute<ComplexFloat, ComplexFloat>(t, c)
                       : compute<ComplexDouble, ComplexFloat>(t, c);
  return !is_single  ? compute<double, double>(t, c)
         : in_single ? compute<float, float>(t, c)
                     : compute<double, float>(t, c);
}

}  // namespace
}  // namespace qel::conv

using namespace qel;
using namespace qel::conv;

QEL_EXPORT int32_t qel_conv_avx2_newtaskx(ConvTask** task, int32_t kind, int32_t opaque,
                                          int32_t mode, int32_t domain, int32_t precision,
                                          int32_t dims, const int32_t* x_shape,
                                          const int32_t* y_shape, const int32_t* z_shape,
                                          const void* x, const int32_t* x_stride) {
  // Tested before the record is made, so that nothing has to be released. Dimensions and lengths
  // are left to execution.
  if (!task || !x_shape || !y_shape || !z_shape) return null_pointer;
  ConvTask* const t = new_record();
  if (!t) return no_record;
  ConvTask given{};
  given.kind = kind, given.opaque_arg = opaque, given.mode = mode, given.domain = domain;
  given.data_precision = given.internal_precision = precision;
  // Only the address of x is kept, not its elements, so they must still be there when execx reads
  // them.
  given.dims = dims, given.x_data = x;
  given.x_shape = x_shape, given.y_shape = y_shape, given.z_shape = z_shape;
  given.x_stride = x_stride;
  *t = given;
  keep_arrays(t, given);
  *task = t;
  return ok;
}

QEL_EXPORT int32_t qel_conv_avx2_newtask(ConvTask** task, int32_t kind, int32_t opaque,
                                         int32_t mode, int32_t domain, int32_t precision,
                                         int32_t dims, const int32_t* x_shape,
                                         const int32_t* y_shape, const int32_t* z_shape) {
  // Without x, execx on such a task ends with null_data; exec has to bring its own.
  return qel_conv_avx2_newtaskx(task, kind, opaque, mode, domain, precision, dims, x_shape, y_shape,
                                z_shape, nullptr, nullptr);
}

QEL_EXPORT int32_t qel_conv_avx2_edittask(ConvTask* task, int32_t identifier,
                                          const int32_t* value) {
  if (!task) return null_pointer;
  // An error sticks: once status is set, edits, copies and executions return it and do nothing
  // else. After an unknown identifier, for example, exec keeps returning -2211.
  if (task->status) return task->status;
  task->checked = 0;
  return task->status = edit(task, identifier, value);
}

QEL_EXPORT int32_t qel_conv_avx2_copytask(ConvTask** copy, const ConvTask* task) {
  if (!copy || !task) return null_pointer;
  if (task->status) return task->status;
  ConvTask* const t = new_record();
  if (!t) return no_record;
  *t = *task;
  keep_arrays(t, *task);
  // The assignment copied just the pointer, so both tasks share one extension until extension_copy
  // replaces it. A missing function or a nonzero result counts as failure.
  if (t->extension && (!t->extension_copy || t->extension_copy(t, &t->extension))) {
    // The new record has no transforms yet, and the extension still belongs to the source, so only
    // the record goes.
    core::qel_serv_free(t);
    return copy_failed;
  }
  *copy = t;
  return ok;
}

QEL_EXPORT int32_t qel_conv_avx2_deletetask(ConvTask** task) {
  if (!task) return null_pointer;
  ConvTask* const t = *task;
  if (!t) return ok;
  int32_t status = ok;
  if (t->extension) {
    // A failure is reported, but the rest is released all the same and the caller's pointer
    // cleared.
    if (!t->extension_free || t->extension_free(t, t->extension)) status = release_failed;
    core::qel_serv_free(t->extension);
  }
  // The transforms must go before the record that holds their pointer; deleting null does nothing.
  delete transforms_of(*t).load();
  core::qel_serv_free(t);
  *task = nullptr;
  return status;
}

QEL_EXPORT int32_t qel_conv_avx2_exec(ConvTask* task, const void* x, const int32_t* x_stride,
                                      const void* y, const int32_t* y_stride, void* z,
                                      const int32_t* z_stride) {
  if (!task) return null_pointer;
  if (task->status) return task->status;
  task->checked = 1;
  // Errors of a single call, such as a null y, are stored too and block the task from then on.
  return task->status = execute(*task, {x, y, z, x_stride, y_stride, z_stride});
}

QEL_EXPORT int32_t qel_conv_avx2_execx(ConvTask* task, const void* y, const int32_t* y_stride,
                                       void* z, const int32_t* z_stride) {
  if (!task) return null_pointer;
  return qel_conv_avx2_exec(task, task->x_data, task->x_stride, y, y_stride, z, z_stride);
}
