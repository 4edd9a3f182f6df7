// The record, its settings, its memory and its report.

#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <cstring>
#include <functional>
#include <string>
#include <vector>

#include "core_api/verbose.hpp"
#include "kernel_api/dft_passes.hpp"
#include "tests/support/arrays.hpp"
#include "tests/support/core.hpp"

namespace qel::test {
namespace {

using Steps = std::vector<int64_t>;

// A descriptor that goes with its scope.
struct Descriptor {
  explicit Descriptor(Steps lengths, DftCode domain = DFT_COMPLEX) {
    // Both creators take any rank, so a single length comes through here too. The domain is fixed
    // at creation, while tests change other settings afterwards in the config.
    const auto create =
        domain == DFT_REAL ? qel_dft_avx2_dfti_create_drmd : qel_dft_avx2_dfti_create_dcmd;
    EXPECT_EQ(create(&d, lengths.size(), lengths.data(), nullptr), 0);
  }
  ~Descriptor() { d->methods->destroy(d); }
  DftDescriptor* operator->() const { return d; }
  const DftMethods& does() const { return *d->methods; }
  // Checks on the way that the status and the two compute pointers agree: both are set in a
  // committed descriptor, and at least one is missing in any other.
  bool is_committed() const {
    EXPECT_EQ(d->status == DFT_COMMITTED, d->compute_forward && d->compute_backward);
    return d->status == DFT_COMMITTED;
  }
  DftDescriptor* d = nullptr;
};

TEST(Descriptor, begins_with_dense_steps_and_defaults) {
  const Descriptor d({4, 5, 6});
  const DftMethods& m = d.does();
  // Strides take one entry more than the rank, since the first is an offset. The first dimension
  // is the densest: lengths 4, 5, 6 give the steps 1, 4 and 4 * 5 = 20.
  int64_t rank, count, lengths[3], input[4], output[4];
  m.get_rank(d.d, &rank), m.get_count(d.d, &count), m.get_lengths(d.d, lengths);
  m.get_input_strides(d.d, input), m.get_output_strides(d.d, output);
  EXPECT_EQ(rank, 3);
  EXPECT_EQ(count, 1);
  EXPECT_EQ(Steps(lengths, lengths + 3), (Steps{4, 5, 6}));
  EXPECT_EQ(Steps(input, input + 4), (Steps{0, 1, 4, 20}));
  EXPECT_EQ(Steps(output, output + 4), (Steps{0, 1, 4, 20}));
  EXPECT_FALSE(d.is_committed());
}

TEST(Descriptor, refuses_lengths_that_cannot_be) {
  // Seven dimensions are accepted and eight are not. The two large lengths are valid by
  // themselves, but their product 2^63 is one more than int64_t can hold.
  const struct {
    Steps lengths;
    int32_t status;
  } cases[] = {
      {{}, 3},         {{0}, 3}, {{4, -1}, 3}, {Steps(8, 2), 6}, {{1ll << 40, 1ll << 23}, 3},
      {Steps(7, 2), 0}};
  for (const auto& c : cases) {
    // The handle starts at a mark of our own, which shows that a refused creation leaves it
    // untouched. Only a handle that has moved may be destroyed.
    DftDescriptor mark, *handle = &mark;
    EXPECT_EQ(qel_dft_avx2_dfti_create_scmd(&handle, c.lengths.size(), c.lengths.data(), nullptr),
              c.status);
    EXPECT_EQ(handle == &mark, c.status != 0);
    if (handle != &mark) handle->methods->destroy(handle);
  }
}

// What changes something asks for a new commit, an equal value does not.
TEST(Descriptor, uncommits_when_a_setting_changes) {
  const Descriptor d({8, 4});
  const DftMethods& m = d.does();
  const auto strides = [&](DftMethods::SetAll set, Steps value) {
    // The closure keeps its own copy of the steps, because the argument is gone when the table
    // below is worked through. The descriptor is taken by reference and has to outlive the table.
    return [=, &d] { return set(d.d, value.data()); };
  };
  const auto batch = [&](DftMethods::Set set, int64_t value) {
    return [=, &d] { return set(d.d, value); };
  };
  const auto scale = [&](double value, uint32_t which) {
    return [=, &m, &d] { return m.set_scale(d.d, value, which); };
  };
  // The rows build on each other and must stay in order: "equal distance" is equal only because
  // the row before it has set 50. The first row repeats the defaults for lengths 8 and 4. A NaN
  // differs even from itself, so setting it again costs the commit once more. A refused value
  // changes nothing and keeps the commit, and so does a thread limit.
  const struct {
    const char* name;
    std::function<int32_t()> set;
    int32_t status;
    bool keeps;
  } steps[] = {
      {"equal strides", strides(m.set_input_strides, {0, 1, 8}), 0, true},
      {"another stride", strides(m.set_input_strides, {0, 1, 9}), 0, false},
      {"another offset", strides(m.set_output_strides, {1, 1, 8}), 0, false},
      {"distance", batch(m.set_input_distance, 50), 0, false},
      {"equal distance", batch(m.set_input_distance, 50), 0, true},
      {"count", batch(m.set_count, 3), 0, false},
      {"equal count", batch(m.set_count, 3), 0, true},
      {"no count", batch(m.set_count, 0), 3, true},
      {"negative count", batch(m.set_count, -2), 3, true},
      {"scale", scale(0.5, 4), 0, false},
      {"equal scale", scale(0.5, 4), 0, true},
      {"no scale", scale(2, 6), 3, true},
      {"NaN scale", scale(NAN, 5), 0, false},
      {"the same NaN", scale(NAN, 5), 0, false},
      {"thread limit", batch(m.set_thread_limit, 2), 0, true},
      {"negative thread limit", batch(m.set_thread_limit, -1), 3, true},
      {"domain strides", strides(m.set_forward_strides, {0, 1, 8}), 0, false},
  };
  for (const auto& step : steps) {
    // A commit before each step makes sure that a lost one is due to this step alone.
    ASSERT_EQ(m.commit(d.d), 0) << step.name;
    ASSERT_TRUE(d.is_committed()) << step.name;
    EXPECT_EQ(step.set(), step.status) << step.name;
    EXPECT_EQ(d.is_committed(), step.keeps) << step.name;
  }
  // The last row has set the forward strides, and the loop ended before another commit could meet
  // them.
  EXPECT_EQ(m.commit(d.d), 3) << "forward strides without backward ones";
  EXPECT_FALSE(d.is_committed());
}

TEST(Descriptor, says_what_cannot_be_served) {
  // In place, a real row of 8 has 8 / 2 + 1 = 5 complex results, which fill 10 reals. The default
  // step of 8 to the next row is therefore too short, while 10 reals and 5 complex numbers fit,
  // whichever side is the input. A stride of 0 is refused only where it would be used: not for a
  // single element, nor for the output of a transform in place.
  const struct {
    const char* name;
    DftCode domain;
    Steps lengths;
    void (*change)(DftConfig&);
    int32_t status;
  } cases[] = {
      {"placement", DFT_COMPLEX, {8}, [](DftConfig& c) { c.placement = 45; }, 3},
      {"storage", DFT_COMPLEX, {8}, [](DftConfig& c) { c.complex_storage = 40; }, 3},
      {"more dimensions than a record has",
       DFT_COMPLEX,
       {8},
       [](DftConfig& c) { c.rank = 1 << 30; },
       3},
      {"an order that results may have",
       DFT_COMPLEX,
       {8},
       [](DftConfig& c) { c.ordering = 49; },
       0},
      {"stride 0", DFT_COMPLEX, {8}, [](DftConfig& c) { c.dims[0].input_stride = 0; }, 3},
      {"stride 0 of one element",
       DFT_COMPLEX,
       {1},
       [](DftConfig& c) { c.dims[0].input_stride = 0; },
       0},
      {"output stride 0 in place",
       DFT_COMPLEX,
       {8},
       [](DftConfig& c) { c.dims[0].output_stride = 0; },
       0},
      {"distance 0", DFT_COMPLEX, {8}, [](DftConfig& c) { c.batch.length = 2; }, 3},
      {"real rows without room", DFT_REAL, {8, 4}, [](DftConfig&) {}, 3},
      {"real rows with room",
       DFT_REAL,
       {8, 4},
       [](DftConfig& c) { c.dims[1].input_stride = 10, c.dims[1].output_stride = 5; },
       0},
      {"the same for backward",
       DFT_REAL,
       {8, 4},
       [](DftConfig& c) { c.dims[1].input_stride = 5, c.dims[1].output_stride = 10; },
       0},
      {"packed without a format",
       DFT_REAL,
       {8},
       [](DftConfig& c) { c.conjugate_even_storage = 40; },
       6},
      {"packed volume",
       DFT_REAL,
       {8, 4, 2},
       [](DftConfig& c) { c.conjugate_even_storage = 40, c.packed_format = 55; },
       6},
  };
  for (const auto& c : cases) {
    const Descriptor d(c.lengths, c.domain);
    // Written straight into the config, past the setters, so it is the commit that has to find
    // what is wrong.
    c.change(d->config);
    EXPECT_EQ(d.does().commit(d.d), c.status) << c.name;
    EXPECT_EQ(d.is_committed(), c.status == 0) << c.name;
  }
}

// `usual` has the length 8, or the lengths 8 and 1, and is destroyed here. Made by create_node, the
// same has nobody to compute it.
void expect_service(DftDescriptor* usual, DftCode precision, DftCode domain,
                    DftDescriptor* (*set_list)(DftDescriptor**),
                    int32_t (*commit)(DftDescriptor*)) {
  const int64_t lengths[] = {8, 1};
  DftDescriptor* d;
  ASSERT_EQ(
      qel_dft_avx2_dfti_create_node(&d, precision, domain, usual->config.rank, lengths, nullptr),
      0);
  EXPECT_EQ(usual->config.precision, precision);
  EXPECT_EQ(usual->config.domain, domain);
  // The general commit fails until set_list has been called, although the commit of the class
  // itself, called directly, succeeds on the same descriptor.
  EXPECT_EQ(d->methods->commit(d), 3) << "nobody to compute it";
  EXPECT_EQ(commit(d), 0);
  EXPECT_EQ(set_list(&d), d);
  EXPECT_EQ(d->methods->commit(d), 0);
  // Fetched first, as the table cannot be reached through a descriptor that is gone. Destroying
  // null has to be harmless.
  const auto destroy = d->methods->destroy;
  destroy(d), destroy(usual), destroy(nullptr);
}

TEST(Descriptor, needs_somebody_to_compute_it) {
  const int64_t lengths[] = {8, 1};
  DftDescriptor *line, *plane;
// The arguments are pasted into the names: s and c give create_sc1d, set_bkdlist_sc1d and
// commit_descriptor_core_s_c2c_1d. Both descriptors are handed over to expect_service, which
// destroys them.
#define CLASS(p, d, precision, domain)                                               \
  ASSERT_EQ(qel_dft_avx2_dfti_create_##p##d##1d(&line, 8, nullptr), 0);              \
  ASSERT_EQ(qel_dft_avx2_dfti_create_##p##d##md(&plane, 2, lengths, nullptr), 0);    \
  expect_service(line, precision, domain, qel_dft_avx2_dfti_set_bkdlist_##p##d##1d,  \
                 qel_dft_avx2_commit_descriptor_core_##p##_##d##2c_1d);              \
  expect_service(plane, precision, domain, qel_dft_avx2_dfti_set_bkdlist_##p##d##md, \
                 qel_dft_avx2_commit_descriptor_core_##p##_##d##2c_md);
  CLASS(s, c, DFT_SINGLE, DFT_COMPLEX)
  CLASS(s, r, DFT_SINGLE, DFT_REAL)
  CLASS(d, c, DFT_DOUBLE, DFT_COMPLEX)
  CLASS(d, r, DFT_DOUBLE, DFT_REAL)
}

// The forward steps read forward and written backward; the others do not count any more.
TEST(Descriptor, takes_steps_by_domain) {
  const Descriptor d({2});
  const DftMethods& m = d.does();
  // Offset 1 and step 2 select x[1] and x[3]. The input steps are set last and could not work,
  // with an offset of 7 and a stride of 0, so success shows that they are ignored.
  const int64_t forward[] = {1, 2}, backward[] = {0, 1}, input[] = {7, 0};
  d->config.placement = DFT_OUT_OF_PLACE;
  m.set_forward_strides(d.d, forward), m.set_backward_strides(d.d, backward);
  m.set_input_strides(d.d, input);
  ASSERT_EQ(m.commit(d.d), 0);
  ComplexDouble x[4] = {{}, {1, 2}, {}, {3, 5}}, y[2];
  ASSERT_EQ(d->compute_forward(d.d, x, y, nullptr, nullptr), 0);
  // The sum of (1, 2) and (3, 5) is (4, 7), their difference (-2, -3). Backward, the same sums
  // without a scale give twice the original values.
  EXPECT_EQ(Steps({int64_t(y[0].re), int64_t(y[0].im), int64_t(y[1].re), int64_t(y[1].im)}),
            (Steps{4, 7, -2, -3}));
  ASSERT_EQ(d->compute_backward(d.d, y, x, nullptr, nullptr), 0);
  EXPECT_EQ(Steps({int64_t(x[1].re), int64_t(x[1].im), int64_t(x[3].re), int64_t(x[3].im)}),
            (Steps{2, 4, 6, 10}));
}

TEST(Descriptor, copies_all_settings) {
  const Descriptor d({4, 3});
  const DftMethods& m = d.does();
  m.set_tag(d.d, "abc", 3, ' '), m.set_scale(d.d, 0.5, 4);
  ASSERT_EQ(m.commit(d.d), 0);
  DftDescriptor* copy = nullptr;
  ASSERT_EQ(m.copy(d.d, &copy), 0);
  // Compares every byte, so a setting added to the config later is covered as well.
  EXPECT_EQ(std::memcmp(&copy->config, &d->config, sizeof copy->config), 0);
  // The commit is not copied: the copy needs its own, and destroying it must leave the original
  // committed.
  EXPECT_EQ(copy->status, DFT_UNCOMMITTED);
  EXPECT_EQ(copy->methods->commit(copy), 0);
  double scale;
  EXPECT_EQ(copy->methods->get_scale(copy, &scale, 4), 0);
  EXPECT_EQ(scale, 0.5);
  char tag[11] = "..........";
  copy->methods->get_tag(copy, tag, 12);
  // The tag comes back as ten characters, "abc" and seven blanks.
  EXPECT_STREQ(tag, "abc       ");
  copy->methods->destroy(copy);
  EXPECT_TRUE(d.is_committed());
}

// ---- memory ----

TEST(Descriptor, survives_every_refusal) {
  const int64_t before = qel_core_live_blocks(), lengths[] = {12, 12, 35};
  // Each round refuses a later request, first in the creation and, once that succeeds, in the
  // commit, where counting starts again. The loop ends with the first round in which neither is
  // refused.
  for (int64_t n = 1, refused = 1; refused; ++n) {
    DftDescriptor* d = nullptr;
    refused = 0;
    {
      // The inner scope ends the refusal before the checks, and before the second commit, which
      // has to succeed.
      const RefuseAllocation once(n);
      refused = qel_dft_avx2_dfti_create_srmd(&d, 3, lengths, nullptr);
    }
    if (refused) {
      EXPECT_EQ(refused, 1);
      EXPECT_EQ(d, nullptr);
      EXPECT_EQ(qel_core_live_blocks(), before);
      continue;
    }
    d->config.placement = DFT_OUT_OF_PLACE;
    const int64_t created = qel_core_live_blocks();
    {
      const RefuseAllocation once(n);
      refused = d->methods->commit(d);
    }
    if (refused) {
      EXPECT_EQ(refused, 1);
      // A failed commit gives back all that it took and leaves the descriptor as usable as before.
      EXPECT_EQ(qel_core_live_blocks(), created);
      EXPECT_EQ(d->methods->commit(d), 0);
    }
    d->methods->destroy(d);
    EXPECT_EQ(qel_core_live_blocks(), before);
  }
}

// Measured once, everything lies in a block of exactly that size.
TEST(Descriptor, lives_in_memory_of_the_caller) {
  DftBumpState state = {0, 0};
  // In mode 1 the arena only measures: the cursor starts at 0 and ends at the number of bytes
  // needed, and the commit yields nothing that could compute.
  DftArena arena = {{&state, nullptr, nullptr}, 1};
  const int64_t blocks = qel_core_live_blocks();
  DftDescriptor* d = nullptr;
  for (int again = 0; again < 2; ++again) {
    // Without this the second round would add to the first, and the size would come out too large.
    state.cursor = 0;
    ASSERT_EQ(qel_dft_avx2_dfti_create_dc1d(&d, 60, &arena), 0);
    ASSERT_EQ(d->methods->commit(d), 0);
    EXPECT_EQ(d->compute_forward, nullptr);
  }
  d->methods->destroy(d);
  EXPECT_EQ(qel_core_live_blocks(), blocks);

  struct alignas(64) Line {
    char bytes[64];
  };
  // The measured size is taken in whole lines of 64 bytes, whose type also asks for that
  // alignment. From here on the cursor is a real address within this memory.
  Array<Line> memory(state.cursor / 64, Line{});
  state = {reinterpret_cast<uint64_t>(memory.data()), 1};
  arena.mode = 0;
  ASSERT_EQ(qel_dft_avx2_dfti_create_dc1d(&d, 60, &arena), 0);
  // The record itself is the first thing in the block, so the memory must outlive the descriptor.
  EXPECT_EQ(static_cast<void*>(d), memory.data());
  ASSERT_EQ(d->methods->commit(d), 0);
  // The commit ends exactly at the end of the block: measuring and placing have to take the same
  // steps.
  EXPECT_EQ(state.cursor, reinterpret_cast<uint64_t>(memory.end()));
  EXPECT_EQ(qel_core_live_blocks(), blocks);
  std::vector<ComplexDouble> x(60, {1, 0});
  EXPECT_EQ(d->compute_forward(d, x.data(), nullptr, nullptr, nullptr), 0);
  // The first result is the sum of all inputs, here 60 ones.
  EXPECT_NEAR(x[0].re, 60, 1e-12);
  // What is set up later was not measured and has to lie elsewhere.
  EXPECT_EQ(qel_dft_avx2_xz_init_data_1d_via_2d(&d->node, d), 0);
  EXPECT_EQ(state.cursor, reinterpret_cast<uint64_t>(memory.end()));
  d->methods->destroy(d);
  // What was set up outside the block is freed with the descriptor, while the block stays with its
  // owner.
  EXPECT_EQ(qel_core_live_blocks(), blocks);
}

// ---- reports ----

std::string report(DftDescriptor* d) {
  *core::qel_serv_verbose_mode() = 1;
  // Reports are switched on for this one call only; the end of the next test relies on their being
  // off again.
  std::string line = warnings_of([=] { qel_dft_avx2_dfti_verbose(d); });
  *core::qel_serv_verbose_mode() = 0;
  char address[32];
  std::snprintf(address, sizeof address, "desc:%p)", static_cast<void*>(d));
  const size_t begin = line.find("FFT("), end = line.find(address);
  // The address differs from run to run, so the line is cut before it. If it is not found, the
  // whole line is returned, for the failed comparison to show.
  return end == line.npos ? line : line.substr(begin, end - begin);
}

TEST(Descriptor, describes_itself_in_a_line) {
  // Dimensions are written from the last to the first, so {8, 4} reads 4x8. Steps are left out
  // when all are dense; if one is not, each dimension shows its input and output step, as in
  // 4:9:8x8:1:1. A batch follows after a star, with its distances if they are not dense.
  const struct {
    DftCode domain;
    Steps lengths;
    void (*change)(DftConfig&);
    const char* line;
  } cases[] = {
      {DFT_COMPLEX, {1024}, [](DftConfig& c) { c.thread_limit = 4; }, "FFT(dci1024,tLim=4,"},
      {DFT_COMPLEX,
       {1024},
       [](DftConfig& c) { c.placement = 44, c.dims[0].input_stride = 2; },
       "FFT(dco1024:2:1,tLim=0,"},
      {DFT_COMPLEX,
       {8, 4},
       [](DftConfig& c) { c.precision = 35, c.complex_storage = 42; },
       "FFT(sci/4x8,tLim=0,"},
      {DFT_COMPLEX,
       {8, 4},
       [](DftConfig& c) {
         c.dims[1].input_stride = 9, c.batch = {2, 40, 0};
       },
       "FFT(dci4:9:8x8:1:1*2:40:0,tLim=0,"},
      {DFT_COMPLEX,
       {16},
       [](DftConfig& c) {
         // Four transforms side by side, with step 4 within each and distance 1 between them, are
         // shortened to v4.
         c.dims[0].input_stride = 4, c.batch = {4, 1, 0};
       },
       "FFT(dci16v4,tLim=0,"},
      {DFT_COMPLEX,
       {16},
       [](DftConfig& c) {
         // Out of place, the output has to be interleaved in the same way for the short form.
         c.placement = 44, c.dims[0].input_stride = c.dims[0].output_stride = 4;
         c.batch = {4, 1, 1};
       },
       "FFT(dco16v4,tLim=0,"},
      {DFT_COMPLEX,
       {16},
       [](DftConfig& c) {
         // A distance of 16 puts each transform right behind the one before it, so only the count
         // is written.
         c.batch = {4, 16, 0};
       },
       "FFT(dci16*4,tLim=0,"},
      {DFT_REAL,
       {10},
       [](DftConfig& c) {
         // Ten reals have 10 / 2 + 1 = 6 complex results, which take the room of 12 reals in
         // place. Distances 12 and 6 are therefore dense.
         c.batch = {3, 12, 6};
       },
       "FFT(dri10*3,tLim=0,"},
      {DFT_REAL,
       {10},
       [](DftConfig& c) {
         // Ten is dense for the reals alone but leaves no room for the results, so both distances
         // are written.
         c.batch = {3, 10, 6};
       },
       "FFT(dri10*3:10:6,tLim=0,"},
      {DFT_REAL,
       {10, 3},
       [](DftConfig& c) { c.dims[1].input_stride = 6, c.dims[1].output_stride = 12; },
       "FFT(dri3x10,tLim=0,"},
      {DFT_REAL, {10, 3}, [](DftConfig& c) { c.placement = 44; }, "FFT(dro3:10:10x10:1:1,tLim=0,"},
      {DFT_REAL,
       {7},
       [](DftConfig& c) {
         // Settings show up only where they differ from the defaults, in a fixed order; the thread
         // limit is there in every line.
         c.forward_scale = 3, c.backward_scale = 0.5, c.workspace = 52, c.aux_flags = 16;
         c.conjugate_even_storage = 40, c.packed_format = 55;
       },
       "FFT(dri7,fScale=3,bScale=0.5,pack=pack,wSpace=avoid,destruct=allow,tLim=0,"},
  };
  for (const auto& c : cases) {
    const Descriptor d(c.lengths, c.domain);
    c.change(d->config);
    EXPECT_EQ(report(d.d), c.line);
  }
  const Descriptor d({8});
  EXPECT_EQ(warnings_of([&] { qel_dft_avx2_dfti_verbose(d.d); }), "");
}

TEST(Descriptor, gives_the_version_without_an_end) {
  char text[] = "........";
  // Five characters are asked for and exactly five written, without a terminating zero; the dots
  // behind them would show anything more.
  EXPECT_EQ(qel_dft_avx2_dfti_get_version_string(text, 5), 0);
  EXPECT_STREQ(text, "qel 2...");
}

}  // namespace
}  // namespace qel::test
