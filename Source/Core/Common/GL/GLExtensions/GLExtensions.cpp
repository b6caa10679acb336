/*
 * Fills the OpenGL function pointers for a context and builds the set of names that decides which
 * of them to look up. `Init` loads the few functions needed to question the driver, reads the
 * version, collects the names that the version implies and those the driver lists, and then walks
 * the function table. Version and names are kept for the whole program without a lock, so later
 * queries describe the context of the last `Init`.
 */
#include "Common/GL/GLExtensions/GLExtensions.h"

#include <cstring>
#include <set>
#include <sstream>
#include <string>

#include "Common/GL/GLExtensions/GLFunctionTable.h"
#include "Common/GL/GLInterfaceContext.h"
#include "Common/Log.h"

namespace GLExtensions
{
namespace
{
/// What a context reports that is too old to be asked for its version.
constexpr int LEGACY_VERSION = 210;

/// What each desktop version made part of the core; a driver need not list it any more.
constexpr struct
{
  // In the form of `s_version`, so 450 stands for 4.5.
  int version;
  // The VERSION tokens among the extensions let a requirement test for a version just as it tests
  // for an extension.
  std::initializer_list<const char*> names;
} IMPLIED_EXTENSIONS[] = {
    {450,
     {"GL_ARB_ES3_1_compatibility", "GL_ARB_clip_control", "GL_ARB_conditional_render_inverted",
      "GL_ARB_cull_distance", "GL_ARB_derivative_control", "GL_ARB_direct_state_access",
      "GL_ARB_get_texture_sub_image", "GL_ARB_robustness", "GL_ARB_shader_texture_image_samples",
      "GL_ARB_texture_barrier", "VERSION_4_5"}},
    {440,
     {"GL_ARB_buffer_storage", "GL_ARB_clear_texture", "GL_ARB_enhanced_layouts",
      "GL_ARB_multi_bind", "GL_ARB_query_buffer_object", "GL_ARB_texture_mirror_clamp_to_edge",
      "GL_ARB_texture_stencil8", "GL_ARB_vertex_type_10f_11f_11f_rev", "VERSION_4_4"}},
    {430,
     {"GL_ARB_ES3_compatibility",
      "GL_ARB_arrays_of_arrays",
      "GL_ARB_clear_buffer_object",
      "GL_ARB_compute_shader",
      "GL_ARB_copy_image",
      "GL_ARB_explicit_uniform_location",
      "GL_ARB_fragment_layer_viewport",
      "GL_ARB_framebuffer_no_attachments",
      "GL_ARB_internalformat_query2",
      "GL_ARB_invalidate_subdata",
      "GL_ARB_multi_draw_indirect",
      "GL_ARB_program_interface_query",
      "GL_ARB_shader_image_size",
      "GL_ARB_shader_storage_buffer_object",
      "GL_ARB_stencil_texturing",
      "GL_ARB_texture_buffer_range",
      "GL_ARB_texture_query_levels",
      "GL_ARB_texture_storage_multisample",
      "GL_ARB_texture_view",
      "GL_ARB_vertex_attrib_binding",
      "VERSION_4_3"}},
    {420,
     {"GL_ARB_base_instance", "GL_ARB_compressed_texture_pixel_storage",
      "GL_ARB_conservative_depth", "GL_ARB_internalformat_query", "GL_ARB_map_buffer_alignment",
      "GL_ARB_shader_atomic_counters", "GL_ARB_shader_image_load_store",
      "GL_ARB_shading_language_420pack", "GL_ARB_shading_language_packing",
      "GL_ARB_texture_compression_BPTC", "GL_ARB_texture_storage",
      "GL_ARB_transform_feedback_instanced", "VERSION_4_2"}},
    {410,
     {"GL_ARB_ES2_compatibility", "GL_ARB_get_program_binary", "GL_ARB_separate_shader_objects",
      "GL_ARB_shader_precision", "GL_ARB_vertex_attrib_64_bit", "GL_ARB_viewport_array",
      "VERSION_4_1"}},
    {400,
     {"GL_ARB_draw_indirect", "GL_ARB_gpu_shader5", "GL_ARB_gpu_shader_fp64",
      "GL_ARB_sample_shading", "GL_ARB_shader_subroutine", "GL_ARB_tessellation_shader",
      "GL_ARB_texture_buffer_object_rgb32", "GL_ARB_texture_cube_map_array",
      "GL_ARB_texture_gather", "GL_ARB_texture_query_lod", "GL_ARB_transform_feedback2",
      "GL_ARB_transform_feedback3", "VERSION_4_0"}},
    {330,
     {"GL_ARB_shader_bit_encoding", "GL_ARB_blend_func_extended", "GL_ARB_explicit_attrib_location",
      "GL_ARB_occlusion_query2", "GL_ARB_sampler_objects", "GL_ARB_texture_swizzle",
      "GL_ARB_timer_query", "GL_ARB_instanced_arrays", "GL_ARB_texture_rgb10_a2ui",
      "GL_ARB_vertex_type_2_10_10_10_rev", "VERSION_3_3"}},
    {320,
     {"GL_ARB_geometry_shader4", "GL_ARB_sync", "GL_ARB_vertex_array_bgra",
      "GL_ARB_draw_elements_base_vertex", "GL_ARB_seamless_cube_map", "GL_ARB_texture_multisample",
      "GL_ARB_fragment_coord_conventions", "GL_ARB_provoking_vertex", "GL_ARB_depth_clamp",
      "VERSION_3_2"}},
    {310,
     {"GL_ARB_draw_instanced", "GL_ARB_copy_buffer", "GL_ARB_texture_buffer_object",
      "GL_ARB_texture_rectangle", "GL_ARB_uniform_buffer_object", "VERSION_3_1"}},
    {300,
     {"GL_ARB_map_buffer_range", "GL_ARB_color_buffer_float", "GL_ARB_texture_float",
      "GL_ARB_half_float_pixel", "GL_ARB_framebuffer_object", "GL_ARB_vertex_array_object",
      "GL_ARB_depth_buffer_float", "VERSION_3_0"}},
};

// Zero until `Init` has asked the driver.
int s_version = 0;
// Never destroyed, so threads that still run while the program's static objects go can search it.
// The transparent comparison lets a string_view be looked up without making a string.
auto& s_extensions = *new std::set<std::string, std::less<>>;

// `variable` is the address of a function pointer of whatever type, so the address is copied in as
// bytes. It is written even when the lookup fails: the pointer is then null and not a leftover.
bool LoadFunction(GLInterfaceContext* context, const char* name, void* variable)
{
  void* const address = context->GetFuncAddress(name);
  std::memcpy(variable, &address, sizeof(address));
  if (!address)
    LogError(LogType::Video, "Couldn't load function {}", name);
  return address != nullptr;
}

// Contexts before 3.0 don't know these two names and raise an error, which selects the legacy
// version. A 4.6 context gives 4 x 100 + 6 x 10 = 460.
int QueryVersion()
{
  GLint major = 0, minor = 0;
  glGetIntegerv(GL_MAJOR_VERSION, &major);
  glGetIntegerv(GL_MINOR_VERSION, &minor);
  return glGetError() == GL_NO_ERROR ? major * 100 + minor * 10 : LEGACY_VERSION;
}

// The tokens add up: 320 gets all four, 310 all but VERSION_GLES_3_2, and 300 only the last two.
void AddESTokens()
{
  if (s_version != 300 && s_version != 310)
    s_extensions.emplace("VERSION_GLES_3_2");
  if (s_version != 300)
    s_extensions.emplace("VERSION_GLES_3_1");
  s_extensions.insert({"VERSION_GLES_3", "VERSION_GLES_2"});
}

void AddDesktopTokens()
{
  for (const auto& [version, names] : IMPLIED_EXTENSIONS)
  {
    // Every version up to the context's own contributes: 330 takes the lists of 330, 320, 310 and
    // 300, while the legacy 210 takes none.
    if (version <= s_version)
      s_extensions.insert(names.begin(), names.end());
  }
  s_extensions.emplace("VERSION_GL");
}

void ParseExtensionString(const GLubyte* text)
{
  // The driver may return null on an error, and a string can't be built from that.
  std::istringstream names(text ? reinterpret_cast<const char*>(text) : "");
  for (std::string name; names >> name;)
    s_extensions.insert(name);
}

void AddDriverExtensions()
{
  // Before 3.0 the names come as one string separated by spaces. Core profiles dropped that query,
  // so newer contexts are asked name by name; `Init` has loaded glGetStringi for them by now.
  if (s_version < 300)
  {
    ParseExtensionString(glGetString(GL_EXTENSIONS));
    return;
  }
  GLint count = 0;
  glGetIntegerv(GL_NUM_EXTENSIONS, &count);
  for (GLint i = 0; i < count; ++i)
  {
    if (const GLubyte* name = glGetStringi(GL_EXTENSIONS, i))
      s_extensions.emplace(reinterpret_cast<const char*>(name));
  }
}

void InitExtensionList(const GLInterfaceContext* context)
{
  // Otherwise a second `Init` would keep names that only the earlier context had.
  s_extensions.clear();
  if (context->IsGLES())
    AddESTokens();
  else
    AddDesktopTokens();
  AddDriverExtensions();
}

bool LoadTable(GLInterfaceContext* context)
{
  bool complete = true;
  for (const FunctionRun& run : GetFunctionTable())
  {
    // The variables of a skipped run stay as they were. After a second `Init`, a pointer that
    // isn't null therefore doesn't prove support; ask `HasExtension`.
    if (!RequirementHolds(run.requirement))
      continue;
    // `&=` doesn't short-circuit, so one missing function neither stops the rest from loading nor
    // hides further failures from the log.
    for (const FunctionRecord& record : run.records)
      complete &= LoadFunction(context, record.name, record.target);
  }
  return complete;
}
}  // namespace

bool Init(GLInterfaceContext* context)
{
  // These can't wait for the table, because its requirements depend on the version and names that
  // they are used to find out.
  if (!LoadFunction(context, "glGetIntegerv", &glGetIntegerv) ||
      !LoadFunction(context, "glGetString", &glGetString) ||
      !LoadFunction(context, "glGetError", &glGetError))
  {
    return false;
  }
  s_version = QueryVersion();
  if (s_version > LEGACY_VERSION && !LoadFunction(context, "glGetStringi", &glGetStringi))
    return false;

  // Must precede the table, whose requirements are checked against this list.
  InitExtensionList(context);
  return LoadTable(context);
}

bool HasExtension(std::string_view name)
{
  return s_extensions.contains(name);
}

int GetGLVersion()
{
  return s_version;
}

// An empty requirement holds. On a 4.5 desktop context, "VERSION_GL !VERSION_3_1
// |GL_ARB_copy_buffer" goes from true to false at the second token and back to true at the third,
// since 3.1 implies that extension.
bool RequirementHolds(std::string_view requirement)
{
  bool holds = true;
  std::istringstream tokens{std::string(requirement)};
  for (std::string token; tokens >> token;)
  {
    if (token[0] == '|')
      holds = holds || HasExtension(token.substr(1));
    else if (token[0] == '!')
      holds = holds && !HasExtension(token.substr(1));
    else
      holds = holds && HasExtension(token);
  }
  return holds;
}
}  // namespace GLExtensions
