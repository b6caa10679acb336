/*
 * Turns sampler states into GL sampler objects and binds them to texture units. SetSamplerState
 * first compares the state's key with what the unit holds, then looks in the map, and creates an
 * object only for a key not seen before.
 */
#include "VideoBackends/OGL/SamplerObjectCache.h"

#include "VideoBackends/OGL/Driver/OGLConfig.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"

namespace OGL
{
namespace
{
// By mip_linear, then by min_linear.
constexpr GLint MIN_FILTERS[2][2] = {{GL_NEAREST_MIPMAP_NEAREST, GL_LINEAR_MIPMAP_NEAREST},
                                     {GL_NEAREST_MIPMAP_LINEAR, GL_LINEAR_MIPMAP_LINEAR}};
// Indexed by WrapMode; the fourth value repeats just as the second does.
constexpr GLint WRAP_MODES[] = {GL_CLAMP_TO_EDGE, GL_REPEAT, GL_MIRRORED_REPEAT, GL_REPEAT};

GLSampler CreateSampler(const SamplerState& state)
{
  GLSampler sampler = GLSampler::Generate();
  glSamplerParameteri(sampler, GL_TEXTURE_MIN_FILTER,
                      MIN_FILTERS[bool(state.mip_linear)][bool(state.min_linear)]);
  glSamplerParameteri(sampler, GL_TEXTURE_MAG_FILTER, state.mag_linear ? GL_LINEAR : GL_NEAREST);
  glSamplerParameteri(sampler, GL_TEXTURE_WRAP_S, WRAP_MODES[u32(WrapMode(state.wrap_u))]);
  glSamplerParameteri(sampler, GL_TEXTURE_WRAP_T, WRAP_MODES[u32(WrapMode(state.wrap_v))]);
  // Both limits are in sixteenths of a level, so 24 gives 1.5. The bias below is in steps of
  // 1/256.
  glSamplerParameterf(sampler, GL_TEXTURE_MIN_LOD, state.min_lod / 16.0f);
  glSamplerParameterf(sampler, GL_TEXTURE_MAX_LOD, state.max_lod / 16.0f);
  if (g_backend_info.supports_sampler_lod_bias)
    glSamplerParameterf(sampler, GL_TEXTURE_LOD_BIAS, state.lod_bias / 256.0f);
  // The field is an exponent: 4 gives 1 << 4 = 16. At 0 the object keeps GL's default of 1.
  if (state.anisotropy != 0 && g_ogl_config.bSupportsAnisotropicFiltering)
    glSamplerParameterf(sampler, GL_TEXTURE_MAX_ANISOTROPY_EXT, float(1 << state.anisotropy));
  return sampler;
}
}  // namespace

void SamplerObjectCache::SetSamplerState(u32 unit, const SamplerState& state)
{
  const u64 key = state.GetKey();
  Binding& active = m_active[unit];
  // The key alone can't tell an unused unit, whose key is 0 as well, from a bound state.
  if (active.sampler != 0 && active.key == key)
    return;

  // A new key inserts an empty object, which is filled at once. States with equal keys share it,
  // so the key must cover every field that CreateSampler reads.
  GLSampler& sampler = m_samplers[key];
  if (!sampler)
    sampler = CreateSampler(state);
  active = {key, sampler};
  glBindSampler(unit, sampler);
}

void SamplerObjectCache::Clear()
{
  m_samplers.clear();
  // Otherwise a matching key would skip the bind for an object that the map no longer holds.
  m_active = {};
}
}  // namespace OGL
