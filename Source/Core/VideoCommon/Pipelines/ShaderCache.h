#pragma once

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <string_view>
#include <utility>

#include "Common/Memory/GlobalOwner.h"
#include "VideoCommon/Gfx/APIType.h"
#include "VideoCommon/Gfx/AbstractPipeline.h"
#include "VideoCommon/Gfx/AbstractShader.h"
#include "VideoCommon/Pipelines/PipelineUid.h"
#include "VideoCommon/Registers/TextureFormats.h"
#include "VideoCommon/ShaderGen/EfbCopyToRamParams.h"
#include "VideoCommon/ShaderGen/HostShaderFlags.h"
#include "VideoCommon/ShaderGen/Utility/EfbCopyToVramShaders.h"

class AsyncShaderCompiler;
namespace Common
{
class HookBase;
}

namespace VideoCommon
{
class DrawCaches;

/// A key goes in, a pipeline comes out: those of the emulated GPU's draws, and those with which the
/// video core draws for itself. What it hands out lives as long as it does. What can't be built is
/// null, and is not tried again. Video thread.
class ShaderCache
{
public:
  ShaderCache();
  ~ShaderCache();

  /// The host flags of this moment hold for its whole life.
  bool Initialize();
  /// Reads what earlier runs have left, and compiles in the background what they have used.
  bool LoadCachesAndPrecompile();
  void WaitForAsyncCompiler();
  /// Ends the work in the background.
  void Shutdown();

  const AbstractPipeline* GetPipelineForUid(const PipelineUid& uid);
  const AbstractPipeline* GetUberPipelineForUid(const UberPipelineUid& uid);
  /// Nothing while it is being compiled. Results arrive at the end of a frame.
  std::optional<const AbstractPipeline*> GetPipelineForUidAsync(const PipelineUid& uid);

  const AbstractShader* GetScreenQuadVS() const { return m_screen_quad_vs.get(); }
  const AbstractShader* GetTextureCopyVS() const { return m_texture_copy_vs.get(); }
  const AbstractShader* GetEfbCopyVS() const { return m_efb_copy_vs.get(); }
  /// These two are null without stereo.
  const AbstractShader* GetTexcoordPassthroughGS() const { return m_texcoord_gs.get(); }
  const AbstractShader* GetColorPassthroughGS() const { return m_color_gs.get(); }
  const AbstractShader* GetTextureCopyPS() const { return m_texture_copy_ps.get(); }
  const AbstractShader* GetColorPS() const { return m_color_ps.get(); }

  const AbstractPipeline* GetTextureCopyPipeline() const { return m_copy_pipeline.get(); }
  const AbstractPipeline* GetStereoTextureCopyPipeline() const
  {
    return m_stereo_copy_pipeline.get();
  }
  const AbstractPipeline* GetPaletteConversionPipeline(TLUTFormat format) const;
  const AbstractPipeline* GetEFBCopyToRAMPipeline(const EfbCopyToRamParams& params);
  const AbstractPipeline* GetEFBCopyToVRAMPipeline(const efb_copy_to_vram_uid_data& uid);
  const AbstractPipeline* GetTextureReinterpretPipeline(TextureFormat from, TextureFormat to);
  const AbstractShader* GetTextureDecodingShader(TextureFormat format,
                                                 std::optional<TLUTFormat> palette_format);

private:
  static constexpr std::size_t NUM_PALETTE_CONVERSION_SHADERS = 3;
  using Shader = std::unique_ptr<AbstractShader>;
  using Pipeline = std::unique_ptr<AbstractPipeline>;

  bool CompileSharedShaders();
  bool CompileStereoShaders();
  bool CompilePaletteConversions();
  void QueueUberShaderPipelines();
  void ClearCaches();

  APIType m_api_type = APIType::NoHostAPI;
  HostShaderFlags m_host_flags;
  std::unique_ptr<AsyncShaderCompiler> m_compiler;

  // Shaders stand before pipelines, so that they go after them.
  Shader m_screen_quad_vs, m_texture_copy_vs, m_efb_copy_vs;
  Shader m_texcoord_gs, m_color_gs;
  Shader m_texture_copy_ps, m_color_ps;
  std::map<std::pair<TextureFormat, TLUTFormat>, Shader> m_decoding_shaders;

  Pipeline m_copy_pipeline, m_stereo_copy_pipeline;
  std::array<Pipeline, NUM_PALETTE_CONVERSION_SHADERS> m_palette_pipelines;
  std::map<EfbCopyToRamParams, Pipeline> m_copy_to_ram_pipelines;
  std::map<efb_copy_to_vram_uid_data, Pipeline> m_copy_to_vram_pipelines;
  std::map<std::pair<TextureFormat, TextureFormat>, Pipeline> m_reinterpret_pipelines;

  std::unique_ptr<DrawCaches> m_draw_caches;
  std::unique_ptr<Common::HookBase> m_frame_end_hook;
};

/// For three vertices that cover a colour target: no vertex format, culling, depth or blending.
AbstractPipelineConfig MakeUtilityPipelineConfig(
    const AbstractShader* vertex_shader, const AbstractShader* geometry_shader,
    const AbstractShader* pixel_shader,
    FramebufferState target = RenderState::GetRGBA8FramebufferState());
/// Such a pipeline, with a pixel shader that no other needs.
std::unique_ptr<AbstractPipeline> CompileUtilityPipeline(
    const AbstractShader* vertex_shader, const AbstractShader* geometry_shader,
    std::string_view pixel_text, std::string_view name,
    FramebufferState target = RenderState::GetRGBA8FramebufferState(),
    DepthState depth = RenderState::GetNoDepthTestingDepthState());
}  // namespace VideoCommon

/// Null while no video backend runs.
inline Common::GlobalOwner<VideoCommon::ShaderCache> g_shader_cache;
