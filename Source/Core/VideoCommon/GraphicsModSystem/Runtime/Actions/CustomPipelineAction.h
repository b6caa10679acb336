#pragma once

#include <memory>
#include <string>

#include "VideoCommon/Assets/JsonObject.h"
#include "VideoCommon/GraphicsModSystem/Runtime/GraphicsModAction.h"

namespace VideoCommon
{
class CustomAssetLibrary;
}

/// Has a material drawn over a copy.
class CustomPipelineAction final : public GraphicsModAction
{
public:
  using Library = std::shared_ptr<VideoCommon::CustomAssetLibrary>;

  /// Logs why when there is none.
  static std::unique_ptr<CustomPipelineAction> Create(const picojson::value& data, Library library);
  CustomPipelineAction(Library library, std::string material_asset);

  void OnCustomMaterial(MaterialArguments* slot) override;

private:
  const Library m_library;
  const std::string m_material_asset;
};
