/*
 * Gives tests a running video system whose registers pass positions through unchanged, and helpers
 * that send vertices in and read back the recorded draws. Add converts floats to the big-endian
 * bytes that the vertex loader reads and leaves them in the current batch; Flush turns the batch
 * into a draw on the backend. TakeIndexCounts flushes, reports and forgets, so each call covers
 * only what came after the one before.
 */
#pragma once

#include <bit>
#include <cstring>
#include <vector>

#include <gmock/gmock.h>

#include "Common/Swap.h"
#include "Source/Core/VideoCommon/Draw/RegisterRig.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Feed/DrawVertices.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Registers/CPMemory.h"
#include "VideoCommon/Registers/XFMemory.h"
#include "VideoCommon/VideoSettings.h"

/// Draws on the recording backend. A vertex is three floats, which are its place in clip space.
class RecordedDraws : public RegisterRig
{
protected:
  using Bytes = std::vector<u8>;
  using Floats = std::vector<float>;

  void SetUp() override { Start(); }

  // Hides the base's method, so that a test which calls it again gets the same registers too. What
  // setting up has recorded is forgotten, and the draws begin at index 0.
  void Start()
  {
    RegisterRig::Start();
    SetUpRegisters();
    backend.Forget();
  }

  static void SetUpRegisters()
  {
    // Only a position, directly in the vertex. The 9 in the group means three components (bit 0)
    // of format 4, floats.
    WriteCP(CP_DESCRIPTOR_LOW, 0x200);
    WriteCP(CP_GROUP_A, 9);
    WriteFloats(XF_POSITION_MATRICES, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0});
    // 640 by 480 pixels from the corner of the EFB: the centre is 342 + 320 across and 342 + 240
    // down. The scissor offset below holds half of that 342.
    WriteFloats(XF_VIEWPORT, {320, -240, 1000, 662, 582, 1000});
    // With projection type 1 these six values make the identity matrix.
    WriteFloats(XF_PROJECTION, {1, 0, 1, 0, 1, 0});
    WriteWord(XF_PROJECTION_TYPE, 1);
    WriteBP(BP_SCISSOR_OFFSET, 171 << 10 | 171);
  }

  static Bytes BigEndian(const Floats& values)
  {
    Bytes bytes(values.size() * 4);
    for (std::size_t i = 0; i < values.size(); ++i)
      Common::WriteBigEndian<float>(&bytes[i * 4], values[i]);
    return bytes;
  }
  static Floats AsFloats(std::span<const u8> bytes)
  {
    Floats values(bytes.size() / 4);
    // Copied byte by byte, since a span of bytes need not be aligned for floats.
    std::copy_n(bytes.data(), values.size() * 4, reinterpret_cast<u8*>(values.data()));
    return values;
  }

  static void Add(GXPrimitive primitive, const Floats& positions)
  {
    DrawVertices(primitive, 0, u16(positions.size() / 3), BigEndian(positions));
  }
  static void AddAtOrigin(GXPrimitive primitive, u32 count) { Add(primitive, Floats(3 * count)); }
  static void Flush() { g_vertex_manager->Flush(); }
  static void DrawTriangles(u32 count = 1)
  {
    for (u32 i = 0; i < count; ++i)
    {
      AddAtOrigin(GXPrimitive::Triangles, 3);
      // Without this the triangles would gather in one batch and come out as one draw.
      Flush();
    }
  }

  /// The number of indices of each draw since the last call.
  std::vector<std::size_t> TakeIndexCounts()
  {
    Flush();
    std::vector<std::size_t> counts;
    for (const RecordingBackend::Draw& draw : backend.draws)
      counts.push_back(draw.indices.size());
    backend.Forget();
    return counts;
  }
};
