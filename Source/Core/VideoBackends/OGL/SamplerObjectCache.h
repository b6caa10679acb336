#pragma once

#include <array>
#include <map>

#include "Common/Memory/GlobalOwner.h"
#include "VideoBackends/OGL/GLObject.h"
#include "VideoCommon/Gfx/RenderState.h"

namespace OGL
{
/// The units that shaders sample.
constexpr u32 TEXTURE_UNIT_COUNT = 16;

/// One sampler object for each state that has been asked for. Video thread only.
class SamplerObjectCache
{
public:
  void SetSamplerState(u32 unit, const SamplerState& state);
  void Clear();

private:
  struct Binding
  {
    u64 key = 0;
    GLuint sampler = 0;  // 0: none yet
  };

  std::map<u64, GLSampler> m_samplers;
  std::array<Binding, TEXTURE_UNIT_COUNT> m_active;
};

/// Null while the backend doesn't run.
inline Common::GlobalOwner<SamplerObjectCache> g_sampler_objects;
}  // namespace OGL
