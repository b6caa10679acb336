/*
 * Checks how the Direct3D libraries are loaded and unloaded when some are missing, and how
 * adapters are listed when calls fail. InstallDirect3D() sets which libraries can be found, and
 * the shared function pointers show what is loaded.
 */
#include <gmock/gmock.h>

#include "VideoBackends/D3DCommon/D3DCommon.h"
#include "VideoBackends/StartVideo.h"
#include "VideoCommon/VideoBackendBase.h"
#include "video/Direct3DRig.h"
#include "video/TestVideo.h"
#include "video/direct3d/Layer.h"

using namespace D3DCommon;
using testing::ElementsAre;
using testing::HasSubstr;

TEST(Direct3DLibraries, ThatAreMissingLeaveTheOtherBackendsToStart)
{
  TestVideo video;
  const struct
  {
    std::initializer_list<const char*> installed;
    const char* backend;
    const char* alert;
  } cases[] = {
      {{"d3d11.dll", "d3dcompiler_47.dll"}, "D3D", "Failed to load dxgi.dll"},
      {{"d3d11.dll", "dxgi.dll"}, "D3D", "Failed to load d3dcompiler_47.dll. If you are using"},
      {{"d3d12.dll", "dxgi.dll"}, "D3D12", "Failed to load d3dcompiler_47.dll. If you are using"},
      {{}, "D3D", "Failed to load d3d11.dll"},
      {{}, "D3D12", "d3d12.dll could not be loaded."},
  };
  for (const auto& c : cases)
  {
    InstallDirect3D(c.installed);
    EXPECT_FALSE(StartVideo(c.backend)) << c.alert;
    EXPECT_THAT(video.TakeAlerts(), HasSubstr(c.alert));
    // In the second row dxgi.dll is found before the compiler turns out to be missing, so its
    // pointers must be cleared again.
    EXPECT_FALSE(d3d_compile || create_dxgi_factory || create_dxgi_factory2) << c.alert;
  }
  // The last row left no library installed, yet a default is found and Vulkan starts.
  EXPECT_EQ(VideoBackendBase::GetDefaultBackendName(), "OGL");
  EXPECT_TRUE(video.Start(VULKAN));
}

TEST(Direct3DLibraries, AreNotCounted)
{
  TestVideo video;
  InstallDirect3D();
  ASSERT_TRUE(LoadLibraries() && LoadLibraries());
  EXPECT_TRUE(d3d_compile && create_dxgi_factory && create_dxgi_factory2);
  // One unload undoes both loads, so callers can't rely on pairing them.
  UnloadLibraries();
  EXPECT_FALSE(d3d_compile || create_dxgi_factory || create_dxgi_factory2);
}

TEST(Direct3DLibraries, NameEachAdapterAtItsIndex)
{
  TestVideo video;
  InstallDirect3D();
  ASSERT_TRUE(LoadLibraries());
  Direct3DLayer::GetSettings().adapters = {u"Gr\u00FCn", u"Silent", u"Third"};

  Direct3DLayer::Fail("GetDesc", 2);
  // An adapter whose description fails keeps an empty name; leaving it out would move "Third" from
  // index 2 to 1.
  EXPECT_THAT(GetAdapterNames(), ElementsAre("Gr\u00FCn", "", "Third"));
  Direct3DLayer::Fail("EnumAdapters", 2);
  // A failed enumeration, in contrast, ends the list there.
  EXPECT_THAT(GetAdapterNames(), ElementsAre("Gr\u00FCn"));
  Direct3DLayer::Fail("CreateDXGIFactory");
  EXPECT_THAT(GetAdapterNames(), ElementsAre());
  UnloadLibraries();
}
