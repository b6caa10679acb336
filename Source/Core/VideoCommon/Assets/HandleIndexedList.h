#pragma once

#include <list>
#include <optional>
#include <vector>

namespace VideoCommon
{
class CustomAsset;

/// Assets in an order, each at most once. Finding one by its handle takes constant time.
class HandleIndexedList
{
public:
  void PutToFront(CustomAsset* asset);
  void AddToBackIfAbsent(CustomAsset* asset);
  void Remove(const CustomAsset* asset);
  /// The list must not be empty.
  CustomAsset* TakeBack();

  bool IsEmpty() const { return m_assets.empty(); }
  std::list<CustomAsset*> Copy() const { return m_assets; }

private:
  using Position = std::optional<std::list<CustomAsset*>::iterator>;

  Position& PositionOf(const CustomAsset* asset);

  std::list<CustomAsset*> m_assets;
  std::vector<Position> m_positions;  // by handle
};
}  // namespace VideoCommon
