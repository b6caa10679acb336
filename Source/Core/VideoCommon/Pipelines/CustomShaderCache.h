#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "VideoCommon/Pipelines/PipelineUid.h"
#include "VideoCommon/ShaderGen/CustomShaderTexts.h"

class AbstractPipeline;
struct AbstractPipelineConfig;
namespace Common
{
class HookBase;
}

/// The pipelines of draws whose pixel shader a graphics mod has changed. It compiles them in the
/// background, and never lets a draw wait. Video thread only.
///
/// Its jobs use the shaders of the ordinary pipelines, so it must go before the shader cache does.
class CustomShaderCache
{
public:
  /// A shader has one `process_fragment`: the last of them counts.
  using CustomShaders = std::vector<CustomShaderTexts>;
  /// Nothing while it is being compiled, null when that has failed.
  using Result = std::optional<const AbstractPipeline*>;

  CustomShaderCache();
  ~CustomShaderCache();

  /// `config` is that of the ordinary pipeline. Its pixel shader stays if the mod's doesn't
  /// compile.
  Result GetPipelineAsync(const PipelineUid& uid, const CustomShaders& shaders,
                          const AbstractPipelineConfig& config);
  /// The uber shaders take no custom code, so this one draws as the ordinary pipeline does.
  Result GetUberPipelineAsync(const UberPipelineUid& uid, const CustomShaders& shaders,
                              const AbstractPipelineConfig& config);

private:
  template <typename Uid>
  class Store;

  const std::unique_ptr<Store<PipelineUid>> m_specialized;
  const std::unique_ptr<Store<UberPipelineUid>> m_uber;
  std::unique_ptr<Common::HookBase> m_frame_end_hook;
};
