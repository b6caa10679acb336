// Materials, shaders, meshes and the metadata of textures, each read from its files by the library.
#include <sys/stat.h>

#include <bit>
#include <random>

#include <fmt/core.h>
#include <gmock/gmock.h>

#include "Common/Files/RegularFile.h"
#include "Common/Text.h"
#include "ImageMagick.h"
#include "MessageRecorder.h"
#include "RandomDamage.h"
#include "Source/Core/VideoCommon/Assets/PatchedFiles.h"
#include "TemporaryFolder.h"
#include "VideoCommon/Assets/DirectFilesystemAssetLibrary.h"
#include "VideoCommon/Assets/MaterialAsset.h"
#include "VideoCommon/Assets/MeshAsset.h"
#include "VideoCommon/Assets/ShaderAsset.h"
#include "VideoCommon/Assets/TextureAsset.h"
#include "VideoCommon/ShaderGen/ShaderCode.h"
#include "VideoCommon/ShaderGen/ShaderIncludeHandler.h"

namespace
{
using namespace VideoCommon;
using testing::ElementsAre;
using testing::StartsWith;

// Chooses the library method that LoadFiles calls, and the files that Load puts beside the JSON.
enum Type
{
  RawTexture,
  Texture,
  Shader,
  Material,
  Mesh
};

// Sound means accepted, not tidy: several values are a fraction, out of range or of an unexpected
// type. ReadsAMaterial pins down what becomes of each, so a change here also changes the words and
// bit patterns expected there.
constexpr char SOUND_MATERIAL[] = R"({"shader_asset": "s", "next_material_asset": "n",
  "properties": [{"type": "int", "value": -2.9}, {"type": "FLOAT3", "value": [1, 0.5, -2]},
                 {"type": "bool", "value": true}, {"type": "what"},
                 {"type": "int2", "value": [1e30, 7]}],
  "cull_mode": 6, "depth_state": {"test_enable": true, "update_enable": 1, "func": 9},
  "blending_state": {"blend_enable": 1, "src_factor": 4, "dst_factor": 5, "logic_mode": -1},
  "textures": [{}, {"asset": "t", "sampler_origin": "Texture_Hash", "texture_hash": "h"}]})";

// The upper case type, the type "double", the fractional 1.9 and the 258 are all deliberate.
// ReadsAShader checks that the shader still loads and what each of them turns into.
constexpr char SOUND_SHADER[] = R"({
  "properties": [{"type": "RGB", "code_name": "tint", "description": "d", "default": [1, 0, 2]},
                 {"type": "int4", "code_name": "box", "description": ""},
                 {"type": "bool", "code_name": "on", "description": ""},
                 {"type": "double", "code_name": "odd", "description": ""}],
  "samplers": [{"name": "a", "type": 1.9}, {"name": "b", "type": 258}]})";

// The mixed case of "Texture2D" and "Repeat" beside the lower case "mirror" shows that case does
// not matter. Each filter and wrap direction that shares a setting with another would hide a
// mix-up, so the pairs differ where they can.
constexpr char SOUND_TEXTURE[] =
    R"({"type": "Texture2D", "wrap_mode": {"u": "Repeat", "v": "mirror"},
  "filter_mode": {"min": "near", "mag": "linear", "mipmap": "near"}})";

// The key must match the name at the end of SoundMesh, because
// ReadsAMeshWhoseCountsStayInsideItsFile looks up the chunk's material name in this mapping.
constexpr char SOUND_MAPPING[] = R"({"material_mapping": {"skin": "leather"}})";

/// One chunk: 3 vertices of 12 bytes, 3 indices, and the material "skin".
std::string SoundMesh()
{
  // The 8 bytes at 0 count the chunks. The vertex count is at 8, the stride at 12, and the 3 * 12
  // = 36 bytes of vertices run from 16 to 52. The index count follows at 52. The word 0x10002 at
  // 56 holds the 16-bit indices 2 and 1 in little-endian order, and the zero fill supplies the
  // third. The stride of the vertex declaration is at 62. The name's length takes 8 bytes at 402,
  // so "skin" starts at 410 and the file ends at 414.
  return Patched(std::string(8 + 402, '\0') + "skin",
                 {{0, 1}, {8, 3}, {12, 12}, {52, 3}, {56, 0x10002}, {62, 12}, {402, 4}});
}

