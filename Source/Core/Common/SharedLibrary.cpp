#include "Common/SharedLibrary.h"

#include <dlfcn.h>

namespace Common
{
bool SharedLibrary::Open(const std::string& file)
{
  Close();
  m_handle = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
  return IsOpen();
}

void SharedLibrary::Close()
{
  if (m_handle)
    dlclose(m_handle);
  m_handle = nullptr;
}

void* SharedLibrary::FindSymbol(const char* name) const
{
  // A null handle would search the program itself.
  return m_handle ? dlsym(m_handle, name) : nullptr;
}

std::string SharedLibrary::GetVersionedName(const std::string& base, int major, int minor)
{
  std::string name = "lib" + base + ".so";
  if (major >= 0)
  {
    name += "." + std::to_string(major);
    if (minor >= 0)
      name += "." + std::to_string(minor);
  }
  return name;
}
}  // namespace Common
