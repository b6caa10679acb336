#include "Common/Config/Layers.h"

#include <array>
#include <memory>
#include <mutex>
#include <set>
#include <shared_mutex>
#include <utility>
#include <vector>

#include "Common/Files/FileUtil.h"
#include "Common/Files/UserPaths.h"
#include "Common/Formats/IniDocument.h"
#include "Common/Log.h"
#include "Common/Math/HostFloatMode.h"

namespace Config
{
namespace
{
struct SystemFile
{
  SettingSystem system;
  const char* name;
};
constexpr SystemFile SYSTEM_FILES[] = {
    {SettingSystem::Main, "Pelorin.ini"},
    {SettingSystem::Graphics, "Graphics.ini"},
    {SettingSystem::FreeLook, "FreeLook.ini"},
};

/// Empty until there is a user directory.
std::string GetPath(const SystemFile& file)
{
  const std::string& folder = FileUtil::LookUpUserPath(FileUtil::UserPathIndex::Config);
  return folder.empty() ? "" : folder + file.name;
}

struct Layers
{
  std::shared_mutex mutex;  // guards what follows; nothing is called while it is held
  std::array<SettingsLayer, LAYER_COUNT> layers;
  std::set<StoredLocation, LocationLess> unsaved;  // of the base layer

  std::mutex save_mutex;  // one thread at a time rewrites the files

