#include "video/Direct3DRig.h"

#include <dlfcn.h>

#include "video/direct3d/Layer.h"

namespace
{
std::vector<void*> s_libraries;

class RecordWindow final : public TestWindow
{
public:
  RecordWindow(int width, int height) : m_window{width, height} {}

  WindowSystemInfo GetInfo() const override
  {
    void* const handle = const_cast<PlatformWindow*>(&m_window);
    return {WindowSystemType::Windows, nullptr, handle, handle};
  }

  void Resize(int width, int height) override { m_window = {width, height}; }

  /// Black where there is no picture of 8 bits a channel.
  Picture Read() const override
  {
    const Direct3DLayer::Presented presented = Direct3DLayer::GetPresented(&m_window);
    Picture picture(m_window.width, m_window.height);
    if (presented.format != DXGI_FORMAT_R8G8B8A8_UNORM)
      return picture;
    // After a resize the two sizes can differ, so only their common part is copied. Rows have no
    // padding: at width 320, pixel (2, 1) starts at byte 4 * 322 = 1288.
    for (int y = 0; y < std::min<int>(picture.height, presented.height); y++)
    {
      for (int x = 0; x < std::min<int>(picture.width, presented.width); x++)
      {
        const u8* const texel = &presented.bytes[4 * (y * presented.width + x)];
        picture.At(x, y) = {texel[0], texel[1], texel[2]};
      }
    }
    return picture;
  }

private:
  PlatformWindow m_window;
};
}  // namespace

void InstallDirect3D(std::initializer_list<const char*> libraries)
{
  // Makes the new list replace the earlier one instead of adding to it.
  UninstallDirect3D();
  for (const char* name : libraries)
  {
    s_libraries.push_back(dlopen((std::string(DIRECT3D_NAMES) + name).c_str(), RTLD_NOW));
    ASSERT_TRUE(s_libraries.back()) << dlerror();
  }
}

void InstallDirect3D()
{
  InstallDirect3D({"dxgi.dll", "d3dcompiler_47.dll", "d3d11.dll", "d3d12.dll"});
}

void UninstallDirect3D()
{
  for (void* library : s_libraries)
    dlclose(library);
  s_libraries.clear();
}

std::unique_ptr<TestWindow> OpenPlatformWindow(int width, int height)
{
  return std::make_unique<RecordWindow>(width, height);
}
