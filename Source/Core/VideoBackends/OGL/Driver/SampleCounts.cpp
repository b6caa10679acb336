/*
 * Finds the sample counts by one of three paths. Without multisampling the answer is just 1.
 * Contexts that can be asked per format have the EFB's color and depth formats queried and the two
 * lists intersected, while older ones have a list built by halving their largest count. The counts
 * come out ascending and start with 1.
 */
#include "VideoBackends/OGL/Driver/SampleCounts.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <set>

#include <fmt/ranges.h>

#include "Common/Alert.h"
#include "Common/GL/GLExtensions/GLExtensions.h"
#include "Common/GL/GLHelpers.h"
#include "VideoBackends/OGL/Driver/OGLConfig.h"
#include "VideoBackends/OGL/TextureFormats.h"
#include "VideoCommon/EFB/FramebufferManager.h"

namespace OGL
{
namespace
{
std::set<u32> QueryFormat(AbstractTextureFormat format, const char* plural, const char* singular)
{
  // Both queries below share the target and the format and differ in what they ask for and how
  // many integers may be written back.
  const auto query = [&](GLenum name, GLsizei count, GLint* values)
  {
    glGetInternalformativ(GL_TEXTURE_2D_MULTISAMPLE_ARRAY, ToGLInternalFormat(format), name, count,
                          values);
  };

  GLint num_sample_counts = 0;
  query(GL_NUM_SAMPLE_COUNTS, 1, &num_sample_counts);
  ASSERT_MSG(LogType::Video, num_sample_counts >= 0,
             "negative GL_NUM_SAMPLE_COUNTS for {} does not make sense: {}", plural,
             num_sample_counts);

  // A negative count would turn into a huge size, so it is raised to 0, which also skips the
  // second query.
  std::vector<GLint> aa_modes(std::max(num_sample_counts, 0));
  if (!aa_modes.empty())
    query(GL_SAMPLES, num_sample_counts, aa_modes.data());
  ASSERT_MSG(LogType::Video, std::ranges::is_sorted(aa_modes, std::greater{}),
             "GPU driver didn't return sorted {} AA modes: [{}]", singular,
             fmt::join(aa_modes, ", "));

  // Adds the single-sample case, which the query need not report. The set sorts and drops
  // duplicates: a reply of 8, 4, 2 becomes 1, 2, 4, 8.
  aa_modes.push_back(1);
  return {aa_modes.begin(), aa_modes.end()};
}

std::vector<u32> QueryEFBFormats()
{
  const std::set<u32> color =
      QueryFormat(FramebufferManager::GetEFBColorFormat(), "colors", "color");
  const std::set<u32> depth =
      QueryFormat(FramebufferManager::GetEFBDepthFormat(), "depth", "depth");
  std::vector<u32> both;
  // The intersection needs both inputs ascending, which the sets provide. Color 1, 2, 4, 8 with
  // depth 1, 2, 4 gives 1, 2, 4; as both hold 1, the result is not empty.
  std::ranges::set_intersection(color, depth, std::back_inserter(both));
  return both;
}

/// An older context only tells its largest count.
std::vector<u32> GuessFromMaximum()
{
  using GLHelpers::GetInteger;
  const GLint maximum =
      std::min({GetInteger(GL_MAX_SAMPLES), GetInteger(GL_MAX_COLOR_TEXTURE_SAMPLES),
                GetInteger(GL_MAX_DEPTH_TEXTURE_SAMPLES)});
  std::vector<u32> counts;
  // A maximum of 8 pushes 8, 4, 2, then 1 follows and the reversal gives 1, 2, 4, 8. A maximum of
  // 0 or 1 skips the loop and leaves just 1.
  for (GLint count = maximum; count > 1; count /= 2)
    counts.push_back(count);
  counts.push_back(1);
  std::ranges::reverse(counts);
  return counts;
}
}  // namespace

std::vector<u32> FindSampleCounts()
{
  if (!g_ogl_config.bSupportsMSAA)
    return {1};
  if (GLExtensions::HasExtension("VERSION_4_2") || GLExtensions::HasExtension("VERSION_GLES_3"))
    return QueryEFBFormats();
  return GuessFromMaximum();
}
}  // namespace OGL
