#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "VideoBackends/D3DCommon/Platform/Direct3D.h"

namespace Direct3DLayer
{
/// Rows of blocks in memory. A block is a texel, 4 x 4 of them, or a byte of a buffer.
struct Rows
{
  /// For `width` x `height` texels.
  static Rows Of(DXGI_FORMAT format, u32 width, u32 height, u8* data, std::size_t pitch);

  std::size_t RowSize() const { return std::size_t(columns) * block_bytes; }
  /// From the first byte to the last.
  std::size_t Extent() const { return rows == 0 ? 0 : (rows - 1) * pitch + RowSize(); }
  std::span<u8> Row(u32 row) const { return {data + row * pitch, RowSize()}; }

  u8* data;
  std::size_t pitch;
  u32 columns, rows;
  u32 block_side, block_bytes;
};

u32 GetBlockBytes(DXGI_FORMAT format);
/// No box is all of the source. Complains of what doesn't fit.
void CopyRows(const Rows& to, u32 x, u32 y, const Rows& from, const D3D_BOX* box);

/// The bytes of a buffer or a texture. One with several samples keeps one value for each texel.
class Storage
{
public:
  struct Shape
  {
    DXGI_FORMAT format;
    u32 width, height, levels, layers, samples;
  };

  /// Starts as zeros.
  explicit Storage(std::size_t buffer_size);
  /// Starts as junk.
  explicit Storage(const Shape& shape);
  ~Storage();
  Storage(const Storage&) = delete;
  Storage& operator=(const Storage&) = delete;

  /// Whether a device would make such a texture.
  static bool IsPossible(const Shape& shape);

  bool IsBuffer() const { return shape.format == DXGI_FORMAT_UNKNOWN; }
  std::span<u8> Bytes() const { return m_bytes; }
  /// Complains of one that doesn't exist.
  std::optional<Rows> Subresource(u32 index) const;
  /// Complains of what doesn't fit, and is empty then.
  std::span<u8> Range(u64 offset, u64 size, std::string_view what) const;

  void Discard();
  /// Red is the depth for a depth format. No rectangles are all of it.
  void Clear(u32 subresource, DXGI_FORMAT view_format, const float colour[4],
             std::span<const RECT> rects);
  void Resolve(u32 subresource, const Storage& source, u32 source_subresource);

  const u64 id;
  const Shape shape;
  std::string name;
  std::optional<u32> state;  // only the textures of Direct3D 12 have one

private:
  std::vector<u8> m_heap_bytes;  // unless they are mapped
  std::span<u8> m_bytes;
  std::vector<Rows> m_subresources;
};

/// A part of a resource under a format, or a sampler.
struct View
{
  bool is_null = true;
  std::weak_ptr<Storage> storage{};
  DXGI_FORMAT format = DXGI_FORMAT_UNKNOWN;
  u32 level = 0, levels = 1, first_layer = 0, layers = 1;
  u32 first_element = 0, elements = 0;
  D3D_SAMPLER_DESC sampler{};

  /// From any of the descriptions of a view. Complains of a view that leaves its resource.
  template <typename Description>
  static View Of(const std::shared_ptr<Storage>& storage, const Description& description)
  {
    View view{.is_null = !storage, .storage = storage, .format = description.Format};
    if constexpr (requires { description.MipSlice; })
      view.level = description.MipSlice;
    if constexpr (requires { description.MostDetailedMip; })
      view.level = description.MostDetailedMip, view.levels = description.MipLevels;
    if constexpr (requires { description.NumElements; })
      view.first_element = description.FirstElement, view.elements = description.NumElements;
    if (IsArray(description.ViewDimension))
      view.first_layer = description.FirstArraySlice, view.layers = description.ArraySize;
    if (storage)
      view.CheckFits(*storage);
    return view;
  }

  /// Null, with a complaint, when its resource is gone.
  std::shared_ptr<Storage> Lock(std::string_view use) const;
  void Clear(const float colour[4], std::span<const RECT> rects, u32 required_state = 0) const;

private:
  // The other three kinds of view number their arrays alike.
  static bool IsArray(D3D_DSV_DIMENSION d)
  {
    return d == D3D_DSV_DIMENSION_TEXTURE2DARRAY || d == D3D_DSV_DIMENSION_TEXTURE2DMSARRAY;
  }
  static bool IsArray(u32 d)
  {
    return d == D3D_SRV_DIMENSION_TEXTURE2DARRAY || d == D3D_SRV_DIMENSION_TEXTURE2DMSARRAY;
  }
  void CheckFits(const Storage& storage) const;
};

/// Complains of a texture that has a state, and another one.
void RequireState(const Storage& storage, u32 state, std::string_view use);
}  // namespace Direct3DLayer
