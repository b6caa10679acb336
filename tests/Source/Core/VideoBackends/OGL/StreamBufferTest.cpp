/*
 * Streams random data through the rings that StreamBuffer::Create returns, and checks both which
 * class it picks and that the bytes arrive intact. The first test switches capabilities off and
 * bugs on to steer the choice, then StreamThrough copies each region into a second buffer and
 * compares the whole at the end. The second test replaces three OpenGL fence functions with fakes
 * that number the draws, so that a region handed out too early is counted. Both keep to the order
 * Align, Map, Unmap, and both put back the global state they change.
 */
#include "VideoBackends/OGL/StreamBuffer.h"

#include <random>
#include <typeinfo>

#include "VideoBackends/OGL/Driver/OGLConfig.h"
#include "VideoCommon/Gfx/DriverBugTable.h"
#include "video/TestVideo.h"

using namespace OGL;
using DriverBugTable::Bug;

namespace
{
constexpr u32 RING_SIZE = 0x10000;

/// The GPU copies every region out of the ring, and the copies must be what was written.
void StreamThrough(StreamBuffer& ring)
{
  constexpr u32 TOTAL = 20 * RING_SIZE;
  const GLBuffer copies = GLBuffer::Generate();
  glBindBuffer(GL_COPY_WRITE_BUFFER, copies);
  // The loop stops once TOTAL is reached and its last region adds at most RING_SIZE - 1 bytes, so
  // the extra RING_SIZE keeps every copy in bounds.
  glBufferData(GL_COPY_WRITE_BUFFER, TOTAL + RING_SIZE, nullptr, GL_STREAM_READ);

  std::mt19937 random(1);
  std::vector<u8> written;
  while (written.size() < TOTAL)
  {
    const u32 stride = std::array{0, 1, 12, 28, 256}[random() % 5];
    const u32 size = 1 + random() % (random() % 16 == 0 ? RING_SIZE - 1 : 3000);
    const u32 used = random() % 2 ? size : random() % size;
    ring.Align(stride);
    const auto [pointer, offset] = ring.Map(size);
    // A stride of 0 is checked as 1, since a remainder by 0 is undefined.
    ASSERT_EQ(offset % std::max(stride, 1u), 0);
    ASSERT_LE(offset + size, RING_SIZE);
    std::generate_n(pointer, used, [&] { return written.emplace_back(u8(random())); });
    ring.Unmap(used);
    glCopyNamedBufferSubData(ring.GetGLName(), copies, offset, written.size() - used, used);
    if (random() % 8 == 0)
      glFlush();
  }

  std::vector<u8> read(written.size());
  glGetBufferSubData(GL_COPY_WRITE_BUFFER, 0, read.size(), read.data());
  EXPECT_TRUE(read == written);
}
}  // namespace

