/*
 * Supplies graphics objects that can be created, bound and destroyed as usual but carry no
 * picture. The factory methods return either the shared Abstract classes directly or the small
 * subclasses below, whose copy, resolve and load overrides have empty bodies. Staging textures are
 * the exception that owns memory, because their callers read and write through a mapped pointer.
 * Arguments that would matter to a real device, such as shader text, binaries, names and cached
 * pipeline data, are dropped.
 */
#include "VideoBackends/Null/NullGfx.h"

#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Gfx/AbstractPipeline.h"
#include "VideoCommon/Gfx/AbstractShader.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"
#include "VideoCommon/Gfx/AbstractTexture.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"

namespace Null
{
namespace
{
using Rect = Common::Rectangle<int>;

class NullTexture final : public AbstractTexture
{
public:
  using AbstractTexture::AbstractTexture;

  void CopyRectangleFromTexture(const AbstractTexture*, const Rect&, u32, u32, const Rect&, u32,
                                u32) override
  {
  }
  void ResolveFromTexture(const AbstractTexture*, const Rect&, u32, u32) override {}
  void Load(u32, u32, u32, u32, const u8*, std::size_t, u32) override {}
};

class NullStagingTexture final : public AbstractStagingTexture
{
public:
  // The base is built first, so m_bytes_per_texel is already set when the buffer is sized. One
  // tightly packed image is held: 16 by 8 texels of 4 bytes give a stride of 64 and 512 bytes, all
  // zero at first.
  NullStagingTexture(StagingTextureType type, const TextureConfig& config)
      : AbstractStagingTexture(type, config),
        m_bytes(m_bytes_per_texel * config.width * config.height)
  {
    // Set once here, as nothing in this class resizes the vector afterwards. That is why Map has
    // only to return true and Unmap has nothing to undo.
    m_mapped_pointer = m_bytes.data();
    m_mapped_stride = m_bytes_per_texel * config.width;
  }

  void CopyFromTexture(const AbstractTexture*, const Rect&, u32, u32, const Rect&) override
  {
    // Marked as outstanding although no texel moved. Flush clears the mark without waiting, as no
    // device has work queued.
    m_flush_pending = true;
  }
  void CopyToTexture(const Rect&, AbstractTexture*, const Rect&, u32, u32) override
  {
    m_flush_pending = true;
  }
  bool Map() override { return true; }
  void Unmap() override {}
  void Flush() override { m_flush_pending = false; }

private:
  std::vector<u8> m_bytes;
};
}  // namespace

SurfaceInfo NullGfx::GetSurfaceInfo() const
{
  return {.scale = 0.0f, .format = AbstractTextureFormat::RGBA8};
}

std::unique_ptr<AbstractTexture> NullGfx::CreateTexture(const TextureConfig& config,
                                                        std::string_view)
{
  return std::make_unique<NullTexture>(config);
}

std::unique_ptr<AbstractStagingTexture> NullGfx::CreateStagingTexture(StagingTextureType type,
                                                                      const TextureConfig& config)
{
  return std::make_unique<NullStagingTexture>(type, config);
}

std::unique_ptr<AbstractFramebuffer> NullGfx::CreateFramebuffer(
    AbstractTexture* color, AbstractTexture* depth, std::vector<AbstractTexture*> extra_colors)
{
  // The one request here that can be refused. Callers get null for attachments that fail the
  // check, before anything is allocated.
  if (!AbstractFramebuffer::ValidateConfig(color, depth, extra_colors))
    return nullptr;
  return std::make_unique<AbstractFramebuffer>(color, depth, std::move(extra_colors));
}

std::unique_ptr<AbstractShader> NullGfx::CreateShaderFromSource(ShaderStage stage, std::string_view,
                                                                ShaderIncludeHandler*,
                                                                std::string_view)
{
  // Nothing is compiled, so even faulty source yields a shader. Just the stage is passed on.
  return std::make_unique<AbstractShader>(stage);
}

std::unique_ptr<AbstractShader> NullGfx::CreateShaderFromBinary(ShaderStage stage,
                                                                std::span<const u8>,
                                                                std::string_view)
{
  return std::make_unique<AbstractShader>(stage);
}

std::unique_ptr<NativeVertexFormat> NullGfx::CreateNativeVertexFormat(
    const VertexDeclaration& declaration)
{
  return std::make_unique<NativeVertexFormat>(declaration);
}

std::unique_ptr<AbstractPipeline> NullGfx::CreatePipeline(const AbstractPipelineConfig& config,
                                                          std::span<const u8>)
{
  return std::make_unique<AbstractPipeline>(config);
}
}  // namespace Null
