// What it costs each draw to find that its texture is unchanged, when every byte is hashed.
#include <xxhash.h>

#include "Ratio.h"
#include "Source/Core/VideoCommon/Textures/TextureRig.h"
#include "video/TestVideo.h"

namespace
{
constexpr GuestTexture TEXTURE{0x10000, TextureFormat::RGBA8, 256, 256};
constexpr std::size_t SIZE = 256 * 1024;

void HashWithXXH64(benchmark::State& state)
{
  for (auto _ : state)
    benchmark::DoNotOptimize(XXH64(&RAM()[TEXTURE.address], SIZE, 0));
}
BENCHMARK(HashWithXXH64);

void LoadUnchangedTexture(benchmark::State& state)
{
  SetUnit(TEXTURE);
  for (auto _ : state)
    benchmark::DoNotOptimize(g_texture_cache->Load(0));
}
BENCHMARK(LoadUnchangedTexture);
}  // namespace

int main(int argc, char** argv)
{
  TestVideo video;
  if (!video.Start(SOFTWARE))
    return 1;
  FillWithNoise(RAM().subspan(TEXTURE.address, SIZE), 1);
  return RunWithRatios(argc, argv);
}
