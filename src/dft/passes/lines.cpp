// Lines of one dimension with a kernel of the caller, singly or for all planes of a slab. The
// kernels are those of a committed descriptor's nodes (plan/nodes.cpp).

#include <span>

#include "core_api/memory.hpp"
#include "dft/plan/worker.hpp"
#include "kernel_api/dft_passes.hpp"

namespace qel::dft {

// Defined in transforms.cpp. `steps` holds the input and output step of the first dimension, then
// those of the second.
int32_t transform_plane(DftDescriptor* d, Dir dir, void* in, void* out, const Steps (&steps)[2]);

namespace {

// Elements of a line that are read and written, and their steps.
struct Along {
  // Counts and steps are in elements of their own side. The counts differ for real rows: a row of
  // 8 reals in place that becomes half a spectrum reads 8 reals and writes 10.
  int64_t read, written, in, out;
};

// Applies `kernel` to every line that begins at an index of the other axes: dense lines where they
// lie, others through a dense copy. The first failure ends it.
template <class In, class Out>
int32_t for_lines(DftNode::Kernel kernel, const DftNode* node, Along along,
                  std::span<const Axis> others, In in, Out out, void* work) {
  using A = Dense<In>;
  using B = Dense<Out>;
  // Parts in separate arrays have no single address to hand to a kernel, so they go through the
  // copy whatever their steps are.
  constexpr bool can_be_dense = std::is_pointer_v<In> && std::is_pointer_v<Out>;
  const bool is_dense = can_be_dense && along.in == 1 && along.out == 1;
  // The one copy holds the input and then the result, so it must fit the larger. For 8 floats that
  // become 5 complex values, that is 40 bytes rather than 32.
  const size_t bytes = std::max(along.read * sizeof(A), along.written * sizeof(B));
  const core::Work<char> copy(is_dense ? 0 : bytes, 64);
  if (copy.refused()) return no_memory;
  // Walks the other axes from the last, outermost, to the first; at depth 0 the pointers are at
  // the start of a line. The lambda gets itself as an argument because it has no name inside its
  // own body. An axis with a count of zero or less gives no lines, and that counts as success.
  const auto transform = [&](auto& self, size_t depth, In from, Out to) -> int32_t {
    if (depth > 0) {
      const Axis& a = others[depth - 1];
      for (int64_t i = 0; i < a.count; ++i)
        if (const int32_t status = self(self, depth - 1, from + i * a.in, to + i * a.out))
          return status;
      return ok;
    }
    // The branch must vanish at compile time for Separate, which would not convert to the kernel's
    // pointers.
    if constexpr (can_be_dense)
      if (is_dense) return kernel(from, to, node, work);
    // Both names mean the same memory, as the kernel transforms the copy in place. The whole line
    // is read before any of it is written back, so `from` and `to` may overlap within a line.
    A* const before = reinterpret_cast<A*>(copy.data);
    B* const after = reinterpret_cast<B*>(copy.data);
    move(along.read, 1, View<In>{from, along.in, 0}, View<A*>{before, 1, 0});
    // A failed line is not written back, but lines before it already have their results.
    if (const int32_t status = kernel(before, after, node, work)) return status;
    move(along.written, 1, View<B*>{after, 1, 0}, View<Out>{to, along.out, 0});
    return ok;
  };
  return transform(transform, others.size(), in, out);
}

// For lines that repeat along a single axis, which is seen as a span of one.
template <class In, class Out>
int32_t for_lines(DftNode::Kernel kernel, const DftNode* node, Along along, const Axis& other,
                  In in, Out out, void* work) {
  return for_lines(kernel, node, along, {&other, 1}, in, out, work);
}

// For lines with as many elements after the transform as before.
Along full(const DftNode* node, int64_t in, int64_t out) {
  return {node->length, node->length, in, out};
}
// Reals that a row of packed values, or of half a spectrum, takes.
int64_t cells_of(const DftNode* node) {
  // A length of 8 takes 8 reals in the short packed formats, and 10 with DFT_CCS or as half a
  // spectrum, which is 5 complex values. For 7 these are 7 and 8.
  const DftConfig& c = node->descriptor->config;
  const bool is_short = is_packed(c) && c.packed_format != DFT_CCS;
  return is_short ? node->length : node->length / 2 * 2 + 2;
}

// ---- slabs ----

// The dimensions of a slab: `count` indices of the last one, or of the one before when the lines go
// along that.
struct Slab {
  // The number of dimensions in use, counted from the list of nodes; `axis` beyond it is not set.
  int rank = 0;
  // In the order of the nodes, the first dimension first. There is room for seven, and the array
  // of other axes in for_lines, with six, depends on that.
  Axis axis[7];
  Slab(const DftNode* first, int64_t count, int64_t along) {
    for (const DftNode* node = first; node; node = node->next)
      axis[rank++] = {node->length, node->input_stride, node->output_stride};
    // The slab is cut along an axis that the lines do not follow, as each line must stay complete.
    // For 4 x 5 x 6, lines along axis 0 or 1 take `count` of the 6, and lines along axis 2 take
    // `count` of the 5. With `along` the last axis there must be two dimensions at least, or the
    // index would be negative.
    axis[along == rank - 1 ? rank - 2 : rank - 1].count = count;
  }
};
// Columns of half a spectrum exist for n / 2 + 1 indices of the first dimension. The slab comes by
// value, so the caller's keeps the full length.
Slab halved(Slab slab, const DftNode* first) {
  slab.axis[0].count = first->length / 2 + 1;
  return slab;
}

// Half a spectrum between two passes has no gaps, unless rows in place have room for it.
void set_middle(Slab& slab, const DftNode* first, int64_t Axis::*side) {
  // The user's own steps can serve if each later dimension has an output step, in reals, of twice
  // its input step, in complex values: then both sides put a row at the same address.
  bool stays = is_in_place(first->descriptor->config) && first->input_stride == 1 &&
               first->output_stride == 1;
  for (const DftNode* node = first->next; node; node = node->next)
    stays &= node->output_stride == 2 * node->input_stride;
  // Otherwise the steps are those of a dense block. For lengths 8, 5 and 3 they are 1, 5 and 25,
  // since the first dimension has 5 complex values.
  int64_t step = 1;
  Axis* a = slab.axis;
  for (const DftNode* node = first; node; node = node->next, ++a) {
    // The column pass sets its output side here and the row pass its input side. Both must come to
    // the same steps, as one reads what the other wrote, so they have to start from the same
    // nodes.
    a->*side = stays ? node->input_stride : step;
    step *= node == first ? node->length / 2 + 1 : node->length;
  }
}

// Picks the steps for each side through the member pointers in `sides`, so that one slab serves
// passes from input to output as well as those within one array.
template <class C>
int32_t for_lines(DftNode::Kernel kernel, const DftNode* node, const Slab& slab, int64_t along,
                  Between sides, C* in, C* out, void* work) {
  Axis others[6], *end = others;
  // The axis to leave out is found by its address, so `a` has to be a reference into the slab and
  // not a copy.
  for (const Axis& a : std::span(slab.axis, slab.rank))
    if (&a != slab.axis + along) *end++ = {a.count, a.*sides.in, a.*sides.out};
  const Axis& a = slab.axis[along];
  const Along line = full(node, a.*sides.in, a.*sides.out);
  return for_lines(kernel, node, line, {others, end}, in, out, work);
}
// Only the first dimension has a scale: behind it, lines of one element stay as they are.
template <class C>
int32_t slab_lines(DftNode::Kernel kernel, const DftNode* node, const Slab& slab, int64_t along,
                   Between sides, C* in, C* out, void* work) {
  // A transform of length 1 changes nothing, so in one array there is nothing to do. Between two
  // arrays the elements still have to get across, and the lines take the usual way.
  if (node->length == 1 && in == out) return ok;
  return for_lines(kernel, node, slab, along, sides, in, out, work);
}

// The rows bring the data from `in` to `out`; the columns then work within `out`, with its steps
// on both sides. The order matters as the columns need finished rows, and if a row fails no column
// is begun.
template <class C>
int32_t planes(DftNode::Kernel rows, DftNode::Kernel columns, const DftNode* first,
               const Slab& slab, Between sides, C* in, C* out, void* work) {
  if (const int32_t status = for_lines(rows, first, slab, 0, sides, in, out, work)) return status;
  return slab_lines(columns, first->next, slab, 1, {sides.out, sides.out}, out, out, work);
}

// Takes off the last axis until two are left, then has the committed plan compute that plane.
// `rank` must be 2 or more at the start. Each pointer moves in elements of its own type, so the
// steps of the real side count reals and those of the complex side complex values.
template <class In, class Out>
int32_t real_planes(DftDescriptor* d, Dir dir, const Axis* axis, int rank, In* in, Out* out) {
  if (rank == 2)
    return transform_plane(d, dir, in, out, {{axis[0].in, axis[0].out}, {axis[1].in, axis[1].out}});
  const Axis& a = axis[rank - 1];
  // For the outermost axis this is the number of planes that the caller asked for, not the whole
  // length.
  for (int64_t i = 0; i < a.count; ++i)
    if (const int32_t status = real_planes(d, dir, axis, rank - 1, in + i * a.in, out + i * a.out))
      return status;
  return ok;
}

}  // namespace
}  // namespace qel::dft

