/*
 * Evaluates breakpoint conditions against the guest. Parse has the text made into a tree whose
 * nodes point to the functions here, and works out which registers it touches. Evaluate copies the
 * named registers into the variables, runs the tree on these copies and then writes back those
 * that differ. Memory has no such copy: the write functions change it at once, in the middle of an
 * evaluation. The function pointers also tell kinds of nodes apart, as when Assign looks for a
 * variable.
 */
#include "Core/Debugger/Expression.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <stdexcept>
#include <type_traits>
#include <utility>
#include <vector>

#include <fmt/format.h>

#include "Common/Log.h"
#include "Common/Math/HostFloatMode.h"
#include "Core/Core.h"
#include "Core/Debugger/Callstack.h"
#include "Core/Debugger/ExpressionTree.h"
#include "Core/PowerPC/MMU/MMU.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

namespace ExpressionTree
{
namespace
{
/// Toward zero; the lowest integer for what doesn't fit.
s64 Truncate(double value)
{
  // 2^63 itself doesn't fit but -2^63 does, hence the two kinds of comparison. A NaN fails both.
  // Casting such values directly would be undefined behaviour.
  constexpr double LIMIT = 0x1p63;
  return value >= -LIMIT && value < LIMIT ? s64(value) : std::numeric_limits<s64>::min();
}

/// For operators on bits.
s64 ToInteger(double value)
{
  if (std::isnan(value))
    return 0;
  return std::isinf(value) ? std::numeric_limits<s64>::max() : Truncate(value);
}

u32 ToAddress(double value)
{
  // Wraps to 32 bits, so -4 gives 0xFFFFFFFC. A NaN or a value that doesn't fit gives 0, the low
  // half of the lowest integer.
  return u32(Truncate(value));
}

template <auto operation>
double Unary(const Node& node, Evaluation& evaluation)
{
  return double(operation(node.arguments[0].Evaluate(evaluation)));
}

template <auto operation>
double Binary(const Node& node, Evaluation& evaluation)
{
  // Two statements fix the order: the left side goes first, so the right one sees its assignments
  // and memory writes.
  const double a = node.arguments[0].Evaluate(evaluation);
  const double b = node.arguments[1].Evaluate(evaluation);
  return double(operation(a, b));
}

template <auto operation>
double BinaryOnBits(const Node& node, Evaluation& evaluation)
{
  // The result goes back to a double, so it is rounded to 53 significant bits. 5.7 & 3 works on 5
  // and 3 and gives 1.
  return Binary<[](double a, double b) { return s64(operation(ToInteger(a), ToInteger(b))); }>(
      node, evaluation);
}

// A NaN is true, but on the left of "||".
double And(const Node& node, Evaluation& evaluation)
{
  // Gives the right value itself, not 1: 2 && 5 is 5. With 0 on the left the right side isn't
  // evaluated, nor are its writes done.
  return node.arguments[0].Evaluate(evaluation) != 0 ? node.arguments[1].Evaluate(evaluation) : 0;
}

double Or(const Node& node, Evaluation& evaluation)
{
  const double a = node.arguments[0].Evaluate(evaluation);
  return a != 0 && !std::isnan(a) ? a : node.arguments[1].Evaluate(evaluation);
}

/// To anything but a register it does nothing.
double Assign(const Node& node, Evaluation& evaluation)
{
  // Changes just the copy; Expression::Evaluate writes the register later. Reads further on in the
  // same text see the new value, and giving it back lets r3 = r4 = 0 set both.
  const double value = node.arguments[1].Evaluate(evaluation);
  if (node.arguments[0].function == &EvaluateVariable)
    evaluation.variables[node.arguments[0].variable].value = value;
  return value;
}

template <std::size_t size>
using Bits =
    std::conditional_t<size == 1, u8,
                       std::conditional_t<size == 2, u16, std::conditional_t<size == 4, u32, u64>>>;

template <typename T>
T ConvertTo(double value)
{
  // Goes through s64, as a direct cast of what T can't hold is undefined. 300 as u8 becomes 44,
  // 200 as s8 becomes -56.
  if constexpr (std::is_integral_v<T>)
    return T(Truncate(value));
  else
    return T(value);
}

// Functions that get the wrong number of arguments give 0.

template <typename T>
double ReadMemory(const Node& node, Evaluation& evaluation)
{
  if (node.arguments.size() != 1)
    return 0;
  const u32 address = ToAddress(node.arguments[0].Evaluate(evaluation));
  // Read as unsigned bits and then reinterpreted, so a byte of 0xFF gives -1 as s8 and 255 as u8.
  const Core::CPUThreadGuard guard(evaluation.system);
  return double(
      std::bit_cast<T>(evaluation.system.GetMMU().HostRead<Bits<sizeof(T)>>(guard, address)));
}

template <typename T>
double WriteMemory(const Node& node, Evaluation& evaluation)
{
  if (node.arguments.size() != 2)
    return 0;
  // The value comes first, then the address. What is stored is also the result: write_u8(300, r3)
  // stores and gives 44.
  const T value = ConvertTo<T>(node.arguments[0].Evaluate(evaluation));
  const u32 address = ToAddress(node.arguments[1].Evaluate(evaluation));
  const Core::CPUThreadGuard guard(evaluation.system);
  PowerPC::MMU& mmu = evaluation.system.GetMMU();
  const auto bits = std::bit_cast<Bits<sizeof(T)>>(value);
  if constexpr (sizeof(T) == 1)
    mmu.HostWriteU8(guard, bits, address);
  else if constexpr (sizeof(T) == 2)
    mmu.HostWriteU16(guard, bits, address);
  else if constexpr (sizeof(T) == 4)
    mmu.HostWriteU32(guard, bits, address);
  else
    mmu.HostWriteU64(guard, bits, address);
  return double(value);
}

template <typename T>
double Cast(const Node& node, Evaluation& evaluation)
{
  return node.arguments.size() == 1 ? double(ConvertTo<T>(node.arguments[0].Evaluate(evaluation)))
                                    : 0;
}

double FindInCallstack(const Node& node, Evaluation& evaluation)
{
  if (node.arguments.size() != 1)
    return 0;
  std::vector<Pelorin_Debugger::CallstackEntry> callstack;
  if (!Pelorin_Debugger::GetCallstack(Core::CPUThreadGuard(evaluation.system), &callstack))
    return 0;

  const Node& wanted = node.arguments[0];
  // A text evaluates to NaN, so it is told by its function and taken from the node. It is looked
  // for in the whole line, which has the digits of the address in it too.
  if (wanted.function == &EvaluateText)
  {
    return std::ranges::any_of(callstack, [&](const auto& entry)
                               { return entry.name.find(wanted.text) != std::string::npos; });
  }
  const double value = wanted.Evaluate(evaluation);
  // Entries hold the address of the call, 4 below the return address. A NaN would otherwise become
  // address 0.
  return !std::isnan(value) && std::ranges::any_of(callstack, [&](const auto& entry)
                                                   { return entry.address == ToAddress(value); });
}

double CompareTexts(const Node& node, Evaluation& evaluation)
{
  if (node.arguments.size() != 2)
    return 0;
  const Core::CPUThreadGuard guard(evaluation.system);
  std::string texts[2];
  for (std::size_t i = 0; i < 2; ++i)
  {
    const Node& argument = node.arguments[i];
    if (argument.function == &EvaluateText)
    {
      texts[i] = argument.text;
      continue;
    }
    const double address = argument.Evaluate(evaluation);
    if (std::isnan(address))
      return 0;
    texts[i] = evaluation.system.GetMMU().HostReadString(guard, ToAddress(address));
  }
  return texts[0] == texts[1];
}

// The parser doesn't look at these levels: a sign belongs to the operand right behind it, so -2 **
// 2 is 4.
constexpr Operator UNARY_ROWS[] = {
    {"-", 1, &Unary<[](double a) { return -a; }>},
    {"!", 1, &Unary<[](double a) { return a == 0; }>},
    {"~", 1, &Unary<[](double a) { return ~ToInteger(a); }>},
};

// Rows may stand in any order, since the longest token wins. Levels decide the grouping: ** shares
// one with *, so 2 * 3 ** 2 is 36. Shift counts keep their low 6 bits, as C++ leaves larger ones
// undefined: 1 << 65 is 2.
constexpr Operator BINARY_ROWS[] = {
    {"**", 2, &Binary<[](double a, double b) { return std::pow(a, b); }>},
    {"/", 2, &Binary<[](double a, double b) { return a / b; }>},
    {"*", 2, &Binary<[](double a, double b) { return a * b; }>},
    {"%", 2, &Binary<[](double a, double b) { return std::fmod(a, b); }>},
    {"+", 3, &Binary<[](double a, double b) { return a + b; }>},
    {"-", 3, &Binary<[](double a, double b) { return a - b; }>},
    {"<<", 4, &BinaryOnBits<[](s64 a, s64 b) { return u64(a) << (b & 63); }>},
    {">>", 4, &BinaryOnBits<[](s64 a, s64 b) { return (a >> (b & 63)); }>},
    {"<", 5, &Binary<[](double a, double b) { return a < b; }>},
    {"<=", 5, &Binary<[](double a, double b) { return a <= b; }>},
    {">", 5, &Binary<[](double a, double b) { return (a > b); }>},
    {">=", 5, &Binary<[](double a, double b) { return a >= b; }>},
    {"==", 5, &Binary<[](double a, double b) { return a == b; }>},
    {"!=", 5, &Binary<[](double a, double b) { return a != b; }>},
    {"&", 6, &BinaryOnBits<[](s64 a, s64 b) { return a & b; }>},
    {"|", 7, &BinaryOnBits<[](s64 a, s64 b) { return a | b; }>},
    {"^", 8, &BinaryOnBits<[](s64 a, s64 b) { return a ^ b; }>},
    {"&&", 9, &And},
    {"||", 10, &Or},
    {"=", ASSIGNMENT_LEVEL, &Assign},
    {",", LOOSEST_LEVEL, &Binary<[](double, double b) { return b; }>},
};

// The parser checks the names alone; each function checks its number of arguments when it runs.
constexpr NamedFunction FUNCTION_ROWS[] = {
    {"read_u8", &ReadMemory<u8>},
    {"read_s8", &ReadMemory<s8>},
    {"read_u16", &ReadMemory<u16>},
    {"read_s16", &ReadMemory<s16>},
    {"read_u32", &ReadMemory<u32>},
    {"read_s32", &ReadMemory<s32>},
    {"read_f32", &ReadMemory<float>},
    {"read_f64", &ReadMemory<double>},
    {"write_u8", &WriteMemory<u8>},
    {"write_u16", &WriteMemory<u16>},
    {"write_u32", &WriteMemory<u32>},
    {"write_f32", &WriteMemory<float>},
    {"write_f64", &WriteMemory<double>},
    {"u8", &Cast<u8>},
    {"s8", &Cast<s8>},
    {"u16", &Cast<u16>},
    {"s16", &Cast<s16>},
    {"u32", &Cast<u32>},
    {"s32", &Cast<s32>},
    {"callstack", &FindInCallstack},
    {"streq", &CompareTexts},
};
}  // namespace

constinit const std::span<const Operator> UNARY_OPERATORS = UNARY_ROWS;
constinit const std::span<const Operator> BINARY_OPERATORS = BINARY_ROWS;
constinit const std::span<const NamedFunction> FUNCTIONS = FUNCTION_ROWS;

double EvaluateNumber(const Node& node, Evaluation&)
{
  return node.number;
}

double EvaluateVariable(const Node& node, Evaluation& evaluation)
{
  return evaluation.variables[node.variable].value;
}

/// Only functions know what to do with a text.
double EvaluateText(const Node&, Evaluation&)
{
  return std::numeric_limits<double>::quiet_NaN();
}
}  // namespace ExpressionTree

