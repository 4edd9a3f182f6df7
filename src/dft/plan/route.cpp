#include "dft/plan/route.hpp"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "dft/plan/pack.hpp"

namespace qel::dft {
namespace {

// Steps or offsets as they are set for forward transforms.
struct Given : Steps {
  bool by_domain;  // backward ones have them the other way round
};
Given given(const DftDimension& d) {
  if (d.forward_stride) return {d.forward_stride, d.backward_stride, true};
  return {d.input_stride, d.output_stride, false};
}
Given given_offsets(const DftConfig& c) {
  if (c.dims[0].forward_stride) return {c.forward_offset, c.backward_offset, true};
  return {c.input_offset, c.output_offset, false};
}

// Whether real rows in place have room for their half spectra: real steps are twice the complex
// ones, either way round.
bool is_padded(const DftConfig& c, Dir dir = Dir::forward) {
  const Given nearest = given(c.dims[0]);
  const auto doubled = [&](int64_t first, int64_t second) {
    const auto fits = [=](Given g) { return g.in * second == g.out * first; };
    bool all = fits(given_offsets(c)) && (c.batch.length == 1 || fits(given(c.batch)));
    for (int k = 1; k < c.rank; ++k) all &= c.dims[k].length == 1 || fits(given(c.dims[k]));
    return all;
  };
  if (nearest.in != 1 || nearest.out != 1) return false;
  // Out of place but with one array, each side has the steps that were given for it.
  if (c.placement == DFT_OUT_OF_PLACE)
    return nearest.by_domain || dir == Dir::forward ? doubled(2, 1) : doubled(1, 2);
  return doubled(2, 1) || (!nearest.by_domain && doubled(1, 2));
}

// Whether results are to lie in other places than the input, though one array serves for both.
bool moves(const DftConfig& c) {
  const auto differs = [&](const DftDimension& d) {  // packed, one value may take two cells
    return (d.length > 1 || is_packed(c)) && given(d).in != given(d).out;
  };
  return c.placement == DFT_OUT_OF_PLACE &&
         (differs(c.batch) || std::any_of(c.dims, c.dims + c.rank, differs));
}

struct Sides {
  bool are_one, are_padded, is_backward;
  Sides(const DftConfig& c, Dir dir, bool in_place)
      : are_one(in_place && !has_half_spectrum(c) && !moves(c)),
        are_padded(in_place && has_half_spectrum(c) && is_padded(c, dir)),
        is_backward(dir == Dir::backward) {}
  Steps operator()(Given g) const {
    if (are_one) return {g.in, g.in};
    Steps s = g;
    if (are_padded && std::abs(s.in) < std::abs(s.out)) std::swap(s.in, s.out);
    if (is_backward && (are_padded || g.by_domain)) std::swap(s.in, s.out);
    return s;
  }
};

// ---- what a commit lets pass ----

bool is_known(const DftConfig& c) {
  const auto is = [](uint32_t code, uint32_t a, uint32_t b) { return code == a || code == b; };
  const bool is_stored = is_real(c)
                             ? is(c.conjugate_even_storage, DFT_COMPLEX_ELEMENTS, DFT_PACKED_REALS)
                             : is(c.complex_storage, DFT_COMPLEX_ELEMENTS, DFT_SEPARATE_PARTS);
  return is(c.precision, DFT_SINGLE, DFT_DOUBLE) && is(c.domain, DFT_COMPLEX, DFT_REAL) &&
         is(c.placement, DFT_IN_PLACE, DFT_OUT_OF_PLACE) && is_stored && c.rank >= 1 &&
         c.rank <= 7 && c.batch.length >= 1;
}

bool is_served(const DftConfig& c) {
  return !is_packed(c) ||
         (c.rank <= 2 && c.packed_format >= DFT_CCS && c.packed_format <= DFT_PERM);
}

// Whether every index has a place of its own on the sides that count.
bool leads_everywhere(const DftConfig& c) {
  const auto leads = [&](const DftDimension& d) {
    if (d.length == 1) return true;
    if (d.forward_stride || d.backward_stride) return d.forward_stride && d.backward_stride;
    const bool writes = !is_in_place(c) || has_half_spectrum(c);
    return d.input_stride && (d.output_stride || !writes);
  };
  return std::all_of(c.dims, c.dims + c.rank, leads) && leads(c.batch);
}

// Whether dense real rows in place can become half spectra.
bool has_room(const DftConfig& c) {
  const Given nearest = given(c.dims[0]);
  const bool is_dense = nearest.in == 1 && nearest.out == 1;
  return !is_in_place(c) || !has_half_spectrum(c) || !is_dense || is_padded(c);
}

// ---- passes ----

constexpr int64_t together = 64;  // bytes of adjacent lines that go together

// How the lines of a pass are best had. Those of the nearest axis are rows.
void choose_way(const DftConfig& c, bool is_nearest, Pass& p) {
  const bool is_dense = p.in == 1 && p.out == 1;
  const bool is_adjacent = p.over[0].in == 1 && p.over[0].out == 1;
  p.way = is_nearest && (is_dense || !is_adjacent) ? Pass::rows
          : is_adjacent && !is_separate(c)         ? Pass::columns
                                                   : Pass::blocks;
  const int64_t element = (is_single(c) ? 4 : 8) * (is_separate(c) ? 1 : 2);
  p.unit = p.way == Pass::rows || p.shared > 0 ? 1 : together / element;
  p.block = p.way == Pass::rows ? 1 : lines_of_block(p.n, element);
}

// Dense steps in the given order; returns the number of elements.
int64_t make_dense(Axis* begin, Axis* end, int64_t Axis::*step) {
  int64_t elements = 1;
  for (Axis* a = begin; a != end; ++a) a->*step = std::exchange(elements, elements * a->count);
  return elements;
}

void put_axes(const DftConfig& c, const Lines& lines, const Sides& sides, Route& r) {
  const bool real = is_real(c);
  for (int k = 0; k < c.rank; ++k) {
    const DftDimension& d = c.dims[k];
    const Steps s = sides(given(d));
    if (k == 0 && real)
      r.axis[r.levels++] = {d.length / 2 + 1, s.in, s.out, lines.real};
    else if (d.length > 1 || (k == c.rank - 1 && r.levels == 0))
      r.axis[r.levels++] = {d.length, s.in, s.out, lines.line[k]};
  }
  const Steps s = sides(given(c.batch));
  r.batch = {c.batch.length, s.in, s.out};
}

// The input is read from a dense copy.
void read_copy(const DftConfig& c, bool is_backward, Route& r) {
  int64_t* steps[most_axes];
  const auto add = [&](int64_t count, int64_t& step) {
    steps[r.copied] = &step;
    r.copy[r.copied++] = {count, step, 0};
  };
  if (r.is_packed && is_backward)
    for (int k = 0; k < c.rank; ++k) add(cells(c.packed_format, c.dims[k].length), r.cells[k]);
  else
    for (int k = 0; k < r.levels; ++k)
      add(k == 0 && is_real(c) && !is_backward ? c.dims[0].length : r.axis[k].count, r.axis[k].in);
  if (r.is_packed) add(r.batch.count, r.batch.in);
  r.copy_length = make_dense(r.copy, r.copy + r.copied, &Axis::out);
  for (int k = 0; k < r.copied; ++k) *steps[k] = r.copy[k].out;
}

// The nearest axes go inside; only a real line has to be the first.
void sort_axes(const DftConfig& c, const Lines& lines, Route& r) {
  Axis* const end = r.axis + r.levels;
  std::stable_sort(r.axis, end, [](const Axis& a, const Axis& b) {
    return std::pair(std::abs(a.out), std::abs(a.in)) < std::pair(std::abs(b.out), std::abs(b.in));
  });
  Axis* const first = std::find_if(r.axis, end, [](const Axis& a) { return a.line; });
  if (is_real(c)) {
    Axis* const real =
        std::find_if(first, end, [&](const Axis& a) { return a.line == lines.real; });
    std::rotate(first, real, real + 1);
  }
  r.first = static_cast<int>(first - r.axis);
  r.base = r.first == 0 && r.levels > 1 ? 1 : r.first;
}

// From the input to the work array. In the output, its rows are those of the reals.
void place_middle(const DftConfig& c, Axis* inner, Route& r) {
  if (!r.is_in_output) {
    r.middle = make_dense(inner, inner + r.top + 1, &Axis::out);
    return;
  }
  inner[0].count = r.axis[0].count = c.dims[0].length / 2;
  for (int k = 1; k <= r.top; ++k) inner[k].out /= 2;
}

void make_passes(const DftConfig& c, bool is_backward, bool is_input_free, Route& r) {
  Axis* const axis = r.axis;
  const bool real_last = is_real(c) && is_backward;
  r.top = -1;
  if (real_last)
    for (int k = r.first + 1; k < r.levels; ++k)
      if (axis[k].line) r.top = k;
  if (r.top >= 0) {
    Axis* const end = axis + r.top + 1;
    Axis inner[most_axes];
    std::copy(axis, end, inner);
    if (!is_input_free) place_middle(c, inner, r);
    const Between sides = is_input_free ? on_input : across;
    r.pass[r.top] = make_pass(inner[r.top], inner[r.top].count, sides, inner, inner + r.top);
    if (!is_input_free)
      for (int k = 0; k <= r.top; ++k) axis[k].in = inner[k].out;
  }
  for (int k = r.first; k < r.levels; ++k) {
    if (k == r.first)
      r.pass[k] = make_pass(axis[k], is_real(c) ? c.dims[0].length : axis[k].count, across, axis,
                            axis + r.base + 1);
    else if (axis[k].line && k != r.top)
      r.pass[k] =
          make_pass(axis[k], axis[k].count, real_last ? on_input : on_output, axis, axis + k);
    if (axis[k].line) choose_way(c, k == 0, r.pass[k]);
  }
}

// From the outermost axis on, the first with work for each thread.
void share(int32_t threads, Route& r) {
  if (r.is_packed && r.batch.count >= threads) {
    r.threads = threads;
    r.split = r.levels;
    return;
  }
  for (r.split = r.levels - 1; r.split > r.base; --r.split)
    if (r.axis[r.split].count >= threads) {
      r.threads = threads;
      return;
    }
  int64_t most = 1;
  for (int k = r.first; k < r.levels; ++k)
    if (r.axis[k].line) {
      const Pass& p = r.pass[k];
      most = std::max(most, (p.over[p.shared].count + p.unit - 1) / p.unit);
    }
  r.threads = static_cast<int32_t>(std::min<int64_t>(threads, most));
}

}  // namespace

Pass make_pass(const Axis& a, int64_t n, Between sides, const Axis* begin, const Axis* end) {
  Pass p = {.line = a.line, .n = n, .in = a.*sides.in, .out = a.*sides.out};
  Axis* const over = p.over;
  int depth = 0;
  for (const Axis* other = begin; other != end; ++other)
    if (other != &a) over[depth++] = {other->count, other->*sides.in, other->*sides.out};
  std::stable_sort(over, over + depth,
                   [](const Axis& x, const Axis& y) { return std::abs(x.out) < std::abs(y.out); });
  for (int k = 0; k < depth; ++k) {
    Axis& last = over[std::max(p.depth - 1, 0)];
    if (p.depth && over[k].in == last.in * last.count && over[k].out == last.out * last.count)
      last.count *= over[k].count;
    else
      over[p.depth++] = over[k];
  }
  if (!p.depth) over[p.depth++] = {1, 0, 0};
  for (int k = 1; k < p.depth; ++k)
    if (over[k].count > over[p.shared].count) p.shared = k;
  return p;
}

// Many short lines share the cost of a call, as far as they fit into the first cache.
int64_t lines_of_block(int64_t n, int64_t element) {
  const int64_t few = together / element;
  return std::clamp<int64_t>(16384 / (n * element), few, 64) / few * few;
}

Status check(const DftConfig& c) {
  if (!is_known(c)) return invalid;
  if (!is_served(c)) return unsupported;
  return leads_everywhere(c) && has_room(c) ? ok : invalid;
}

Steps steps_of(const DftConfig& c, const DftDimension& d) {
  const Given g = given(d);
  return {g.in, is_in_place(c) && !has_half_spectrum(c) ? g.in : g.out};
}

Route lay_out(const DftConfig& c, const Lines& lines, Dir dir, bool in_place, int32_t threads,
              bool is_in_output) {
  const bool backward = dir == Dir::backward, packed = is_packed(c);
  const Sides sides(c, dir, in_place);
  Route r = {.is_in_output = is_in_output};
  const Steps offsets = sides(given_offsets(c));
  r.in_offset = offsets.in, r.out_offset = offsets.out;
  put_axes(c, lines, sides, r);
  if (packed) {
    r.is_packed = true;
    int64_t Axis::*const kept = backward ? &Axis::in : &Axis::out;
    for (int k = 0; k < c.rank; ++k) {
      const Steps s = sides(given(c.dims[k]));
      r.cells[k] = backward ? s.in : s.out;
    }
    r.middle = make_dense(r.axis, r.axis + r.levels, kept);
  } else if (r.batch.count > 1 || r.batch.in || r.batch.out) {
    r.axis[r.levels++] = r.batch;
  }
  const bool reads_first = packed && r.batch.count == 1;
  if (in_place && !sides.are_one && !sides.are_padded && !reads_first) read_copy(c, backward, r);
  sort_axes(c, lines, r);
  const Axis& last = r.axis[r.levels - 1];
  if (r.levels > 2 && !last.line && last.count == 1) --r.levels;  // it has nothing to say
  make_passes(c, backward, in_place || packed || (c.aux_flags & 16), r);
  share(threads, r);
  return r;
}

bool suits_output(const DftConfig& c, const Route& r) {
  constexpr int64_t least = 6 << 20;  // bytes: smaller ones stay in the caches anyway
  const int64_t n = c.dims[0].length;
  if (!r.middle || r.is_packed || r.first != 0 || n % 2 || r.axis[0].out != 1) return false;
  if (r.middle * (is_single(c) ? 8 : 16) < least) return false;
  int64_t step = n;
  for (const Axis* a = r.axis + 1; a != r.axis + r.levels; step *= a++->count)
    if (a->out != step) return false;
  return true;
}

DftConfig settings_of_last_values(const DftConfig& c) {
  const int64_t n = c.dims[0].length;
  const Sides sides(c, Dir::backward, false);
  DftConfig last = c;
  last.domain = DFT_COMPLEX, last.complex_storage = DFT_COMPLEX_ELEMENTS;
  last.rank = c.rank - 1;
  std::transform(c.dims + 1, c.dims + c.rank, last.dims, [&](const DftDimension& d) {
    const Steps s = sides(given(d));
    return DftDimension{d.length, s.in, s.out / n, 0, 0};
  });
  last.batch = {1, 1, 1, 0, 0};  // columns, as the other values are
  last.input_offset = n / 2 * sides(given(c.dims[0])).in;
  last.output_offset = 0;
  last.backward_scale = 1;
  last.aux_flags = 0;
  return last;
}

}  // namespace qel::dft