using namespace qel::dft;

// The single plane cuts the rank to 2 and takes its input steps from the caller, so further
// dimensions of the node do not matter. The complex slabs run the given kernels over rows and
// columns. The slabs with reals on one side ignore those and run whole planes through the
// descriptor; the one that goes backward first has its input steps set to those of the middle,
// where the pass over the other dimensions has left its result.
#define PLANES(r, c, R, C)                                                                       \
  QEL_EXPORT int32_t qel_dft_avx2_x##c##dft2d(QEL_DFT_PLANE(C)) {                                \
    Slab plane(first, first->next->length, 0);                                                   \
    plane.rank = 2, plane.axis[0].in = *step1, plane.axis[1].in = *step2;                        \
    return planes(rows, columns, first, plane, on_input, data, data, work);                      \
  }                                                                                              \
  QEL_EXPORT int32_t qel_dft_avx2_##c##2_nd_par(QEL_DFT_SLAB_PLANES(C)) {                        \
    return planes(rows, columns, first, {first, *count, 0}, on_input, data, data, work);         \
  }                                                                                              \
  QEL_EXPORT int32_t qel_dft_avx2_##c##2_nd_out_par(QEL_DFT_SLAB_PLANES_APART(C, C)) {           \
    return planes(rows, columns, first, {first, *count, 0}, across, in, out, work);              \
  }                                                                                              \
  QEL_EXPORT int32_t qel_dft_avx2_##r##r##c##2_nd_out_par(QEL_DFT_SLAB_REAL_PLANES(R, C)) {      \
    const Slab slab(first, *count, 0);                                                           \
    return real_planes(first->descriptor, Dir::forward, slab.axis, slab.rank, in, out);          \
  }                                                                                              \
  QEL_EXPORT int32_t qel_dft_avx2_##c##c##r##2_nd_out_par(                                       \
      C * in, R * out, const int64_t* count, DftDescriptor* descriptor, const DftNode*, void*) { \
    Slab slab(&descriptor->node, *count, 0);                                                     \
    set_middle(slab, &descriptor->node, &Axis::in);                                              \
    return real_planes(descriptor, Dir::backward, slab.axis, slab.rank, in, out);                \
  }
