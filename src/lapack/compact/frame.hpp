#pragma once

// What the factorisations of compact batches share.

#include <cmath>

#include "blas/compact/options.hpp"
#include "blas/compact/products.hpp"
#include "core_api/processor.hpp"

namespace qel::compact {

// Calls work(lanes, view, group, lane, groups) for all lanes of all groups, those beyond the last
// matrix included. Whether the processor's own format is 182 decides how complex results round:
// `native` is true for that format then. Returns false for an unknown format.
template <class T, class Work>
bool for_each_matrix(int32_t layout, int64_t lines, Real<T>* a, int64_t lda, int32_t format,
                     int64_t matrices, const Work& work) {
  const int32_t processor = core::qel_serv_cpu_detect();
  const int64_t w = width<T>(format);
  if (!w) return false;
  const bool native = format == 182 && (processor == 4 || processor == 5);
  const Batch<T> batch{a, lda, lines, w};
  for_each_run<T, false>(w, (matrices + w - 1) / w, batch.bytes(),
                         [&]<class E>(E, int64_t group, int64_t lane, int64_t groups) {
                           const View<E> view = batch.template view<E>(group, lane);
                           work(layout == column_major ? view : view.turned(), group, lane, groups,
                                native);
                         });
  return true;
}

// The length of a workspace as a floating-point number that is not below it.
template <std::floating_point R>
R length_answer(int64_t length) {
  const R most = std::nextafter(R{0x1p63}, R{0}), x = static_cast<R>(length);
  if (x > most) return most;
  return static_cast<int64_t>(x) < length ? std::min(most, std::nextafter(x, x * 2)) : x;
}

}  // namespace qel::compact
