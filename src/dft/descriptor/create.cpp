// Descriptors: how they are made, and the table of methods that changes them and commits them
// (commit.cpp).

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include "core_api/threads.hpp"
#include "dft/descriptor/record.hpp"

namespace qel::dft {
namespace {

// ---- the method table ----

template <class T>
void change(DftDescriptor* d, T& setting, T value) {
  // Setting a value again that is already there keeps a committed plan.
  if (setting == value) return;
  // The plan was made for the old value, so it goes before the setting changes, and the descriptor
  // needs a new commit.
  release(d);
  setting = value;
}

using Step = int64_t DftDimension::*;
using Offset = int64_t DftConfig::*;

// The array holds rank + 1 entries, the offset first. With rank 2, strides[1] belongs to dims[0]
// and strides[2] to dims[1]. The member pointers let one body serve the input, output, forward and
// backward sides.
template <Offset offset, Step step>
int32_t get_strides(const DftDescriptor* d, int64_t* strides) {
  strides[0] = d->config.*offset;
  for (int k = 0; k < d->config.rank; ++k) strides[k + 1] = d->config.dims[k].*step;
  return ok;
}
template <Offset offset, Step step>
int32_t set_strides(DftDescriptor* d, const int64_t* strides) {
  // Each entry is compared by itself. The first that differs drops the plan, and further releases
  // find no backend left to call.
  change(d, d->config.*offset, strides[0]);
  for (int k = 0; k < d->config.rank; ++k) change(d, d->config.dims[k].*step, strides[k + 1]);
  return ok;
}
template <Step step>
int32_t get_batch(const DftDescriptor* d, int64_t* value) {
  *value = d->config.batch.*step;
  return ok;
}
template <Step step>
int32_t set_batch(DftDescriptor* d, int64_t value) {
  change(d, d->config.batch.*step, value);
  return ok;
}
int32_t set_count(DftDescriptor* d, int64_t count) {
  // A refused count returns before anything changes, so a committed plan survives it.
  return count < 1 ? invalid : set_batch<&DftDimension::length>(d, count);
}

int32_t get_lengths(const DftDescriptor* d, int64_t* lengths) {
  for (int k = 0; k < d->config.rank; ++k) lengths[k] = d->config.dims[k].length;
  return ok;
}
int32_t get_rank(const DftDescriptor* d, int64_t* rank) {
  *rank = d->config.rank;
  return ok;
}

int32_t get_tag(const DftDescriptor* d, char* tag, uint64_t size) {
  // At most the size of the field is copied, and no terminator is added for a shorter buffer.
  std::memcpy(tag, d->config.tag, std::min(size, sizeof d->config.tag));
  return ok;
}
int32_t set_tag(DftDescriptor* d, const char* tag, uint64_t size, uint32_t fill) {
  // The whole field is filled first, so a short tag ends in fill bytes and not in the rest of an
  // older one. A long tag is cut. No plan is released, as the tag does not affect one.
  std::memset(d->config.tag, static_cast<int>(fill), sizeof d->config.tag);
  std::memcpy(d->config.tag, tag, std::min(size, sizeof d->config.tag));
  return ok;
}

// Selector 4 is the forward scale and 5 the backward one. Null for others, which both callers turn
// into `invalid`.
double* scale_of(DftConfig& config, uint32_t which) {
  return which == 4 ? &config.forward_scale : which == 5 ? &config.backward_scale : nullptr;
}
int32_t get_scale(const DftDescriptor* d, double* value, uint32_t which) {
  // The cast just lets the getter share scale_of; nothing is written through it.
  const double* const scale = scale_of(const_cast<DftConfig&>(d->config), which);
  if (!scale) return invalid;
  *value = *scale;
  return ok;
}
int32_t set_scale(DftDescriptor* d, double value, uint32_t which) {
  double* const scale = scale_of(d->config, which);
  if (!scale) return invalid;
  change(d, *scale, value);
  return ok;
}

// Once committed, the answer is the number the commit settled on, capped by what the core library
// grants now: 8 at the commit and 4 now gives 4. Before that it is the limit as set, where 0 means
// none.
int32_t get_threads(const DftDescriptor* d, int64_t* count) {
  *count = d->status == DFT_COMMITTED ? std::min(d->threads, core::qel_core_get_threads())
                                      : d->config.thread_limit;
  return ok;
}
int32_t set_thread_limit(DftDescriptor* d, int64_t limit) {
  if (limit < 0) return invalid;
  // Clamped before narrowing: 2^32 would otherwise become 0, which means no limit. A committed
  // plan stays as it is, because the limit is read at the next commit.
  d->config.thread_limit = static_cast<int32_t>(std::min<int64_t>(limit, INT32_MAX));
  return ok;
}

int32_t commit_listed(DftDescriptor* d) { return commit(d, d->backends); }

void destroy(DftDescriptor* d) {
  if (!d) return;
  // The backend's release works on the record, so it must run while the record still exists.
  release(d);
  Record* const record = static_cast<Record*>(d);
  // The record lies in the memory that its own member holds. Moving that member to a local keeps
  // the block alive through the destructor; it is given back when this function returns.
  const Memory own = std::move(record->own);
  record->~Record();
}

// Declared ahead because the table needs its address, while its body calls create, which needs the
// table.
int32_t copy(const DftDescriptor* d, DftDescriptor** copy);

// Entries go by position, so their order has to match the fields of DftMethods. Both commit slots
// lead to the same function.
constexpr DftMethods methods = {
    commit_listed,
    commit_listed,
    get_strides<&DftConfig::input_offset, &DftDimension::input_stride>,
    get_strides<&DftConfig::output_offset, &DftDimension::output_stride>,
    set_strides<&DftConfig::input_offset, &DftDimension::input_stride>,
    set_strides<&DftConfig::output_offset, &DftDimension::output_stride>,
    get_lengths,
    get_tag,
    set_tag,
    get_scale,
    set_scale,
    copy,
    get_batch<&DftDimension::input_stride>,
    get_batch<&DftDimension::output_stride>,
    get_batch<&DftDimension::length>,
    set_batch<&DftDimension::input_stride>,
    set_batch<&DftDimension::output_stride>,
    set_count,
    get_threads,
    set_thread_limit,
    get_rank,
    set_batch<&DftDimension::forward_stride>,
    set_batch<&DftDimension::backward_stride>,
    destroy,
    [](DftDescriptor*) -> int32_t { return ok; },
    get_batch<&DftDimension::forward_stride>,
    get_batch<&DftDimension::backward_stride>,
    get_strides<&DftConfig::forward_offset, &DftDimension::forward_stride>,
    get_strides<&DftConfig::backward_offset, &DftDimension::backward_stride>,
    set_strides<&DftConfig::forward_offset, &DftDimension::forward_stride>,
    set_strides<&DftConfig::backward_offset, &DftDimension::backward_stride>,
};
// Notices a change in the number of slots, but not two entries of the same type that trade places.
static_assert(sizeof methods == 31 * sizeof(void*));

// ---- new descriptors ----

// A measuring creation fills the descriptor that the handle may hold once more.
int32_t create(DftDescriptor** handle, const DftConfig& config, const DftBackend* const* list,
               DftArena* arena) {
  // Holds the block until the record takes it over, so an early return gives it back. When a
  // measuring creation reuses a record, that record's memory is moved here and its block is built
  // on again.
  Memory own(place_in(arena));
  void* block;
  if (measures(arena) && *handle) {
    block = static_cast<Record*>(*handle);
    release(*handle);
    own = std::move(static_cast<Record*>(*handle)->own);
  } else {
    block = own.take(sizeof(Record));
  }
  // The handle has not been written yet, so it keeps its value on failure.
  if (!block) return no_memory;
  // Has to precede the move below, which hands the contents of `own` to the record.
  measure(arena, own);
  Record* const record = new (block) Record{};
  record->own = std::move(own);
  record->magic = 0x00544644;
  record->status = DFT_UNCOMMITTED;
  record->config = config;
  record->methods = &methods;
  record->backends = list;
  record->arena = arena;
  *handle = record;
  return ok;
}

// In the core library's memory: nobody counted the copy when the arena was made.
int32_t copy(const DftDescriptor* d, DftDescriptor** copy) {
  // Settings and backend list are passed on, but not the plan: the copy starts uncommitted.
  return create(copy, d->config, d->backends, nullptr);
}

int32_t create(DftDescriptor** handle, uint32_t precision, uint32_t domain, uint32_t rank,
               const int64_t* lengths, const DftBackend* const* list, DftArena* arena) {
  constexpr int64_t most_elements = int64_t{1} << 62;
  DftConfig config = {
      .precision = precision,
      .domain = domain,
      .complex_storage = DFT_COMPLEX_ELEMENTS,
      .real_storage = DFT_SEPARATE_PARTS,
      .conjugate_even_storage = DFT_COMPLEX_ELEMENTS,
      .placement = DFT_IN_PLACE,
      .packed_format = DFT_DEFAULT_FORMAT,
      .workspace = DFT_WORKSPACE_ALLOWED,
      .ordering = DFT_ORDERED,
      .transpose = DFT_NONE,
      .rank = static_cast<int32_t>(rank),
      .batch = {1, 0, 0, 0, 0},
      .forward_scale = 1,
      .backward_scale = 1,
      .user_threads = 1,
  };
  // Both rank checks come before the loop, which keeps its index within dims.
  if (rank > std::size(config.dims)) return unsupported;
  if (rank < 1) return invalid;
  int64_t step = 1;
  for (uint32_t k = 0; k < rank; ++k) {
    // Dividing tests the product without overflowing. For lengths 2^40 and 2^30, step is 2^40 at
    // the second, 2^62 / 2^40 = 2^22 is less than 2^30, and the lengths are refused.
    if (lengths[k] < 1 || lengths[k] > most_elements / step) return invalid;
    // By default the first dimension is contiguous and the others follow tightly: lengths 4 and 3
    // get steps 1 and 4.
    config.dims[k] = {lengths[k], step, step, 0, 0};
    step *= lengths[k];
  }
  return create(handle, config, list, arena);
}

}  // namespace
}  // namespace qel::dft

