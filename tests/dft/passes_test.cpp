// Transforms put together from single dimensions, planes and slabs, as a core library does it that
// shares them among its own threads.

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <vector>

#include "kernel_api/dft_passes.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

// Counts and steps go to many of these functions by address, so even a step of 1 needs an object.
constexpr int64_t one = 1;

// Gives the exports of both precisions the same names, so that each test is written once for its
// type C. The general template is empty, and using it with another type fails to compile.
template <class C>
struct Passes {};
// The letters r and c are pasted into the names of the exports: with s and c, real_forward stands
// for qel_dft_avx2_xscforward, with d and z for qel_dft_avx2_xdzforward.
#define PASSES(r, c, R, C)                                                              \
  template <>                                                                           \
  struct Passes<C> {                                                                    \
    static constexpr auto create = qel_dft_avx2_dfti_create_##r##cmd;                   \
    static constexpr auto create_real = qel_dft_avx2_dfti_create_##r##rmd;              \
    static constexpr auto forward = qel_dft_avx2_x##c##forward;                         \
    static constexpr auto forward_out = qel_dft_avx2_x##c##forward_out;                 \
    static constexpr auto backward = qel_dft_avx2_x##c##backward;                       \
    static constexpr auto backward_out = qel_dft_avx2_x##c##backward_out;               \
    static constexpr auto real_forward = qel_dft_avx2_x##r##c##forward;                 \
    static constexpr auto real_forward_out = qel_dft_avx2_x##r##c##forward_out;         \
    static constexpr auto half_backward = qel_dft_avx2_x##c##r##backward;               \
    static constexpr auto half_backward_out = qel_dft_avx2_x##c##r##backward_out;       \
    static constexpr auto packed_forward = qel_dft_avx2_x##r##forward;                  \
    static constexpr auto packed_forward_out = qel_dft_avx2_x##r##forward_out;          \
    static constexpr auto packed_backward = qel_dft_avx2_x##r##backward;                \
    static constexpr auto packed_backward_out = qel_dft_avx2_x##r##backward_out;        \
    static constexpr auto plane = qel_dft_avx2_x##c##dft2d;                             \
    static constexpr auto packed_plane = qel_dft_avx2_x##r##c##dft2d;                   \
    static constexpr auto from_packed_plane = qel_dft_avx2_x##c##r##dft2d;              \
    static constexpr auto real_plane = qel_dft_avx2_x##r##c##c##dft2d;                  \
    static constexpr auto from_real_plane = qel_dft_avx2_x##c##c##r##dft2d;             \
    static constexpr auto rows = qel_dft_avx2_##c##2_c_dft;                             \
    static constexpr auto rows_out = qel_dft_avx2_##c##2_c_out_dft;                     \
    static constexpr auto columns = qel_dft_avx2_##c##2_r_dft;                          \
    static constexpr auto packed_rows = qel_dft_avx2_##r##c##2_c_dft;                   \
    static constexpr auto real_rows = qel_dft_avx2_##r##r##c##2_c_out_dft;              \
    static constexpr auto from_packed_rows = qel_dft_avx2_##c##r##2_c_dft;              \
    static constexpr auto from_half_rows = qel_dft_avx2_##c##c##r##2_c_dft;             \
    static constexpr auto packed_columns = qel_dft_avx2_##r##c##2_r_dft;                \
    static constexpr auto packed_columns_too = qel_dft_avx2_##c##r##2_r_dft;            \
    static constexpr auto packed_columns_out = qel_dft_avx2_##c##r##2_r_out_dft;        \
    static constexpr auto half_columns_out = qel_dft_avx2_##c##c##r##2_r_out_dft;       \
    static constexpr auto slab_planes = qel_dft_avx2_##c##2_nd_par;                     \
    static constexpr auto slab_planes_out = qel_dft_avx2_##c##2_nd_out_par;             \
    static constexpr auto slab_lines = qel_dft_avx2_##c##1_nd_par;                      \
    static constexpr auto slab_lines_out = qel_dft_avx2_##c##1_nd_out_par;              \
    static constexpr auto real_slab_planes = qel_dft_avx2_##r##r##c##2_nd_out_par;      \
    static constexpr auto real_slab_lines = qel_dft_avx2_##r##r##c##1_nd_out_par;       \
    static constexpr auto half_slab_lines = qel_dft_avx2_##c##c##r##1_nd_out_par;       \
    static constexpr auto from_half_slab_planes = qel_dft_avx2_##c##c##r##2_nd_out_par; \
    static constexpr auto set_up = qel_dft_avx2_x##c##_init_data_1d_via_2d;             \
    static constexpr auto steps_1_2 = qel_dft_avx2_x##c##_4step_1_2;                    \
    static constexpr auto step_3 = qel_dft_avx2_x##c##_4step_3;                         \
    static constexpr auto scatter = qel_dft_avx2_scatter_##c##_##c;                     \
    static constexpr auto scale = qel_dft_avx2_dft_##c##r##scal;                        \
    static constexpr auto copy = qel_dft_avx2_dft_##c##copy;                            \
    static constexpr auto copy_reals = qel_dft_avx2_dft_##r##copy;                      \
  };
