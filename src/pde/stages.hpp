#pragma once

// The two stages of a solve: what is done to all lines of a grid along one axis, and the
// tridiagonal systems along the axis that is not transformed.

#include <algorithm>

#include "core_api/threads.hpp"
#include "lapack/tridiagonal/pivoting.hpp"
#include "pde/group.hpp"

namespace qel::pde {

// ---- lines ----

// Threads that share the work, each with memory of its own.
struct Team {
  int64_t threads;
  size_t bytes;  // for each, a multiple of 64
  char* memory;

  // op(i, memory) for all i below n
  template <class Op>
  void share(int64_t n, const Op& op) const {
    core::each_part(threads, [&](int64_t j) {
      for (int64_t i = n * j / threads; i < n * (j + 1) / threads; ++i) op(i, memory + j * bytes);
    });
  }
};

// Stores to like places of different pages wait for each other.
template <class T>
bool near_whole_pages(int64_t step) {
  constexpr int64_t page = 4096, near = 64;
  return (step * int64_t{sizeof(T)} + near) % page < 2 * near;
}

// `count` neighbouring columns of n elements, from the grid into a block or back.
template <bool in, class T>
void move_columns(T* f, int64_t step, int64_t count, int64_t n, Group<T>* block) {
  constexpr int half = Group<T>::lines / 2;
  const int64_t low = std::min<int64_t>(count, half), high = count - low;
  const auto move = [=](int64_t k) {
    T* const at = f + k * step;
    if constexpr (in)
      block[k] = {load_count<Vec<T>>(at, low), load_count<Vec<T>>(at + half, high)};
    else
      store_partial(at, block[k].a, low), store_partial(at + half, block[k].b, high);
  };
  if (in || !near_whole_pages<T>(step)) {
    for (int64_t k = 0; k < n; ++k) move(k);
  } else {  // every fourth in turn
    for (int64_t first = 0; first < 4; ++first)
      for (int64_t k = first; k < n; k += 4) move(k);
  }
}
template <class T>
[[gnu::always_inline]] inline void transpose(const T* from, int64_t from_step, T* to,
                                             int64_t to_step) {
  constexpr int width = Vec<T>::lanes;
  Vec<T> tile[width];
  load_transposed(from, from_step, tile);
  EACH(l, width) store(to + l * to_step, tile[l]);
}
// Writes `lines` rows one after another, and returns how many elements of each.
template <class T>
int64_t write_by_rows(const T* block, T* f, int64_t step, int64_t n) {
  constexpr int lines = Group<T>::lines, width = lines / 2;
  constexpr int64_t stretch = 1024 / sizeof(T);
  alignas(64) T rows[lines * stretch];
  int64_t k = 0;
  while (k + width <= n) {
    const int64_t m = std::min(stretch, (n - k) / width * width);
    for (int64_t j = 0; j < m; j += width)
      EACH(half, 2) {
        const int i = half * width;
        transpose(block + (k + j) * lines + i, lines, rows + i * stretch + j, stretch);
      }
    for (int i = 0; i < lines; ++i)
      for (int64_t j = 0; j < m; j += width)
        store(f + i * step + k + j, load<Vec<T>>(rows + i * stretch + j));
    k += m;
  }
  return k;
}
// The same with rows.
template <bool in, class T>
void move_rows(T* f, int64_t step, int64_t count, int64_t n, Group<T>* block) {
  constexpr int lines = Group<T>::lines, width = lines / 2;
  T* const b = reinterpret_cast<T*>(block);
  int64_t k = 0;
  if (!in && count == lines && near_whole_pages<T>(step)) k = write_by_rows(b, f, step, n);
  if (count == lines)
    for (; k + width <= n; k += width)
      EACH(half, 2) {
        const int i = half * width;
        T* const row = f + i * step + k;
        T* const column = b + k * lines + i;
        in ? transpose(row, step, column, lines) : transpose(column, lines, row, step);
      }
  for (; k < n; ++k)
    for (int i = 0; i < lines; ++i)
      if constexpr (in)
        b[k * lines + i] = i < count ? f[i * step + k] : 0;
      else if (i < count)
        f[i * step + k] = b[k * lines + i];
}

// op(lines, first, work) for all lines of an axis, a Group at a time: `first` is the number of its
// first line, counted over the other axes. size[0] runs fastest. Transforms join lines in pairs,
// which get last digits of each other: idle lines are 0, and `by_rows` keeps the end of a row apart
// from the next row. `work` is what is left of a thread's memory behind the lines.
template <class T, class Op>
void for_lines(T* f, const int64_t (&size)[3], int axis, bool by_rows, const Team& team,
               const Op& op) {
  constexpr int64_t lines = Group<T>::lines;
  const int64_t n = size[axis],
                inner = axis == 0   ? 1
                        : axis == 1 ? size[0]
                                    : size[0] * size[1],
                all = size[0] * size[1] * size[2] / n,
                row = axis == 0 ? all
                      : by_rows ? size[0]
                                : inner,
                groups = (row - 1) / lines + 1;
  team.share(all / row * groups, [&](int64_t i, char* memory) {
    const int64_t at = i % groups * lines, count = std::min(lines, row - at),
                  first = i / groups * row + at;
    auto* const block = reinterpret_cast<Group<T>*>(memory);
    const auto move = [&](auto in) {
      if (axis == 0)
        move_rows<in>(f + first * n, n, count, n, block);
      else
        move_columns<in>(f + first / inner * inner * n + first % inner, inner, count, n, block);
    };
    move(std::true_type{});
    op(block, first, memory + n * sizeof(Group<T>));
    move(std::false_type{});
  });
}

// ---- systems ----

// Row j: (next[j-1] + next[j] + mode * share[j] + own[j]) u[j] - next[j-1] u[j-1] - next[j] u[j+1]
// = factor[j] f[j]. Only the mode changes from line to line.
template <class T>
struct Row {
  T next, share, own, factor;
  T measure;  // without share and own, right-hand sides have to be orthogonal to 1: less this
};
template <class T>
struct System {
  Row<T>* rows;
  int64_t n;
  T before;     // `next` of the row before the first
  bool cyclic;  // that is the last row; else what the ends lead to is 0

