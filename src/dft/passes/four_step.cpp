// Long lines as planes, for callers that go through these themselves: columns, factors, rows. What
// transforms them are nodes, as in lines.cpp.

#include "core_api/memory.hpp"
#include "dft/descriptor/record.hpp"
#include "dft/line/small.hpp"
#include "dft/plan/data.hpp"
#include "dft/plan/plan.hpp"
#include "dft/plan/settings.hpp"
#include "kernel_api/dft_passes.hpp"

namespace qel::dft {
namespace {

// The status of set_up for a length that cannot be split, a prime or 1. It comes before any memory
// is taken, and the node stays as it was.
constexpr int32_t has_no_factors = 102;

// The smaller of two factors that are as equal as can be had by giving each prime factor, the
// largest first, to one of them.
int64_t smaller_factor(int64_t n) {
  // Each prime factor is 2 or more and n is below 2^63, so there are at most 62 of them.
  int64_t primes[64], count = 0;
  // Once p * p reaches what is left, that has no divisor up to p and so is prime or 1, and p jumps
  // straight to it. For 12 this finds 2, 2, then 3, in ascending order, which lets the next loop
  // take the largest from the end.
  for (int64_t p = 2, left = n; left > 1; p = p * p < left ? p + 1 : left)
    while (left % p == 0) primes[count++] = p, left /= p;
  int64_t a = 1, b = 1;
  while (count) {
    const int64_t p = primes[--count];
    // The test below * below < n is written as a division so that it cannot overflow. For n = 8
    // the limit is 3: the first 2 goes to a, the second to b, and the third would make a = 4, so b
    // gets it and the factors are 2 and 4.
    const int64_t below = a * p - 1;  // the root of n, rounded up, is the limit
    (b >= a && (below == 0 || below <= (n - 1) / below) ? a : b) *= p;
  }
  return std::min(a, b);
}

// Distances of lines in a block, an odd number of cache lines.
template <class C>
int64_t distance(int64_t n) {
  constexpr int64_t line = 64 / sizeof(C);
  // With 8 elements to a cache line, 64 elements fill 8 lines; the lowest bit makes that 9, so the
  // distance is 72. An odd count keeps the starts of lines from falling into the same few cache
  // sets, as they would at a power of two.
  return ((n + line - 1) / line | 1) * line;
}

// Gives a node for one factor, or null if memory runs out or the line cannot be made. What was
// taken by then stays with `memory`, which owns the line and the node.
template <class C>
const DftNode* make_inner(int64_t n, Memory& memory) {
  auto* const line = static_cast<Line<C>*>(memory.take(sizeof(Line<C>)));
  auto* const node = static_cast<DftNode*>(memory.take(sizeof(DftNode)));
  if (!line || !node || make_line(n, memory, line)) return nullptr;
  *node = make_node(*line);
  return node;
}

// The root for the forward direction, exp(-2 pi i k / n). `turn` conjugates it for backward, so
// one table serves both.
template <class C>
C root(int64_t k, int64_t n) {
  return {static_cast<Real<C>>(cosine(k, n)), static_cast<Real<C>>(-sine(k, n))};
}

template <class C>
int32_t set_up(DftNode* node, DftDescriptor* d) {
  const int64_t n = node->length, p = smaller_factor(n), q = n / p;
  if (p == 1) return has_no_factors;
  Memory& memory = static_cast<Record*>(d)->added;
  auto* const plan = static_cast<DftFourStep*>(memory.take(sizeof(DftFourStep)));
  C* const factors = static_cast<C*>(memory.take((p + q) * sizeof(C)));
  const DftNode* const inner_p = make_inner<C>(p, memory);
  // Equal factors share one node.
  const DftNode* const inner_q = p == q ? inner_p : make_inner<C>(q, memory);
  // The pieces are checked together before any is used, and the node gets its plan last, so a
  // failure leaves no half-made plan behind.
  if (!plan || !factors || !inner_p || !inner_q) return no_memory;
  // Two tables of p + q roots stand for all n: the first has the powers 0 to q - 1 of the root of
  // n, the second every q-th power, which is a root of p. For n = 12 with p = 3 and q = 4, power 6
  // is fine[2] * coarse[1].
  for (int64_t k = 0; k < q; ++k) factors[k] = root<C>(k, n);
  for (int64_t k = 0; k < p; ++k) factors[q + k] = root<C>(k, p);
  const bool avoids_workspace = d->config.workspace == DFT_WORKSPACE_AVOIDED;
  *plan = {p, q, distance<C>(p), distance<C>(q), inner_p, inner_q, factors, avoids_workspace};
  node->four_step = plan;
  return ok;
}

// Multiplies line[j] by exp(-2 pi i j * index / n), or backward by its conjugate.
template <class C>
void turn(const DftFourStep& plan, int64_t index, int64_t count, bool is_forward, C* line) {
  const C *const fine = static_cast<const C*>(plan.factors), *const coarse = fine + plan.q;
  // Keeps j * index as whole * q + rest without a division. A single subtraction is enough as long
  // as index is below q, which callers must see to. With q = 4 and index = 3, the pairs (rest,
  // whole) are (0, 0), (3, 0), (2, 1).
  int64_t rest = 0, whole = 0;  // of j * index / q
  for (int64_t j = 0; j < count; ++j) {
    const C factor = mul(fine[rest], coarse[whole]);
    line[j] = mul(is_forward ? factor : conj(factor), line[j]);
    rest += index;
    if (rest >= plan.q) rest -= plan.q, ++whole;
  }
}

// Applies `kernel`, then `change`(column, line), to columns that go through a dense line.
template <class C, class Change>
int32_t for_columns(DftNode::Kernel kernel, const DftNode* node, int64_t count, View<C*> in,
                    View<C*> out, void* work, Change change) {
  const int64_t n = node->length;
  // One column at a time lies here. The kernel works in place on it, so `in` and `out` may be the
  // same columns.
  const core::Work<C> line(n, 64);
  if (line.refused()) return no_memory;
  for (int64_t c = 0; c < count; ++c) {
    move<C>(n, 1, {in.at + c * in.apart, in.step, 0}, {line.data, 1, 0});
    if (const int32_t status = kernel(line.data, line.data, node, work)) return status;
    change(c, line.data);
    move<C>(n, 1, {line.data, 1, 0}, {out.at + c * out.apart, out.step, 0});
  }
  return ok;
}

// `data` and `target` already point at the first of these columns; `first` is its index in the
// whole plane and matters for the factors alone.
template <class C>
int32_t steps_1_2(DftDescriptor* d, C* data, C* target, DftNode::Kernel kernel, int64_t count,
                  void* work, const DftFourStep& plan, int64_t first, bool is_forward) {
  const int64_t p = plan.p, q = plan.q;
  const bool in_place = plan.avoids_workspace && is_in_place(d->config);
  // Without workspace, finished columns lie densely behind each other, p apart. In place they are
  // taken from `data` in that form too, and `target` is not used. Otherwise columns are read
  // across rows of q elements, and with workspace they are written across rows that are ld_q
  // apart.
  const View<C*> lines = {in_place ? data : target, 1, p};
  return for_columns(kernel, plan.inner_p, count, in_place ? lines : View<C*>{data, q, 1},
                     plan.avoids_workspace ? lines : View<C*>{target, plan.ld_q, 1}, work,
                     [&](int64_t c, C* line) { turn(plan, first + c, p, is_forward, line); });
}

// Transforms the columns where they lie. The scale belongs to this last step, so that it is
// applied once.
template <class C>
int32_t step_3(C* data, int64_t stride, DftNode::Kernel kernel, int64_t count, const DftNode* inner,
               void* work, Real<C> scale) {
  const View<C*> columns = {data, stride, 1};
  return for_columns(kernel, inner, count, columns, columns, work, [&](int64_t, C* line) {
    if (scale != 1)
      for (int64_t k = 0; k < inner->length; ++k)
        line[k] = {line[k].re * scale, line[k].im * scale};
  });
}

}  // namespace

}  // namespace qel::dft

