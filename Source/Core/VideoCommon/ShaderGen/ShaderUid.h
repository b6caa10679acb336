#pragma once

#include <compare>
#include <cstring>
#include <type_traits>

/// The record that decides a shader's text, as a key. Keys are compared and hashed as bytes and
/// stored in files, so every bit of a record belongs to a named field and starts as 0.
template <typename Record>
class ShaderUid
{
public:
  ShaderUid() = default;
  explicit ShaderUid(const Record& record) : m_record(record) {}

  Record& operator*() { return m_record; }
  const Record& operator*() const { return m_record; }
  Record* operator->() { return &m_record; }
  const Record* operator->() const { return &m_record; }

  bool operator==(const ShaderUid& other) const { return Compare(other) == 0; }
  std::strong_ordering operator<=>(const ShaderUid& other) const { return Compare(other) <=> 0; }

private:
  static_assert(std::has_unique_object_representations_v<Record>);

  int Compare(const ShaderUid& other) const
  {
    return std::memcmp(&m_record, &other.m_record, sizeof(Record));
  }

  Record m_record{};
};
