#pragma once

#include <list>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "Common/Text.h"

namespace Common
{
/// An ini file: sections and keys without regard to case, in their order, with the lines that are
/// no key = value kept as they stand.
class IniDocument
{
public:
  class Section
  {
  public:
    explicit Section(std::string name) : m_name(std::move(name)) {}

    const std::string& GetName() const { return m_name; }
    bool Exists(std::string_view key) const;
    /// The value, else the default unless that is empty. False when there is neither.
    bool Get(std::string_view key, std::string* value, std::string_view default_value = {}) const;
    void Set(std::string_view key, std::string value);
    bool Delete(std::string_view key);

    /// Every line of the section that is no key = value, comments included.
    const std::vector<std::string>& GetLines() const { return m_lines; }
    void SetLines(std::vector<std::string> lines) { m_lines = std::move(lines); }
    const std::vector<std::string>& GetKeys() const { return m_keys; }

  private:
    friend class IniDocument;
    std::string m_name;
    std::map<std::string, std::string, LessIgnoringCase> m_values;
    std::vector<std::string> m_keys;  // in the file's order
    std::vector<std::string> m_lines;
  };

  /// False when the file can't be read. `keep_current_data` adds to what is there.
  bool Load(const std::string& path, bool keep_current_data = false);
  /// Replaces the file whole.
  bool Save(const std::string& path) const;

  Section* FindSection(std::string_view name);
  const Section* FindSection(std::string_view name) const;
  Section& FindOrAddSection(std::string_view name);
  bool DeleteSection(std::string_view name);
  const std::list<Section>& GetSections() const { return m_sections; }

  /// Splits "key = value" at the first "=" and trims both. Without one, and for comments, both stay
  /// empty. One pair of double quotes round the value is removed.
  static void SplitKeyValueLine(std::string_view line, std::string* key, std::string* value);

private:
  std::list<Section> m_sections;
};
}  // namespace Common
