// `D3DCompile`: glslang's HLSL reader judges the text, and tells which registers it uses.

#include <cstring>
#include <mutex>
#include <string>

#include <glslang/Public/ResourceLimits.h>
#include <glslang/Public/ShaderLang.h>

#include "video/direct3d/Bytecode.h"
#include "video/direct3d/Object.h"

using namespace Direct3DLayer;

namespace
{
// The target begins with the stage, as in "ps_5_0"; the version after it plays no part. Other
// prefixes give nothing.
std::optional<EShLanguage> FindStage(std::string_view target)
{
  for (const auto& [prefix, stage] : {std::pair{"vs_", EShLangVertex},
                                      {"gs_", EShLangGeometry},
                                      {"ps_", EShLangFragment},
                                      {"cs_", EShLangCompute}})
  {
    if (target.starts_with(prefix))
      return stage;
  }
  return std::nullopt;
}

/// From a declaration "name : register(t3)" or "name[8] : register(s0)".
std::optional<Bytecode::Register> FindRegister(const std::string& text, const std::string& name)
{
  // A use of the name in an expression, or a longer name that begins with it, fails both patterns,
  // and the search goes on behind it. From "maps[8] : register(t3)" come kind 't', first 3 and
  // count 8.
  for (std::size_t at = 0; (at = text.find(" " + name, at)) != text.npos; at++)
  {
    const std::string rest = text.substr(at + 1 + name.size(), 40);
    char kind;
    u32 first, count = 1;
    if (std::sscanf(rest.c_str(), " : register(%c%u", &kind, &first) == 2 ||
        std::sscanf(rest.c_str(), "[%u] : register(%c%u", &count, &kind, &first) == 3)
    {
      return Bytecode::Register{u32(kind), first, count, 0};
    }
  }
  return std::nullopt;
}

void AddRegistersInUse(const glslang::TProgram& program, const std::string& text,
                       Bytecode& bytecode)
{
  std::set<std::string> seen;
  const auto add = [&](const glslang::TObjectReflection& object, bool is_block)
  {
    // Reflection may name an element or a member, so "maps[0]" is cut to "maps", the name in the
    // declaration. Several entries can be cut to the same name, and `seen` lets the first one
    // through.
    const std::string name = object.name.substr(0, object.name.find_first_of("[."));
    if (!seen.insert(name).second)
      return;
    auto found = FindRegister(text, name);
    // A block without a register clause counts as b0. Other uniforms without one are left out
    // below.
    if (!found && is_block)
      found = {'b', 0, 1, 0};
    if (!found)
      return;
    if (found->kind == 'b')
      found->bytes = object.size;
    // `at` throws when a shader uses more than 48 registers, instead of writing past the array.
    bytecode.registers.at(bytecode.register_count++) = *found;
  };
  for (int i = 0; i < program.getNumUniformBlocks(); i++)
    add(program.getUniformBlock(i), true);
  for (int i = 0; i < program.getNumUniformVariables(); i++)
    add(program.getUniform(i), false);
}
}  // namespace

std::optional<Bytecode> Bytecode::Read(const void* bytes, std::size_t size, char stage)
{
  Bytecode bytecode;
  // The blob is this struct byte for byte, so its size has to match exactly.
  if (size != sizeof(bytecode))
    return std::nullopt;
  std::memcpy(&bytecode, bytes, size);
  // The first letter of the profile is the stage: 'v' for "vs_5_0". The count is checked because
  // readers of `registers` rely on it as their bound.
  if (bytecode.profile[0] != stage || bytecode.register_count > bytecode.registers.size())
    return std::nullopt;
  return bytecode;
}

ENTRY_POINT D3DCompile(const char* source, std::size_t length, const D3D_SHADER_MACRO* macros,
                       const char* entry_point, const char* target, u32, u32, ID3DBlob** code,
                       ID3DBlob** errors)
{
  BEGIN_CALL();
  static std::once_flag started;
  // glslang is set up once for the process, even if several threads compile at the same time.
  std::call_once(started, glslang::InitializeProcess);
  const auto refuse = [errors](std::string_view reason)
  {
    *errors = MakeBlob(reason.data(), reason.size());
    return E_FAIL;
  };
  const auto stage = FindStage(target);
  if (!stage)
    return refuse("unknown target");

  std::string text;
  // The list ends at an entry without a name, and a null list has no macros. They become #define
  // lines in front of the source.
  for (; macros && macros->Name; macros++)
    text += fmt::format("#define {} {}\n", macros->Name, macros->Definition);
  text.append(source, length);

  // The shader keeps pointers to this array and to `text`, so both have to outlive the parse.
  const char* const strings[] = {text.c_str()};
  glslang::TShader shader(*stage);
  shader.setStrings(strings, 1);
  shader.setEntryPoint(entry_point);
  shader.setEnvInput(glslang::EShSourceHlsl, *stage, glslang::EShClientVulkan, 100);
  if (!shader.parse(GetDefaultResources(), 100, false, EShMsgReadHlsl))
    return refuse(shader.getInfoLog());
  glslang::TProgram program;
  program.addShader(&shader);
  if (!program.link(EShMsgReadHlsl) || !program.buildReflection())
    return refuse(program.getInfoLog());

  Bytecode bytecode{.hash = Hash({reinterpret_cast<const u8*>(source), length})};
  // Copies at most 8 characters and adds no terminator; a shorter target leaves zeros behind it.
  std::string_view(target).copy(bytecode.profile.data(), bytecode.profile.size());
  AddRegistersInUse(program, text, bytecode);
  *code = MakeBlob(&bytecode, sizeof(bytecode));
  return S_OK;
}
