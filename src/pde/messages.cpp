// A message is a heading and runs of texts from the core library's catalogue. What differs between
// the solvers and the transforms is data.

#include "pde/messages.hpp"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "core_api/messages.hpp"

namespace qel::pde {
namespace {

// What goes into a text: an element of the caller's integers, or one of these.
enum Value {
  real = 100 /* and behind: an element of the reals */,
  // The text passed with the report. Like the next value it is above `real`, so text_of has to
  // test for both before it tests for a real.
  given_text = 200,
  usual_tolerance
};

// `count` texts, numbered from `first` on; values go into one of them. A message may have more
// runs.
struct Run {
  // A run without values has filled = 0, and its texts are fetched without arguments. `which`
  // counts from 0 within the run, so {14, 151, 2, 1, 45} means texts 151 and 152, with ints[45]
  // put into 152.
  template <class... V>
  constexpr Run(int code, int first, int count, int which = 0, V... values)
      : code(code),
        first(first),
        count(count),
        which(which),
        values{values...},
        filled(sizeof...(V)) {}
  // Seven values at most, the same bound as the rows of `n` in text_of. Only integers may come in
  // numbers: for the other kinds of Value just values[0] is read.
  int code, first, count, which, values[7], filled;
};

// The text numbers held here are those for counting from 0 and double precision; `number` shifts
// each one just before it is fetched.
struct Family {
  const char* log_file;
  int on_screen;  // characters at most
  const char *before, *after;
  int banner, error, warning;
  Run unknown, no_log_file;
  const Run *runs, *end;
  bool (*is_error)(int64_t code);
  // From numbers for callers who count elements from 0 and use double precision to those of others.
  int (*number)(int from_0_double, bool from_0, bool is_double);
};

// The order matters where a code has several runs, since they are printed as they stand here: 904
// gives texts 167 and 168, the latter without a value, and then 173.
constexpr Run problem_runs[] = {
    {0, 13, 5, 0, 12},
    {1, 18, 5, 0, 13},
    {2, 38, 4, 0, 12},
    {3, 54, 5, 0, real + 0},
    {4, 59, 5, 0, real + 1},
    {5, 79, 4, 0, 5},
    {6, 87, 4, 0, 6},
    {7, 91, 4, 0, 7},
    {8, 95, 4, 0, 8},
    {9, 99, 4, 0, 9},
    {10, 115, 3, 0, 5, 6, 7, 8, 9},
    {11, 33, 5, 0, 14},
    {12, 121, 3},
    {13, 127, 2, 0, 5},
    {14, 151, 2, 1, 45},
    {15, 162, 3, 0, real + 1},
    {16, 165, 2},
    {17, 50, 4, 0, 13},
    {18, 74, 5, 0, real + 2},
    {19, 83, 4, 0, 5},
    {20, 107, 4, 0, 10},
    {21, 111, 4, 0, 11},
    {22, 118, 3, 0, 5, 6, 7, 8, 9, 10, 11},
    {23, 129, 2, 1, 45},
    {24, 133, 2, 1, 45},
    {25, 145, 2, 1, 45},
    {26, 156, 2},
    {27, 158, 2},
    {28, 160, 2},
    {29, 131, 2, 1, 65},
    {30, 135, 2, 1, 65},
    {31, 148, 3, 1, 45, 65},
    {32, 153, 3, 1, 45, 65},
    {900, 167, 2},
    {903, 169, 2},
    {904, 167, 2, 0, real + 3},
    {904, 173, 1},
    {10000, 23, 5, 0, 12},
    {10001, 28, 5, 0, 13},
    {10002, 46, 4, 0, 12},
    {10003, 64, 5, 0, real + 0},
    {10004, 69, 5, 0, real + 1},
    {10009, 103, 4, 0, 2},
    {10012, 124, 3},
    {10014, 174, 2, 1, 45},
    {10015, 185, 3, 0, real + 1},
    {10016, 188, 2},
    {10020, 1196, 6, 0, 10, 11},
    {10023, 137, 2, 1, 45},
    {10024, 141, 2, 1, 45},
    {10026, 179, 2},
    {10027, 181, 2},
    {10028, 183, 2},
    {10029, 139, 2, 1, 65},
    {10030, 143, 2, 1, 65},
    {10032, 176, 3, 1, 45, 65},
    {10067, 1184, 6, 0, 6, 7},
    {10089, 1190, 6, 0, 8, 9},
    {10202, 42, 4, 0, 12},
    {10900, 190, 2},
    {10903, 192, 2},
    {10904, 194, 3, 0, real + 3},
};
// For callers who count from 1, texts 10 to 202 have their counterparts 193 further on, at 203 to
// 395. The 18 texts from 1184 to 1201 are followed directly by theirs, at 1202 to 1219. Precision
// makes no difference here.
constexpr Family problems = {
    .log_file = "QEL_Poisson_Library_Log.txt",
    .on_screen = 4105,
    .before = " ",
    .after = "",
    .banner = 10,
    .error = 11,
    .warning = 12,
    .unknown = {0, 197, 4},
    .no_log_file = {0, 201, 2},
    .runs = std::begin(problem_runs),
    .end = std::end(problem_runs),
    .is_error =
        [](int64_t code) { return (0 <= code && code < 900) || (10000 <= code && code < 10900); },
    .number = [](int n, bool from_0, bool) { return from_0     ? n
                                                    : n < 1184 ? n + 193
                                                               : n + 18; }};

// Numbers from 449 to 487 form a block of 39 that exists once for each way of counting and each
// precision. A new text in it would change the distances in `number` below.
constexpr Run transform_runs[] = {
    {0, 449, 2, 0, 6},
    {1, 451, 2, 0, 0},
    {3, 453, 4, 0, 5},
    {4, 457, 3},
    {5, 460, 4, 1, 6},
    {6, 464, 3, 1, 0},
    {300, 467, 4, 0, real + 0},
    {300, 471, 1, 0, usual_tolerance},
    {302, 472, 1, 0, given_text},
    {302, 473, 2, 0, real + 0},
    {303, 475, 1, 0, given_text},
    {303, 476, 2, 0, real + 0},
    {307, 478, 1, 0, given_text},
    {307, 479, 2, 0, real + 0},
    {308, 481, 2, 0, 9},
    {308, 483, 1, 0, given_text},
    {309, 484, 1, 0, given_text},
    {309, 485, 2, 0, real + 0},
    {1001, 487, 1, 0, given_text},
};
constexpr Family transforms = {
    .log_file = "QEL_Trig_Transforms_Log.txt",
    .on_screen = 3079,
    .before = "\n",
    .after = "\n",
    .banner = 396,
    .error = 397,
    .warning = 398,
    .unknown = {0, 407, 1},
    .no_log_file = {0, 408, 2, 0, given_text},
    .runs = std::begin(transform_runs),
    .end = std::end(transform_runs),
    .is_error = [](int64_t code) { return (0 <= code && code <= 6) || code == 1001; },
    .number =
        [](int n, bool from_0, bool is_double) {
          // Numbers below 449, such as the headings, are shared by all callers. Otherwise, text
          // 449 becomes 410 when counting from 1 in double, 527 when counting from 0 in float, and
          // 449 - 39 + 78 = 488 when counting from 1 in float.
          return n < 449 ? n : n - (from_0 ? 0 : 39) + (is_double ? 0 : 78);
        }};

// Lives for one report and owns nothing: the family and both arrays must outlast the call.
template <class T>
struct Reporter {
  const Family& family;
  // Besides values for texts, element 1 is the switch for errors and element 2 that for warnings:
  // 0 for no messages, positive for the screen, negative for the log file.
  const int64_t* ints;
  // Read only for runs that name a real.
  const T* reals;
  bool from_0;

