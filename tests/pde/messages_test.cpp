// Where messages go, and the values in them.

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>

#include "kernel_api/pde_messages.hpp"
#include "kernel_api/trig.hpp"

namespace qel {
namespace {

// These names have no folder, so the logs are made in the current one.
constexpr char problems_log[] = "QEL_Poisson_Library_Log.txt",
               transforms_log[] = "QEL_Trig_Transforms_Log.txt";

// In a folder of its own.
class Messages : public testing::Test {
 protected:
  // mkdtemp replaces the six X in name by letters that make the folder new, so that no log of
  // another run is found in it.
  Messages() : before_(std::filesystem::current_path()) {
    std::string name = std::filesystem::temp_directory_path() / "qel_messages.XXXXXX";
    folder_ = mkdtemp(name.data());
    std::filesystem::current_path(folder_);
  }
  ~Messages() {
    // The process has to leave the folder before it is removed.
    std::filesystem::current_path(before_);
    std::filesystem::remove_all(folder_);
  }
  // The whole file, or an empty string when there is none.
  static std::string logged(const char* file) {
    std::ifstream log(file);
    return {std::istreambuf_iterator<char>(log), {}};
  }

 private:
  std::filesystem::path before_, folder_;
};

// Slots hold their own numbers, so that a message shows which it took.
template <class T>
struct Problem {
  int64_t ints[125];
  T reals[5] = {.5, 1.5, 2.5, 3.5, 4.5};
  Problem(int64_t errors, int64_t warnings) {
    for (int i = 0; i < 125; ++i) ints[i] = i;
    // Slots 1 and 2 are the switches for errors and warnings. In these tests a negative one sends
    // messages to the log and a positive one to the screen.
    ints[1] = errors, ints[2] = warnings;
  }
};

TEST_F(Messages, OfSolversShowValuesAndCountAsTheCallerDoes) {
  // Both texts name the same slot: callers that count from 0 see [12], those that count from 1 see
  // (13), and the value is 12 for both. The last code has no text of its own and has to say so.
  const struct {
    int64_t code;
    const char *kind, *from_0, *from_1;
  } cases[] = {
      {0, "Error", "PdeIntParams[12] = 12:", "PdeIntParams(13) = 12:"},
      {14, "Error", "type PdeIntParams[45] is 45.", "type PdeIntParams(46) is 45."},
      {18, "Error", "PdeRealParams[2] = 2.5:", "PdeRealParams(3) = 2.5:"},
      {22, "Error", "PdeIntParams[11] = 5 6 7 8 9 10 11:", "PdeIntParams(12) = 5 6 7 8 9 10 11:"},
      {10020, "Error", "PdeIntParams[11] = 10 and 11:", "PdeIntParams(12) = 10 and 11:"},
      {904, "Warning", "PdeRealParams[3] = 3.5:", "PdeRealParams(4) = 3.5:"},
      {33, "Warning", "no text", "no text"},
  };
  const auto check = [&](const auto& p, auto print_from_0, auto print_from_1) {
    for (const auto& c : cases) {
      SCOPED_TRACE(c.code);
      print_from_0(&c.code, p.ints, p.reals, " ", 1);
      const std::string first = logged(problems_log);
      EXPECT_EQ(first.find(" Poisson"), 0u);
      EXPECT_NE(first.find(c.kind), std::string::npos) << first;
      EXPECT_NE(first.find(c.from_0), std::string::npos) << first;
      print_from_1(&c.code, p.ints, p.reals, " ", 1);
      // The second message has to be appended: the log still begins with the first one, and the
      // search for the new text starts behind it.
      const std::string both = logged(problems_log);
      EXPECT_EQ(both.find(first), 0u);
      EXPECT_NE(both.find(c.from_1, first.size()), std::string::npos) << both;
      // The next code needs a log that begins with its own message.
      std::filesystem::remove(problems_log);
    }
  };
  check(Problem<float>(-1, -1), qel_pdepl_avx2_s_pl_print_diagnostics_c,
        qel_pdepl_avx2_s_pl_print_diagnostics_f);
  check(Problem<double>(-1, -1), qel_pdepl_avx2_d_pl_print_diagnostics_c,
        qel_pdepl_avx2_d_pl_print_diagnostics_f);
}

TEST_F(Messages, GoToTheScreenWhenAskedAndWhenThereIsNoLog) {
  const int64_t error = 12, warning = 900;
  const auto printed = [](const Problem<double>& p, int64_t code) {
    testing::internal::CaptureStdout();
    qel_pdepl_avx2_d_pl_print_diagnostics_c(&code, p.ints, p.reals, " ", 1);
    return testing::internal::GetCapturedStdout();
  };
  // The two switches have opposite signs, so a message that obeyed the wrong one would go to the
  // log and not to the screen.
  EXPECT_NE(printed({1, -1}, error).find("Error"), std::string::npos);
  EXPECT_NE(printed({-1, 1}, warning).find("Warning"), std::string::npos);
  EXPECT_FALSE(std::filesystem::exists(problems_log));
  EXPECT_EQ(printed({-1, 1}, error), "");
  // remove returns true only if the file was there, which shows that the silent call before it
  // wrote the log.
  EXPECT_TRUE(std::filesystem::remove(problems_log));

  std::filesystem::create_directory(problems_log);  // cannot be opened
  const std::string both = printed({-1, 1}, error);
  // A text that is not found has the largest position of all, so this alone would pass without
  // "Error"; the next check rules that out.
  EXPECT_LT(both.find("cannot be opened"), both.find("Error"));
  EXPECT_NE(both.find("Error"), std::string::npos);
}

TEST_F(Messages, OfTransformsGoWhereTheirSwitchesSay) {
  const int64_t n = 4, type = 0;
  TrigParams params;
  // With n = 4 the last node is f[4] = 2.5, where a sine transform wants 0. The status is 1 for
  // that, whether or not a message is written.
  float f[] = {0, 0, 0, 0, 2.5}, reals[2];
  void* handle;
  int64_t status;
  const auto commit = [&](int64_t warnings) {
    qel_pdett_avx2_s_init_trig_transform(&n, &type, &params, reals, &status);
    // The switch is set between the two calls, since init is handed params as well and commit is
    // the one that reports.
    params.warnings = warnings;
    qel_pdett_avx2_s_commit_trig_transform(f, &handle, &params, reals, &status);
    EXPECT_EQ(status, 1);
    qel_pdett_avx2_free_trig_transform(&handle, &params, &status);
  };
  commit(0);
  EXPECT_FALSE(std::filesystem::exists(transforms_log));
  commit(-1);
  const std::string text = logged(transforms_log);
  EXPECT_NE(text.find("f(n) of a sine transform, should be 0. Its size is 2.500000e+00."),
            std::string::npos)
      << text;
  // The message starts with one line break and ends with two, which sets it apart from its
  // neighbours in the log.
  EXPECT_EQ(text.substr(0, 1) + text.substr(text.size() - 2), "\n\n\n");
}

}  // namespace
}  // namespace qel
