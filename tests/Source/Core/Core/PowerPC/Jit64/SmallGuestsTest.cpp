/*
 * Runs short PowerPC programs in the interpreter and then in the recompiler, and expects the same
 * end from both. Each guest is assembled once, and each run puts that image into a new machine.
 * The run in the interpreter gives the reference text, and the recompiler has to reproduce it
 * under each entry of CONFIGURATIONS, which vary the MMU, the host CPU and the options. Apart from
 * that, r3 is compared with a number in the table after each run, so an error that both engines
 * share can be noticed too.
 */
#include <gmock/gmock.h>

#include "Common/CPUInfo.h"
#include "Core/PowerPC/Jit64/JitOptions.h"
#include "Source/Core/Core/PowerPC/Jit64/AssembledGuest.h"

namespace
{
// One program and what it must leave behind. The strings are literals, so copies of this struct
// can share the pointers.
struct SmallGuest
{
  // Becomes part of the test's name, so it must be unique and consist of letters and digits only,
  // as GoogleTest demands.
  const char* name;
  // Guests mostly count in r3 on their way, and a sum in the table shows the terms. In
  // RewritesItself each round adds 1 to the word of its own `addi r3, r3, 1`, whose immediate
  // stands in the low half, so the rounds add 1, 2 and 3. A stale copy of the instruction would
  // add 1 + 1 + 1. FindsItsOwnAddress adds up three link addresses, at 0x08, 0x10 and 0x18 from
  // the start: a `bltl` or `bltlrl` that isn't taken still writes LR.
  u32 r3;  // at its end
  // Assembler text in a raw string, so that `\frame` and `\@` reach the assembler as they stand;
  // the text itself can't contain a closing parenthesis directly followed by a quotation mark.
  // `stop` ends the run. What follows `vector` is the handler at that offset: 0x300 and 0x400 for
  // faults on data and instructions, 0x600 for alignment, 0x700 for traps and refused
  // instructions, 0x800 for floating point that is switched off, 0x900 for the decrementer and
  // 0xC00 for `sc`. A `trap` after a `bl` often marks a place to which the call must not return.
  const char* source;
  // Gives the reference run and all configurations the MMU. Without it the reference has none, and
  // the configurations that switch the MMU on must still come to the same end. Guests set it that
  // depend on pages they map and unmap, for example to take a fault and restart the access.
  bool needs_mmu = false;
};

// GoogleTest finds this by argument-dependent lookup, so it has to stay in the namespace of
// SmallGuest. Without it a failure would show the parameter as raw bytes.
void PrintTo(const SmallGuest& guest, std::ostream* out)
{
  *out << guest.name;
}

// The table goes from calls and interrupts through rewritten code, quantized transfers, page
// faults and remapping to the gather pipe and the ends of memory. Guests count on r3 being 0 at
// the start. Many pack one result per step into it. SeesMemoryAsItsMSRSays shifts r3 by four bits
// for each read, so 0x121212 tells that translation was on, off, on, off in the `sc` handler, on
// again, and off in the decrementer's. LooksAtBurstsThatItHasJustCompleted stores each value eight
// times and reads back the last word of each burst of 32 bytes, at 28, 60 and 92, hence 4 + 5 + 6.
const SmallGuest GUESTS[] = {
    {"LeavesDeepRecursionByAJump", 5001, R"(
        bl outer;  addi r3, r3, 1;  stop
      outer:
        mflr r10;  li r4, 5000;  mtctr r4
      deeper:
        addi r3, r3, 1;  bdz 1f;  bl deeper;  trap
      1:
        mtlr r10;  blr)"},

    {"CallsAMillionTimesWithoutReturn", 1000000, R"(
        li32 r4, 1000000;  mtctr r4
      again:
        bl 1f;  trap
      1:
        addi r3, r3, 1;  bdnz again;  stop)"},

    {"FindsItsOwnAddress", 3 * AssembledGuest::START + 0x08 + 0x10 + 0x18, R"(
        cmpwi r3, 0;  bltl .;  mflr r4
        bcl 20, 31, 1f
      1:
        mflr r5;  bltlrl;  mflr r6
        add r3, r4, r5;  add r3, r3, r6;  stop)"},

    {"ReturnsToAnAddressWithLowBits", 1, R"(
        bl 1f;  li r3, 1;  stop
      1:
        mflr r4;  ori r4, r4, 3;  mtlr r4;  blr)"},

    {"IsInterruptedInALoopOverCTR", 0x900, R"(
        li r4, 5000;  mtdec r4;  mfmsr r4;  ori r4, r4, 0x8000;  mtmsr r4
        li32 r4, 1f;  mtctr r4
      1:
        bctr
      vector 0x900
        li r3, 0x900;  mfsrr0 r5;  stop)"},

    {"IdlesUntilAnEvent", 7, R"(
        li r4, 20000;  mtdec r4;  mfmsr r4;  ori r4, r4, 0x8000;  mtmsr r4;  lis r5, DATA@h
      1:
        lwz r3, 0(r5);  cmpwi r3, 0;  beq 1b;  stop
      vector 0x900
        translate_data r6;  li r6, 7;  stw r6, 0(r5);  rfi)"},

    {"TakesAWaitingInterruptWhenItEnablesThem", 1, R"(
        li r4, 1;  mtdec r4;  li r4, 30000;  mtctr r4;  bdnz .
        li r3, 1;  mfmsr r4;  ori r4, r4, 0x8000;  mtmsr r4;  li r3, 2;  stop
      vector 0x900
        mfsrr0 r5;  stop)"},

    {"TakesAWaitingInterruptWhenItReturns", 1, R"(
        li r4, 1;  mtdec r4;  li r4, 30000;  mtctr r4;  bdnz .
        li32 r4, 1f;  mtsrr0 r4;  mfmsr r4;  ori r4, r4, 0x8000;  mtsrr1 r4;  li r3, 1;  rfi
      1:
        li r3, 2;  stop
      vector 0x900
        mfsrr0 r5;  stop)"},

    {"ReadsTheTimeBase", 3, R"(
        li r4, 2;  mttbu r4;  li r4, -100;  mttbl r4;  li r4, 24000;  mtctr r4;  bdnz .
        mfspr r4, 268;  .long 0x7C6D42E6  # mftbu r3
        addi r4, r4, -1880;  srwi r4, r4, 5;  stop)"},

    {"RewritesItself", 1 + 2 + 3, R"(
        li32 r5, patched;  li r4, 3;  mtctr r4
      patched:
        addi r3, r3, 1
        lwz r6, 0(r5);  addi r6, r6, 1;  stw r6, 0(r5);  dcbst 0, r5;  icbi 0, r5;  isync
        bdnz patched;  stop)"},

    {"RewritesItsCaller", 2 + 3 + 4, R"(
        li32 r5, patched;  li r4, 3;  mtctr r4
      1:
        bl patch
      patched:
        addi r3, r3, 1;  bdnz 1b;  stop
      patch:
        lwz r6, 0(r5);  addi r6, r6, 1;  stw r6, 0(r5);  icbi 0, r5;  blr)"},

    // Without `icbi`, as programs do that only think of the data cache.
    {"FlushesALineOfCode", 1 + 2 + 3, R"(
        li32 r5, patched;  li r4, 3;  mtctr r4
      patched:
        addi r3, r3, 1
        lwz r6, 0(r5);  addi r6, r6, 1;  stw r6, 0(r5);  dcbf 0, r5;  bdnz patched;  stop)"},

    {"RewritesCodeWhereOnlyDataIsMapped", 1 + 2 + 3, R"(
        li r4, 2;  mtdbatl 3, r4;  li32 r4, 0x90000003;  mtdbatu 3, r4
        li32 r5, patched;  addis r5, r5, 0x1000;  li r4, 3;  mtctr r4
      patched:
        addi r3, r3, 1;  lwz r6, 0(r5);  addi r6, r6, 1;  stw r6, 0(r5);  icbi 0, r5;  bdnz patched
        stop)"},

    // The handlers translate data, but not instructions.
    {"IsRewrittenByItsHandlers", 2 * (1 + 2 + 3), R"(
        li32 r5, by_call;  li32 r6, by_trap;  li r4, 3;  mtctr r4
      by_call:
        addi r3, r3, 1;  sc
        .balign 32
      by_trap:
        addi r3, r3, 1;  trap;  bdnz by_call;  stop
      vector 0x700
        translate_data r7;  lwz r7, 0(r6);  addi r7, r7, 1;  stw r7, 0(r6);  dcbst 0, r6
        mfsrr0 r7;  addi r7, r7, 4;  mtsrr0 r7;  rfi
      vector 0xC00
        translate_data r7;  lwz r7, 0(r5);  addi r7, r7, 1;  stw r7, 0(r5);  icbi 0, r5;  rfi)"},

    // The call returns into code that is dropped before what follows it is.
    {"RewritesWhatItsDroppedCallerGoesOnTo", 1 + 1 + 2, R"(
        li32 r5, caller;  li32 r6, patched;  li r4, 3;  mtctr r4;  b caller
        .balign 32
        .space 28
      caller:
        bl patch
      patched:
        addi r3, r3, 1;  bdnz caller;  stop
        .balign 32
      patch:
        cmpwi r3, 2;  bnelr
        icbi 0, r5;  lwz r7, 0(r6);  addi r7, r7, 1;  stw r7, 0(r6);  icbi 0, r6;  blr)"},

    {"RunsOtherCodeBehindAChangedBAT", 1 + 2 + 1, R"(
        li32 r5, BASE + 0x40000;  li32 r6, 0x38630001;  li32 r7, 0x4E800020  # addi r3, r3, 1;  blr
        stw r6, 0(r5);  stw r7, 4(r5);  addis r5, r5, 2;  addi r6, r6, 1
        stw r6, 0(r5);  stw r7, 4(r5)
        lis r5, 0x9000;  ori r4, r5, 3;  mtibatu 2, r4;  mtctr r5
        .irp frame, 0x40002, 0x60002, 0x40002
          li32 r4, \frame;  mtibatl 2, r4;  bctrl
        .endr
        stop)"},

    {"ReadsMemoryWhereABATHasShownHardware", 0x1234 + 1, R"(
        li32 r5, BASE + 0x2000;  li r4, 0x1234;  stw r4, 0(r5)
        li32 r4, 0x90000003;  mtdbatu 3, r4
        .irp frame, 0x0C000002, 2
          li32 r4, \frame;  mtdbatl 3, r4;  bl read
        .endr
        stop
      read:
        lis r5, 0x9000;  lwz r6, 0x2000(r5);  clrlwi r6, r6, 16;  add r3, r3, r6;  blr)"},

    {"FlushesTheWholeInstructionCache", 1 + 2 + 3, R"(
        li32 r5, patched;  li r4, 3;  mtctr r4
      patched:
        addi r3, r3, 1
        lwz r6, 0(r5);  addi r6, r6, 1;  stw r6, 0(r5)
        mfspr r7, HID0;  ori r7, r7, 0x800;  mtspr HID0, r7;  bdnz patched;  stop)"},

    {"FlushesLinesOfCodeInALoop", 1 + 2, R"(
        li32 r5, patched;  mtctr r5;  bctrl
        lwz r6, 0(r5);  addi r6, r6, 1;  stw r6, 0(r5)
        addi r7, r5, -0x100;  li r4, 9000;  mtctr r4
      1:
        dcbf 0, r7;  addi r7, r7, 32;  bdnz 1b
        mtctr r5;  bctrl;  stop
        .space 0x200
      patched:
        addi r3, r3, 1;  blr)"},

    {"HasMoreCodeThanASmallCodeSpace", 3 * 300, R"(
        li r4, 3;  mtctr r4;  lis r5, DATA@h
      again:
        .rept 300
          bl count
        .endr
        bdnz again;  stop
      count:
        lwz r3, 0(r5);  addi r3, r3, 1;  stw r3, 0(r5);  blr)"},

    {"ChangesAGQRBetweenRunsOfABlock", 0x7FFF8000, R"(
        lis r5, DATA@h;  li32 r4, 0x80FF7F01;  stw r4, 0(r5);  li32 r4, 0x47C35000;  stw r4, 4(r5)
        li32 r4, 0xC7C35000;  stw r4, 8(r5)  # 100,000 and its negative
        psq_l f3, 4(r5), 0, 0;  mr r6, r5;  li32 r7, transfer;  mtctr r7
        .irp gqr, 0, 0x00040004, 0x02053E05, 0x3F060106, 0x00070007
          li32 r4, \gqr;  mtspr QUANT2, r4;  bctrl
        .endr
        lwz r3, 24(r6);  stop
      transfer:
        psq_l f1, 0(r5), 0, 2;  psq_l f2, 1(r5), 1, 2
        psq_stu f1, 48(r6), 0, 0;  psq_st f2, 8(r6), 0, 0
        psq_st f1, 16(r6), 0, 2;  psq_st f3, 24(r6), 0, 2;  psq_st f3, 32(r6), 1, 2;  blr)"},

    // Halved on the way in, multiplied by 4 on the way out. The updates add 4 + 4 + 4 + 2.
    {"TransfersQuantizedByIndexAndWithUpdate", 0x02040608 + 14, R"(
        lis r5, DATA@h;  li32 r4, 0x01020304;  stw r4, 4(r5);  li32 r4, 0x01040204;  mtspr QUANT2, r4
        li r6, 4;  li r7, 2;  addi r8, r5, 12
        psq_lux f1, r5, r6, 0, 2;  psq_lx f2, r5, r7, 0, 2
        psq_stux f1, r8, r6, 0, 2;  psq_stx f2, r8, r7, 0, 2;  lwz r3, 0(r8)
        psq_lu f3, 4(r5), 1, 2;  psq_stu f3, 2(r5), 1, 2
        add r5, r5, r8;  clrlwi r5, r5, 16;  add r3, r3, r5;  addi r3, r3, -12;  stop)"},

    {"UsesAGQRTypeThatIsNone", 0, R"(
        lis r5, DATA@h;  li r4, -1;  stw r4, 0(r5);  lfs f1, 0(r5);  lfs f2, 0(r5)
        li32 r4, 0x00010003;  mtspr QUANT2, r4;  psq_l f1, 0(r5), 0, 2;  psq_st f2, 8(r5), 1, 2
        li32 r7, 1f;  mtctr r7;  bctr
      1:
        psq_l f2, 0(r5), 1, 2;  psq_st f1, 0(r5), 0, 2;  lwz r3, 8(r5);  stop)"},

    // Each task counts to 100,000 in f1. The handlers use r20 and up.
    {"SwitchesTwoTasksWithLazyFloatingPoint", 2, R"(
        lis r20, DATA@h;  addi r21, r20, 32;  mr r22, r20  # running, waiting, owner of the FPU
        lis r4, 0x3FF0;  stw r4, 64(r20);  lfd f2, 64(r20)
        li32 r4, task;  stw r4, 0(r21);  li32 r4, 100000;  stw r4, 4(r21);  mtctr r4
        li r23, 500;  mtdec r23;  mfmsr r23;  ori r23, r23, 0x8000;  mtmsr r23
      task:
        fadd f1, f1, f2;  bdnz task
        stfd f1, 16(r20);  addi r3, r3, 1
      1:
        cmpwi r3, 2;  bne 1b
        li r23, 0x30;  mtmsr r23;  lis r20, DATA@h
        .irp offset, 0, 4, 8, 12, 32, 36, 40, 44
          stw r0, \offset(r20)
        .endr
        li r21, 0;  li r22, 0;  li r24, 0;  li r23, 0x2030;  mtmsr r23;  fmr f1, f2;  stop
      vector 0x800
        mfmsr r23;  ori r23, r23, 0x2010;  mtmsr r23
        stfd f1, 8(r22);  lfd f1, 8(r20);  mr r22, r20
        mfsrr1 r23;  ori r23, r23, 0x2000;  mtsrr1 r23;  rfi
      vector 0x900
        translate_data r23
        mfsrr0 r23;  stw r23, 0(r20);  mfctr r23;  stw r23, 4(r20)
        mr r24, r20;  mr r20, r21;  mr r21, r24
        lwz r23, 0(r20);  mtsrr0 r23;  lwz r23, 4(r20);  mtctr r23
        mfsrr1 r23;  rlwinm r23, r23, 0, 19, 17;  mtsrr1 r23
        li r23, 500;  mtdec r23;  rfi)"},

    {"IsRefusedWhatItHasSwitchedOff", 4, R"(
        lis r5, DATA@h;  lis r4, 0x2000;  mtspr HID2, r4
        ps_mr f1, f2;  addic r6, r5, -1;  psq_l f1, 0(r5), 0, 0;  addic r6, r6, 0
        mtspr HID2, r0;  ps_mr f1, f2
        addi r6, r5, 1;  lwarx r7, 0, r6;  twi 4, r0, 0;  stop
      vector 0x600
        b skip
      vector 0x700
      skip:
        translate_data r10;  addi r3, r3, 1
        mfsrr0 r10;  mfxer r11;  mfsrr1 r12;  add r11, r11, r12;  add r11, r11, r10
        stwu r11, 4(r5);  addi r10, r10, 4;  mtsrr0 r10;  rfi)"},

    // The second round meets the accesses after their faults have rewritten them.
    {"RestartsAccessesToAPageThatItsHandlerMaps", 2 * 28, R"(
        .macro restarted access:vararg
          unmap;  lwz r5, 0(r20);  li r6, 8;  addi r7, r7, 0x111;  \access
          stwu r5, 4(r21);  stwu r7, 4(r21);  stfdu f1, 8(r21);  add r8, r8, r30
        .endm
        lis r20, DATA@h;  li32 r5, PAGE + 16;  stw r5, 0(r20);  addi r21, r20, 16;  lfs f1, 0(r20)
        li r4, 2;  mtctr r4
      again:
        restarted stw r7, 0(r5);        restarted stwu r7, 8(r5);       restarted sthux r7, r5, r6
        restarted stwbrx r7, r5, r6;    restarted stb r6, -1(r5);       restarted stmw r30, 12(r5)
        restarted lwz r7, 0(r5);        restarted lwz r5, -4(r5);       restarted lhau r7, 2(r5)
        restarted lbzux r7, r5, r6;     restarted lhbrx r7, r5, r6;     restarted lmw r30, 12(r5)
        restarted stfsu f1, 4(r5);      restarted stfdx f1, r5, r6;     restarted stfiwx f1, 0, r5
        restarted lfsu f1, -16(r5);     restarted lfdux f1, r5, r6;     restarted lswi r7, r5, 3
        restarted psq_lu f1, -12(r5), 0, 0;                             restarted dcbz r5, r6
        restarted psq_stux f1, r5, r6, 1, 0
        mtspr QUANT2, r0
        restarted psq_lux f1, r5, r6, 1, 2;                             restarted psq_stu f1, 8(r5), 0, 2
        unmap;  lis r5, PAGE@h;  stw r7, 32(r5)
        unmap;  lis r5, PAGE@h;  stwu r5, 36(r5);  stwu r5, 4(r21)
        unmap;  lis r5, PAGE@h;  stfd f1, 40(r5)
        unmap;  lis r5, PAGE@h;  lwzu r7, 36(r5)
        unmap;  lis r5, PAGE@h;  stfsu f1, 48(r5)
        bdnz again;  stop
      vector 0x300
        translate_data r10;  addi r3, r3, 1
        mfsrr0 r10;  stwu r10, 4(r21);  mfdar r10;  stwu r10, 4(r21)
        stwu r5, 4(r21);  stwu r7, 4(r21);  mr r10, r31;  map;  mr r31, r10;  rfi)",
     true},

