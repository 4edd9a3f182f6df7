// The catalogue of texts. A message of the kernel library is a run of numbers; here one of them has
// all of its text, the others have none.

#include "core_api/messages.hpp"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

using namespace qel;

namespace {

// #i12 and #r0 are elements of the caller's arrays of integers and of reals.
struct Message {
  // The number is the one after the shift by Numbers, and count says how many values the text
  // takes. Together they are the key: 167 stands here twice, once without a value and once with
  // one.
  int32_t number, count;
  const char* text;
};
// Each text becomes a printf format, so its conversions have to agree with count and with what
// callers pass: a string for %s, a double for %g. The sign # is reserved for places and has to be
// followed by i or r and a decimal index.
constexpr Message messages[] = {
    // Poisson and Helmholtz solvers
    {10, 0, "Poisson and Helmholtz solvers:"},
    {11, 0, "Error."},
    {12, 0, "Warning."},
    {13, 1, "#i12 = %s: there has to be an interval along x."},
    {18, 1, "#i13 = %s: there has to be an interval along y, or along the polar angle."},
    {23, 1, "#i12 = %s: there has to be an interval along the azimuth."},
    {28, 1, "#i13 = %s: there has to be an interval along the polar angle."},
    {33, 1, "#i14 = %s: there has to be an interval along z."},
    {38, 1, "#i12 = %s: this number of intervals along x is not possible."},
    {42, 1, "#i12 = %s: the number of intervals along the azimuth has to be even."},
    {46, 1, "#i12 = %s: this number of intervals along the azimuth is not possible."},
    {50, 1, "#i13 = %s: this number of intervals along y is not possible."},
    {54, 1, "#r0 = %g: the length along x has to be positive."},
    {59, 1, "#r1 = %g: the length along y has to be positive."},
    {64, 1, "#r0 = %g: the length along the azimuth has to be positive."},
    {69, 1, "#r1 = %g: the length along the polar angle has to be positive."},
    {74, 1, "#r2 = %g: the length along z has to be positive."},
    {79, 1, "#i5 = %s: only 0 to 15 are possible."},
    {83, 1, "#i5 = %s: this value is not possible for a box."},
    {87, 1, "#i6 = %s: the lower x side has to be 0 (Dirichlet), 1 (Neumann) or 2 (periodic)."},
    {91, 1, "#i7 = %s: the upper x side has to be 0 (Dirichlet), 1 (Neumann) or 2 (periodic)."},
    {95, 1, "#i8 = %s: the lower y side has to be 0 (Dirichlet), 1 (Neumann) or 2 (periodic)."},
    {99, 1, "#i9 = %s: the upper y side has to be 0 (Dirichlet), 1 (Neumann) or 2 (periodic)."},
    {103, 1, "#i2 = %s: this value is not possible."},
    {107, 1, "#i10 = %s: the lower z side has to be 0 (Dirichlet), 1 (Neumann) or 2 (periodic)."},
    {111, 1, "#i11 = %s: the upper z side has to be 0 (Dirichlet), 1 (Neumann) or 2 (periodic)."},
    {115, 5, "#i5 to #i9 = %s %s %s %s %s: these sides do not go together."},
    {118, 7, "#i5 to #i11 = %s %s %s %s %s %s %s: these sides do not go together."},
    {121, 0,
     "#i0 does not hold a state that this call accepts. The order is init, commit, solve, free."},
    {124, 0,
     "#i0 does not hold a state that this call accepts. The order is init, commit, solve, free."},
    {127, 1, "#i5 = %s: there is no way to solve with these sides."},
    {130, 1, "The first transform cannot be described: its type #i45 is %s."},
    {132, 1, "The second transform cannot be described: its type #i65 is %s."},
    {134, 1, "The first transform cannot be prepared: its type #i45 is %s."},
    {136, 1, "The second transform cannot be prepared: its type #i65 is %s."},
    {138, 1, "The first periodic transform cannot be described: its type #i45 is %s."},
    {140, 1, "The second periodic transform cannot be described: its type #i65 is %s."},
    {142, 1, "The first periodic transform cannot be prepared or released: its type #i45 is %s."},
    {144, 1, "The second periodic transform cannot be prepared: its type #i65 is %s."},
    {146, 1, "The transforms of the solution failed: the type #i45 is %s."},
    {149, 2, "The transforms of the solution failed: their types #i45 and #i65 are %s and %s."},
    {152, 1, "The transform cannot be released: its type #i45 is %s."},
    {154, 2, "The transforms cannot be released: their types #i45 and #i65 are %s and %s."},
    {156, 0, "The equations along the last axis cannot be solved."},
    {158, 0, "The equations cannot be set up."},
    {160, 0, "The equations cannot be set up."},
    {162, 1, "#r1 = %g: the step along y has to be positive."},
    {165, 0, "The right-hand side cannot be prepared."},
    {167, 0, "The problem has many solutions or none. The result is one with mean 0."},
    {167, 1, "#r3 = %g: with a negative q, the problem may have many solutions or none."},
    {169, 0, "#i15 and those behind are not as the commit left them."},
    {175, 1, "The first transform cannot be released: its type #i45 is %s."},
    {177, 2, "The second transform cannot be released: the types #i45 and #i65 are %s and %s."},
    {179, 0, "The equations along the polar angle cannot be set up."},
    {181, 0, "The equations along the polar angle cannot be set up."},
    {183, 0, "The equations along the polar angle cannot be set up."},
    {185, 1, "#r1 = %g: the step along the polar angle has to be positive."},
    {188, 0, "The right-hand side cannot be prepared."},
    {190, 0, "The problem has many solutions or none. The result is one with mean 0."},
    {192, 0, "#i15 and those behind are not as the commit left them."},
    {194, 1, "#r3 = %g: with a negative q, the problem may have many solutions or none."},
    {197, 0, "There is no text for this message."},
    {201, 0, "QEL_Poisson_Library_Log.txt cannot be opened. The message is:"},
    {1184, 2, "#i6 and #i7 = %s and %s: both x sides have to be periodic (2), or none."},
    {1190, 2, "#i8 and #i9 = %s and %s: both y sides have to be periodic (2), or none."},
    {1196, 2, "#i10 and #i11 = %s and %s: both z sides have to be periodic (2), or none."},
    // trigonometric transforms
    {396, 0, "Trigonometric transforms:"},
    {397, 0, "Error."},
    {398, 0, "Warning."},
    {407, 0, "There is no text for this message."},
    {408, 1, "%s cannot be opened. The message is:"},
    {449, 1, "#i6 = %s: the call before this commit did not succeed. Begin with init."},
    {451, 1, "#i0 = %s: there have to be at least 2 intervals."},
    {453, 1, "#i5 = %s: the type of the transform has to be 0 to 5."},
    {457, 0, "The tables of the transform have changed since the commit."},
    {461, 1, "#i6 = %s: the call before this transform did not succeed. Begin with init."},
    {465, 1, "#i0 = %s: the transform cannot be normalised."},
    {467, 1, "#r0 = %g: the tolerance of ends has to be positive. It becomes the usual one."},
    {472, 1, "The first value, f(0) of a sine transform, should be 0. Its size is %s."},
    {475, 1, "The last value, f(n) of a sine transform, should be 0. Its size is %s."},
    {478, 1, "The last value, f(n) of this cosine transform, should be 0. Its size is %s."},
    {481, 1, "#i9 = %s: the number of threads cannot be negative. It becomes 1."},
    {484, 1, "The first value, f(0) of this sine transform, should be 0. Its size is %s."},
    {487, 1, "The Fourier transform behind it failed: %s"},
};

// Every text has a number for callers who count elements from 0, and another for those who count
// from 1; texts of transforms have one for each precision besides.
struct Numbers {
  // Both ends belong to the range. The number first corresponds to base in the table of messages,
  // and those after it follow in step.
  int32_t first, last, base;
  bool from_0;
};
// The ranges do not overlap, so the order of the rows does not matter. Numbers from 566 to 1183
// belong to none. The ranges 410 to 448, 488 to 526 and 527 to 565 all lead to the texts at 449 to
// 487.
constexpr Numbers numbers[] = {
    {10, 202, 10, true},    {203, 395, 10, false},    {396, 409, 396, true},
    {410, 448, 449, false}, {449, 487, 449, true},    {488, 526, 449, false},
    {527, 565, 449, true},  {1184, 1201, 1184, true}, {1202, 1219, 1184, false}};

}  // namespace