// Each test gets a fresh folder and library with sound files in place, so a test may overwrite any
// of them without disturbing the others.
class AssetLibrary : public testing::Test
{
protected:
  AssetLibrary()
  {
    // The division binds before the addition, so the path is joined first and then appended to the
    // arguments. The picture's 4 * 2 pixels of 4 bytes are the 32 bytes that the texture tests
    // count.
    RunImageMagick("-size 4x2 xc:red " + folder / "t.png");
    folder.Write("v.glsl", "vertex");
    folder.Write("sub/p.glsl", "pixel");
    folder.Write("m.mesh", SoundMesh());
  }

  /// The paths are below the folder.
  u64 LoadFiles(Type type, AssetFileMap files)
  {
    // The map is taken by value because its paths are rewritten here, while the tables of cases
    // that pass it are const.
    for (auto& [kind, path] : files)
      path = folder / path;
    // One id serves every load, so each call maps it anew before the library is asked for it.
    library.SetAssetFiles("id", files);
    // Each branch empties its result with emplace before loading, so nothing from an earlier load
    // can satisfy a later check. The return value is the number of bytes loaded, and the tests
    // take 0 as failure.
    switch (type)
    {
      case RawTexture:
        return library.LoadRawTexture("id", &raw_texture.emplace()).bytes_loaded;
      case Texture:
        return library.LoadTexture("id", &texture.emplace()).bytes_loaded;
      case Shader:
        return library.LoadShader("id", &shader.emplace()).bytes_loaded;
      case Material:
        return library.LoadMaterial("id", &material.emplace()).bytes_loaded;
      default:
        return library.LoadMesh("id", &mesh.emplace()).bytes_loaded;
    }
  }

  /// With sound files beside the JSON.
  u64 Load(Type type, std::string_view json)
  {
    folder.Write("j", json);
    AssetFileMap files{{"metadata", "j"}};
    if (type == Texture)
      files["texture"] = "t.png";
    // The backslash is an ordinary character in a POSIX file name, so the pixel shader written as
    // sub/p.glsl is found only if the library converts the separator.
    if (type == Shader)
      files.insert({{"vertex_shader", "v.glsl"}, {"pixel_shader", "sub\\p.glsl"}});
    if (type == Mesh)
      files["mesh"] = "m.mesh";
    return LoadFiles(type, files);
  }

  std::string Messages(MessageRecorder& log)
  {
    // The folder's path is cut out of the messages, so the expected texts can name files by their
    // short names wherever the folder lies.
    return Common::ReplaceAll(log.Take(), folder / "", "");
  }

  // Declared before the library, so the files outlive it: members are destroyed in reverse order.
  const TemporaryFolder folder;
  DirectFilesystemAssetLibrary library;
  // Only the result of the type loaded last is renewed; the others keep what they held.
  std::optional<CustomTextureData> raw_texture;
  std::optional<TextureAssetData> texture;
  std::optional<ShaderData> shader;
  std::optional<MaterialData> material;
  std::optional<MeshAssetData> mesh;
};

// Lets floats be compared exactly, as the 32-bit words they occupy in uniform memory.
constexpr u32 Bits(float value)
{
  return std::bit_cast<u32>(value);
}
}  // namespace

