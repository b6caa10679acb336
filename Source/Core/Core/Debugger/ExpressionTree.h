#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "Common/Types.h"

namespace Core
{
class System;
}

/// What a condition's text is parsed into.
namespace ExpressionTree
{
enum class RegisterKind
{
  GPR,
  FPR,  // the first half
  SPR,
  PC,
  MSR,
};

/// A register under the name that the text gives it. It has its value while the tree is evaluated.
struct Variable
{
  std::string name;
  RegisterKind kind;
  u32 index;
  double value = 0;
};

struct Evaluation
{
  Core::System& system;
  std::vector<Variable>& variables;
};

struct Node
{
  using Function = double(const Node& node, Evaluation& evaluation);

  double Evaluate(Evaluation& evaluation) const { return function(*this, evaluation); }

  Function* function;
  std::vector<Node> arguments = {};
  double number = 0;
  std::size_t variable = 0;
  std::string text = {};
  int depth = 1;  // of the tree below, this node included
};

struct Operator
{
  std::string_view token;
  int level;  // a lower one binds tighter
  Node::Function* function;
};

struct NamedFunction
{
  std::string_view name;
  Node::Function* function;
};

extern const std::span<const Operator> UNARY_OPERATORS;
extern const std::span<const Operator> BINARY_OPERATORS;
extern const std::span<const NamedFunction> FUNCTIONS;
constexpr int LOOSEST_LEVEL = 12;
constexpr int ASSIGNMENT_LEVEL = 11;  // the one that groups to the right

Node::Function EvaluateNumber, EvaluateVariable, EvaluateText;

/// Throws std::runtime_error, whose text is for the user.
Node Parse(std::string_view text, std::vector<Variable>& variables);
}  // namespace ExpressionTree
