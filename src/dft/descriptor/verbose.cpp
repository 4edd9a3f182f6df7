// One line of text about a descriptor.

#include "core_api/verbose.hpp"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "dft/plan/settings.hpp"

namespace qel::dft {
namespace {

// What the method table says about the layout; the offsets come first.
struct Layout {
  // All getters run here once, so the functions below work on plain numbers and never call the
  // method table for the layout again.
  explicit Layout(DftDescriptor* d) {
    const DftMethods& m = *d->methods;
    m.get_rank(d, &rank);
    m.get_lengths(d, lengths);
    m.get_input_strides(d, input);
    m.get_output_strides(d, output);
    m.get_count(d, &count);
    m.get_input_distance(d, &input_distance);
    m.get_output_distance(d, &output_distance);
    is_in_place = dft::is_in_place(d->config);
    is_real = dft::is_real(d->config);
  }
  // Strides have one entry more than lengths because entry 0 is the offset: the stride of
  // dimension k is at k + 1.
  int64_t rank, lengths[7], input[8], output[8], count, input_distance, output_distance;
  bool is_in_place, is_real;
};

// How much of the layout has to be spelled out: lengths alone if there are no gaps, a count after
// "v" if the transforms are interleaved, else strides beside each length.
enum class Form { lengths, vector, strides };
struct Shown {
  Form form;
  bool distances;
};

// The first record whose stride is not that of an array without gaps, whose rows have `row`
// elements. `total` becomes the number of elements.
int64_t first_difference(const Layout& l, int64_t row, const int64_t* strides, int64_t* total) {
  int64_t difference = l.rank;
  *total = 1;
  for (int64_t k = 0; k < l.rank; ++k) {
    // The minimum keeps the earliest k while the loop goes on, since `total` needs every length.
    // Lengths 8, 4 with strides 1, 8 give rank 2, meaning no difference, and a total of 32.
    if (strides[k + 1] != *total) difference = std::min(difference, k);
    *total *= k ? l.lengths[k] : row;
  }
  return difference;
}

Shown show_complex(const Layout& l) {
  int64_t total;
  int64_t difference = first_difference(l, l.lengths[0], l.input, &total);
  // In place, the output strides and distance are ignored. The second call sets `total` to the
  // same value, as both sides have equal rows.
  if (!l.is_in_place)
    difference = std::min(difference, first_difference(l, l.lengths[0], l.output, &total));
  if (difference == l.rank)
    return {Form::lengths,
            l.input_distance != total || (!l.is_in_place && l.output_distance != total)};
  // Interleaved transforms: with a count of 4, stride 4 and distance 1, element j of transform t
  // is at 4 j + t.
  const bool is_vector = difference == 0 && l.input[1] == l.count && l.input_distance == 1 &&
                         (l.is_in_place || (l.output[1] == l.count && l.output_distance == 1));
  return is_vector ? Shown{Form::vector, false} : Shown{Form::strides, true};
}

// Real data on one side, half a spectrum on the other, either way round.
Shown show_real(const Layout& l) {
  // In place, the reals are padded to the room of the half spectrum: length 8 gives half = 5 and
  // row = 10, but row = 8 out of place.
  const int64_t half = l.lengths[0] / 2 + 1, row = l.is_in_place ? 2 * half : l.lengths[0];
  const auto fits = [&](int64_t input_row, int64_t output_row, bool* distances) {
    int64_t input_total, output_total;
    // If the input does not fit, `output_total` stays unset; testing `!strides` first below keeps
    // it from being read.
    const bool strides = first_difference(l, input_row, l.input, &input_total) == l.rank &&
                         first_difference(l, output_row, l.output, &output_total) == l.rank;
    *distances = !strides || l.input_distance != input_total || l.output_distance != output_total;
    return strides;
  };
  bool distances;
  // The second direction is tried only if the first fails, so `distances` belongs to the one that
  // fits, or is true if neither does.
  const bool fit = fits(row, half, &distances) || fits(half, row, &distances);
  return {fit ? Form::lengths : Form::strides, distances};
}

// Text that ends where its room does.
struct Line {
  char text[512] = "";
  size_t length = 0;