using ExpressionTree::RegisterKind;
using ExpressionTree::Variable;

struct Expression::Data
{
  std::string text;
  // Nodes hold indices into this, so its order must stay as the parser left it.
  std::vector<Variable> variables;
  ExpressionTree::Node root;
  // Fixed at parsing. A register that is only assigned to counts as well.
  u32 gpr_mask = 0;
  u32 fpr_mask = 0;
  bool has_assignment = false;
};

/// Whether the tree has this function anywhere.
static bool Uses(const ExpressionTree::Node& node, ExpressionTree::Node::Function* function)
{
  return node.function == function || std::ranges::any_of(node.arguments, [=](const auto& argument)
                                                          { return Uses(argument, function); });
}

Expression::Expression(std::unique_ptr<Data> data) : m_data(std::move(data)) {}
// The defaults stand here because unique_ptr needs the whole of Data to destroy it. A moved-from
// expression holds null and may only be assigned to or destroyed.
Expression::Expression(Expression&& other) noexcept = default;
Expression& Expression::operator=(Expression&& other) noexcept = default;
Expression::~Expression() = default;

std::optional<Expression> Expression::Parse(std::string_view text, std::string* error)
{
  std::vector<Variable> variables;
  try
  {
    ExpressionTree::Node root = ExpressionTree::Parse(text, variables);
    auto data =
        std::make_unique<Data>(Data{std::string(text), std::move(variables), std::move(root)});
    // The parser keeps these indices below 32, so the shifts are valid; r3 gives 0x8.
    for (const Variable& variable : data->variables)
    {
      if (variable.kind == RegisterKind::GPR)
        data->gpr_mask |= 1u << variable.index;
      else if (variable.kind == RegisterKind::FPR)
        data->fpr_mask |= 1u << variable.index;
    }
    // callstack() walks the stack from r1 without the text naming it.
    constexpr u32 STACK_POINTER = 1 << 1;
    if (Uses(data->root, &ExpressionTree::FindInCallstack))
      data->gpr_mask |= STACK_POINTER;
    data->has_assignment = Uses(data->root, &ExpressionTree::Assign);
    return Expression(std::move(data));
  }
  catch (const std::runtime_error& problem)
  {
    *error = problem.what();
    return std::nullopt;
  }
}

