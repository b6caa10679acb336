#pragma once

#include <list>
#include <string>
#include <string_view>
#include <vector>

#include "Common/Text.h"

namespace Common
{
/// An ini file: sections and keys without regard to case. Every line is kept in its place, so that
/// saving changes only what was set.
class IniDocument
{
public:
  class Section
  {
  public:
    explicit Section(std::string name) : m_name(std::move(name)), m_header("[" + m_name + "]") {}

    const std::string& GetName() const { return m_name; }
    bool Exists(std::string_view key) const { return FindLine(key) != nullptr; }
    /// The value, else the default unless that is empty. False when there is neither.
    bool Get(std::string_view key, std::string* value, std::string_view default_value = {}) const;
    void Set(std::string_view key, std::string_view value);

    /// Every line of the section that is no key = value, comments included.
    std::vector<std::string> GetLines() const;
    /// In the file's order, each once.
    std::vector<std::string> GetKeys() const;

  private:
    friend class IniDocument;
    struct Line
    {
      std::string text;
      std::string key;  // empty in a line that is no key = value
      std::string value;
    };
    static Line ParseLine(std::string_view text);
    /// The last line of the key, which is the one that counts.
    const Line* FindLine(std::string_view key) const;

    std::string m_name;
    std::string m_header;
    std::vector<Line> m_lines;
  };

  /// False when the file can't be read. `keep_current_data` adds to what is there.
  bool Load(const std::string& path, bool keep_current_data = false);
  /// Replaces the file whole.
  bool Save(const std::string& path) const;

  Section* FindSection(std::string_view name);
  const Section* FindSection(std::string_view name) const;
  Section& FindOrAddSection(std::string_view name);
  const std::list<Section>& GetSections() const { return m_sections; }

  /// Splits "key = value" at the first "=" and trims both. Without one, and for comments, both stay
  /// empty. One pair of double quotes round the value is removed.
  static void SplitKeyValueLine(std::string_view line, std::string* key, std::string* value);

private:
  std::vector<std::string> m_first_lines;  // before any section
  std::list<Section> m_sections;
};
}  // namespace Common
