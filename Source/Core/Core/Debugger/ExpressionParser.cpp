/*
 * Turns the text of a condition into a tree of nodes, by recursive descent without a separate
 * lexer. Operands and operators alternate: one function reads a value, another joins values for as
 * long as the operators bind tightly enough, and calls itself for the right side. The operator and
 * function tables supply the function pointers that the nodes get. Registers are gathered in the
 * caller's list, and nodes refer to them by index. An error throws and so ends the whole parse.
 */
#include <algorithm>
#include <charconv>
#include <stdexcept>
#include <utility>

#include <fmt/format.h>

#include "Core/Debugger/ExpressionTree.h"
#include "Core/PowerPC/PowerPCState.h"

namespace ExpressionTree
{
namespace
{
// Parser, evaluation and destruction recurse.
constexpr int MAX_DEPTH = 200;

bool IsDigit(char c)
{
  return c >= '0' && c <= '9';
}

bool IsNameCharacter(char c)
{
  return IsDigit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
}

// Between tokens m_at stands on no blank: Take and ParseOperand skip those that follow, so tokens
// can be compared right at it.
class Parser
{
public:
  Parser(std::string_view text, std::vector<Variable>& variables)
      : m_text(text), m_variables(variables)
  {
  }

  Node ParseAll()
  {
    Node node = ParseOperation(LOOSEST_LEVEL);
    // Operators run out before the text does in "r3 r4", which fails at character 4.
    if (m_at != m_text.size())
      Fail("expected an operator");
    return node;
  }

private:
  class Nesting
  {
  public:
    explicit Nesting(Parser& parser) : m_parser(parser)
    {
      // A parenthesis costs two levels, one in ParseOperation and one in ParseOperand, but makes
      // no node, so the depth in MakeNode can't bound it.
      if (++parser.m_nesting > 2 * MAX_DEPTH)
        parser.Fail("too deeply nested");
    }
    ~Nesting() { --m_parser.m_nesting; }

  private:
    Parser& m_parser;
  };

  [[noreturn]] void Fail(std::string_view problem) const
  {
    throw std::runtime_error(fmt::format("{} at character {}", problem, m_at + 1));
  }

  void SkipBlanks()
  {
    while (m_at < m_text.size() && (m_text[m_at] == ' ' || m_text[m_at] == '\t'))
      ++m_at;
  }

  bool Take(std::string_view token)
  {
    if (!m_text.substr(m_at).starts_with(token))
      return false;
    m_at += token.size();
    SkipBlanks();
    return true;
  }

  /// The longest one that stands here; it is not taken yet.
  const Operator* FindOperator(std::span<const Operator> operators) const
  {
    // Without the longest match "<<" would be read as "<".
    const Operator* found = nullptr;
    for (const Operator& op : operators)
    {
      if (m_text.substr(m_at).starts_with(op.token) &&
          (!found || op.token.size() > found->token.size()))
      {
        found = &op;
      }
    }
    return found;
  }

  Node MakeNode(Node::Function* function, std::vector<Node> arguments) const
  {
    int depth = 0;
    for (const Node& argument : arguments)
      depth = std::max(depth, argument.depth);
    // Chains such as 1+1+1 deepen the tree without nesting the parser: a leaf has depth 1, and
    // each "+" adds one.
    if (depth == MAX_DEPTH)
      Fail("too many operations");
    return {.function = function, .arguments = std::move(arguments), .depth = depth + 1};
  }

  template <typename... T>
  static std::vector<Node> Gather(T... nodes)
  {
    // An initializer list would copy the nodes with all that is below them.
    std::vector<Node> result;
    (result.push_back(std::move(nodes)), ...);
    return result;
  }

  /// Operators up to the level, and what they join.
  Node ParseOperation(int level)
  {
    const Nesting nesting(*this);
    Node left = ParseOperand();
    while (true)
    {
      const Operator* const op = FindOperator(BINARY_OPERATORS);
      // A looser operator is left in place for a caller further out.
      if (!op || op->level > level)
        return left;
      Take(op->token);
      // The right side takes tighter operators only, so 8 - 3 - 2 comes back here for the second
      // "-" and gives 3. "=" passes its own level on and so groups to the right.
      Node right = ParseOperation(op->level - (op->level == ASSIGNMENT_LEVEL ? 0 : 1));
      left = MakeNode(op->function, Gather(std::move(left), std::move(right)));
    }
  }

  Node ParseOperand()
  {
    const Nesting nesting(*this);
    SkipBlanks();
    Node node = ParseOperandHere();
    SkipBlanks();
    return node;
  }

  Node ParseOperandHere()
  {
    // Takes one operand, not an operation: -r3 + 1 negates r3 alone.
    if (const Operator* const op = FindOperator(UNARY_OPERATORS))
    {
      Take(op->token);
      return MakeNode(op->function, Gather(ParseOperand()));
    }
    if (Take("("))
    {
      Node node = ParseOperation(LOOSEST_LEVEL);
      if (!Take(")"))
        Fail("expected \")\"");
      return node;
    }
    // The end of the text gives a character that begins no value.
    const char first = m_at < m_text.size() ? m_text[m_at] : '\0';
    if (first == '"')
      return ParseText();
    if (IsDigit(first) || first == '.')
      return ParseNumber();
    if (IsNameCharacter(first))
      return ParseName();
    Fail("expected a value");
  }