static double ReadRegister(const PowerPC::PowerPCState& state, const Variable& variable)
{
  switch (variable.kind)
  {
    case RegisterKind::GPR:
      return state.gpr[variable.index];
    case RegisterKind::FPR:
      return state.ps[variable.index].ReadPs0();
    case RegisterKind::SPR:
      return variable.index == PowerPC::SPR_XER ? state.GetXER() : state.spr[variable.index];
    case RegisterKind::PC:
      return state.pc;
    case RegisterKind::MSR:
      return state.msr;
  }
  return 0;
}

static void WriteRegister(Core::System& system, const Variable& variable)
{
  PowerPC::PowerPCState& state = system.GetPowerPC().GetState();
  // By way of s64, so that -1 gives 0xFFFFFFFF and fractions are dropped. FPRs take the double as
  // it is.
  const u32 value = u32(ExpressionTree::ConvertTo<s64>(variable.value));
  switch (variable.kind)
  {
    case RegisterKind::GPR:
      state.gpr[variable.index] = value;
      break;
    case RegisterKind::FPR:
      state.ps[variable.index].WritePs0(variable.value);
      break;
    case RegisterKind::SPR:
      state.spr[variable.index] = value;
      // These two have state beyond the array, which must follow the new value.
      if (variable.index == PowerPC::SPR_XER)
        state.SetXER(value);
      else if (variable.index == PowerPC::SPR_SDR1)
        system.GetMMU().ApplySDR1();
      break;
    case RegisterKind::PC:  // a condition must not move the guest
      break;
    case RegisterKind::MSR:
      state.msr = value;
      // What the emulator has derived from MSR must follow it.
      system.GetPowerPC().OnMsrChanged();
      break;
  }
}