TEST_F(AssetLibrary, ReadsAMaterial)
{
  ASSERT_EQ(Load(Material, SOUND_MATERIAL), std::strlen(SOUND_MATERIAL));
  // Five properties of four words each make 20. The filler 0xCC is no expected value, so a padding
  // word that WriteUniform leaves unwritten shows up.
  std::vector<u32> uniforms(20, 0xCC);
  u8* cursor = reinterpret_cast<u8*>(uniforms.data());
  for (const MaterialProperty& property : material->properties)
    MaterialProperty::WriteUniform(cursor, property);
  // -2.9 is cut towards zero to -2, the unknown type "what" yields four zero words, and 1e30 is
  // clamped to the largest int, 0x7FFFFFFF.
  EXPECT_EQ(uniforms, (std::vector<u32>{u32(-2), 0, 0, 0, Bits(1), Bits(0.5),  Bits(-2), 0, 1, 0, 0,
                                        0,       0, 0, 0, 0,       0x7FFFFFFF, 7,        0, 0}));
  EXPECT_EQ(material->shader_asset + material->next_material_asset, "sn");
  EXPECT_EQ(material->cull_mode, 6);
  // 6 is 2 for update_enable plus 4 for func, whose 9 keeps only its low three bits, 1, placed
  // from bit 2. The lowest bit stays clear because test_enable is given as true and not as a
  // number.
  EXPECT_EQ(material->depth_state->hex, 6u);
  // 9473 is 1 for blend_enable, 5 * 256 for dst_factor and 4 * 2048 for src_factor. The logic_mode
  // of -1 keeps four bits, the 0xF from bit 20, and does not spill into its neighbours.
  EXPECT_EQ(material->blending_state->hex, 0xF00000u + 9473);
  EXPECT_THAT(material->textures,
              ElementsAre(testing::FieldsAre("", SamplerOrigin::Asset, ""),
                          testing::FieldsAre("t", SamplerOrigin::TextureHash, "h")));

  // Optional members of the wrong type are left unset and do not fail the load, whereas an empty
  // object gives a default state.
  ASSERT_NE(Load(Material, R"({"properties": [], "shader_asset": "", "next_material_asset": "",
      "cull_mode": "2", "depth_state": 5, "blending_state": {}, "textures": []})"),
            0u);
  EXPECT_FALSE(material->cull_mode || material->depth_state);
  EXPECT_EQ(material->blending_state, BlendingState{});
}

TEST_F(AssetLibrary, ReadsAShader)
{
  // The UTF-8 byte order mark. Its 3 bytes in each of three files are the 9 in the expected size,
  // and the 11 are "vertex" and "pixel"; the mark itself must not reach the parser or the sources.
  const std::string mark = "\xEF\xBB\xBF";
  folder.Write("v.glsl", mark + "vertex");
  folder.Write("sub/p.glsl", mark + "pixel");
  ASSERT_EQ(Load(Shader, mark + SOUND_SHADER), std::strlen(SOUND_SHADER) + 11 + 9);
  EXPECT_EQ(shader->vertex_source + shader->pixel_source, "vertexpixel");
  EXPECT_THAT(shader->properties[0].default_value.components, ElementsAre(Bits(1), 0, Bits(2), 0));
  // 1.9 is cut to 1, and 258 keeps only its low byte, 2.
  EXPECT_THAT(shader->samplers,
              ElementsAre(testing::FieldsAre(AbstractTextureKind::Texture2D, "a"),
                          testing::FieldsAre(AbstractTextureKind::TextureCubemap, "b")));

  ShaderCode code;
  for (const ShaderProperty& property : shader->properties)
    ShaderProperty::WriteUniformDeclaration(code, property);
  // Every property is padded to four components, matching the four words that a material's
  // WriteUniform fills for it. The unknown type "double" is declared as an int, so it still takes
  // up its place.
  EXPECT_EQ(code.GetBuffer(),
            "float3 tint;\nfloat tint_padding_4;\nint4 box;\n"
            "bool on;\nbool on_padding_2;\nbool on_padding_3;\nbool on_padding_4;\n"
            "int odd;\nint odd_padding_2;\nint odd_padding_3;\nint odd_padding_4;\n");

  // Both headers lie beside the pixel shader and are asked for by bare name. The small one loses
  // its byte order mark, and the other, one byte over the limit, yields null.
  folder.Write("sub/small.h", mark + "x");
  std::filesystem::resize_file(folder.Write("sub/huge.h", ""), FileUtil::MAX_TEXT_FILE_SIZE + 1);
  const auto* const small = shader->include_handler->includeLocal("small.h", "", 1);
  ASSERT_TRUE(small);
  EXPECT_EQ(std::string(small->headerData, small->headerLength), "x");
  EXPECT_FALSE(shader->include_handler->includeLocal("huge.h", "", 1));
}

