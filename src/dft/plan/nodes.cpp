// The dimensions of a committed descriptor one by one, for callers that do the loops themselves.

#include "core_api/memory.hpp"
#include "dft/plan/plan.hpp"
#include "dft/plan/worker.hpp"

namespace qel::dft {
namespace {

// work(block) with the caller's block or, when that is null, with one of our own.
template <class Work>
int32_t with_block(const DftNode* node, void* block, Work work) {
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
  const Line<C>& line = *static_cast<const Line<C>*>(node->line);
  const auto side = [](const void* pair) {
    return View<Separate<C>>{*static_cast<const Separate<C>*>(pair), 1, 0};
  };
  return with_block(node, block, [&](char* work) {
    C* const values = reinterpret_cast<C*>(work + rounded(line.work_bytes));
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
  const bool is_packed = c.conjugate_even_storage == DFT_PACKED_REALS;
  const Packed<C> format = {c.packed_format, line.n, 1, 1, 0};
  return with_block(node, block, [&](char* work) {
    C* const values = reinterpret_cast<C*>(work + rounded(line.work_bytes));
    if constexpr (dir == Dir::forward) {
      C* const to = is_packed ? values : static_cast<C*>(out);
      line.forward_row(static_cast<const R*>(in), to, scale_of<C, dir>(node), work);
      if (is_packed) format.pack(values, static_cast<R*>(out));
    } else {
      if (is_packed) format.unpack(static_cast<const R*>(in), values);
      const C* const from = is_packed ? values : static_cast<const C*>(in);
      line.backward_row(from, static_cast<R*>(out), scale_of<C, dir>(node), work);
    }
  });
}

template <class C>
void fill(const Plan& plan, int k, DftDescriptor* d, DftNode* node) {
  const DftConfig& c = plan.config;
  const Steps steps = steps_of(c, Dir::forward, c.dims[k]);
  *node = {.length = c.dims[k].length,
           .input_stride = steps.in,
           .output_stride = steps.out,
           .forward_scale = k ? 1 : c.forward_scale,
           .backward_scale = k ? 1 : c.backward_scale,
           .line = plan.lines.line[k],
           .next = k + 1 < c.rank ? plan.nodes + k : nullptr,
           .descriptor = d};
  if (k == 0 && c.domain == DFT_REAL) {
    node->real_line = plan.lines.real;
    node->real_forward = transform_real<C, Dir::forward>;
    node->real_backward = transform_real<C, Dir::backward>;
    node->work_bytes = static_cast<const RealLine<C>*>(node->real_line)->work_bytes;
  } else {
    const bool parts = c.domain == DFT_COMPLEX && c.complex_storage == DFT_SEPARATE_PARTS;
    node->forward = parts ? transform_parts<C, Dir::forward> : transform<C, Dir::forward>;
    node->backward = parts ? transform_parts<C, Dir::backward> : transform<C, Dir::backward>;
    node->work_bytes = static_cast<const Line<C>*>(node->line)->work_bytes;
  }
  node->work_bytes = rounded(node->work_bytes) + rounded((node->length + 1) * sizeof(C));
}

}  // namespace

void fill_nodes(const Plan& plan, DftDescriptor* d) {
  for (int k = 0; k < plan.config.rank; ++k) {
    DftNode* const node = k ? plan.nodes + k - 1 : &d->node;
    if (plan.config.precision == DFT_SINGLE)
      fill<ComplexFloat>(plan, k, d, node);
    else
      fill<ComplexDouble>(plan, k, d, node);
  }
}

}  // namespace qel::dft
