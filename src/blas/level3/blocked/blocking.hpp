#pragma once

// What the blocking records of all products have in common.

#include <algorithm>
#include <iterator>

#include "kernel_api/gemm_records.hpp"

namespace qel {

// Gives the record a tile of m_r by n_r, of which `line` rows fill a cache line, and settles what
// is open. 0 when it had another tile.
inline uint64_t settle_blocking(int64_t m_r, int64_t n_r, int64_t line, blk_info* blocking) {
  const bool unchanged = blocking->m_r == m_r && blocking->n_r == n_r && blocking->k_unroll == 1;
  blocking->m_r = m_r;
  blocking->n_r = n_r;
  blocking->k_unroll = 1;
  blocking->pack_round = round_up(m_r, line);
  blocking->line_round_a = blocking->line_round_b = line;
  if (blocking->mode == blk_info::no_copy) blocking->variant = 4;
  if (!blocking->variant) blocking->variant = 2;
  if (!blocking->mode) blocking->mode = blk_info::ordinary;
  if (!blocking->loop_order) blocking->loop_order = 4;
  return unchanged;
}

// Where the depth k of a product is cut. Up to `uncut_depth` it stays whole, and no block of
// floating-point elements is deeper.
inline constexpr int64_t uncut_depth = 256;
constexpr int64_t depth_of_block(int64_t k, int64_t half, int64_t most = 192) {
  return k <= uncut_depth ? std::max(k, least_depth) : k < 2 * most ? half : most;
}

// What a thread is for decides the mode of a record that is otherwise as by default. The thread's
// own record is the core library's; its word at byte 84 says it.
inline uint64_t map_thread(const void* thread, blk_info* blocking) {
  constexpr uint32_t modes[] = {blk_info::ordinary, blk_info::packed_a, blk_info::ordinary, 32,
                                blk_info::ordinary, blk_info::no_copy};
  uint32_t kind;
  __builtin_memcpy(&kind, static_cast<const char*>(thread) + 84, sizeof kind);
  if (kind < std::size(modes)) blocking->mode = modes[kind];
  return blocking->validate(blocking);
}

}  // namespace qel
