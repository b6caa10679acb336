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
};

struct Symbol
{
  enum class Type
  {
    Function = 0,
    Data = 1,
  };

  std::string name;
  std::string function_name;  // the name without arguments
  std::string object_name;
  std::vector<SymbolCall> callers;
  std::vector<SymbolCall> calls;  // in code order
  u32 hash = 0;
  u32 address = 0;
  u32 flags = 0;
  u32 size = 0;
  Type type = Type::Function;
  int index = 0;  // a colour's
  bool analyzed = false;

  void SetName(std::string_view name_);
};

std::string StripFunctionName(std::string_view name);

/// Names of guest addresses. Any thread.
class SymbolDatabase
{
protected:
  std::map<u32, Symbol> m_functions;             // by address
  std::map<u32, std::set<Symbol*>> m_checksums;  // by hash; the map above never moves its entries
  mutable std::recursive_mutex m_mutex;
};
}  // namespace Common