PASSES(s, c, float, ComplexFloat)
PASSES(d, z, double, ComplexDouble)

// A committed descriptor.
template <class C>
struct Committed {
  // The change must come between create and commit, as commit is what works from the
  // configuration. Failures are reported with EXPECT, because ASSERT returns from the function and
  // cannot be used in a constructor.
  template <class Change>
  Committed(std::vector<int64_t> lengths, bool real, Change change) {
    const auto create = real ? Passes<C>::create_real : Passes<C>::create;
    EXPECT_EQ(create(&d, lengths.size(), lengths.data(), nullptr), 0);
    change(d->config);
    EXPECT_EQ(d->methods->commit(d), 0);
  }
  ~Committed() { d->methods->destroy(d); }
  // Follows next k times from the node inside the descriptor. Node 0 belongs to the first length,
  // whose elements are neighbours in memory by default. k must be below the number of lengths, or
  // the walk runs off the chain.
  const DftNode* node(int k) const {
    const DftNode* n = &d->node;
    while (k--) n = n->next;
    return n;
  }
  DftDescriptor* d = nullptr;
};

// Two transforms by an export, whatever its arrays hold.
template <class R, class In, class Out>
int32_t transform_two(int32_t (*transform)(DftDescriptor*, In*, Out*, int64_t, void*),
                      DftDescriptor* d, Array<R>& in, Array<R>& out) {
  return transform(d, reinterpret_cast<In*>(in.data()), reinterpret_cast<Out*>(out.data()), 2,
                   nullptr);
}
// The form for exports that work in place. It takes a second array only to be called like the
// other one, and the type of the function pointer selects between the two.
template <class R>
int32_t transform_two(int32_t (*transform)(DftDescriptor*, R*, int64_t, void*), DftDescriptor* d,
                      Array<R>& data, Array<R>&) {
  return transform(d, data.data(), 2, nullptr);
}

// Equal up to roundings, and NaN where the other has it.
template <class T>
void expect_near(const Array<T>& found, const Array<T>& expected) {
  using R = Real<T>;
  ASSERT_EQ(found.size(), expected.size());
  const R* const a = reinterpret_cast<const R*>(found.data());
  const R* const b = reinterpret_cast<const R*>(expected.data());
  const R bound = 100 * std::numeric_limits<R>::epsilon();
  // Compares real by real and stops at the first difference. The bound is absolute, 1600 epsilon,
  // about 1.9e-4 in single precision. The comparison is negated so that a NaN fails it and gets to
  // the second test, which lets it pass only if both sides are NaN.
  for (int64_t i = 0; i < int64_t(found.size() * sizeof(T) / sizeof(R)); ++i)
    if (!(std::abs(a[i] - b[i]) <= bound * 16) && !(std::isnan(a[i]) && std::isnan(b[i])))
      return void(ADD_FAILURE() << "element " << i << " is " << a[i] << ", not " << b[i]);
}

template <class C>
struct DftPasses : testing::Test {
  template <class T>
  Array<T> random(int64_t n) {
    return Array<T>(n, numbers);
  }
  // What the compute pointers of the descriptor give.
  template <class Out, class In>
  static Array<Out> computed(const Committed<C>& c, bool forward, Array<In> in, int64_t size) {
    // in is a copy, so a transform that writes to its input leaves the caller's numbers alone.
    // Elements of out that the transform does not write keep the NaN that a new Array starts with,
    // and expect_near then asks for NaN there too.
    Array<Out> out(size);
    const auto compute = forward ? c.d->compute_forward : c.d->compute_backward;
    EXPECT_EQ(compute(c.d, in.data(), out.data(), nullptr, nullptr), 0);
    return out;
  }
  static void apart(DftConfig& c) { c.placement = DFT_OUT_OF_PLACE; }
  Random numbers;
  // Starts at a value other than 0, so that a test finds 0 only if a call has stored it.
  int32_t status = -1;
};
TYPED_TEST_SUITE(DftPasses, ComplexPrecisions);

// The base class depends on the template argument, so its members need this-> to be found. The
// reference lets the tests write just status.
#define FOR_PRECISION                 \
  using C = TypeParam;                \
  using R [[maybe_unused]] = Real<C>; \
  using P = Passes<C>;                \
  [[maybe_unused]] int32_t& status = this->status;

