/*
 * Checks the text that the disassembler makes, the line and address tables and code marks that
 * loading produces, and the dump files. `DSPDump` sends the dumps to a temporary folder and
 * switches them on, so `Load` writes them as a side effect. The same mail program serves the
 * analysis and the dump test, and its full listing in the latter explains the addresses used in
 * the former.
 */
#include <fmt/core.h>

#include "Common/Config/Layers.h"
#include "Common/Files/FileUtil.h"
#include "Common/Files/UserPaths.h"
#include "Core/Config/MainSettings.h"
#include "Core/DSP/DSPDisassembler.h"
#include "Core/HW/DSPLLE/DSPSymbols.h"
#include "Source/Core/Core/DSP/Programs.h"
#include "Source/Core/Core/DSP/TestDSP.h"
#include "TemporaryFolder.h"

using namespace DSP;

namespace
{
class DSPDump : public testing::Test, public TestDSP
{
protected:
  // By the time this body runs, the DSP and the folder exist, but no code is loaded yet, so the
  // first `Load` already finds the setting.
  DSPDump()
  {
    FileUtil::SetUserDirectory(folder.Path().string());
    Config::SetOnLayer(Config::LayerKind::CurrentRun, MainSettings::DumpUCode, true);
  }
  // Both settings are global and would reach later tests. They are undone here, before the folder
  // member is destroyed.
  ~DSPDump() override
  {
    Config::SetOnLayer(Config::LayerKind::CurrentRun, MainSettings::DumpUCode, false);
    FileUtil::SetUserDirectory("");
  }

  std::string PathOfDump(const char* extension) const
  {
    // The name contains the hash of the loaded code, so the path is right only after `Load` and
    // changes with the program.
    return folder / fmt::format("Dump/DSP/DSP_UC_{:08X}.{}", g_dsp.iram_crc, extension);
  }

  TemporaryFolder folder;
};
}  // namespace

TEST(DSPDisassembler, ShowsEachKindOfWord)
{
  // With these options the text has no addresses or raw words, prints names in capitals and
  // registers as numbers, and joins an extension with a dot: `ADD.MV` instead of `add'mv`.
  constexpr DisasmOptions BARE = {true, false, false, false, false, '.', false};
  const struct
  {
    std::vector<u16> words;
    const char* text;
    DisasmOptions options = {};
    // An unknown word still succeeds and is listed as `cw`. Failure is for an instruction whose
    // second word is missing and for code that 16 bits can't address.
    bool success = true;
  } cases[] = {
      {{}, ""},
      {{0x4C12}, "0000 4c12      add'mv      $ACC0, $ACC1 : $AX0.L, $AC0.M\n"},
      {{0x80C3}, "0000 80c3      nx'ldax     : $AX0, @$AR0\n"},
      {{0x3080}, "0000 3080      xorc        $AC0.M, $AC1.M\n"},
      {{0xB8F1}, "0000 b8f1      mulx'ld     $AX0.H, $AX1.H : $AX0.H, $AX1.H, @$AR1\n"},
      {{0x0E80}, "0000 0e80      lris        $AC0.M, #0x80\n"},
      {{0x1478}, "0000 1478      lsr         $ACC0, #-8\n"},
      {{0x0020}, "0000 0020      cw          0x0020\t\t; *** UNKNOWN OPCODE ***\n"},
      {{0x02DF, 0x02D5, 0x1708, 0x172F}, "RET\t\nRETZ\t\nJMPRX8\t$0\nJMPR\t$1\n", BARE},
      {{0x16FC, 0x0001, 0x4C12}, "SI\t@0xfffc, #0x0001\nADD.MV\t$32, $33 : $24, $30\n", BARE},
      {{0x0080}, "0000 0080 ???? ; Insufficient data for large immediate\n", {}, false},
      {std::vector<u16>(0x10000), "; code too large for 16-bit addressing\n", {}, false},
  };
  for (const auto& c : cases)
  {
    std::string text;
    EXPECT_EQ(DSPDisassembler(c.options).DisassembleWords(c.words, text), c.success) << c.text;
    EXPECT_EQ(text, c.text);
  }
}

