/*
 * Stands in for a recompiler in tests: calls that drop compiled code append a short text to a
 * string of the test's, while running and stepping do nothing. Numbers are in hex without a
 * prefix, and nothing separates two texts, so a test clears the string between calls.
 */
#pragma once

#include <string>

#include <fmt/format.h>

#include "Core/PowerPC/JitCoreBase.h"

/// A recompiler that writes down what it is told.
class ListeningCore final : public JitCoreBase
{
public:
  explicit ListeningCore(std::string& heard) : m_heard(heard) {}

  void Init() override {}
  void Shutdown() override {}
  void ClearCache() override { m_heard += "all"; }
  void Run() override {}
  void SingleStep() override {}
  const char* GetName() const override { return "Listening"; }
  void ClearBlockCache() override { m_heard += "blocks"; }
  void InvalidateICache(u32 address, u32 size, bool forced) override
  {
    m_heard += fmt::format("{:x}+{:x}{}", address, size, forced ? " forced" : "");
  }
  void InvalidateICacheLine(u32 address) override { m_heard += fmt::format("line {:x}", address); }
  void ForgetPages(std::optional<u32> address) override
  {
    m_heard += address ? fmt::format("page {:x}", *address) : "pages";
  }
  bool UsesPageTableMappings() const override { return true; }

private:
  // Belongs to the test and has to outlive the core.
  std::string& m_heard;
};
