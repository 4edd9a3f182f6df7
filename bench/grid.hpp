#pragma once

// Sparse matrices for benchmarks: rows with the same distances from the diagonal.

#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <vector>

namespace qel::bench {

// A row for each point of a cube with `side` points on an edge, closed at its ends. An entry is a
// block of `size` by `size` elements.
struct Banded {
  std::vector<int64_t> start, column;
  std::vector<double> value;
  Banded(int64_t side, const std::vector<int64_t>& steps, int64_t base, int64_t size = 1) {
    const int64_t n = side * side * side;
    for (int64_t r = 0; r < n; ++r) {
      start.push_back(column.size() + base);
      for (int64_t step : steps) column.push_back((r + step + n) % n + base);
    }
    start.push_back(column.size() + base);
    value.assign(column.size() * size * size, 1);
  }
  int64_t rows() const { return start.size() - 1; }
};

// The neighbours of each point: 7, or 27 with those across edges and corners.
inline Banded grid(int64_t side, int64_t points, int64_t base, int64_t size = 1) {
  std::vector<int64_t> steps;
  for (int64_t z = -1; z <= 1; ++z)
    for (int64_t y = -1; y <= 1; ++y)
      for (int64_t x = -1; x <= 1; ++x)
        if (points == 27 || std::abs(x) + std::abs(y) + std::abs(z) <= 1)
          steps.push_back((z * side + y) * side + x);
  return {side, steps, base, size};
}
inline Banded band(int64_t side, int64_t width, int64_t first, int64_t step, int64_t base) {
  std::vector<int64_t> steps(width);
  for (int64_t i = 0; i < width; ++i) steps[i] = first + i * step;
  return {side, steps, base};
}

// One triangle with its diagonal. Its rows are points of a square with 4 neighbours each, of a cube
// with 26, or a band of any other width: how many entries they have, and how far from the diagonal.
inline int64_t triangle_width(int64_t points) {
  return points == 5 ? 3 : points == 27 ? 14 : points;
}
inline std::vector<int64_t> triangle_steps(int64_t points, int64_t rows, bool upper) {
  const int64_t line = points == 5 ? std::sqrt(rows) : std::cbrt(rows), plane = line * line;
  std::vector<int64_t> steps{0, 1};
  if (points == 5) steps.push_back(line);
  if (points == 27)
    for (const int64_t middle : {line, plane - line, plane, plane + line})
      for (const int64_t i : {-1, 0, 1}) steps.push_back(middle + i);
  for (int64_t i = 2; i < points && points != 5 && points != 27; ++i) steps.push_back(i);
  if (upper) return steps;
  for (int64_t& step : steps) step = -step;
  return {steps.rbegin(), steps.rend()};
}

// What an element and its index take.
inline constexpr int64_t entry = sizeof(double) + sizeof(int64_t);

}  // namespace qel::bench
