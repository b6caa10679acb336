// What reading a large replacement costs beyond reading its bytes.
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "Ratio.h"
#include "TemporaryFolder.h"
#include "VideoCommon/Assets/TextureAssetFile.h"

namespace
{
std::string s_path;

void ReadWithFread(benchmark::State& state)
{
  // Allocated once, outside the loop, whereas ReadAsTexture starts with an empty object each time.
  // Its ratio therefore includes making room for the texels.
  std::vector<char> bytes(std::filesystem::file_size(s_path));
  for (auto _ : state)
  {
    std::FILE* const file = std::fopen(s_path.c_str(), "rb");
    benchmark::DoNotOptimize(std::fread(bytes.data(), 1, bytes.size(), file));
    std::fclose(file);
  }
}
BENCHMARK(ReadWithFread);

void ReadAsTexture(benchmark::State& state)
{
  for (auto _ : state)
  {
    VideoCommon::CustomTextureData data;
    if (!ReadTextureAssetFile("bench", s_path, AbstractTextureKind::Texture2D, &data))
      state.SkipWithError("the file was refused");
  }
}
BENCHMARK(ReadAsTexture);
}  // namespace

int main(int argc, char** argv)
{
  const TemporaryFolder folder;
  s_path = folder / "bgra.dds";
  // Uncompressed at four bytes a pixel, 2048 x 2048 pixels come to 16 MiB, without mipmaps.
  const std::string command =
      "convert -size 2048x2048 xc:#10203080 -define dds:compression=none "
      "-define dds:mipmaps=0 " +
      s_path;
  // If the file can't be made there is nothing to measure, and the program ends with 1.
  return std::system(command.c_str()) == 0 ? RunWithRatios(argc, argv) : 1;
}
