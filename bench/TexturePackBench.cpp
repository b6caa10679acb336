// What a pack of 10,000 files adds to the video's start, against merely listing them.
#include <fmt/core.h>

#include "Common/Config/Layers.h"
#include "Common/Files/UserPaths.h"
#include "Ratio.h"
#include "TemporaryFolder.h"
#include "VideoCommon/Textures/HiresTextures.h"

namespace
{
void WalkTheFolder(benchmark::State& state)
{
  const std::string& root = FileUtil::LookUpUserPath(FileUtil::UserPathIndex::CustomTextures);
  // Counts folders as well as files, since the iterator visits both.
  for (auto _ : state)
    benchmark::DoNotOptimize(
        std::distance(std::filesystem::recursive_directory_iterator(root), {}));
}
BENCHMARK(WalkTheFolder);

void RegisterThePack(benchmark::State& state)
{
  for (auto _ : state)
  {
    HiresTextures::Register();
    state.PauseTiming();
    // Empties the register outside the measured time, so that each round registers the whole pack
    // anew.
    HiresTextures::Reset();
    state.ResumeTiming();
  }
}
BENCHMARK(RegisterThePack);
}  // namespace

int main(int argc, char** argv)
{
  const TemporaryFolder user;
  for (u64 i = 0; i < 10000; ++i)
  {
    // A hundred folders hold a hundred empty files each. Multiplying by an odd number modulo 2^64
    // maps no two values of i to the same result, so the names all differ.
    user.Write(fmt::format("Load/Textures/GXQE01/pack/{}/tex1_64x64_{:016x}_14.png", i / 100,
                           i * 0x9E3779B97F4A7C15),
               "");
  }
  FileUtil::SetUserDirectory(user.Path().string());
  Config::SetGameId("GXQE01");
  return RunWithRatios(argc, argv);
}