TYPED_TEST(DftPasses, put_complex_planes_together) {
  FOR_PRECISION
  const Committed<C> c({6, 5}, false, this->apart);
  Array<C> x = this->template random<C>(30);
  const Array<C> expected = this->template computed<C>(c, true, x, 30);
  const DftNode *const first = c.node(0), *const second = c.node(1);
  const int64_t two = 2, three = 3, four = 4, five = 5, six = 6, twelve = 12, all = 30;

  // Five rows of 6 are split into 2 and 3, the second share starting at element 2 * 6 = 12. The
  // six columns are split into 2 and 4. A column crosses all rows, so both shares of the rows must
  // be done before the first columns.
  Array<C> y = x;  // in two shares
  P::rows(y.data(), &one, &six, &two, first->forward, first, &status, nullptr);
  EXPECT_EQ(status, 0);
  P::rows(y.data() + 12, &one, &six, &three, first->forward, first, &status, nullptr);
  P::columns(y.data(), &one, &six, &two, second->forward, first, &status, nullptr);
  P::columns(y.data() + 2, &one, &six, &four, second->forward, first, &status, nullptr);
  EXPECT_EQ(status, 0);
  expect_near(y, expected);

  // Element i of the plane lies at 2 * i: rows have step 2 and distance 12, and the last element
  // is at 4 * 12 + 5 * 2 = 58, hence 59 places. The copy at the end closes the gaps for the
  // comparison.
  Array<C> wide(59), narrow(30);  // every second element
  P::rows_out(x.data(), wide.data(), &one, &six, &two, &twelve, &five, first->forward, first,
              &status, nullptr);
  EXPECT_EQ(status, 0);
  P::columns(wide.data(), &two, &twelve, &six, second->forward, first, &status, nullptr);
  P::copy(&all, wide.data(), &two, narrow.data(), &one);
  expect_near(narrow, expected);

  y = x;
  EXPECT_EQ(P::plane(y.data(), &one, &six, first->forward, second->forward, first, nullptr), 0);
  expect_near(y, expected);

  // This kernel only reports an error. The plane must hand on its 7 and stop: had it gone on to
  // the columns, y would no longer equal x.
  const DftNode::Kernel fails = [](auto...) { return 7; };
  y = x;
  EXPECT_EQ(P::plane(y.data(), &one, &six, fails, second->forward, first, nullptr), 7);
  EXPECT_TRUE(y == x);
}

TYPED_TEST(DftPasses, put_volumes_together_from_slabs) {
  FOR_PRECISION
  const Committed<C> c({4, 3, 5}, false, this->apart);
  const DftNode *const first = c.node(0), *const last = c.node(2);
  const DftNode::Kernel rows = first->forward, columns = c.node(1)->forward;
  Array<C> x = this->template random<C>(60);
  const Array<C> expected = this->template computed<C>(c, true, x, 60);
  const int64_t two = 2, three = 3;
  for (const bool in_place : {true, false}) {
    Array<C> y = in_place ? x : Array<C>(60);
    // A plane has 4 * 3 = 12 elements, so the share that begins with plane 2 starts at element 24.
    // Both shares must be done before the lines, which run across all five planes.
    const auto planes = [&](int64_t from, const int64_t& count) {
      const int64_t at = 12 * from;
      EXPECT_EQ(in_place ? P::slab_planes(y.data() + at, &count, rows, columns, first, nullptr)
                         : P::slab_planes_out(x.data() + at, y.data() + at, &count, rows, columns,
                                              first, nullptr),
                0);
    };
    planes(0, two), planes(2, three);
    // Either way the lines work within y, which holds the transformed planes by then. The first
    // share is row 0 of each plane, the second starts at element 4 and takes rows 1 and 2, so that
    // together they cover the 12 lines of length 5.
    const auto lines =
        in_place ? P::slab_lines : P::slab_lines_out;  // shares of the dimension before
    EXPECT_EQ(lines(y.data(), &one, &two, first, last->forward, last, nullptr), 0);
    EXPECT_EQ(lines(y.data() + 4, &two, &two, first, last->forward, last, nullptr), 0);
    expect_near(y, expected);
  }
}