  // Text i of a run, with the values filled in if i is the one that takes them. The result may be
  // null, which callers skip.
  const char* text_of(const Run& run, int i, const char* given) const {
    const int number = family.number(run.first + i, from_0, sizeof(T) == 8), what = run.values[0];
    if (!run.filled || i != run.which) return core::qel_serv_get_msg(number, 0);
    if (what == given_text) return core::qel_serv_get_msg(number, 1, given);
    if (what == usual_tolerance) return core::qel_serv_get_msg(number, 1, ints[0] * 1e-12);
    // Comes after the two tests above because 196 and 197 also pass this one and would be taken
    // for reals[96] and reals[97].
    if (what >= real) return core::qel_serv_get_msg(number, 1, double{reals[what - real]});
    // The longest 64-bit integer has 20 characters with its sign, so 22 leave room for the
    // terminating zero.
    char n[7][22];
    for (int j = 0; j < run.filled; ++j)
      std::snprintf(n[j], sizeof n[j], "%lld", static_cast<long long>(ints[run.values[j]]));
    return core::qel_serv_get_msg(number, run.filled, n[0], n[1], n[2], n[3], n[4], n[5], n[6]);
  }

  // Builds the whole message first, so that log and screen get the same text. It does not ask
  // whether the message is wanted: a switch of 0 leads to the log file here, as a negative one
  // does.
  void report(int64_t code, const char* given) const {
    char message[4096];
    size_t size = 0;
    const auto append = [&](const char* text, const char* end) {  // all of it, or nothing
      // The comparison with >= keeps a byte for the terminating zero. A text that does not fit is
      // left out, but a shorter one after it may still go in.
      if (!text || size + std::strlen(text) + std::strlen(end) >= sizeof message) return;
      size += std::sprintf(message + size, "%s%s", text, end);
    };
    const auto append_run = [&](const Run& run) {
      for (int i = 0; i < run.count; ++i) append(text_of(run, i, given), "\n");
    };
    const auto is_this = [=](const Run& run) { return run.code == code; };
    const bool is_error = family.is_error(code),
               known = std::any_of(family.runs, family.end, is_this);

    append(family.before, "");
    append_run({0, family.banner, 1});
    // A code without runs gets the heading of a warning even if it lies in the range of errors, as
    // 33 does for the solvers. The switch for errors still decides where it goes.
    append_run({0, is_error && known ? family.error : family.warning, 1});
    // Does not stop at the first match, as a code may have more runs.
    for (const Run* run = family.runs; run < family.end; ++run)
      if (is_this(*run)) append_run(*run);
    if (!known) append_run(family.unknown);
    append(family.after, "");

    if ((is_error ? ints[1] : ints[2]) <= 0) {
      if (std::FILE* const log = std::fopen(family.log_file, "a+")) {
        std::fputs(message, log);
        std::fclose(log);
        return;
      }
      // If the log file cannot be opened, a notice goes to the screen and the message follows it
      // there. The name of the file is passed as the given text, which only the transforms' notice
      // uses.
      for (int i = 0; i < family.no_log_file.count; ++i)
        if (const char* const notice = text_of(family.no_log_file, i, family.log_file))
          std::puts(notice);
    }
    // The limit cuts only messages of the transforms, at 3079 characters; 4105 is more than the
    // buffer holds. The log file gets the message uncut.
    std::printf("%.*s", family.on_screen, message);
    std::fflush(stdout);  // other languages have buffers of their own
  }

