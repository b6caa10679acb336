/*
 * Keeps the guest's bounding box in step with the backend's. Values set by the guest wait as dirty
 * until `Flush` writes them out, which also marks the local copy stale; the next `Get` then reads
 * it back.
 */
#include "VideoCommon/Gfx/BoundingBox.h"

#include <algorithm>

#include "Common/Alert.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
bool IsEmulated()
{
  return g_active_video_settings.bounding_box_enabled && g_backend_info.supports_bounding_box;
}
}  // namespace

void BoundingBox::Enable()
{
  SetActive(true);
}

void BoundingBox::Disable()
{
  SetActive(false);
}

void BoundingBox::Set(u32 index, s32 value)
{
  if (!VERIFY(LogType::Video, index < VALUE_COUNT))
    return;
  // The pending batch must still be drawn with the old value.
  g_vertex_manager->Flush();
  m_values[index] = value;
  m_dirty[index] = true;
}

s32 BoundingBox::Get(u32 index)
{
  if (!VERIFY(LogType::Video, index < VALUE_COUNT))
    return 0;
  g_vertex_manager->Flush();
  if (!m_valid)
    ReadBack();
  return m_values[index];
}

void BoundingBox::Flush()
{
  if (!IsEmulated())
    return;
  m_valid = false;

  // Joins neighbouring dirty values into one write: with only 1 and 2 dirty, there is a single
  // `Write` of two values from index 1.
  for (auto end = m_dirty.begin(); end != m_dirty.end();)
  {
    const auto first = std::find(end, m_dirty.end(), true);
    end = std::find(first, m_dirty.end(), false);
    const u32 index = u32(first - m_dirty.begin());
    if (first != end)
      Write(index, std::span(m_values).subspan(index, end - first));
  }
  m_dirty = {};
}

void BoundingBox::SetActive(bool active)
{
  g_vertex_manager->Flush();
  m_active = active;
}

void BoundingBox::ReadBack()
{
  const std::vector<s32> values = Read(0, VALUE_COUNT);
  for (std::size_t i = 0; i < std::min(values.size(), m_values.size()); i++)
  {
    // A dirty value hasn't reached the backend yet, so what was read is older.
    if (!m_dirty[i])
      m_values[i] = values[i];
  }
  m_valid = true;
}
