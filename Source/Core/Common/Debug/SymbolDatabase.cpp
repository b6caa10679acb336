/*
 * Shortens symbol names: "main(int, char**)" gives "main", and a name with neither bracket nor
 * space stays whole.
 */
#include "Common/Debug/SymbolDatabase.h"

namespace Common
{
void Symbol::SetName(std::string_view name_)
{
  name = name_;
  function_name = StripFunctionName(name_);
}

std::string StripFunctionName(std::string_view name)
{
  name = name.substr(0, name.find('('));
  return std::string(name.substr(0, name.find(' ')));
}
}  // namespace Common