TYPED_TEST(DftPasses, put_real_volumes_together_from_slabs) {
  FOR_PRECISION
  const Committed<C> c({6, 3, 4}, true, [](DftConfig& config) {
    config.placement = DFT_OUT_OF_PLACE;
    // A row of 6 reals becomes 6 / 2 + 1 = 4 complex numbers, so the rows of the spectrum are 4
    // apart and its planes 3 * 4 = 12, while those of the reals stay at 6 and 18. A share that
    // starts with plane 2 therefore moves by 36 reals in x and 24 complex numbers in y.
    config.dims[1].output_stride = 4, config.dims[2].output_stride = 12;
  });
  const DftNode *const first = c.node(0), *const last = c.node(2);
  Array<R> x = this->template random<R>(72);
  const Array<C> expected = this->template computed<C>(c, true, x, 48);
  const int64_t two = 2, three = 3;
  Array<C> y(48);
  for (const int64_t at : {0, 2})
    EXPECT_EQ(P::real_slab_planes(x.data() + 18 * at, y.data() + 12 * at, &two, nullptr, nullptr,
                                  first, nullptr),
              0);
  // All three rows of each plane go in one share here, and the lines along the last dimension are
  // transformed within y.
  EXPECT_EQ(P::real_slab_lines(y.data(), &three, &two, first, last->forward, last, nullptr), 0);
  expect_near(y, expected);

  // Backward the steps of the input are those of the spectrum.
  const Committed<C> b({6, 3, 4}, true, [](DftConfig& config) {
    config.placement = DFT_OUT_OF_PLACE;
    config.dims[1].input_stride = 4, config.dims[2].input_stride = 12;
  });
  Array<C> middle(48);
  Array<R> z(72);
  // Backward the order is turned round: first the lines across the planes, from y to middle, then
  // the planes, which end in reals. The planes come last because only their rows turn half spectra
  // into reals.
  EXPECT_EQ(P::half_slab_lines(y.data(), middle.data(), &three, &two, b.node(2)->backward,
                               b.node(0), b.node(2), nullptr),
            0);
  for (const int64_t at : {0, 2})
    EXPECT_EQ(P::from_half_slab_planes(middle.data() + 12 * at, z.data() + 18 * at, &two, b.d,
                                       b.node(2), nullptr),
              0);
  // Nothing is scaled on the way, so going there and back multiplies by 6 * 3 * 4 = 72.
  for (R& value : x) value *= 72;
  expect_near(z, x);

  // In place, the values stay where rows have room for them.
  const Committed<C> same({6, 3, 4}, true, [](DftConfig& config) {
    config.dims[1].input_stride = 4, config.dims[2].input_stride = 12;
    // The same memory counted in reals: 4 complex numbers are 8 reals and 12 are 24. Six reals
    // fill a row and two places stay free.
    config.dims[1].output_stride = 8, config.dims[2].output_stride = 24;
  });
  EXPECT_EQ(P::half_slab_lines(y.data(), y.data(), &three, &two, same.node(2)->backward,
                               same.node(0), same.node(2), nullptr),
            0);
  R* const reals = reinterpret_cast<R*>(y.data());
  for (const int64_t at : {0, 2})
    EXPECT_EQ(P::from_half_slab_planes(y.data() + 12 * at, reals + 24 * at, &two, same.d,
                                       same.node(2), nullptr),
              0);
  // Collects the reals from rows that are 8 apart: i = 20 is element 2 of row 3 and lies at 3 * 8
  // + 2 = 26.
  for (int64_t i = 0; i < 72; ++i) z[i] = reals[i / 6 * 8 + i % 6];
  expect_near(z, x);
}

TYPED_TEST(DftPasses, put_real_planes_together) {
  FOR_PRECISION
  const Committed<C> c({6, 5}, true, [](DftConfig& config) {
    // Six reals give 4 complex results, so a row of the output takes 4 places and the five rows
    // 20.
    config.placement = DFT_OUT_OF_PLACE, config.dims[1].output_stride = 4;
  });
  Array<R> x = this->template random<R>(30), z(30);
  const Array<C> expected = this->template computed<C>(c, true, x, 20);
  const DftNode *const first = c.node(0), *const second = c.node(1);
  const int64_t four = 4, five = 5, six = 6;
  Array<C> y(20);
  // The steps come in pairs, first 1 and 6 for the reals, then 1 and 4 for the complex results.
  // The columns that follow are complex in and out, so they run in place on the 4 columns of y.
  P::real_rows(x.data(), y.data(), &one, &six, &one, &four, &five, first->real_forward, first,
               &status, nullptr);
  EXPECT_EQ(status, 0);
  P::columns(y.data(), &one, &four, &four, second->forward, first, &status, nullptr);
  expect_near(y, expected);
  EXPECT_EQ(P::real_plane(x.data(), y.data(), &one, &six, &one, &four, c.d, nullptr), 0);
  expect_near(y, expected);
  EXPECT_EQ(P::from_real_plane(y.data(), z.data(), &one, &four, &one, &six, c.d, nullptr), 0);
  // The backward plane starts from the spectrum just computed, and the round trip multiplies by 6
  // * 5 = 30.
  for (R& value : x) value *= 30;
  expect_near(z, x);
}

