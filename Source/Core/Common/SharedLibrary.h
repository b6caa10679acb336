#pragma once

#include <string>

namespace Common
{
/// A library that is loaded at run time.
class SharedLibrary
{
public:
  SharedLibrary() = default;
  explicit SharedLibrary(const std::string& file) { Open(file); }
  ~SharedLibrary() { Close(); }
  SharedLibrary(const SharedLibrary&) = delete;
  SharedLibrary& operator=(const SharedLibrary&) = delete;

  bool Open(const std::string& file);
  void Close();
  bool IsOpen() const { return m_handle != nullptr; }
  void* FindSymbol(const char* name) const;
  /// False, with `*function` null, when the library is not open or lacks it.
  template <typename Function>
  bool FindFunction(const char* name, Function** function) const
  {
    *function = reinterpret_cast<Function*>(FindSymbol(name));
    return *function != nullptr;
  }

  /// ("vulkan", 1) is libvulkan.so.1; -1 leaves a number out.
  static std::string GetVersionedName(const std::string& base, int major = -1, int minor = -1);

private:
  void* m_handle = nullptr;
};
}  // namespace Common
