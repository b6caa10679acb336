#pragma once

#include <array>
#include <atomic>
#include <mutex>
#include <string>

#include "Common/Report.h"
#include "Common/Types.h"

/// Rarely used features of the hardware that a game was seen to use.
enum class GameQuirk : u8
{
  UsesDVDLowStopLaser,
  UsesDVDLowOffset,
  UsesDVDLowReadDiskBca,
  UsesDVDLowRequestDiscStatus,
  UsesDVDLowRequestRetryNumber,
  UsesDVDLowSerMeasControl,
  UsesDifferentPartitionCommand,
  UsesDiInterruptCommand,
  MismatchedGpuTexgensBetweenXfAndBp,
  MismatchedGpuColorsBetweenXfAndBp,
  UsesUncommonWdMode,
  UsesWdUnimplementedIoctl,
  UsesUnknownBpCommand,
  UsesUnknownCpCommand,
  UsesUnknownXfCommand,
  UsesMaybeInvalidCpCommand,
  UsesCpPerfCommand,
  UsesUnimplementedAxCommand,
  UsesAxInitialTimeDelay,
  UsesAxWiimoteLowpass,
  UsesAxWiimoteBiquad,
  SetsXfClipdisableBit0,
  SetsXfClipdisableBit1,
  SetsXfClipdisableBit2,
  MismatchedGpuColorsBetweenCpAndXf,
  MismatchedGpuNormalsBetweenCpAndXf,
  MismatchedGpuTexCoordsBetweenCpAndXf,
  MismatchedGpuMatrixIndicesBetweenCpAndXf,
  ReadsBoundingBox,
  InvalidPositionComponentFormat,
  InvalidNormalComponentFormat,
  InvalidTextureCoordinateComponentFormat,
  InvalidColorComponentFormat,
  Count,
};

/// Statistics of use: who we are, what we run on, and the quirks of games. Off unless the user has
/// turned it on. There is no service that takes reports, so they go no further than `Send`.
class PelorinAnalytics
{
public:
  /// The reporter of this process. Any thread may use it.
  static PelorinAnalytics& Instance();

  PelorinAnalytics();
  ~PelorinAnalytics();
  PelorinAnalytics(const PelorinAnalytics&) = delete;
  PelorinAnalytics& operator=(const PelorinAnalytics&) = delete;

  /// Follows the settings from now on.
  void Start();

  /// Reports each quirk once in the life of the process.
  void ReportGameQuirk(GameQuirk quirk);

  std::string GetUniqueId() const;
  const Common::ReportWriter& GetBaseReport() const { return m_base_report; }
  const Common::ReportSenderThread& GetSender() const { return m_sender; }

private:
  /// Only reads the settings. The reporter is whole afterwards.
  void Build();
  void FollowSettings();
  void StoreNewId();
  void OnSettingsChanged();
  void ReloadConfig();
  void BuildBaseReport();
  void Send(const std::string& report);

  mutable std::mutex
      m_mutex;  // guards the id and the change of backend; settings aren't written inside
  std::string m_unique_id;
  std::array<std::atomic<bool>, std::size_t(GameQuirk::Count)> m_reported_quirks{};
  Common::ReportWriter m_base_report;
  Common::ReportWriter m_game_report;  // what every event of the running game starts with
  Common::ReportSenderThread m_sender;
  std::atomic<bool> m_enabled = false;
  std::atomic<bool> m_has_new_id = false;  // that the settings don't know yet
  u64 m_settings_callback = NO_CALLBACK;

  static constexpr u64 NO_CALLBACK = ~u64{0};
};