PLANES(s, c, float, ComplexFloat)
PLANES(d, z, double, ComplexDouble)

#define SLAB_LINES(r, c, R, C)                                                                 \
  QEL_EXPORT int32_t qel_dft_avx2_##c##1_nd_par(QEL_DFT_SLAB_LINES(C)) {                       \
    const Slab slab(first, *count, *dimension);                                                \
    return slab_lines(kernel, node, slab, *dimension, on_input, data, data, work);             \
  }                                                                                            \
  QEL_EXPORT int32_t qel_dft_avx2_##c##1_nd_out_par(QEL_DFT_SLAB_LINES(C)) {                   \
    const Slab slab(first, *count, *dimension);                                                \
    return slab_lines(kernel, node, slab, *dimension, on_output, data, data, work);            \
  }                                                                                            \
  QEL_EXPORT int32_t qel_dft_avx2_##r##r##c##1_nd_out_par(QEL_DFT_SLAB_LINES(C)) {             \
    const Slab slab = halved({first, *count, *dimension}, first);                              \
    return slab_lines(kernel, node, slab, *dimension, on_output, data, data, work);            \
  }                                                                                            \
  QEL_EXPORT int32_t qel_dft_avx2_##c##c##r##1_nd_out_par(                                     \
      C * in, C * out, const int64_t* count, const int64_t* dimension, DftNode::Kernel kernel, \
      const DftNode* first, const DftNode* node, void* work) {                                 \
    Slab slab(first, *count, *dimension);                                                      \
    set_middle(slab, first, &Axis::out);                                                       \
    return slab_lines(kernel, node, halved(slab, first), *dimension, across, in, out, work);   \
  }
