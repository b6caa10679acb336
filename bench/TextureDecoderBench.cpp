#include <cstring>
#include <vector>

#include "RandomBytes.h"
#include "Ratio.h"
#include "VideoCommon/Registers/TextureFormats.h"
#include "VideoCommon/Textures/TextureDecoder.h"

// Decoding a texture against copying its decoded texels. The goals: at most 2 for RGB565, 5 for I8,
// RGBA8 and C8, 6 for RGB5A3, 9 for C14X2, 10 for the XFB and 12 for CMPR.

constexpr s32 SIDE = 1024;
constexpr std::size_t DECODED_SIZE = SIDE * SIDE * 4;

static void CopyTheResult(benchmark::State& state)
{
  const std::vector<u8> source = RandomBytes(DECODED_SIZE, 1);
  std::vector<u8> texels(DECODED_SIZE);
  for (auto _ : state)
  {
    std::memcpy(texels.data(), source.data(), DECODED_SIZE);
    benchmark::DoNotOptimize(texels.data());
    benchmark::ClobberMemory();
  }
}
BENCHMARK(CopyTheResult);

template <TextureFormat format>
static void Decode(benchmark::State& state)
{
  const std::vector<u8> source = RandomBytes(DECODED_SIZE, 1);
  std::vector<u8> texels(DECODED_SIZE);
  for (auto _ : state)
  {
    TexDecoder_DecodeImage(texels.data(), source.data(), SIDE, SIDE, format, source.data(),
                           TLUTFormat::RGB5A3);
  }
}

using enum TextureFormat;
BENCHMARK(Decode<I4>);
BENCHMARK(Decode<I8>);
BENCHMARK(Decode<IA4>);
BENCHMARK(Decode<IA8>);
BENCHMARK(Decode<RGB565>);
BENCHMARK(Decode<RGB5A3>);
BENCHMARK(Decode<RGBA8>);
BENCHMARK(Decode<C4>);
BENCHMARK(Decode<C8>);
BENCHMARK(Decode<C14X2>);
BENCHMARK(Decode<CMPR>);
BENCHMARK(Decode<XFB>);

int main(int argc, char** argv)
{
  return RunWithRatios(argc, argv);
}
