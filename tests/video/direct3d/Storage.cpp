/*
 * Holds the bytes behind buffers and textures, and does the copies, clears and resolves on them. A
 * Storage is split into subresources, each described by Rows in units of blocks, so that
 * compressed textures, plain ones and buffers share CopyRows. A View refers to a Storage without
 * keeping it alive and locks it for each use. Impossible requests lead to a complaint and mostly
 * leave the bytes untouched.
 */
#include "video/direct3d/Storage.h"

#include <sys/mman.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "video/direct3d/Object.h"

namespace Direct3DLayer
{
namespace
{
// Fills new textures, so that texels nobody wrote don't pass for zeros.
constexpr u8 JUNK = 0xCD;
/// Smaller buffers lie on the heap, where the sanitizer sees a write past their end.
constexpr std::size_t LEAST_MAPPED_SIZE = 1 << 20;

// Raised before use, so the first id is 1 and 0 remains for null views.
std::atomic<u64> s_last_id = 0;

// Texels along one side of a block: sizes and positions are divided by it, and 1 leaves them as
// they are.
u32 GetBlockSide(DXGI_FORMAT format)
{
  const bool compressed = (format >= DXGI_FORMAT_BC1_UNORM && format <= DXGI_FORMAT_BC3_UNORM) ||
                          format == DXGI_FORMAT_BC7_UNORM;
  return compressed ? 4 : 1;
}

u64 ToUnorm(float value, int bits)
{
  // 0.5 in 8 bits is 127.5 and rounds to 128. Double keeps the product exact enough for the 24
  // bits of a depth.
  return std::llround(double(std::clamp(value, 0.0f, 1.0f)) * ((1 << bits) - 1));
}

/// Good enough for the colours of a clear: cuts off, and has no denormals.
u64 ToHalf(float value)
{
  const u32 bits = std::bit_cast<u32>(value), magnitude = bits & 0x7FFFFFFF;
  // Moves the exponent from a bias of 127 to 15 and drops 13 bits: 1.0 is 0x3F800000, less
  // 0x38000000 is 0x07800000, which shifts to 0x3C00. Below 2^-14 only the sign is left.
  return (bits >> 16 & 0x8000) | (magnitude < 0x38800000 ? 0 : (magnitude - 0x38000000) >> 13);
}

// Packs the first channel into the lowest bits, as a little-endian copy of the texel expects.
// Depth comes in c[0]. Nothing is returned for formats that a clear doesn't handle.
std::optional<u64> EncodeTexel(DXGI_FORMAT format, const float c[4])
{
  switch (format)
  {
    case DXGI_FORMAT_R8G8B8A8_UNORM:
      return ToUnorm(c[0], 8) | ToUnorm(c[1], 8) << 8 | ToUnorm(c[2], 8) << 16 |
             ToUnorm(c[3], 8) << 24;
    case DXGI_FORMAT_R8G8B8A8_UINT:
      return u64(c[0]) | u64(c[1]) << 8 | u64(c[2]) << 16 | u64(c[3]) << 24;
    case DXGI_FORMAT_B8G8R8A8_UNORM:
      // Swaps red and blue and reuses the case above. The array lives until the call has returned.
      return EncodeTexel(DXGI_FORMAT_R8G8B8A8_UNORM, std::array{c[2], c[1], c[0], c[3]}.data());
    case DXGI_FORMAT_R10G10B10A2_UNORM:
      return ToUnorm(c[0], 10) | ToUnorm(c[1], 10) << 10 | ToUnorm(c[2], 10) << 20 |
             ToUnorm(c[3], 2) << 30;
    case DXGI_FORMAT_R16G16B16A16_FLOAT:
      return ToHalf(c[0]) | ToHalf(c[1]) << 16 | ToHalf(c[2]) << 32 | ToHalf(c[3]) << 48;
    case DXGI_FORMAT_R16_UNORM:
    case DXGI_FORMAT_D16_UNORM:
      return ToUnorm(c[0], 16);
    case DXGI_FORMAT_D24_UNORM_S8_UINT:
      // Only depth is set; the upper 8 bits, which are the stencil, become 0.
      return ToUnorm(c[0], 24);
    case DXGI_FORMAT_R32_FLOAT:
    case DXGI_FORMAT_D32_FLOAT:
    case DXGI_FORMAT_D32_FLOAT_S8X24_UINT:
      return std::bit_cast<u32>(c[0]);
    default:
      return std::nullopt;
  }
}
}  // namespace

// Bytes of one block, which is a single texel unless the format is compressed. An unknown format
// counts as 1, so that the elements of a raw buffer are bytes.
u32 GetBlockBytes(DXGI_FORMAT format)
{
  // Formats of one size have neighbouring numbers.
  constexpr std::pair<DXGI_FORMAT, u32> LAST_OF_SIZE[] = {
      {DXGI_FORMAT_UNKNOWN, 1},
      {DXGI_FORMAT_R32G32B32A32_FLOAT, 16},
      {DXGI_FORMAT_R32G32B32_FLOAT, 12},
      {DXGI_FORMAT_R32_FLOAT_X8X24_TYPELESS, 8},
      {DXGI_FORMAT_R24_UNORM_X8_TYPELESS, 4},
      {DXGI_FORMAT_R16_SINT, 2},
      {DXGI_FORMAT_R8_SINT, 1},
      {DXGI_FORMAT_BC1_UNORM, 8},
      {DXGI_FORMAT_BC3_UNORM, 16},
      {DXGI_FORMAT_B8G8R8A8_TYPELESS, 4},
  };
  // The first limit that isn't below the format decides, so the table must stay in rising order.
  // DXGI_FORMAT_R8G8B8A8_UNORM is past the 8-byte limit and stops at the next, with 4.
  for (const auto& [last, bytes] : LAST_OF_SIZE)
  {
    if (format <= last)
      return bytes;
  }
  // BC7 lies behind the table and has 16 bytes a block.
  return 16;
}

Rows Rows::Of(DXGI_FORMAT format, u32 width, u32 height, u8* data, std::size_t pitch)
{
  const u32 side = GetBlockSide(format);
  // Rounded up, since a part of a block takes a whole one: 10 texels with side 4 make 3 columns.
  return {data,
          pitch,
          (width + side - 1) / side,
          (height + side - 1) / side,
          side,
          GetBlockBytes(format)};
}

// Takes `x`, `y` and the box in texels but works in blocks. Without a box the whole source is
// copied.
void CopyRows(const Rows& to, u32 x, u32 y, const Rows& from, const D3D_BOX* box)
{
  const u64 side = from.block_side;
  // The start is rounded down and the end up: a box from 4 to 10 with side 4 covers blocks 1 and
  // 2.
  const u64 left = box ? box->left / side : 0, top = box ? box->top / side : 0;
  const u64 right = box ? (box->right + side - 1) / side : from.columns;
  const u64 bottom = box ? (box->bottom + side - 1) / side : from.rows;
  // Must come before the checks and the loop, whose unsigned differences would wrap for a reversed
  // box.
  if (right <= left || bottom <= top)
    return;
  if (!Require(to.block_bytes == from.block_bytes && to.block_side == side,
               "a copy between formats of different sizes") ||
      !Require(right <= from.columns && bottom <= from.rows, "a copy leaves its source") ||
      !Require(x / side + right - left <= to.columns && y / side + bottom - top <= to.rows,
               "a copy leaves its destination"))
  {
    return;
  }
  // Goes row by row because the two pitches may differ, and with memmove because both sides may
  // lie in one storage.
  for (u64 row = 0; row < bottom - top; row++)
  {
    std::memmove(to.Row(y / side + row).data() + x / side * to.block_bytes,
                 from.Row(top + row).data() + left * to.block_bytes,
                 (right - left) * to.block_bytes);
  }
}

Storage::Storage(std::size_t buffer_size)
    : id(++s_last_id), shape{DXGI_FORMAT_UNKNOWN, u32(buffer_size), 1, 1, 1, 1}
{
  // Heap bytes start as zeros and so do mapped pages, so a new buffer reads the same either way.
  if (buffer_size < LEAST_MAPPED_SIZE)
  {
    m_heap_bytes.resize(buffer_size);
    m_bytes = m_heap_bytes;
  }
  else
  {
    m_bytes = {static_cast<u8*>(mmap(nullptr, buffer_size, PROT_READ | PROT_WRITE,
                                     MAP_PRIVATE | MAP_ANONYMOUS, -1, 0)),
               buffer_size};
  }
  // A buffer is one row of single bytes, which lets CopyRows treat it like a texture.
  m_subresources = {Rows::Of(shape.format, shape.width, 1, m_bytes.data(), buffer_size)};
}

// Stores one texel for each pixel whatever the sample count. The first pass measures, and the
// second hands out addresses once the bytes are allocated.
Storage::Storage(const Shape& shape_) : id(++s_last_id), shape(shape_)
{
  std::size_t size = 0;
  for (u32 i = 0; i < shape.levels * shape.layers; i++)
  {
    // The levels of a layer lie together, so the index is level + layer * levels; View::Clear
    // relies on this.
    const u32 level = i % shape.levels;
    Rows rows = Rows::Of(shape.format, std::max(shape.width >> level, 1u),
                         std::max(shape.height >> level, 1u), nullptr, 0);
    // The extra room makes the pitch differ from the row size, so code that mixes them up gets a
    // shifted picture.
    rows.pitch = rows.RowSize() + 32;
    size += rows.pitch * rows.rows;
    m_subresources.push_back(rows);
  }

  m_heap_bytes.resize(size, JUNK);
  m_bytes = m_heap_bytes;
  u8* next = m_bytes.data();
  for (Rows& rows : m_subresources)
  {
    rows.data = next;
    next += rows.pitch * rows.rows;
  }
}

Storage::~Storage()
{
  // Mapped bytes leave the heap vector empty, so differing sizes mean that there is something to
  // unmap.
  if (m_bytes.size() != m_heap_bytes.size())
    munmap(m_bytes.data(), m_bytes.size());
}

bool Storage::IsPossible(const Shape& shape)
{
  const u32 longest = std::max(shape.width, shape.height);
  // A full chain halves the longest side down to 1: 256 allows 9 levels, 16384 allows 15.
  return shape.format != DXGI_FORMAT_UNKNOWN && shape.width > 0 && shape.height > 0 &&
         longest <= 16384 && shape.layers > 0 && shape.levels > 0 &&
         shape.levels <= u32(std::bit_width(longest)) &&
         GetSettings().sample_counts.contains(shape.samples) &&
         !GetSettings().unsupported_formats.contains(shape.format);
}

std::optional<Rows> Storage::Subresource(u32 index) const
{
  if (!Require(index < m_subresources.size(), "'{}' has no subresource {}", name, index))
    return std::nullopt;
  return m_subresources[index];
}

std::span<u8> Storage::Range(u64 offset, u64 size, std::string_view what) const
{
  // Subtracts rather than adds, so a huge offset or size can't wrap. In 64 bytes, offset 60 leaves
  // room for 4, and 8 are refused.
  if (!Require(offset <= m_bytes.size() && size <= m_bytes.size() - offset, "{} leave their buffer",
               what))
  {
    return {};
  }
  return m_bytes.subspan(offset, size);
}

void Storage::Discard()
{
  // An empty heap vector means mapped bytes: their pages are given back and read as zeros
  // afterwards, while heap bytes turn to junk.
  if (m_heap_bytes.empty())
    madvise(m_bytes.data(), m_bytes.size(), MADV_DONTNEED);
  else
    std::memset(m_bytes.data(), JUNK, m_bytes.size());
}

void Storage::Clear(u32 subresource, DXGI_FORMAT view_format, const float colour[4],
                    std::span<const RECT> rects)
{
  const auto rows = Subresource(subresource);
  const auto texel = EncodeTexel(view_format, colour);
  if (!rows || !Require(texel.has_value(), "format {} can't be cleared", u32(view_format)))
    return;

  const RECT whole{0, 0, s32(rows->columns), s32(rows->rows)};
  // No rectangles means the whole subresource.
  for (const RECT& rect : rects.empty() ? std::span(&whole, 1) : rects)
  {
    const s32 left = std::clamp(rect.left, 0, whole.right);
    // Never less than `left`, so a rectangle outside or reversed gives an empty row instead of a
    // negative size.
    const s32 right = std::clamp(rect.right, left, whole.right);
    std::vector<u8> row((right - left) * rows->block_bytes);
    // A texel has at most 8 bytes here. The view's format must have the storage's size, which
    // View::CheckFits demands.
    for (std::size_t at = 0; at < row.size(); at += rows->block_bytes)
      std::memcpy(&row[at], &*texel, rows->block_bytes);
    for (s32 y = std::max(rect.top, 0); y < std::min(rect.bottom, whole.bottom); y++)
      std::ranges::copy(row, rows->Row(y).data() + left * rows->block_bytes);
  }
}

void Storage::Resolve(u32 subresource, const Storage& source, u32 source_subresource)
{
  const auto to = Subresource(subresource), from = source.Subresource(source_subresource);
  if (to && from &&
      Require(shape.samples == 1 && source.shape.samples > 1 && to->columns == from->columns &&
                  to->rows == from->rows,
              "'{}' can't be resolved into '{}'", source.name, name))
  {
    // One texel stands for all samples of a pixel, so resolving is a plain copy with nothing to
    // average.
    CopyRows(*to, 0, 0, *from, nullptr);
  }
}

std::shared_ptr<Storage> View::Lock(std::string_view use) const
{
  auto locked = storage.lock();
  // Nothing to lock is a fault only if the view isn't null by intent; callers must handle an empty
  // result in both cases.
  Require(locked || is_null, "{} is dead", use);
  return locked;
}

void View::Clear(const float colour[4], std::span<const RECT> rects, u32 required_state) const
{
  const auto target = Lock("the target of a clear");
  if (!target)
    return;
  RequireState(*target, required_state, "a clear");
  // Level 1 of layer 2 in a texture with 3 levels is subresource 7.
  for (u32 layer = first_layer; layer < first_layer + layers; layer++)
    target->Clear(level + layer * target->shape.levels, format, colour, rects);
}

void View::CheckFits(const Storage& resource) const
{
  if (resource.IsBuffer())
  {
    // Called only for its complaint; the bytes aren't needed.
    resource.Range(u64(first_element) * GetBlockBytes(format),
                   u64(elements) * GetBlockBytes(format), "the elements of a view");
    return;
  }
  // Added in 64 bits, so a count of 0xFFFFFFFF can't wrap round and seem to fit.
  Require(levels != 0 && u64(level) + levels <= resource.shape.levels &&
              u64(first_layer) + layers <= resource.shape.layers &&
              GetBlockBytes(format) == GetBlockBytes(resource.shape.format),
          "a view doesn't fit '{}'", resource.name);
}

void RequireState(const Storage& storage, u32 state, std::string_view use)
{
  // A storage without a known state passes. Otherwise the states must be equal: one that merely
  // includes the needed bits is refused.
  Require(storage.state.value_or(state) == state, "{} needs '{}' in state {:#x}, not {:#x}", use,
          storage.name, state, storage.state.value_or(0));
}
}  // namespace Direct3DLayer
