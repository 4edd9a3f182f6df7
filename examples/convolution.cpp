// A filter over a long signal: the mean of 64 neighbouring values takes most of the noise away.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <vector>

#include "kernel_api/conv.hpp"

int main() {
  constexpr int32_t taps = 64, length = 100000, results = length - taps + 1;
  const std::vector<float> filter(taps, 1.f / taps);
  constexpr float wave[] = {0, .7f, 1, .7f, 0, -.7f, -1, -.7f};
  std::vector<float> signal(length), smooth(results);
  for (int32_t i = 0; i < length; ++i) signal[i] = 1 + wave[i % 8];

  constexpr int32_t convolution = 1, automatic = 0, real = 1, single = 1;
  constexpr int32_t first = taps - 1, start = 5;  // from there on the whole filter lies within
  ConvTask* task;
  int32_t status = qel_conv_avx2_newtask(&task, convolution, 0, automatic, real, single, 1, &taps,
                                         &length, &results);
  if (!status) status = qel_conv_avx2_edittask(task, start, &first);
  if (!status)
    status = qel_conv_avx2_exec(task, filter.data(), nullptr, signal.data(), nullptr, smooth.data(),
                                nullptr);
  qel_conv_avx2_deletetask(&task);
  if (status) return std::printf("status %d\n", status), 1;

  // The wave has whole periods under the filter, so only its mean is left.
  float error = 0;
  for (const float value : smooth) error = std::max(error, std::abs(value - 1));
  std::printf("%d results, largest error: %.1e\n", results, error);
  return error < 1e-5 ? 0 : 1;
}