    // To the last words that are translated.
    {"JumpsOutOfMemory", 7, R"(
        li32 r4, BASE + 0x0FFFFFF8;  mtctr r4;  bctr
      vector 0x400
        li r3, 7;  mfsrr0 r5;  stop)"},

    // They come by jumps, to the first word of a page too, and by running into the next one.
    {"TakesTimeForPageFaults", 3, R"(
        li32 r4, 0x60000000;  li32 r5, BASE + FRAME;  stw r4, 0xFFC(r5);  map  # nop
        li r4, 0;  mttbu r4;  mttbl r4
        .irp target, 0x1008, 0x1000, 0xFFC
          li32 r5, PAGE + \target;  li32 r6, 1f;  li r4, 1200;  mtctr r4;  addi r3, r3, 1
        1:
          mtlr r5;  bdnzlr
        .endr
        mfspr r7, 268;  addi r7, r7, 8;  srwi r7, r7, 4;  stop
      vector 0x400
        mtsrr0 r6;  rfi)",
     true},

    {"RunsOtherCodeAtTheSameAddress", 1 + 2 + 1, R"(
        .macro call_page frame
          li32 r4, \frame - BASE + 0x182;  stw r4, 4(r2);  lis r4, PAGE@h;  tlbie r4
          bla to_page - BASE
        .endm
        map;  call_page one;  call_page two;  call_page one
        unmap;  bla to_page - BASE;  trap
      to_page:
        mtctr r4;  bctr
        .fill (0x1000 - (. - start)) / 4, 4, 0
      one:
        addi r3, r3, 1;  blr
        .fill 0x1000 / 4 - 2, 4, 0
      two:
        addi r3, r3, 2;  blr
      vector 0x400
        mfsrr0 r5;  stop)",
     true},

    {"ReturnsAcrossARefreshOfItsPages", 0x1234, R"(
        li32 r5, BASE + FRAME;  li r4, 0x1234;  stw r4, 0(r5)
        bl remap;  lis r5, PAGE@h;  lwz r3, 0(r5);  stop
      remap:
        mfmsr r6;  xori r7, r6, 0x10;  mtmsr r7;  clrlwi r2, r2, 1
        unmap;  map;  mtmsr r6;  blr)"},

    // The one frame holds 1, the other 2.
    {"RemapsAPageWithoutTranslation", 0x1212, R"(
        .macro read;  lwz r4, 0(r8);  slwi r3, r3, 4;  or r3, r3, r4;  .endm
        li32 r5, BASE + FRAME;  li r4, 1;  stw r4, 0(r5);  li r4, 2;  stw r4, 0x1000(r5)
        clrlwi r9, r2, 1;  lis r8, PAGE@h;  map;  tlbie r8;  read
        mfmsr r6;  xori r7, r6, 0x10;  mtmsr r7
        lwz r4, 4(r9);  addi r4, r4, 0x1000;  stw r4, 4(r9);  tlbie r8;  mtmsr r6;  read
        sc;  read;  mtmsr r7;  lwz r4, 4(r9);  addi r4, r4, 0x1000;  stw r4, 4(r9);  tlbie r8
        mtmsr r6;  read;  stop
      vector 0xC00
        lwz r4, 4(r9);  addi r4, r4, -0x1000;  stw r4, 4(r9);  tlbie r8;  rfi)"},

    // The low addresses hold 1 with translation, and 2 without.
    {"SeesMemoryAsItsMSRSays", 0x121212, R"(
        .macro read;  lwz r4, 0(r5);  slwi r3, r3, 4;  or r3, r3, r4;  .endm
        lis r5, DATA@h;  li r4, 2;  stw r4, 0(r5);  clrlwi r5, r5, 1;  li r4, 1;  stw r4, 0(r5)
        read;  mfmsr r6;  xori r7, r6, 0x10;  mtmsr r7;  read;  mtmsr r6;  read;  sc;  read
        li r4, 100;  mtdec r4;  ori r6, r6, 0x8000;  mtmsr r6
      1:
        cmpwi r8, 0;  beq 1b;  stop
      vector 0x900
        read;  li r8, 1;  rfi
      vector 0xC00
        read;  rfi)"},

    // The code calls one of the ways to remap it, and goes on in another frame.
    {"RemapsCodeThatIsHot", 74 + 79, R"(
        .macro code digit
          mflr r10;  mtctr r9;  bctrl;  li r8, \digit;  stwu r8, 4(r21);  add r3, r3, r8
          mtlr r10;  blr
        .endm
        .macro entry table, offset, vsid, frame
          li32 r4, 0x80000000 | \vsid << 7;  stw r4, \offset(\table)
          li32 r4, \frame - BASE + 0x182;  stw r4, \offset + 4(\table)
        .endm
        .macro call_hot way;  li32 r9, \way;  mtlr r20;  blrl;  .endm
        .set HOT, PAGE + 0x6000  # where the BAT shows `three`
        lis r21, DATA@h;  li32 r20, HOT;  addis r6, r2, 1;  li r4, 2;  mtibatl 2, r4
        entry r2, 0x180, 0, one;  entry r2, 0x1C0, 1, four;  entry r6, 0x180, 0, three
        li r11, 2
      again:
        .irp way, by_tlbie, by_segment, by_segment, by_table, by_table, by_bat, by_bat, by_rewriting
          call_hot nothing;  call_hot nothing;  call_hot \way
          lwz r8, 0x184(r2);  stwu r8, 4(r21)  # used again
        .endr
        addic. r11, r11, -1;  bne again;  stop
      by_tlbie:
        lwz r4, 0x184(r2);  xori r4, r4, 0x1100;  stw r4, 0x184(r2);  tlbie r20
      nothing:
        blr
      by_segment:
        mfsr r4, 2;  xori r4, r4, 1;  mtsr 2, r4;  blr
      by_table:
        mfsdr1 r4;  xoris r4, r4, 7;  mtsdr1 r4;  tlbie r20;  blr
      by_bat:
        mfibatu r4, 2;  cmpwi r4, 0;  li r4, 0;  bne 1f;  li32 r4, PAGE + 3
      1:
        mtibatu 2, r4;  blr
      by_rewriting:
        li32 r5, two + 12;  lwz r4, 0(r5);  addi r4, r4, 16;  stw r4, 0(r5);  icbi 0, r5;  blr
        .balign 0x1000
      one:
        code 1;  .balign 0x1000
      two:
        code 2;  .balign 0x1000
      three:
        code 3;  .balign 0x1000
      four:
        code 4)"},

    // One instruction reads all the pages, and one writes them.
    {"MarksPagesThatItUses", 2 * 3 * (0x100 + 0x180), R"(
        li r11, 2
      again:
        lis r7, PAGE@h;  mr r6, r2;  li32 r5, 0x25002;  li r4, 3;  mtctr r4;  lis r4, 0x8000
      1:
        stw r4, 0(r6);  stw r5, 4(r6);  tlbie r7
        addi r5, r5, 0x1000;  addi r6, r6, 0x40;  addi r7, r7, 0x1000;  bdnz 1b
        lis r7, PAGE@h;  mr r6, r2;  li r4, 3;  mtctr r4
      2:
        lwz r8, 8(r7);  lwz r9, 4(r6);  rlwinm r9, r9, 0, 0x180;  add r3, r3, r9
        addi r8, r8, 1
        stw r8, 8(r7);  lwz r9, 4(r6);  rlwinm r9, r9, 0, 0x180;  add r3, r3, r9
        addi r6, r6, 0x40;  addi r7, r7, 0x1000;  bdnz 2b
        addic. r11, r11, -1;  bne again
        lis r5, DATA@h;  lwz r8, -0xFF8(r7);  stw r8, 0(r5);  stop)"},

    // The block goes over the end of its first page, and the second gets another frame.
    {"GoesOnToAPageThatChanges", 1 + 2 + 1 + 4, R"(
        li32 r5, BASE + 0x25000;  li32 r6, 0x38630000;  li32 r7, 0x4E800020  # addi r3, r3, 0;  blr
        addi r4, r6, 1;  stw r4, -4(r5);  addi r4, r6, 2;  stw r4, 0(r5);  stw r7, 4(r5)
        addi r4, r6, 4;  stw r4, 0x1000(r5);  stw r7, 0x1004(r5)
        map;  stw r31, 0x40(r2);  li32 r4, 0x24182;  stw r4, 4(r2)
        lis r5, PAGE@h;  addi r6, r5, 0x1000;  addi r7, r5, 0xFFC;  mtctr r7
        .irp frame, 0x25182, 0x26182
          li32 r4, \frame;  stw r4, 0x44(r2);  tlbie r5;  tlbie r6;  bctrl
        .endr
        stop)",
     true},

    // Each access finds another value than that of f1 in the host register that it takes for it.
    {"FindsItsCarryAndTargetsAfterAFault", 3, R"(
        .macro faulting access:vararg
          lfs f1, 0(r5);  fneg f2, f1;  unmap
          fneg f2, f2;  li r6, -1;  addic r6, r6, 1;  \access;  addic r6, r6, 0
        .endm
        lis r5, DATA@h;  lis r4, 0x3FC0;  stw r4, 0(r5);  lis r8, PAGE@h
        faulting lfs f1, 0(r8);  faulting lfd f1, 0(r8);  faulting psq_l f1, 0(r8), 0, 0;  stop
      vector 0x300
        mfmsr r10;  ori r10, r10, 0x2010;  mtmsr r10;  stfdu f1, 8(r5)
        mfxer r10;  srwi r10, r10, 29;  add r3, r3, r10;  mr r10, r31;  map;  mr r31, r10;  rfi)",
     true},

    {"ReadsHardwareRegisters", 0x0C000003, R"(
        lis r5, DATA@h;  lis r4, 0x0C00;  stw r4, 0(r5);  li r4, 3;  mtctr r4;  b 1f
      1:
        lwz r3, 0(r5);  lwz r3, 0x2000(r3);  bdnz 1b
        lis r4, 0x0C00;  lwz r6, 0x2000(r4);  lha r7, 0x2004(r4);  lhz r8, 0x2004(r4)
        lha r9, 0x2006(r4);  lhz r10, 0x2006(r4);  stop)"},

    {"WritesLongRunsToTheGatherPipe", 199, R"(
        lis r5, 0x0C01;  lis r6, DATA@h
        .rept 200
          stw r4, -0x8000(r5);  addi r4, r4, 1
        .endr
        lwz r3, 199 * 4(r6);  lfd f1, 8(r6)
        .rept 3
          stb r4, -0x8000(r5);  sth r5, -0x8000(r5);  stfd f1, -0x8000(r5)
        .endr
        eieio;  lwz r7, 200 * 4(r6)
        li r4, 40;  mtctr r4;  addi r5, r5, -0x8000
      1:
        stwx r4, r5, r0;  addi r4, r4, 1;  bdnz 1b;  stop)"},

    // The last word of each burst stands in a block of its own.
    {"LooksAtBurstsThatItHasJustCompleted", 4 + 5 + 6, R"(
        .macro next;  li32 r7, next\@;  mtctr r7;  bctr;  next\@: lis r5, 0x0C01;  .endm
        .macro burst value
          li r4, \value;  lis r5, 0x0C01
          .rept 7
            stw r4, -0x8000(r5)
          .endr
          next;  stw r4, -0x8000(r5)
        .endm
        lis r6, DATA@h;  li32 r8, 0x0C008000
        burst 4;  next;              lwz r3, 28(r6)
        burst 5;  mtspr WPAR, r8;    lwz r4, 60(r6);  add r3, r3, r4
        burst 6;  sync;              lwz r4, 92(r6);  add r3, r3, r4;  stop)"},

    {"ReachesOverTheEndOfTheAddressSpace", 0x12345678, R"(
        li32 r4, 0x00100002;  mtdbatl 3, r4;  li32 r4, 0xFFFE0003;  mtdbatu 3, r4
        lis r5, DATA@h;  li r4, -2;  stw r4, 0(r5);  lwz r6, 0(r5);  li r7, 1;  lfs f1, 4(r5)
        li32 r3, 0x12345678;  stw r3, -2(0);  lwz r4, 0(0);  lwz r8, -2(0)
        sth r4, 1(r6);  stwx r8, r6, r7;  lhzx r8, r6, r7;  lfd f2, -2(r6);  stfd f2, -2(r6)
        .irp gqr, 0, 0x00050005, 0x00060006
          li32 r4, \gqr;  mtspr QUANT2, r4
          psq_l f3, 0(r6), 0, 2;  psq_l f4, 1(r6), 1, 2
          psq_st f3, 0(r6), 0, 2;  psq_st f1, 1(r6), 1, 2
        .endr
        dcbz r6, r7;  lwz r4, -4(0);  stw r3, -2(0);  lwz r3, 0(r6);  stop)"},

    {"ReachesOverTheEndOfMemory", 0x12345678, R"(
        lis r5, DATA@h;  li32 r4, BASE + 0x017FFFFE;  stw r4, 0(r5);  lwz r6, 0(r5)
        li32 r4, 0x12345678;  stw r4, 0(r6);  lwz r3, 0(r6)
        li r4, 4;  stw r4, 0(r5);  lwz r6, 0(r5);  li r7, 0x30;  xori r7, r7, 0x10;  mtmsr r7
        stw r4, -8(r6);  lwz r7, -8(r6);  stop)"},

    {"ClearsLines", 0, R"(
        lis r5, DATA@h;  li r4, -1;  li r6, 24;  mtctr r6;  addi r6, r5, -4
      1:
        stwu r4, 4(r6);  bdnz 1b
        li r6, 47;  dcbz r5, r6;  dcbt r5, r6;  dcbst r5, r6;  lwz r3, 32(r5);  stop)"},

    {"SetsEQInAFieldOfASmallResult", 0x60000000, R"(
        lis r5, DATA@h;  lwz r4, 0(r5);  addic. r4, r4, 5;  creqv 2, 2, 2;  mfcr r3
        rlwinm r3, r3, 0, 0, 3;  stop)"},
};

