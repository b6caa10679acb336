#pragma once

#include <cstring>
#include <functional>
#include <map>
#include <string>

#include "Common/Log.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/AbstractShader.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Pipelines/AsyncShaderCompiler.h"
#include "VideoCommon/Pipelines/ShaderCacheEntry.h"
#include "VideoCommon/Pipelines/ShaderDiskCacheFile.h"
#include "VideoCommon/VideoSettings.h"

namespace VideoCommon
{
/// Adds a shader to the statistics, which know those of vertices and of pixels only.
void CountCreatedShader(ShaderStage stage);

/// The shaders of one generator by their UIDs, each compiled once, and their binaries on disk.
/// Video thread; only the function that compiles runs on workers too.
template <typename Uid>
class ShaderStore
{
public:
  using CompileFunction = std::function<std::unique_ptr<AbstractShader>(const Uid&)>;

  ShaderStore(ShaderStage stage, CompileFunction compile)
      : m_stage(stage), m_compile(std::move(compile))
  {
  }

  /// Doesn't wait for a worker that has the same one: the first result stays.
  const AbstractShader* Get(const Uid& uid)
  {
    if (const auto* const entry = FindSettled(m_entries, uid))
      return entry->object.get();
    return Insert(uid, m_compile(uid));
  }

  /// Whether `Get` would return at once. If not, it is being compiled from now on.
  bool Request(const Uid& uid, AsyncShaderCompiler& compiler, u32 priority)
  {
    const auto [entry, is_new] = m_entries.try_emplace(uid);
    if (is_new)
    {
      entry->second.pending = true;
      compiler.QueueWorkItem(std::make_unique<ShaderWorkItem>(*this, uid), priority);
    }
    return !entry->second.pending;
  }

  /// From then on new shaders are added to the file.
  void OpenDiskCache(const std::string& path)
  {
    const auto read = [this](std::span<const u8> key, std::span<const u8> binary)
    {
      Uid uid;
      std::memcpy(static_cast<void*>(&uid), key.data(), sizeof(uid));
      if (auto shader = g_gfx->CreateShaderFromBinary(m_stage, binary))
      {
        m_entries[uid] = {std::move(shader)};
        CountCreatedShader(m_stage);
      }
    };
    const u32 count = m_disk_cache.OpenAndRead(path, read);
    LogInfo(LogType::Video, "Loaded {} cached shaders from {}", count, path);
  }

private:
  struct ShaderWorkItem final : AsyncShaderCompiler::WorkItem
  {
    ShaderWorkItem(ShaderStore& store_, const Uid& uid_) : store(store_), uid(uid_) {}

    bool Compile() override
    {
      shader = store.m_compile(uid);
      return true;
    }
    void Retrieve() override { store.Insert(uid, std::move(shader)); }

    ShaderStore& store;
    const Uid uid;
    std::unique_ptr<AbstractShader> shader;
  };

  const AbstractShader* Insert(const Uid& uid, std::unique_ptr<AbstractShader> shader)
  {
    auto& entry = m_entries[uid];
    entry.pending = false;
    if (!entry.object && shader)
    {
      if (g_active_video_settings.shader_cache_enabled && g_backend_info.supports_shader_binaries)
      {
        if (const std::vector<u8> binary = shader->GetBinary(); !binary.empty())
          m_disk_cache.Append(&uid, binary);
      }
      entry.object = std::move(shader);
      CountCreatedShader(m_stage);
    }
    return entry.object.get();
  }

  const ShaderStage m_stage;
  const CompileFunction m_compile;
  std::map<Uid, ShaderCacheEntry<AbstractShader>> m_entries;
  ShaderDiskCacheFile m_disk_cache{sizeof(Uid)};
};
}  // namespace VideoCommon
