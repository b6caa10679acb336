#pragma once

#include <cstddef>

namespace Common
{
/// A large table whose pages exist once they are touched, and read as zero before.
class OnDemandRegion
{
public:
  OnDemandRegion() = default;
  ~OnDemandRegion();
  OnDemandRegion(const OnDemandRegion&) = delete;
  OnDemandRegion& operator=(const OnDemandRegion&) = delete;

  bool Reserve(std::size_t size);
  void Clear();
  void Release();
  void* GetData() const { return m_data; }
  std::size_t GetSize() const { return m_size; }

private:
  void* m_data = nullptr;
  std::size_t m_size = 0;
};
}  // namespace Common
