// Transforms through the functions and the record that a core library uses, beside plain sums.

#include "dft/plan/plan.hpp"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <complex>
#include <functional>
#include <map>
#include <thread>
#include <vector>

#include "dft/line/engine.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

using Index = std::vector<int64_t>;  // the last one is that of the transform
using Wide = std::complex<long double>;

// One setting to test; expect_case runs it both ways. Dense arrays give lengths[0] the step 1, and
// it is also the dimension that shrinks to n / 2 + 1 elements in the spectrum of real data.
// `input` describes the signal and `output` the spectrum; for the backward direction the two
// change sides.
struct Case {
  const char* name;
  DftCode domain, placement;
  Index lengths;
  int64_t count = 1;
  Index input = {}, output = {};  // offset, steps and the distance of transforms; dense if empty
  DftCode storage = DFT_COMPLEX_ELEMENTS, format = DFT_DEFAULT_FORMAT;
  double forward = 1, backward = 1;
  // Copied to aux_flags. Any value but zero also lifts the demand that a transform apart leaves
  // its input unchanged.
  uint32_t flags = 0;

  bool is_real() const { return domain == DFT_REAL; }
  bool is_packed() const { return storage == DFT_PACKED_REALS; }
  bool is_separate() const { return storage == DFT_SEPARATE_PARTS; }
  bool is_in_place() const { return placement == DFT_IN_PLACE; }
};

// ---- what is in the arrays ----

// Numbers by their place: element, and part of a complex one.
using Values = std::map<std::pair<Index, int>, long double>;

// Builds offset 0, step 1 and then running products, so the last entry doubles as the distance of
// transforms: {7, 16} gives {0, 1, 7, 112}.
Index dense(const Index& extents) {
  Index steps = {0, 1};
  for (const int64_t n : extents) steps.push_back(steps.back() * n);
  return steps;
}

// Counts like an odometer with the first index fastest: {2, 2} visits 00, 10, 01, 11. Extents must
// be at least 1, because a visit comes before its index is checked; an empty list visits nothing.
void for_each(const Index& extents, const std::function<void(const Index&)>& visit) {
  Index i(extents.size());
  for (size_t k = 0; k < i.size();) {
    if (k == 0) visit(i);
    // After a carry, k = 0 makes the loop visit again; running past the last dimension ends it.
    if (++i[k] < extents[k])
      k = 0;
    else
      i[k++] = 0;
  }
}

// sum over j of x[j] exp(-2 pi i j k / n) along each dimension in turn
std::vector<Wide> spectrum(const Index& lengths, std::vector<Wide> x) {
  // Product of the lengths already done, hence the distance between neighbours along the current
  // dimension. This relies on x being stored with the first index fastest, as for_each fills it.
  size_t step = 1;
  for (const size_t n : lengths) {
    std::vector<Wide> root(n), line(n);
    // All angles needed are multiples of one n-th of a turn, so a table of n roots serves every
    // product j * k taken modulo n.
    for (size_t k = 0; k < n; ++k) root[k] = std::polar(1.0L, -2 * std::acos(-1.0L) * k / n);
    for (size_t at = 0; at < x.size(); ++at) {
      // Only elements whose index along this dimension is 0 begin a line; the others are reached
      // from there by steps.
      if (at / step % n) continue;
      for (size_t k = 0; k < n; ++k) {
        line[k] = 0;
        for (size_t j = 0; j < n; ++j) line[k] += x[at + j * step] * root[j * k % n];
      }
      // Written back only when the whole line is done, since each sum needs all the old values.
      for (size_t k = 0; k < n; ++k) x[at + k * step] = line[k];
    }
    step *= n;
  }
  return x;
}

// The reals that a line of a packed spectrum consists of: value and part, and -1 for a zero.
std::vector<std::pair<int64_t, int>> packed_order(DftCode format, int64_t n) {
  // For n = 8, CCS gives 10 reals: value 0, zero, both parts of 1 to 3, value 4, zero. PACK gives
  // 8 with value 4 at the end, PERM 8 with value 4 second. Odd n has no middle value, so 7 takes 8
  // reals in CCS and 7 in the other two, which then agree.
  std::vector<std::pair<int64_t, int>> order = {{0, 0}};
  const std::pair<int64_t, int> zero = {-1, 0}, middle = {n / 2, 0};
  if (format == DFT_CCS) order.push_back(zero);
  if (format == DFT_PERM && n % 2 == 0) order.push_back(middle);
  for (int64_t k = 1; 2 * k < n; ++k) order.push_back({k, 0}), order.push_back({k, 1});
  if (format != DFT_PERM && n % 2 == 0) order.push_back(middle);
  if (format == DFT_CCS && n % 2 == 0) order.push_back(zero);
  return order;
}