// The rows, and the columns that are neither the first nor the middle one.
TYPED_TEST(DftPasses, serve_packed_planes) {
  FOR_PRECISION
  const Committed<C> c({7, 4}, true, [](DftConfig& config) {
    config.placement = DFT_OUT_OF_PLACE, config.conjugate_even_storage = DFT_PACKED_REALS;
    // In this format 7 reals give again 7: the real first result and three complex ones as pairs.
    // Input and output thus have the same 28 places.
    config.packed_format = DFT_PACK;
  });
  Array<R> x = this->template random<R>(28), y(28), z(28);
  const Array<R> expected = this->template computed<R>(c, true, x, 28);
  const DftNode *const first = c.node(0), *const second = c.node(1);
  const int64_t three = 3, four = 4, seven = 7;
  EXPECT_EQ(P::packed_plane(x.data(), y.data(), &one, &seven, &one, &seven, c.d, nullptr), 0);
  expect_near(y, expected);
  EXPECT_EQ(P::from_packed_plane(y.data(), z.data(), &one, &seven, &one, &seven, c.d, nullptr), 0);
  Array<R> scaled = x;
  for (R& value : scaled) value *= 28;
  expect_near(z, scaled);

  z = x;
  P::packed_rows(z.data(), &one, &seven, &four, first->real_forward, first, &status, nullptr);
  EXPECT_EQ(status, 0);
  const Array<R> rows = z;
  // The three complex columns start at place 1, behind the real first result. The distance between
  // rows is counted in reals, while the number of columns counts pairs.
  P::packed_columns(z.data() + 1, &one, &seven, &three, second->forward, first, &status, nullptr);
  EXPECT_EQ(status, 0);
  // y holds the finished plane. Its column 0 is overwritten with that of z, at places 0, 7, 14 and
  // 21, so the comparison is about the other columns alone.
  for (int64_t j = 0; j < 28; j += 7) y[j] = z[j];  // the reals of column 0 are not packed yet
  expect_near(z, y);
  // From here the complex columns go backward in place, forward to y and backward to z again. This
  // form of the calls must undo what the others did, and the last two take no steps as arguments.
  P::packed_columns_too(z.data() + 1, &one, &seven, &three, second->backward, first, &status,
                        nullptr);
  P::packed_columns_out(z.data() + 1, y.data() + 1, &three, second->forward, first, &status,
                        nullptr);
  P::packed_columns_out(y.data() + 1, z.data() + 1, &three, second->backward, first, &status,
                        nullptr);
  // Two backward passes over columns of length 4 have multiplied the pairs by 4 * 4 = 16. Column 0
  // took no part and keeps its values.
  for (int64_t i = 0; i < 28; ++i) z[i] /= i % 7 ? 16 : 1;
  expect_near(z, rows);
  P::from_packed_rows(z.data(), &one, &seven, &four, first->real_backward, first, &status, nullptr);
  // The rows alone are left to undo, so the factor is their length, 7, and not 28.
  for (int64_t i = 0; i < 28; ++i) z[i] /= 7;
  expect_near(z, x);

  // In this format a zero follows the first value, and a row has room for two more. Here all places
  // have gaps between them.
  const Committed<C> longer({7, 4}, true, [](DftConfig& config) {
    config.placement = DFT_OUT_OF_PLACE, config.conjugate_even_storage = DFT_PACKED_REALS;
    config.packed_format = DFT_CCS, config.dims[1].output_stride = 9;
  });
  const int64_t two = 2, eighteen = 18;
  const DftNode* const row = longer.node(0);
  // Rows of 9 places with step 2 are 18 apart, and the last place is at 3 * 18 + 8 * 2 = 70, hence
  // 71 elements.
  Array<R> wide(71), line(9), found(9);
  for (int64_t i = 0; i < 28; ++i) wide[i / 7 * 18 + i % 7 * 2] = x[i];
  P::packed_rows(wide.data(), &two, &eighteen, &four, row->real_forward, row, &status, nullptr);
  EXPECT_EQ(status, 0);
  for (int64_t j = 0; j < 4; ++j) {
    // The kernel on one row without gaps gives the expected places. A length of 7 fills 8 of them
    // in this format, so the ninth stays NaN in both arrays, which shows that it was not written.
    row->real_forward(&x[7 * j], line.data(), row, nullptr);
    for (int64_t i = 0; i < 9; ++i) found[i] = wide[18 * j + 2 * i];
    expect_near(found, line);
  }
}

