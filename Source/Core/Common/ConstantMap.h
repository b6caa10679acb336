#pragma once

#include <algorithm>
#include <cstddef>

namespace Common
{
/// An ordered map whose rows are constant data: nothing is built when the program starts.
///   constexpr Common::ConstantMap<u32, std::string_view>::Row NAMES[] = {{1, "one"}, {2, "two"}};
///   constinit const Common::ConstantMap<u32, std::string_view> Names{NAMES};
template <typename Key, typename Value>
class ConstantMap
{
public:
  struct Row
  {
    Key key;
    Value value;
  };

  /// Rows that are not in ascending order of their keys do not compile.
  template <std::size_t N>
  consteval explicit ConstantMap(const Row (&rows)[N]) : m_rows(rows), m_size(N)
  {
    for (std::size_t i = 1; i < N; ++i)
    {
      if (!(rows[i - 1].key < rows[i].key))
        throw "rows are out of order";
    }
  }

  /// Null for a key without a row.
  constexpr const Value* Find(const Key& key) const
  {
    const Row* const row = std::lower_bound(
        begin(), end(), key, [](const Row& a, const Key& wanted) { return a.key < wanted; });
    return row != end() && !(key < row->key) ? &row->value : nullptr;
  }

  constexpr const Row* begin() const { return m_rows; }
  constexpr const Row* end() const { return m_rows + m_size; }
  constexpr std::size_t size() const { return m_size; }

private:
  const Row* m_rows;
  std::size_t m_size;
};
}  // namespace Common
