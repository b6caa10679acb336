#include "VideoCommon/GraphicsModSystem/Runtime/Actions/CustomPipelineAction.h"

#include <utility>

#include "Common/Formats/Json.h"
#include "Common/Log.h"
#include "Core/System.h"
#include "VideoCommon/Resources/CustomResourceManager.h"

std::unique_ptr<CustomPipelineAction> CustomPipelineAction::Create(const picojson::value& data,
                                                                   Library library)
{
  std::optional<std::string> material_asset;
  if (data.is<picojson::object>())
    material_asset = Common::ReadJsonString(data.get<picojson::object>(), "material_asset");
  if (!material_asset)
  {
    LogError(LogType::Video,
             "Failed to load custom pipeline action, 'material_asset' does not have a value");
    return nullptr;
  }
  return std::make_unique<CustomPipelineAction>(std::move(library), std::move(*material_asset));
}

CustomPipelineAction::CustomPipelineAction(Library library, std::string material_asset)
    : m_library(std::move(library)), m_material_asset(std::move(material_asset))
{
}

void CustomPipelineAction::OnCustomMaterial(MaterialArguments* slot)
{
  if (!slot || m_material_asset.empty())
    return;
  slot->material = Core::System::GetInstance().GetCustomResourceManager().GetMaterialResource(
      m_material_asset, m_library);
}
