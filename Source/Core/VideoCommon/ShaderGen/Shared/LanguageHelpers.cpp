/*
 * Writes small helpers into a shader where the host or the API has no usable built-in, so that
 * generators can use one name everywhere, and raises the alert for a UID without a meaning.
 */
#include "VideoCommon/ShaderGen/Shared/LanguageHelpers.h"

#include "Common/Alert.h"

void WriteBitfieldExtractHelpers(ShaderCode& out, HostShaderFlags host)
{
  if (host.has_bitfield_ops)
    return;

  // Under another name, since a compiler that has the built-in may refuse a second definition.
  out.Append(R"(
#define bitfieldExtract pelorin_bitfield_extract

// Built in only from OpenGL 4.0 and ES 3.1 on. The HLSL compiler makes one instruction of each.
uint bitfieldExtract(uint val, int off, int size)
{
  return uint(val >> off) & uint((1 << size) - 1);
}

int bitfieldExtract(int val, int off, int size)
{
  return ((val << (32 - size - off)) >> (32 - size));
}

)");
}

void WriteIsNanHelper(ShaderCode& out, APIType api)
{
  // D3D gets a test of the bits: without the sign, infinity is exactly 0x7F800000, and a NaN such
  // as 0x7FC00000 is greater.
  if (api != APIType::D3D)
  {
    out.Append("#define pelorin_isnan(f) isnan(f)\n");
    return;
  }
  out.Append(R"(
// The HLSL compiler optimises isnan away.
bool pelorin_isnan(float f)
{
  return (floatBitsToInt(f) & 0x7FFFFFFF) > 0x7F800000;
}

)");
}

void AlertInvalidUid(const char* condition, const char* generator, std::source_location place)
{
  if (!Common::AlertAssertionFailure(condition, place.file_name(), int(place.line()), generator))
    Common::BreakIntoDebugger();
}