static void LogResult(double result, const std::vector<Variable>& variables)
{
  std::string text;
  bool has_nan = std::isnan(result);
  for (const Variable& variable : variables)
  {
    text += fmt::format("  {}={}", variable.name, variable.value);
    has_nan |= std::isnan(variable.value);
  }
  if (has_nan)
  {
    text += "\nBreakpoint condition encountered a NaN";
    Core::DisplayOnScreenMessage("Breakpoint condition has encountered a NaN.", 2000);
  }
  // A plain 0 stays out of the log, or a condition that is tested often would flood it.
  if (result != 0 || has_nan)
  {
    Common::LogNotice(LogType::Debugging, "Breakpoint condition returned: {}. Vars:{}", result,
                      text);
  }
}

double Expression::Evaluate(Core::System& system)
{
  // Held to the end, so that reading, arithmetic and writing back run in the same float mode.
  const Common::ScopedDefaultFloatMode float_mode;
  std::vector<Variable>& variables = m_data->variables;
  const PowerPC::PowerPCState& state = system.GetPowerPC().GetState();
  // All are loaded afresh, so nothing that an earlier evaluation assigned remains.
  for (Variable& variable : variables)
    variable.value = ReadRegister(state, variable);

  ExpressionTree::Evaluation evaluation{system, variables};
  const double result = m_data->root.Evaluate(evaluation);

  // The comparison is by bits: a NaN never equals itself and would be written each time, while -0
  // equals 0 and would be lost. Assigning 5 to a register that holds 5 writes nothing.
  for (const Variable& variable : variables)
  {
    // What the condition only reads stays untouched.
    if (std::bit_cast<u64>(variable.value) != std::bit_cast<u64>(ReadRegister(state, variable)))
      WriteRegister(system, variable);
  }
  LogResult(result, variables);
  return result;
}

const std::string& Expression::GetText() const
{
  // The string sits in the heap data, so the reference survives a move of the expression.
  return m_data->text;
}

u32 Expression::GetGprMask() const
{
  return m_data->gpr_mask;
}

u32 Expression::GetFprMask() const
{
  return m_data->fpr_mask;
}

bool Expression::HasAssignment() const
{
  return m_data->has_assignment;
}
