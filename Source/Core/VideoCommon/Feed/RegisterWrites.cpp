/*
 * Stores the guest's writes to the BP, XF and CP registers and to texture memory, and tells
 * whatever keeps values derived from them. A register write is compared with the stored value
 * first, and one that changes nothing usually ends there, so the pending batch can go on growing.
 * Otherwise the batch is drawn with the old values, the new one is stored, and the dependants are
 * told. That order matters: some of them recompute at once from the registers, while others only
 * get a flag for later.
 */
#include "VideoCommon/Feed/RegisterWrites.h"

#include <algorithm>

#include "Common/Log.h"
#include "Core/System.h"
#include "VideoCommon/Draw/GeometryShaderManager.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Draw/XFStateTracker.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Overlay/Statistics.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Registers/CPMemory.h"
#include "VideoCommon/Registers/TextureMemory.h"
#include "VideoCommon/Registers/XFMemory.h"
#include "VideoCommon/Textures/TextureCacheBase.h"
#include "VideoCommon/Textures/TextureMemoryState.h"

namespace
{
/// What keeps values that are derived from registers. The shader UIDs are built anew for each draw.
struct Dependants
{
  // This has to stay the first member, because the initialisers of the others use it. An empty
  // `{}` at a call is enough to collect them all.
  Core::System& system = Core::System::GetInstance();
  PixelShaderManager& pixel = system.GetPixelShaderManager();
  GeometryShaderManager& geometry = system.GetGeometryShaderManager();
  XFStateTracker& tracker = system.GetXFStateTracker();
};

/// Some registers are commands: a write counts even when it changes nothing.
void ObeyCommand(u8 reg)
{
  // Runs before the written value is stored, so the flushes here still draw with the old
  // registers.
  switch (reg)
  {
    case BP_DRAW_DONE:
    case BP_TOKEN:
    case BP_TOKEN_INTERRUPT:
      // The guest may now change what was drawn with, and read what was copied.
      g_vertex_manager->Flush();
      // Follows the flush, so that copies are completed only after the drawing that was pending.
      g_texture_cache->FlushPendingEFBCopies();
      break;
    case BP_INVALIDATE_TEXTURES:
      // The pending vertices were sent while the old textures were valid, and must be drawn before
      // these are given up.
      g_vertex_manager->Flush();
      TextureMemoryState::InvalidateAll();
      break;
  }
}

void OnTextureUnitChanged(u8 reg)
{
  // Units 0 to 3 and 4 to 7 lie in two banks 0x20 apart, and within a bank the low two bits choose
  // the unit. Offset 0x25 from the base is bank 1, and so unit 4 + 1 = 5. This relies on the base
  // being a multiple of 4.
  const u32 bank = (reg - BP_TEX_MODE0) / 0x20;
  TextureMemoryState::OnUnitChanged(4 * bank + reg % 4);
}

/// The registers that come in arrays.
void OnBPArrayChanged(u8 reg, const Dependants& to)
{
  u32 index = 0;
  // One comparison checks both bounds: for a register below `first` the unsigned subtraction wraps
  // round to a huge number. On a match `index` is left as the place within that array; a failed
  // try overwrites it too, so it means something only inside the matching branch.
  const auto among = [&](u32 first, u32 count)
  {
    index = reg - first;
    return index < count;
  };

  // Where several registers make up one item, a division finds the item: the 9 words are 3
  // matrices, so index 5 belongs to matrix 1.
  if (among(BP_INDIRECT_MATRICES, 9))
    to.pixel.UpdateIndirectMatrix(index / 3);
  else if (among(BP_TEV_INDIRECT, 16))
    to.pixel.indirect_changed = true;
  else if (among(BP_INDIRECT_SCALES, 2))
    to.pixel.UpdateIndirectScale(index);
  else if (among(BP_TEV_ORDERS, 8))
    to.pixel.UpdateTevOrder(index);
  else if (among(BP_TEXCOORD_SCALES, 16))
  {
    // The same registers also feed the constants for lines and points, so both managers must hear
    // of them.
    to.pixel.UpdateTexCoordScale(index / 2);
    to.geometry.UpdateLinesAndPoints();
  }
  else if (among(BP_TEX_MODE0, 28) || among(TextureUnitRegister(BP_TEX_MODE0, 4), 28))
    OnTextureUnitChanged(reg);
  else if (among(BP_TEV_COMBINERS, 32))
    to.pixel.UpdateCombiners(index / 2);
  else if (among(BP_TEV_COLORS, 8))
    to.pixel.UpdateTevColor(index);
  else if (among(BP_FOG_RANGE, 6))
  {
    // The base is recomputed now, the rest of the fog range is only marked.
    to.pixel.UpdateFogRangeBase();
    to.pixel.fog_range_changed = true;
  }
  else if (among(BP_FOG_A, 4))
    to.pixel.UpdateFogParameters();
  else if (among(BP_KONST_SELECT, 8))
    to.pixel.UpdateKonstSelect(index);
}

void OnBPChanged(u8 reg, const Dependants& to)
{
  // Expects the new value to be in `bpmem` already, since the update methods take no value. A
  // register that neither this switch nor the array lookup knows has no effect here.
  switch (reg)
  {
    case BP_GEN_MODE:
      to.pixel.UpdateGenMode();
      g_vertex_manager->SetRasterizationStateChanged();
      break;
    case BP_SCISSOR_TOP_LEFT:
    case BP_SCISSOR_BOTTOM_RIGHT:
    case BP_SCISSOR_OFFSET:
      to.tracker.viewport_changed = true;
      break;
    case BP_LINE_POINT_SIZE:
      to.geometry.UpdateLinesAndPoints();
      break;
    case BP_INDIRECT_REFERENCE:
      to.pixel.indirect_changed = true;
      break;
    case BP_DEPTH_MODE:
      to.pixel.UpdateAlphaTest();
      g_vertex_manager->SetDepthStateChanged();
      break;
    case BP_PE_CONTROL:
      // This register affects all that the blending registers do, and so continues into their case
      // after its own updates.
      to.pixel.UpdateDepthTestTiming();
      to.tracker.viewport_changed = true;  // it has a say in who applies the depth range
      [[fallthrough]];
    case BP_BLEND_MODE:
    case BP_CONSTANT_ALPHA:
    case BP_ALPHA_TEST:
      to.pixel.UpdateAlphaTest();
      to.pixel.UpdateBlending();
      g_vertex_manager->SetBlendingStateChanged();
      break;
    case BP_FOG_COLOR:
      to.pixel.UpdateFogColor();
      break;
    case BP_DEPTH_TEXTURE_BIAS:
      to.pixel.UpdateDepthTextureBias();
      break;
    case BP_DEPTH_TEXTURE_MODE:
      to.pixel.UpdateDepthTexture();
      to.tracker.viewport_changed = true;  // it has a say in who applies the depth range
      break;
    default:
      OnBPArrayChanged(reg, to);
  }
}

/// The words from `begin` up to `end` are new.
void OnXFChanged(u32 begin, u32 end, const Dependants& to)
{
  XFStateTracker& tracker = to.tracker;
  // Both ranges exclude their end, so ranges that merely meet don't touch.
  const auto touches = [=](u32 first, u32 last) { return begin < last && first < end; };
  // Adds the overlap to the range, counted from the start of the area. A write of 0x10 to 0x30
  // into an area from 0x20 to 0x40 includes 0 to 0x10.
  const auto widen = [=](XFStateTracker::Range& range, u32 area, u32 area_end)
  {
    if (touches(area, area_end))
      range.Include(s32(std::max(begin, area) - area), s32(std::min(end, area_end) - area));
  };

  widen(tracker.transform_matrices, XF_POSITION_MATRICES, XF_POSITION_MATRICES_END);
  widen(tracker.normal_matrices, XF_NORMAL_MATRICES, XF_NORMAL_MATRICES_END);
  widen(tracker.post_transform_matrices, XF_POST_MATRICES, XF_POST_MATRICES_END);
  widen(tracker.lights, XF_LIGHTS, XF_LIGHTS_END);

  // A selected matrix may reach past the end of its area.
  if (touches(XF_POSITION_MATRICES, XF_NORMAL_MATRICES))
    tracker.texture_matrices_changed = {true, true};
  // Flags are only ever raised here, never lowered, so that a mark left by an earlier write
  // survives one that touches something else.
  tracker.position_matrix_changed |= touches(XF_POSITION_MATRICES, XF_POST_MATRICES);

  // One bit for each colour word, counted from the first ambient colour, so that only the written
  // colours are marked.
  for (u32 i = 0; i < tracker.materials_changed.size(); ++i)
  {
    if (touches(XF_AMBIENT_COLORS + i, XF_AMBIENT_COLORS + i + 1))
      tracker.materials_changed.set(i);
  }
  tracker.lighting_changed |=
      touches(XF_NUM_CHANNELS, XF_AMBIENT_COLORS) || touches(XF_COLOR_CHANNELS, XF_DUAL_TEXTURE);
  tracker.texture_matrix_info_changed |=
      touches(XF_DUAL_TEXTURE, XF_DUAL_TEXTURE + 1) || touches(XF_TEX_MATRIX_INFO, XF_END);

  if (touches(XF_VIEWPORT, XF_PROJECTION))
  {
    // Three users keep a flag of their own, and the fog range is marked along with the viewport.
    tracker.viewport_changed = to.geometry.viewport_changed = true;
    to.pixel.viewport_changed = to.pixel.fog_range_changed = true;
  }
  if (touches(XF_PROJECTION, XF_PROJECTION_TYPE + 1))
    tracker.projection_changed = to.geometry.projection_changed = true;
}

/// Null for a register that doesn't exist.
u32* FindCPRegister(u8 reg)
{
  // The high four bits of the number choose the kind of register and the low four one of its kind.
  // There are fewer attribute groups than the 16 possible indices, hence the null group. Kinds
  // with a single register accept index 0 alone.
  const u32 index = reg & 0xF;
  AttributeGroup* const group = index < NUM_ATTRIBUTE_GROUPS ? &g_cp_state.groups[index] : nullptr;
  switch (reg & 0xF0)
  {
    case CP_MATRIX_INDEX_A:
      return index == 0 ? &g_cp_state.matrix_index_a : nullptr;
    case CP_MATRIX_INDEX_B:
      return index == 0 ? &g_cp_state.matrix_index_b : nullptr;
    case CP_DESCRIPTOR_LOW:
      return index == 0 ? &g_cp_state.descriptor.low : nullptr;
    case CP_DESCRIPTOR_HIGH:
      return index == 0 ? &g_cp_state.descriptor.high : nullptr;
    case CP_GROUP_A:
      return group ? &group->a : nullptr;
    case CP_GROUP_B:
      return group ? &group->b : nullptr;
    case CP_GROUP_C:
      return group ? &group->c : nullptr;
    case CP_ARRAY_BASE:
      return &g_cp_state.array_bases[index];
    case CP_ARRAY_STRIDE:
      return &g_cp_state.array_strides[index];
    default:
      return nullptr;
  }
}
}  // namespace

