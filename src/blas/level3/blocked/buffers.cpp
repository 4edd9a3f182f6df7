// Block sizes and panel memory. They follow from the sizes of the product alone; the depth of a
// block decides where sums are cut, so it is part of the results.

#include <new>

#include "blas/level3/blocked/blocking.hpp"
#include "core_api/memory.hpp"
#include "kernel_api/gemm.hpp"
#include "kernel_api/integer_records.hpp"

namespace qel {
namespace {

// Plans the block sizes of a product, then obtains, lays out and releases the memory of its packed
// panels. The initialize functions turn the sizes of A and B into mb, nb and kb, write a whole
// record through set_up and may exchange its routines through choose_scheme. Nothing is allocated
// until the record's get runs: it sizes one block from the mode and the panel sizes and sets the
// panels' bases inside it. Its free later gives raw back. There are two layouts: bare panels, and
// a single panel behind a header that describes it.
constexpr int64_t page = 4096, huge_page = 2 << 20, alignment = 128;

char* aligned(void* p, int64_t unit) {
  return reinterpret_cast<char*>(round_up(reinterpret_cast<int64_t>(p), unit));
}

int64_t bytes_of(const GemmMatDesc& panel, int64_t width, int64_t depth) {
  return width * depth * panel.elem_size;
}

// The sums of the lines of integer panels lie behind the panels, on pages of their own.
template <class Matrix>
constexpr bool has_sums = std::same_as<Matrix, IntegerMatDesc>;

template <class Matrix>
int64_t room_for(const Matrix& panel, int64_t width, int64_t depth) {
  // Two spare pages cover the rounding up to a page in place_sums, which skips at most 4095 bytes.
  // A width of 100 takes 400 + 8192 = 8592 bytes.
  const int64_t sums = has_sums<Matrix> ? width * sizeof(int32_t) + 2 * page : 0;
  return bytes_of(panel, width, depth) + sums;
}

// Returns their end.
char* place_sums(IntegerMatDesc& panel, char* from, int64_t width) {
  panel.sums = reinterpret_cast<int32_t*>(aligned(from, page));
  return reinterpret_cast<char*>(panel.sums + width);
}

// Several copies of a panel, `gap` elements apart.
template <class Matrix>
void place_copies(Matrix& panel, void* block, int64_t width, int64_t gap,
                  const Bufs<Matrix>& bufs) {
  // Only the address of the first copy is kept. Copy i begins i * (width * kb + gap) elements
  // further on, so users of the copies must step by the same amount.
  char* const first = aligned(block, huge_page);
  panel.base = first;
  if constexpr (has_sums<Matrix>)
    place_sums(panel, first + bufs.copies * bytes_of(panel, width * bufs.kb + gap, 1), width);
}

// ---- panels in a block of the call's own ----

template <class Matrix>
int64_t size_own(const Bufs<Matrix>* bufs) {
  const int64_t a_bytes = room_for(bufs->a_panel, bufs->mb, bufs->kb);
  const int64_t b_bytes = room_for(bufs->b_panel, bufs->nb, bufs->kb);
  // The constants are room for rounding and offsets: 4195968 is two huge pages plus the 1664 of
  // a_offset, 8960 two pages plus the 768 of b_offset, and 4204928 the sum of both. They must
  // follow when set_up gets larger offsets or alignments.
  switch (bufs->mode) {
    case gemm_bufs::a_only:
      return a_bytes + 4195968;
    case gemm_bufs::b_only:
      return b_bytes + 8960;
    case gemm_bufs::both:
      return a_bytes + b_bytes + 4204928;
    case gemm_bufs::many_b:
      return (b_bytes + 8960) * bufs->copies + 4194304;
    default:
      return 0;
  }
}

template <class Matrix>
int32_t get_own(Bufs<Matrix>* bufs) {
  // The mode counts as it is now, not as it was planned: scale_and_multiply sets it to both
  // between planning and this call.
  const int64_t size = size_own(bufs);
  if (!size) return 1;
  bufs->raw = core::qel_serv_allocate(size, alignment);
  // Running out of memory returns 0 as well, so the status does not show it. Callers have to test
  // raw before they touch a panel.
  if (!bufs->raw) return 0;
  Matrix &a = bufs->a_panel, &b = bufs->b_panel;
  char* next = static_cast<char*>(bufs->raw);
  if (bufs->mode == gemm_bufs::many_b) {
    place_copies(b, next, bufs->nb, bufs->b_offset, *bufs);
    return 0;
  }
  const bool has_a = bufs->mode != gemm_bufs::b_only, has_b = bufs->mode != gemm_bufs::a_only;
  if (has_b) {
    // The offset is added after rounding, so the panel starts that far past the boundary: from
    // address 10000, a page and 768 give 12288 + 768 = 13056.
    b.base = next = aligned(next, bufs->b_align) + bufs->b_offset;
    next += bytes_of(b, bufs->nb, bufs->kb);
  }
  if (has_a) {
    a.base = next = aligned(next, bufs->a_align) + bufs->a_offset;
    next += bytes_of(a, bufs->mb, bufs->kb);
  }
  // Sums come after both panels, and those of A end where the search for the page of B's sums
  // begins.
  if constexpr (has_sums<Matrix>) {
    if (has_a) next = place_sums(a, next, bufs->mb);
    if (has_b) place_sums(b, next, bufs->nb);
  }
  return 0;
}

// ---- panels behind a header, in a block that may be a caller's ----

struct PackedHeader {
  int64_t distance;  // in elements, from here to the panel
  int64_t mb, nb, kb;
  int64_t unused[6];
  int64_t zero, minus_one;
  int64_t unused2[8];
  int64_t one;
};
// Four words and six unused ones put `zero` at byte 80; two more and eight unused ones put `one`
// at 160. A field added or resized before them stops the build.
static_assert(offsetof(PackedHeader, zero) == 80 && offsetof(PackedHeader, one) == 160);

template <class Matrix>
int64_t size_packed(const Bufs<Matrix>* bufs) {
  const int64_t a_bytes = room_for(bufs->a_panel, bufs->mb, bufs->kb);
  const int64_t b_bytes = room_for(bufs->b_panel, bufs->nb, bufs->kb);
  // Three huge pages cover rounding the header, the 8192 bytes kept for it and rounding the panel;
  // the rest is the panel's offset plus 128.
  switch (bufs->mode) {
    case gemm_bufs::a_only:
      return a_bytes + 6293248;
    case gemm_bufs::b_only:
      return b_bytes + 6292352;
    case gemm_bufs::many_b:
      return (b_bytes + 8960) * bufs->copies + 4194432;
    case gemm_bufs::many_a:
      return (a_bytes + 9856) * bufs->copies + 4194432;
    default:
      return 0;
  }
}

template <class Matrix>
int32_t carve_packed(void* block, Bufs<Matrix>* bufs) {
  Matrix &a = bufs->a_panel, &b = bufs->b_panel;
  switch (bufs->mode) {
    case gemm_bufs::both:
      a.base = b.base = nullptr;
      return 0;
    case gemm_bufs::many_b:
      place_copies(b, block, bufs->nb, bufs->b_offset, *bufs);
      return 0;
    case gemm_bufs::many_a:
      place_copies(a, block, bufs->mb, bufs->a_offset, *bufs);
      return 0;
    case gemm_bufs::a_only:
    case gemm_bufs::b_only:
      break;
    default:
      return 1;
  }
  char* const header = aligned(block, alignment);
  char* const panel = aligned(header + 8192, huge_page);
  // raw becomes the rounded address. get_packed asks for memory with this same alignment, so that
  // rounding changes nothing and release returns the pointer that was allocated.
  bufs->raw = bufs->header = header;
  Matrix& packed = bufs->mode == gemm_bufs::a_only ? a : b;
  packed.base = panel + (bufs->mode == gemm_bufs::a_only ? bufs->a_offset : bufs->b_offset);
  // With the header at 2097152, the panel of A lies at 4194304 + 1664; for elements of 8 bytes the
  // distance is 2098816 / 8 = 262352.
  static_cast<PackedHeader*>(bufs->header)->distance =
      (static_cast<char*>(packed.base) - header) / packed.elem_size;
  return 0;
}

template <class Matrix>
int32_t get_packed(Bufs<Matrix>* bufs) {
  // This has to come before the size is taken: size_packed gives 0 for both, which would be
  // reported as an error.
  if (bufs->mode == gemm_bufs::both) return carve_packed(nullptr, bufs);
  const int64_t size = size_packed(bufs);
  if (!size) return 1;
  if (bufs->mode == gemm_bufs::many_b) bufs->b_align = page;
  if (bufs->mode == gemm_bufs::many_a) bufs->a_align = page;
  bufs->raw = core::qel_serv_allocate(size, alignment);
  if (!bufs->raw) return 0;
  carve_packed(bufs->raw, bufs);
  if (bufs->mode == gemm_bufs::a_only || bufs->mode == gemm_bufs::b_only) {
    auto* header = static_cast<PackedHeader*>(bufs->header);
    // carve_packed writes only the distance, so a block carved without this function lacks these
    // fields.
    header->mb = bufs->mb, header->nb = bufs->nb, header->kb = bufs->kb;
    header->zero = 0, header->minus_one = -1, header->one = 1;
  }
  return 0;
}

template <class Matrix>
void release(Bufs<Matrix>* bufs) {
  core::qel_serv_deallocate(bufs->raw);
  bufs->raw = nullptr;
}

// ---- sizes ----

GemmMatDesc panel_of(int64_t kb, int64_t width, int64_t tile, int64_t unroll, int64_t elem_size) {
  // A tile takes `tile` times the padded depth, which is the step to the next tile: depth 10,
  // unroll 4 and tile 6 give 12 padded rows and ld 72.
  const int64_t padded = round_up(kb, unroll);
  return {.rows = kb,
          .cols = width,
          .ld = tile * padded,
          .depth_unroll = unroll,
          .panel_width = tile,
          .padded_rows = padded,
          .elem_size = elem_size,
          .flags = GemmMatDesc::packed_panel,
          .addr = packed_panel_addr};
}

template <class Matrix>
void set_up(int64_t mb, int64_t nb, int64_t kb, int64_t elem_size, const blk_info& blocking,
            Bufs<Matrix>* bufs) {
  const int64_t unroll = blocking.k_unroll;
  // The whole record is built anew, so anything to be kept in it must be set afterwards. When A is
  // already packed, only B needs a panel.
  new (bufs) Bufs<Matrix>{
      .a_panel = {panel_of(kb, mb, blocking.m_r, unroll, elem_size)},
      .b_panel = {panel_of(kb, nb, blocking.n_r, unroll, elem_size)},
      .mode = blocking.mode == blk_info::packed_a ? gemm_bufs::b_only : gemm_bufs::both,
      .mb = mb,
      .nb = nb,
      .kb = kb,
      .a_offset = 1664,
      .a_align = huge_page,
      .b_offset = 768,
      .b_align = page,
      .copies = 1,
      .get = get_own,
      .free = release};
}

template <class Matrix>
void choose_scheme(const blk_info& blocking, Bufs<Matrix>* bufs) {
  if (blocking.buffer_scheme != blk_info::packed_scheme) return;
  bufs->get = get_packed;
  bufs->size = size_packed;
  bufs->carve = carve_packed;
}

template <class T>
constexpr int64_t most_rows = 40000 / sizeof(T);
constexpr int64_t few_columns = 24;  // for products of little depth

// As many rows or columns as there are, but not more than `most`, in whole tiles.
int64_t lines_of_block(int64_t lines, int64_t most, int64_t tile) {
  // Rounding comes last, so the result can pass `most` by less than a tile: 6000 lines with most
  // 5000 and tile 12 give 5004. No lines at all still give one tile.
  return round_up(std::min(std::max(lines, tile), most), tile);
}

}  // namespace

template <class T>
void initialize_buffers(const GemmMatDesc* a, const GemmMatDesc* b, const blk_info* blocking,
                        gemm_bufs* bufs) {
  // The depth is k up to 256, then half of k rounded up, and 192 from 384 on: 300 gives 150, 301
  // gives 151, before rounding to the unroll.
  const int64_t k = a->cols, widest = k > 47 ? most_columns<T> : few_columns;
  set_up(lines_of_block(a->rows, most_rows<T>, blocking->m_r),
         lines_of_block(b->cols, widest, blocking->n_r),
         round_up(depth_of_block(k, (k + 1) / 2), blocking->k_unroll), sizeof(T), *blocking, bufs);
  choose_scheme(*blocking, bufs);
}

template <class T>
void initialize_buffers_trsm(int32_t side, const GemmMatDesc* a, const GemmMatDesc* b,
                             const blk_info* blocking, gemm_bufs* bufs) {
  const int64_t k = a->cols;
  // The depth is rounded to the tile on the side of the triangle, n_r from the right and m_r from
  // the left, so that cuts fall between tiles.
  const int64_t kb = round_up(depth_of_block(k, k / 2), side ? blocking->n_r : blocking->m_r);
  set_up(lines_of_block(a->rows, most_rows<T>, blocking->m_r),
         lines_of_block(b->cols, k > 47 ? most_columns<T> : kb, blocking->n_r), kb, sizeof(T),
         *blocking, bufs);
}

// With dot products of bytes a panel of twice the depth is as fast to go through.
void initialize_buffers(int64_t elem_size, const IntegerMatDesc* a, const IntegerMatDesc* b,
                        const blk_info* blocking, IntegerBufs* bufs) {
  const bool dot = blocking->kernel_flag;
  // For k = 1000, bytes with dot products stay below 2 * 768 and are cut at 500; otherwise the
  // depth is 384.
  const int64_t k = a->cols, deepest = dot && elem_size == 1 ? 768 : 384;
  const int64_t widest = k <= 47 ? few_columns : dot ? 192 : 384;
  set_up(lines_of_block(a->rows, 9984, blocking->m_r),
         lines_of_block(b->cols, widest, blocking->n_r),
         round_up(depth_of_block(k, (k + 1) / 2, deepest), blocking->k_unroll), elem_size,
         *blocking, bufs);
  choose_scheme(*blocking, bufs);
  // The offsets go in after set_up, which would otherwise overwrite them.
  bufs->a_panel.offset = a->offset, bufs->a_panel.offset_addr = a->offset_addr;
  bufs->b_panel.offset = b->offset, bufs->b_panel.offset_addr = b->offset_addr;
}

// The templates are defined in a source file, so callers elsewhere, such as scale_and_multiply,
// link only against the instances made here.
#define BUFFERS(p, T)                                                                          \
  template void initialize_buffers<T>(const GemmMatDesc*, const GemmMatDesc*, const blk_info*, \
                                      gemm_bufs*);                                             \
  template void initialize_buffers_trsm<T>(int32_t, const GemmMatDesc*, const GemmMatDesc*,    \
                                           const blk_info*, gemm_bufs*);
QEL_FOR_SDCZ(BUFFERS)

}  // namespace qel

// get_bufs calls get_own directly and ignores the record's get; the layout with a header is
// reached through that pointer.
#define BUFFER_EXPORTS(p, T)                                                               \
  QEL_EXPORT void qel_blas_avx2_##p##gemm_initialize_buffers(                              \
      const qel::GemmMatDesc* a, const qel::GemmMatDesc* b, const qel::blk_info* blocking, \
      qel::gemm_bufs* bufs) {                                                              \
    qel::initialize_buffers<T>(a, b, blocking, bufs);                                      \
  }                                                                                        \
  QEL_EXPORT int32_t qel_blas_avx2_##p##gemm_get_bufs(qel::gemm_bufs* bufs) {              \
    return qel::get_own(bufs);                                                             \
  }                                                                                        \
  QEL_EXPORT void qel_blas_avx2_##p##gemm_free_bufs(qel::gemm_bufs* bufs) { qel::release(bufs); }
QEL_FOR_SDCZ(BUFFER_EXPORTS)
