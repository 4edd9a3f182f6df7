// The dimensions of a committed descriptor one by one, for callers that do the loops themselves.

#include "core_api/memory.hpp"
#include "dft/plan/plan.hpp"
#include "dft/plan/worker.hpp"

namespace qel::dft {
namespace {

// work(block) with the caller's block or, when that is null, with one of our own.
template <class Work>
int32_t with_block(const DftNode* node, void* block, Work work) {
  // A caller's block has to hold node->work_bytes. With one given, no memory is requested here, so
  // the test for null can only fail for a block of our own.
  const core::Work<char> own(block ? 0 : node->work_bytes, 64);
  char* const usable = block ? static_cast<char*>(block) : own.data;
  if (!usable) return no_memory;
  work(usable);
  return ok;
}

template <class C, Dir dir>
Real<C> scale_of(const DftNode* node) {
  return static_cast<Real<C>>(dir == Dir::forward ? node->forward_scale : node->backward_scale);
}

// Complex values, or the address of their separate parts.
template <class C, Dir dir>
int32_t transform(const void* in, void* out, const DftNode* node, void* block) {
  const Line<C>& line = *static_cast<const Line<C>*>(node->line);
  return with_block(node, block, [&](char* work) {
    line.row(dir, static_cast<const C*>(in), static_cast<C*>(out), scale_of<C, dir>(node), work);
  });
}
template <class C, Dir dir>
int32_t transform_parts(const void* in, void* out, const DftNode* node, void* block) {
  // The line works on adjacent complex values, so the parts are gathered behind its work area,
  // transformed there and split again. All the input is read before any output is written, so both
  // sides may be the same arrays.
  const Line<C>& line = *static_cast<const Line<C>*>(node->line);
  const auto side = [](const void* pair) {
    return View<Separate<C>>{*static_cast<const Separate<C>*>(pair), 1, 0};
  };
  return with_block(node, block, [&](char* work) {
    C* const values = reinterpret_cast<C*>(work + whole_lines(line.work_bytes));
    move(line.n, 1, side(in), View<C*>{values, 1, 0});
    line.row(dir, values, values, scale_of<C, dir>(node), work);
    move(line.n, 1, View<C*>{values, 1, 0}, side(out));
  });
}

// Reals, and half a spectrum in the storage of the descriptor.
template <class C, Dir dir>
int32_t transform_real(const void* in, void* out, const DftNode* node, void* block) {
  using R = Real<C>;
  const RealLine<C>& line = *static_cast<const RealLine<C>*>(node->real_line);
  const DftConfig& c = node->descriptor->config;
  const bool packed = is_packed(c);
  // A single line is the two-dimensional case with n2 = 1: its cells are adjacent, and step2 is
  // only ever multiplied by 0.
  const Packed<C> format = {c.packed_format, line.n, 1, 1, 0};
  return with_block(node, block, [&](char* work) {
    C* const values = reinterpret_cast<C*>(work + whole_lines(line.work_bytes));
    if constexpr (dir == Dir::forward) {
      C* const to = packed ? values : static_cast<C*>(out);
      line.forward_row(static_cast<const R*>(in), to, scale_of<C, dir>(node), work);
      if (packed) format.pack(values, static_cast<R*>(out));
    } else {
      if (packed) format.unpack(static_cast<const R*>(in), values);
      const C* const from = packed ? values : static_cast<const C*>(in);
      line.backward_row(from, static_cast<R*>(out), scale_of<C, dir>(node), work);
      // For n = 8 the cells of CCS are 0 to 9 and the reals take 0 to 7, so cell 8 is the one
      // cleared.
      if (packed && leaves_zero(c)) static_cast<R*>(out)[line.n] = 0;
    }
  });
}

template <class C>
void fill(const Plan& plan, int k, DftDescriptor* d, DftNode* node) {
  const DftConfig& c = plan.config;
  const Steps steps = steps_of(c, c.dims[k]);
  // Real data has a node without complex functions for its first dimension; the real ones are
  // filled in below. Later dimensions hold complex values and get ordinary nodes.
  const bool real = k == 0 && is_real(c);
  *node = real ? DftNode{} : make_node(*static_cast<const Line<C>*>(plan.lines.line[k]));
  node->length = c.dims[k].length;
  node->input_stride = steps.in, node->output_stride = steps.out;
  // Node 0 lies in the descriptor and node k in plan.nodes[k - 1], so the successor of k is
  // plan.nodes[k]. With rank 3 the chain is d->node, nodes[0], nodes[1], null.
  node->next = k + 1 < c.rank ? plan.nodes + k : nullptr;
  node->descriptor = d;
  // Only the first node carries the scales. The others keep the 1 of make_node, so a caller who
  // loops over all dimensions scales once.
  if (k == 0) node->forward_scale = c.forward_scale, node->backward_scale = c.backward_scale;
  if (is_separate(c)) {
    node->forward = transform_parts<C, Dir::forward>;
    node->backward = transform_parts<C, Dir::backward>;
  }
  if (real) {
    const RealLine<C>& line = *static_cast<const RealLine<C>*>(plan.lines.real);
    node->real_line = &line;
    node->real_forward = transform_real<C, Dir::forward>;
    node->real_backward = transform_real<C, Dir::backward>;
    // Must match the layout in transform_real: the line's work, then the half spectrum, which is 5
    // complex values for n = 8.
    node->work_bytes = whole_lines(line.work_bytes) + whole_lines((line.n / 2 + 1) * sizeof(C));
  }
}

}  // namespace

template <class C>
DftNode make_node(const Line<C>& line) {
  // The node keeps the address of the line, which must therefore outlive it. The n values counted
  // in work_bytes are the second area that transform_parts uses.
  return {.length = line.n,
          .input_stride = 1,
          .output_stride = 1,
          .forward = transform<C, Dir::forward>,
          .backward = transform<C, Dir::backward>,
          .forward_scale = 1,
          .backward_scale = 1,
          .line = &line,
          .work_bytes = whole_lines(line.work_bytes) + whole_lines(line.n * sizeof(C))};
}
template DftNode make_node(const Line<ComplexFloat>&);
template DftNode make_node(const Line<ComplexDouble>&);

void fill_nodes(const Plan& plan, DftDescriptor* d) {
  for (int k = 0; k < plan.config.rank; ++k) {
    DftNode* const node = k ? plan.nodes + k - 1 : &d->node;
    if (is_single(plan.config))
      fill<ComplexFloat>(plan, k, d, node);
    else
      fill<ComplexDouble>(plan, k, d, node);
  }
}

}  // namespace qel::dft