using namespace qel;

// A direction of 1 is forward and any other value backward. It decides about the factors; the
// transform's own direction lies in the kernel that the caller passes, which is why the last step
// takes none.
#define FOUR_STEP(c, C)                                                                         \
  QEL_EXPORT int32_t qel_dft_avx2_x##c##_init_data_1d_via_2d(DftNode* node, DftDescriptor* d) { \
    return dft::set_up<C>(node, d);                                                             \
  }                                                                                             \
  QEL_EXPORT int32_t qel_dft_avx2_x##c##_4step_1_2(                                             \
      DftDescriptor* d, int64_t, int64_t, C* data, C* target, DftNode::Kernel kernel,           \
      int64_t count, void* work, const DftFourStep* plan, int64_t first, int64_t direction) {   \
    return dft::steps_1_2(d, data, target, kernel, count, work, *plan, first, direction == 1);  \
  }                                                                                             \
  QEL_EXPORT int32_t qel_dft_avx2_x##c##_4step_3(                                               \
      C* data, int64_t stride, int64_t, int64_t, DftNode::Kernel kernel, int64_t count,         \
      const DftNode* inner, void* work, Real<C> scale) {                                        \
    return dft::step_3(data, stride, kernel, count, inner, work, scale);                        \
  }
QEL_FOR_CZ(FOUR_STEP)
