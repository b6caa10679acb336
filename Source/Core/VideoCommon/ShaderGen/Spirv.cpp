/*
 * Turns GLSL text into SPIR-V words with glslang, and can strip the names from the result. Each
 * public compile function hands its stage to one common routine, which starts the library and then
 * takes a Compilation through parsing, linking and generating; each step relies on the one before.
 * The first step to fail writes a dump with the logs gathered so far and ends the attempt without
 * a result. A Compilation is local to its call, so the calls share just the start-up flag and the
 * dump counter.
 */
#include "VideoCommon/ShaderGen/Spirv.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <fstream>
#include <mutex>

#include <glslang/Public/ResourceLimits.h>
#include <glslang/Public/ShaderLang.h>
#include <glslang/SPIRV/GlslangToSpv.h>
#include <spirv_cross/spirv.hpp>

#include "Common/Alert.h"
#include "Common/Files/FileUtil.h"
#include "VideoCommon/Gfx/BackendValidation.h"
#include "VideoCommon/ShaderGen/ShaderIncludeHandler.h"
#include "VideoCommon/VideoBackendBase.h"

namespace Spirv
{
namespace
{
using Common::Log::LogType;

const TBuiltInResource* DefaultResourceLimits()
{
  return GetDefaultResources();
}

// A failed start leaves the flag false, so the next compile tries again. Once it has worked, the
// short circuit keeps InitializeProcess from running a second time.
bool InitializeLibrary()
{
  static std::mutex mutex;  // guards `initialized`
  static bool initialized = false;

  std::lock_guard lock(mutex);
  initialized = initialized || glslang::InitializeProcess();
  return initialized;
}

/// What keeps the text that travels with the words: the shader, or in older versions of glslang the
/// tree that it was parsed into.
auto& GetTextKeeper(auto& shader)
{
  // Decided at compile time inside a template, so the branch that doesn't suit the installed
  // glslang is discarded instead of failing to compile.
  if constexpr (requires { shader.addSourceText("", 0); })
    return shader;
  else
    return *shader.getIntermediate();
}

/// One text on its way through glslang.
class Compilation
{
public:
  // Keeps only a view of the text and the pointer to the name, so both have to outlive the object.
  Compilation(EShLanguage stage, APIType api, Version version, const char* stage_name,
              std::string_view source)
      : m_stage(stage), m_api(api), m_stage_name(stage_name), m_source(source), m_shader(stage)
  {
    if (api == APIType::Vulkan || api == APIType::Metal)
      m_messages = EShMessages(m_messages | EShMsgVulkanRules);
    // The validator judges by the client's version, and Vulkan 1.0 knows no SPIR-V 1.3.
    if (api == APIType::Vulkan && version == Version::V1_3)
      m_shader.setEnvClient(glslang::EShClientVulkan, glslang::EShTargetVulkan_1_1);
    // The cast works because Version uses glslang's own numbers: major version in bits 16 and up,
    // minor from bit 8, so 1.3 is 0x10300.
    m_shader.setEnvTarget(glslang::EShTargetSpv, glslang::EShTargetLanguageVersion(version));
  }

  bool Parse(glslang::TShader::Includer& includes)
  {
    const char* const text = m_source.data();
    const int length = int(m_source.size());
    // glslang keeps the pointers to these two locals, so parsing has to happen before they go out
    // of scope. With the length given, the view needs no terminating zero.
    m_shader.setStringsWithLengths(&text, &length, 1);
    // 450 core is just the default. The `false` after it lets a `#version` line in the text take
    // precedence.
    return m_shader.parse(DefaultResourceLimits(), 450, ECoreProfile, false, true, m_messages,
                          includes);
  }

  // Call it only after a successful Parse. The program is created here and not in the constructor,
  // so an empty `m_program` means that linking was never reached.
  bool Link()
  {
    m_program.emplace().addShader(&m_shader);
    return m_program->link(m_messages);
  }

  // Call it only after Link, as it dereferences `m_program`. Messages from the conversion are
  // logged but don't make it fail; a missing intermediate tree does.
  std::optional<Code> Generate()
  {
    const auto* const intermediate = m_program->getIntermediate(m_stage);
    if (!intermediate)
      return std::nullopt;

    const bool debugging = g_backend_validation;
    if (debugging)
    {
      // Graphics debuggers show it.
      auto& keeper = GetTextKeeper(m_shader);
      // Attached before the conversion, which puts the name and text into the debug information.
      keeper.setSourceFile(m_stage_name);
      keeper.addSourceText(m_source.data(), m_source.size());
    }
    glslang::SpvOptions options;
    options.generateDebugInfo = debugging;
    options.validate = debugging;
    options.disableOptimizer = debugging;
    // Vulkan's backend tells by the names what a shader has declared wrongly, then removes them.
    options.stripDebugInfo = !debugging && m_api != APIType::Vulkan;

    Code code;
    spv::SpvBuildLogger logger;
    glslang::GlslangToSpv(*intermediate, code, &logger, &options);
    LogMessages(logger.getAllMessages());
    return code;
  }