  Node ParseText()
  {
    // There are no escapes, so a text can't contain a quote.
    const std::size_t end = m_text.find('"', m_at + 1);
    if (end == m_text.npos)
      Fail("no end of the text that begins");
    const std::string_view text = m_text.substr(m_at + 1, end - m_at - 1);
    m_at = end + 1;
    return {.function = &EvaluateText, .text = std::string(text)};
  }

  Node ParseNumber()
  {
    const char* const end = m_text.data() + m_text.size();
    const char* const start = m_text.data() + m_at;
    double number = 0;
    std::from_chars_result result{};
    if (m_text.substr(m_at).starts_with("0x"))
    {
      // from_chars knows no "0x" and must start behind it. Integers above 2^53 may be rounded as
      // doubles.
      u64 integer = 0;
      result = std::from_chars(start + 2, end, integer, 16);
      number = double(integer);
    }
    else
    {
      result = std::from_chars(start, end, number);
    }
    if (result.ec == std::errc::result_out_of_range)
      Fail("the number is out of range");
    if (result.ec != std::errc())
      Fail("no number");
    m_at = std::size_t(result.ptr - m_text.data());
    return {.function = &EvaluateNumber, .number = number};
  }

  Node ParseName()
  {
    const std::size_t start = m_at;
    while (m_at < m_text.size() && IsNameCharacter(m_text[m_at]))
      ++m_at;
    const std::string_view name = m_text.substr(start, m_at - start);
    SkipBlanks();
    if (Take("("))
      return ParseCall(name, start);

    const std::size_t variable = FindVariable(name);
    // The size is read after the call, since a new register makes the list grow.
    if (variable == m_variables.size())
      FailAt(start, fmt::format("unknown name \"{}\"", name));
    return {.function = &EvaluateVariable, .variable = variable};
  }

  Node ParseCall(std::string_view name, std::size_t start)
  {
    const auto function = std::ranges::find(FUNCTIONS, name, &NamedFunction::name);
    if (function == FUNCTIONS.end())
      FailAt(start, fmt::format("unknown function \"{}\"", name));
    std::vector<Node> arguments;
    while (!Take(")"))
    {
      if (!arguments.empty() && !Take(","))
        Fail("expected \",\" or \")\"");
      // One level below the comma operator, so that commas separate arguments here. Inside further
      // parentheses they are operators again.
      arguments.push_back(ParseOperation(ASSIGNMENT_LEVEL));
    }
    return MakeNode(function->function, std::move(arguments));
  }

  [[noreturn]] void FailAt(std::size_t place, std::string_view problem)
  {
    m_at = place;
    Fail(problem);
  }

  /// One for each register, whatever it is called. The list's size when the name is none.
  std::size_t FindVariable(std::string_view name)
  {
    using enum RegisterKind;
    struct
    {
      std::string_view name;
      RegisterKind kind;
      u32 index;
      u32 count;  // of registers that are told apart by a number, or 0
    } constexpr NAMES[] = {
        {"pc", PC, 0, 0},
        {"msr", MSR, 0, 0},
        {"lr", SPR, PowerPC::SPR_LR, 0},
        {"ctr", SPR, PowerPC::SPR_CTR, 0},
        {"spr", SPR, 0, 1024},
        {"r", GPR, 0, 32},
        {"f", FPR, 0, 32},
    };
    for (const auto& row : NAMES)
    {
      if (!name.starts_with(row.name))
        continue;
      const std::string_view number = name.substr(row.name.size());
      u32 index = row.index;
      if (row.count != 0)
      {
        const auto [end, error] =
            std::from_chars(number.data(), number.data() + number.size(), index);
        // The whole rest must be a number in range: r32 and r3x are no registers. Later the index
        // goes into arrays and shifts without another check.
        if (error != std::errc() || end != number.data() + number.size() || index >= row.count)
          continue;
      }
      else if (!number.empty())
      {
        continue;
      }
      // lr and spr8 are one register and must share a variable, or an assignment to one would go
      // unseen by the other. The name used first stays.
      const auto it =
          std::ranges::find_if(m_variables, [&](const Variable& variable)
                               { return variable.kind == row.kind && variable.index == index; });
      const std::size_t place = std::size_t(it - m_variables.begin());
      if (it == m_variables.end())
        m_variables.push_back({.name = std::string(name), .kind = row.kind, .index = index});
      return place;
    }
    return m_variables.size();
  }

  std::string_view m_text;
  std::vector<Variable>& m_variables;
  std::size_t m_at = 0;
  // Calls of ParseOperation and ParseOperand under way.
  int m_nesting = 0;
};
}  // namespace

Node Parse(std::string_view text, std::vector<Variable>& variables)
{
  return Parser(text, variables).ParseAll();
}
}  // namespace ExpressionTree
