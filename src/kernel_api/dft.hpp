#pragma once

// Fourier transforms. A caller makes a descriptor for a precision, a domain and lengths, changes
// its settings, commits it, and computes through its two compute pointers. Both libraries read the
// record.
//
// Forward transforms add up x[j] * exp(-2 pi i j k / n), backward ones the same with a plus, and
// neither divides by n: set a scale for that.
//
// Lengths begin with the fastest dimension. New descriptors work in place, and step through both
// sides as if each held as many elements as the lengths say. But n reals become n / 2 + 1 complex
// values, as the others are their conjugates, and in place these need room for n + 2 reals. So real
// transforms of several dimensions or in batches want steps of their own: give those of the reals
// with set_forward_strides and those of the values with set_backward_strides, for both directions.
// With the first steps a commit in place answers 3, and out of place the rows of values lie n
// apart, which is more than a dense array has.
//
// In place, complex transforms and packed reals have the steps of the input on both sides, or those
// set for forward. Other reals have offsets, further steps and distances twice as large as their
// values, if both lie side by side. Steps may be negative: arrays are given by the place of element
// 0.

#include "kernel_api/function.hpp"

struct DftDescriptor;

// One dimension of a committed descriptor: what the exports for single dimensions work with.
struct DftNode {
  // Transforms a dense line, in place too, with the scale of the node. `work` has `work_bytes`,
  // aligned to 64, or is null.
  using Kernel = int32_t (*)(const void* in, void* out, const DftNode* node, void* work);
  int64_t length, input_stride, output_stride;
  Kernel forward, backward;              // complex lines
  Kernel real_forward, real_backward;    // the first node of a real descriptor, else null
  double forward_scale, backward_scale;  // those of the descriptor on the first node, 1 on others
  const void *line, *real_line;          // qel::dft::Line and RealLine of this length
  struct DftFourStep* four_step;         // null unless the four-step set-up was asked for
  const DftNode* next;
  DftDescriptor* descriptor;
  size_t work_bytes;
};

enum DftCode : uint32_t {
  DFT_COMMITTED = 30,
  DFT_UNCOMMITTED,
  DFT_COMPLEX,
  DFT_REAL,
  DFT_SINGLE = 35,
  DFT_DOUBLE,
  DFT_COMPLEX_ELEMENTS = 39,  // storages
  DFT_PACKED_REALS,
  DFT_SEPARATE_PARTS = 42,
  DFT_IN_PLACE,  // placements
  DFT_OUT_OF_PLACE,
  DFT_ORDERED = 48,
  DFT_WORKSPACE_ALLOWED = 51,
  // None that grows with dense lines, unless these have a large prime factor or are an odd number
  // of reals.
  DFT_WORKSPACE_AVOIDED,
  DFT_NONE,
  // Formats of packed reals: where the parts of values 0 to n / 2 lie. With odd n an imaginary part
  // is the last. With two dimensions, columns of value 0 and n / 2 are packed in the same way, and
  // the array has room for as many cells in all others.
  DFT_CCS,   // re 0, 0, re 1, im 1, re 2, ... re n/2, 0
  DFT_PACK,  // re 0, re 1, im 1, re 2, ... re n/2
  DFT_PERM,  // re 0, re n/2, re 1, im 1, re 2, ...; with odd n as DFT_PACK
  DFT_DEFAULT_FORMAT
};

// A dimension, or the batch with its count and distances. Steps count elements of their side. Out
// of place, both directions read with the input steps and write with the output steps. The last two
// take the place of these when they are set: forward transforms read with the first and write with
// the second, backward ones the other way round.
struct DftDimension {
  int64_t length, input_stride, output_stride, forward_stride, backward_stride;
};

// What callers set: what has a method by that, the rest directly, before the commit.
//
// The bits of a transform do not depend on what else is in its batch, on how many there are, nor on
// the number of threads. One alone whose distances are 0 belongs to no batch: it may go a quicker
// way and differ from the same one of a batch in last bits. With distances it does not.
struct DftConfig {
  uint32_t precision, domain;
  // Complex descriptors go by the first of these, real ones by the last.
  uint32_t complex_storage, real_storage, conjugate_even_storage;
  uint32_t placement, packed_format, workspace, ordering, transpose;
  int32_t rank;
  DftDimension dims[7], batch;  // dims[0] is the fastest
  int64_t input_offset, output_offset, forward_offset, backward_offset;
  double forward_scale, backward_scale;
  int32_t thread_limit;  // 0: the core library's
  int32_t user_threads;  // above 1: each call stays on the thread of its caller
  uint32_t aux_flags;    // 16: out of place, the input may serve as work memory
  char tag[10];
};

// Reads the first `array_count` pointers: data | in, out | re, im | in_re, in_im, out_re, out_im.
// If the output is null, results begin where the input does. They keep their steps, so they may
// need more room. Any number of threads may compute with one descriptor at a time.
using DftCompute = int32_t (*)(DftDescriptor*, void*, void*, void*, void*);

struct DftBackend {
  int32_t (*commit)(const DftBackend*, DftDescriptor*);  // 0, 100 for "not mine", or a failure
  void (*release)(const DftBackend*, DftDescriptor*);
};

