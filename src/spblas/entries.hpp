#pragma once

// Products of a matrix that is a list of entries in any order.

#include "spblas/products.hpp"

namespace qel::spblas {

struct DiagonalOnly {
  template <class Int>
  auto operator()(Int own) const {
    return [own](Int column) { return column == own; };
  }
};

template <class T, class Int>
struct Coo {
  const T* value;
  const Int *row, *column;
  int64_t count;
  Coo part(Range of) const {
    return {value + of.begin, row + of.begin, column + of.begin, of.end - of.begin};
  }
};

// How far apart neighbours in the list are, by a sample of them.
template <class T, class Int>
int64_t reach(const Coo<T, Int>& a, int64_t count) {
  constexpr int64_t samples = 16, length = 16;
  int64_t sum = 0;
  for (int64_t i = 0; i < samples && count >= samples * length; ++i) {
    const auto spread = [&](const Int* index) {
      const Int* const from = index + count / samples * i;
      const auto [low, high] = std::minmax_element(from, from + length);
      return int64_t{*high} - *low;
    };
    sum += std::max(spread(a.row), spread(a.column));
  }
  return sum / samples;
}

// How alpha, a value and an element of x meet. Who leads a complex product can be seen in the last
// bit of its imaginary part.
struct Order {
  bool element_first = false;  // value * (alpha * x) in place of x * (alpha * value)
  bool factor_leads[2] = {};   // alpha * value leads x, in the entry's own term and in its mirror
  bool diagonal_exchanged = false;  // on the diagonal, value and alpha change places as leaders
};

template <class T, class Int>
constexpr Order order(Variant v, bool vector) {
  const bool antisymmetric = v.shape == Shape::antisymmetric;
  const bool mirrored = antisymmetric || v.shape == Shape::symmetric || v.shape == Shape::hermitian;
  Order o;
  if (mirrored) o.element_first = wide<Int> && (vector || !antisymmetric);
  if (v.shape == Shape::triangular && v.unit) o.element_first = wide<Int> || !vector;
  if (std::same_as<T, ComplexFloat> && !vector && !o.element_first) {
    o.factor_leads[0] = v.shape == Shape::general ? !v.by_columns : mirrored;
    o.factor_leads[1] = mirrored && (antisymmetric || v.unit);
  }
  if (Complex<T> && vector && mirrored && !antisymmetric && !v.unit)
    o.diagonal_exchanged = std::same_as<T, ComplexFloat> || is_conjugated(v.op);
  return o;
}

// What an entry also is at (column, row), if anything.
enum class Mirror { none, same, conjugate, minus };

// What a part of a column is held in. A single complex element fills a register of 16 bytes, `c`
// twice: spread over scalar instructions, products take up to twice as long.
template <class Part>
using Held = std::conditional_t<Complex<Part>, Vec<Part, int(16 / sizeof(Part))>, Part>;
template <class Part, class T>
inline Held<Part> held(const T* p) {
  if constexpr (std::same_as<Part, ComplexFloat>)
    return splat<Held<Part>>(*p);
  else
    return load<Held<Part>>(p);
}
template <class Part, class T>
inline void put(T* p, Held<Part> element) {
  __builtin_memcpy(p, &element, sizeof(Part));
}
template <class Part, class T>
inline Part held(Few<T> from) {
  return load<Part>(from);
}
template <class Part, class T>
inline void put(Few<T> to, const Part& elements) {
  store(to, elements);
}
// The same value in all places.
template <class Part, class T>
inline Held<Part> everywhere(const T* p) {
  if constexpr (lanes<Part> == 1)
    return held<Part>(p);
  else
    return splat<Part>(*p);
}

template <bool factor_leads, class V>
inline V add_term(V sum, V x, V factor) {
  return factor_leads ? add_product<true>(sum, factor, x) : add_product<true>(sum, x, factor);
}

// y += alpha * A * x, one entry after the other. The row stays in registers while the next entry
// has the same one.
template <Order order, bool mirrored, int count, class Use, class T, class Int, class X, class Y>
[[gnu::noinline, gnu::flatten]] void add_entries(const Coo<T, Int>& a, Use use, Mirror mirror,
                                                 bool conjugated, T alpha, X x, Y y) {
  using Part = typename Y::Part;
  using V = Held<Part>;
  constexpr bool value_leads = order.element_first;
  const V scale = everywhere<Part>(&alpha);
  const auto element = [&](Int row, int p) {
    const V e = held<Part>(x.at(row, p));
    return order.element_first ? scaled(e, scale) : e;
  };
  const auto factor = [&](V value) { return order.element_first ? value : scaled(value, scale); };
  for (int64_t i = 0; i < a.count;) {
    const Int row = a.row[i];
    const auto counted = use(row);
    if (!counted(a.column[i])) {
      ++i;
      continue;
    }
    V sums[count], own[count];
    EACH(p, count) {
      sums[p] = held<Part>(y.at(row, p));
      if (mirrored) own[p] = element(row, p);
    }
    do {
      const Int column = a.column[i];
      const V stored = everywhere<Part>(a.value + i), value = conjugated ? conj(stored) : stored;
      if (mirrored && column == row) {
        const V t = order.diagonal_exchanged ? scaled(scale, value) : scaled(value, scale);
        EACH(p, count) sums[p] = add_product<true>(sums[p], held<Part>(x.at(row, p)), t);
        continue;
      }
      const V direct = factor(value);
      EACH(p, count)
        sums[p] =
            add_term < value_leads || order.factor_leads[0] > (sums[p], element(column, p), direct);
      if constexpr (mirrored) {
        V back = direct;
        if (mirror == Mirror::minus) back = -direct;
        if (Complex<T> && mirror == Mirror::conjugate) back = factor(conj(value));
        EACH(p, count) {
          const auto target = y.at(column, p);
          put<Part>(target, add_term < value_leads ||
                                order.factor_leads[1] > (held<Part>(target), own[p], back));
        }
      }
    } while (++i < a.count && a.row[i] == row && counted(a.column[i]));
    EACH(p, count) put<Part>(y.at(row, p), sums[p]);
  }
}

}  // namespace qel::spblas
