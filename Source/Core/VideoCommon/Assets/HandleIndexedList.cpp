/*
 * Pairs a linked list with a table of iterators into it, indexed by handle, so that moving or
 * removing an asset needs no search. An entry is set exactly while its asset is listed. This
 * relies on list iterators surviving a splice and the erasure of other elements.
 */
#include "VideoCommon/Assets/HandleIndexedList.h"

#include "VideoCommon/Assets/CustomAsset.h"

namespace VideoCommon
{
void HandleIndexedList::PutToFront(CustomAsset* asset)
{
  if (Position& position = PositionOf(asset))
    m_assets.splice(m_assets.begin(), m_assets, *position);
  else
    position = m_assets.insert(m_assets.begin(), asset);
}

void HandleIndexedList::AddToBackIfAbsent(CustomAsset* asset)
{
  if (Position& position = PositionOf(asset); !position)
    position = m_assets.insert(m_assets.end(), asset);
}

void HandleIndexedList::Remove(const CustomAsset* asset)
{
  if (Position& position = PositionOf(asset))
  {
    m_assets.erase(*position);
    position.reset();
  }
}

CustomAsset* HandleIndexedList::TakeBack()
{
  CustomAsset* const asset = m_assets.back();
  Remove(asset);
  return asset;
}

HandleIndexedList::Position& HandleIndexedList::PositionOf(const CustomAsset* asset)
{
  const u64 handle = asset->GetHandle();
  // Handle 7 grows a table of 3 entries to 8, the new ones unset.
  if (handle >= m_positions.size())
    m_positions.resize(handle + 1);
  return m_positions[handle];
}
}  // namespace VideoCommon