TEST(DSPAnalysis, ListsAndMarksLoadedCode)
{
  TestDSP t;
  t.Load(MAIL_PROGRAM);

  const DSPSymbols& symbols = *t.dsp.GetCore().symbols;
  EXPECT_EQ(symbols.GetLineOfAddress(0x0005), 3u);
  EXPECT_EQ(symbols.GetLineOfAddress(0x0006), std::nullopt);
  EXPECT_EQ(symbols.GetAddressOfLine(3), 0x0005);
  // The lines of the ROM follow those of the RAM, so the last one belongs to the last ROM address.
  // In the ROM's text the addresses start from 0 again, and 0x8003 shows as 0003.
  EXPECT_EQ(symbols.GetAddressOfLine(u32(symbols.GetLines().size()) - 1), 0x8FFF);
  EXPECT_EQ(symbols.GetLines().at(symbols.GetLineOfAddress(0x8003).value()),
            "0003 0000      nop         ");

  using namespace CodeFlag;
  // 0x02 begins the loop that waits for mail, and 0x04 is only the immediate of the instruction
  // before it. The outer loop runs from 0x15 to 0x19 and the inner one from 0x17 to 0x18.
  const std::pair<u16, u8> marks[] = {
      {0x02, InstructionStart | IdleSkip},
      {0x03, InstructionStart | CheckAfter},
      {0x04, 0},
      {0x15, InstructionStart | LoopStart | CheckAfter},
      {0x17, InstructionStart | LoopStart},
      {0x18, InstructionStart | LoopEnd},
      {0x19, InstructionStart | LoopEnd | CheckAfter},
  };
  for (const auto& [address, flags] : marks)
    EXPECT_EQ(t.dsp.GetCore().code_flags[address], flags) << address;
}

TEST_F(DSPDump, HoldsTheCodeAndItsListing)
{
  Load(MAIL_PROGRAM);
  std::string binary, listing;
  ASSERT_TRUE(FileUtil::LoadFileContents(PathOfDump("bin"), &binary));
  ASSERT_TRUE(FileUtil::LoadFileContents(PathOfDump("txt"), &listing));
  EXPECT_EQ(binary.size(), sizeof(MAIL_PROGRAM));
  // Words are dumped with the high byte first, here the second and third word. The explicit length
  // keeps the leading zero byte from ending the string.
  EXPECT_EQ(binary.substr(2, 4), std::string("\x00\xFF\x26\xFE", 4));
  // Lines without operands end in blanks, which the ordinary literals keep in sight before the
  // `\n`.
  EXPECT_EQ(listing, R"(0000 0092 00ff lri         $CR, #0x00ff
0002 26fe      lrs         $AC0.M, @CMBH
0003 02c0 8000 andcf       $AC0.M, #0x8000
0005 029c 0002 jlnz        0x0002
0007 27ff      lrs         $AC1.M, @CMBL
0008 2fcf      srs         @DSMAL, $AC1.M
0009 16ce 0000 si          @DSMAH, #0x0000
000b 16c9 0000 si          @DSCR, #0x0000
000d 16cd 0000 si          @DSPA, #0x0000
000f 16cb 0010 si          @DSBL, #0x0010
0011 0080 0000 lri         $AR0, #0x0000
0013 8100      clr         $ACC0
0014 1918      lrri        $AX0.L, @$AR0
0015 1102 0019 bloopi      #0x02, 0x0019
0017 1004      loopi       #0x04
0018 7040      addaxl'l    $ACC0, $AX0.L : $AX0.L, @$AR0
)"
                     "0019 0000      nop         \n"
                     R"(001a 2efc      srs         @DMBH, $AC0.M
001b 2cfd      srs         @DMBL, $AC0.L
001c 16fb 0001 si          @DIRQ, #0x0001
)"
                     "001e 0021      halt        \n");
}

TEST_F(DSPDump, ThatFailsDoesNotStopTheProgram)
{
  std::filesystem::remove_all(folder / "Dump");
  // With a file of that name in the way, the folder for the dumps can't be created.
  folder.Write("Dump", "a file in the folder's place");
  Load(Assemble("inc ACC0; halt"));
  // The exact match also demands that there is no second alert for the listing.
  EXPECT_EQ(TakeAlerts(), fmt::format("Can't dump UCode to file '{}'!!\n", PathOfDump("bin")));
  RunToHalt();
  EXPECT_EQ(g_dsp.AccLong(0), 1);
}
