#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <random>

#include "VideoCommon/ShaderGen/HostShaderFlags.h"
#include "VideoCommon/ShaderGen/PixelShaderUid.h"
#include "VideoCommon/ShaderGen/VertexShaderUid.h"

/// UIDs of random bits, the same for a seed on every machine.
class RandomUids
{
public:
  explicit RandomUids(u32 seed) : m_engine(seed) {}

  u32 Below(u32 end) { return m_engine() % end; }

  /// Any bits at all but for the count of texgens.
  template <typename Record>
  Record Wild()
  {
    std::array<u32, sizeof(Record) / 4> words;
    std::ranges::generate(words, std::ref(m_engine));
    Record uid = std::bit_cast<Record>(words);
    uid.texgen_count = Below(9);
    return uid;
  }

  /// Without the values that the hardware has no meaning for.
  vertex_shader_uid_data Vertex()
  {
    auto uid = Wild<vertex_shader_uid_data>();
    uid.vs_expand = VertexExpansion(Below(3));
    for (auto& texgen : uid.texMtxInfo)
    {
      texgen.sourcerow = SourceRow(Below(13));
      if (texgen.sourcerow == SourceRow::Colors)
        texgen.texgentype = Below(2) ? TexGenType::Color0 : TexGenType::Color1;
    }
    Tame(uid.lighting_channels);
    return uid;
  }

  pixel_shader_uid_data Pixel()
  {
    auto uid = Wild<pixel_shader_uid_data>();
    uid.alpha_precheck = AlphaTestResult(Below(3));
    uid.depth_test_mode = DepthTestMode(Below(6));
    uid.per_pixel_depth &= uid.depth_test_mode != DepthTestMode::ForcedEarly;
    uid.shader_blend &= Below(2);
    uid.logic_op_emulated &= Below(2);
    // No host has both integer outputs and framebuffer fetch.
    uid.integer_output &= !uid.shader_blend && !uid.logic_op_emulated &&
                          uid.depth_test_mode != DepthTestMode::EarlyWithFramebufferFetch;
    uid.no_dual_source_blend |= uid.shader_blend;
    uid.indirect_stage_count = Below(5);
    uid.indirect_stages_used = 0;
    for (auto& stage : uid.stages)
    {
      if (stage.ras_channel > RasColorChan::Color1 && stage.ras_channel < RasColorChan::AlphaBump)
        stage.ras_channel = RasColorChan::Color0;
      TevStageIndirect indirect = stage.Indirect();
      const bool may_use_coordinate =
          indirect.matrix_index != 0 && stage.texcoord < uid.texgen_count;
      indirect.matrix_id = IndMtxId(may_use_coordinate ? Below(3) : 0);
      stage.indirect_op = indirect.hex;
      uid.indirect_stages_used |= indirect.IsActive() << indirect.indirect_stage;
    }
    Tame(uid.lighting_channels);
    return uid;
  }

  /// Every second set is the opposite of the one before, so any two meet each flag both ways.
  HostShaderFlags Host()
  {
    m_host_bits = ++m_hosts % 2 ? u32(m_engine()) : ~m_host_bits;
    return HostShaderFlags::FromBits(m_host_bits & 0x3FFFFFFF);
  }

private:
  void Tame(lighting_channels_uid_data& lighting)
  {
    lighting.diffuse_funcs = 0;
    for (u32 part = 0; part < 4; ++part)
      lighting.diffuse_funcs |= Below(3) << 2 * part;
  }

  std::mt19937 m_engine;
  u32 m_hosts = 0;
  u32 m_host_bits = 0;
};
