#pragma once

#include <chrono>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <initializer_list>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

#include <gtest/gtest.h>

#include "Common/Log.h"
#include "Common/Types.h"

// What the tests of assets share.

/// Collects errors and warnings while it lives.
class MessageRecorder
{
public:
  MessageRecorder()
  {
    Common::Log::LogDispatcher::Create();
    Common::Log::LogDispatcher::SetVerbosity(Common::Log::LogLevel::Warning);
    Common::Log::LogDispatcher::AddListener(
        [this](Common::Log::LogLevel, std::string_view line)
        {
          const std::lock_guard lock(m_lock);
          m_messages += line.substr(line.find("]: ") + 3);
        });
  }
  ~MessageRecorder() { Common::Log::LogDispatcher::Destroy(); }

  /// The bare messages since the last call, with line breaks between them.
  std::string Take()
  {
    const std::lock_guard lock(m_lock);
    if (!m_messages.empty())
      m_messages.pop_back();
    return std::exchange(m_messages, {});
  }

private:
  std::mutex m_lock;
  std::string m_messages;
};

inline void RunImageMagick(const std::string& arguments)
{
  EXPECT_EQ(std::system(("convert " + arguments).c_str()), 0) << arguments;
}

/// Repeats a step that brings other threads' work in, until it says that it is done.
[[nodiscard]] inline bool ComesTrue(const std::function<bool()>& step)
{
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(40);
  while (!step())
  {
    if (testing::Test::HasFailure() || std::chrono::steady_clock::now() > deadline)
      return false;
    std::this_thread::yield();
  }
  return true;
}

/// Places in the header of a DDS file.
enum DDSField : std::size_t
{
  DDS_MAGIC = 0,
  DDS_SIZE = 4,
  DDS_FLAGS = 8,
  DDS_HEIGHT = 12,
  DDS_WIDTH = 16,
  DDS_PITCH = 20,
  DDS_MIP_COUNT = 28,
  DDS_LAYOUT_SIZE = 76,
  DDS_LAYOUT_FLAGS = 80,
  DDS_FOUR_CC = 84,
  DDS_RED_MASK = 92,
  DDS_BLUE_MASK = 100,
  DDS_ALPHA_MASK = 104,
  DDS_CAPS2 = 112,
  DDS_DATA = 128,
  DDS_DXGI_FORMAT = 128,
  DDS_ARRAY_SIZE = 140,
};

/// Words of 32 bits, by their offset.
using Patches = std::initializer_list<std::pair<std::size_t, u32>>;

inline std::string Patched(std::string file, Patches patches)
{
  for (const auto& [offset, value] : patches)
    std::memcpy(&file.at(offset), &value, sizeof(value));
  return file;
}

/// With the same picture on all six faces.
inline std::string AsCubeMap(const std::string& dds)
{
  std::string cube = Patched(dds, {{DDS_CAPS2, 0xFE00}});
  for (int face = 1; face < 6; ++face)
    cube += dds.substr(DDS_DATA);
  return cube;
}
