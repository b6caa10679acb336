#pragma once

#include <map>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "Common/Types.h"

namespace Common
{
struct SymbolCall
{
  u32 function = 0;      // the target
  u32 call_address = 0;  // the calling instruction

  bool operator==(const SymbolCall&) const = default;
};

struct Symbol
{
  enum class Type
  {
    Function = 0,
    Data = 1,
  };

  // Flags of a function.
  static constexpr u32 LEAF = 0x02;            // calls nothing
  static constexpr u32 INDIRECT_CALLS = 0x08;  // branches to where CTR or LR point, returns aside
  static constexpr u32 STRAIGHT = 0x20;        // without conditional branches inside

  std::string name;
  std::string function_name;      // the name without arguments
  std::vector<SymbolCall> calls;  // in code order
  u32 hash = 0;                   // of the code: the same wherever the function stands
  u32 address = 0;
  u32 flags = 0;
  u32 size = 0;
  Type type = Type::Function;
  int index = 0;  // a colour's
  bool analyzed = false;

  void SetName(std::string_view name_);
};

/// What stands before the arguments, up to the first space.
std::string StripFunctionName(std::string_view name);

/// Names of guest addresses. Any thread.
class SymbolDatabase
{
protected:
  std::map<u32, Symbol> m_functions;  // by address; pointers to its entries stay valid
  std::map<u32, std::set<const Symbol*>> m_checksum_index;  // the analysed ones by their hash
  mutable std::recursive_mutex m_mutex;
};
}  // namespace Common
