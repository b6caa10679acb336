/*
 * Holds an ini file as lines, each with its original text beside the key and value parsed from it.
 * `Load` sorts the lines into sections, `Get` and `Set` work on the parsed parts, and `Save`
 * writes the texts back in order. Lookups of keys go through `FindLine`, so that reading, setting
 * and listing agree on which of several equal keys counts.
 */
#include "Common/Formats/IniDocument.h"

#include <algorithm>
#include <utility>

#include "Common/Files/FileUtil.h"
#include "Common/Log.h"

namespace Common
{
IniDocument::Section::Line IniDocument::Section::ParseLine(std::string_view text)
{
  Line line{std::string(text), {}, {}};
  SplitKeyValueLine(text, &line.key, &line.value);
  return line;
}

const IniDocument::Section::Line* IniDocument::Section::FindLine(std::string_view key) const
{
  // Searches from the end, so the last of several equal keys wins. Lines without a key are passed
  // over, or an empty `key` would match comments. The pointer holds until `m_lines` changes.
  const auto it = std::find_if(m_lines.rbegin(), m_lines.rend(),
                               [key](const Line& line)
                               { return !line.key.empty() && EqualsIgnoringCase(line.key, key); });
  return it == m_lines.rend() ? nullptr : &*it;
}

bool IniDocument::Section::Get(std::string_view key, std::string* value,
                               std::string_view default_value) const
{
  // A key with an empty value counts as found, and the default is not used. When the result is
  // false, `*value` is left as it was.
  if (const Line* line = FindLine(key))
    *value = line->value;
  else if (!default_value.empty())
    *value = default_value;
  else
    return false;
  return true;
}

void IniDocument::Section::Set(std::string_view key, std::string_view value)
{
  // A value is one line, and reads back as it was written.
  std::string text(value);
  // A line break would end the value early and turn its rest into another line on the next load.
  std::replace_if(
      text.begin(), text.end(), [](char c) { return c == '\n' || c == '\r'; }, ' ');
  const bool in_quotes = text.size() >= 2 && text.front() == '"' && text.back() == '"';
  // Reading trims blanks and removes one pair of quotes, so values that would lose something get
  // an extra pair. The value "x" with its quotes is written as ""x"" and reads back with one pair.
  const char* const quote = in_quotes || TrimBlanks(text) != text ? "\"" : "";
  Line line{fmt::format("{} = {}{}{}", key, quote, text, quote), std::string(key), text};

  if (const Line* old = FindLine(key))
  {
    // An equal value leaves the line untouched, with its own spacing. Otherwise the line is
    // replaced in its place; earlier lines with the same key remain but don't count.
    if (old->value != text)
      m_lines[std::size_t(old - m_lines.data())] = std::move(line);
    return;
  }
  // Blank lines at the end separate this section from the next.
  const auto last = std::find_if(m_lines.rbegin(), m_lines.rend(),
                                 [](const Line& l) { return !TrimBlanks(l.text).empty(); });
  // `base()` points just past the last line that is not blank, or to the beginning if there is
  // none.
  m_lines.insert(last.base(), std::move(line));
}

std::vector<std::string> IniDocument::Section::GetLines() const
{
  std::vector<std::string> lines;
  for (const Line& line : m_lines)
  {
    if (line.key.empty())
      lines.push_back(line.text);
  }
  return lines;
}

std::vector<std::string> IniDocument::Section::GetKeys() const
{
  std::vector<std::string> keys;
  for (const Line& line : m_lines)
  {
    // Compares addresses, so a repeated key is listed where its last line stands: a, b, A gives b,
    // A.
    if (!line.key.empty() && FindLine(line.key) == &line)
      keys.push_back(line.key);
  }
  return keys;
}

bool IniDocument::Load(const std::string& path, bool keep_current_data)
{
  if (!keep_current_data)
  {
    m_first_lines.clear();
    m_sections.clear();
  }
  std::string contents;
  // The old data is already gone here, so a failed load leaves an empty document unless
  // `keep_current_data` was set.
  if (!FileUtil::LoadFileContents(path, &contents))
    return false;

  std::string_view text = contents;
  if (text.starts_with("\xEF\xBB\xBF"))  // some editors begin a UTF-8 file with it
    text.remove_prefix(3);
  Section* section = nullptr;
  for (std::string& line : SplitString(text, '\n'))
  {
    StripTrailingChar(&line, '\r');
    const std::size_t end = line.find(']');
    if (line.starts_with('[') && end != line.npos)
    {
      const std::string_view name = std::string_view(line).substr(1, end - 1);
      const bool known = FindSection(name) != nullptr;
      // A section that comes up again goes on in the first one of that name, whose header stays.
      // The pointer survives new sections because a `std::list` doesn't move its elements.
      section = &FindOrAddSection(name);
      if (!known)
        section->m_header = line;
    }
    else if (section)
      section->m_lines.push_back(Section::ParseLine(line));
    else
      m_first_lines.push_back(line);
  }
  return true;
}

bool IniDocument::Save(const std::string& path) const
{
  std::string text;
  for (const std::string& line : m_first_lines)
    text += line + '\n';
  for (const Section& section : m_sections)
  {
    text += section.m_header + '\n';
    for (const Section::Line& line : section.m_lines)
      text += line.text + '\n';
  }
  const auto failure = FileUtil::ReplaceFileContents(path, text);
  if (failure)
    LogError(LogType::General, "can't save {}: {}", path, failure->error.message());
  return !failure;
}

const IniDocument::Section* IniDocument::FindSection(std::string_view name) const
{
  const auto it = std::find_if(m_sections.begin(), m_sections.end(),
                               [name](const Section& section)
                               { return EqualsIgnoringCase(section.GetName(), name); });
  return it == m_sections.end() ? nullptr : &*it;
}

IniDocument::Section* IniDocument::FindSection(std::string_view name)
{
  return const_cast<Section*>(std::as_const(*this).FindSection(name));
}

IniDocument::Section& IniDocument::FindOrAddSection(std::string_view name)
{
  if (Section* section = FindSection(name))
    return *section;
  return m_sections.emplace_back(std::string(name));
}

void IniDocument::SplitKeyValueLine(std::string_view line, std::string* key, std::string* value)
{
  key->clear();
  value->clear();
  const std::size_t equals = line.find('=');
  // Only a "#" in the very first column makes a comment.
  if (line.starts_with('#') || equals == line.npos)
    return;
  *key = TrimBlanks(line.substr(0, equals));
  std::string_view text = TrimBlanks(line.substr(equals + 1));
  // The size test keeps a single quote character from counting as both the opening and the closing
  // one.
  if (text.size() >= 2 && text.front() == '"' && text.back() == '"')
    text = text.substr(1, text.size() - 2);
  *value = text;
}
}  // namespace Common
