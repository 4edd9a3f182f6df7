/*
 * Turns n reals into elements 0 to n / 2 of their spectrum and back, for single rows and for
 * adjacent columns. An even n is read as m = n / 2 complex values for a complex line of length m;
 * opposite elements are split after it going forward, and joined before it going backward. An odd
 * n without an algorithm of its own takes a complex line of length n with zero imaginary parts.
 * `make` chooses the algorithm and the size of the work memory, so it must succeed before a
 * transform runs.
 */
#include <new>

#include "dft/line/engine.hpp"

namespace qel::dft {

namespace {

// ---- the spectrum of n reals, and that of the m = n / 2 complex values that they are read as ----

// Elements k and m - k of both.
template <class V>
inline void split_opposites(V& a, V& b, V factor) {
  // With a = Z[k] and b = Z[m - k], `sum` is element k of the spectrum E of the even places.
  // `difference` is that of the odd places, O, already turned by the root w, as `factor` is -i / 2
  // times w. Then E + wO is element k and the conjugate of E - wO is element m - k. In the middle,
  // where k = m - k, both results agree.
  const V sum = multiply_parts(splat_parts<V>(.5), a + conj(b));
  const V difference = mul(factor, a - conj(b));
  a = sum + difference, b = conj(sum - difference);
}
template <class V>
inline void join_opposites(V& a, V& b, V factor) {  // twice as large
  // Undoes split_opposites: a + conj(b) is 2E, and the backward product makes 2iO of a - conj(b).
  // The 2 stays in because an unscaled sum over n elements is twice one over m.
  const V sum = a + conj(b), difference = product<Dir::backward>(factor + factor, a - conj(b));
  a = sum + difference, b = conj(sum - difference);
}
// Element 0 of the complex values holds the elements 0 and m of the spectrum, which are real.
template <class V>
void split_ends(V z, V& first, V& last) {
  // The real part of Z[0] sums the even places, the imaginary part the odd ones. So (4, 2) gives 6
  // for element 0 and 2 for element m. `z` is passed by value, which lets `first` be the very
  // place it came from.
  first = join_parts(z + swap_parts(z), V{}), last = join_parts(z - swap_parts(z), V{});
}
template <class V>
V join_ends(V first, V last) {
  // Imaginary parts of the two ends are dropped. Ends 6 and 2 give (8, 4), twice the (4, 2) they
  // came from, in keeping with join_opposites.
  return join_parts(first + last, swap_parts(first - last));
}

// ---- one line ----

template <class C, class Change>
void change_pairs(int64_t m, const C* in, C* out, const C* factors, const Change& change) {
  using V = Vec<C>;
  using Two = Vec<C, 2>;
  constexpr int64_t L = V::lanes, longest_fresh = 50;
  // Element 0 is left to the callers, as its partner m has no place among the m complex values.
  // `in` may be `out`: both sides of a pair are loaded before either is stored, and no two pairs
  // share an element.
  int64_t k = 1;
  // What has just been written in registers that began elsewhere is there sooner by elements.
  if (L > 2 || m > longest_fresh)
    for (; 2 * (k + L) <= m + 1; k += L) {
      // The mirrored vector ends at m - k, and reversing it puts m - k - l beside k + l. The loop
      // stops before the two sides overlap: for m = 16 and L = 4 it takes 1 to 4 with 15 to 12,
      // but not 5 to 8 with 11 to 8. The loops below then take 5, 6 with 11, 10, and singly 7 with
      // 9 and 8 with itself.
      const int64_t mirrored = m - k - L + 1;
      V a = load<V>(in + k), b = reversed(load<V>(in + mirrored));
      change(a, b, load<V>(factors + k));
      store(out + k, a), store(out + mirrored, reversed(b));
    }
  for (; 2 * (k + 2) <= m + 1; k += 2) {
    Two a = gathered<Two>([=](int l) { return in + k + l; });
    Two b = gathered<Two>([=](int l) { return in + m - k - l; });
    change(a, b, load<Two>(factors + k));
    store(out + k, a), store(out + m - k - 1, reversed(b));
  }
  // For even m the last step has k = m - k, and both stores write the same value to one place.
  for (; 2 * k <= m; ++k) {
    V a = first_lane<V>(in[k]), b = first_lane<V>(in[m - k]);
    change(a, b, first_lane<V>(factors[k]));
    out[m - k] = b[0], out[k] = a[0];
  }
}

// ---- adjacent lines ----

// Lines in a block are transformed in place, between `read` and `write`. Both see their rows one
// after another, so that neighbouring vectors use what the caches hold of a row. For each vector
// they get the row, the number of its first line, the lines that are left from there on, and where
// that stands.
template <class C, class Read, class Write>
void by_blocks(const Line<C>& line, Dir dir, int64_t lines, Real<C> scale, C* work,
               int64_t read_rows, Read read, int64_t written_rows, Write write) {
  constexpr int64_t L = Vec<C>::lanes;
  const Block<C> block(line.n);
  for (int64_t l0 = 0; l0 < lines; l0 += block.lines) {
    const int64_t now = std::min(block.lines, lines - l0), full = now / L * L;
    const auto each = [=](int64_t rows, auto visit) {
      for (int64_t k = 0; k < rows; ++k) {
        for (int64_t l = 0; l < full; l += L) visit(k, l0 + l, L, work + l);
        if (full < now) visit(k, l0 + full, now - full, work + full);
      }
    };
    each(read_rows, read);
    // Lines are rounded up to whole vectors, 12 for 10, since `read` stores whole vectors too. The
    // line's own work begins behind the block, and `make` counts both.
    line.columns(dir, round_up(now, L), work, block.pitch, work, block.pitch, scale,
                 work + block.size);
    each(written_rows, write);
  }
}

}  // namespace

template <class C>
size_t RealLine<C>::row_bytes() const {
  // The tests keep the order of forward_row and backward_row, so that the size fits the algorithm
  // that will run. Change them together.
  if (engine->tiny_forward || engine->short_line || engine->prime_line) return 0;
  if (engine->cyclic_line) return engine->cyclic_line->work_bytes();
  if (engine->split_line) return engine->split_line->work_bytes();
  if (engine->odd_line) return engine->odd_line->work_bytes();
  // An odd n also needs a complex copy of the row, in front of the line's work. Its length is
  // rounded up to a multiple of 8, and the row methods skip the same distance.
  return engine->line.engine->row_bytes() + (n % 2 ? round_up(n, 8) * sizeof(C) : 0);
}

template <class C>
void RealLine<C>::forward_row(const Real<C>* in, C* out, Real<C> scale, void* work) const {
  if (engine->tiny_forward) return engine->tiny_forward.row(in, out, scale);
  if (engine->short_line) return engine->short_line->run(Dir::forward, in, out, scale);
  if (engine->prime_line) return engine->prime_line->forward(in, out, scale);
  if (engine->cyclic_line) return engine->cyclic_line->forward(in, out, scale, work);
  if (engine->split_line) return engine->split_line->forward(in, out, scale, work);
  if (engine->odd_line) return engine->odd_line->forward(in, out, scale, static_cast<C*>(work));
  const Line<C>& line = engine->line;
  const int64_t m = n / 2;
  if (n % 2 == 0) {
    // Reals 2j and 2j + 1 serve as the two parts of value j without a copy. The line fills m
    // places of `out` and split_ends one more, so `out` must hold m + 1.
    line.row(Dir::forward, reinterpret_cast<const C*>(in), out, scale, work);
    split_ends(out[0], out[0], out[m]);
    return change_pairs(m, out, out, engine->factors,
                        [](auto& a, auto& b, auto factor) { split_opposites(a, b, factor); });
  }
  C* const z = static_cast<C*>(work);
  for (int64_t j = 0; j < n; ++j) z[j] = {in[j], 0};
  line.row(Dir::forward, z, z, scale, z + round_up(n, 8));
  std::copy_n(z, m + 1, out);
  // The sum of reals is real, so whatever rounding left here is cleared.
  out[0].im = 0;
}

template <class C>
void RealLine<C>::backward_row(const C* in, Real<C>* out, Real<C> scale, void* work) const {
  if (engine->tiny_backward) return engine->tiny_backward.row(in, out, scale);
  if (engine->short_line) return engine->short_line->run(Dir::backward, in, out, scale);
  if (engine->prime_line) return engine->prime_line->backward(in, out, scale);
  if (engine->cyclic_line) return engine->cyclic_line->backward(in, out, scale, work);
  if (engine->split_line) return engine->split_line->backward(in, out, scale, work);
  if (engine->odd_line) return engine->odd_line->backward(in, out, scale, static_cast<C*>(work));
  const Line<C>& line = engine->line;
  const int64_t m = n / 2;
  if (n % 2 == 0) {
    C* const z = reinterpret_cast<C*>(out);
    const C first = join_ends(in[0], in[m]);
    // The n reals of `out` are room for exactly m complex values, so the joined spectrum is put
    // there and the line runs in place.
    change_pairs(m, in, z, engine->factors,
                 [](auto& a, auto& b, auto factor) { join_opposites(a, b, factor); });
    z[0] = first;
    return line.row(Dir::backward, z, z, scale, work);
  }
  C* const z = static_cast<C*>(work);
  z[0] = {in[0].re, 0};
  // The complex line takes all n elements, so the upper ones are filled with conjugates: for n =
  // 5, elements 1 and 2 also go to 4 and 3.
  for (int64_t k = 1; k <= m; ++k) z[k] = in[k], z[n - k] = conj(in[k]);
  line.row(Dir::backward, z, z, scale, z + round_up(n, 8));
  for (int64_t j = 0; j < n; ++j) out[j] = z[j].re;
}

template <class C>
void RealLine<C>::forward_columns(int64_t lines, const Real<C>* in, int64_t is, C* out, int64_t os,
                                  Real<C> scale, void* work) const {
  using V = Vec<C>;
  using Half = Vec<Real<C>, V::lanes>;
  if (engine->tiny_forward)
    return engine->tiny_forward.adjacent({lines, is, 1, os, 1}, in, out, scale);
  const int64_t n = this->n, m = n / 2;
  const int64_t pitch = Block<C>(engine->line.n).pitch;
  const C* const factors = engine->factors;
  // Here the lines go through forward_row. Its work comes first and the row buffer after it, as
  // `make` adds them up.
  if (!engine->has_columns()) {
    const RowBuffer<C> buffer((m + 1) * sizeof(C));
    by_rows(buffer, static_cast<char*>(work) + row_bytes(), lines, n, in, is, m + 1, out, os,
            [&](const Real<C>* from, C* to) { forward_row(from, to, scale, work); });
  } else if (n % 2 == 0) {
    by_blocks(
        engine->line, Dir::forward, lines, scale, static_cast<C*>(work), m,
        [=](int64_t j, int64_t l, int64_t left, C* z) {
          store(z + j * pitch, join<C>(load_count<Half>(in + 2 * j * is + l, left),
                                       load_count<Half>(in + (2 * j + 1) * is + l, left)));
        },
        m / 2 + 1,
        [=](int64_t k, int64_t l, int64_t left, const C* z) {
          // The block has rows 0 to m - 1, so for k = 0 `b` is loaded from row 0 to stay inside
          // it, and split_ends then replaces it by element m.
          V a = load<V>(z + k * pitch), b = load<V>(z + (k ? m - k : 0) * pitch);
          if (k == 0)
            split_ends(a, a, b);
          else
            split_opposites(a, b, splat<V>(factors[k]));
          store_partial(out + k * os + l, a, left), store_partial(out + (m - k) * os + l, b, left);
        });
  } else {
    by_blocks(
        engine->line, Dir::forward, lines, scale, static_cast<C*>(work), n,
        [=](int64_t j, int64_t l, int64_t left, C* z) {
          store(z + j * pitch, join<C>(load_count<Half>(in + j * is + l, left), Half{}));
        },
        m + 1,
        [=](int64_t k, int64_t l, int64_t left, const C* z) {
          const V x = load<V>(z + k * pitch);
          store_partial(out + k * os + l, k ? x : join_parts(x, V{}), left);
        });
  }
}

template <class C>
void RealLine<C>::backward_columns(int64_t lines, const C* in, int64_t is, Real<C>* out, int64_t os,
                                   Real<C> scale, void* work) const {
  using V = Vec<C>;
  if (engine->tiny_backward)
    return engine->tiny_backward.adjacent({lines, is, 1, os, 1}, in, out, scale);
  const int64_t n = this->n, m = n / 2;
  const int64_t pitch = Block<C>(engine->line.n).pitch;
  const C* const factors = engine->factors;
  if (!engine->has_columns()) {
    const RowBuffer<C> buffer((m + 1) * sizeof(C));
    by_rows(buffer, static_cast<char*>(work) + row_bytes(), lines, m + 1, in, is, n, out, os,
            [&](const C* from, Real<C>* to) { backward_row(from, to, scale, work); });
  } else if (n % 2 == 0) {
    by_blocks(
        engine->line, Dir::backward, lines, scale, static_cast<C*>(work), m / 2 + 1,
        [=](int64_t k, int64_t l, int64_t left, C* z) {
          // One visit fills rows k and m - k, so m / 2 + 1 visits cover the block: for m = 5 they
          // are 0, then 1 with 4 and 2 with 3. Row 0 takes both ends and returns early, as there
          // is no row m to store.
          V a = load_count<V>(in + k * is + l, left),
            b = load_count<V>(in + (m - k) * is + l, left);
          if (k == 0) return store(z, join_ends(a, b));
          join_opposites(a, b, splat<V>(factors[k]));
          store(z + k * pitch, a), store(z + (m - k) * pitch, b);
        },
        m,
        [=](int64_t j, int64_t l, int64_t left, const C* z) {
          const V x = load<V>(z + j * pitch);
          store_partial(out + 2 * j * os + l, part_of<0>(x), left);
          store_partial(out + (2 * j + 1) * os + l, part_of<1>(x), left);
        });
  } else {
    by_blocks(
        engine->line, Dir::backward, lines, scale, static_cast<C*>(work), m + 1,
        [=](int64_t k, int64_t l, int64_t left, C* z) {
          const V x = load_count<V>(in + k * is + l, left);
          if (k == 0) return store(z, join_parts(x, V{}));
          // Reading m + 1 rows fills all n, the upper ones with conjugates as in backward_row.
          store(z + k * pitch, x), store(z + (n - k) * pitch, conj(x));
        },
        n,
        [=](int64_t j, int64_t l, int64_t left, const C* z) {
          store_partial(out + j * os + l, part_of<0>(load<V>(z + j * pitch)), left);
        });
  }
}

template <class C>
Status RealLine<C>::make(int64_t length, Memory& memory, bool spares_work) {
  static_assert(std::is_trivially_destructible_v<RealEngine<C>>);  // its memory is only released
  n = length;
  void* const place = memory.take(sizeof(RealEngine<C>));
  if (!place) return no_memory;
  auto* const engine = new (place) RealEngine<C>{};
  engine->tiny_forward = find_tiny<Real<C>, C>(Dir::forward, n);
  engine->tiny_backward = find_tiny<C, Real<C>>(Dir::backward, n);
  const bool even = n % 2 == 0, is_prime_line = PrimeLine<Real<C>>::serves(n);
  const bool is_cyclic = CyclicLine<RealLine<C>>::serves(n);
  // Lengths with a short, split or odd row algorithm get the complex line as well, because blocks
  // of columns run on it.
  if (!is_prime_line && !is_cyclic)
    if (const Status status = make_line(even ? n / 2 : n, memory, &engine->line, spares_work))
      return status;
  // `roots` ends with this call, so a row algorithm has to copy what it needs later, as
  // RealSplitLine does with its turns.
  const auto make_row = [&](auto& row) {
    const Roots<C> roots(n);
    return roots.usable() ? row.emplace().make(roots, memory) : no_memory;
  };
  Status status = ok;
  // The first that serves is taken. If none does, `status` stays ok and rows use the complex line.
  if (ShortRealLine<C>::serves(n))
    status = make_row(engine->short_line);
  else if (is_prime_line)
    status = make_row(engine->prime_line);
  else if (is_cyclic)
    status = make_row(engine->cyclic_line);
  else if (RealSplitLine<C>::factor(n))
    status = make_row(engine->split_line);
  else if (OddLine<C>::factor(n))
    status = make_row(engine->odd_line);
  if (status) return status;
  if (even) {
    const Roots<C> roots(n);
    // Pairs go up to k = m / 2, which is n / 4 rounded down: n = 10 needs factors 0, 1 and 2.
    C* const factors = memory.take<C>(n / 4 + 1);
    if (!roots.usable() || !factors) return no_memory;
    for (int64_t k = 0; k <= n / 4; ++k) {
      const C root = roots(k);
      factors[k] = {root.im / 2, -root.re / 2};
    }
    engine->factors = factors;
  }
  // The member must be set before the sizes are found, as row_bytes() reads it and not the local
  // variable. An early return above leaves it unchanged, though `n` is already new.
  this->engine = engine;
  // One size serves rows and columns. Blocks and rows never run together, so the larger counts;
  // with a row buffer, both parts are in use at once and add up.
  work_bytes = engine->has_columns()
                   ? std::max(row_bytes(),
                              engine->line.work_bytes + Block<C>(engine->line.n).size * sizeof(C))
                   : row_bytes() + RowBuffer<C>((n / 2 + 1) * sizeof(C)).size;
  return ok;
}

template struct RealLine<ComplexFloat>;
template struct RealLine<ComplexDouble>;

}  // namespace qel::dft
