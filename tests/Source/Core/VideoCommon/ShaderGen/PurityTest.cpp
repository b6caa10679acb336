/*
 * Checks that shader texts and their SPIR-V depend on nothing but the arguments of the generators.
 * One thread keeps overwriting the registers, vertex components and settings, while three workers
 * and the test's own thread each run GenerateAndCompile. Its inputs come from a generator with a
 * fixed seed that is local to the call, so all four results must be equal.
 */
#include <cstring>
#include <future>
#include <thread>

#include <gtest/gtest.h>

#include "CompileAsVulkan.h"
#include "RandomUids.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Registers/VertexComponents.h"
#include "VideoCommon/Registers/XFMemory.h"
#include "VideoCommon/ShaderGen/Pixel/PixelShaderGen.h"
#include "VideoCommon/ShaderGen/Pixel/UberPixelShaderGen.h"
#include "VideoCommon/ShaderGen/Vertex/GeometryShaderGen.h"
#include "VideoCommon/ShaderGen/Vertex/UberVertexShaderGen.h"
#include "VideoCommon/ShaderGen/Vertex/VertexShaderGen.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
/// The same shaders at every call, as text and as SPIR-V.
std::vector<std::pair<std::string, Spirv::Code>> GenerateAndCompile()
{
  constexpr APIType api = APIType::Vulkan;
  std::vector<std::pair<std::string, Spirv::Code>> shaders;
  // A shader that doesn't compile makes value() throw; in a worker, the future carries the
  // exception to get().
  const auto add = [&](ShaderStage stage, ShaderCode code)
  { shaders.emplace_back(code.GetBuffer(), CompileAsVulkan(stage, code.GetBuffer()).value()); };

  RandomUids random(1);
  for (const bool lighting : {false, true})
  {
    const HostShaderFlags host{.per_pixel_lighting = lighting, .has_geometry_shaders = true};
    pixel_shader_uid_data pixel = random.Pixel();
    // The hosts here have no framebuffer fetch, so the variants that rely on it are turned off
    // after the random draw.
    pixel.shader_blend = pixel.logic_op_emulated = false;
    pixel.depth_test_mode = DepthTestMode::Late;
    add(ShaderStage::Pixel, GeneratePixelShaderCode(api, host, pixel));
    add(ShaderStage::Vertex, GenerateVertexShaderCode(api, host, random.Vertex()));
    add(ShaderStage::Geometry, GenerateGeometryShaderCode(api, host, {}));
    geometry_shader_uid_data triangles{};
    triangles.primitive_type = PrimitiveKind::Triangles;
    // back() is the geometry shader just added. The description of a UID goes into its text, so
    // that the formatter is compared between threads as well.
    shaders.back().first += FormatGeometryShaderUid(host, triangles);
    add(ShaderStage::Pixel,
        UberShader::GenPixelShader(api, host, {2, false, true, false, false, 0}));
    add(ShaderStage::Vertex, UberShader::GenVertexShader(api, host, {2, 0}));
  }
  return shaders;
}

TEST(ShaderGenerators, GiveEveryThreadTheSameWhileRegistersAndSettingsChange)
{
  std::jthread video_thread(
      [](std::stop_token stop)
      {
        // The byte wraps from 255 to 0, so the patterns repeat until the jthread's destructor asks
        // for a stop and joins.
        for (u8 byte = 0; !stop.stop_requested(); ++byte)
        {
          std::memset(static_cast<void*>(&bpmem), byte, sizeof(bpmem));
          std::memset(static_cast<void*>(&xfmem), byte, sizeof(xfmem));
          g_vertex_components = byte * 0x010101;
          VideoSettings next;
          next.backend_validation = next.per_pixel_lighting = next.wireframe = byte % 2;
          g_active_video_settings = next;
          std::this_thread::sleep_for(std::chrono::microseconds(200));
        }
        // Later tests in this process must not find the last pattern in the globals.
        bpmem = {};
        xfmem = {};
        g_vertex_components = 0;
        g_active_video_settings = {};
      });

  std::vector<std::future<decltype(GenerateAndCompile())>> workers;
  // Without launch::async a call could be put off until get() and then run on the test's thread,
  // after the others.
  for (int i = 0; i < 3; ++i)
    workers.push_back(std::async(std::launch::async, GenerateAndCompile));
  const auto expected = GenerateAndCompile();
  for (auto& worker : workers)
    EXPECT_TRUE(worker.get() == expected);
}
}  // namespace
