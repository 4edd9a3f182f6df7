/*
 * Chooses how complex lines of a given length are transformed, and runs them. make fills a
 * LineEngine with the implementations that suit n; row and columns then only test which of them
 * are there, in a fixed order. Where no engine for columns was made, each column is transformed as
 * a row by way of a buffer. row and columns leave the engine as it is, so what a call changes is
 * its output and its work memory.
 */
#include "dft/line/line.hpp"

#include "dft/line/engine.hpp"

namespace qel::dft {
namespace {

constexpr int64_t longest_columns = 2048;  // beyond, their tiles fill the second cache
// Beyond, there is no memory, and lengths that are computed from it would not fit.
constexpr int64_t longest = int64_t{1} << 44;

// Lines that do not fill a vector, beside zeros.
template <class C>
void few_columns(const Columns<C>& columns, Dir dir, int64_t lines, const C* in, int64_t is, C* out,
                 int64_t os, Real<C> scale, C* work) {
  using V = Vec<C>;
  // Each of the n elements gets a whole vector in work, so the transform there is the one for a
  // full group; store_partial then leaves out the lanes that belong to no line.
  for (int64_t j = 0; j < columns.n; ++j)
    store(work + j * V::lanes, load_partial<V>(in + j * is, lines));
  columns.run_in_work(dir, scale, work);
  for (int64_t k = 0; k < columns.n; ++k)
    store_partial(out + k * os, load<V>(work + k * V::lanes), lines);
}

// Apart from the short ones, which would notice the registers that this needs.
template <class C>
[[gnu::noinline]] void long_row(const LineEngine<C>& engine, Dir dir, const C* in, C* out,
                                Real<C> scale, C* work) {
  // make adds the chirp when nothing else serves rows, so the last branch needs no test of its
  // own.
  if (engine.prime_line)
    engine.prime_line->run(dir, in, out, scale);
  else if (engine.cyclic_line)
    engine.cyclic_line->run(dir, in, out, scale, work);
  else if (engine.split_line)
    engine.split_line->run(dir, in, out, scale, work);
  else if (engine.long_line)
    engine.long_line->run(dir, in, out, scale, work);
  else if (engine.medium_line)
    engine.medium_line->run(dir, in, out, scale, work);
  else
    engine.chirp->run(dir, in, out, scale, work);
}

}  // namespace

template <class C>
void Line<C>::row(Dir dir, const C* in, C* out, Real<C> scale, void* work) const {
  if (engine->short_line) return engine->short_line->run(dir, in, out, scale);
  // With complex values on both sides find_tiny serves both directions or neither, so the first
  // entry answers for both.
  if (engine->tiny[0]) return engine->tiny[(int)dir].row(in, out, scale);
  long_row(*engine, dir, in, out, scale, static_cast<C*>(work));
}

template <class C>
void Line<C>::columns(Dir dir, int64_t lines, const C* in, int64_t is, C* out, int64_t os,
                      Real<C> scale, void* work) const {
  constexpr int64_t L = Vec<C>::lanes;
  if (engine->columns) {
    C* const memory = static_cast<C*>(work);
    const int64_t full = lines / L * L;
    engine->columns->run(dir, full / L, in, is, out, os, scale, memory);
    // With L = 4, 11 lines go as two vectors and 3 are left. That is more than L / 2, so they go
    // beside zeros unless n is above 100.
    const bool are_few = lines - full <= L / 2 || n > 100;  // and faster one by one
    // The short line may stand in only where make built the columns from its radices.
    if (engine->has_same_bits && are_few)
      for (int64_t l = full; l < lines; ++l)
        engine->short_line->run(dir, in + l, is, out + l, os, scale);
    else if (full < lines)
      few_columns(*engine->columns, dir, lines - full, in + full, is, out + full, os, scale,
                  memory);
  } else {
    // The buffer lies behind the bytes that row itself works in, as both are in use at once.
    const RowBuffer<C> buffer(n * sizeof(C));
    by_rows(buffer, static_cast<char*>(work) + engine->row_bytes(), lines, n, in, is, n, out, os,
            [&](const C* from, C* to) { row(dir, from, to, scale, work); });
  }
}

template <class C>
size_t Line<C>::row_bytes() const {
  return engine->row_bytes();
}

template <class C>
Status Line<C>::make(int64_t length, Memory& memory, bool spares_work) {
  static_assert(std::is_trivially_destructible_v<LineEngine<C>>);  // its memory is only released
  n = length;
  // A length beyond the limit is reported in the same way as a refused block.
  void* const place = n <= longest ? memory.take(sizeof(LineEngine<C>)) : nullptr;
  if (!place) return no_memory;
  auto* const engine = new (place) LineEngine<C>;
  for (const Dir dir : {Dir::forward, Dir::backward})
    engine->tiny[(int)dir] = find_tiny<C, C>(dir, n);
  this->engine = engine;
  const Radices radices = split<C>(n);
  const int64_t n1 = MediumLine<C>::rows(n), rows = LongLine<C>::rows(n, spares_work);
  const int64_t columns = SplitLine<C>::columns(n);
  const bool is_prime_line = PrimeLine<C>::serves(n), is_cyclic = CyclicLine<Line<C>>::serves(n);
  Status status = ok;
  if (rows) {
    status = engine->long_line.emplace().make(n, rows, memory, spares_work);
  } else if (radices.count || is_prime_line || is_cyclic || columns) {
    // The roots end with this block, so nothing made from them here may keep a reference to them.
    const Roots<C> roots(n);
    if (!roots.usable()) return no_memory;
    // The first that serves the length wins. If none does, status stays ok and the chirp is made
    // further down.
    if (ShortLine<C>::serves(n))
      status = engine->short_line.emplace().make(roots, memory);
    else if (is_prime_line)
      status = engine->prime_line.emplace().make(roots, memory);
    else if (is_cyclic)
      status = engine->cyclic_line.emplace().make(roots, memory);
    else if (columns)
      status = engine->split_line.emplace().make(columns, roots, memory);
    else if (n1)
      status = engine->medium_line.emplace().make(n1, roots, memory);
    // This has to come before the next steps, which reuse status and would hide a failure.
    if (status) return status;
    // Where a single small stage serves the columns, that is faster than the two of a short line.
    engine->has_same_bits = engine->short_line && engine->short_line->has_columns() &&
                            (radices.count > 1 || (radices.count == 1 && n > 32));
    // Taking the radices of the short line, where allowed, lets columns hand it the lines that do
    // not fill a vector.
    if (radices.count && n <= longest_columns)
      status = engine->columns.emplace().make(
          engine->has_same_bits ? engine->short_line->radices() : radices, roots, memory);
  }
  if (!engine->has_row()) status = engine->chirp.emplace().make(n, memory);
  if (status) return status;
  // A call runs either rows or the column engine, so the larger need is enough. Without that
  // engine the buffer comes on top of what a row needs, as columns lays them out one behind the
  // other.
  work_bytes = engine->columns ? std::max(engine->row_bytes(), engine->columns->work() * sizeof(C))
                               : engine->row_bytes() + RowBuffer<C>(n * sizeof(C)).size;
  return ok;
}

// The members are defined in this file, so a further element type needs its own line here.
template struct Line<ComplexFloat>;
template struct Line<ComplexDouble>;

}  // namespace qel::dft