struct Problem {
  Values signal, spectrum;
  // Number of elements in one transform, which is the factor that an unscaled forward and backward
  // pair leaves on the signal.
  long double size = 1;
};

// Stores the packed spectrum of transform t. The order along the first dimension picks a value and
// a part for each i; j then runs over the second dimension. With one dimension n2 is 1 and the key
// has no j. Only two lengths are read, so packed cases may have no more dimensions than that.
void pack(const Case& c, int64_t t, const std::function<Wide(int64_t, int64_t)>& x, Values& out) {
  const int64_t n1 = c.lengths[0], n2 = c.lengths.size() > 1 ? c.lengths[1] : 1;
  const auto put = [&](int64_t i, int64_t j, long double value) {
    out[{c.lengths.size() > 1 ? Index{i, j, t} : Index{i, t}, 0}] = value;
  };
  const auto part = [](Wide v, int which) { return which ? v.imag() : v.real(); };
  const auto row = packed_order(c.format, n1);
  for (int64_t i = 0; i < int64_t(row.size()); ++i) {
    const auto [k1, part1] = row[i];
    // At k1 = 0 and at the middle, the values along j are conjugate-even among themselves, so both
    // parts of half of them suffice and they are packed a second time. For 6 by 4 in CCS, these
    // two columns have 6 reals and the other six have 4, 36 in all; places without a real are left
    // out of the map and must stay unwritten.
    const bool is_column_of_reals = n2 > 1 && (k1 == 0 || 2 * k1 == n1);
    if (is_column_of_reals) {
      const auto column = packed_order(c.format, n2);
      for (int64_t j = 0; j < int64_t(column.size()); ++j)
        put(i, j, column[j].first < 0 ? 0 : part(x(k1, column[j].first), column[j].second));
    } else {
      for (int64_t j = 0; j < n2; ++j) put(i, j, k1 < 0 ? 0 : part(x(k1, j), part1));
    }
  }
}

template <class R>
Problem make_problem(const Case& c) {
  // The signal is drawn in the precision under test, so it is exact there, while the spectrum is
  // summed in long double.
  Problem p;
  Random random;
  for (const int64_t n : c.lengths) p.size *= n;
  for (int64_t t = 0; t < c.count; ++t) {
    std::vector<Wide> x;
    // The index is taken by value, so appending t does not disturb the counting in for_each.
    for_each(c.lengths, [&](Index i) {
      const R re = random.value<R>(), im = c.is_real() ? 0 : random.value<R>();
      x.push_back({re, im});
      i.push_back(t);
      p.signal[{i, 0}] = re;
      if (!c.is_real()) p.signal[{i, 1}] = im;
    });
    x = spectrum(c.lengths, x);
    if (c.is_packed()) {
      pack(
          c, t, [&](int64_t i, int64_t j) { return x[i + j * c.lengths[0]]; }, p.spectrum);
      continue;
    }
    size_t at = 0;
    for_each(c.lengths, [&](Index i) {
      const Wide value = x[at++];
      // The rest of a real signal's spectrum is conjugate to what is kept: of 7 values, 0 to 3
      // remain.
      if (c.is_real() && i[0] > c.lengths[0] / 2) return;
      i.push_back(t);
      p.spectrum[{i, 0}] = value.real(), p.spectrum[{i, 1}] = value.imag();
    });
  }
  return p;
}

// ---- arrays ----

struct Layout {
  // Offset, a step for each dimension and the distance, all counted in elements and not in reals.
  // The order matches the keys of Values, whose last index is the transform.
  Index steps;
  int parts;  // reals of an element
  bool is_separate;
  // The array, and the real in it.
  std::pair<int, int64_t> operator()(const Values::key_type& place) const {
    // With steps {5, 1, 9, 150}, element 2, 3 of transform 1 is at 5 + 2 + 27 + 150 = 184; if
    // complex and interleaved, its parts are the reals 368 and 369.
    int64_t at = steps[0];
    for (size_t k = 0; k < place.first.size(); ++k) at += place.first[k] * steps[k + 1];
    return is_separate ? std::pair(place.second, at) : std::pair(0, at * parts + place.second);
  }
};

