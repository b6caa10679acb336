/*
 * Checks the tables that translate between abstract and DXGI formats, the choice of vertex formats
 * and the wording of result codes. An AlertRecorder catches the alerts, so a test can demand
 * silence for valid formats and messages for the rest. Nothing here starts a backend.
 */
#include <gmock/gmock.h>

#include "AlertRecorder.h"
#include "Common/HRWrap.h"
#include "VideoBackends/D3DCommon/Formats.h"
#include "VideoBackends/D3DCommon/InputElements.h"
#include "VideoCommon/Gfx/AbstractTexture.h"

using namespace D3DCommon;
using enum AbstractTextureFormat;

TEST(Direct3DFormats, ComeBackAsWhatTheyWere)
{
  AlertRecorder alerts;
  for (u32 i = 0; i < u32(Undefined); i++)
  {
    const auto format = AbstractTextureFormat(i);
    if (AbstractTexture::IsDepthFormat(format))
    {
      // Depth formats go through their depth view format.
      EXPECT_EQ(GetAbstractFormatForDXGIFormat(GetDSVFormatForAbstractFormat(format)), format);
      continue;
    }
    // The typeless variant must lead back to the same format as well.
    for (const bool typeless : {false, true})
      EXPECT_EQ(GetAbstractFormatForDXGIFormat(GetDXGIFormatForAbstractFormat(format, typeless)),
                format);
  }
  // Formats without an abstract counterpart give Undefined, and without an alert.
  for (const u32 foreign : {0, 21, 29, 44, 46})
    EXPECT_EQ(GetAbstractFormatForDXGIFormat(DXGI_FORMAT(foreign)), Undefined) << foreign;
  EXPECT_EQ(alerts.Take(), "");
}

TEST(Direct3DFormats, AlertOfAUseThatTheyLack)
{
  AlertRecorder alerts;
  // This lookup falls back to a usable format, while the three for views answer with UNKNOWN.
  EXPECT_EQ(GetDXGIFormatForAbstractFormat(Undefined, false), DXGI_FORMAT_R8G8B8A8_UNORM);
  EXPECT_EQ(GetSRVFormatForAbstractFormat(Undefined), DXGI_FORMAT_UNKNOWN);
  EXPECT_EQ(GetRTVFormatForAbstractFormat(DXT1, false), DXGI_FORMAT_UNKNOWN);
  EXPECT_EQ(GetDSVFormatForAbstractFormat(R32F), DXGI_FORMAT_UNKNOWN);
  // The pattern also fixes the order, one message for each call above.
  EXPECT_THAT(alerts.Take(),
              testing::ContainsRegex("texture format.*SRV format.*RTV format.*DSV format"));
}

TEST(Direct3DFormats, FitTheAttributesOfVertices)
{
  EXPECT_EQ(FindVertexFormat(ComponentFormat::Float, 2, false), DXGI_FORMAT_R32G32_FLOAT);
  EXPECT_EQ(FindVertexFormat(ComponentFormat::UnsignedByte, 4, true), DXGI_FORMAT_R8G8B8A8_UINT);
}

TEST(Direct3DResults, AreWordedWithTheirCode)
{
  EXPECT_EQ(Common::HRWrapFormatter::format(E_OUTOFMEMORY), "Not enough memory (0x8007000e)");
  // Codes without a text are still padded to eight digits.
  EXPECT_EQ(Common::HRWrapFormatter::format(0x1234), "Unknown error (0x00001234)");
}