  std::mutex game_id_mutex;
  std::string game_id;
};

class CallbackList
{
public:
  u64 Add(std::function<void()> callback)
  {
    const std::lock_guard lock(m_mutex);
    m_callbacks.emplace(m_next_id, std::make_shared<std::function<void()>>(std::move(callback)));
    return m_next_id++;
  }
  void Remove(u64 id)
  {
    const std::lock_guard lock(m_mutex);
    m_callbacks.erase(id);
  }
  void Run()
  {
    // Held throughout, so that a removed callback has returned. A callback may add and remove
    // callbacks, itself included; new ones wait for the next time.
    const std::lock_guard lock(m_mutex);
    const u64 end = m_next_id;
    for (auto it = m_callbacks.begin(); it != m_callbacks.end() && it->first < end;)
    {
      const auto [id, callback] = *it;
      (*callback)();
      it = m_callbacks.upper_bound(id);
    }
  }

private:
  std::recursive_mutex m_mutex;
  std::map<u64, std::shared_ptr<std::function<void()>>> m_callbacks;
  u64 m_next_id = 0;
};

// None of these is ever destroyed: static objects read and write settings while they go.
Layers& GetLayers()
{
  static auto& layers = *new Layers;
  return layers;
}
CallbackList& GetChangeCallbacks()
{
  static auto& callbacks = *new CallbackList;
  return callbacks;
}
CallbackList& GetCpuThreadCallbacks()
{
  static auto& callbacks = *new CallbackList;
  return callbacks;
}
constinit std::atomic<bool> s_cpu_thread_pending = false;

/// Changes the layers by `change`, which returns whether it did anything, and tells everyone.
template <typename Change>
void ChangeLayers(Change change)
{
  Layers& layers = GetLayers();
  {
    const std::lock_guard lock(layers.mutex);
    if (!change(layers))
      return;
    // Under the lock: who has seen the new value must not take an old one from a cache again.
    Detail::g_version.fetch_add(1, std::memory_order_release);
  }
  s_cpu_thread_pending.store(true, std::memory_order_release);
  GetChangeCallbacks().Run();
}

void SetText(LayerKind kind, const SettingLocation& location, std::string text)
{
  ChangeLayers(
      [&](Layers& layers)
      {
        SettingsLayer& layer = layers.layers[std::size_t(kind)];
        auto it = layer.find(location);
        if (it != layer.end() && it->second == text)
          return false;
        if (it == layer.end())
        {
          StoredLocation stored{location.system, std::string(location.section),
                                std::string(location.key)};
          it = layer.emplace(std::move(stored), std::string()).first;
        }
        it->second = std::move(text);
        if (kind == LayerKind::Base)
          layers.unsaved.insert(it->first);
        return true;
      });
}

/// Changes one file by what is unsaved of its system.
void Save(const SystemFile& file)
{
  const std::string path = GetPath(file);
  if (path.empty())
    return;

  Layers& layers = GetLayers();
  std::vector<std::pair<StoredLocation, std::string>> changes;
  {
    const std::lock_guard lock(layers.mutex);
    std::erase_if(layers.unsaved,
                  [&](const StoredLocation& location)
                  {
                    if (location.system != file.system)
                      return false;
                    const SettingsLayer& base = layers.layers[std::size_t(LayerKind::Base)];
                    changes.emplace_back(location, base.find(location)->second);
                    return true;
                  });
  }
  if (changes.empty())
    return;

  Common::IniDocument document;
  const bool readable = document.Load(path) || !FileUtil::Exists(path);
  for (const auto& [location, text] : changes)
    document.FindOrAddSection(location.section).Set(location.key, text);
  // A file that can't be read is not replaced: its other values would be lost.
  if (!readable)
    LogError(LogType::General, "can't read {}: settings are not saved", path);
  if (readable && document.Save(path))
    return;

  // They wait for the next time, unless the layer has been loaded anew.
  const std::lock_guard lock(layers.mutex);
  for (const auto& [location, text] : changes)
  {
    if (layers.layers[std::size_t(LayerKind::Base)].contains(location))
      layers.unsaved.insert(location);
  }
}
}  // namespace

std::optional<std::string> FindRawValue(const SettingLocation& location)
{
  Layers& layers = GetLayers();
  const std::shared_lock lock(layers.mutex);
  for (std::size_t i = LAYER_COUNT; i-- != 0;)
  {
    const auto it = layers.layers[i].find(location);
    if (it != layers.layers[i].end())
      return it->second;
  }
  return std::nullopt;
}

void LoadLayers()
{
  SettingsLayer base;
  for (const SystemFile& file : SYSTEM_FILES)
  {
    Common::IniDocument document;
    const std::string path = GetPath(file);
    if (path.empty() || !document.Load(path))
      continue;
    for (const auto& section : document.GetSections())
    {
      for (const std::string& key : section.GetKeys())
        section.Get(key, &base[{file.system, section.GetName(), key}]);
    }
  }
  ChangeLayers(
      [&](Layers& layers)
      {
        layers.layers[std::size_t(LayerKind::Base)] = std::move(base);
        layers.unsaved.clear();
        return true;
      });
}

void SaveAllLayers()
{
  {
    const std::lock_guard lock(GetLayers().save_mutex);
    for (const SystemFile& file : SYSTEM_FILES)
      Save(file);
  }
  ChangeLayers([](Layers&) { return true; });
}

void ClearLayers()
{
  ChangeLayers(
      [](Layers& layers)
      {
        layers.layers.fill({});
        layers.unsaved.clear();
        return true;
      });
}

template <typename T>
void SetOnLayer(LayerKind layer, const Setting<T>& setting, const std::type_identity_t<T>& value)
{
  if constexpr (std::is_same_v<T, bool>)
    SetText(layer, setting.GetLocation(), value ? "True" : "False");
  else
    SetText(layer, setting.GetLocation(), fmt::format("{}", value));
}
template void SetOnLayer(LayerKind, const Setting<bool>&, const bool&);
template void SetOnLayer(LayerKind, const Setting<int>&, const int&);
template void SetOnLayer(LayerKind, const Setting<u16>&, const u16&);
template void SetOnLayer(LayerKind, const Setting<u32>&, const u32&);
template void SetOnLayer(LayerKind, const Setting<float>&, const float&);
template void SetOnLayer(LayerKind, const Setting<std::string>&, const std::string&);

u64 AddChangeCallback(std::function<void()> callback)
{
  return GetChangeCallbacks().Add(std::move(callback));
}

void RemoveChangeCallback(u64 id)
{
  GetChangeCallbacks().Remove(id);
}

u64 AddCpuThreadCallback(std::function<void()> callback)
{
  return GetCpuThreadCallbacks().Add(std::move(callback));
}

void RemoveCpuThreadCallback(u64 id)
{
  GetCpuThreadCallbacks().Remove(id);
}

void RunCpuThreadCallbacks()
{
  if (!s_cpu_thread_pending.exchange(false, std::memory_order_acquire))
    return;
  const Common::ScopedDefaultFloatMode float_mode;  // a running guest has its own
  GetCpuThreadCallbacks().Run();
}

std::string GetGameId()
{
  Layers& layers = GetLayers();
  const std::lock_guard lock(layers.game_id_mutex);
  return layers.game_id;
}

void SetGameId(std::string id)
{
  // It comes from a disc's header and goes into the names of files.
  constexpr std::string_view harmless =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";
  for (char& c : id)
    c = harmless.find(c) == harmless.npos ? '_' : c;

  Layers& layers = GetLayers();
  const std::lock_guard lock(layers.game_id_mutex);
  layers.game_id = std::move(id);
}

bool GetDebugModeEnabled()
{
  return DebugModeEnabled.Get();
}
}  // namespace Config