template <class R>
struct Arrays {
  // Room for all of these, and poison.
  Arrays(const std::vector<std::pair<const Values*, const Layout*>>& all) {
    // Starting from 0 keeps the point that begin() returns within the array even if all places lie
    // on one side of it.
    int64_t first = 0, last = 0;
    for (const auto& [values, layout] : all)
      for (const auto& [place, value] : *values) {
        const int64_t at = (*layout)(place).second;
        first = std::min(first, at), last = std::max(last, at);
      }
    // Negative steps reach below the beginning: 7 complex elements by steps of -2 go down to real
    // -24, so origin is 24 and the size 26.
    origin = -first;
    for (auto& a : data) a = Array<R>(last + 1 - first);
  }
  R& operator[](std::pair<int, int64_t> at) { return data[at.first][origin + at.second]; }
  void put(const Values& values, const Layout& layout) {
    // Spectra are rounded to R here, so a backward transform starts from the nearest representable
    // input.
    for (const auto& [place, value] : values) (*this)[layout(place)] = static_cast<R>(value);
  }
  // Address of element 0, before any offset; the descriptor adds its own offset from the steps it
  // was given.
  void* begin(int a) { return data[a].data() + origin; }
  bool operator==(const Arrays& other) const {
    return data[0] == other.data[0] && data[1] == other.data[1];
  }
  int64_t origin;
  Array<R> data[2];
};

// The relative error of the values, and whether nothing was written but them and `also`.
template <class R>
void expect_values(Arrays<R>& found, const Layout& layout, const Values& expected,
                   long double factor, const Values* also, const Layout& also_layout) {
  // Errors are summed over all values of all transforms, so a small value may be off by more than
  // its own rounding as long as the whole is within 10 epsilon of the norm.
  long double error = 0, norm = 0;
  // A copy in which every permitted place is poisoned again; whatever still differs from poison
  // was written outside them.
  Arrays<R> rest = found;
  for (const auto& [place, value] : expected) {
    const long double wanted = value * factor;
    error += std::pow(found[layout(place)] - wanted, 2), norm += std::pow(wanted, 2);
    rest[layout(place)] = poison<R>();
  }
  EXPECT_LE(std::sqrt(error), 10 * std::numeric_limits<R>::epsilon() * std::sqrt(norm));
  // When input and results share an array, input places that hold no result may contain anything.
  if (also)
    for (const auto& [place, value] : *also) rest[also_layout(place)] = poison<R>();
  for (const auto& a : rest.data)
    for (int64_t i = 0; i < a.size(); ++i)
      if (!same_bits(a[i], poison<R>())) return void(ADD_FAILURE() << "written beside the results");
}

// ---- descriptors ----

struct Handle {
  // Creates the descriptor for the domain and precision and applies the settings that do not
  // depend on direction. Steps come later through set(), and a commit must follow before
  // computing.
  Handle(const Case& c, DftCode precision) {
    const bool single = precision == DFT_SINGLE;
    const auto create =
        c.is_real() ? (single ? qel_dft_avx2_dfti_create_srmd : qel_dft_avx2_dfti_create_drmd)
                    : (single ? qel_dft_avx2_dfti_create_scmd : qel_dft_avx2_dfti_create_dcmd);
    EXPECT_EQ(create(&d, c.lengths.size(), c.lengths.data(), nullptr), 0);
    d->config.placement = c.placement;
    (c.is_real() ? d->config.conjugate_even_storage : d->config.complex_storage) = c.storage;
    d->config.packed_format = c.format;
    d->config.aux_flags = c.flags;
    d->methods->set_count(d, c.count);
    d->methods->set_scale(d, c.forward, 4);
    d->methods->set_scale(d, c.backward, 5);
  }
  // The descriptor belongs to the Handle, which is therefore passed on by reference.
  ~Handle() { d->methods->destroy(d); }
  // The setters get the whole list, offset first, and the distance once more by itself from its
  // last entry.
  void set(const Index& input, const Index& output) {
    d->methods->set_input_strides(d, input.data());
    d->methods->set_output_strides(d, output.data());
    d->methods->set_input_distance(d, input.back());
    d->methods->set_output_distance(d, output.back());
  }
  DftDescriptor* d = nullptr;
};