// Half a spectrum in rows of reals: its columns go out as pairs of real ones.
TYPED_TEST(DftPasses, serve_rows_and_columns_of_half_spectra) {
  FOR_PRECISION
  const Committed<C> c({7, 4}, true, [](DftConfig& config) {
    config.placement = DFT_OUT_OF_PLACE;
    // Both strides describe the same layout: 4 complex numbers on the input side are 8 reals on
    // the output side. That is why z can be read as complex again and compared with y.
    config.dims[1].input_stride = 4, config.dims[1].output_stride = 8;
  });
  const DftNode *const first = c.node(0), *const second = c.node(1);
  const int64_t two = 2, four = 4, sixteen = 16;
  Array<C> x = this->template random<C>(16), y = x, z(16);
  P::half_columns_out(x.data(), reinterpret_cast<R*>(z.data()), &four, second->backward, first,
                      &status, nullptr);
  EXPECT_EQ(status, 0);
  // The plain complex columns, in place on a copy of x, serve as the reference for the pairs of
  // reals.
  P::columns(y.data(), &one, &four, &four, second->backward, first, &status, nullptr);
  expect_near(z, y);

  // Each row by itself, with gaps between its reals.
  Array<R> wide(63);
  // Spreads the 8 reals of each row to every second place, so rows are 16 apart. The last value
  // lands at 2 * 31 = 62, the end of the 63 places.
  for (int64_t i = 0; i < 32; ++i) wide[2 * i] = reinterpret_cast<R*>(y.data())[i];
  P::from_half_rows(wide.data(), &two, &sixteen, &four, first->real_backward, first, &status,
                    nullptr);
  EXPECT_EQ(status, 0);
  for (int64_t row = 0; row < 4; ++row) {
    // A row of 4 complex numbers gives 7 reals, so the eighth place of each row is left out of the
    // comparison.
    Array<R> expected(7), found(7);
    first->real_backward(y.data() + 4 * row, expected.data(), first, nullptr);
    for (int64_t i = 0; i < 7; ++i) found[i] = wide[16 * row + 2 * i];
    expect_near(found, expected);
  }
}

// As many transforms as are asked for, whatever the commit was for.
TYPED_TEST(DftPasses, transform_any_number) {
  // The batch is set up for 2 transforms at distance 9. Each uses 8 elements and leaves one as a
  // gap, so the 27 elements have room for three, one more than the commit asked for.
  FOR_PRECISION
  const Committed<C> c({8}, false, [](DftConfig& config) { config.batch = {2, 9, 9}; });
  Array<C> x = this->template random<C>(27);
  for (const int64_t count : {-1, 0, 1, 3}) {
    Array<C> y = x, expected = x, z(27);
    // The reference runs the kernel once for each transform. For -1 and 0 this loop does not run,
    // and the exports must return 0 and leave y as it was.
    for (int64_t t = 0; t < count; ++t)
      c.node(0)->forward(&x[9 * t], &expected[9 * t], c.node(0), nullptr);
    EXPECT_EQ(P::forward(c.d, y.data(), count, nullptr), 0);
    expect_near(y, expected);
    EXPECT_EQ(P::backward_out(c.d, y.data(), z.data(), count, nullptr), 0);
    for (int64_t i = 0; i < 27; ++i) {
      // Just the first count groups of 9 are written, and in each the first 8 elements. With count
      // = 1, elements 0 to 7 hold 8 times the input, while the gap at 8 and the rest of z must
      // still be poison.
      const bool is_written = i < 9 * count && i % 9 < 8;
      expected[i] = is_written ? C{8 * x[i].re, 8 * x[i].im} : poison<C>();
    }
    expect_near(z, expected);
  }

  // In place the steps of the input count on both sides, whatever else is set.
  const Committed<C> same({8}, false, [](DftConfig& config) {
    // These output steps would put the results elsewhere, but the descriptor is in place by
    // default. Even backward_out must then write with the step 1 and distance 9 of the input.
    config.dims[0].output_stride = 2, config.batch = {2, 9, 1};
  });
  Array<C> y(17), z = x;
  EXPECT_EQ(P::backward_out(same.d, x.data(), y.data(), 2, nullptr), 0);
  EXPECT_EQ(P::backward(same.d, z.data(), 2, nullptr), 0);
  // Two transforms of 8 at distance 9 end at element 16. Element 8 is the gap between them, which
  // y never received and z still has from x.
  for (int64_t i = 0; i < 17; ++i) EXPECT_TRUE(i == 8 || same_bits(y[i], z[i])) << i;

  const Committed<C> r({6}, true, [](DftConfig& config) {
    config.placement = DFT_OUT_OF_PLACE, config.conjugate_even_storage = DFT_PACKED_REALS;
    // Six reals need 8 places in this format, hence a distance of 8. The commit is for one
    // transform, and two are asked for below.
    config.packed_format = DFT_CCS, config.batch = {1, 8, 8};
  });
  Array<R> reals = this->template random<R>(14), packed(16);
  EXPECT_EQ(P::packed_forward_out(r.d, reals.data(), packed.data(), 2, nullptr), 0);
  EXPECT_EQ(P::packed_backward(r.d, packed.data(), 2, nullptr), 0);
  for (int64_t i = 0; i < 14; ++i)
    EXPECT_TRUE(i % 8 > 5 || std::abs(packed[i] - 6 * reals[i]) < 1e-5) << i;
}

