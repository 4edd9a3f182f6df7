#pragma once

// The way of one direction through the data: all lines along one axis, then along the next.

#include "dft/line/tiny.hpp"
#include "dft/plan/settings.hpp"

namespace qel::dft {

inline constexpr int most_axes = 8;  // seven dimensions and the batch

// A dimension, or a batch without a line. Steps count elements of each side; half a spectrum has
// n / 2 + 1 in its first dimension.
struct Axis {
  int64_t count, in, out;
  const void* line;
};

// All lines along one axis.
struct Pass {
  enum Way { rows, columns, blocks };  // singly, adjacent ones as they lie, others by dense blocks
  Way way;
  const void* line;
  int64_t n, in, out;  // length, and steps along a line
  int depth;
  Axis over[most_axes];  // where the lines begin, the nearest first
  int64_t block;         // lines in a dense block
  TinyLines tiny;  // takes all lines of the nearest axis as they lie, if there is such a thing
  int shared;      // which of these axes the threads divide among them,
  int64_t unit;    // and how many lines go together
};

// Everything inside an axis is done for one of its indices after the other, then the lines along
// it. Real data are the first lines of all; backward the last ones, and what is between lies in the
// input or in a work array.
struct Route {
  int levels;
  Axis axis[most_axes];
  Pass pass[most_axes];
  int first;       // the axis whose lines read the input; backward real ones write the output
  int base;        // its lines are done over all indices of this axis at a time
  int top;         // backward real data: the axis whose lines write the work array
  int64_t middle;  // elements of that array or, for packed data, of half a spectrum; 0 for none
  // Large real data out of place: the work array is the output, whose rows have room for all but
  // the last value of a spectrum. Those are transformed by themselves before.
  bool is_in_output;

  int32_t threads;
  int split;  // each thread has a range of this axis to itself; all share what is outside

  size_t line_work, work;  // bytes for each thread: for a line, and with the blocks behind that

  int64_t in_offset, out_offset;
  // Half a spectrum as packed reals: one transform at a time, with the steps of its cells.
  bool is_packed;
  Axis batch;
  int64_t cells[2];
  // In place, but results would overwrite input that is still needed: it is copied first. The
  // output steps of these axes are those of the copy.
  int copied;
  Axis copy[most_axes];
  int64_t copy_length;
};

struct Lines {
  const void* line[7];  // of each dimension with complex lines
  const void* real;     // of the first one of real data
};

// Few calls that do all of a route, one after another.
struct Direct {
  struct Step {  // lines along one axis, those beyond a second one by more calls
    TinyLines tiny;
    const void* line;
    Spread lines;
    Axis again;
  };
  int64_t in_offset, out_offset;
  double scale;
  bool has_middle;  // backward real data: the input is not to be changed
  int count;
  Step step[most_axes];
};

// How the last values of all rows of one transform are had, one after another.
struct LastValues {
  DftConfig config;
  Route route;
  int64_t count;
};

struct Plan {
  Direct direct[2];  // where that is all there is to do: forward, backward
  DftConfig config;
  int32_t threads;
  Lines lines;
  Route route[2];                 // forward, backward
  DftNode* nodes;                 // of the dimensions behind the first
  const LastValues* last_values;  // null unless the way back leads through the output
};

// Which steps of the axes count on each side of a pass.
struct Between {
  int64_t Axis::*in, Axis::*out;
};
inline constexpr Between across = {&Axis::in, &Axis::out}, on_input = {&Axis::in, &Axis::in},
                         on_output = {&Axis::out, &Axis::out};
// Lines of n elements along `a` that begin wherever the indices of some other axes lead.
Pass make_pass(const Axis& a, int64_t n, Between sides, const Axis* begin, const Axis* end);

// Its lines for one index of the axes beyond the nearest.
inline Spread spread_of(const Pass& p) {
  return {p.over[0].count, p.in, p.over[0].in, p.out, p.over[0].out};
}
template <class In, class Out>
TinyLines tiny_lines(const Pass& p, Dir dir) {
  return find_tiny<In, Out>(dir, p.n).lines(spread_of(p));
}

// How many lines of n elements, of so many bytes each, a dense block takes.
int64_t lines_of_block(int64_t n, int64_t element);

// Whether the settings fit together, and there is a way for them.
Status check(const DftConfig& config);

// The steps that count of those that are set.
struct Steps {
  int64_t in, out;
};
Steps steps_of(const DftConfig& config, const DftDimension& dimension);

// The way with the settings of a plan, but for another placement or number of threads.
Route lay_out(const DftConfig& config, const Lines& lines, Dir dir, bool in_place, int32_t threads,
              bool is_in_output = false);

// Whether the output of a way back can serve as its work array, and is so large that it should.
bool suits_output(const DftConfig& config, const Route& route);
// The settings for the last values of its rows, complex data in the other dimensions.
DftConfig settings_of_last_values(const DftConfig& config);

}  // namespace qel::dft
