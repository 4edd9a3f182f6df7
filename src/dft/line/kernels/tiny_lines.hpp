/*
 * Transforms lines so short that their length is a template parameter. find_tiny turns a direction
 * and a length known only at run time into a table of functions, all built on a Kernel whose run
 * pulls elements through a read callback and hands results to a write callback. The drivers differ
 * in these callbacks and in how many lines share a register: groups that fill registers go first,
 * what is left goes line by line. A scale of 1 takes a path without multiplications.
 */
#pragma once

// The kernels behind Tiny. Each precision has a file for complex lines and one for real ones, as
// they take the compiler long.

#include "dft/line/real_small.hpp"
#include "dft/line/stage.hpp"
#include "dft/line/tiny.hpp"
#include "simd/columns.hpp"
#include "simd/parts.hpp"

namespace qel::dft {
namespace {

// ---- transforms of read(0), read(1) ... with results for write(0, ...), write(1, ...) ... ----

template <class In, class Out, int N, Dir dir>
struct Kernel {  // complex lines
  using Element = Out;
  static constexpr int reads = N, writes = N;
  template <class V, class Read, class Write>
  static void run(const Read& read, const Write& write) {
    // The transform itself knows no direction; dir only decides through place where result k goes.
    dft<N, V>(read, [&](int k, V x) { write(place<dir, N>(k), x); });
  }
};

// Half a spectrum goes by pairs of reals.
template <std::floating_point R, class C, int N>
struct Kernel<R, C, N, Dir::forward> {
  using Element = R;
  // The N / 2 + 1 complex values count as pairs of reals: N = 5 writes 6 reals, N = 8 writes 10.
  static constexpr int reads = N, writes = N / 2 * 2 + 2;
  template <class V, class Read, class Write>
  static void run(const Read& read, const Write& write) {
    to_spectrum<N, V>(read, write);
  }
};
template <class C, std::floating_point R, int N>
struct Kernel<C, R, N, Dir::backward> {
  using Element = R;
  static constexpr int reads = N / 2 * 2 + 2, writes = N;
  template <class V, class Read, class Write>
  static void run(const Read& read, const Write& write) {
    from_spectrum<N, V>(read, write);
  }
};

// ---- lines in memory ----

// Where the elements of a line lie, at a distance that is known for dense lines.
template <class T>
struct DensePlaces {
  T* first;
  T* operator[](int j) const { return first + j; }
};
template <class T, int n>
struct SteppingPlaces : Legs<T, n, 4> {
  SteppingPlaces(T* first, int64_t step) : Legs<T, n, 4>(step) { this->begin(first); }
};
// That of element j when complex elements are read as pairs of reals.
template <class Element, class Places>
auto place_of(const Places& places, int j) {
  using T = std::remove_pointer_t<decltype(places[0])>;
  using Same = std::conditional_t<std::is_const_v<T>, const Element, Element>;
  // Real 5 of a complex line is the second real of complex element 2, as 5 / 2 = 2 and 5 % 2 = 1.
  if constexpr (std::same_as<T, Same>)
    return places[j];
  else
    return reinterpret_cast<Same*>(places[j / 2]) + j % 2;
}

// One element, which moves as one number, and zeros behind it.
template <class V, class T>
V load_one(const T* p) {
  // In the 16-byte registers of one_line a ComplexDouble fills the register and is loaded as it
  // is. A ComplexFloat has 8 bytes and goes as one double, a float as one float, so that nothing
  // behind the element is read.
  if constexpr (V::lanes == 1) return load<V>(p);
  using Whole = std::conditional_t<sizeof(T) == 4, float, double>;
  typedef Whole Wholes __attribute__((vector_size(sizeof(V))));
  return {(typename V::Native)Wholes{load<Whole>(p)}};
}
template <class V, class T>
void store_one(T* p, V x) {
  if constexpr (V::lanes == 1) return store(p, x);
  using Whole = std::conditional_t<sizeof(T) == 4, float, double>;
  typedef Whole Wholes __attribute__((vector_size(sizeof(V))));
  // Only the first element is written; the lanes behind it belong to no line and are dropped.
  store(p, ((Wholes)x.v)[0]);
}

// Registers have 16 bytes here however wide Vec is by default, since only the first element of
// each is used. From and To tell no more than where elements lie, so dense and stepping lines
// share this.
template <class K, class From, class To, class Scale>
void one_line(const From& from, const To& to, Scale scaled) {
  using T = typename K::Element;
  using V = Vec<T, 16 / sizeof(T)>;
  K::template run<V>([&](int j) { return load_one<V>(place_of<T>(from, j)); },
                     [&](int k, V x) { store_one(place_of<T>(to, k), scaled(x)); });
}

// As many lines as a register has lanes.
template <class K, class V, class In, class Out, class Scale>
void dense_lines(const In* in, int64_t il, Out* out, int64_t ol, Scale scaled) {
  using T = typename K::Element;
  V x[K::reads], y[K::writes];
  // The distance between lines is counted in T: for complex elements read as reals, il becomes 2 *
  // il.
  load_columns(reinterpret_cast<const T*>(in), il * (sizeof(In) / sizeof(T)), x);
  K::template run<V>([&](int j) { return x[j]; }, [&](int k, V value) { y[k] = scaled(value); });
  // The whole group has been read before anything is stored, so it may overwrite its own input.
  store_columns(reinterpret_cast<T*>(out), ol * (sizeof(Out) / sizeof(T)), y);
}

// The same beside each other.
template <class K, class V, class In, class Out, class Scale>
void adjacent_lines(const In* in, int64_t is, Out* out, int64_t os, Scale scaled) {
  using T = typename K::Element;
  // With the same type on both sides a register is simply one element of neighbouring lines, so
  // the kernel can work on memory directly. Otherwise complex values have to be split into parts
  // first, which takes the arrays below.
  if constexpr (std::same_as<In, Out>) {
    const SteppingPlaces<const In, K::reads> from(in, is);
    const SteppingPlaces<Out, K::writes> to(out, os);
    return K::template run<V>([&](int j) { return load<V>(from[j]); },
                              [&](int k, V value) { store(to[k], scaled(value)); });
  }
  V x[K::reads], y[K::writes];
  EACH(j, K::reads)
    if constexpr (std::same_as<In, T>) {
      x[j] = load<V>(in + j * is);
    } else if (j % 2 == 0) {
      // One complex value of each line becomes a register of real parts and one of imaginary
      // parts. This fills x[j] and x[j + 1] together, so odd j have nothing left to do.
      const Parts<V> pair = load_parts<V>(in + j / 2 * is);
      x[j] = pair.re, x[j + 1] = pair.im;
    }
  K::template run<V>([&](int j) { return x[j]; }, [&](int k, V value) { y[k] = scaled(value); });
  EACH(k, K::writes)
    if constexpr (std::same_as<Out, T>)
      store(out + k * os, y[k]);
    else if (k % 2 == 0)
      store_parts(out + k / 2 * os, Parts<V>{y[k], y[k + 1]});
}

// work(scaled), which multiplies the results unless that is by 1.
template <class Out, class Work>
auto with_scale(Real<Out> scale, const Work& work) {
  // The test is made once, outside the loops: work is compiled for either function.
  if (scale == 1) return work([](auto x) { return x; });
  return work([=]<class V>(V x) { return multiply_parts(splat_parts<V>(scale), x); });
}

// take(type of registers, in, out) for as many lines as fill whole ones, then half ones; returns
// how many are left.
template <class T, class In, class Out, class Take>
int64_t take_groups(int64_t lines, const In*& in, int64_t il, Out*& out, int64_t ol,
                    const Take& take) {
  const auto fill = [&]<class V>(std::type_identity<V> registers) {
    for (; lines >= V::lanes; lines -= V::lanes, in += V::lanes * il, out += V::lanes * ol)
      take(registers, in, out);
  };
  // With L = 8, 13 lines go as one group of 8 and one of 4, and 1 is returned. As in and out are
  // references, they then point at that last line. For L = 2 half a register would be a single
  // line, which is left to the caller.
  constexpr int L = Vec<T>::lanes;
  fill(std::type_identity<Vec<T, L>>{});
  if constexpr (L > 2) fill(std::type_identity<Vec<T, L / 2>>{});
  return lines;
}

template <class K, class In, class Out>
[[gnu::flatten, gnu::noinline]] void dense_line(const In* in, Out* out) {
  // This is the length itself: the side with the half spectrum counts one or two reals more, as
  // with 9 reads and 10 writes.
  constexpr int n = std::min(K::reads, K::writes);
  if constexpr (!std::same_as<In, Out> && (n == 9 || n == 11 || n == 13))
    return side_by_side<n>(in, out);
  // No scale is applied in this function, so dense may come here only when the scale is 1.
  one_line<K>(DensePlaces<const In>{in}, DensePlaces<Out>{out}, [](auto x) { return x; });
}

// Elements of a line are neighbours, so only the distances il and ol between lines are used, not
// the steps is and os.
template <class K, class In, class Out>
[[gnu::flatten]] void dense(const Spread& s, const In* in, Out* out, Real<Out> scale) {
  with_scale<Out>(scale, [&](auto scaled) {
    const int64_t il = s.il, ol = s.ol;
    int64_t lines = take_groups<typename K::Element>(
        s.lines, in, il, out, ol, [=]<class V>(std::type_identity<V>, const In* from, Out* to) {
          dense_lines<K, V>(from, il, to, ol, scaled);
        });
    // take_groups has moved in and out past the lines it took, so this goes on where it stopped.
    for (; lines > 0; --lines, in += il, out += ol)
      if (scale == 1)
        dense_line<K>(in, out);
      else
        one_line<K>(DensePlaces<const In>{in}, DensePlaces<Out>{out}, scaled);
  });
}

template <class K, class In, class Out>
[[gnu::flatten]] void stepping(const Spread& s, const In* in, Out* out, Real<Out> scale) {
  // The kernel counts reals on the side of the spectrum, but places there are complex elements,
  // half as many: for N = 5, 6 reads come from 3 places.
  constexpr int legs_in = Complex<In> && !Complex<Out> ? K::reads / 2 : K::reads,
                legs_out = Complex<Out> && !Complex<In> ? K::writes / 2 : K::writes;
  const auto each = [=, lines = s.lines, is = s.is, il = s.il, os = s.os, ol = s.ol](auto scaled) {
    for (int64_t l = 0; l < lines; ++l) {
      int64_t from = is, to = os;
      // This emits no instruction, but the compiler must assume that both steps changed, and so
      // cannot prepare places from them before the loop. Results do not depend on it.
      asm("" : "+r"(from), "+r"(to));
      one_line<K>(SteppingPlaces<const In, legs_in>(in + l * il, from),
                  SteppingPlaces<Out, legs_out>(out + l * ol, to), scaled);
    }
  };
  with_scale<Out>(scale, each);
}

template <class K, class In, class Out>
[[gnu::flatten]] void adjacent(const Spread& s, const In* in, Out* out, Real<Out> scale) {
  const int64_t is = s.is, os = s.os;
  const auto groups = [&](auto scaled) {
    // Neighbouring lines begin one element apart, hence the distances of 1.
    return take_groups<typename K::Element>(
        s.lines, in, 1, out, 1, [=]<class V>(std::type_identity<V>, const In* from, Out* to) {
          adjacent_lines<K, V>(from, is, to, os, scaled);
        });
  };
  const int64_t lines = with_scale<Out>(scale, groups);
  // The lines that are left keep their steps and lie 1 apart; in and out already point at the
  // first of them.
  if (lines > 0) stepping<K>({lines, is, 1, os, 1}, in, out, scale);
}

// The line goes unscaled, and the last two arguments are not used. With a single array the result
// replaces the input, even if out is given.
template <class K, class In, class Out>
int32_t compute(DftDescriptor* d, void* in, void* out, void*, void*) {
  if (!in) return invalid;
  if (d->array_count == 1 || !out) out = in;
  dense_line<K>(static_cast<const In*>(in), static_cast<Out*>(out));
  return ok;
}

template <class K, class In, class Out>
constexpr Tiny<In, Out> tiny = {dense<K, In, Out>, adjacent<K, In, Out>, stepping<K, In, Out>,
                                dense_line<K, In, Out>, compute<K, In, Out>};

}  // namespace

template <class In, class Out>
Tiny<In, Out> find_tiny(Dir dir, int64_t n) {
  // It stays empty for lengths beyond longest_tiny and for a direction that the types rule out:
  // real results exist only backward, real input only forward. Callers have to test for that.
  Tiny<In, Out> found{};
  repeat<longest_tiny>([&](auto i) {
    constexpr int N = i + 1;
    if (N != n) return;
    if constexpr (Complex<Out>)
      if (dir == Dir::forward) found = tiny<Kernel<In, Out, N, Dir::forward>, In, Out>;
    if constexpr (Complex<In>)
      if (dir == Dir::backward) found = tiny<Kernel<In, Out, N, Dir::backward>, In, Out>;
  });
  return found;
}

}  // namespace qel::dft
