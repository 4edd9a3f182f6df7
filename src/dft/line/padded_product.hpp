#pragma once

// y[j] = sum over i of x[i] h[i + j], for two sequences at once, each with real factors h of its
// own. Zeros behind x leave room for all that meet, so that a length with small factors will do.

#include "dft/line/line.hpp"
#include "dft/line/roots.hpp"

namespace qel::dft {

// Each x[i] comes as two elements, whose sum belongs to the first sequence and whose difference to
// the second.
struct Opposites {
  int32_t first, second;  // their places
};

// Reals x[0], ... x[size - 1] have as many values
//   X(m) = sum of x[i] exp(-2 pi i (m + 1/4) i / size),
// which neither repeat nor mirror each other. A register holds some of both sequences, and of both
// parts if the elements are complex: those of m = folds * k + lane. The frequencies k are those of
// a matrix whose sides have no common factor, in the order in which they fall out of it.
template <class C, int parts = 1>
class PaddedProduct {
  using V = Vec<C>;
  using R = Real<C>;
  using Reals = Vec<R, V::reals>;
  static constexpr int L = V::lanes, folds = L / 2 / parts;

 public:
  static constexpr int together = 2 * folds;  // places that have their results in a register

  static bool serves(int64_t size) { return find(size).rows; }

  // first(i) and second(i) return the factors h[i] of a sequence.
  template <class First, class Second>
  Status make(int64_t filled, const First& first, const Second& second, Memory& memory) {
    matrix_ = find(filled);
    const int64_t points = size() / folds;
    const Roots<C> roots(4 * size());
    C* const weights = memory.take<C>(size() * folds);
    V* const kernel = memory.take<V>(points);
    const core::Work<V> work(5 * points + size(), 64);  // four spectra, and for find_spectrum()
    const core::Work<int64_t> indices(size(), 64);
    if (!roots.usable() || !weights || !kernel || work.refused() || indices.refused())
      return no_memory;
    for (int64_t place = 0; place < size(); ++place) {
      const int64_t i = indices.data[place] = index(place);
      for (int l = 0; l < folds; ++l)
        weights[place * folds + l] = roots(i * (1 + 4 * l) % (4 * size()));
    }
    weights_ = weights, kernel_ = kernel;

    V* const spectra = work.data;  // of the first and the last factors, for both sequences
    for (int64_t s = 0; s < 4; ++s) {
      const auto factor = [&](int64_t place) {
        const int64_t i = indices.data[place] + s / 2 * size();
        return s % 2 ? second(i) : first(i);
      };
      find_spectrum(factor, spectra + s * points, spectra + 4 * points);
    }
    for (int64_t k = 0; k < points; ++k)
      for (int l = 0; l < L; ++l) {
        const V* const s = spectra + k + l / (L / 2) * points;
        const C a = s[0][l], b = s[2 * points][l];
        reinterpret_cast<C*>(kernel + k)[l] = {(a.re + b.im) / size(), (b.re - a.im) / size()};
      }
    // Whatever stands in places beyond those that are filled does not matter.
    for (int64_t place = 0; place < size(); ++place)
      if (indices.data[place] >= filled) std::fill_n(weights + place * folds, folds, C{});
    return ok;
  }

  int64_t size() const { return folds * matrix_.rows * matrix_.columns(); }
  // Which x and y stand there: columns follow each other. In rows that are matrices themselves, the
  // same rule holds.
  int64_t index(int64_t place) const {
    const auto& [rows, outer, inner, begin, multiply, finish] = matrix_;
    const int64_t row = place / folds % rows, column = place / folds / rows;
    const int64_t in_row = column / inner * inner + column % inner * outer;
    const int64_t points = size() / folds;
    return (row * outer * inner + in_row * rows) % points + place % folds * points;
  }
  int64_t work() const { return size() / folds; }  // in registers

  // `places` say where the elements stand in x. Half of each register of y belongs to the first
  // sequence.
  void run(const R* x, const Opposites* places, Reals* y, void* work) const {
    V* const values = static_cast<V*>(work);
    matrix_.begin(matrix_.columns(), x, places, values, weights_);
    matrix_.multiply(matrix_.rows, values, kernel_);
    matrix_.finish(matrix_.columns(), values, y, weights_);
  }

 private:
  // As both sequences.
  template <class Element>
  void find_spectrum(const Element& element, V* spectrum, V* work) const {
    const int64_t points = size() / folds;
    auto* const places = reinterpret_cast<Opposites*>(work + points);
    R* const x = reinterpret_cast<R*>(places + size());
    std::fill_n(x, parts, 0);
    for (int32_t place = 0; place < size(); ++place) {
      const int32_t at = (place + 1) * parts;
      std::fill_n(x + at, parts, element(place)), places[place] = {at, 0};
    }
    matrix_.begin(matrix_.columns(), x, places, work, weights_);
    // An impulse has all frequencies alike: what stands as the kernel is transformed.
    for (int64_t i = 0; i < points; ++i)
      spectrum[i] = i % matrix_.columns() ? V{} : splat<V>(C{1, 0});
    matrix_.multiply(matrix_.rows, spectrum, work);
  }

  struct Matrix {
    int64_t rows, outer, inner;
    void (*begin)(int64_t columns, const R* x, const Opposites* places, V* values,
                  const C* weights);
    void (*multiply)(int64_t rows, V* values, const V* kernel);
    void (*finish)(int64_t columns, const V* values, Reals* y, const C* weights);
    int64_t columns() const { return outer * inner; }
  };
  // The fastest with room for so many elements. Without rows if there is none, or only with much
  // more room.
  static Matrix find(int64_t size);

  Matrix matrix_;
  const C* weights_;
  const V* kernel_;
};

}  // namespace qel::dft