// The same settings on a number of threads that a commit would not choose for so little.
int32_t compute(const DftConfig& config, int32_t threads, dft::Dir dir, void* const* arrays) {
  // The plan is made from the config alone, so the descriptor need not be committed. It is run
  // while `memory` is still in scope, and `plan` is read only if make_plan returned 0.
  dft::Memory memory;
  dft::Plan* plan;
  const int32_t status = dft::make_plan(config, threads, memory, &plan);
  return status ? status : dft::run(*plan, dir, arrays);
}

template <class R>
void expect_transform(const Case& c, Handle& handle, dft::Dir dir, const Values& from,
                      const Layout& in, const Values& to, const Layout& out, long double factor) {
  SCOPED_TRACE(dir == dft::Dir::forward ? "forward" : "backward");
  DftDescriptor* const d = handle.d;
  // Steps were set anew since the last direction, so each direction commits again.
  ASSERT_EQ(d->methods->commit(d), 0);
  // In place the array must hold both sides, which may differ in extent: 96 reals become 49
  // complex values, 98 reals.
  Arrays<R> before =
      c.is_in_place() ? Arrays<R>({{&from, &in}, {&to, &out}}) : Arrays<R>({{&from, &in}});
  before.put(from, in);
  const auto transform = dir == dft::Dir::forward ? d->compute_forward : d->compute_backward;
  // Missing arrays must be refused with status 3; separate parts need the second array too.
  EXPECT_EQ(transform(d, nullptr, nullptr, nullptr, nullptr), 3);
  if (c.is_separate()) {
    EXPECT_EQ(transform(d, before.begin(0), nullptr, nullptr, nullptr), 3);
  }
  // Zero threads stands for the committed descriptor's own function, any other number for a plan
  // made by compute(). Each run starts from a fresh copy of the input.
  const auto run = [&](int32_t threads) {
    Arrays<R> input = before, output({{&to, &out}});
    void* arrays[4] = {input.begin(0), input.begin(1), output.begin(0), output.begin(1)};
    // Separate parts use all four places: two for input, two for output. Otherwise the output
    // moves up to the second place, which has to happen before the third is cleared.
    if (!c.is_separate()) arrays[1] = arrays[2], arrays[2] = arrays[3] = nullptr;
    EXPECT_EQ(threads ? compute(d->config, threads, dir, arrays)
                      : transform(d, arrays[0], arrays[1], arrays[2], arrays[3]),
              0);
    EXPECT_TRUE(c.is_in_place() || c.flags || input == before) << "input changed";
    return c.is_in_place() ? input : output;
  };
  Arrays<R> result = run(0);
  expect_values(result, out, to, factor, c.is_in_place() ? &from : nullptr, in);
  // Compared as whole arrays and without tolerance: sharing the work among threads must not change
  // the arithmetic.
  for (const int32_t threads : {2, 3, 8})
    EXPECT_TRUE(run(threads) == result) << threads << " threads give other bits";
  // An offset counts elements, so with reals on one side and complex values on the other the same
  // nonzero offset would mean two different places. At offset 0 they coincide.
  if (c.is_in_place() || (in.parts != out.parts && in.steps[0])) return;
  SCOPED_TRACE("one array for both sides");
  Layout over = out;  // from where the input begins, with the steps of the output
  // With no output array given, results start at the input's offset and the output's own is not
  // used: for "rows", forward results go to 0 and not to 3.
  over.steps[0] = in.steps[0];
  Arrays<R> both({{&from, &in}, {&to, &over}});
  both.put(from, in);
  void* const second = c.is_separate() ? both.begin(1) : nullptr;
  EXPECT_EQ(transform(d, both.begin(0), second, nullptr, nullptr), 0);
  expect_values(both, over, to, factor, &from, in);
}

