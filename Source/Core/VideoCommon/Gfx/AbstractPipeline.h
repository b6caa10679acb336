#pragma once

#include <vector>

#include "Common/Types.h"
#include "VideoCommon/Gfx/RenderState.h"

class AbstractShader;
class NativeVertexFormat;

/// Decides which resources a pipeline's shaders find where.
enum class AbstractPipelineUsage : u32
{
  GX = 0,      // a draw of the emulated GPU, with specialised shaders
  GXUber = 1,  // the same with uber shaders, which may read the vertices through a buffer view
  Utility = 2,
};

/// Owns nothing: the shaders must live until the pipeline is made, the vertex format for as long as
/// it is drawn with.
struct AbstractPipelineConfig
{
  const NativeVertexFormat* vertex_format = nullptr;  // null when no vertices are read
  const AbstractShader* vertex_shader = nullptr;
  const AbstractShader* geometry_shader = nullptr;  // may be null
  const AbstractShader* pixel_shader = nullptr;
  RasterizationState rasterization_state{};
  DepthState depth_state{};
  BlendingState blending_state{};
  FramebufferState framebuffer_state{};
  AbstractPipelineUsage usage = AbstractPipelineUsage::GX;
};

/// Shaders and fixed-function state, compiled together.
class AbstractPipeline
{
public:
  explicit AbstractPipeline(const AbstractPipelineConfig& config) : m_config(config) {}
  virtual ~AbstractPipeline() = default;
  AbstractPipeline(const AbstractPipeline&) = delete;
  AbstractPipeline& operator=(const AbstractPipeline&) = delete;

  const AbstractPipelineConfig& GetConfig() const { return m_config; }
  /// What `AbstractGfx::CreatePipeline` takes back. Empty when the backend keeps none.
  virtual std::vector<u8> GetCacheData() const { return {}; }

protected:
  const AbstractPipelineConfig m_config;
};