SLAB_LINES(s, c, float, ComplexFloat)
SLAB_LINES(d, z, double, ComplexDouble)

// Rows in place have `before` elements, and `after` later on.
#define ROWS(name, T, before, after)                                       \
  QEL_EXPORT void qel_dft_avx2_##name##2_c_dft(QEL_DFT_LINES(T)) {         \
    *status = for_lines(kernel, node, {before, after, *step, *step},       \
                        {*count, *distance, *distance}, data, data, work); \
  }
#define ROWS_APART(name, In, C, after)                                            \
  QEL_EXPORT void qel_dft_avx2_##name##2_c_out_dft(QEL_DFT_LINES_APART(In, C)) {  \
    *status = for_lines(kernel, node, {node->length, after, *in_step, *out_step}, \
                        {*count, *in_distance, *out_distance}, in, out, work);    \
  }
#define ALL_ROWS(r, c, R, C)                      \
  ROWS(c, C, node->length, node->length)          \
  ROWS_APART(c, C, C, node->length)               \
  ROWS(r##c, R, node->length, cells_of(node))     \
  ROWS_APART(r##r##c, R, C, node->length / 2 + 1) \
  ROWS(c##r, R, cells_of(node), node->length)     \
  ROWS(c##c##r, R, node->length / 2 * 2 + 2, node->length)
ALL_ROWS(s, c, float, ComplexFloat)
ALL_ROWS(d, z, double, ComplexDouble)

// The parts of a packed column are columns themselves, beside each other.
#define PACKED_COLUMNS(name, C, R)                                              \
  QEL_EXPORT void qel_dft_avx2_##name##2_r_dft(QEL_DFT_COLUMNS(R)) {            \
    const Separate<C> parts = {data, data + *step1};                            \
    *status = for_lines(kernel, first->next, full(first->next, *step2, *step2), \
                        {*count, 2 * *step1, 2 * *step1}, parts, parts, work);  \
  }
#define COLUMNS_APART(name, C, In, R, source, apart)                                             \
  QEL_EXPORT void qel_dft_avx2_##name##2_r_out_dft(QEL_DFT_COLUMNS_APART(In, R)) {               \
    const DftNode* const node = first->next;                                                     \
    *status = for_lines(kernel, node, full(node, node->input_stride, node->output_stride),       \
                        {*count, apart * first->input_stride, 2 * first->output_stride}, source, \
                        Separate<C>{out, out + first->output_stride}, work);                     \
  }
#define ALL_COLUMNS(r, c, R, C)                                                 \
  QEL_EXPORT void qel_dft_avx2_##c##2_r_dft(QEL_DFT_COLUMNS(C)) {               \
    *status = for_lines(kernel, first->next, full(first->next, *step2, *step2), \
                        {*count, *step1, *step1}, data, data, work);            \
  }                                                                             \
  PACKED_COLUMNS(r##c, C, R)                                                    \
  PACKED_COLUMNS(c##r, C, R)                                                    \
  COLUMNS_APART(c##r, C, R, R, (Separate<C>{in, in + first->input_stride}), 2)  \
  COLUMNS_APART(c##c##r, C, C, R, in, 1)
ALL_COLUMNS(s, c, float, ComplexFloat)
ALL_COLUMNS(d, z, double, ComplexDouble)