// One way to run the recompiler. The interpreter's run uses none of this, so no entry may change
// what a guest computes, only how.
struct Configuration
{
  const char* name;
  // Added to the guest's own wish: an entry can switch the MMU on for a guest, but false doesn't
  // take it from one that needs it.
  bool mmu;
  // Has the recompiler see a default CPUInfo in place of the one that describes this host.
  bool old_host;
  // Changes the options in place. A plain function pointer is enough, because the lambdas capture
  // nothing; an empty one keeps the options as they are.
  void (*adjust)(JitOptions& options);
};

// The entries also help to find a cause. A failure that is gone under "plain" points to one of the
// optimizations switched off there, and one that stays under "all interpreted" hardly comes from
// the code made for a single instruction. The code space of 0x4000 bytes is small on purpose:
// HasMoreCodeThanASmallCodeSpace has 300 calls in a row, and 16384 / 300 leaves less than 55 bytes
// for each.
const Configuration CONFIGURATIONS[] = {
    {"as it comes", false, false, [](JitOptions&) {}},
    {"with the MMU", true, false,
     [](JitOptions& options) { options.scramble_after_host_calls = true; }},
    {"old host, little room", true, true, [](JitOptions& options) { options.code_size = 0x4000; }},
    {"BAT tests", false, true, [](JitOptions& options) { options.fastmem = false; }},
    {"plain", false, false,
     [](JitOptions& options)
     {
       // These switches concern speed and not meaning, so all of them can be off together and the
       // guests must still end alike.
       options.fastmem = options.fastmem_arena = options.batch_gather_checks = false;
       options.link_blocks = options.fake_return_stack = false;
       options.analyzer_options = 0;
       options.jit_register_cache_off = true;
     }},
    {"all interpreted", false, false, [](JitOptions& options) { options.jit_off = true; }},
};

