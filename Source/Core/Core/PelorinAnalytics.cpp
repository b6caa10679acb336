/*
 * Keeps the identity, the base report and the quirk reports of one process-wide reporter in step
 * with the settings. Building reads the settings and draws an id if none is stored; following them
 * registers a callback and writes a drawn id back. The two are apart because writing settings can
 * call back into this code. The mutex covers the id and the backend, while atomics cover the
 * flags.
 */
#include "Core/PelorinAnalytics.h"

#include <string_view>

#include <fmt/format.h>

#include "Common/CPUInfo.h"
#include "Common/Config/Layers.h"
#include "Common/Random.h"
#include "Common/Version.h"
#include "Core/Config/MainSettings.h"

namespace
{
// Indexed by `GameQuirk`, so the order must be that of the enum. The assertion below catches a
// missing name, but not two that are swapped.
constexpr std::string_view QUIRK_NAMES[] = {
    "uses-DVDLowStopLaser",
    "uses-DVDLowOffset",
    "uses-DVDLowReadDiskBca",
    "uses-DVDLowRequestDiscStatus",
    "uses-DVDLowRequestRetryNumber",
    "uses-DVDLowSerMeasControl",
    "uses-different-partition-command",
    "uses-di-interrupt-command",
    "mismatched-gpu-texgens-between-xf-and-bp",
    "mismatched-gpu-colors-between-xf-and-bp",
    "uses-uncommon-wd-mode",
    "uses-wd-unimplemented-ioctl",
    "uses-unknown-bp-command",
    "uses-unknown-cp-command",
    "uses-unknown-xf-command",
    "uses-maybe-invalid-cp-command",
    "uses-cp-perf-command",
    "uses-unimplemented-ax-command",
    "uses-ax-initial-time-delay",
    "uses-ax-wiimote-lowpass",
    "uses-ax-wiimote-biquad",
    "sets-xf-clipdisable-bit-0",
    "sets-xf-clipdisable-bit-1",
    "sets-xf-clipdisable-bit-2",
    "mismatched-gpu-colors-between-cp-and-xf",
    "mismatched-gpu-normals-between-cp-and-xf",
    "mismatched-gpu-tex-coords-between-cp-and-xf",
    "mismatched-gpu-matrix-indices-between-cp-and-xf",
    "reads-bounding-box",
    "invalid-position-component-format",
    "invalid-normal-component-format",
    "invalid-texture-coordinate-component-format",
    "invalid-color-component-format",
};
static_assert(std::size(QUIRK_NAMES) == std::size_t(GameQuirk::Count));

// A reserved name: no such host exists, and reports go nowhere.
constexpr const char* ENDPOINT = "https://reports.invalid/report";

/// 32 hexadecimal digits.
std::string DrawUniqueId()
{
  u64 numbers[2];
  Common::Random::Generate(numbers, sizeof(numbers));
  // Each number is padded to 16 digits, so 0xAB gives fourteen zeros and "ab", and the length
  // stays 32.
  return fmt::format("{:016x}{:016x}", numbers[0], numbers[1]);
}
}  // namespace

PelorinAnalytics& PelorinAnalytics::Instance()
{
  // Allocated and never deleted, so threads that still run while the process exits find it alive.
  static auto& instance = *new PelorinAnalytics;
  static std::once_flag built;
  // Other threads wait here until the build is done, so none gets a half-built reporter.
  std::call_once(built, [] { instance.Build(); });
  // Outside: the settings' callbacks may come here, with the lock of their list held.
  static std::atomic<bool> follows = false;
  // One caller gets false and registers. A callback that comes back here meanwhile gets true and
  // passes on, without recursion.
  if (!follows.exchange(true))
    instance.FollowSettings();
  return instance;
}

PelorinAnalytics::PelorinAnalytics() = default;

PelorinAnalytics::~PelorinAnalytics()
{
  // The callback holds `this`, so it must not outlive the object.
  if (m_settings_callback != NO_CALLBACK)
    Config::RemoveChangeCallback(m_settings_callback);
}

