// Extracting a plain image must cost little more than copying it down to the disk and hashing the
// copy.

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>

#include "FileTree.h"
#include "Source/Core/DiscIO/TestDisc.h"
#include "TemporaryFolder.h"
#include "launcher/game/ExtractDisc.h"

namespace
{
struct Cost
{
  double seconds = 1e9;
  double cpu_seconds = 1e9;
};

/// Runs `work` in a process of its own and keeps the lowest cost of all rounds.
void Measure(Cost* lowest, const auto& work)
{
  sync();
  const auto start = std::chrono::steady_clock::now();
  const pid_t child = fork();
  if (child == 0)
    _exit(work() ? 0 : 1);
  int status;
  rusage usage;
  if (wait4(child, &status, 0, &usage) != child || status != 0)
  {
    std::fputs("a measured command failed\n", stderr);
    std::exit(1);
  }
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
  const auto seconds = [](const timeval& value)
  { return double(value.tv_sec) + double(value.tv_usec) / 1e6; };
  lowest->seconds = std::min(lowest->seconds, time.count());
  lowest->cpu_seconds =
      std::min(lowest->cpu_seconds, seconds(usage.ru_utime) + seconds(usage.ru_stime));
}

/// The value in KiB of a line of this process's status.
long ReadStatus(const std::string& name)
{
  std::ifstream status("/proc/self/status");
  for (std::string word; status >> word;)
  {
    if (word == name)
    {
      long value;
      status >> value;
      return value;
    }
  }
  return 0;
}

/// Few large files and many small ones, 450 MB in all.
void WriteImage(const std::filesystem::path& path)
{
  TestDisc disc = MakeSampleDisc();
  for (u32 i = 0; i < 700; ++i)
  {
    const u32 size = i % 100 == 0 ? 30 << 20 : i % 4 == 0 ? 1 << 20 : 100000 + i;
    disc.files["f" + std::to_string(i)] = MakeNoise(size, i);
  }
  WriteWholeFile(path, disc.Build());
}
}  // namespace

int main()
{
  const TemporaryFolder folder;
  const std::string image = folder / "disc.iso";
  const std::string copy = folder / "copy.iso";
  WriteImage(image);

  Cost reference, extraction;
  for (int round = 0; round < 7; ++round)
  {
    Measure(&reference,
            [&]
            {
              return std::system(("cp " + image + " " + copy + " && sync -f " + copy +
                                  " && openssl sha256 " + copy + " >/dev/null")
                                     .c_str()) == 0;
            });
    std::filesystem::remove(copy);

    Measure(&extraction,
            [&]
            {
              std::ofstream("/proc/self/clear_refs") << "5";  // begins a new memory peak
              const long idle = ReadStatus("VmRSS:");
              Launcher::ExtractionProgress progress;
              const bool valid = Launcher::ExtractDisc(image, folder.Path(), &progress).IsValid();
              if (round == 0)
              {
                std::printf("memory above idle: %.1f MiB\n",
                            double(ReadStatus("VmHWM:") - idle) / 1024);
                std::fflush(stdout);
              }
              return valid;
            });
    std::filesystem::remove_all(folder / "GXQE01");
  }
  std::printf("extraction / (cp + sync + openssl sha256): time %.2f, processor time %.2f\n",
              extraction.seconds / reference.seconds,
              extraction.cpu_seconds / reference.cpu_seconds);
}
