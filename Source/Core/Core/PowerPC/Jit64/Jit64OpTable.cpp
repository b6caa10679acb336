#include "Core/PowerPC/Jit64/Jit64OpTable.h"

#include <algorithm>
#include <ranges>
#include <string_view>

#include "Common/Alert.h"

namespace Jit64OpTable
{
namespace
{
using EmitterPointer = Jit64::Emitter Jit64::*;

struct Row
{
  EmitterPointer emitter;
  std::string_view instructions;  // by their names in the instruction table
};

// clang-format off
constexpr Row ROWS[] = {
    {&Jit64::EmitNothing,             "isync sync tlbsync dcba"},

    {&Jit64::bx,                      "bx"},
    {&Jit64::bcx,                     "bcx"},
    {&Jit64::bclrx,                   "bclrx"},
    {&Jit64::bcctrx,                  "bcctrx"},
    {&Jit64::rfi,                     "rfi"},
    {&Jit64::sc,                      "sc"},

    {&Jit64::EmitCRLogical,           "crand crandc creqv crnand crnor cror crorc crxor"},
    {&Jit64::EmitMoveCRField,         "mcrf"},
    {&Jit64::EmitMoveXERToCR,         "mcrxr"},
    {&Jit64::EmitMoveFromCR,          "mfcr"},
    {&Jit64::EmitMoveToCRFields,      "mtcrf"},

    {&Jit64::EmitMoveFPSCRToCR,       "mcrfs"},
    {&Jit64::EmitMoveFromFPSCR,       "mffsx"},
    {&Jit64::EmitClearFPSCRBit,       "mtfsb0x"},
    {&Jit64::EmitSetFPSCRBit,         "mtfsb1x"},
    {&Jit64::EmitSetFPSCRFieldImm,    "mtfsfix"},
    {&Jit64::EmitMoveToFPSCR,         "mtfsfx"},

    {&Jit64::EmitMoveFromMSR,         "mfmsr"},
    {&Jit64::EmitMoveToMSR,           "mtmsr"},
    {&Jit64::EmitMoveFromSPR,         "mfspr"},
    {&Jit64::EmitMoveToSPR,           "mtspr"},
    {&Jit64::EmitMoveFromTimeBase,    "mftb"},

    {&Jit64::EmitIntegerLoad,         "lwz lwzu lbz lbzu lhz lhzu lha lhau lwbrx lhbrx"},
    {&Jit64::EmitIntegerLoad,         "lwzx lwzux lbzx lbzux lhzx lhzux lhax lhaux"},
    {&Jit64::stX,                     "stw stwu stb stbu sth sthu"},
    {&Jit64::stXx,                    "stwx stwux stbx stbux sthx sthux stwbrx sthbrx"},
    {&Jit64::lmw,                     "lmw"},
    {&Jit64::stmw,                    "stmw"},
    {&Jit64::EmitFloatLoad,           "lfs lfsu lfd lfdu lfsx lfsux lfdx lfdux"},
    {&Jit64::EmitFloatStore,          "stfs stfsu stfd stfdu stfsx stfsux stfdx stfdux"},
    {&Jit64::stfiwx,                  "stfiwx"},
    {&Jit64::EmitPairedLoad,          "psq_l psq_lu psq_lx psq_lux"},
    {&Jit64::EmitPairedStore,         "psq_st psq_stu psq_stx psq_stux"},

    {&Jit64::EmitCacheTouch,          "dcbt dcbtst"},
    {&Jit64::EmitCacheLineInvalidate, "dcbst dcbf dcbi"},
    {&Jit64::EmitCacheLineZero,       "dcbz dcbz_l"},
    {&Jit64::eieio,                   "eieio"},
};
// clang-format on

/// By the place of an instruction's row in the instruction table.
std::array<EmitterPointer, PowerPC::OP_COUNT> MakeTable()
{
  std::array<EmitterPointer, PowerPC::OP_COUNT> table;
  table.fill(&Jit64::EmitInterpreterFallback);
  for (const Row& row : ROWS)
  {
    for (const auto word : std::views::split(row.instructions, ' '))
    {
      const std::string_view name(word.begin(), word.end());
      const auto op = std::ranges::find(PowerPC::OP_INFOS, name, &PowerPC::OpInfo::name);
      ASSERT_MSG(LogType::Recompiler, op != PowerPC::OP_INFOS.end(), "No instruction {}", name);
      if (op != PowerPC::OP_INFOS.end())
        table[std::size_t(op - PowerPC::OP_INFOS.begin())] = row.emitter;
    }
  }
  return table;
}
}  // namespace

EmitterPointer GetEmitter(const PowerPC::OpInfo& op)
{
  static const auto table = MakeTable();
  return table[std::size_t(&op - PowerPC::OP_INFOS.data())];
}
}  // namespace Jit64OpTable