void WriteBP(u8 reg, u32 value)
{
  ++g_video_statistics.bp_loads;
  const u32 old_value = bpmem.Word(reg);
  // Only the bits in the mask are taken from the new value. With 0x123456 stored and a mask of
  // 0x0000FF, writing 0xABCDEF gives 0x1234EF.
  const u32 new_value = (old_value & ~bpmem.write_mask) | (value & bpmem.write_mask);
  // A mask holds for one write: any other register sets it back to all bits. It must therefore be
  // used above before it changes here.
  bpmem.write_mask = reg == BP_WRITE_MASK ? new_value : BP_VALUE_MASK;
  // Comes before the comparison, because a command has to be obeyed even if its value is the same
  // as before.
  ObeyCommand(reg);
  if (reg == BP_WRITE_MASK || new_value == old_value)
    return;

  // The pending vertices were sent under the old value, so they are drawn before it is replaced.
  g_vertex_manager->Flush();
  bpmem.SetWord(reg, new_value);
  if (reg == BP_PE_CONTROL)
    g_framebuffer_manager->SetPixelFormat(bpmem.pe_control.pixel_format);
  OnBPChanged(reg, {});
}

void WriteXF(u32 address, std::span<const u32> words)
{
  ++g_video_statistics.xf_loads;
  // An address past the end leaves no room, where a plain subtraction would wrap round. What
  // doesn't fit is cut off, and the words before it are still written.
  const u32 room = address < XF_END ? XF_END - address : 0;
  if (words.size() > room)
  {
    LogError(LogType::Video, "A write of {} words to XF address {:#06x} leaves the transform unit",
             words.size(), address);
    words = words.first(room);
  }

  // A write may span several kinds of register, of which only the changed ones are told.
  u32 begin = 0, end = u32(words.size());
  // Unchanged words are trimmed from both ends only. If words 1 and 3 of five differ, `begin` is 1
  // and `end` is 4, and word 2 is stored and reported along with them. If none differ, the two
  // meet and no flush is needed.
  while (begin < end && words[begin] == xfmem.Word(address + begin))
    ++begin;
  while (begin < end && words[end - 1] == xfmem.Word(address + end - 1))
    --end;
  if (begin == end)
    return;

  g_vertex_manager->Flush();
  for (u32 i = begin; i < end; ++i)
    xfmem.SetWord(address + i, words[i]);
  OnXFChanged(address + begin, address + end, {});
}

