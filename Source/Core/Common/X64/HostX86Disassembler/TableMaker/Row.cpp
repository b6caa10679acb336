/*
 * Turns the lines of opcode map files into rows, one row per line. A line is cut first at the
 * colon, then at the equals sign, then into words; the part before the colon fills the map, opcode
 * and conditions, the rest the names and operands. Conditions that a line leaves out stay ANY.
 * Conversion and indexing errors serve as the syntax check, and the reading loop turns them into
 * one message that quotes the line.
 */
#include "Row.h"

#include <algorithm>
#include <fstream>
#include <sstream>
#include <stdexcept>

namespace TableMaker
{
namespace
{
/// The place of `word` in `list`, or ANY.
int Find(const std::string& word, std::initializer_list<const char*> list)
{
  const auto found = std::find(list.begin(), list.end(), word);
  return found == list.end() ? ANY : int(found - list.begin());
}

bool IsMap(const std::string& word)
{
  return Find(word, {"0F", "0F38", "0F3A", "0F0F", "VEX.0F", "VEX.0F38", "VEX.0F3A", "XOP.8",
                     "XOP.9", "XOP.A"}) != ANY;
}

void ParseEncoding(const std::vector<std::string>& words, Row& row)
{
  // A first word counts as a prefix only if a map follows it, so an opcode such as 66 in the
  // one-byte map is still read as an opcode.
  std::size_t at = 0;
  if (words.size() > 2 && IsMap(words[1]) && !IsMap(words[0]))
    row.conditions[PREFIX] = Find(words[at++], {"NP", "66", "F3", "F2"});
  if (IsMap(words.at(at)))
    row.map = words[at++];
  // The conversion stops at the plus sign: "50+r" gives 0x50 and stands for the eight opcodes 0x50
  // to 0x57.
  row.first_opcode = std::stoi(words.at(at), nullptr, 16);
  row.opcode_count = words[at].ends_with("+r") ? 8 : 1;

  while (++at < words.size())
  {
    const std::string& word = words[at];
    if (word[0] == '/')
    {
      row.conditions[REG] = std::stoi(word.substr(1));
    }
    else if (const int mod = Find(word, {"reg", "mem"}); mod != ANY)
    {
      row.conditions[MOD] = mod;
    }
    else if (const int w = Find(word, {"W0", "W1"}); w != ANY)
    {
      row.conditions[W] = w;
    }
    else if (Find(word, {"i64", "o64", "d64", "f64"}) != ANY)
    {
      row.mode = word;
    }
    else
    {
      // Any other word is a whole ModRM byte of the register form: E8 is 11 101 000, hence REG 5
      // and RM 0. MOD becomes 0 because that is this program's number for a register. A word that
      // is no hexadecimal number throws.
      const int modrm = std::stoi(word, nullptr, 16);
      row.conditions[MOD] = 0;
      row.conditions[REG] = modrm >> 3 & 7;
      row.conditions[RM] = modrm & 7;
    }
  }
}

Row ParseRow(const std::string& line, const std::string& extension)
{
  const std::vector<std::string> halves = Split(line, ':');
  const std::vector<std::string> syntaxes = Split(halves.at(1), '=');
  const std::vector<std::string> intel = Split(syntaxes.at(0), ' ');

  Row row;
  ParseEncoding(Split(halves[0], ' '), row);
  row.intel_name = intel.at(0);
  if (intel.size() > 1)
    row.operands = Split(intel[1], ',');
  if (syntaxes.size() > 1)
    row.att_name = Split(syntaxes[1], ' ').at(0);
  row.extension = extension;
  return row;
}
}  // namespace

// Drops empty pieces, so several spaces in a row separate like one.
std::vector<std::string> Split(const std::string& text, char separator)
{
  std::vector<std::string> pieces;
  std::istringstream stream(text);
  for (std::string piece; std::getline(stream, piece, separator);)
  {
    if (!piece.empty())
      pieces.push_back(piece);
  }
  return pieces;
}

void ReadRows(const std::string& path, std::vector<Row>& rows)
{
  std::ifstream file(path);
  if (!file)
    throw std::runtime_error("cannot open " + path);

  // A bracketed heading holds for the rows after it, until the next heading or the end of the
  // file.
  std::string extension;
  for (std::string line; std::getline(file, line);)
  {
    try
    {
      if (line.starts_with('['))
        extension = line.substr(1, line.size() - 2);
      else if (!line.empty() && !line.starts_with('#'))
        rows.push_back(ParseRow(line, extension));
    }
    catch (const std::logic_error&)
    {
      throw std::runtime_error(path + ": not a row: " + line);
    }
  }
}
}  // namespace TableMaker
