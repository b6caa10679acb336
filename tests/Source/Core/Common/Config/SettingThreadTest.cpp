/*
 * Uses settings from several threads at once: readers must see one writer's values in order and
 * reach the last, and a callback must be finished once it is removed. The settings and layers are
 * global, so the first test clears the layers before its threads start.
 */
#include <atomic>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "Common/Config/Layers.h"

using namespace Config;

static constinit const Setting<int> NUMBER{{SettingSystem::Main, "Threads", "Number"}, 0};
static constinit const Setting<std::string> TEXT{{SettingSystem::Main, "Threads", "Text"}, "0"};

TEST(SettingThreads, ReadersSeeChangesInOrderAndNeverMissTheLast)
{
  ClearLayers();
  constexpr int changes = 20'000;
  std::vector<std::thread> readers;
  for (int i = 0; i < 3; ++i)
  {
    readers.emplace_back(
        []
        {
          int number = 0, text = 0;
          // Ends only when both last values have been seen, so a reader that kept a stale value
          // would loop here without end.
          while (number != changes || text != changes)
          {
            const int next_number = NUMBER.Get(), next_text = std::stoi(TEXT.Get());
            ASSERT_GE(next_number, number);
            ASSERT_GE(next_text, text);
            number = next_number;
            text = next_text;
          }
        });
  }
  for (int i = 1; i <= changes; ++i)
  {
    SetOnLayer(LayerKind::CurrentRun, NUMBER, i);
    SetOnLayer(LayerKind::CurrentRun, TEXT, std::to_string(i));
  }
  for (std::thread& reader : readers)
    reader.join();
}

TEST(SettingThreads, ARemovedCallbackHasReturned)
{
  std::atomic<bool> stop = false;
  std::thread writer(
      [&]
      {
        for (int i = 0; !stop; ++i)
          SetOnLayer(LayerKind::CurrentRun, NUMBER, -i);
      });
  for (int i = 0; i < 1000; ++i)
  {
    // No atomic: the sanitizer tells when the callback still runs.
    int runs = 0;
    const u64 id = AddChangeCallback([&] { ++runs; });
    std::this_thread::yield();
    // Has to wait for a call that is under way on the writer's thread, as runs is changed here
    // without a lock and then goes out of scope.
    RemoveChangeCallback(id);
    ++runs;
  }
  stop = true;
  writer.join();
}
