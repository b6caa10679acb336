#pragma once

#include "Common/Math/Rectangle.h"
#include "Common/Types.h"
#include "VideoCommon/Gfx/TextureConfig.h"

class AbstractTexture;

enum class StagingTextureType : u32
{
  Readback = 0,  // from the GPU to the CPU
  Upload = 1,    // from the CPU to the GPU
  ReadWrite = 2,
};

/// Memory that the CPU can reach, through which texels go to a texture and come from it.
class AbstractStagingTexture
{
public:
  AbstractStagingTexture(StagingTextureType type, const TextureConfig& config);
  virtual ~AbstractStagingTexture() = default;
  AbstractStagingTexture(const AbstractStagingTexture&) = delete;
  AbstractStagingTexture& operator=(const AbstractStagingTexture&) = delete;

  /// Both copies are only queued.
  virtual void CopyFromTexture(const AbstractTexture* src, const Common::Rectangle<int>& src_rect,
                               u32 src_layer, u32 src_level,
                               const Common::Rectangle<int>& dst_rect) = 0;
  virtual void CopyToTexture(const Common::Rectangle<int>& src_rect, AbstractTexture* dst,
                             const Common::Rectangle<int>& dst_rect, u32 dst_layer,
                             u32 dst_level) = 0;
  virtual bool Map() = 0;
  virtual void Unmap() = 0;
  /// Waits for the queued copies.
  virtual void Flush() = 0;

  /// A whole level.
  void CopyFromTexture(const AbstractTexture* src, u32 src_layer = 0, u32 src_level = 0);

  /// These four wait for queued copies and map the memory. Where that fails they do nothing.
  void ReadTexel(u32 x, u32 y, void* out);
  void ReadTexels(const Common::Rectangle<int>& rect, void* out, std::size_t out_stride);
  void WriteTexel(u32 x, u32 y, const void* in);
  void WriteTexels(const Common::Rectangle<int>& rect, const void* in, std::size_t in_stride);

  StagingTextureType GetType() const { return m_type; }
  const TextureConfig& GetConfig() const { return m_config; }
  std::size_t GetTexelSize() const { return m_bytes_per_texel; }
  bool IsMapped() const { return m_mapped_pointer != nullptr; }
  u8* GetMappedPointer() const { return m_mapped_pointer; }
  std::size_t GetMappedStride() const { return m_mapped_stride; }

protected:
  const StagingTextureType m_type;
  const TextureConfig m_config;
  const std::size_t m_bytes_per_texel;

  // Kept by the backend.
  u8* m_mapped_pointer = nullptr;
  std::size_t m_mapped_stride = 0;
  bool m_flush_pending = false;

private:
  bool PrepareForAccess();
  u8* GetTexelAddress(u32 x, u32 y) const;
};