template <class R>
void expect_case(const Case& c) {
  SCOPED_TRACE(c.name);
  const Problem p = make_problem<R>(c);
  Index half = c.lengths;
  // Extents of the stored spectrum, needed only where a case leaves its output steps dense.
  if (c.is_real()) half[0] = half[0] / 2 + 1;
  const int parts = c.is_real() ? 1 : 2;
  const Layout signal = {c.input.empty() ? dense(c.lengths) : c.input, parts, c.is_separate()};
  const Layout spectrum = {c.output.empty() ? dense(half) : c.output, c.is_packed() ? 1 : 2,
                           c.is_separate()};
  Handle handle(c, std::same_as<R, float> ? DFT_SINGLE : DFT_DOUBLE);
  handle.set(signal.steps, spectrum.steps);
  expect_transform<R>(c, handle, dft::Dir::forward, p.signal, signal, p.spectrum, spectrum,
                      c.forward);
  // Real rows with room for their spectra tell by themselves which steps are whose.
  const bool is_padded = c.is_in_place() && signal.steps[1] == 1;
  // Otherwise the steps change sides, because the spectrum is now the input.
  if (!is_padded) handle.set(spectrum.steps, signal.steps);
  // In CCS a line of 7 reals has a spectrum of 8, and the backward transform in place must leave 0
  // in the real after the signal. With 8 reals the spectrum has 10; the ninth is checked for 0,
  // the tenth may keep its old content.
  Values restored = p.signal;
  if (c.is_in_place() && c.format == DFT_CCS && c.lengths.size() == 1)  // a zero ends each line
    for (int64_t t = 0; t < c.count; ++t) restored[{{c.lengths[0], t}, 0}] = 0;
  // The backward input is the unscaled sum from make_problem, not the forward result, so c.forward
  // has no part in the factor. For 17 elements scaled by 0.1 it is 1.7.
  expect_transform<R>(c, handle, dft::Dir::backward, p.spectrum, spectrum, restored, signal,
                      p.size * c.backward);
}

constexpr DftCode complex = DFT_COMPLEX, real = DFT_REAL, in_place = DFT_IN_PLACE,
                  apart = DFT_OUT_OF_PLACE, elements = DFT_COMPLEX_ELEMENTS,
                  separate = DFT_SEPARATE_PARTS, packed = DFT_PACKED_REALS;

