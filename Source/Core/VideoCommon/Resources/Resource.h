#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "Common/Threads/WorkerThread.h"
#include "Common/Types.h"

class AbstractTexture;
class AsyncShaderCompiler;

namespace VideoCommon
{
class CustomAssetCache;
class CustomAssetLibrary;
class CustomResourceManager;
class TexturePool;

/// A resource's own asset, and what its manager lends it.
struct ResourceContext
{
  std::string asset_id;
  std::shared_ptr<CustomAssetLibrary> library;
  CustomAssetCache* asset_cache = nullptr;
  CustomResourceManager* manager = nullptr;
  TexturePool* texture_pool = nullptr;
  Common::WorkerThread<>* worker = nullptr;
  AsyncShaderCompiler* shader_compiler = nullptr;
  // Null when the renderer could not make them.
  AbstractTexture* invalid_array_texture = nullptr;
  AbstractTexture* invalid_color_texture = nullptr;
  AbstractTexture* invalid_cubemap_texture = nullptr;
  AbstractTexture* invalid_transparent_texture = nullptr;
};

/// What the renderer can use, built from one asset and from other resources. Building never waits:
/// each lookup takes it as far as it can go. Video thread only.
class Resource
{
public:
  enum class State : u32
  {
    Ready,
    Pending,
    Failed,  // until its asset, or that of a dependency, is loaded again
  };

  explicit Resource(ResourceContext context);
  virtual ~Resource();

  void Process();
  State GetState() const { return m_state; }

  /// A dependent is built again whenever this one is.
  void AddDependent(Resource* resource) { m_dependents.insert(resource); }
  void RemoveDependent(Resource* resource) { m_dependents.erase(resource); }

  // From the asset cache. Each also reaches all that depends on this resource.
  virtual void OnAssetLoaded();
  virtual void OnAssetLoadFailed();
  virtual void OnAssetUnloading();

  /// Tells the asset cache that the assets behind this resource are in use.
  virtual void MarkAssetsUsed() = 0;

protected:
  /// From the best to the worst.
  enum class TaskResult : u32
  {
    Complete,
    Waiting,  // the same task runs again at the next lookup
    Error,
  };

  /// `Error`, after a line in the log.
  TaskResult Fail(std::string_view reason) const;

  const ResourceContext m_context;

private:
  enum class Task : u32
  {
    Prepare,
    FetchAssetData,
    ResolveDependencies,
    Build,
    Done,
  };

  virtual void RequestAssets() = 0;
  /// Gives back what came from a pool. True when there was any: the resource and its dependents
  /// are then built again before they are used.
  virtual bool ReleaseData() { return false; }

  virtual void Prepare() {}
  virtual TaskResult FetchAssetData() { return TaskResult::Complete; }
  virtual TaskResult ResolveDependencies() { return TaskResult::Complete; }
  virtual TaskResult Build() { return TaskResult::Complete; }

  void RunTasks();
  TaskResult RunTask();
  /// This resource and all that depend on it, each once, even where they form a ring.
  std::vector<Resource*> WithDependents();
  void RestartWithDependents(State state);

  State m_state = State::Pending;
  Task m_task = Task::Prepare;
  std::unordered_set<Resource*> m_dependents;
};
}  // namespace VideoCommon
