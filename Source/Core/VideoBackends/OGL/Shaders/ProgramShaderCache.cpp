/*
 * Compiles shaders, links them into programs, and lets pipelines with the same shaders share one
 * program through a counted map. A request first looks in the map, then links or loads a binary
 * outside the mutex, and looks again before it publishes, since another thread may have been doing
 * the same. Beside that, the program and the vertex array of the main context are remembered, so
 * that binding them again costs no GL call; the paths that workers take leave that record alone.
 * Initialize has to run before anything is compiled, because it builds the headers that are put
 * before the sources.
 */
#include "VideoBackends/OGL/Shaders/ProgramShaderCache.h"

#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "Common/Alert.h"
#include "Common/Memory/GlobalOwner.h"
#include "VideoBackends/OGL/OGLNativeVertexFormat.h"
#include "VideoBackends/OGL/Shaders/GLSLHeader.h"
#include "VideoBackends/OGL/Shaders/OGLShader.h"
#include "VideoBackends/OGL/Shaders/ShaderChecks.h"
#include "VideoBackends/OGL/Shaders/SharedContextAsyncShaderCompiler.h"
#include "VideoBackends/OGL/Shaders/UniformStream.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/Registers/VertexComponents.h"

namespace OGL
{
namespace
{
// Guards the map and the reference counts. No lock of ours is taken inside it.
std::mutex s_pipeline_programs_mutex;
// The map itself is not destroyed at process exit, so no GL object is deleted from static
// destruction. Shutdown is what empties it.
auto& s_pipeline_programs = *new std::map<ProgramKey, std::unique_ptr<PipelineProgram>>;
// Starts at 1, since 0 means an absent shader in a ProgramKey. Atomic, because workers create
// shaders too.
std::atomic<u64> s_next_shader_id = 1;

// Written while no worker runs.
auto& s_shader_header = *new std::string;
auto& s_compute_header = *new std::string;

// The main context's. 0 stands for "unknown".
GLuint s_bound_program = 0;
GLuint s_current_vao = 0;
auto& s_empty_vao = *new GLVertexArray;
auto& s_empty_vbo = *new GLBuffer;
Common::GlobalOwner<UniformStream> s_uniform_stream;

// Indexed by the value of ShaderStage, so the order must be that of the enumeration.
constexpr GLenum SHADER_TYPES[] = {GL_VERTEX_SHADER, GL_GEOMETRY_SHADER, GL_FRAGMENT_SHADER,
                                   GL_COMPUTE_SHADER};

constexpr std::pair<const char*, VertexAttributeLocation> ATTRIBUTES[] = {
    {"rawpos", VertexAttributeLocation::Position},
    {"posmtx", VertexAttributeLocation::PositionMatrix},
    {"rawnormal", VertexAttributeLocation::Normal},
    {"rawtangent", VertexAttributeLocation::Tangent},
    {"rawbinormal", VertexAttributeLocation::Binormal},
    {"rawcolor0", VertexAttributeLocation::Color0},
    {"rawcolor1", VertexAttributeLocation::Color1},
};

constexpr std::pair<const char*, UniformBinding> BLOCKS[] = {
    {"PSBlock", PIXEL_BINDING},
    {"VSBlock", VERTEX_BINDING},
    {"GSBlock", GEOMETRY_BINDING},
    {"UBERBlock", UBER_BINDING},
};

/// Some drivers draw nothing unless attribute 0 is enabled.
void CreateEmptyVertexArray()
{
  s_empty_vao = GLVertexArray::Generate();
  s_empty_vbo = GLBuffer::Generate();
  glBindBuffer(GL_ARRAY_BUFFER, s_empty_vbo);
  glBufferData(GL_ARRAY_BUFFER, 64, nullptr, GL_STATIC_DRAW);
  ProgramShaderCache::SelectVertexArray(nullptr);
  // Records the buffer bound to GL_ARRAY_BUFFER in the vertex array bound at this moment, which is
  // why both are bound first. A vertex of two floats takes 8 bytes, so the 64 bytes hold 8
  // vertices.
  glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
  glEnableVertexAttribArray(0);
}

GLuint GetVertexArray(const OGLNativeVertexFormat* vertex_format)
{
  return vertex_format ? vertex_format->GetGLName() : GLuint(s_empty_vao);
}

/// The mutex is held.
PipelineProgram* AddReference(const ProgramKey& key)
{
  const auto iter = s_pipeline_programs.find(key);
  if (iter == s_pipeline_programs.end())
    return nullptr;
  // Counted before the mutex is let go, so the program can't be erased between being found and
  // being used.
  ++iter->second->reference_count;
  return iter->second.get();
}

// The data begins with the format word: of 100 bytes, 4 are the format and 96 the binary. The
// caller has checked that the word is there. It is copied out because the bytes need not be
// aligned for a GLenum. A driver may refuse a binary after an update, so that is merely a warning.
bool LoadBinary(GLuint program, std::span<const u8> cache_data)
{
  GLenum format;
  std::memcpy(&format, cache_data.data(), sizeof(format));
  const std::span<const u8> binary = cache_data.subspan(sizeof(format));
  glProgramBinary(program, format, binary.data(), GLsizei(binary.size()));

  GLint linked = GL_FALSE;
  glGetProgramiv(program, GL_LINK_STATUS, &linked);
  if (linked != GL_TRUE)
    LogWarning(LogType::Video, "Failed to create GL program from program binary.");
  return linked == GL_TRUE;
}

/// A driver may compile for the vertex layout that is bound. Contexts don't share vertex arrays, so
/// a worker goes without.
void LinkForFormat(GLuint program, const OGLNativeVertexFormat* vertex_format)
{
  const GLuint vao = GetVertexArray(vertex_format);
  // s_current_vao keeps its value through the switch, which lets RestoreVertexArray bring the
  // former array back. If it was 0, the new array stays bound and still counts as unknown, so the
  // next selection binds again.
  const bool switch_arrays = !tls_on_worker_context && vao != s_current_vao;
  if (switch_arrays)
    glBindVertexArray(vao);
  glLinkProgram(program);
  if (switch_arrays)
    ProgramShaderCache::RestoreVertexArray();
}

bool LinkShaders(const GLProgramHandles& handles, const OGLNativeVertexFormat* vertex_format,
                 const OGLShader* vertex_shader, const OGLShader* geometry_shader,
                 const OGLShader* pixel_shader)
{
  if (!VERIFY(LogType::Video, vertex_shader && vertex_shader->GetStage() == ShaderStage::Vertex) ||
      !VERIFY(LogType::Video, pixel_shader && pixel_shader->GetStage() == ShaderStage::Pixel) ||
      (geometry_shader &&
       !VERIFY(LogType::Video, geometry_shader->GetStage() == ShaderStage::Geometry)))
  {
    return false;
  }

  std::vector<std::string_view> sources;
  // Kept until the function returns, so past both the link and the check of it. Because the order
  // of locking is fixed, two threads that link with the same shaders can't end up waiting for each
  // other.
  std::vector<std::unique_lock<std::mutex>> locks;
  for (const OGLShader* shader : {vertex_shader, pixel_shader, geometry_shader})
  {
    if (!shader)
      continue;
    locks.emplace_back(shader->GetLinkLock());
    glAttachShader(handles.program, shader->GetGLShader());
    sources.push_back(shader->GetSource());
  }
  // The hint applies to the next link, so it has to be set before it; otherwise the driver need
  // not keep a binary that can be fetched for the disk cache.
  if (g_backend_info.supports_pipeline_cache_data)
    glProgramParameteri(handles.program, GL_PROGRAM_BINARY_RETRIEVABLE_HINT, GL_TRUE);
  handles.BindProgramLocations(false);
  LinkForFormat(handles.program, vertex_format);
  return ProgramShaderCache::VerifyProgramLink(handles.program, s_shader_header, sources);
}

/// Another thread may have built the same meanwhile; then that one stays.
PipelineProgram* Publish(std::unique_ptr<PipelineProgram> program)
{
  std::lock_guard lock(s_pipeline_programs_mutex);
  // The program passed in is then dropped on return. Either way the caller gets one reference: the
  // earlier program has just been counted up, and a new one starts at 1.
  if (PipelineProgram* const earlier = AddReference(program->key))
    return earlier;
  const ProgramKey key = program->key;
  return (s_pipeline_programs[key] = std::move(program)).get();
}
}  // namespace

void GLProgramHandles::Use() const
{
  // A remembered 0 equals no created program, so after ForgetCurrentProgram the next call binds
  // for real.
  if (s_bound_program == program)
    return;
  ++g_video_statistics.shader_changes;
  glUseProgram(program);
  s_bound_program = program;
}

void GLProgramHandles::BindProgramLocations(bool is_compute) const
{
  // Compute shaders have neither vertex attributes nor colour outputs to place.
  if (is_compute || ProgramShaderCache::ShadersNameLocations())
    return;
  if (g_backend_info.supports_dual_source_blend)
  {
    // Both outputs go to colour buffer 0; index 1 makes the latter the second source for blending.
    glBindFragDataLocationIndexed(program, 0, 0, "ocol0");
    glBindFragDataLocationIndexed(program, 0, 1, "ocol1");
  }
  for (const auto& [name, location] : ATTRIBUTES)
    glBindAttribLocation(program, GLuint(location), name);
  // The eight locations follow each other, so rawtex3 gets TexCoord0 + 3. Naming an attribute that
  // the shader lacks is no error in GL.
  for (GLuint i = 0; i < 8; ++i)
    glBindAttribLocation(program, GLuint(VertexAttributeLocation::TexCoord0) + i,
                         fmt::format("rawtex{}", i).c_str());
}

void GLProgramHandles::BindProgramBlocks() const
{
  if (g_backend_info.supports_binding_layout)
    return;
  // glUniform1i writes to the program in use, so this one is put in use for a while, past the
  // record in s_bound_program.
  glUseProgram(program);
  for (const auto& [name, binding] : BLOCKS)
  {
    if (const GLuint index = glGetUniformBlockIndex(program, name); index != GL_INVALID_INDEX)
      glUniformBlockBinding(program, index, binding);
  }
  for (GLint unit = 0; unit < 8; ++unit)
  {
    // Samplers may be declared as an array or one by one: unit 3 is sought as samp[3], then as
    // samp3. A name that isn't found gives a negative location and is passed over.
    GLint location = glGetUniformLocation(program, fmt::format("samp[{}]", unit).c_str());
    if (location < 0)
      location = glGetUniformLocation(program, fmt::format("samp{}", unit).c_str());
    if (location >= 0)
      glUniform1i(location, unit);
  }
  // Makes the context agree with s_bound_program again; otherwise Use could skip a bind that is
  // needed. A worker has no such record and goes back to no program.
  glUseProgram(tls_on_worker_context ? 0 : s_bound_program);
}

namespace ProgramShaderCache
{
void Initialize()
{
  s_uniform_stream = std::make_unique<UniformStream>();
  s_shader_header = BuildGLSLHeader(false);
  s_compute_header = BuildGLSLHeader(true);
  CreateEmptyVertexArray();
  // A name left from an earlier context could equal that of a new program, and Use would then skip
  // its first bind.
  s_bound_program = 0;
}

void Shutdown()
{
  s_uniform_stream.reset();
  s_empty_vbo = {};
  s_empty_vao = {};
  s_current_vao = 0;
  std::lock_guard lock(s_pipeline_programs_mutex);
  // Clears the map whatever the reference counts say, so pipelines have to be released before
  // this.
  s_pipeline_programs.clear();
}

u64 NextShaderUniqueId()
{
  return s_next_shader_id++;
}

GLShader CompileShaderObject(ShaderStage stage, std::string_view source)
{
  const std::string& header = stage == ShaderStage::Compute ? s_compute_header : s_shader_header;
  // The lengths are passed along because a string_view need not end in a zero. An empty one may
  // hold a null pointer, so a literal takes its place.
  const char* const texts[] = {header.data(), source.empty() ? "" : source.data()};
  const GLint lengths[] = {GLint(header.size()), GLint(source.size())};

  GLShader shader(glCreateShader(SHADER_TYPES[u32(stage)]));
  glShaderSource(shader, 2, texts, lengths);
  glCompileShader(shader);
  if (!VerifyShaderCompile(shader, stage, header, source))
    return {};
  return shader;
}

bool BuildComputeProgram(GLProgramHandles& handles, std::string_view source)
{
  const GLShader shader = CompileShaderObject(ShaderStage::Compute, source);
  if (!shader)
    return false;

  handles.program = GLProgram(glCreateProgram());
  // GL keeps an attached shader alive until its program lets go of it, so the local handle may end
  // with this function.
  glAttachShader(handles.program, shader);
  handles.BindProgramLocations(true);
  glLinkProgram(handles.program);
  if (!VerifyProgramLink(handles.program, s_compute_header, {&source, 1}))
  {
    handles.Release();
    return false;
  }
  handles.BindProgramBlocks();
  return true;
}

PipelineProgram* GetPipelineProgram(const OGLNativeVertexFormat* vertex_format,
                                    const OGLShader* vertex_shader,
                                    const OGLShader* geometry_shader, const OGLShader* pixel_shader,
                                    std::span<const u8> cache_data)
{
  const auto id = [](const OGLShader* shader) { return shader ? shader->GetId() : 0; };
  const ProgramKey key{id(vertex_shader), id(geometry_shader), id(pixel_shader)};
  {
    std::lock_guard lock(s_pipeline_programs_mutex);
    if (PipelineProgram* const known = AddReference(key))
      return known;
  }

  // Linking is slow, so the others go on meanwhile.
  auto program = std::make_unique<PipelineProgram>();
  program->key = key;
  program->handles.program = GLProgram(glCreateProgram());
  // Data too short for the format word, such as none at all, means linking from the shaders.
  // Otherwise the binary alone is tried: a refusal returns null without falling back, and a caller
  // that wants a link has to ask again with no data.
  program->loaded_from_binary = cache_data.size() >= sizeof(GLenum);
  const bool linked = program->loaded_from_binary
                          ? LoadBinary(program->handles.program, cache_data)
                          : LinkShaders(program->handles, vertex_format, vertex_shader,
                                        geometry_shader, pixel_shader);
  if (!linked)
    return nullptr;

  // Done before publishing, since from then on other threads can get hold of the program.
  program->handles.BindProgramBlocks();
  if (tls_on_worker_context)
    glFinish();  // only finished work is sure to be seen by another context
  return Publish(std::move(program));
}

void ReleasePipelineProgram(PipelineProgram* prog)
{
  std::lock_guard lock(s_pipeline_programs_mutex);
  // Counting down and erasing happen under one lock, so AddReference can't hand out a program
  // whose count has just reached 0.
  if (--prog->reference_count != 0)
    return;
  // The key leads to the entry, and the pointer is compared as well, so that a program which isn't
  // the map's own erases nothing.
  const auto iter = s_pipeline_programs.find(prog->key);
  if (VERIFY(LogType::Video, iter != s_pipeline_programs.end() && prog == iter->second.get()))
    s_pipeline_programs.erase(iter);
}

void SelectVertexArray(const OGLNativeVertexFormat* vertex_format)
{
  const GLuint vao = GetVertexArray(vertex_format);
  if (vao == s_current_vao)
    return;
  glBindVertexArray(vao);
  s_current_vao = vao;
}

bool HasVertexArrayBound()
{
  return s_current_vao != 0 && s_current_vao != s_empty_vao;
}

void RestoreVertexArray()
{
  // With 0 there is nothing known to go back to, and the next SelectVertexArray binds anyway.
  if (s_current_vao != 0)
    glBindVertexArray(s_current_vao);
}

void ForgetVertexArray(GLuint name)
{
  // GL may give the name of a deleted array to a new one. Were it still remembered,
  // SelectVertexArray would take the new array for bound and skip it.
  if (s_current_vao == name)
    s_current_vao = 0;
}

void ForgetCurrentProgram()
{
  s_bound_program = 0;
}

void UploadShaderConstants()
{
  s_uniform_stream->UploadShaderConstants();
}

void UploadUtilityConstants(const void* data, u32 size)
{
  s_uniform_stream->UploadUtilityConstants(data, size);
}
}  // namespace ProgramShaderCache
}  // namespace OGL