void PelorinAnalytics::Start()
{
  Build();
  FollowSettings();
}

void PelorinAnalytics::Build()
{
  // Comes before `ReloadConfig`, which picks the backend by this flag.
  m_enabled = MainSettings::AnalyticsEnabled.Get();
  ReloadConfig();
  BuildBaseReport();
}

void PelorinAnalytics::FollowSettings()
{
  // Registered first, so that the call after it catches a change made since `Build`. `StoreNewId`
  // then saves an id drawn in `Build` even if the switch hasn't moved.
  m_settings_callback = Config::AddChangeCallback([this] { OnSettingsChanged(); });
  OnSettingsChanged();
  StoreNewId();
}

void PelorinAnalytics::OnSettingsChanged()
{
  const bool enabled = MainSettings::AnalyticsEnabled.Get();
  // Other settings change too; without a new value of the switch there is nothing to do. This also
  // ends a callback that `StoreNewId` sets off itself.
  if (m_enabled.exchange(enabled) == enabled)
    return;
  ReloadConfig();
  StoreNewId();
}

void PelorinAnalytics::ReloadConfig()
{
  std::string id = MainSettings::AnalyticsID.Get();
  const bool is_new = id.empty();
  if (is_new)
    id = DrawUniqueId();
  std::lock_guard lock(m_mutex);
  m_sender.SetBackend(m_enabled ? std::make_shared<Common::HttpReportBackend>(ENDPOINT) : nullptr);
  m_unique_id = id;
  // Set after the id and under the lock, so whoever sees the flag reads the new id.
  m_has_new_id = is_new;
}

void PelorinAnalytics::StoreNewId()
{
  // The exchange lets one caller store the id, once.
  if (!m_has_new_id.exchange(false))
    return;
  // `GetUniqueId` has released the mutex before the settings are written.
  Config::SetOnLayer(Config::LayerKind::Base, MainSettings::AnalyticsID, GetUniqueId());
  Config::SaveAllLayers();
}

void PelorinAnalytics::BuildBaseReport()
{
  Common::ReportWriter report;
  const auto add = [&report](const char* key, std::string_view value)
  {
    report.AppendString(key);
    report.AppendString(value);
  };
  const auto add_number = [&report](const char* key, u32 value)
  {
    report.AppendString(key);
    report.AppendU32(value);
  };
  add("version-desc", Common::GetBuildShortRevision());
  add("version-hash", Common::GetBuildRevision());
  add("version-branch", Common::GetBuildBranch());
  add("version-dist", Common::GetBuildDistributor());
  add("update-track", MainSettings::UpdateTrack.Get());
  add("cpu-summary", cpu_info.Describe());
  add("os-type", "linux");
  // The keys are older than this system.
  const Common::SystemVersion version = Common::QueryWindowsVersion();
  add_number("win-ver-major", version.major);
  add_number("win-ver-minor", version.minor);
  add_number("win-ver-build", version.build);
  m_base_report = report;
}

void PelorinAnalytics::ReportGameQuirk(GameQuirk quirk)
{
  // The exchange marks and tests in one step, so of two threads with the same quirk one goes on.
  if (m_reported_quirks[std::size_t(quirk)].exchange(true))
    return;
  // A copy, so that the game's common start stays as it is for the next event.
  Common::ReportWriter report = m_game_report;
  report.AppendString("type");
  report.AppendCString("quirk");
  report.AppendString("quirk");
  report.AppendString(QUIRK_NAMES[std::size_t(quirk)]);
  Send(report.GetBytes());
}

void PelorinAnalytics::Send(const std::string&)
{
  // Nobody takes reports. Whoever runs a service for them hands the text to `m_sender` here.
}

std::string PelorinAnalytics::GetUniqueId() const
{
  std::lock_guard lock(m_mutex);
  return m_unique_id;
}
