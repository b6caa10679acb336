/*
 * Counts drawn pixels with occlusion queries held in a ring. EnableQuery begins a query in the
 * next entry and DisableQuery ends it; results are taken from the oldest entry onwards, scaled to
 * the guest's resolution and added to the total of their group. The template holds this logic, and
 * its two subclasses supply the GL calls for standard queries and for the NV extension.
 */
#include "VideoBackends/OGL/OGLPerfQuery.h"

#include <algorithm>
#include <array>

#include "Common/GL/GLExtensions/GLExtensions.h"
#include "VideoBackends/OGL/GLObject.h"
#include "VideoBackends/Shared/PerfQueryRing.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/Registers/EFBSize.h"
#include "VideoCommon/VideoSettings.h"

namespace OGL
{
namespace
{
/// `Query` owns a query of one kind.
template <typename Query>
class OGLPerfQuery : public PerfQueryRing
{
public:
  void EnableQuery(PerfQueryGroup group) final
  {
    // Past the halfway mark, results that are ready get collected without waiting, which makes the
    // stall below less likely.
    if (IsMoreThanHalfFull())
    {
      while (!IsFlushed() && IsAvailable(m_ring[m_query_readback_pos].query))
        TakeOldest();
    }
    // Still full, so the oldest entry is taken even if that means waiting for the GPU. Otherwise
    // the new query would reuse an entry whose result has not been read.
    if (IsFull())
      TakeOldest();
    // DisableQuery makes the same test, so a group without a Begin gets no End either.
    if (!IsCounted(group))
      return;

    Entry& entry = m_ring[m_query_next_pos];
    Begin(entry.query);
    entry.group = group;
    AddQuery();
  }

  void DisableQuery(PerfQueryGroup group) final
  {
    if (IsCounted(group))
      End();
  }

  void FlushResults() final
  {
    while (!IsFlushed())
      TakeOldest();
  }

protected:
  virtual void Begin(GLuint query) = 0;
  virtual void End() = 0;
  virtual bool IsAvailable(GLuint query) = 0;
  /// Waits for it.
  virtual GLuint ReadCount(GLuint query) = 0;
  /// How many times one pixel is counted.
  virtual u32 GetCountsPerPixel() const { return 1; }

private:
  struct Entry
  {
    // Generated along with the ring, so a context has to be current when the object is
    // constructed.
    Query query = Query::Generate();
    PerfQueryGroup group{};
  };

  void TakeOldest()
  {
    const Entry& entry = m_ring[m_query_readback_pos];
    // The guest expects the pixels of its own EFB.
    const u64 host_area =
        u64(g_framebuffer_manager->GetEFBWidth()) * g_framebuffer_manager->GetEFBHeight();
    // Multiplies before dividing to keep precision, and in 64 bits so that the product fits. With
    // a host EFB twice as wide and twice as high, a count of 4000 becomes 1000; at 4 counts per
    // pixel, 250 are added.
    const u64 count = u64(ReadCount(entry.query)) * EFB_WIDTH * EFB_HEIGHT / host_area;
    m_results[entry.group] += u32(count / GetCountsPerPixel());
    RemoveOldest(1);
  }

  std::array<Entry, PERF_QUERY_BUFFER_SIZE> m_ring;
};

class QueryObjectPerfQuery final
    : public OGLPerfQuery<GLObject<GLuint, &glDeleteQueries, &glGenQueries>>
{
public:
  explicit QueryObjectPerfQuery(GLenum target) : m_target(target) {}

private:
  static GLuint Get(GLuint query, GLenum name)
  {
    GLuint value = 0;
    glGetQueryObjectuiv(query, name, &value);
    return value;
  }

  void Begin(GLuint query) override { glBeginQuery(m_target, query); }
  void End() override { glEndQuery(m_target); }
  bool IsAvailable(GLuint query) override { return Get(query, GL_QUERY_RESULT_AVAILABLE); }
  GLuint ReadCount(GLuint query) override { return Get(query, GL_QUERY_RESULT); }
  // GL_SAMPLES_PASSED counts samples, so a fully covered pixel counts 4 times with 4 samples. The
  // lower bound of 1 keeps the divisor in TakeOldest from being zero.
  u32 GetCountsPerPixel() const override
  {
    return std::max<u32>(g_active_video_settings.multisamples, 1);
  }

  const GLenum m_target;
};

// The NV calls take no target, and the default of one count per pixel stays in force.
class NVOcclusionPerfQuery final
    : public OGLPerfQuery<GLObject<GLuint, &glDeleteOcclusionQueriesNV, &glGenOcclusionQueriesNV>>
{
  static GLuint Get(GLuint query, GLenum name)
  {
    GLuint value = 0;
    glGetOcclusionQueryuivNV(query, name, &value);
    return value;
  }

  void Begin(GLuint query) override { glBeginOcclusionQueryNV(query); }
  void End() override { glEndOcclusionQueryNV(); }
  bool IsAvailable(GLuint query) override { return Get(query, GL_PIXEL_COUNT_AVAILABLE_NV); }
  GLuint ReadCount(GLuint query) override { return Get(query, GL_PIXEL_COUNT_NV); }
};
}  // namespace

std::unique_ptr<PerfQueryBase> CreatePerfQuery(bool is_es)
{
  // The extension is asked for on ES alone; desktop GL has exact counts through GL_SAMPLES_PASSED.
  if (is_es && GLExtensions::HasExtension("GL_NV_occlusion_query_samples"))
    return std::make_unique<NVOcclusionPerfQuery>();
  // Plain ES only tells whether anything was drawn.
  return std::make_unique<QueryObjectPerfQuery>(is_es ? GL_ANY_SAMPLES_PASSED : GL_SAMPLES_PASSED);
}
}  // namespace OGL