  static size_t work_bytes(int64_t n) { return 2 * n * sizeof(Group<T>); }
};

// Solves for one right-hand side or two, right[i](j), without a link from the last row to the
// first. A pivot is `next` plus an excess that is a sum of positive terms: nothing cancels, however
// close to singular the matrix is.
template <class T, class... Right>
void eliminate(const System<T>& s, int64_t n, const Group<T>& mode, const Group<T>& last_excess,
               Group<T>* pivot, Group<T>* const (&u)[sizeof...(Right)], const Right&... right) {
  using V = Group<T>;
  constexpr int sides = sizeof...(Right);
  const V one(T(1));
  V excess(s.before), carry{}, x[sides] = {};
  for (int64_t j = 0; j < n; ++j) {
    const Row<T>& r = s.rows[j];
    excess = excess + (r.share * mode + V(r.own));
    if (j == n - 1) excess = excess + last_excess;
    const V linked = r.next * excess, p = pivot[j] = one / (V(r.next) + excess),
            given[] = {right(j)...};
    for (int i = 0; i < sides; ++i) u[i][j] = x[i] = given[i] + carry * x[i];
    carry = r.next * p;
    excess = linked * p;
  }
  for (V& last : x) last = {};
  for (int64_t j = n - 1; j >= 0; --j)
    for (int i = 0; i < sides; ++i) u[i][j] = x[i] = pivot[j] * (u[i][j] + s.rows[j].next * x[i]);
}

// The lines of a group, f to u in place. The first one may have a singular matrix: then its
// solution is right up to a constant.
template <class T>
void solve(const System<T>& s, const Group<T>& mode, bool singular, Group<T>* f, void* work) {
  using V = Group<T>;
  const Row<T>* const rows = s.rows;
  const int64_t m = s.n - 1;
  V* const pivot = static_cast<V*>(work);
  V* const w = pivot + s.n;
  V excess{};
  if (singular) {
    T* const line = reinterpret_cast<T*>(f);
    double sum = 0, all = 0;
    for (int64_t j = 0; j < s.n; ++j)
      sum += double(rows[j].factor) * line[j * V::lines], all += rows[j].measure;
    for (int64_t j = 0; j < s.n; ++j)
      line[j * V::lines] -= sum / all * rows[j].measure / rows[j].factor;
    excess.a.v[0] = 1;
  }
  const auto right = [=](int64_t j) { return rows[j].factor * f[j]; };
  if (!s.cyclic) return eliminate(s, s.n, mode, excess, pivot, {f}, right);

  // w is what the others answer to a last unknown of 1.
  const auto beside_last = [=](int64_t j) {
    return V((j == 0 ? s.before : 0) + (j == m - 1 ? rows[j].next : 0));
  };
  eliminate(s, m, mode, V{}, pivot, {f, w}, right, beside_last);
  V sum = right(m), divisor = rows[m].share * mode + V(rows[m].own) + excess;
  if (m > 0) sum = sum + s.before * f[0] + rows[m - 1].next * f[m - 1];
  for (int64_t j = 0; j < m; ++j)
    divisor = divisor + w[j] * (rows[j].share * mode + V(rows[j].own));
  const V last = f[m] = sum / divisor;
  for (int64_t j = 0; j < m; ++j) f[j] = f[j] + w[j] * last;
}

// As solve_indefinite, around a cycle. In the order 0, n - 1, 1, n - 2, ... neighbours are at most
// two places apart.
template <class T>
bool solve_indefinite_cycle(const System<T>& s, double mode, T* f, void* work) {
  constexpr int64_t lines = Group<T>::lines;
  struct Equation {
    double left[5], right;  // from the first unknown that is left
  };
  static_assert(sizeof(Equation) <= 2 * sizeof(Group<T>));
  const int64_t n = s.n;
  auto* const solved = static_cast<Equation*>(work);
  const auto node = [=](int64_t place) { return place % 2 ? n - 1 - place / 2 : place / 2; };
  const auto place = [=](int64_t node) { return 2 * node < n ? 2 * node : 2 * (n - node) - 1; };
  const auto equation = [&](int64_t i) {
    Equation e{};
    if (i >= n) return e;
    const int64_t k = node(i), first = std::max<int64_t>(0, i - 2);
    const Row<T>& r = s.rows[k];
    const double before = k ? s.rows[k - 1].next : s.before, next = r.next;
    e.left[i - first] = before + next + (mode * r.share + r.own);
    e.left[place((k + n - 1) % n) - first] -= before;
    e.left[place((k + 1) % n) - first] -= next;
    e.right = double(r.factor) * f[k * lines];
    return e;
  };

  Equation open[] = {equation(0), equation(1), equation(2)};
  for (int64_t i = 0; i < n; ++i) {
    for (const int r : {1, 2})
      if (std::abs(open[r].left[0]) > std::abs(open[0].left[0])) std::swap(open[0], open[r]);
    const Equation& pivot = solved[i] = open[0];
    if (pivot.left[0] == 0) return false;
    for (const int r : {1, 2}) {
      const double factor = open[r].left[0] / pivot.left[0];
      Equation& rest = open[r - 1];
      for (int c = 1; c < 5; ++c) rest.left[c - 1] = open[r].left[c] - factor * pivot.left[c];
      rest.left[4] = 0;
      rest.right = open[r].right - factor * pivot.right;
    }
    open[2] = equation(i + 3);
  }
  for (int64_t i = n - 1; i >= 0; --i) {
    double& u = solved[i].right;
    for (int64_t c = 1; c < 5 && i + c < n; ++c) u -= solved[i].left[c] * solved[i + c].right;
    f[node(i) * lines] = u /= solved[i].left[0];
  }
  return true;
}

// One line of a group when the matrix need not be positive. False: it is singular.
template <class T>
bool solve_indefinite(const System<T>& s, double mode, T* f, void* work) {
  if (s.cyclic) return solve_indefinite_cycle(s, mode, f, work);
  constexpr int64_t lines = Group<T>::lines;
  const int64_t n = s.n;
  double* const d = static_cast<double*>(work);
  double *const below = d + n, *const above = below + n, *const u = above + n;
  double before = s.before;
  for (int64_t j = 0; j < n; ++j) {
    const Row<T>& r = s.rows[j];
    const double next = r.next;
    d[j] = before + next + (mode * r.share + r.own), below[j] = above[j] = -next;
    u[j] = double(r.factor) * f[j * lines];
    before = next;
  }
  if (lapack::factor_and_solve(n, 1, below, d, above, u, n)) return false;
  for (int64_t j = 0; j < n; ++j) f[j * lines] = u[j];
  return true;
}

}  // namespace qel::pde
