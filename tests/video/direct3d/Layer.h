#pragma once

#include <array>
#include <functional>
#include <map>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "VideoBackends/D3DCommon/Platform/Direct3D.h"

#pragma GCC visibility push(default)

/// Our own stand-in for Direct3D 11 and 12, as a test steers and reads it. It moves real bytes and
/// refuses wrong use, but runs no shader: a draw is only recorded.
///
/// Calls are named by their method alone: "CreateBuffer", "Map". A question for an interface also
/// has the interface: "QueryInterface IDXGIFactory2".
namespace Direct3DLayer
{
/// What a view shows.
struct Resource
{
  u64 id = 0;                                // one for each resource; 0 for a null view
  std::string name;                          // for debugging
  DXGI_FORMAT format = DXGI_FORMAT_UNKNOWN;  // the view's
  u32 width = 0, height = 0, levels = 0, layers = 0, samples = 0;
  u32 state = 0;               // of a texture of Direct3D 12
  u64 texels_hash = 0;         // of a texture's first level and layer, for what a draw reads
  std::span<const u8> buffer;  // a buffer's bytes, which last only during `on_draw`
};

/// What one shader uses, by the numbers of its registers.
struct Stage
{
  u64 shader_hash = 0;  // 0 without a shader
  std::map<u32, std::vector<u8>> constants;
  std::map<u32, Resource> textures;
  std::map<u32, D3D_SAMPLER_DESC> samplers;
  std::map<u32, Resource> unordered;
};

struct InputElement
{
  std::string semantic;
  u32 index;
  DXGI_FORMAT format;
  u32 offset;

  bool operator==(const InputElement&) const = default;
};

/// A draw or a dispatch, the same for both versions.
struct Draw
{
  Stage vertex, geometry, pixel, compute;
  std::array<u32, 3> groups{};  // all 0 for a draw

  std::vector<Resource> targets;
  Resource depth_target;
  D3D_RENDER_TARGET_BLEND_DESC blend{};  // of the first target
  D3D_DEPTH_STENCIL_DESC depth{};
  D3D_RASTERIZER_DESC rasterizer{};
  D3D_PRIMITIVE_TOPOLOGY topology = D3D_PRIMITIVE_TOPOLOGY_UNDEFINED;
  D3D_VIEWPORT viewport{};
  RECT scissor{};

  u32 count = 0;  // of indices, or without them of vertices
  s32 base_vertex = 0;
  std::vector<u16> indices;
  std::vector<InputElement> input;
  u32 stride = 0;
  std::vector<u8> vertices;  // from the base vertex to the last one used; none without `input`
};

/// The machine that the layer pretends to be. Change it only while no worker calls the layer.
struct Settings
{
  std::vector<std::u16string> adapters{u"Stand-in"};
  D3D_FEATURE_LEVEL feature_level = D3D_FEATURE_LEVEL_11_0;
  bool has_device1 = true;  // Direct3D 11.1
  bool has_logic_ops = true;
  std::set<DXGI_FORMAT> unsupported_formats;
  std::set<u32> sample_counts{1, 2, 4, 8};
  bool has_tearing = true;
  bool has_hdr = true;
  bool fullscreen = false;  // a swap chain sets it, and the test may take it away

  /// Otherwise a submitted list runs only when a wait needs it.
  bool prompt_fences = false;
  u32 polls_until_ready = 2;  // of a query of Direct3D 11

  /// Called when a draw runs.
  std::function<void(const Draw&)> on_draw;
};

/// The last picture that was presented: its first layer, without room between the rows.
struct Presented
{
  u32 width = 0, height = 0, layers = 0;
  DXGI_FORMAT format = DXGI_FORMAT_UNKNOWN;
  std::vector<u8> bytes;
  u32 sync_interval = 0, flags = 0;
  u32 color_space = 0;
};

constexpr u32 ALWAYS = 0xFFFFFFFF;

/// Default settings, no failures to come, an empty log.
void Reset();
Settings& GetSettings();

/// From now on, `times` calls of that name fail, beginning with the `nth`.
void Fail(std::string_view call, u32 nth = 1, u32 times = 1, HRESULT result = E_FAIL);
void StopFailing();
/// Until the next device is made: lists are dropped, the fence reads as reached, and maps, polls
/// and presents fail.
void RemoveDevice();

/// Each of these gives what has come since its last call.
std::vector<std::string> TakeCalls();
std::string TakeComplaints();

/// The kinds of the objects that exist, each as often as it does.
std::multiset<std::string> GetLiveObjects();
/// Runs all that is submitted, and with it `on_draw`.
void RunSubmitted();
/// Runs all that is submitted first.
Presented GetPresented(HWND window);
}  // namespace Direct3DLayer

#pragma GCC visibility pop