  [[gnu::format(printf, 2, 3)]] void add(const char* format, ...) {
    va_list values;
    va_start(values, format);
    const int more = std::vsnprintf(text + length, sizeof text - length, format, values);
    va_end(values);
    // vsnprintf returns the length it wanted, or a negative number on failure. Capping at 511
    // leaves room for the terminator, so later calls add nothing once the text is full.
    length = std::min(length + std::max(more, 0), sizeof text - 1);
  }
};

void add_layout(Line& line, const Layout& l) {
  const Shown shown = l.is_real ? show_real(l) : show_complex(l);
  const auto wide = [](int64_t value) { return static_cast<long long>(value); };
  // Dimension 0, the one with the least stride in an array without gaps, comes last: lengths 8, 4
  // read "4x8".
  for (int64_t k = l.rank; k-- > 0;) {
    line.add(k == l.rank - 1 ? "%lld" : "x%lld", wide(l.lengths[k]));
    if (shown.form == Form::strides)
      line.add(":%lld:%lld", wide(l.input[k + 1]), wide(l.output[k + 1]));
  }
  // With a single transform, distances have no meaning and are left out, whatever `shown` says.
  if (l.count < 2) return;
  line.add(shown.form == Form::vector ? "v%lld" : "*%lld", wide(l.count));
  if (shown.distances) line.add(":%lld:%lld", wide(l.input_distance), wide(l.output_distance));
}

// Only settings that differ from the usual are named. Each ends with its own comma, so that the
// thread limit can follow directly.
void add_settings(Line& line, const DftConfig& config) {
  if (config.forward_scale != 1) line.add("fScale=%lg,", config.forward_scale);
  if (config.backward_scale != 1) line.add("bScale=%lg,", config.backward_scale);
  if (is_packed(config))
    line.add("pack=%s,", config.packed_format == DFT_CCS    ? "ccs"
                         : config.packed_format == DFT_PACK ? "pack"
                                                            : "perm");
  if (config.workspace != DFT_WORKSPACE_ALLOWED)
    line.add("wSpace=%s,", config.workspace == DFT_WORKSPACE_AVOIDED ? "avoid" : "none");
  if (config.aux_flags & 16) line.add("destruct=allow,");
}

}  // namespace
}  // namespace qel::dft

using namespace qel;

// Three transforms of 8 by 4 doubles, complex, out of place and without gaps, give
// "FFT(dco4x8*3,tLim=1,desc:...)" with one thread.
QEL_EXPORT void qel_dft_avx2_dfti_verbose(DftDescriptor* d) {
  if (!*core::qel_serv_verbose_mode()) return;
  const dft::Layout layout(d);
  if (layout.rank == 0) return;
  const DftConfig& config = d->config;
  dft::Line line;
  line.add("FFT(%c%c%c", dft::is_single(config) ? 's' : 'd', layout.is_real ? 'r' : 'c',
           layout.is_in_place ? 'i' : 'o');
  if (dft::is_separate(config)) line.add("/");
  dft::add_layout(line, layout);
  line.add(",");
  dft::add_settings(line, config);
  int64_t threads;
  d->methods->get_threads(d, &threads);
  line.add("tLim=%lld,desc:%p)", static_cast<long long>(threads), static_cast<void*>(d));
  core::qel_serv_print_verbose_info(0, line.text, 0);
}

// Copies at most `size` characters and no terminating zero; what lies behind them in `text` is
// left as it was.
QEL_EXPORT int32_t qel_dft_avx2_dfti_get_version_string(char* text, uint64_t size) {
  char version[198] = "";
  core::qel_serv_get_version_string_c(version, sizeof version);
  std::memcpy(text, version, std::min<uint64_t>(size, strnlen(version, sizeof version)));
  return 0;
}