// Steps read as offset, one step per dimension, distance: {0, 7, 1} for 7 lines means elements 7
// apart and lines side by side. A distance of 0 is harmless for a single transform. In "real line
// in place" the offsets 2 and 1 name the same real, since the spectrum counts complex elements.
// Packed cases state their output steps because the dense default assumes n / 2 + 1 complex
// values.
const Case cases[] = {
    {"one", complex, in_place, {1}},
    {"one, scaled", complex, apart, {1}, 1, {}, {}, elements, {}, 0.5, 3},
    {"line", complex, in_place, {96}},
    {"line apart, scaled", complex, apart, {17}, 1, {}, {}, elements, {}, 0.25, 0.1},
    {"strided line", complex, in_place, {33}, 1, {2, 3, 0}, {2, 3, 0}},
    {"strided line apart", complex, apart, {16}, 1, {1, 3, 0}, {2, 1, 0}},
    {"reversed line", complex, apart, {7}, 1, {0, -2, 0}, {0, 1, 0}},
    {"rows", complex, apart, {16}, 9, {0, 1, 16}, {3, 1, 20}},
    {"short rows", complex, in_place, {7}, 13, {0, 1, 8}, {0, 1, 8}},
    {"short rows apart, scaled",
     complex,
     apart,
     {12},
     9,
     {0, 1, 13},
     {1, 1, 12},
     elements,
     {},
     .5,
     3},
    {"adjacent lines", complex, in_place, {33}, 7, {0, 7, 1}, {0, 7, 1}},
    {"adjacent lines with gaps", complex, apart, {16}, 5, {0, 7, 1}, {1, 6, 1}},
    {"neither", complex, apart, {17}, 5, {0, 11, 2}, {0, 2, 40}},
    {"strided prime lines", complex, apart, {101}, 2, {0, 2, 203}, {0, 3, 310}},
    {"plane", complex, in_place, {16, 17}},
    {"plane apart, scaled", complex, apart, {33, 16}, 1, {}, {}, elements, {}, 0.5, 2},
    {"plane with gaps", complex, apart, {7, 16}, 2, {0, 2, 15, 241}, {5, 1, 9, 150}},
    {"plane, other order", complex, apart, {16, 7}, 1, {0, 7, 1, 0}, {0, 1, 16, 0}},
    {"planes side by side", complex, in_place, {7, 16}, 3, {0, 3, 21, 1}, {0, 3, 21, 1}},
    {"plane of one row", complex, apart, {1, 7}},
    {"volumes", complex, in_place, {7, 1, 16}, 2},
    {"four dimensions", complex, apart, {3, 7, 2, 5}},
    {"parts", complex, in_place, {33}, 1, {}, {}, separate},
    {"parts apart", complex, apart, {7, 16}, 3, {1, 1, 8, 130}, {0, 1, 7, 112}, separate},
    {"real line", real, apart, {16}},
    {"odd real line, scaled", real, apart, {7}, 1, {}, {}, elements, {}, 0.5, 3},
    {"real line in place", real, in_place, {96}, 2, {2, 1, 98}, {1, 1, 49}},
    {"real rows", real, apart, {33}, 5, {0, 1, 34}, {2, 1, 17}},
    {"short real rows, scaled", real, apart, {12}, 19, {1, 1, 13}, {2, 1, 7}, elements, {}, .5, 3},
    {"strided real lines", real, apart, {15}, 3, {0, 2, 31}, {0, 3, 25}},
    {"adjacent real lines", real, apart, {16}, 19, {0, 19, 1}, {0, 20, 1}},
    {"adjacent real lines in place", real, in_place, {7}, 3, {0, 3, 1}, {0, 3, 1}},
    {"real plane", real, apart, {16, 17}},
    {"real plane with odd gaps", real, apart, {7, 16}, 2, {0, 1, 9, 145}, {3, 1, 5, 81}},
    {"real plane with doubled gaps", real, apart, {4, 2}, 1, {0, 1, 4, 0}, {0, 1, 8, 0}},
    {"real plane, other order", real, apart, {7, 5}, 1, {0, 5, 1, 0}, {0, 5, 1, 0}},
    {"longer real plane, other order", real, apart, {20, 33}, 1, {0, 33, 1, 0}, {0, 33, 1, 0}},
    {"the same with gaps", real, apart, {20, 33}, 1, {0, 67, 2, 0}, {0, 67, 2, 0}},
    {"real plane in place", real, in_place, {17, 7}, 2, {2, 1, 18, 126}, {1, 1, 9, 63}},
    {"small planes", complex, apart, {12, 9}, 1, {1, 1, 13, 0}, {0, 9, 1, 0}, elements, {}, .5, 3},
    {"small real plane", real, apart, {8, 15}, 1, {1, 1, 9, 0}, {2, 1, 5, 0}, elements, {}, .5, 3},
    {"small real plane in place", real, in_place, {7, 6}, 1, {0, 1, 8, 0}, {0, 1, 4, 0}},
    {"real plane in place, strided", real, in_place, {6, 5}, 2, {0, 2, 12, 60}, {0, 3, 14, 70}},
    {"real volumes", real, apart, {16, 7, 5}, 2},
    {"real volume in place", real, in_place, {6, 3, 4}, 1, {0, 1, 8, 24, 0}, {0, 1, 4, 12, 0}},
    {"four real dimensions", real, apart, {5, 3, 2, 4}, 1, {}, {}, elements, {}, 1, 1, 16},
    {"ccs", real, apart, {16}, 2, {0, 1, 16}, {0, 1, 18}, packed, DFT_CCS, 0.5, 2},
    {"strided ccs in place", real, in_place, {8}, 3, {1, 3, 1}, {1, 3, 1}, packed, DFT_CCS},
    {"odd ccs in place", real, in_place, {7}, 2, {0, 1, 9}, {0, 1, 9}, packed, DFT_CCS},
    {"pack", real, apart, {16}, 3, {0, 3, 1}, {0, 3, 1}, packed, DFT_PACK},
    {"odd pack", real, in_place, {7}, 1, {}, {0, 1, 7}, packed, DFT_PACK},
    {"perm", real, in_place, {16}, 1, {}, {0, 1, 16}, packed, DFT_PERM},
    {"odd perm", real, apart, {17}, 1, {}, {0, 1, 17}, packed, DFT_PERM},
    {"ccs of one value", real, apart, {1}, 1, {0, 9, 0}, {0, 1, 0}, packed, DFT_CCS},
    {"ccs plane", real, apart, {6, 4}, 2, {0, 1, 6, 24}, {0, 1, 8, 48}, packed, DFT_CCS},
    {"ccs plane in place", real, in_place, {7, 5}, 1, {0, 1, 9, 0}, {0, 1, 9, 0}, packed, DFT_CCS},
    {"pack plane", real, apart, {16, 7}, 3, {0, 1, 16, 112}, {0, 2, 33, 231}, packed, DFT_PACK},
    {"perm plane", real, in_place, {6, 8}, 2, {0, 1, 6, 48}, {0, 1, 6, 48}, packed, DFT_PERM},
    {"odd perm plane", real, apart, {5, 3}, 1, {}, {0, 1, 5, 0}, packed, DFT_PERM},
};

