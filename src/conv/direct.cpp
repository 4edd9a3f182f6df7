// Sums term by term: operands are brought into rows that the loops of sums.hpp go along, a line of
// results at a time in one dimension, a block in several.

#include "conv/operands.hpp"

namespace qel::conv {
namespace {

template <class S, class T>
void one_dimension(const Row<S>& a, const StridedArray<T>& z) {
  if constexpr (std::same_as<T, S>)
    if (z.step[0] == 1) return line(a, z.n[0], z.at);
  constexpr int64_t width = block_width<S>;
  S sums[width];
  for (int64_t k = 0; k < z.n[0]; k += width) {
    const int64_t n = std::min(width, z.n[0] - k);
    line<S>({a.u, a.v, a.n, a.m, a.p + k}, n, sums);
    copy(n, sums, 1, z.at + k * z.step[0], z.step[0]);
  }
}

// The planes of taps that meet something in the results at k, in the order of the sums: the taps of
// the last dimension change least often.
template <class S, class T>
struct PlaneList {
  const Problem<T>& a;
  const Sizes &row, &k;
  Plane<S>* end;

  // All planes that differ from this one in dimensions 2 to d.
  void add(const Plane<S>& plane, int d) {
    if (d != a.rank) return add_taps(plane, d);
    for (int64_t j = 0; j < std::min(a.apart, a.u.n[0]); ++j) add_taps(part(plane, j), d);
  }

 private:
  void add_taps(Plane<S> plane, int d) {
    if (d == 1) return void(*end++ = plane);
    const int64_t s = a.p[d] + a.q[d] * k[d], from = std::max<int64_t>(0, -s),
                  step = std::accumulate(a.u.n, a.u.n + d, int64_t{1}, std::multiplies());
    plane.u += from * step, plane.v += (s + from) * row[d];
    for (int64_t j = from; j < std::min(a.u.n[d], a.v.n[d] - s); ++j) {
      add(plane, d - 1);
      plane.u += step, plane.v += row[d];
    }
  }
  // Taps j, j + apart, ... of each row. They meet every q-th element.
  Plane<S> part(Plane<S> plane, int64_t j) const {
    const int64_t n = a.u.n[0], m = a.v.n[0], q = a.q[0], apart = a.apart, e = a.p[0] + j,
                  f = (e % q + q) % q;
    plane.u += j * (n / apart) + std::min(j, n % apart);
    plane.v += f * (m / q) + std::min(f, m % q);
    plane.n = (n - j + apart - 1) / apart, plane.m = m / q + (f < m % q), plane.p = (e - f) / q;
    return plane;
  }
};

template <class S, class T>
void write_plane(const StridedArray<T>& z, const Sizes& outer, const Plane<S>* planes,
                 int64_t count) {
  Sizes k;
  std::copy_n(outer, max_dims, k);
  for (k[1] = 0; k[1] < z.n[1]; k[1] += block_rows)
    for (k[0] = 0; k[0] < z.n[0]; k[0] += block_width<S>) {
      alignas(32) Block<S> sums = {};
      const int64_t width = std::min<int64_t>(block_width<S>, z.n[0] - k[0]),
                    rows = std::min<int64_t>(block_rows, z.n[1] - k[1]);
      for (int64_t i = 0; i < count; ++i)
        add_plane(sums, planes[i], k[1], rows, k[0], k[0] + width);
      T* to = z[k];
      for (int64_t r = 0; r < rows; ++r) copy(width, sums[r], 1, to + r * z.step[1], z.step[0]);
    }
}

}  // namespace

template <class S, class T>
int32_t direct(Problem<T> a) {
  a.lengthen_rows(128 / sizeof(S));
  const bool copied = !std::same_as<T, S> || a.v.step[0] != 1 || a.q[0] != 1 || a.is_in_place();
  const bool one = a.dims == 1 && a.q[0] == 1;
  if (copied) a.crop_elements();
  a.crop_taps(one ? order_lanes<S> : a.q[0]);
  const int64_t taps = a.u.count(), elements = copied ? a.v.count() : 0;
  if (std::max(taps, elements) >> 44) return no_memory;
  const int64_t most = one ? 0 : std::min(a.apart, a.u.n[0]) * (taps / a.u.n[0] / a.u.n[1]);
  const core::Work<Tap<S>> u(taps, 128);
  const core::Work<S> copy(elements, 128);
  const core::Work<Plane<S>> planes(most, 128);
  if (u.refused() || copy.refused() || planes.refused()) return no_memory;

  pack(u.data, a.u, a.apart);
  const S* v = copied ? copy.data : reinterpret_cast<const S*>(a.v.at);
  Sizes row;
  std::copy_n(a.v.step, max_dims, row);
  if (copied) {
    pack(copy.data, a.v, a.q[0]);
    for (int64_t d = 0, dense = 1; d < max_dims; dense *= a.v.n[d++]) row[d] = dense;
  }
  if (one) {
    one_dimension<S>({u.data, v, a.u.n[0], a.v.n[0], a.p[0]}, a.z);
    return ok;
  }
  Sizes outer;
  std::copy_n(a.z.n, max_dims, outer);
  outer[1] = 1;
  const Plane<S> all = {{u.data, v}, a.u.n[1], a.v.n[1], a.p[1], a.q[1], a.u.n[0], row[1]};
  each_row(outer, [&](const Sizes& k) {
    PlaneList<S, T> list{a, row, k, planes.data};
    list.add(all, std::max(1, a.dims - 1));
    write_plane(a.z, k, planes.data, list.end - planes.data);
  });
  return ok;
}

#define DIRECT(p, T) template int32_t direct<T>(Problem<T>);
QEL_FOR_SDCZ(DIRECT)
template int32_t direct<double>(Problem<float>);
template int32_t direct<ComplexDouble>(Problem<ComplexFloat>);

}  // namespace qel::conv
