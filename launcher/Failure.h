#pragma once

#include <string>
#include <utility>

namespace Launcher
{
/// Ends an operation that tells its failure by `false`, and why to a caller who asks.
inline bool Fail(std::string* error, std::string text)
{
  if (error)
    *error = std::move(text);
  return false;
}

/// The same for the outcome of a step whose text is empty on success.
inline bool Report(std::string* error, std::string failure)
{
  return failure.empty() || Fail(error, std::move(failure));
}
}  // namespace Launcher
