#pragma once

#include <memory>
#include <optional>
#include <string>

#include "Common/Types.h"

struct PipelineUid;
namespace Core
{
class System;
}

namespace VideoCommon
{
class CustomAssetLibrary;
class MaterialResource;
class ShaderResource;
class TextureDataResource;
class TextureResource;
struct ResourceContext;

/// Owns what is made of the files of texture packs and graphics mods, and the services that make
/// it. Video thread only, but for `ReloadAsset`.
class CustomResourceManager
{
public:
  explicit CustomResourceManager(Core::System& system);
  ~CustomResourceManager();

  /// The size of the machine's memory decides how much of it assets may take.
  void Initialize(u64 physical_memory);
  /// Destroys every resource. Needs no `Initialize` before it.
  void Shutdown();

  /// A file of the asset has changed. Any thread, at any time.
  void ReloadAsset(const std::string& asset_id);

  // A lookup makes the resource at the first call, with that call's library, and takes its build
  // as far as it can go. The result is never null, and lives until `Shutdown`.
  TextureDataResource* GetTextureDataResource(const std::string& asset_id,
                                              std::shared_ptr<CustomAssetLibrary> library);
  TextureResource* GetTextureResource(const std::string& asset_id,
                                      std::shared_ptr<CustomAssetLibrary> library);
  /// `shader_key` stands for the two arguments after it.
  ShaderResource* GetShaderResource(const std::string& asset_id, u64 shader_key,
                                    const std::optional<PipelineUid>& pipeline_key,
                                    const std::string& defines,
                                    std::shared_ptr<CustomAssetLibrary> library);
  /// For a draw of the emulated GPU.
  MaterialResource* GetMaterialResource(const std::string& asset_id,
                                        const PipelineUid& pipeline_key,
                                        std::shared_ptr<CustomAssetLibrary> library);
  /// For a pass over a texture.
  MaterialResource* GetMaterialResource(const std::string& asset_id,
                                        std::shared_ptr<CustomAssetLibrary> library);

private:
  struct Data;

  template <typename Kind, typename... Arguments>
  Kind* LookUp(std::unique_ptr<Kind>& entry, const std::string& asset_id,
               std::shared_ptr<CustomAssetLibrary> library, const Arguments&... arguments);
  ResourceContext MakeContext(const std::string& asset_id,
                              std::shared_ptr<CustomAssetLibrary> library);

  Core::System& m_system;
  const std::unique_ptr<Data> m_data;
};
}  // namespace VideoCommon