  void WriteFailureDump(std::string_view message)
  {
    // Shared by all stages and threads. It is atomic, so two shaders that fail at once get
    // different numbers.
    static std::atomic<u32> counter = 0;
    const std::string name = MakeBadShaderFileName(m_stage_name, counter++);

    std::ofstream dump;
    if (FileUtil::OpenOutputFileStream(&dump, name))
    {
      dump << m_source << '\n' << message << '\n';
      dump << "Shader Info Log:\n";
      dump << m_shader.getInfoLog() << '\n' << m_shader.getInfoDebugLog() << '\n';
      // Empty after a failed parse, when there is no program log to write.
      if (m_program)
      {
        dump << "Program Info Log:\n";
        dump << m_program->getInfoLog() << '\n' << m_program->getInfoDebugLog() << '\n';
      }
      dump << '\n' << MakeBadShaderSignature();
      dump.close();
    }
    Common::ShowWarning(LogType::Video, "{} (written to {})\nDebug info:\n{}", message, name,
                        m_shader.getInfoLog());
  }

private:
  void LogMessages(std::string_view conversion)
  {
    // Even a flawless text leaves a few routine lines in the two info logs.
    constexpr std::size_t ROUTINE_SHADER_LOG = 108;
    constexpr std::size_t ROUTINE_PROGRAM_LOG = 25;

    // Only the length is compared: a log of up to 108 characters counts as routine, whatever it
    // says.
    if (const std::string_view log = m_shader.getInfoLog(); log.size() > ROUTINE_SHADER_LOG)
      LogWarning(LogType::Video, "Shader info log: {}", log);
    if (const std::string_view log = m_shader.getInfoDebugLog(); !log.empty())
      LogWarning(LogType::Video, "Shader debug info log: {}", log);
    if (const std::string_view log = m_program->getInfoLog(); log.size() > ROUTINE_PROGRAM_LOG)
      LogWarning(LogType::Video, "Program info log: {}", log);
    if (const std::string_view log = m_program->getInfoDebugLog(); !log.empty())
      LogWarning(LogType::Video, "Program debug info log: {}", log);
    if (!conversion.empty())
      LogWarning(LogType::Video, "SPIR-V conversion messages: {}", conversion);
  }

  EShLanguage m_stage;
  APIType m_api;
  const char* m_stage_name;
  std::string_view m_source;
  EShMessages m_messages = EShMsgSpvRules;
  glslang::TShader m_shader;
  std::optional<glslang::TProgram> m_program;  // refers to the shader, so it goes first
};

std::optional<Code> CompileSourceForStage(EShLanguage stage, APIType api, Version version,
                                          const char* stage_name, std::string_view source,
                                          ShaderIncludeHandler* includes)
{
  if (!InitializeLibrary())
  {
    Common::ShowWarning(LogType::Video, "Failed to initialize glslang shader compiler");
    return std::nullopt;
  }

  Compilation compilation(stage, api, version, stage_name, source);
  glslang::TShader::ForbidIncluder no_includes;
  glslang::TShader::Includer* includer = &no_includes;
  if (includes)
  {
    // Parsing may call the handler at the first `#include`, so it gets the size of the main text
    // beforehand.
    includes->StartText(source.size());
    includer = includes;
  }
  // The dumps are written while `compilation` is alive, since the info logs belong to the shader
  // and program inside it.
  if (!compilation.Parse(*includer))
    compilation.WriteFailureDump("Failed to parse shader");
  else if (!compilation.Link())
    compilation.WriteFailureDump("Failed to link program");
  else if (std::optional<Code> code = compilation.Generate())
    return code;
  else
    compilation.WriteFailureDump("Failed to generate SPIR-V");
  return std::nullopt;
}
}  // namespace

// The four entry points differ just in the glslang stage and in the short name that marks dumps
// and debug information. A fragment shader goes by `ps`.
std::optional<Code> CompileVertexSource(std::string_view source, APIType api, Version version,
                                        ShaderIncludeHandler* includes)
{
  return CompileSourceForStage(EShLangVertex, api, version, "vs", source, includes);
}

std::optional<Code> CompileGeometrySource(std::string_view source, APIType api, Version version,
                                          ShaderIncludeHandler* includes)
{
  return CompileSourceForStage(EShLangGeometry, api, version, "gs", source, includes);
}

std::optional<Code> CompileFragmentSource(std::string_view source, APIType api, Version version,
                                          ShaderIncludeHandler* includes)
{
  return CompileSourceForStage(EShLangFragment, api, version, "ps", source, includes);
}

std::optional<Code> CompileComputeSource(std::string_view source, APIType api, Version version,
                                         ShaderIncludeHandler* includes)
{
  return CompileSourceForStage(EShLangCompute, api, version, "cs", source, includes);
}

// Compacts the module in place. After five header words, each instruction begins with a word that
// has its length in the high half and its operation in the low half: 0x00040005 is an OpName of
// four words. The module has to be well formed, because the walk advances by these lengths.
void RemoveNames(Code& code)
{
  constexpr std::size_t HEADER_SIZE = 5;
  std::size_t kept = HEADER_SIZE;
  for (std::size_t at = kept, length; at < code.size(); at += length)
  {
    length = code[at] >> spv::WordCountShift;
    const u32 operation = code[at] & spv::OpCodeMask;
    // Name instructions define no ids, so nothing else has to be renumbered. `at` still moves past
    // them, while `kept` stays.
    if (operation == spv::OpName || operation == spv::OpMemberName)
      continue;
    // `kept` never gets ahead of `at`, so the copy doesn't overwrite words that are still to be
    // read.
    std::copy_n(&code[at], length, &code[kept]);
    kept += length;
  }
  code.resize(kept);
}
}  // namespace Spirv