TEST(Plan, transforms_every_layout) {
  const WithThreads eight(8);
  for (const Case& c : cases) {
    expect_case<float>(c);
    expect_case<double>(c);
  }
}

TEST(Plan, spares_work_memory_where_it_is_asked_to) {
  const int64_t n = 1 << 16;
  const Case c = {"", complex, in_place, {n}};
  for (const DftCode workspace : {DFT_WORKSPACE_ALLOWED, DFT_WORKSPACE_AVOIDED}) {
    Handle handle(c, DFT_DOUBLE);
    // Must be set before the commit, whose choice of engine is examined below.
    handle.d->config.workspace = workspace;
    ASSERT_EQ(handle.d->methods->commit(handle.d), 0);
    // The element type of the cast has to match the domain and precision that the Handle was
    // created with.
    const auto& line = *static_cast<const dft::Line<ComplexDouble>*>(handle.d->node.line);
    // Work memory must be smaller than the whole line exactly when it is to be avoided, and at
    // least as large when it is allowed.
    EXPECT_EQ(line.engine->row_bytes() < n * sizeof(ComplexDouble),
              workspace == DFT_WORKSPACE_AVOIDED);
  }
}

// `count` transforms at once and one after another.
template <class C>
void expect_same_bits(DftCode domain, int64_t count, int64_t n, int64_t step, int64_t distance) {
  using R = Real<C>;
  constexpr DftCode precision = sizeof(R) == 4 ? DFT_SINGLE : DFT_DOUBLE;
  SCOPED_TRACE(testing::Message() << count << " of " << n << " by steps of " << step << ", domain "
                                  << domain << ", precision " << precision);
  // Both descriptors get the same distance, though the single one has no second transform to apply
  // it to.
  const Index steps = {0, step, distance};
  const Case together = {"", domain, apart, {n}, count}, alone = {"", domain, apart, {n}};
  Handle batch(together, precision), single(alone, precision);
  for (Handle* h : {&batch, &single}) {
    h->set(steps, steps);
    ASSERT_EQ(h->d->methods->commit(h->d), 0);
  }
  // From the first to the last element touched, in complex elements: 7 transforms of 2 by steps of
  // 1 and distance 3 take 1 + 18 + 1 = 20. Real signals need only half of that room.
  const int64_t size = (n - 1) * step + (count - 1) * distance + 1;
  Random random;
  const Array<C> x(size, random);
  for (const auto compute : {&DftDescriptor::compute_forward, &DftDescriptor::compute_backward}) {
    const bool is_forward = compute == &DftDescriptor::compute_forward;
    // Finds transform t by hand for the single descriptor. The distance counts elements of the
    // side in question, so for t = 2 and distance 3 a real signal starts at real 6, its spectrum
    // at real 12.
    const auto at = [=](auto& array, int64_t t, bool is_signal) {
      return (R*)array.data() + t * distance * (is_signal && domain == real ? 1 : 2);
    };
    Array<C> all(size), each(size);
    (batch.d->*compute)(batch.d, at(x, 0, true), all.data(), nullptr, nullptr);
    for (int64_t t = 0; t < count; ++t)
      (single.d->*compute)(single.d, at(x, t, is_forward), at(each, t, !is_forward), nullptr,
                           nullptr);
    // Gaps are compared along with the results, so a stray write by either way shows as well.
    EXPECT_TRUE(all == each) << (is_forward ? "forward" : "backward");
  }
}

// Whatever is beside a transform, and however many of them a call has: with distances, one alone is
// one of a batch.
TEST(Plan, gives_each_transform_of_a_batch_the_same_bits) {
  for (const DftCode domain : {complex, real})
    for (const int64_t count : {7, 19})
      for (int64_t n = 2; n <= 130; ++n) {
        // Rows with an element between them; the variants below add strided rows, lines side by
        // side without gaps, and lines side by side that use every third element.
        expect_same_bits<ComplexDouble>(domain, count, n, 1, n + 1);
        expect_same_bits<ComplexFloat>(domain, count, n, 1, n + 1);
        expect_same_bits<ComplexDouble>(domain, count, n, 2, 2 * n + 1);
        expect_same_bits<ComplexDouble>(domain, count, n, count, 1);
        expect_same_bits<ComplexFloat>(domain, count, n, count, 1);
        expect_same_bits<ComplexDouble>(domain, count, n, 3 * count, 3);
      }
}

