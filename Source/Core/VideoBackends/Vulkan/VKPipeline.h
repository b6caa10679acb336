#pragma once

#include <memory>

#include "VideoBackends/Vulkan/Commands/DescriptorLayouts.h"
#include "VideoCommon/Gfx/AbstractPipeline.h"

namespace Vulkan
{
/// A graphics pipeline, with viewport and scissor left open. Any thread may make one, and destroy
/// one that was never set.
class VKPipeline final : public AbstractPipeline
{
public:
  static std::unique_ptr<VKPipeline> Create(const AbstractPipelineConfig& config);
  VKPipeline(const AbstractPipelineConfig& config, OwnedPipeline pipeline, PipelineLayout layout);
  ~VKPipeline() override;

  VkPipeline GetHandle() const { return m_pipeline; }
  PipelineLayout GetLayout() const { return m_layout; }
  bool HasVertexInput() const { return m_config.vertex_format != nullptr; }

  /// By the state tracker: from now on it and recorded commands may refer to this pipeline.
  void MarkAsSet() const { m_was_set = true; }

private:
  OwnedPipeline m_pipeline;
  const PipelineLayout m_layout;
  mutable bool m_was_set = false;
};
}  // namespace Vulkan
