/*
 * Maps each guest instruction to the Jit64 member function that compiles it. The mapping is
 * written down as rows that pair one emitter with a list of instruction names, and on the first
 * lookup these rows are expanded into an array that runs parallel to the instruction table. From
 * then on a lookup is plain indexing, and no name is compared again. An instruction that no row
 * names gets the interpreter fallback, so a lookup yields an emitter for it as well.
 */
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

// One emitter can have several rows, as the integer loads do, because rows are only read one after
// the other to fill the table. Their order matters only if a name occurs twice: the later row then
// overwrites the earlier one.
struct Row
{
  // A pointer to a member function, so whoever calls it supplies the Jit64 object. The emitter
  // receives the instruction itself and can tell from it which of the row's instructions it has to
  // compile.
  EmitterPointer emitter;
  // Exactly one space stands between two names, since the splitting below would turn a doubled
  // space into an empty name and look that up too.
  std::string_view instructions;  // by their names in the instruction table
};

// clang-format off
constexpr Row ROWS[] = {
    {&Jit64::EmitNothing,             "isync tlbsync dcba"},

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
    {&Jit64::eieio,                   "eieio sync"},

    {&Jit64::EmitAdd,                 "addx addcx addox addcox"},
    {&Jit64::EmitSubtract,            "subfx subfcx subfox subfcox"},
    {&Jit64::EmitAddExtended,         "addex addzex addmex subfex subfzex subfmex"},
    {&Jit64::EmitAddExtended,         "addeox addzeox addmeox subfeox subfzeox subfmeox"},
    {&Jit64::EmitSubtractFromImm,     "subfic"},
    {&Jit64::EmitNegate,              "negx negox"},
    {&Jit64::EmitRegImmOp,            "addi addis addic addic_rc ori oris xori xoris andi_rc andis_rc"},
    {&Jit64::cmpXX,                   "cmp cmpl cmpi cmpli"},
    {&Jit64::EmitTrap,                "tw twi"},
    {&Jit64::EmitMultiplyImm,         "mulli"},
    {&Jit64::EmitMultiplyLow,         "mullwx mullwox"},
    {&Jit64::EmitMultiplyHigh,        "mulhwx mulhwux"},
    {&Jit64::EmitDivideUnsigned,      "divwux divwuox"},
    {&Jit64::EmitDivideSigned,        "divwx divwox"},

    {&Jit64::EmitLogical,             "andx andcx orx orcx xorx nandx norx eqvx"},
    {&Jit64::EmitCountLeadingZeros,   "cntlzwx"},
    {&Jit64::EmitSignExtend,          "extsbx extshx"},
    {&Jit64::EmitRotateAndMask,       "rlwinmx"},
    {&Jit64::EmitRotateInsert,        "rlwimix"},
    {&Jit64::EmitRotateVarAndMask,    "rlwnmx"},
    {&Jit64::EmitShiftLeftWord,       "slwx"},
    {&Jit64::EmitShiftRightWord,      "srwx"},
    {&Jit64::EmitShiftRightAlgebraic, "srawx"},
    {&Jit64::EmitShiftRightAlgebraicImm, "srawix"},

    {&Jit64::fp_arith,                "faddx fsubx fmulx fdivx faddsx fsubsx fmulsx fdivsx"},
    {&Jit64::fp_arith,                "ps_add ps_sub ps_mul ps_div"},
    {&Jit64::EmitMultiplyAdd,         "fmaddx fmsubx fnmaddx fnmsubx fmaddsx fmsubsx fnmaddsx fnmsubsx"},
    {&Jit64::EmitMultiplyAdd,         "ps_madd ps_msub ps_nmadd ps_nmsub ps_madds0 ps_madds1"},
    {&Jit64::EmitFloatSelect,         "fselx ps_sel"},
    {&Jit64::fsign,                   "fnegx fabsx fnabsx ps_neg ps_abs ps_nabs"},
    {&Jit64::EmitFloatMove,           "fmrx"},
    {&Jit64::EmitFcmp,                "fcmpu fcmpo"},
    {&Jit64::EmitPairedCompare,       "ps_cmpu0 ps_cmpo0 ps_cmpu1 ps_cmpo1"},
    {&Jit64::EmitFloatToInt,          "fctiwx fctiwzx"},
    {&Jit64::EmitRoundToSingle,       "frspx"},
    {&Jit64::EmitReciprocalEstimate,  "fresx"},
    {&Jit64::EmitRsqrtEstimate,       "frsqrtex"},
    {&Jit64::ps_mr,                   "ps_mr"},
    {&Jit64::ps_mergeXX,              "ps_merge00 ps_merge01 ps_merge10 ps_merge11"},
    {&Jit64::ps_sum,                  "ps_sum0 ps_sum1"},
    {&Jit64::ps_muls,                 "ps_muls0 ps_muls1"},
    {&Jit64::ps_res,                  "ps_res"},
    {&Jit64::ps_rsqrte,               "ps_rsqrte"},
};
// clang-format on

/// By the place of an instruction's row in the instruction table.
std::array<EmitterPointer, PowerPC::OP_COUNT> MakeTable()
{
  std::array<EmitterPointer, PowerPC::OP_COUNT> table;
  // The array starts out uninitialized, so this has to come before the rows are applied. It is
  // also what gives unlisted instructions their emitter.
  table.fill(&Jit64::EmitInterpreterFallback);
  for (const Row& row : ROWS)
  {
    // For example, "dcbt dcbtst" yields two words, and the entries of both instructions receive
    // EmitCacheTouch.
    for (const auto word : std::views::split(row.instructions, ' '))
    {
      // A view into the row's string literal, without a copy.
      const std::string_view name(word.begin(), word.end());
      // A linear search for every name, which is acceptable because the table is built only once.
      // The spelling must match exactly, including suffixes such as the x in "addx" or the _rc in
      // "andi_rc".
      const auto op = std::ranges::find(PowerPC::OP_INFOS, name, &PowerPC::OpInfo::name);
      ASSERT_MSG(LogType::Recompiler, op != PowerPC::OP_INFOS.end(), "No instruction {}", name);
      // Tested apart from the assertion, so that an unknown name is skipped even where execution
      // goes on after it. The position of end() is one past the last instruction and must not be
      // used as an index.
      if (op != PowerPC::OP_INFOS.end())
        table[std::size_t(op - PowerPC::OP_INFOS.begin())] = row.emitter;
    }
  }
  return table;
}
}  // namespace

// `op` must be an element of OP_INFOS itself and not a copy, because its address determines the
// result.
EmitterPointer GetEmitter(const PowerPC::OpInfo& op)
{
  // Built during the first call and kept for all later ones. The language makes this
  // initialization happen once, even if several threads arrive together.
  static const auto table = MakeTable();
  // The pointer difference counts elements, not bytes: for a reference to OP_INFOS[5] it is 5, the
  // same index that MakeTable used for that instruction.
  return table[std::size_t(&op - PowerPC::OP_INFOS.data())];
}
}  // namespace Jit64OpTable
