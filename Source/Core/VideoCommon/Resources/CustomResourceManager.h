#pragma once

#include <memory>
#include <string>

#include "Common/Types.h"

namespace Core
{
class System;
}

namespace VideoCommon
{
class CustomAssetLibrary;
class TextureDataResource;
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

private:
  struct Data;

  ResourceContext MakeContext(const std::string& asset_id,
                              std::shared_ptr<CustomAssetLibrary> library);

  Core::System& m_system;
  const std::unique_ptr<Data> m_data;
};
}  // namespace VideoCommon
