#pragma once

#include <map>
#include <optional>
#include <ranges>
#include <string>

#include "VideoCommon/Gfx/AbstractPipeline.h"
#include "VideoCommon/Pipelines/PipelineUid.h"
#include "VideoCommon/Pipelines/ShaderStore.h"

namespace VideoCommon
{
/// The specialised or the uber pipelines by their keys, with the vertex and pixel shaders that they
/// are made of, and their blobs on disk. Video thread.
template <typename Uid>
class PipelineStore
{
public:
  using VertexShaders = ShaderStore<decltype(Uid::vs_uid)>;
  using PixelShaders = ShaderStore<decltype(Uid::ps_uid)>;

  /// Both kinds share `geometry_shaders`.
  PipelineStore(APIType api_type, HostShaderFlags host_flags, AsyncShaderCompiler& compiler,
                ShaderStore<GeometryShaderUid>& geometry_shaders);

  /// Compiles what is missing. Doesn't wait for a worker that has the same: the first result stays.
  const AbstractPipeline* Get(const Uid& uid);
  /// Nothing while it is not compiled.
  std::optional<const AbstractPipeline*> Find(const Uid& uid) const;
  bool Knows(const Uid& uid) const { return m_entries.contains(uid); }
  auto GetKnownUids() const { return std::views::keys(m_entries); }

  void QueuePipelineCompile(const Uid& uid, u32 priority);
  /// Makes it known, for `QueueMissingPipelines`.
  void Expect(const Uid& uid) { m_entries.try_emplace(uid); }
  void QueueMissingPipelines(u32 priority);

  VertexShaders& GetVertexShaders() { return m_vertex_shaders; }
  PixelShaders& GetPixelShaders() { return m_pixel_shaders; }
  /// From then on new pipelines are added to the file.
  void OpenDiskCache(const std::string& path);

private:
  struct PipelineWorkItem;

  /// Whether the configuration can be built without a long compile; asks for what is missing.
  bool CheckShaderStages(const Uid& uid, u32 priority);
  std::optional<AbstractPipelineConfig> BuildPipelineConfig(const Uid& uid);
  const AbstractPipeline* InsertPipeline(const Uid& uid,
                                         std::unique_ptr<AbstractPipeline> pipeline);
  /// False when the backend refuses the blob.
  bool LoadPipeline(std::span<const u8> key, std::span<const u8> blob);

  const APIType m_api_type;
  const HostShaderFlags m_host_flags;
  AsyncShaderCompiler& m_compiler;
  ShaderStore<GeometryShaderUid>& m_geometry_shaders;
  VertexShaders m_vertex_shaders;
  PixelShaders m_pixel_shaders;
  std::map<Uid, ShaderCacheEntry<AbstractPipeline>> m_entries;
  ShaderDiskCacheFile m_disk_cache;
};

extern template class PipelineStore<PipelineUid>;
extern template class PipelineStore<UberPipelineUid>;
}  // namespace VideoCommon