using namespace qel;

QEL_EXPORT int32_t qel_dft_avx2_dfti_create_node(DftDescriptor** handle, uint32_t precision,
                                                 uint32_t domain, uint32_t rank,
                                                 const int64_t* lengths, DftArena* arena) {
  // Without a backend list a commit answers `invalid`, until one of the set_bkdlist functions
  // below supplies it.
  return dft::create(handle, precision, domain, rank, lengths, nullptr, arena);
}

// Expects a handle that already holds a descriptor. The list is merely stored, and the next commit
// walks it.
#define SET_LIST(name)                                                                     \
  QEL_EXPORT DftDescriptor* qel_dft_avx2_dfti_set_bkdlist_##name(DftDescriptor** handle) { \
    (*handle)->backends = dft::backends;                                                   \
    return *handle;                                                                        \
  }
// The 1d form passes the address of its own parameter as an array of one, which is fine because
// create copies the lengths into the configuration.
#define CLASS(p, precision, domain)                                                              \
  QEL_EXPORT int32_t qel_dft_avx2_dfti_create_##p##1d(DftDescriptor * *handle, int64_t length,   \
                                                      DftArena * arena) {                        \
    return dft::create(handle, precision, domain, 1, &length, dft::backends, arena);             \
  }                                                                                              \
  QEL_EXPORT int32_t qel_dft_avx2_dfti_create_##p##md(DftDescriptor** handle, uint32_t rank,     \
                                                      const int64_t* lengths, DftArena* arena) { \
    return dft::create(handle, precision, domain, rank, lengths, dft::backends, arena);          \
  }                                                                                              \
  SET_LIST(p##1d)                                                                                \
  SET_LIST(p##md)
QEL_DFT_CLASSES(CLASS)