  // Unless the caller wants no messages of this kind.
  void report_if_wanted(int64_t code, const char* given) const {
    if (family.is_error(code) ? ints[1] : ints[2]) report(code, given);
  }
};

}  // namespace

template <class T>
void report_problem(int64_t code, const int64_t* ints, const T* reals) {
  // Element 23 tells whether the caller counts from 0. The given text is empty because no run of
  // the solvers asks for one.
  Reporter<T>{problems, ints, reals, ints[23] != 0}.report_if_wanted(code, "");
}
template <class T>
void report_transform(int64_t code, const TrigParams& params, const T* reals, const char* text) {
  // The runs address the parameters by position as 64-bit integers, so moving a field of
  // TrigParams changes which values appear in messages and which switches are read.
  const auto* const ints = reinterpret_cast<const int64_t*>(&params);
  Reporter<T>{transforms, ints, reals, params.from_0 != 0}.report_if_wanted(code, text);
}

}  // namespace qel::pde

// The instantiations let other sources link to the templates defined here. The two exported
// routines fix the way of counting by their names' last letter instead of reading element 23, and
// call report directly, so they print even if the switch is 0.
#define PRINTERS(p, T)                                                                         \
  template void qel::pde::report_problem(int64_t, const int64_t*, const T*);                   \
  template void qel::pde::report_transform(int64_t, const TrigParams&, const T*, const char*); \
  QEL_EXPORT void qel_pdepl_avx2_##p##_pl_print_diagnostics_c(                                 \
      const int64_t* code, const int64_t* ints, const T* reals, const char*, int64_t) {        \
    qel::pde::Reporter<T>{qel::pde::problems, ints, reals, true}.report(*code, "");            \
  }                                                                                            \
  QEL_EXPORT void qel_pdepl_avx2_##p##_pl_print_diagnostics_f(                                 \
      const int64_t* code, const int64_t* ints, const T* reals, const char*, int64_t) {        \
    qel::pde::Reporter<T>{qel::pde::problems, ints, reals, false}.report(*code, "");           \
  }
QEL_FOR_SD(PRINTERS)