TEST_F(AssetLibrary, ReadsATextureWithItsSampler)
{
  ASSERT_EQ(Load(Texture, SOUND_TEXTURE), std::strlen(SOUND_TEXTURE) + 32);
  // Only the mag filter is linear, which sets bit 1. Repeat is 1 from bit 3, and mirror is 2 from
  // bit 5.
  EXPECT_EQ(texture->sampler.word0, 2u | 1 << 3 | 2 << 5);
  EXPECT_EQ(texture->sampler.word1, RenderState::GetLinearSamplerState().word1);

  ASSERT_NE(Load(Texture, R"({"type": "texture2d"})"), 0u);
  EXPECT_EQ(texture->sampler, RenderState::GetLinearSamplerState());
  // Metadata is optional: without it the texture counts as 2D and gets the linear sampler.
  ASSERT_EQ(LoadFiles(Texture, {{"texture", "t.png"}}), 32u);
  EXPECT_EQ(texture->type, AbstractTextureKind::Texture2D);
  EXPECT_EQ(texture->sampler, RenderState::GetLinearSamplerState());
  // The mapped metadata file does not exist, so the load succeeds only because a raw texture
  // leaves it unopened.
  EXPECT_EQ(LoadFiles(RawTexture, {{"texture", "t.png"}, {"metadata", "never read"}}), 32u);
}

TEST_F(AssetLibrary, ReadsAMeshWhoseCountsStayInsideItsFile)
{
  // The 8 bytes are the chunk count and the 406 are the one chunk, including its 4-byte name.
  ASSERT_EQ(Load(Mesh, SOUND_MAPPING), std::strlen(SOUND_MAPPING) + 8 + 406);
  ASSERT_EQ(mesh->chunks.size(), 1u);
  const MeshAssetChunk& chunk = mesh->chunks[0];
  EXPECT_EQ(chunk.vertex_data.size(), 36u);
  EXPECT_THAT(chunk.indices, ElementsAre(2, 1, 0));
  EXPECT_EQ(chunk.vertex_declaration.stride, 12);
  EXPECT_EQ(mesh->material_mapping.at(chunk.material_name), "leather");

  // The counts are chosen to slip past a check done in 32 bits. 0x40000003 * 12 is 0x300000024,
  // whose low word is the true 36, and 0x80000003 indices of 2 bytes wrap to the true 6. The patch
  // at 4 hits the upper half of the chunk count, and the name length has all 64 bits set.
  const std::pair<const char*, std::string> cases[] = {
      {"empty", ""},
      {"chunk count", Patched(SoundMesh(), {{4, 0x7FFFFFFF}})},
      {"product wraps to 36", Patched(SoundMesh(), {{8, 0x40000003}})},
      {"index count", Patched(SoundMesh(), {{52, 0x80000003}})},
      {"name length", Patched(SoundMesh(), {{402, ~0u}, {406, ~0u}})},
      {"last byte missing", SoundMesh().substr(0, 413)},
  };
  MessageRecorder log;
  for (const auto& [fault, file] : cases)
  {
    folder.Write("m.mesh", file);
    EXPECT_EQ(Load(Mesh, "{}"), 0u) << fault;
    EXPECT_EQ(Messages(log), "Asset 'id' error -  failed to load the mesh file 'm.mesh'!");
  }
}

