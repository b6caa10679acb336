/*
 * Checks when a texture unit counts as cached, merely valid or invalid. A test configures the
 * banks of its units, binds textures to them, finalizes the binds by a mask of units and then
 * reads the states as a string of letters. The state is shared by the whole process, so each run
 * begins with Init.
 */
#include "VideoCommon/Textures/TextureMemoryState.h"

#include <gtest/gtest.h>

#include "VideoCommon/Registers/BPMemory.h"

using namespace TextureMemoryState;

namespace
{
constexpr u32 KIB = 1024;

/// The even bank holds 32 KiB, the odd one 16.
void Configure(u32 unit, u32 even_base, u32 odd_base)
{
  bpmem.SetWord(TextureUnitRegister(BP_TEX_IMAGE1, unit), 3 << 18 | 3 << 15 | even_base / 32);
  bpmem.SetWord(TextureUnitRegister(BP_TEX_IMAGE2, unit), 2 << 18 | 3 << 15 | odd_base / 32);
  OnUnitChanged(unit);
}

char StateOf(u32 unit)
{
  return IsCached(unit) ? 'C' : IsValid(unit) ? 'V' : '-';
}
}  // namespace

TEST(TextureMemoryState, AUnitIsCachedWhileItsTextureFitsAndIsAlone)
{
  // Unit 1 has a small texture at `neighbour`, from an earlier draw.
  const struct
  {
    u32 size;
    bool mipmapped, wide;
    u32 odd_base, neighbour;
    // Unit 6 comes first, then unit 1. In the third case 4 KiB are bound, yet unit 1 at 31 KiB
    // loses its place, as the whole bank of 32 KiB counts. A wide texture needs its size in both
    // banks, so 17 KiB are too many for the odd one.
    const char* states;
  } cases[] = {
      {32 * KIB, false, false, 0, 32 * KIB, "CC"},
      {33 * KIB, false, false, 0, 32 * KIB, "VC"},
      {4 * KIB, false, false, 0, 31 * KIB, "VV"},
      {17 * KIB, false, true, 512 * KIB, 32 * KIB, "VC"},
      {16 * KIB, false, true, 512 * KIB, 528 * KIB, "CC"},
      {16 * KIB, false, true, 16 * KIB, 128 * KIB, "VC"},
      {16 * KIB, true, false, 512 * KIB, 32 * KIB, "VV"},
      {16 * KIB, true, false, 512 * KIB, 528 * KIB, "CC"},
      {16 * KIB, true, true, 512 * KIB, 528 * KIB, "VV"},
  };
  for (const auto& c : cases)
  {
    Init();
    Configure(1, c.neighbour, 0);
    Bind(1, 1, 1, false, false);
    Configure(6, 0, c.odd_base);
    Bind(6, 32, c.size / KIB, c.mipmapped, c.wide);
    FinalizeBinds(1 << 6);
    EXPECT_EQ((std::string{StateOf(6), StateOf(1)}), c.states) << "case " << &c - cases;
  }
}

TEST(TextureMemoryState, AnInvalidUnitStaysSoAndEvictsNothing)
{
  Init();
  for (const u32 unit : {0, 1, 2})
  {
    Configure(unit, 0, 0);
    Bind(unit, 1, 1, false, true);
  }
  InvalidateAll();
  Bind(0, 1, 1, false, false);
  Bind(2, 1, 1, false, false);
  // Comes after the bind, so unit 2 stays invalid although the mask below names it. Unit 1 isn't
  // bound again and stays invalid too.
  OnUnitChanged(2);
  FinalizeBinds(0b111);
  EXPECT_EQ((std::string{StateOf(0), StateOf(1), StateOf(2)}), "C--");
}