// Memory of the caller for descriptors and plans; transforms take their work memory from the core.
// Nothing in it is released, so it goes as a whole, and another commit takes as much again.
struct DftBumpState {
  uint64_t cursor;  // the next free byte; a number of bytes while measuring
  uint64_t place;   // 0: nothing is to lie there
};
struct DftArena {
  DftBumpState* states[3];  // all comes from the first
  uint32_t mode;            // 1 measures: the first cursor grows, but compute pointers stay null
};

struct DftDescriptor {
  DftNode node;                                  // dimension 0: a descriptor is its own first node
  DftCompute compute_forward, compute_backward;  // null until committed
  uint32_t magic, status, array_count;
  int32_t threads;
  DftConfig config;
  const struct DftMethods* methods;
  const DftBackend* const* backends;  // ends with null
  const DftBackend* backend;
  void* plan;
  DftArena* arena;  // the caller's memory; null for the core's
};

// All but `destroy` return 0, 1 without memory, or 3 for what cannot be: settings that contradict
// each other, steps of 0, or nobody who computes it. Commits do not check whether rows overlap.
// They answer 6 to packed reals without a format or of more than two dimensions. Arrays of strides
// have the offset first. Whatever a setter changes, but for the tag and the thread limit, asks for
// a new commit. A new limit counts from the next commit on.
struct DftMethods {
  using Plain = int32_t (*)(DftDescriptor*);
  using Get = int32_t (*)(const DftDescriptor*, int64_t*);
  using SetAll = int32_t (*)(DftDescriptor*, const int64_t*);
  using Set = int32_t (*)(DftDescriptor*, int64_t);
  Plain commit, commit_as_is;  // the same
  Get get_input_strides, get_output_strides;
  SetAll set_input_strides, set_output_strides;
  Get get_lengths;
  int32_t (*get_tag)(const DftDescriptor*, char*, uint64_t size);
  int32_t (*set_tag)(DftDescriptor*, const char*, uint64_t size, uint32_t fill);
  int32_t (*get_scale)(const DftDescriptor*, double*, uint32_t which);  // 4 forward, 5 backward
  int32_t (*set_scale)(DftDescriptor*, double, uint32_t which);
  int32_t (*copy)(const DftDescriptor*, DftDescriptor** copy);  // its settings, uncommitted
  Get get_input_distance, get_output_distance, get_count;
  Set set_input_distance, set_output_distance, set_count;
  Get get_threads;
  Set set_thread_limit;
  Get get_rank;
  Set set_forward_distance, set_backward_distance;
  void (*destroy)(DftDescriptor*);
  Plain nothing;
  Get get_forward_distance, get_backward_distance;
  Get get_forward_strides, get_backward_strides;
  SetAll set_forward_strides, set_backward_strides;
};

// ---- new descriptors; the handle changes only on success ----

// They return 0, 1 without memory, 3 for no dimension, a length below 1 or more than 2^62 elements,
// or 6 for more than seven dimensions.
QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_dfti_create_node, DftDescriptor** handle,
                    uint32_t precision, uint32_t domain, uint32_t rank, const int64_t* lengths,
                    DftArena* arena)

// M(letters, precision, domain)
#define QEL_DFT_CLASSES(M)       \
  M(sc, DFT_SINGLE, DFT_COMPLEX) \
  M(sr, DFT_SINGLE, DFT_REAL) M(dc, DFT_DOUBLE, DFT_COMPLEX) M(dr, DFT_DOUBLE, DFT_REAL)
#define QEL_CLASS(p, ...)                                                                       \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_dfti_create_##p##1d, DftDescriptor** handle,        \
                      int64_t length, DftArena* arena)                                          \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_dfti_create_##p##md, DftDescriptor** handle,        \
                      uint32_t rank, const int64_t* lengths, DftArena* arena)                   \
  /* Who can compute a descriptor: those of create_node have nobody. Returns the descriptor. */ \
  QEL_KERNEL_FUNCTION(DftDescriptor*, qel_dft_avx2_dfti_set_bkdlist_##p##1d,                    \
                      DftDescriptor** handle)                                                   \
  QEL_KERNEL_FUNCTION(DftDescriptor*, qel_dft_avx2_dfti_set_bkdlist_##p##md, DftDescriptor** handle)
QEL_DFT_CLASSES(QEL_CLASS)
#undef QEL_CLASS

// ---- commits that need no list ----

#define QEL_COMMIT(name) \
  QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_commit_descriptor_core_##name, DftDescriptor*)
QEL_COMMIT(s_c2c_1d)
QEL_COMMIT(s_c2c_md)
QEL_COMMIT(s_r2c_1d)
QEL_COMMIT(s_r2c_md)
QEL_COMMIT(d_c2c_1d)
QEL_COMMIT(d_c2c_md)
QEL_COMMIT(d_r2c_1d)
QEL_COMMIT(d_r2c_md)
#undef QEL_COMMIT

// ---- reports ----

// One line about the descriptor, while the core library is verbose.
QEL_KERNEL_FUNCTION(void, qel_dft_avx2_dfti_verbose, DftDescriptor*)
// As many characters as fit, without a zero behind them.
QEL_KERNEL_FUNCTION(int32_t, qel_dft_avx2_dfti_get_version_string, char* text, uint64_t size)