// Packed spectra and complex ones, in place and apart.
TYPED_TEST(DftPasses, transform_real_lines_there_and_back) {
  FOR_PRECISION
  const auto check = [&](DftCode storage, int64_t distance, auto forward, auto forward_out,
                         auto backward, auto backward_out) {
    const Committed<C> c({6}, true, [=](DftConfig& config) {
      config.placement = DFT_OUT_OF_PLACE;
      config.conjugate_even_storage = storage, config.packed_format = DFT_CCS;
      // Forward and backward name the domain and not the direction of a call, so one descriptor
      // serves both ways without swapping its steps. The reals are 8 apart, the spectra distance
      // elements of their own type.
      config.dims[0].forward_stride = config.dims[0].backward_stride = 1;
      config.batch = {2, 0, 0, 8, distance};
    });
    const Array<R> x = this->template random<R>(16);
    const Array<R> expected = this->template computed<R>(c, true, x, 16);
    // Each export gets its own copy, because x is needed unchanged for the comparison after the
    // round trip.
    Array<R> same = x, from = x, to(16), back(16);
    EXPECT_EQ(transform_two(forward, c.d, same, same), 0);
    expect_near(same, expected);
    EXPECT_EQ(transform_two(forward_out, c.d, from, to), 0);
    expect_near(to, expected);
    EXPECT_EQ(transform_two(backward, c.d, same, same), 0);
    EXPECT_EQ(transform_two(backward_out, c.d, to, back), 0);
    for (int64_t i = 0; i < 16; ++i) {
      // Six reals use the first 6 of 8 places. The other two are room that only the spectrum needs
      // and hold no reals after the way back.
      if (i % 8 > 5) continue;
      EXPECT_NEAR(same[i], 6 * x[i], 1e-5) << i;
      EXPECT_NEAR(back[i], 6 * x[i], 1e-5) << i;
    }
  };
  // The two layouts take the same room: 8 packed reals are as long as 4 complex numbers, so the
  // checks on 16 reals hold for both.
  check(DFT_PACKED_REALS, 8, P::packed_forward, P::packed_forward_out, P::packed_backward,
        P::packed_backward_out);
  check(DFT_COMPLEX_ELEMENTS, 4, P::real_forward, P::real_forward_out, P::half_backward,
        P::half_backward_out);
}

// Separate parts are given by the address of both pointers.
TYPED_TEST(DftPasses, serve_separate_parts) {
  FOR_PRECISION
  const Committed<C> c({8}, false, [](DftConfig& config) {
    config.complex_storage = DFT_SEPARATE_PARTS, config.batch = {2, 8, 8};
  });
  // The first 16 reals are the real parts of both transforms and the last 16 the imaginary parts,
  // so the second transform begins at places 8 and 24.
  Array<R> x = this->template random<R>(32), expected = x, same = x, out(32);
  // The compute pointer takes the two parts as separate arguments. The exports have a single
  // argument for each side, so they get an array of the two pointers instead.
  EXPECT_EQ(c.d->compute_forward(c.d, &expected[0], &expected[16], nullptr, nullptr), 0);
  R *from[] = {&x[0], &x[16]}, *both[] = {&same[0], &same[16]}, *to[] = {&out[0], &out[16]};
  EXPECT_EQ(P::forward(c.d, both, 2, nullptr), 0);
  expect_near(same, expected);
  EXPECT_EQ(P::forward_out(c.d, from, to, 2, nullptr), 0);
  expect_near(out, expected);
  // The kernel of the node also takes both parts through one argument, and handles one line per
  // call.
  for (const int64_t at : {0, 8}) {
    R* line[] = {&x[at], &x[16 + at]};
    EXPECT_EQ(c.node(0)->forward(line, line, c.node(0), nullptr), 0);
  }
  expect_near(x, expected);
}

// From the given elements on, ahead or back.
TYPED_TEST(DftPasses, copy_by_any_step) {
  FOR_PRECISION
  const int64_t none = 0, two = 2, three = 3, back = -1;
  const auto check = [&](auto copy, auto x) {
    auto y = x;
    // The pointer names the first element read, whatever the sign of the step: x[2], x[1], x[0] go
    // to y[0], y[2], y[4].
    copy(&three, &x[2], &back, &y[0], &two);
    for (const int i : {0, 1, 2}) EXPECT_TRUE(same_bits(y[2 * i], x[2 - i])) << i;
    const auto before = y;
    // A step of 0 on either side means that nothing is copied. The first call would otherwise
    // repeat x[0] over y[0] to y[2], and the second would end with x[2] replaced by x[0] + nothing
    // more than a single write to y[0].
    copy(&three, &x[0], &none, &y[0], &one);
    copy(&three, &x[0], &one, &y[0], &none);
    EXPECT_TRUE(y == before);
  };
  check(P::copy, this->template random<C>(5));
  check(P::copy_reals, this->template random<R>(5));
}

