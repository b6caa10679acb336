#pragma once

#include <array>
#include <string>
#include <vector>

namespace TableMaker
{
/// What a row may ask of an instruction besides its opcode, in the order in which tables decide.
enum Condition
{
  MOD,  // 0: a register, 1: memory
  REG,
  RM,
  PREFIX,  // none, 66, F3, F2
  W,
  CONDITION_COUNT,
};
constexpr int ANY = -1;

/// One line of an opcode map. `OpcodeMaps/README.md` has the notation.
struct Row
{
  std::string map;  // empty: the one-byte map
  int first_opcode = ANY;
  int opcode_count = 1;
  std::array<int, CONDITION_COUNT> conditions{ANY, ANY, ANY, ANY, ANY};
  std::string mode;  // i64, o64, d64, f64 or nothing

  std::string intel_name;
  std::string att_name;
  std::vector<std::string> operands;
  std::string extension;
};

/// Throws a text about the first line that it cannot read.
void ReadRows(const std::string& path, std::vector<Row>& rows);

std::vector<std::string> Split(const std::string& text, char separator);
}  // namespace TableMaker