TEST_F(AssetLibrary, SaysWhatIsWrongWithTheJson)
{
  // These helpers keep each case down to the members that matter: property wraps them in a list of
  // one, and uniform first adds the name and description that a shader property needs.
  const auto property = [](std::string members)
  { return R"({"properties": [{)" + members + "}]}"; };
  const auto uniform = [&](std::string members)
  { return property(R"("code_name": "c", "description": "", )" + members); };
  // Left without its closing brace, as is the next one, so that a case can append members.
  const std::string ids = R"({"properties": [], "shader_asset": "", "next_material_asset": "")";
  const std::string flat = R"({"type": "texture2d", )";
  const std::string json = "Asset 'id' failed to parse json, ";
  const std::string the_json = "Asset 'id' failed to parse the json, ";
  const std::string of_material = "Asset id 'id' material has attribute ";
  const std::string of_shader = "Asset id 'id' shader has attribute 'c' ";

  // Each text is sound up to the fault it shows, because the first fault found is the one
  // reported. In the array texture, the faulty wrap_mode draws no message; the complaint is about
  // the PNG.
  const std::tuple<Type, std::string, std::string> cases[] = {
      {Material, "{}", json + "'properties' not found"},
      {Material, R"({"properties": {}})", json + "'properties' is not the right json type"},
      {Material, R"({"properties": [1]})", the_json + "value is not the right json type"},
      {Material, property(""), the_json + "value entry 'type' not found"},
      {Material, property(R"("type": 1)"),
       the_json + "value entry 'type' is not the right json type"},
      {Material, property(R"("type": "bool", "value": 1)"),
       the_json + "value is not valid for type 'bool'"},
      {Material, property(R"("type": "RGB", "value": [1, 2, 3])"),
       the_json + "value is not valid for type 'rgb'"},
      {Material, property(R"("type": "int", "value": true)"),
       of_material + "where a double was expected but not provided."},
      {Material, property(R"("type": "int2", "value": 1)"),
       of_material + "where an array was expected but not provided."},
      {Material, property(R"("type": "float2", "value": [1, 2, 3])"),
       of_material + "with incorrect number of elements, expected 2"},
      {Material, property(R"("type": "int3", "value": [1, "2", 3])"),
       of_material + "where all elements are not of type double."},
      {Material, R"({"properties": []})", json + "'shader_asset' not found or wrong type"},
      {Material, R"({"properties": [], "shader_asset": ""})",
       json + "'next_material_asset' not found or wrong type"},
      {Material, ids + "}", json + "'textures' not found"},
      {Material, ids + R"(, "textures": [{}, 1]})", json + "'textures' must contain objects"},

      {Shader, R"({"properties": [[]]})", json + "property is not the right json type"},
      {Shader, property(""), json + "property entry 'type' not found"},
      {Shader, property(R"("type": "int")"), json + "property entry 'description' not found"},
      {Shader, property(R"("type": "int", "description": "", "code_name": 1)"),
       json + "property entry 'code_name' is not the right json type"},
      {Shader, uniform(R"("type": "double", "default": 1)"),
       the_json + "value is not valid for type 'double'"},
      {Shader, uniform(R"("type": "rgba", "default": [1])"),
       of_shader + "with incorrect number of elements, expected 4"},
      {Shader, uniform(R"("type": "int")"), json + "'samplers' not found"},
      {Shader, R"({"properties": [], "samplers": [{}, 1]})",
       json + "'samplers' must contain objects"},
      {Shader, R"({"properties": [], "samplers": [{}]})",
       "Asset 'id' failed to parse sampler json, 'name' not found or wrong type"},
      {Shader, R"({"properties": [], "samplers": [{"name": "", "type": "1"}]})",
       "Asset 'id' failed to parse sampler json, 'type' not found or wrong type"},

      {Texture, R"({"type": 1})", json + "property entry 'type' is not the right json type"},
      {Texture, R"({"type": "Texture3D"})", json + "texture type 'texture3d' an invalid option"},
      {Texture, flat + R"("wrap_mode": "clamp"})", json + "'wrap_mode' is not the right type"},
      {Texture, flat + R"("wrap_mode": {"u": "clamp"}})",
       json + "'wrap_mode[v]' has an invalid value"},
      {Texture, flat + R"("filter_mode": {"min": "near", "mag": 1}})",
       json + "'filter_mode[mag]' has an invalid value"},
      {Texture, R"({"type": "texture2darray", "wrap_mode": 1})",
       "Asset 'id' error - PNG is not supported for texture type '2D Array (0)'!"},

      {Mesh, R"({"material_mapping": []})",
       json + "expected 'material_mapping' to be of type object"},
      {Mesh, R"({"material_mapping": {"a": "", "b": 1}})",
       json + "material name 'b' linked to a non-string value"},
  };
  // A material that cannot be parsed is reported twice, first with the reason and then with the
  // file, so this second line is added to each material case.
  const std::string after_material =
      "\nAsset 'id' error -  material failed to load the json file "
      "'j', as material json could not be parsed!";
  MessageRecorder log;
  for (const auto& [type, text, message] : cases)
  {
    EXPECT_EQ(Load(type, text), 0u) << text;
    EXPECT_EQ(Messages(log), message + (type == Material ? after_material : ""));
  }
}

