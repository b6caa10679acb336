#pragma once

#include <atomic>
#include <compare>
#include <span>
#include <string_view>

#include "Common/Types.h"
#include "VideoBackends/OGL/GLObject.h"
#include "VideoCommon/Gfx/AbstractShader.h"

namespace OGL
{
class OGLNativeVertexFormat;
class OGLShader;

/// A program, and what is done to it.
struct GLProgramHandles
{
  /// Makes it the main context's program, unless it is that already.
  void Use() const;
  void Release() { program = {}; }
  /// Before linking, for shaders that can't name the locations of their attributes and outputs.
  void BindProgramLocations(bool is_compute) const;
  /// After linking, for shaders that can't name the bindings of their blocks and samplers.
  void BindProgramBlocks() const;

  GLProgram program;
};

/// The identifiers of a pipeline's shaders; 0 for one that is absent.
struct ProgramKey
{
  u64 vertex, geometry, pixel;
  auto operator<=>(const ProgramKey&) const = default;
};

/// A linked program, shared by all pipelines with the same shaders.
struct PipelineProgram
{
  ProgramKey key;
  GLProgramHandles handles;
  u64 reference_count = 1;  // under the cache's mutex
  /// Its binary came from the disk cache, or has been handed out for it.
  std::atomic<bool> loaded_from_binary = false;
};

/// Every shader and pipeline goes through here, and the main context's bindings are remembered
/// here. Video thread, unless a function says otherwise.
namespace ProgramShaderCache
{
void Initialize();
void Shutdown();

// These five also run on compiler workers. A failure has been logged, dumped and shown.

/// Never the same twice, and never 0.
u64 NextShaderUniqueId();
GLShader CompileShaderObject(ShaderStage stage, std::string_view source);
bool BuildComputeProgram(GLProgramHandles& handles, std::string_view source);
/// The caller owns one reference. A binary in `cache_data` that the driver refuses gives null.
PipelineProgram* GetPipelineProgram(const OGLNativeVertexFormat* vertex_format,
                                    const OGLShader* vertex_shader,
                                    const OGLShader* geometry_shader, const OGLShader* pixel_shader,
                                    std::span<const u8> cache_data);
void ReleasePipelineProgram(PipelineProgram* prog);

/// Null stands for draws that read no vertices.
void SelectVertexArray(const OGLNativeVertexFormat* vertex_format);
/// Whether a vertex format's array is.
bool HasVertexArrayBound();
/// After another one was bound behind the cache's back.
void RestoreVertexArray();
void ForgetVertexArray(GLuint name);
void ForgetCurrentProgram();

/// All blocks of a draw of the emulated GPU, when one of them is dirty.
void UploadShaderConstants();
void UploadUtilityConstants(const void* data, u32 size);
}  // namespace ProgramShaderCache
}  // namespace OGL
