#pragma once

#include <array>
#include <span>
#include <vector>

#include "Common/Memory/GlobalOwner.h"
#include "Common/Types.h"

/// The box round all pixels that were drawn: left, right, top and bottom. A backend keeps the copy
/// that draws grow; this keeps the one that the guest reads and writes. Video thread.
class BoundingBox
{
public:
  static constexpr u32 VALUE_COUNT = 4;

  virtual ~BoundingBox() = default;

  virtual bool Initialize() = 0;
  /// The backend's copy.
  virtual std::vector<s32> Read(u32 first, u32 count) = 0;
  virtual void Write(u32 first, std::span<const s32> values) = 0;

  bool IsEnabled() const { return m_active; }
  /// These four draw the pending batch first.
  void Enable();
  void Disable();
  void Set(u32 index, s32 value);
  s32 Get(u32 index);

  /// Before a draw: hands what was set to the backend, whose copy is the newer one from then on.
  void Flush();

private:
  void SetActive(bool active);
  void ReadBack();

  bool m_active = false;
  std::array<s32, VALUE_COUNT> m_values{};
  std::array<bool, VALUE_COUNT> m_dirty{};
  bool m_valid = true;
};

/// Null while no video backend runs.
inline Common::GlobalOwner<BoundingBox> g_bounding_box;
