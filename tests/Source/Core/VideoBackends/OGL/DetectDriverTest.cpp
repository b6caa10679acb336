/*
 * Feeds the three texts by which an OpenGL driver names itself to DetectDriver and checks the
 * vendor, driver, version and family that it stores in the shared driver details.
 */
#include <gtest/gtest.h>

#include "VideoBackends/OGL/Driver/OGLConfig.h"
#include "VideoCommon/Gfx/DriverBugTable.h"

using namespace DriverBugTable;

TEST(OpenGLDriver, IsKnownByItsTexts)
{
  constexpr const char* OLD_INTEL = "Intel Open Source Technology Center";
  struct
  {
    // The vendor text alone doesn't decide: a Tegra has the same one as a GeForce and is told
    // apart by its renderer text.
    const char *vendor_text, *renderer_text, *version_text;
    Vendor vendor;
    Driver driver;
    // The parts of the version are joined into one number: 535.54 becomes 535 * 100 + 54 = 53554,
    // Mesa 22.3.6 becomes 2236, and build 1.8@4693462 becomes 108.4693462. Mesa 10.1 lacks the
    // third part and gives 0. A build number of eight digits is left out, so 1.8@10000000 gives
    // just 108.
    double version;
    Family family = Family::Any;
  } const cases[] = {
      {"NVIDIA Corporation", "GeForce", "4.6.0 NVIDIA 535.54", Vendor::NVIDIA, Driver::NVIDIA,
       53554},
      {"NVIDIA Corporation", "GeForce", "another form", Vendor::NVIDIA, Driver::NVIDIA, 0},
      {"NVIDIA Corporation", "NVIDIA Tegra", "4.6.0 NVIDIA 32.7", Vendor::Tegra, Driver::NVIDIA, 0},
      {"ATI Technologies Inc.", "Radeon", "4.6 Mesa", Vendor::ATI, Driver::ATI, 0},
      {"nouveau", "NV134", "4.3 (Core Profile) Mesa 22.3.6", Vendor::Mesa, Driver::Nouveau, 2236},
      {"X.Org", "AMD TAHITI", "4.5 (Core Profile) Mesa 9.1.2", Vendor::Mesa, Driver::MesaRadeon,
       912},
      {OLD_INTEL, "Mesa DRI Sandybridge", "3.0 Mesa 10.1", Vendor::Mesa, Driver::MesaIntel, 0,
       Family::IntelSandybridge},
      {OLD_INTEL, "Mesa DRI Ivybridge", "Mesa", Vendor::Mesa, Driver::MesaIntel, 0,
       Family::IntelIvybridge},
      {"Intel", "Intel HD Graphics 4000", "4.0.0 - Build 10.18.10.4358", Vendor::Intel,
       Driver::Intel, 101810.4358, Family::IntelIvybridge},
      {"ARM", "Mali", "OpenGL ES 3.0", Vendor::ARM, Driver::ARM, 300},
      {"Qualcomm", "Adreno", "OpenGL ES 3.2 V@415.5 (GIT)", Vendor::Qualcomm, Driver::Qualcomm,
       415.5},
      {"Imagination Technologies", "Rogue", "OpenGL ES 3.1 build 1.8@4693462", Vendor::Imagination,
       Driver::Imagination, 108.4693462},
      {"Imagination Technologies", "Rogue", "OpenGL ES 3.1 build 1.8@10000000", Vendor::Imagination,
       Driver::Imagination, 108},
      {"Vivante Corporation", "GC2000", "", Vendor::Vivante, Driver::Vivante, 0},
      {"", "", "", Vendor::Unknown, Driver::Unknown, 0},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(std::string(c.vendor_text) + ", " + c.version_text);
    // Replaces the whole config, so nothing of the row before can leak into this one.
    OGL::g_ogl_config = {
        .gl_vendor = c.vendor_text, .gl_renderer = c.renderer_text, .gl_version = c.version_text};
    OGL::DetectDriver();
    // Read after DetectDriver, which fills it in.
    const DriverDetails& details = GetDetails();
    EXPECT_EQ(details.vendor, c.vendor);
    EXPECT_EQ(details.driver, c.driver);
    EXPECT_DOUBLE_EQ(details.version, c.version);
    EXPECT_EQ(details.family, c.family);
    EXPECT_EQ(details.device_name, c.renderer_text);
  }
}