TEST_F(AssetLibrary, SaysWhatIsWrongWithTheFiles)
{
  folder.Write("array", "[]");
  folder.Write("cut", "{");
  // Opening a pipe that has no writer would block, and /dev/zero has no end. Both must be refused
  // when their size is asked for, before anything is read.
  mkfifo((folder / "pipe").c_str(), 0600);
  std::filesystem::create_symlink("/dev/zero", folder / "zero");
  std::filesystem::resize_file(folder.Write("huge", ""), FileUtil::MAX_TEXT_FILE_SIZE + 1);
  const auto shader_files = [](const char* metadata, const char* vertex, const char* pixel)
  {
    return AssetFileMap{{"metadata", metadata}, {"vertex_shader", vertex}, {"pixel_shader", pixel}};
  };

  // Error 2 is Linux's code for a missing file and 95 its code for an unsupported operation. The
  // shader cases break several files at once to fix the order: vertex source, pixel source, then
  // JSON. "cut" can stand in for a source because only the JSON parser objects to its content.
  const std::tuple<Type, AssetFileMap, std::string> cases[] = {
      {RawTexture, {}, "error - raw texture expected to have one or two files mapped!"},
      {Texture, {{"Texture", "t.png"}}, "expected to have a texture entry mapped!"},
      {Texture,
       {{"texture", "t.png"}, {"metadata", "gone"}},
       "error - failed to get texture metadata file size with error 'generic:2'!"},
      {Texture,
       {{"texture", "t.png"}, {"metadata", "array"}},
       "error -  failed to load the json file 'array', due to root not being an object!"},
      {Shader, {}, "expected to have three files mapped!"},
      {Shader,
       {{"metadata", ""}, {"vertex_shader", ""}, {"pixel", ""}},
       "expected to have a pixel shader entry mapped!"},
      {Shader, shader_files("cut", "pipe", "zero"),
       "error - failed to get vertex shader source file size with error 'generic:95'!"},
      {Shader, shader_files("cut", "cut", "zero"),
       "error - failed to get pixel shader source file size with error 'generic:95'!"},
      {Shader, shader_files("cut", "cut", "huge"),
       "error -  failed to load the pixel shader file 'huge',"},
      {Shader, shader_files("cut", "cut", "cut"),
       "error -  failed to load the json file 'cut', due to parse error: syntax error"},
      {Material, {{"a", ""}, {"b", ""}}, "error - material expected to have one file mapped!"},
      {Material,
       {{"", "pipe"}},
       "error - failed to get material file size with error 'generic:95'!"},
      {Material,
       {{"", "cut"}},
       "error -  material failed to load the json file 'cut', due to parse error: syntax error"},
      {Material,
       {{"", "array"}},
       "error - material failed to load the json file 'array', due to root not being an object!"},
      {Mesh, {{"mesh", ""}}, "expected to have two files mapped!"},
      {Mesh, {{"mesh", ""}, {"meta", ""}}, "expected to have a metadata entry mapped!"},
      {Mesh,
       {{"mesh", "zero"}, {"metadata", "cut"}},
       "error - failed to get mesh file size with error 'generic:95'!"},
  };
  MessageRecorder log;
  for (const auto& [type, files, message] : cases)
  {
    EXPECT_EQ(LoadFiles(type, files), 0u) << message;
    // Only the start is compared, since some messages go on with details such as the parser's own
    // wording.
    EXPECT_THAT(Messages(log), StartsWith("Asset 'id' " + message));
  }
}

TEST_F(AssetLibrary, SurvivesRandomDamage)
{
  const std::pair<Type, std::string> sound_files[] = {{Material, SOUND_MATERIAL},
                                                      {Shader, SOUND_SHADER},
                                                      {Texture, SOUND_TEXTURE},
                                                      {Mesh, SOUND_MAPPING}};
  // A fixed seed, so that a failing round can be repeated.
  std::mt19937 random(17);

  int accepted = 0;
  for (int round = 0; round < 2000; ++round)
  {
    // A copy, so the sound text stays whole for later rounds. Each of the four types gets 500
    // rounds, and for a mesh the binary file is damaged as well as the JSON.
    auto [type, text] = sound_files[round % std::size(sound_files)];
    if (type == Mesh)
      folder.Write("m.mesh", WithRandomDamage(SoundMesh(), random));
    accepted += Load(type, WithRandomJsonDamage(text, random)) != 0;
  }
  // Getting here without a crash is the main result. The count shows that the damage is mild
  // enough for some files to get all the way through the loaders.
  EXPECT_GT(accepted, 100);
}
