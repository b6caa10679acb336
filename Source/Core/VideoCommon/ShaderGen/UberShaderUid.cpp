/*
 * Builds the keys of the uber shaders, either from the current registers or by walking through the
 * combinations that make sense, and describes them as text. Pixel keys from both sources still
 * need StripHostIrrelevantPixelUidBits to fit them to a host, which can make different keys equal.
 */
#include "VideoCommon/ShaderGen/UberShaderUid.h"

#include "VideoCommon/Gfx/DriverBugTable.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Registers/XFMemory.h"
#include "VideoCommon/ShaderGen/PixelShaderUid.h"

namespace UberShader
{
VertexShaderUid GetVertexShaderUid()
{
  VertexShaderUid uid;
  uid->texgen_count = xfmem.numTexGen.numTexGens;
  return uid;
}

PixelShaderUid GetPixelShaderUid()
{
  PixelShaderUid uid;
  uid->texgen_count = xfmem.numTexGen.numTexGens;
  // Only a forced early test sets the bit.
  uid->early_depth = GetDepthTestMode() == DepthTestMode::ForcedEarly;
  uid->per_pixel_depth = ShaderWritesDepth();
  uid->uint_output = bpmem.blend_mode.UsesLogicOp();
  return uid;
}

// With dual-source blending, no framebuffer fetch and the driver bug, `no_dual_source_blend` keeps
// the value it came with.
void StripHostIrrelevantPixelUidBits(APIType api, HostShaderFlags host, PixelShaderUid& uid)
{
  // A shader that can read the framebuffer blends by itself. Where the second output works it is
  // always written, and only a driver that mishandles it needs both kinds of shader.
  if (!host.has_dual_source_blend || host.has_framebuffer_fetch)
    uid->no_dual_source_blend = true;
  else if (!DriverBugTable::HasBug(DriverBugTable::Bug::BrokenDualSourceBlending))
    uid->no_dual_source_blend = false;

  // This can clear the bit but never set it.
  uid->uint_output &= api == APIType::D3D && host.has_logic_op;
}

void ForEachVertexShaderUid(const std::function<void(const VertexShaderUid&)>& callback)
{
  // One object serves all calls, so a callback that keeps a key has to copy it.
  VertexShaderUid uid;
  for (u32 texgens = 0; texgens <= MAX_TEXGENS; ++texgens)
  {
    uid->texgen_count = texgens;
    callback(uid);
  }
}

void ForEachPixelShaderUid(const std::function<void(const PixelShaderUid&)>& callback)
{
  PixelShaderUid uid;
  for (u32 texgens = 0; texgens <= MAX_TEXGENS; ++texgens)
  {
    // Each bit is one flag: 10 is 8 + 2, early depth with uint output. The values 12 to 15 set
    // both depth flags and are left out, since a forced early test ignores a depth that the shader
    // writes. Twelve keys remain for each texgen count.
    for (u32 switches = 0; switches < 16; ++switches)
    {
      uid->texgen_count = texgens;
      uid->early_depth = switches & 8;
      uid->per_pixel_depth = switches & 4;
      uid->uint_output = switches & 2;
      uid->no_dual_source_blend = switches & 1;
      if (!(uid->early_depth && uid->per_pixel_depth))
        callback(uid);
    }
  }
}
}  // namespace UberShader

fmt::format_context::iterator fmt::formatter<UberShader::vertex_ubershader_uid_data>::format(
    const UberShader::vertex_ubershader_uid_data& uid, format_context& context) const
{
  // The cast makes a copy, as fmt can't bind a reference to a bit-field.
  return fmt::format_to(context.out(), "Vertex UberShader for {} texgens", u32(uid.texgen_count));
}

fmt::format_context::iterator fmt::formatter<UberShader::pixel_ubershader_uid_data>::format(
    const UberShader::pixel_ubershader_uid_data& uid, format_context& context) const
{
  return fmt::format_to(context.out(), "Pixel UberShader for {} texgens{}{}{}{}",
                        u32(uid.texgen_count), uid.early_depth ? ", early-depth" : "",
                        uid.per_pixel_depth ? ", per-pixel depth" : "",
                        uid.uint_output ? ", uint output" : "",
                        uid.no_dual_source_blend ? ", no dual-source blending" : "");
}