// Finds the text in two steps, range and then message, writes out the names of the places, and
// formats the caller's values last. Those values have to match the conversions of the text in
// order and type. The result is null when there is no text, so callers have to be ready for that.
QEL_EXPORT const char* qel_serv_get_msg(int32_t number, int32_t count, ...) {
  const auto range = std::find_if(std::begin(numbers), std::end(numbers), [=](const Numbers& n) {
    return n.first <= number && number <= n.last;
  });
  if (range == std::end(numbers)) return nullptr;
  // Moves the number into the range that the table uses. 206 lies in the row that starts at 203
  // with base 10, so it becomes 13.
  number += range->base - range->first;
  // Number and count both have to match. A call for 13 with a count of 0 finds nothing, as that
  // text takes one value.
  const auto message =
      std::find_if(std::begin(messages), std::end(messages),
                   [=](const Message& m) { return m.number == number && m.count == count; });
  if (message == std::end(messages)) return nullptr;

  // Has to hold the longest text with its places written out and the final zero. A place grows on
  // the way: #i5 has 3 characters, PdeIntParams[5] has 15.
  char named[512];
  char* to = named;
  // Copies the text and replaces the places. The conversions pass through untouched, and the names
  // put in contain no percent sign, so the format keeps just the conversions of the table.
  for (const char* from = message->text; *from;) {
    if (*from != '#') {
      *to++ = *from++;
      continue;
    }
    // Any letter other than r counts as an integer place.
    const bool real = from[1] == 'r';
    char* end;
    // Skips the sign and the letter, then reads digits up to the first other character. For #i12 =
    // %s, place is 12 and end points at the blank.
    const long place = std::strtol(from + 2, &end, 10);
    // Callers who count from 0 see PdeIntParams[12]; the others see PdeIntParams(13), the same
    // element with the index one higher.
    to += std::sprintf(to, range->from_0 ? "%s[%ld]" : "%s(%ld)",
                       real ? "PdeRealParams" : "PdeIntParams", place + !range->from_0);
    from = end;
  }
  *to = 0;

  // Outlives the call, and each thread has its own. The next call on the same thread overwrites
  // it, so a text that is needed longer has to be copied.
  thread_local char text[512];
  va_list values;
  // count is the last named parameter, where the values begin.
  va_start(values, count);
  // A longer result is cut to 511 characters and still ends in a zero.
  std::vsnprintf(text, sizeof text, named, values);
  va_end(values);
  return text;
}
