#pragma once

// What Dear ImGui asks us for. Every file that draws reads this, so it includes nothing.

namespace Common
{
bool AlertAssertionFailure(const char* condition, const char* file, int line, const char* function);
void BreakIntoDebugger();
}  // namespace Common

#define IM_ASSERT(condition)                                                                \
  ((condition) || ::Common::AlertAssertionFailure(#condition, __FILE__, __LINE__, __func__) \
       ? void()                                                                             \
       : ::Common::BreakIntoDebugger())
