/*
 * Checks which uses of guest memory a recording turns into updates: memory is stored when its
 * content differs from what the recorder last knew, and ranges are kept within the RAM.
 */
#include "Core/FifoPlayer/FifoRecorder.h"

#include <gtest/gtest.h>

#include "Core/HW/Memmap.h"
#include "Source/Core/Core/TestMachine.h"

class FifoRecorderTest : public testing::Test
{
protected:
  TestMachine machine;
  Memory::MemoryManager& memory = machine.system.GetMemory();
  FifoRecorder recorder{machine.system};
};

TEST_F(FifoRecorderTest, NotesMemoryThatHasChanged)
{
  u8* const ram = memory.GetRAM().data;
  ram[0x101] = 7;  // a texture that was loaded long ago
  recorder.StartRecording();
  recorder.NoteMemoryUse(0x200, 4, 1);
  // This and 0x100 name the same bytes, so only the first use gives an update, with its address as
  // passed.
  recorder.NoteMemoryUse(0x80000100, 4, 1);
  recorder.NoteMemoryUse(0x100, 4, 1);
  ram[0x101] = 8;
  // With the last argument set the new 8 becomes known without an update, so the next use finds
  // nothing changed.
  recorder.NoteMemoryUse(0x100, 4, 1, true);
  recorder.NoteMemoryUse(0x100, 4, 1);

  const FifoFrame frame = recorder.StopRecording();
  ASSERT_EQ(frame.memory_updates.size(), 1u);
  EXPECT_EQ(frame.memory_updates[0].address, 0x80000100);
  EXPECT_EQ(frame.memory_updates[0].data, (std::vector<u8>{0, 7, 0, 0}));
}

TEST_F(FifoRecorderTest, StaysInsideTheMemoryThatExists)
{
  const Memory::Region& ram = memory.GetRAM();
  recorder.StartRecording();
  ram.data[ram.size - 1] = 1;
  // The huge size is cut to the four bytes left in RAM.
  recorder.NoteMemoryUse(ram.size - 4, 0xFFFFFFFF, 1);
  recorder.NoteMemoryUse(ram.size, 4, 1);
  recorder.NoteMemoryUse(ram.mask, 4, 1);
  recorder.NoteMemoryUse(0x10000000, 4, 1);  // a GameCube has no extra RAM

  const FifoFrame frame = recorder.StopRecording();
  ASSERT_EQ(frame.memory_updates.size(), 1u);
  EXPECT_EQ(frame.memory_updates[0].data, (std::vector<u8>{0, 0, 0, 1}));
  recorder.NoteMemoryUse(0, 4, 1);  // after the recording
}
