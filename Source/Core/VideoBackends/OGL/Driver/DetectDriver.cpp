/*
 * Works out the vendor, driver, version and chip family behind the current context and starts the
 * driver bug table with them. Identify chooses a parser from the vendor and version strings in
 * g_ogl_config, and the parser pulls the numbers out with sscanf and packs them into one double.
 * The strings must be filled in beforehand. Questions to the bug table have to wait until
 * DetectDriver has run.
 */
#include <cstdio>
#include <string_view>

#include "Common/GL/GLExtensions/GLExtensions.h"
#include "Common/Log.h"
#include "VideoBackends/OGL/Driver/OGLConfig.h"
#include "VideoCommon/Gfx/DriverBugTable.h"

namespace OGL
{
namespace
{
using DriverBugTable::Driver;
using DriverBugTable::Family;
using DriverBugTable::Vendor;

/// The scale of the version is each vendor's own. A text of another form than expected leaves its
/// numbers 0.
struct Identity
{
  Vendor vendor = Vendor::Unknown;
  Driver driver = Driver::Unknown;
  double version = 0;
  Family family = Family::Any;
};

bool Contains(std::string_view text, std::string_view part)
{
  return text.find(part) != std::string_view::npos;
}

Identity IdentifyNvidia(const OGLConfig& gl)
{
  // Tested first, as this renderer shares its vendor string with the desktop cards. The version
  // stays 0.
  if (gl.gl_renderer == "NVIDIA Tegra")
    return {Vendor::Tegra};
  int major = 0, minor = 0;
  // The starred fields are matched but not stored. "4.6.0 NVIDIA 535.54" gives 535 * 100 + 54 =
  // 53554.
  std::sscanf(gl.gl_version.c_str(), "%*d.%*d.%*d NVIDIA %d.%d", &major, &minor);
  return {.vendor = Vendor::NVIDIA, .version = major * 100.0 + minor};
}

Identity IdentifyMesa(const OGLConfig& gl)
{
  int major = 0, minor = 0, release = 0;
  // "4.6 (Core Profile) Mesa 21.3.5" gives 2100 + 30 + 5 = 2135.
  std::sscanf(gl.gl_version.c_str(), "%*s (Core Profile) Mesa %d.%d.%d", &major, &minor, &release);
  Identity identity{.vendor = Vendor::Mesa, .version = major * 100.0 + minor * 10.0 + release};

  if (gl.gl_vendor == "nouveau")
  {
    identity.driver = Driver::Nouveau;
  }
  else if (gl.gl_vendor == "Intel Open Source Technology Center")
  {
    identity.driver = Driver::MesaIntel;
    if (Contains(gl.gl_renderer, "Sandybridge"))
      identity.family = Family::IntelSandybridge;
    else if (Contains(gl.gl_renderer, "Ivybridge"))
      identity.family = Family::IntelIvybridge;
  }
  else if (Contains(gl.gl_renderer, "AMD") || Contains(gl.gl_renderer, "ATI"))
  {
    identity.driver = Driver::MesaRadeon;
  }
  // A driver that matched no branch stays Unknown but keeps its Mesa version.
  return identity;
}

Identity IdentifyIntel(const OGLConfig& gl)
{
  int build[4] = {};
  // "4.6.0 - Build 27.20.100.8681" gives 270000 + 2000 + 100 + 0.8681 = 272100.8681, so the last
  // part decides between otherwise equal builds.
  std::sscanf(gl.gl_version.c_str(), "%*d.%*d.0 - Build %d.%d.%d.%d", &build[0], &build[1],
              &build[2], &build[3]);
  Identity identity{
      .vendor = Vendor::Intel,
      .version = build[0] * 10000.0 + build[1] * 100.0 + build[2] + build[3] / 10000.0};

  int model = 0;
  std::sscanf(gl.gl_renderer.c_str(), "Intel HD Graphics %d", &model);
  if (model == 2000 || model == 3000)
    identity.family = Family::IntelSandybridge;
  else if (model == 2500 || model == 4000)
    identity.family = Family::IntelIvybridge;
  // A model that isn't listed, or 0 from a text that didn't match, leaves the family at Any.
  return identity;
}

/// It tells no version, but one extension arrived with the fourth.
Identity IdentifyArm()
{
  const bool recent = GLExtensions::HasExtension("GL_EXT_shader_pixel_local_storage");
  return {Vendor::ARM, Driver::ARM, recent ? 400.0 : 300.0};
}

Identity IdentifyQualcomm(const OGLConfig& gl)
{
  double version = 0;
  std::sscanf(gl.gl_version.c_str(), "OpenGL ES %*g V@%lg", &version);
  return {Vendor::Qualcomm, Driver::Qualcomm, version};
}

Identity IdentifyImagination(const OGLConfig& gl)
{
  int major = 0, minor = 0, change = 0;
  // "OpenGL ES 3.2 build 1.9@4850625" gives 109 and, with the fraction added below, 109.4850625.
  std::sscanf(gl.gl_version.c_str(), "OpenGL ES %*g build %d.%d@%d", &major, &minor, &change);
  double version = major * 100.0 + minor;
  // The change number becomes the fraction.
  constexpr int CHANGE_SCALE = 10'000'000;
  // The fraction has to stay below 1, or it would spill into the minor number. A larger change
  // number is logged and left out of the version.
  if (change < CHANGE_SCALE)
    version += double(change) / CHANGE_SCALE;
  else
    LogError(LogType::Video, "Version changeID overflow - change:{} scale:{}", change,
             CHANGE_SCALE);
  return {Vendor::Imagination, Driver::Imagination, version};
}

Identity Identify(const OGLConfig& gl)
{
  const std::string& vendor = gl.gl_vendor;
  if (vendor == "NVIDIA Corporation")
    return IdentifyNvidia(gl);
  if (vendor == "ATI Technologies Inc." || vendor == "Advanced Micro Devices, Inc.")
    return {Vendor::ATI};
  // Has to come before the Intel test. Mesa's Intel driver also has "Intel" in its vendor string,
  // and its version text would not fit the parser for Intel's own driver.
  if (Contains(gl.gl_version, "Mesa"))
    return IdentifyMesa(gl);
  if (Contains(vendor, "Intel"))
    return IdentifyIntel(gl);
  if (vendor == "ARM")
    return IdentifyArm();
  if (vendor == "Qualcomm")
    return IdentifyQualcomm(gl);
  if (vendor == "Imagination Technologies")
    return IdentifyImagination(gl);
  if (vendor == "Vivante Corporation")
    return {Vendor::Vivante};
  return {};
}
}  // namespace

void DetectDriver()
{
  // The names are bound by position, so they must keep the order of the fields in Identity.
  const auto [vendor, driver, version, family] = Identify(g_ogl_config);
  DriverBugTable::Init(DriverBugTable::API::OpenGL, vendor, driver, version, family,
                       g_ogl_config.gl_renderer);
}
}  // namespace OGL