void WriteCP(u8 reg, u32 value)
{
  ++g_video_statistics.cp_loads;
  // Points at the register itself, so one comparison and one assignment serve all kinds.
  u32* const word = FindCPRegister(reg);
  if (!word)
  {
    LogError(LogType::Video, "A write of {:#010x} to the unknown CP register {:#04x}", value, reg);
    return;
  }
  if (*word == value)
    return;

  g_vertex_manager->Flush();
  *word = value;

  XFStateTracker& tracker = Core::System::GetInstance().GetXFStateTracker();
  // The first index register selects the position matrix as well as the first group of texture
  // matrices, the second only the other group.
  if (reg == CP_MATRIX_INDEX_A)
    tracker.position_matrix_changed = tracker.texture_matrices_changed[0] = true;
  else if (reg == CP_MATRIX_INDEX_B)
    tracker.texture_matrices_changed[1] = true;
}

void WriteTextureMemory(u32 offset, std::span<const u8> bytes)
{
  // There is no comparison here: each load flushes and invalidates, even if the bytes are the
  // same.
  g_vertex_manager->Flush();
  // The source may hold the result of an EFB copy that is still pending, which has to be written
  // out before the bytes are read below.
  g_texture_cache->WritePendingCopiesTo(bytes);
  // `subspan` requires an offset within the memory. One past the end is moved to the end, which
  // leaves no room, and nothing is copied.
  const std::span<u8> room = std::span(g_texture_memory).subspan(std::min(offset, TMEM_SIZE));
  std::copy_n(bytes.begin(), std::min(bytes.size(), room.size()), room.begin());
  TextureMemoryState::InvalidateAll();
}

void MarkAllRegistersChanged()
{
  const Dependants dependants;
  // Calls the handlers directly and not `WriteBP`, so no command is obeyed and no value changes.
  // Nothing is flushed either; when `OutputFrame` leads here, it has already flushed the batch.
  for (u32 reg = 0; reg < BP_WRITE_MASK; ++reg)
    OnBPChanged(u8(reg), dependants);
  OnXFChanged(0, XF_END, dependants);
}
