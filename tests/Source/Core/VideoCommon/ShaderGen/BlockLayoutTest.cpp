/*
 * Checks that the blocks declared in generated shader texts lie in memory as the C++ structs that
 * fill them. Each text is compiled to SPIR-V, the named block is looked up by reflection, and its
 * map of member names to offsets is compared with one built from offsetof. Since whole maps are
 * compared, a member that is missing, renamed, added or shifted on either side fails the test. The
 * fixture keeps backend validation on while a test runs, because the lookup goes by name.
 */
#include <map>

#include <gmock/gmock.h>
#include <spirv_cross/spirv_cross.hpp>

#include "CompileAsVulkan.h"
#include "VideoCommon/Gfx/BackendValidation.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Registers/VertexComponents.h"
#include "VideoCommon/ShaderGen/Pixel/UberPixelShaderGen.h"
#include "VideoCommon/ShaderGen/Utility/DecodingShaders.h"
#include "VideoCommon/ShaderGen/Utility/EfbCopyToVramShaders.h"
#include "VideoCommon/ShaderGen/Utility/EncodingShader.h"
#include "VideoCommon/ShaderGen/Utility/UtilityShaders.h"
#include "VideoCommon/ShaderGen/Vertex/UberVertexShaderGen.h"
#include "VideoCommon/ShaderGen/Vertex/VertexShaderGen.h"

namespace
{
using enum ShaderStage;
using Offsets = std::map<std::string, u32>;

class BlockLayout : public testing::Test
{
protected:
  BlockLayout() { g_backend_info.api_type = APIType::Vulkan; }
  // The backend info is global, so it goes back to its defaults for whichever test runs next.
  ~BlockLayout() override { g_backend_info = {}; }

  // Names and offsets are looked up through type.self, which is the struct itself even when
  // type_id is an array of it. That lets the same code serve blocks and nested structs.
  static Offsets Members(const spirv_cross::Compiler& compiler, u32 type_id)
  {
    Offsets offsets;
    const spirv_cross::SPIRType& type = compiler.get_type(type_id);
    for (u32 i = 0; i < type.member_types.size(); ++i)
      offsets[compiler.get_member_name(type.self, i)] = compiler.type_struct_member_offset(type, i);
    return offsets;
  }

