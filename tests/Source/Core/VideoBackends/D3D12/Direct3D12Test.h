/*
 * Gives the Direct3D 12 tests a fixture that starts video on that backend, and a reader of values
 * from raw bytes.
 */
#pragma once

#include <cstring>

#include "Core/Config/GraphicsSettings.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "video/suite/Canvas.h"
#include "video/suite/RecordedDraws.h"

using testing::HasSubstr;
using testing::IsEmpty;

/// With late fences.
class Direct3D12 : public testing::Test
{
protected:
  bool Start() { return video.Start(DIRECT3D_12); }

  TestVideo video;
};

template <typename T>
T ReadAs(const std::vector<u8>& bytes, std::size_t offset = 0)
{
  T value{};
  // Taking the last byte with at() makes a read past the end throw before the copy.
  std::memcpy(static_cast<void*>(&value), &bytes.at(offset + sizeof(T) - 1) - (sizeof(T) - 1),
              sizeof(T));
  return value;
}
