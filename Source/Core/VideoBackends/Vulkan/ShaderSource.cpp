/*
 * Joins the GLSL text of one shader from a header of macros, optional blocks and the given source.
 * The macros turn the dialect's plain indices into Vulkan's set and binding numbers: draws spread
 * uniform blocks, samplers and storage buffers over sets 0, 1 and 2, while compute work has
 * everything in set 0. The caller chooses the header, and the builder appends the blocks in an
 * order that GLSL depends on.
 */
#include "VideoBackends/Vulkan/ShaderSource.h"

#include "VideoBackends/Shared/ShaderDialect.h"
#include "VideoCommon/Gfx/DriverBugTable.h"

namespace Vulkan
{
// glslang knows `#include` by the second extension only.
constexpr std::string_view GRAPHICS_SHADER_HEADER = R"(
  // Target GLSL 4.5.
  #version 450 core

  #extension GL_ARB_shading_language_include : enable
  #extension GL_GOOGLE_include_directive : enable

  #define ATTRIBUTE_LOCATION(x) layout(location = x)
  #define FRAGMENT_OUTPUT_LOCATION(x) layout(location = x)
  #define FRAGMENT_OUTPUT_LOCATION_INDEXED(x, y) layout(location = x, index = y)
  #define UBO_BINDING(packing, x) layout(packing, set = 0, binding = (x - 1))
  #define SAMPLER_BINDING(x) layout(set = 1, binding = x)
  #define TEXEL_BUFFER_BINDING(x) layout(set = 1, binding = (x + 8))
  #define SSBO_BINDING(x) layout(std430, set = 2, binding = x)
  #define INPUT_ATTACHMENT_BINDING(x, y, z) layout(set = x, binding = y, input_attachment_index = z)
  #define VARYING_LOCATION(x) layout(location = x)
  #define FORCE_EARLY_Z layout(early_fragment_tests) in

  // Metal framebuffer fetch helpers.
  #define FB_FETCH_VALUE subpassLoad(in_ocol0)

  // hlsl to glsl function translation
  #define API_VULKAN 1
)" HLSL_NAMES R"(
  // These were changed in Vulkan
  #define gl_VertexID gl_VertexIndex
  #define gl_InstanceID gl_InstanceIndex
)";

// With one set for all, the offsets keep the kinds apart: uniform block 1 gets binding 0, samplers
// start at 1, texel buffers at 9 and images at 11. That leaves room for eight samplers and two
// texel buffers, and uniform block 2 would land on sampler 0.
constexpr std::string_view COMPUTE_SHADER_HEADER = R"(
  // Target GLSL 4.5.
  #version 450 core
  #extension GL_GOOGLE_include_directive : enable
  // All resources are packed into one descriptor set for compute.
  #define UBO_BINDING(packing, x) layout(packing, set = 0, binding = (x - 1))
  #define SAMPLER_BINDING(x) layout(set = 0, binding = (1 + x))
  #define TEXEL_BUFFER_BINDING(x) layout(set = 0, binding = (9 + x))
  #define IMAGE_BINDING(format, x) layout(format, set = 0, binding = (11 + x))

  // hlsl to glsl function translation
  #define API_VULKAN 1
)" HLSL_NAMES;

constexpr std::string_view SUBGROUP_BLOCK = R"(
  #extension GL_KHR_shader_subgroup_basic : enable
  #extension GL_KHR_shader_subgroup_arithmetic : enable
  #extension GL_KHR_shader_subgroup_ballot : enable
  #extension GL_KHR_shader_subgroup_shuffle : enable

  #define SUPPORTS_SUBGROUP_REDUCTION 1
  #define IS_HELPER_INVOCATION gl_HelperInvocation
  #define IS_FIRST_ACTIVE_INVOCATION (subgroupElect())
  #define SUBGROUP_MIN(value) value = subgroupMin(value)
  #define SUBGROUP_MAX(value) value = subgroupMax(value)
)";

std::string BuildVulkanShaderSource(std::string_view source, std::string_view header,
                                    bool has_subgroup_operations)
{
  // A macro is not expanded again inside its own text, so the built-in is negated once.
  // IS_HELPER_INVOCATION expands where it is used and picks up the negation too.
  constexpr std::string_view INVERTED_HELPER =
      "#define gl_HelperInvocation !gl_HelperInvocation // Work around broken AMD Metal driver\n";
  constexpr std::string_view BROKEN_DISCARD = "#define BROKEN_SUBGROUP_WITH_DISCARD 1\n";

  std::string text;
  text.reserve(header.size() + SUBGROUP_BLOCK.size() + INVERTED_HELPER.size() +
               BROKEN_DISCARD.size() + source.size());
  // Must come first: GLSL allows nothing but blanks and comments before #version, and the
  // #extension lines of the subgroup block have to follow it.
  text += header;
  if (has_subgroup_operations)
    text += SUBGROUP_BLOCK;
  if (DriverBugTable::HasBug(DriverBugTable::Bug::InvertedHelperInvocation))
    text += INVERTED_HELPER;
  if (DriverBugTable::HasBug(DriverBugTable::Bug::BrokenSubgroupsWithDiscard))
    text += BROKEN_DISCARD;
  text += source;
  return text;
}
}  // namespace Vulkan
