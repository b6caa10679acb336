/*
 * Writes the image to a temporary file, runs it through a pipe and gathers its standard output
 * until the pipe closes.
 */
#include "guest/Qemu.h"

#include <cstdio>
#include <stdexcept>

#include <fmt/format.h>

#include "TemporaryFolder.h"

namespace Guest
{
std::string RunUnderQemu(std::span<const u8> elf)
{
  const TemporaryFolder folder;
  const std::string image =
      folder.Write("guest", {reinterpret_cast<const char*>(elf.data()), elf.size()});
  std::filesystem::permissions(image, std::filesystem::perms::owner_all);
  const std::string command = "exec qemu-ppc -cpu 750cl " + image;
  std::string output;
  std::FILE* const pipe = popen(command.c_str(), "r");
  if (pipe)
  {
    char buffer[65536];
    for (std::size_t size; (size = std::fread(buffer, 1, sizeof(buffer), pipe)) != 0;)
      output.append(buffer, size);
  }
  // pclose waits for the program and gives a wait status, so exit code 1 appears as 0x100; -1
  // stands for a failed popen.
  const int status = pipe ? pclose(pipe) : -1;
  if (status != 0)
    throw std::runtime_error(fmt::format("qemu-ppc ended with status {:#x}", status));
  return output;
}
}  // namespace Guest