TYPED_TEST(DftPasses, transform_long_lines_as_planes) {
  FOR_PRECISION
  for (const bool avoids : {false, true})
    for (const DftCode placement : {DFT_IN_PLACE, DFT_OUT_OF_PLACE}) {
      const Committed<C> c({24}, false, [=](DftConfig& config) {
        config.placement = placement;
        if (avoids) config.workspace = DFT_WORKSPACE_AVOIDED;
      });
      status = 1;
      // Refuses a later allocation in each round, for as long as set_up answers 1. The loop ends
      // with the first other answer, which must be 0.
      for (int64_t n = 1; status == 1; ++n) {
        ASSERT_EQ(c.d->methods->commit(c.d), 0);  // a refusal may have undone it
        const RefuseAllocation once(n);
        status = P::set_up(&c.d->node, c.d);
      }
      ASSERT_EQ(status, 0);
      // The 24 elements are treated as a plane of 3 by 8: transforms of length 3 and factors in
      // steps_1_2, then transforms of length 8.
      const DftFourStep& plan = *c.d->node.four_step;
      ASSERT_EQ(plan.p, 3);
      ASSERT_EQ(plan.q, 8);
      Array<C> x = this->template random<C>(24), expected(24), result(24);
      c.node(0)->forward(x.data(), expected.data(), c.node(0), nullptr);
      const auto steps = [&](C* data, C* target) {
        return P::steps_1_2(c.d, 3, 8, data, target, plan.inner_p->forward, 8, nullptr, &plan, 0,
                            1);
      };
      if (avoids) {
        if (placement == DFT_IN_PLACE) {
          // In place, steps_1_2 expects its input transposed already: element i = 10, in row 1 and
          // column 2, goes to 1 + 2 * 3 = 7. Out of place, it is given x in its natural order.
          for (int64_t i = 0; i < 24; ++i) result[i / 8 + i % 8 * 3] = x[i];
          EXPECT_EQ(steps(result.data(), nullptr), 0);
        } else {
          EXPECT_EQ(steps(x.data(), result.data()), 0);
        }
        // The last argument is the scale, so the results come out doubled here, as the other
        // branch gets them from a call of its own.
        EXPECT_EQ(P::step_3(result.data(), 3, 8, plan.ld_q, plan.inner_q->forward, 3, plan.inner_q,
                            nullptr, 2),
                  0);
      } else {
        // With a buffer the steps are separate: three rows, ld_q apart, are transformed in place,
        // then scatter transposes them to their final order. Element 2 of row 1 becomes result 2 *
        // 3 + 1 = 7.
        Array<C> buffer(3 * plan.ld_q);
        EXPECT_EQ(steps(x.data(), buffer.data()), 0);
        for (int64_t k = 0; k < 3; ++k)
          plan.inner_q->forward(&buffer[k * plan.ld_q], &buffer[k * plan.ld_q], plan.inner_q,
                                nullptr);
        P::scatter(8, 3, buffer.data(), plan.ld_q, result.data(), 3, 1);
        const int64_t n = 24;
        const R scale = 2;
        P::scale(&n, &scale, result.data(), &one);
      }
      for (C& value : expected) value = {2 * value.re, 2 * value.im};
      expect_near(result, expected);
    }
  // In these five lengths p is the largest divisor up to the square root: 1000 is split into 25 *
  // 40 and 2048 into 32 * 64. It is no general rule, as 24 was split into 3 * 8 above and not 4 *
  // 6.
  const struct {
    int64_t n, p;
  } lengths[] = {{1 << 10, 32}, {1 << 11, 32}, {3 << 12, 96}, {2 * 97, 2}, {1000, 25}};
  for (const auto& l : lengths) {
    const Committed<C> c({l.n}, false, [](DftConfig&) {});
    EXPECT_EQ(P::set_up(&c.d->node, c.d), 0);
    EXPECT_EQ(c.d->node.four_step->p, l.p) << l.n;
  }
  // A prime length has no two factors to make a plane of, so set_up must refuse it with a code of
  // its own, different from the 1 of a refused allocation.
  const Committed<C> prime({101}, false, [](DftConfig&) {});
  EXPECT_EQ(P::set_up(&prime.d->node, prime.d), 102);
}

}  // namespace
}  // namespace qel::test
