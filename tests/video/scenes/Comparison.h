#pragma once

#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "video/Renderers.h"
#include "video/scenes/Scenes.h"

/// One of the implementations that a scene can be drawn by.
struct Way
{
  const char* label;
  const Renderer* renderer;
  bool uber = false;
  // What the host is made to lack, and to suffer from.
  bool VideoBackendInfo::*missing_capability = nullptr;
  std::optional<DriverBugTable::Bug> bug = {};
};

struct SelectedScene
{
  NamedScene scene;
  Selection selection;
};

/// A panel, and what the EFB holds in its cell.
struct DrawnPanel : Panel
{
  Picture colours{};
  std::vector<u32> depths{};
};
using Drawing = std::vector<DrawnPanel>;

/// From the backend that runs.
Drawing ReadPanels(const std::vector<Panel>& panels);
/// After the start: a start in this mode would compile every uber pipeline there is.
void SwitchToUberShaders();

/// The first pixel that is further from the judge's than the panel's demand allows, or nothing.
std::string FindDifference(const DrawnPanel& panel, const DrawnPanel& judged_by);
/// Both ways must give the pixels that were worked out by hand, and meet each panel's demand.
void ExpectAgreement(const std::vector<SelectedScene>& scenes, const Way& way, const Way& judge);