// Backward, what is between the dimensions lies in the input, in a work array or in the output.
TEST(Plan, leads_real_data_back_by_any_way) {
  const int64_t n[] = {130, 81, 80}, count = 2;
  // Dense steps behind an offset: a row of 130 reals has 66 complex values, so the distances are
  // 427680 complex elements and 842400 reals.
  const Index spectra = {3, 1, 66, 66 * 81, 66 * 81 * 80}, signals = {2, 1, 130, 10530, 842400};
  Random random;
  const Array<ComplexDouble> x(3 + count * spectra[4], random);
  const auto transform = [&](uint32_t flags, int32_t threads) {
    Case c = {"", real, apart, {n[0], n[1], n[2]}, count};
    c.flags = flags, c.backward = 0.5;
    // Never committed; compute() plans from its config with exactly the number of threads asked
    // for.
    Handle handle(c, DFT_DOUBLE);
    handle.set(spectra, signals);
    Array<ComplexDouble> input = x;
    Array<double> output(2 + count * signals[4]);
    void* const arrays[] = {input.data(), output.data()};
    EXPECT_EQ(compute(handle.d->config, threads, dft::Dir::backward, arrays), 0);
    EXPECT_TRUE(flags || input == x) << "input changed";
    return output;
  };
  // Flag 16 permits overwriting the input, and 0 does not. The two ways may round differently and
  // are compared with a tolerance, whereas thread counts on the same way must agree exactly.
  const Array<double> expected = transform(16, 1), found = transform(0, 1);
  double error = 0;
  // The output offset is 2, so the first two reals hold no result.
  for (int64_t i = 2; i < found.size(); ++i)
    error = std::max(error, std::abs(found[i] - expected[i]));
  EXPECT_LT(error, 1e-11);  // of values around 500
  for (const int32_t threads : {2, 3, 8}) EXPECT_TRUE(transform(0, threads) == found);
}

void expect_service(int64_t n, int64_t rows) {
  const Case c = {"", real, apart, {n, rows}};
  Handle handle(c, DFT_SINGLE);
  // Only the backward direction is used, so the spectrum's steps are given as input: 257 complex
  // values a row for n = 512.
  handle.set(dense({n / 2 + 1, rows}), dense({n, rows}));
  DftDescriptor* const d = handle.d;
  ASSERT_EQ(d->methods->commit(d), 0);
  Random random;
  Array<ComplexFloat> x((n / 2 + 1) * rows, random);
  // Each call has an output of its own, while the descriptor and x are shared by all callers.
  const auto transform = [&] {
    Array<float> y(n * rows);
    EXPECT_EQ(d->compute_backward(d, x.data(), y.data(), nullptr, nullptr), 0);
    return y;
  };
  const Array<float> expected = transform();
  std::vector<std::thread> callers;
  std::atomic<int> same{0};
  for (int i = 0; i < 4; ++i) callers.emplace_back([&] { same += transform() == expected; });
  // The count is read only after every caller has finished.
  for (std::thread& caller : callers) caller.join();
  EXPECT_EQ(same, 4);

  const Array<float> untouched(n * rows);
  int64_t refused = 0;
  // Tries again with refused + 1 growing by one until a call succeeds, so each allocation in the
  // call has its turn.
  for (int32_t status = 1; status; ++refused) {
    // Copied before the refusal is set up, so that this allocation is not the one counted.
    Array<float> y = untouched;
    const RefuseAllocation once(refused + 1);
    status = d->compute_backward(d, x.data(), y.data(), nullptr, nullptr);
    // Status 1 must come before anything is written to the output; a call without it must give the
    // full result.
    ASSERT_TRUE(y == (status == 1 ? untouched : expected)) << refused;
  }
  // The final success is counted too, so 2 is the least that shows a call failing for want of
  // memory.
  EXPECT_GT(refused, 1);
}
TEST(Plan, serves_several_callers_and_refused_memory) {
  expect_service(512, 1000);   // enough for several threads
  expect_service(1024, 1600);  // and for a way through the output
}

}  // namespace
}  // namespace qel::test
