/*
 * Compiles the generators' shader text to Direct3D bytecode and reports what the compiler refuses.
 * The source is first translated to HLSL, then compiled under a profile chosen from the stage and
 * the feature level, and the result is copied out of the compiler's blob. On a refusal the SPIR-V
 * is made again for the dump, since the translation does not hand it out.
 */
#include "VideoBackends/D3DCommon/Shader.h"

#include <atomic>
#include <fstream>

#include <spirv-tools/libspirv.hpp>

#include "Common/Files/FileUtil.h"
#include "Common/HRWrap.h"
#include "VideoBackends/D3DCommon/D3DCommon.h"
#include "VideoBackends/D3DCommon/ShaderTranslation.h"
#include "VideoCommon/Gfx/BackendValidation.h"
#include "VideoCommon/VideoBackendBase.h"

namespace D3DCommon
{
namespace
{
/// "ps_5_0". Empty where the level has no such stage; the compiler refuses that.
std::string GetTargetProfile(ShaderStage stage, D3D_FEATURE_LEVEL level)
{
  // Indexed by the stage, so the letters must keep the order of `ShaderStage`. Level 10.1 has
  // model 41, which gives "vs_4_1" for a vertex shader.
  constexpr std::string_view STAGE_LETTERS = "vgpc";
  const u32 model = GetShaderModel(level);
  if (stage > ShaderStage::Compute || (stage == ShaderStage::Compute && model < 50))
    return {};
  return fmt::format("{}s_{}_{}", STAGE_LETTERS[u32(stage)], model / 10, model % 10);
}

// Debug data and unoptimised code make a shader readable in a debugger; the normal path spends
// longer compiling to get faster code.
u32 GetCompileFlags()
{
  return g_backend_validation ? D3DCOMPILE_DEBUG | D3DCOMPILE_SKIP_OPTIMIZATION
                              : D3DCOMPILE_OPTIMIZATION_LEVEL3 | D3DCOMPILE_SKIP_VALIDATION;
}

/// By the tools that glslang brings. Linking its own disassembler would make every start of the
/// program fill a table of 7 MB.
std::string Disassemble(const Spirv::Code& code)
{
  std::string text;
  spvtools::SpirvTools(SPV_ENV_UNIVERSAL_1_0).Disassemble(code, &text);
  return text;
}

/// Every form that a refused shader has had on its way.
struct FailureDump
{
  std::string_view source;
  std::optional<Spirv::Code> spirv;
  std::string_view hlsl;
  std::string_view errors;

  /// Returns the file's name.
  std::string Write(std::string_view target) const
  {
    // Atomic, as shaders may be compiled on several threads and each failure needs its own number.
    static std::atomic<u32> counter = 0;
    const std::string name = MakeBadShaderFileName(target, counter++);
    std::ofstream file;
    if (!FileUtil::OpenOutputFileStream(&file, name))
      return name;

    file << hlsl << '\n' << errors << '\n';
    file << MakeBadShaderSignature();
    // A geometry shader has no SPIR-V, but its source is the HLSL written above, so nothing is
    // lost.
    if (spirv)
      file << "\nOriginal Source: \n" << source << "\nSPIRV: \n" << Disassemble(*spirv);
    return name;
  }
};
}  // namespace

std::optional<Shader::ByteCode> Shader::CompileShader(D3D_FEATURE_LEVEL level, ShaderStage stage,
                                                      std::string_view source,
                                                      ShaderIncludeHandler* includes)
{
  const std::optional<std::string> hlsl = TranslateToHLSL(level, stage, source, includes);
  if (!hlsl)
    return std::nullopt;

  // The empty entry ends the list. The macro matters for geometry shaders, whose text gets no GLSL
  // header and so no `API_D3D` from there.
  constexpr D3D_SHADER_MACRO MACROS[] = {{"API_D3D", "1"}, {}};
  const std::string target = GetTargetProfile(stage, level);
  ComPtr<ID3DBlob> code, errors;
  const HRESULT hr = d3d_compile(hlsl->data(), hlsl->size(), MACROS, "main", target.c_str(),
                                 GetCompileFlags(), 0, code.Out(), errors.Out());
  // A view into `errors`, which must live as long as the messages are used.
  const std::string_view messages = GetBlobText(errors.Get());
  if (FAILED(hr))
  {
    const FailureDump dump{source, CompileGlslToSpirv(stage, source, includes), *hlsl, messages};
    Common::ShowWarning(LogType::Video, "Failed to compile {}: {}\nDebug info ({}):\n{}",
                        dump.Write(target), Common::HRWrapFormatter::format(hr), target, messages);
    return std::nullopt;
  }

  if (!messages.empty())
    LogWarning(LogType::Video, "{} compilation succeeded with warnings:\n{}", target, messages);
  return CreateByteCode(code->GetBufferPointer(), code->GetBufferSize());
}

Shader::ByteCode Shader::CreateByteCode(const void* data, std::size_t length)
{
  const auto* const bytes = static_cast<const u8*>(data);
  return {bytes, bytes + length};
}

std::string_view GetBlobText(ID3DBlob* blob)
{
  if (!blob)
    return {};
  const std::string_view text(static_cast<const char*>(blob->GetBufferPointer()),
                              blob->GetBufferSize());
  // The blob's size may count a terminator. Without one, `find` gives `npos` and the whole text
  // stays.
  return text.substr(0, text.find('\0'));
}
}  // namespace D3DCommon