  /// Empty if the shader has no such block. With `nested`, the members of the struct that is the
  /// block's member of that index.
  static Offsets Reflect(ShaderStage stage, const std::string& text, std::string_view block,
                         std::optional<u32> nested = {})
  {
    // If the text doesn't compile, value() throws and the test fails here instead of reporting an
    // empty block.
    const spirv_cross::Compiler compiler(CompileAsVulkan(stage, text).value());
    const spirv_cross::ShaderResources resources = compiler.get_shader_resources();
    for (const auto* buffers : {&resources.uniform_buffers, &resources.storage_buffers})
    {
      for (const spirv_cross::Resource& buffer : *buffers)
      {
        if (buffer.name != block)
          continue;
        const spirv_cross::SPIRType& type = compiler.get_type(buffer.base_type_id);
        // The index in nested isn't checked, so it must be that of a struct, or an array of
        // structs, within the block. The offsets then count from the start of that struct, not of
        // the block.
        return Members(compiler, nested ? type.member_types[*nested] : buffer.base_type_id);
      }
    }
    return {};
  }

private:
  /// Names survive only with validation.
  struct Validation
  {
    // As a member this is constructed before the fixture's own constructor body and destroyed
    // after its destructor body, so validation covers the whole test. The destructor sets false,
    // whatever the flag was before.
    Validation() { g_backend_validation = true; }
    ~Validation() { g_backend_validation = false; }
  } m_validation;
};

// Makes one entry of Offsets from the struct that the name Block stands for at the point of use,
// so each scope must declare its own alias first. With Block as PSBlock, AT(color) becomes
// {"color", u32(offsetof(PSBlock, color))}. A member renamed in the struct alone stops compiling
// here.
#define AT(member)                        \
  {                                       \
#member, u32(offsetof(Block, member)) \
  }

TEST_F(BlockLayout, OfThePixelBlockIsThatOfItsStruct)
{
  using Block = PSBlock;
  // Default flags and a default uid are enough, since the block they produce is expected to hold
  // the full list of members below.
  const std::string text = UberShader::GenPixelShader(APIType::Vulkan, {}, {}).TakeBuffer();
  // clang-format off
  const Offsets expected{
      AT(color), AT(k), AT(alphaRef), AT(texdim), AT(czbias), AT(cindscale), AT(cindmtx),
      AT(cfogcolor), AT(cfogi), AT(cfogf), AT(cfogrange), AT(czslope), AT(cefbscale),
      AT(bpmem_genmode), AT(bpmem_alphaTest), AT(bpmem_fogParam3), AT(bpmem_fogRangeBase),
      AT(bpmem_dstalpha), AT(bpmem_ztex_op), AT(bpmem_late_ztest), AT(bpmem_rgba6_format),
      AT(bpmem_dither), AT(bpmem_bounding_box), AT(bpmem_pack1), AT(bpmem_pack2), AT(konstLookup),
      AT(blend_enable), AT(blend_src_factor), AT(blend_src_factor_alpha), AT(blend_dst_factor),
      AT(blend_dst_factor_alpha), AT(blend_subtract), AT(blend_subtract_alpha), AT(logic_op_enable),
      AT(logic_op_mode), AT(time_ms)};
  // clang-format on
  EXPECT_EQ(Reflect(Pixel, text, "PSBlock"), expected);
}

TEST_F(BlockLayout, OfTheVertexAndGeometryBlocksIsThatOfTheirStructs)
{
  // With line and point expansion on, the vertex shader declares GSBlock beside VSBlock, so one
  // text serves all three checks.
  const std::string text =
      UberShader::GenVertexShader(APIType::Vulkan, {.vs_line_point_expand = true}, {}).TakeBuffer();
  {
    using Block = VSBlock;
    // clang-format off
    const Offsets expected{
        AT(components), AT(xfmem_dualTexInfo), AT(xfmem_numColorChans), AT(missing_color_hex),
        AT(missing_color_value), AT(cpnmtx), AT(cproj), AT(cmtrl), AT(clights), AT(ctexmtx),
        AT(ctrmtx), AT(cnmtx), AT(cpostmtx), AT(cpixelcenter), AT(cviewport), AT(xfmem_pack1),
        AT(cnormal), AT(ctangent), AT(cbinormal), AT(vertex_stride), AT(vertex_offset_rawnormal),
        AT(vertex_offset_rawtangent), AT(vertex_offset_rawbinormal), AT(vertex_offset_rawpos),
        AT(vertex_offset_posmtx), AT(vertex_offset_rawcolor0), AT(vertex_offset_rawcolor1),
        AT(vertex_offset_rawtex)};
    // clang-format on
    EXPECT_EQ(Reflect(Vertex, text, "VSBlock"), expected);
  }
  {
    using Block = VSBlock::Light;
    // Counted from 0 in the list above, clights is member 8 of VSBlock. Inserting a member before
    // it shifts this index.
    EXPECT_EQ(Reflect(Vertex, text, "VSBlock", 8),
              (Offsets{AT(color), AT(cosatt), AT(distatt), AT(pos), AT(dir)}));
  }
  {
    using Block = GSBlock;
    EXPECT_EQ(Reflect(Vertex, text, "GSBlock"),
              (Offsets{AT(cstereo), AT(clinept), AT(ctexoffset), AT(vs_expand)}));
  }
}

TEST_F(BlockLayout, OfTheUtilityBlocksIsThatOfTheirStructs)
{
  constexpr APIType api = APIType::Vulkan;
  {
    using Block = EfbCopyToRamUniforms;
    // The parentheses round Offsets keep the preprocessor from splitting the macro's arguments at
    // the commas between the braces.
    EXPECT_EQ(
        Reflect(Pixel, GenerateEncodingShader({}, api), "PSBlock"),
        (Offsets{AT(position), AT(y_scale), AT(gamma_rcp), AT(clamp_tb), AT(filter_coefficients)}));
  }
  {
    using Block = EfbCopyToVramUniforms;
    EXPECT_EQ(Reflect(Pixel, GenerateEfbCopyToVramPixelShader(api, {}).TakeBuffer(), "PSBlock"),
              (Offsets{AT(src_offset), AT(src_size), AT(filter_coefficients), AT(gamma_rcp),
                       AT(clamp_tb), AT(pixel_height)}));
  }
  {
    using Block = TextureDecodingUniforms;
    EXPECT_EQ(Reflect(Compute, GenerateDecodingShader(TextureFormat::I8, {}, api), "UBO"),
              (Offsets{AT(u_dst_size), AT(u_src_size), AT(u_src_offset), AT(u_src_row_stride),
                       AT(u_palette_offset)}));
  }
  {
    using Block = PaletteConversionUniforms;
    EXPECT_EQ(Reflect(Pixel, GeneratePaletteConversionPixelShader({}, api), "PSBlock"),
              (Offsets{AT(multiplier), AT(texel_buffer_offset)}));
  }
  {
    using Block = ClearUniforms;
    // Vertex shaders of the utility kind call their uniform block PSBlock as well.
    EXPECT_EQ(Reflect(Vertex, GenerateClearVertexShader(), "PSBlock"),
              (Offsets{AT(clear_color), AT(clear_depth)}));
  }
  {
    using Block = TextureCopyUniforms;
    EXPECT_EQ(Reflect(Vertex, GenerateTextureCopyVertexShader(), "PSBlock"),
              (Offsets{AT(src_offset), AT(src_size)}));
  }
  {
    using Block = ImGuiUniforms;
    EXPECT_EQ(Reflect(Vertex, GenerateImGuiVertexShader(), "PSBlock"),
              (Offsets{AT(u_rcp_viewport_size_mul2)}));
  }
}

TEST_F(BlockLayout, OfAnExpandedVertexIsThatOfTheVertexBuffer)
{
  vertex_shader_uid_data uid{};
  uid.vs_expand = VertexExpansion::Line;
  // Everything is packed without gaps. The index takes 4 bytes and the position, two floats as uid
  // leaves it, 8, so the normal starts at 12. Three vectors of 12 bytes lead to 48 and a colour of
  // 4 to 52. Coordinate 0 has three floats, at 52, 56 and 60, though only its matrix index is
  // present, and coordinate 1 follows at 64.
  uid.components = VB_HAS_POSMTXIDX | VB_HAS_NORMAL | VB_HAS_TANGENT | VB_HAS_BINORMAL |
                   VB_HAS_COL1 | VB_HAS_TEXMTXIDX0 | VB_HAS_UV0 << 1;
  uid.texcoord_components = 3 | 1 << 2;

  const std::string text = GenerateVertexShaderCode(APIType::Vulkan, {}, uid).TakeBuffer();
  // Member 0 of the buffer is the vertex struct. Only a subset is asked for, so the struct may
  // have members that aren't listed.
  EXPECT_THAT(Reflect(Vertex, text, "InputBuffer", 0),
              testing::IsSupersetOf(Offsets{{"posmtx", 0},
                                            {"pos0", 4},
                                            {"normal0", 12},
                                            {"tangent0", 24},
                                            {"binormal0", 36},
                                            {"color1", 48},
                                            {"tex0_2", 60},
                                            {"tex1_0", 64}}));
}

TEST_F(BlockLayout, HasABoundingBoxOnlyWhereItIsWantedAndPossible)
{
  for (const auto& [wanted, possible] : {std::pair{true, true}, {true, false}, {false, true}})
  {
    const HostShaderFlags host{.bounding_box = wanted, .has_bounding_box = possible};
    const std::string text = UberShader::GenPixelShader(APIType::Vulkan, host, {}).TakeBuffer();
    // Reflect returns an empty map if there is no such block, so a map with entries means that the
    // shader declares it.
    EXPECT_EQ(!Reflect(Pixel, text, "BBox").empty(), wanted && possible);
  }
}
}  // namespace
