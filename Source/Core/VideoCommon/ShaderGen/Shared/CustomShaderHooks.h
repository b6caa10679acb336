#pragma once

#include <string_view>

#include "VideoCommon/ShaderGen/ShaderCode.h"

/// Where a mod's code enters a shader. `main` calls a function that the mod may define, and that
/// may call another for what the shader would do by itself.
struct CustomShaderHook
{
  /// Defines both; the first by the mod's code, if there is any.
  void Write(ShaderCode& out, std::string_view custom_code, const auto& write_emulated_body) const
  {
    out.Append(emulated_opening);
    write_emulated_body();
    out.Write("}}\n\n{}\n", custom_code.empty() ? default_code : custom_code);
  }

  std::string_view emulated_opening;
  std::string_view default_code;
};

constexpr CustomShaderHook VERTEX_HOOK{
    .emulated_opening = R"(
void pelorin_process_emulated_vertex(in PelorinVertexInput vertex_input, out PelorinVertexOutput vertex_output)
{
)",
    .default_code = R"(
void process_vertex(in PelorinVertexInput vertex_input, out PelorinVertexOutput vertex_output)
{
  pelorin_process_emulated_vertex(vertex_input, vertex_output);
})",
};

constexpr CustomShaderHook FRAGMENT_HOOK{
    .emulated_opening = R"(
void pelorin_process_emulated_fragment(in PelorinFragmentInput frag_input, out PelorinFragmentOutput frag_output)
{
)",
    .default_code = R"(
void process_fragment(in PelorinFragmentInput frag_input, out PelorinFragmentOutput frag_output)
{
  pelorin_process_emulated_fragment(frag_input, frag_output);
})",
};