TEST(OpenGLStreamBuffer, EachStrategyIsChosenAndDeliversEveryByte)
{
  struct
  {
    const char* strategy;
    std::vector<bool OGLConfig::*> without;
    std::vector<Bug> bugs;
    // The target decides which bug matters: BrokenBufferStorage rules out PersistentStorage for
    // GL_ARRAY_BUFFER but not for GL_ELEMENT_ARRAY_BUFFER, and BrokenPersistentMapping does the
    // reverse.
    GLenum target = GL_ARRAY_BUFFER;
  } const cases[] = {
      {"PinnedMemory", {}, {}},
      {"PersistentStorage", {}, {Bug::BrokenPinnedMemory, Bug::BrokenPersistentMapping}},
      {"PersistentStorage",
       {&OGLConfig::bSupportsPinnedMemory},
       {Bug::BrokenBufferStorage},
       GL_ELEMENT_ARRAY_BUFFER},
      {"MapAndSync", {&OGLConfig::bSupportsPinnedMemory}, {Bug::BrokenBufferStorage}},
      {"MapAndSync",
       {&OGLConfig::bSupportsPinnedMemory},
       {Bug::BrokenPersistentMapping},
       GL_ELEMENT_ARRAY_BUFFER},
      {"MapAndOrphan", {&OGLConfig::bSupportsSync}, {Bug::BrokenUnsynchronizedMapping}},
      {"SubData", {&OGLConfig::bSupportsBaseVertex}, {}},
      {"SubData",
       {&OGLConfig::bSupportsPinnedMemory, &OGLConfig::bSupportsBufferStorage},
       {Bug::BrokenUnsynchronizedMapping}},
      {"16Data",
       {&OGLConfig::bSupportsBaseVertex},
       {Bug::BrokenBufferStreaming}},  // 16: the length in a mangled name
  };
  TestVideo video;
  ASSERT_TRUE(video.Start(OPENGL));
  const OGLConfig real = g_ogl_config;
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.strategy);
    for (const auto capability : c.without)
      g_ogl_config.*capability = false;
    for (const Bug bug : c.bugs)
      DriverBugTable::Force(bug, true);

    const auto ring = StreamBuffer::Create(c.target, RING_SIZE);
    StreamBuffer& chosen = *ring;
    // "DataStreamBuffer" has 16 letters and is also the end of "SubDataStreamBuffer", so only the
    // leading 16 tells the last case from SubData.
    EXPECT_THAT(typeid(chosen).name(),
                testing::HasSubstr(std::string(c.strategy) + "StreamBuffer"));
    StreamThrough(chosen);

    // A failed ASSERT in StreamThrough leaves only that function, so this still runs and the next
    // case starts from the driver's real capabilities.
    g_ogl_config = real;
    for (const Bug bug : c.bugs)
      DriverBugTable::Force(bug, std::nullopt);
  }
}

// This driver copies at once, so it would forgive a missing wait. A make-believe GPU is done with a
// region only when a fence behind it has been waited for.
TEST(OpenGLStreamBuffer, NeverHandsOutWhatTheGPUMayStillRead)
{
  TestVideo video;
  ASSERT_TRUE(video.Start(OPENGL));
  static std::uintptr_t s_draws, s_finished_draws, s_waits;
  static int s_living_fences;
  const auto real = std::tuple(glFenceSync, glClientWaitSync, glDeleteSync);
  // The fence carries the number of draws issued so far, plus 1 so that it is not null before the
  // first draw; the wait takes the 1 off again.
  glFenceSync = [](GLenum, GLbitfield) { return ++s_living_fences, GLsync(s_draws + 1); };
  glDeleteSync = [](GLsync) { --s_living_fences; };
  glClientWaitSync = [](GLsync fence, GLbitfield, GLuint64) -> GLenum
  {
    s_finished_draws = std::max(s_finished_draws, std::uintptr_t(fence) - 1);
    ++s_waits;
    return GL_CONDITION_SATISFIED;
  };

  auto ring = StreamBuffer::Create(GL_UNIFORM_BUFFER, RING_SIZE);
  // For each byte of the ring, the number of the last draw that read it; 0 means none has.
  std::vector<std::uintptr_t> last_reader(RING_SIZE);
  std::mt19937 random(2);
  int overwrites = 0;
  for (int i = 0; i < 3000; i++)
  {
    const u32 size = 1 + random() % (i % 50 == 49 ? RING_SIZE - 1 : 5000);
    const u32 used = random() % (size + 1);
    ring->Align(std::array{0, 12, 28}[i % 3]);
    const std::span bytes = std::span(last_reader).subspan(ring->Map(size).offset, size);
    overwrites += std::ranges::max(bytes) > s_finished_draws;
    ring->Unmap(used);
    std::ranges::fill(bytes.first(used), ++s_draws);
    // Six regions of at most 5000 bytes take up less than half of the ring, so nothing needs to be
    // waited for yet.
    if (i == 5)
    {
      EXPECT_EQ(s_waits, 0);
    }
  }
  // The ring goes while the fakes are still in place, so that the fences it deletes at its end are
  // counted too.
  ring.reset();
  std::tie(glFenceSync, glClientWaitSync, glDeleteSync) = real;
  EXPECT_EQ(overwrites, 0);
  EXPECT_EQ(s_living_fences, 0);
}
