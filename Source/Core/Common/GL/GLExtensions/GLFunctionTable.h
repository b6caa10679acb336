#pragma once

#include <initializer_list>
#include <span>

namespace GLExtensions
{
struct FunctionRecord
{
  /// The function pointer that the record fills.
  void* target;
  const char* name;
};

/// Consecutive records that are looked up under one condition; `RequirementHolds` reads its text.
struct FunctionRun
{
  const char* requirement;
  std::initializer_list<FunctionRecord> records;
};

/// The order matters: where several records fill one variable, the last that loads wins.
std::span<const FunctionRun> GetFunctionTable();
}  // namespace GLExtensions
