#include "guest/Qemu.h"

#include <cstdio>
#include <stdexcept>

#include <sys/mman.h>
#include <unistd.h>

#include <fmt/format.h>

namespace Guest
{
std::string RunUnderQemu(std::span<const u8> elf)
{
  const int image = memfd_create("guest", 0);
  if (image < 0 || write(image, elf.data(), elf.size()) != ssize_t(elf.size()))
    throw std::runtime_error("can't make the guest's image");
  const std::string command =
      fmt::format("exec qemu-ppc -cpu 750cl /proc/{}/fd/{}", getpid(), image);
  std::string output;
  std::FILE* const pipe = popen(command.c_str(), "r");
  if (pipe)
  {
    char buffer[65536];
    for (std::size_t size; (size = std::fread(buffer, 1, sizeof(buffer), pipe)) != 0;)
      output.append(buffer, size);
  }
  const int status = pipe ? pclose(pipe) : -1;
  close(image);
  if (status != 0)
    throw std::runtime_error(fmt::format("qemu-ppc ended with status {:#x}", status));
  return output;
}
}  // namespace Guest
