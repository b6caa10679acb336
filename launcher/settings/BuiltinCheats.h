#pragma once

#include <span>
#include <string_view>

namespace Launcher
{
/// A Gecko code that the launcher offers. A code text is empty where there is none for that disc.
struct BuiltinCheat
{
  std::string_view id;
  std::string_view group;
  std::string_view title;
  std::string_view description;
  std::string_view ini_name;  // "$" and the title
  std::string_view code_gxqe01;
  std::string_view code_gxqp01;

  /// Empty for any other disc too.
  std::string_view GetCode(std::string_view disc_id) const;
  /// Without a disc ID: for either disc.
  bool HasCode(std::string_view disc_id) const;
};

/// The catalog, in the order in which it is shown; entries of one group stand together.
std::span<const BuiltinCheat> GetBuiltinCheats();

/// What the setting `cheats` switches on. It is no entry of the catalog.
const BuiltinCheat& GetUnlockSet();

/// Null for an unknown id.
const BuiltinCheat* FindBuiltinCheat(std::string_view id);
}  // namespace Launcher