// Needs no members: it only tells GoogleTest the type of the parameter, and each guest becomes a
// test of its own.
class SmallGuests : public testing::TestWithParam<SmallGuest>
{
};

// Makes seven runs for each guest, one in the interpreter and one for each of the six
// configurations. The first has to be the interpreter's, since its text is what the others are
// compared with.
TEST_P(SmallGuests, EndAsInTheInterpreter)
{
  // Assembled outside of `run`, so that all runs start from the same bytes and a difference can't
  // come from the assembler.
  const std::string image = AssembleGuest(GetParam().source);
  // An empty image means that there is nothing to run. The assertion ends the test for this guest
  // here, and the other guests still get theirs.
  ASSERT_FALSE(image.empty());
  // Returns the text for comparison, so only EXPECT macros fit in here: an ASSERT macro returns
  // without a value, which doesn't compile in a lambda that returns a string.
  const auto run = [&](const Core::MachineOptions& options)
  {
    // A new guest for each run, because many of them write to their own code or data.
    // RewritesItself leaves its `addi` with an immediate of 4, so a second run in the same memory
    // would add 4 + 5 + 6 = 15 instead of 6.
    AssembledGuest guest(image, options);
    guest.Run();
    // Holds for the interpreter as well. If this fails in its run too, look at the guest or at its
    // number in the table first; if only under a configuration, at the recompiler.
    EXPECT_EQ(guest.state.gpr[3], GetParam().r3);
    // Taken after the run, and for more than r3: two runs can agree in r3 and still differ in this
    // text.
    return guest.Describe();
  };
  // Names only the MMU. The recompiler's members keep their defaults, and that makes this the
  // reference.
  const std::string expected = run({.mmu = GetParam().needs_mmu});

  for (const Configuration& configuration : CONFIGURATIONS)
  {
    // Puts the configuration's name into each failure below, those from within `run` included.
    // Without it the failures of all six would look alike.
    SCOPED_TRACE(configuration.name);
    // Has to be a named object, which lives to the end of this round. A temporary would be gone
    // before the guest is made and run.
    const Common::ScopedCPUInfo host(configuration.old_host ? Common::CPUInfo() : cpu_info);
    // Compared as text, so a failure prints both descriptions and shows what differs. It doesn't
    // end the loop, and the remaining configurations are still tried.
    EXPECT_EQ(run({.mmu = configuration.mmu || GetParam().needs_mmu,
                   .recompiler = true,
                   .adjust_recompiler = configuration.adjust}),
              expected);
  }
}

// With the empty prefix a test is called SmallGuests.EndAsInTheInterpreter/RewritesItself, for
// example, and can be picked by that name in a filter. Without the lambda the guests would be
// numbered, and a new one in the middle of the table would rename those after it.
INSTANTIATE_TEST_SUITE_P(, SmallGuests, testing::ValuesIn(GUESTS),
                         [](const auto& info) { return std::string(info.param.name); });
}  // namespace
