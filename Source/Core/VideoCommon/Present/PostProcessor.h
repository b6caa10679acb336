#pragma once

#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "Common/Math/Rectangle.h"
#include "Common/Time.h"
#include "Common/Types.h"
#include "VideoCommon/Gfx/TextureConfig.h"
#include "VideoCommon/Present/PostProcessingShaderConfig.h"

class AbstractFramebuffer;
class AbstractPipeline;
class AbstractShader;
class AbstractTexture;
class ShaderIncludeHandler;

/// Draws a texture into the bound framebuffer through up to two passes: the default one, which
/// resamples and corrects colours, and the user's shader. Video thread.
class PostProcessor
{
public:
  using Rect = Common::Rectangle<int>;
  static constexpr int ALL_LAYERS = -1;

  PostProcessor();
  ~PostProcessor();

  bool Initialize(AbstractTextureFormat target_format);
  bool RebuildPipelines();
  /// Reads the shader files and the saved options anew.
  void RebuildAll();

  /// Both rectangles count their rows from the top. Within utility drawing.
  void Blit(const Rect& target, const Rect& source_rect, const AbstractTexture* source_texture,
            int source_layer = ALL_LAYERS);

private:
  struct Pass
  {
    std::unique_ptr<AbstractShader> vertex_shader;
    std::unique_ptr<AbstractShader> pixel_shader;
    std::unique_ptr<AbstractPipeline> pipeline;
    std::vector<u8> uniforms;
  };

  struct Source
  {
    const AbstractTexture* texture;
    Rect rect;
    int layer;
  };

  bool BuildAll();
  bool BuildPixelShaders();
  bool CompileUserPixelShader(ShaderIncludeHandler* includes, std::string_view name);
  bool ReplaceUserShader();
  bool BuildVertexShaders();
  bool BuildPipelines();

  bool HasUserShader() const { return !m_shader_config.m_shader_name.empty(); }
  bool IsDefaultPassWanted() const;
  Source DrawIntermediary(const Source& source, u32 layers);
  bool PrepareIntermediary(const TextureConfig& config);
  void DestroyIntermediary();
  void DrawPass(Pass& pass, const Source& source, const Rect& target, bool intermediary);
  void FillUniformBuffer(const Source& source, const Rect& target, const Rect& window,
                         std::span<u8> buffer, bool with_options, bool intermediary);

  Common::Stopwatch m_stopwatch;
  PostProcessingShaderConfig m_shader_config;
  Pass m_prepass;  // without a pixel shader when its file is missing
  Pass m_user_pass;
  /// What the default pass draws into when the user's shader follows it.
  std::unique_ptr<AbstractTexture> m_intermediary_texture;
  std::unique_ptr<AbstractFramebuffer> m_intermediary_framebuffer;
  AbstractTextureFormat m_target_format = AbstractTextureFormat::Undefined;
};
