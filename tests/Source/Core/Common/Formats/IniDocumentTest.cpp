/*
 * Checks the INI document class and the JSON helpers, mostly through real files in a temporary
 * folder. The INI tests split single lines, then run a load, change, save and reload cycle that
 * compares the saved text byte for byte, then ask a bare section for missing keys. The JSON test
 * gives the parser texts and unusual files, and looks at the returned flag together with the error
 * text.
 */
#include <sys/stat.h>

#include <gmock/gmock.h>

#include "Common/Files/FileUtil.h"
#include "Common/Formats/IniDocument.h"
#include "Common/Formats/Json.h"
#include "TemporaryFolder.h"

using Common::IniDocument;
using testing::ElementsAre;

TEST(IniDocument, SplitsLines)
{
  // Only the first equals sign separates, so "\ta b=c = d\r\n" gives "a b" and "c = d", without
  // the tab and the line end. One pair of quotes is taken off and protects the blanks inside it, a
  // doubled pair loses only the outer one, and a lone quote stays.
  const struct
  {
    const char *line, *key, *value;
  } cases[] = {
      {"key = value", "key", "value"},
      {"\ta b=c = d\r\n", "a b", "c = d"},
      {"key = \"  quoted \"", "key", "  quoted "},
      {"key = \"\"twice\"\"", "key", "\"twice\""},
      {"key = \"", "key", "\""},
      {"key =", "key", ""},
      {"#key = value", "", ""},
      {"no separator", "", ""},
      {"", "", ""},
  };
  for (const auto& c : cases)
  {
    // Starting from "old" shows that a line without a pair empties both outputs instead of leaving
    // them alone.
    std::string key = "old", value = "old";
    IniDocument::SplitKeyValueLine(c.line, &key, &value);
    EXPECT_THAT((std::array{key, value}), ElementsAre(c.key, c.value)) << c.line;
  }
}

TEST(IniDocument, SavingChangesOnlyWhatWasSet)
{
  const TemporaryFolder folder;
  // The byte order mark and the carriage returns are gone after saving; the header's comment, the
  // indent and the first of the two Speed lines have to survive.
  const std::string file = folder.Write("a.ini",
                                        "\xEF\xBB\xBF; first\r\n"
                                        "[Core] ; the machine\r\n"
                                        "  Speed=1\r\n"
                                        "# note\r\n"
                                        "raw line\r\n"
                                        "Speed = 2\r\n"
                                        "\r\n"
                                        "[Other]\r\n"
                                        "x = \"1\"\r\n");
  IniDocument document;
  ASSERT_TRUE(document.Load(file));
  // Section names match in any case, so this finds [Core] and adds nothing.
  IniDocument::Section& core = document.FindOrAddSection("CORE");
  std::string value;
  EXPECT_TRUE(core.Get("speed", &value));
  // The last of two equal keys wins, and GetKeys names it once.
  EXPECT_EQ(value, "2");
  EXPECT_THAT(core.GetKeys(), ElementsAre("Speed"));
  EXPECT_THAT(core.GetLines(), ElementsAre("# note", "raw line", ""));

  // Changes only the line that supplied the value, which is the second; the first keeps its 1.
  core.Set("Speed", "3");
  // The new line lands before the blank line that closes the section. The line break becomes a
  // blank to keep the value on one line, and the outer blanks need quotes to survive the next
  // load.
  core.Set("Name", " a\nb ");
  // The value without its quotes is 1 already, so the line stays as it was written.
  document.FindOrAddSection("Other").Set("X", "1");
  // A value with quotes of its own is saved with a second pair, because loading takes one pair
  // off.
  document.FindOrAddSection("New").Set("Key", "\"in quotes\"");
  ASSERT_TRUE(document.Save(file));

  std::string contents;
  ASSERT_TRUE(FileUtil::LoadFileContents(file, &contents));
  EXPECT_EQ(contents,
            "; first\n"
            "[Core] ; the machine\n"
            "  Speed=1\n"
            "# note\n"
            "raw line\n"
            "Speed = 3\n"
            "Name = \" a b \"\n"
            "\n"
            "[Other]\n"
            "x = \"1\"\n"
            "[New]\n"
            "Key = \"\"in quotes\"\"\n");
  ASSERT_TRUE(document.Load(file));
  EXPECT_TRUE(document.FindSection("new")->Get("key", &value));
  EXPECT_EQ(value, "\"in quotes\"");
}

TEST(IniDocument, GetFallsBackToTheDefault)
{
  IniDocument::Section section("s");
  std::string value = "old";
  EXPECT_FALSE(section.Get("key", &value));
  EXPECT_EQ(value, "old");
  EXPECT_TRUE(section.Get("key", &value, "default"));
  EXPECT_EQ(value, "default");
  section.Set("KEY", "");
  // An empty value that was set counts as present, so the default is not used.
  EXPECT_TRUE(section.Get("key", &value, "default"));
  EXPECT_EQ(value, "");
}

TEST(Json, ReportsWhatTheParserCannotRead)
{
  const TemporaryFolder folder;
  // Puts objects inside one another around a 1: nest(2) is {"a":{"a":1}}.
  const auto nest = [](std::size_t levels)
  {
    std::string text;
    for (std::size_t i = 0; i < levels; ++i)
      text += R"({"a":)";
    return text + "1" + std::string(levels, '}');
  };
  // 100 levels of objects are accepted and 101 are not, so very deep texts end in an error instead
  // of using up the stack. The braces in the last row are inside a string and do not count. 1e999
  // is too large for a double.
  const struct
  {
    std::string text;
    bool good;
  } cases[] = {
      {R"({"name": "x", "size": 1.5})", true},
      {"{", false},
      {"", false},
      {"[1e999]", false},
      {std::string(1'000'000, '['), false},
      {nest(100), true},
      {nest(101), false},
      {nest(100'000), false},
      {R"(["\"", ")" + std::string(200, '{') + R"("])", true},
  };
  for (const auto& c : cases)
  {
    picojson::value value;
    std::string error;
    EXPECT_EQ(Common::ParseJsonFile(folder.Write("a.json", c.text), &value, &error), c.good);
    EXPECT_EQ(error.empty(), c.good) << c.text.substr(0, 20);
  }

  picojson::value value;
  std::string error = "as it was";
  // Reading /dev/zero never ends, and opening a pipe that has no writer blocks, so both must be
  // turned down before any reading.
  std::filesystem::create_symlink("/dev/zero", folder / "endless");
  ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);
  std::filesystem::resize_file(folder.Write("huge", "{}"), (64 << 20) + 1);
  for (const char* name : {"missing", "pipe", "endless"})
    EXPECT_FALSE(Common::ParseJsonFile(folder / name, &value, &error)) << name;
  // A file that cannot be read is told by the return value alone; one that is too large also sets
  // the text.
  EXPECT_EQ(error, "as it was");
  EXPECT_FALSE(Common::ParseJsonFile(folder / "huge", &value, &error));
  EXPECT_EQ(error, "larger than 64 MiB");

  ASSERT_TRUE(Common::ParseJsonFile(folder.Write("a.json", cases[0].text), &value, &error));
  const auto& object = value.get<picojson::object>();
  EXPECT_EQ(Common::ReadJsonString(object, "name"), "x");
  EXPECT_EQ(Common::ReadJsonString(object, "size"), std::nullopt);
  EXPECT_EQ(Common::ReadJsonString(object, "none"), std::nullopt);
}
