#pragma once

#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "VideoBackends/Vulkan/DescriptorUses.h"
#include "VideoBackends/Vulkan/Device/VulkanHandle.h"
#include "VideoCommon/Gfx/AbstractShader.h"

class ShaderIncludeHandler;

namespace Vulkan
{
/// A shader module or, for a compute shader, the whole pipeline. Any thread may make one, and
/// destroy one that was never dispatched.
class VKShader final : public AbstractShader
{
public:
  static std::unique_ptr<VKShader> CreateFromSource(ShaderStage stage, std::string_view source,
                                                    ShaderIncludeHandler* includes,
                                                    std::string_view name);
  static std::unique_ptr<VKShader> CreateFromBinary(ShaderStage stage, std::span<const u8> binary,
                                                    std::string_view name);
  VKShader(ShaderStage stage, std::vector<u32> code);
  ~VKShader() override;

  std::vector<u8> GetBinary() const override;
  VkPipelineShaderStageCreateInfo GetStageInfo() const;
  /// Of a shader that was made from source: binaries are our own.
  const std::vector<DescriptorUse>& GetDescriptorUses() const { return m_descriptor_uses; }
  VkPipeline GetComputePipeline() const { return m_compute_pipeline; }

  /// By the state tracker: from now on it and recorded commands may refer to this shader.
  void MarkAsSet() const { m_was_set = true; }

private:
  static std::unique_ptr<VKShader> CreateShaderObject(ShaderStage stage, std::vector<u32> code,
                                                      std::string_view name);
  bool CreateComputePipeline();

  const std::vector<u32> m_code;
  std::vector<DescriptorUse> m_descriptor_uses;
  OwnedShaderModule m_module;
  OwnedPipeline m_compute_pipeline;
  mutable bool m_was_set = false;
};
}  // namespace Vulkan
