// A real transform of two dimensions, there and back. Of the spectrum only half is stored: the rest
// are conjugates.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <numbers>
#include <vector>

#include "core_api/threads.hpp"
#include "kernel_api/dft.hpp"

int main() {
  constexpr int64_t width = 1000, height = 600, half = width / 2 + 1;
  qel_core_set_threads(2);  // 0 for as many as there are processors

  DftDescriptor* d;
  const int64_t lengths[] = {width, height};  // the fastest first
  int32_t status = qel_dft_avx2_dfti_create_drmd(&d, 2, lengths, nullptr);
  if (status) return std::printf("create: status %d\n", status), 1;

  // The offset comes first, then the steps along a row and from row to row.
  const int64_t real_strides[] = {0, 1, width}, complex_strides[] = {0, 1, half};
  const DftMethods& does = *d->methods;
  d->config.placement = DFT_OUT_OF_PLACE;
  does.set_forward_strides(d, real_strides);
  does.set_backward_strides(d, complex_strides);
  does.set_scale(d, 1. / (width * height), 5);  // of the way back
  status = does.commit(d);
  if (status) return std::printf("commit: status %d\n", status), 1;

  // A wave with 3 periods along a row and 2 down a column.
  std::vector<double> wave(width * height), back(width * height);
  for (int64_t y = 0; y < height; ++y)
    for (int64_t x = 0; x < width; ++x)
      wave[x + y * width] = std::cos(2 * std::numbers::pi * (3. * x / width + 2. * y / height));
  std::vector<ComplexDouble> spectrum(half * height);
  d->compute_forward(d, wave.data(), spectrum.data(), nullptr, nullptr);
  d->compute_backward(d, spectrum.data(), back.data(), nullptr, nullptr);
  does.destroy(d);

  double error = 0;
  for (int64_t i = 0; i < width * height; ++i) error = std::max(error, std::abs(back[i] - wave[i]));
  const double peak = spectrum[3 + 2 * half].re / (width * height);
  std::printf("share of the wave in the spectrum: %.4f\n", peak);
  std::printf("largest error there and back: %.1e\n", error);
  return std::abs(peak - .5) < 1e-12 && error < 1e-12 ? 0 : 1;
}
