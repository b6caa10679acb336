/*
 * Joins a recording backend to a test video system, and gives tests short ways to write registers,
 * prepare the shader constants and read them. The usual order is to set capabilities and settings,
 * call Start, write registers, call Prepare, and then look at the constants or at the backend's
 * current state.
 */
#pragma once

#include <bit>
#include <vector>

#include <gmock/gmock.h>

#include "VideoCommon/Draw/GeometryShaderManager.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/Draw/VertexShaderManager.h"
#include "VideoCommon/Feed/RegisterWrites.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Registers/CPMemory.h"
#include "VideoCommon/Registers/XFMemory.h"
#include "VideoCommon/VideoSettings.h"
#include "video/RecordingBackend.h"
#include "video/TestVideo.h"

/// For tests that write registers and look at what the shaders and the backend are told.
class RegisterRig : public testing::Test
{
protected:
  // Apart from SetUp, so that a test can set the backend's capabilities first, and can start again
  // for its next case.
  void Start() { ASSERT_TRUE(video.Start(backend)); }

  static void WriteWord(u32 address, u32 word) { WriteXF(address, {&word, 1}); }
  static void WriteFloats(u32 address, const std::vector<float>& values)
  {
    // The registers take words, so a float goes in by its bits: 1.0f is written as 0x3F800000, not
    // as 1.
    std::vector<u32> words;
    for (const float value : values)
      words.push_back(std::bit_cast<u32>(value));
    WriteXF(address, words);
  }

  /// As before a draw.
  void Prepare(PrimitiveKind primitive = PrimitiveKind::Triangles)
  {
    vertex.PrepareConstants({}, video.system.GetXFStateTracker());
    geometry.PrepareConstants(primitive);
    pixel.PrepareConstants();
  }

  // The order of these members matters: the backend is destroyed after the video system that uses
  // it, and the references below are taken from a system that already exists.
  RecordingBackend backend;
  TestVideo video;
  VertexShaderManager& vertex = video.system.GetVertexShaderManager();
  GeometryShaderManager& geometry = video.system.GetGeometryShaderManager();
  PixelShaderManager& pixel = video.system.GetPixelShaderManager();
  const VSBlock& vs = vertex.constants;
  const GSBlock& gs = geometry.constants;
  const PSBlock& ps = pixel.constants;
};
