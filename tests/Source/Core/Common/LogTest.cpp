/*
 * Checks the log dispatcher and the alerts that report through it. The fixture creates the
 * dispatcher with a listener that collects lines in m_lines, and destroys it at the end. An
 * alert's text is translated, then formatted, and reaches both the log and the alert handler,
 * whose answer goes back to the caller. Handler and translator are global, so a test that sets
 * them must take them out again.
 */
#include <vector>

#include <gmock/gmock.h>

#include "Common/Alert.h"
#include "Common/Log.h"

using Common::AlertStyle;
using Common::Log::LogDispatcher;
using Common::Log::LogLevel;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;

namespace
{
class LogTest : public testing::Test
{
protected:
  LogTest()
  {
    LogDispatcher::Create();
    LogDispatcher::AddListener(
        [this](LogLevel, std::string_view line)
        {
          m_lines.emplace_back(line);
          // Logging from a listener must neither deadlock nor call the listener again; the tests
          // that list all lines would find this text otherwise.
          LogError(LogType::Video, "from inside a listener");
        });
  }
  // The listener writes to m_lines, so it has to go before that member does. One test has already
  // called Destroy by then, so a second call must work.
  ~LogTest() override { LogDispatcher::Destroy(); }

  std::vector<std::string> m_lines;
};
}  // namespace

TEST_F(LogTest, WritesTimePlaceLetterAndType)
{
  LogError(LogType::Video, "{} of {}", 1, "two");
  // The path is cut behind the last "Source/Core/", which leaves Core/DSP.cpp. A string does not
  // fit {:d}, and the bare format text is logged in place of an exception.
  Common::Log::WriteFormattedLog(LogLevel::Notice, LogType::DSP,
                                 "/home/me/Source/Core/Source/Core/Core/DSP.cpp", 12, "{:d}",
                                 fmt::make_format_args("no number"));
  EXPECT_THAT(m_lines,
              ElementsAre(MatchesRegex("[0-9:.]+ .*LogTest.cpp:[0-9]+ E\\[Video\\]: 1 of two\n"),
                          MatchesRegex("[0-9:.]+ Core/DSP.cpp:12 N\\[DSP\\]: \\{:d\\}\n")));
}

TEST_F(LogTest, DropsWhatIsOff)
{
  LogDispatcher::SetVerbosity(LogLevel::Warning);
  LogDispatcher::SetTypeEnabled(LogType::Video, false);
  LogInfo(LogType::DSP, "too fine");
  LogError(LogType::Video, "off");
  LogWarning(LogType::DSP, "written");
  LogDispatcher::Destroy();
  // Without a dispatcher even a Notice is off, and logging does nothing.
  EXPECT_FALSE(LogDispatcher::IsEnabled(LogType::DSP, LogLevel::Notice));
  LogError(LogType::DSP, "nobody listens");
  EXPECT_THAT(m_lines, ElementsAre(HasSubstr("written")));
}

TEST(Alert, AnswersWithoutAHandler)
{
  // Runs without the fixture, so there is no dispatcher either. Without a handler a question is
  // answered with no and a warning with yes.
  const auto show = [](bool yes_no, AlertStyle style)
  {
    return Common::ShowFormattedAlert(yes_no, style, LogType::Alert, "file", 1, "text",
                                      fmt::make_format_args());
  };
  EXPECT_FALSE(show(true, AlertStyle::Question));
  EXPECT_TRUE(show(true, AlertStyle::Warning));
  EXPECT_TRUE(show(false, AlertStyle::Critical));
}

TEST_F(LogTest, AlertsAreTranslatedLoggedAndAnswered)
{
  std::vector<std::string> shown;
  Common::SetAlertHandler(
      [&](std::string_view text, bool, AlertStyle)
      {
        shown.emplace_back(text);
        // Since this says no each time, the true from ask(false) below shows that the handler's
        // answer counts only for yes/no alerts.
        return false;
      });
  // Sees the text before the numbers are put in; "3 files" would not match.
  Common::SetTranslator([](std::string_view text)
                        { return text == "{} files" ? "{} Dateien" : std::string(text); });
  Common::ShowWarning(LogType::Alert, "{} files", 3);
  const auto ask = [](bool yes_no)
  {
    return Common::ShowFormattedAlert(yes_no, AlertStyle::Question, LogType::Alert, "file", 1,
                                      "Overwrite?", fmt::make_format_args());
  };
  EXPECT_FALSE(ask(true));
  EXPECT_TRUE(ask(false));

  const int value = 3;
  // The value is 3, so this fails and shows its message above the condition. The direct call below
  // has no message and shows the condition alone.
  ASSERT_MSG(LogType::Video, value == 4, "value is {}", value);
  EXPECT_FALSE(Common::AlertAssertionFailure("a == b", "a.cpp", 7, "Function"));
  // The handler refers to the local list, so it must not outlive this test.
  Common::SetAlertHandler({});
  Common::SetTranslator({});

  EXPECT_THAT(shown,
              ElementsAre("3 Dateien", "Overwrite?", "Overwrite?",
                          MatchesRegex("An error occurred.\n\nvalue is 3\n\n  Condition: value == 4"
                                       "\n  File: .*LogTest.cpp\n  Line: [0-9]+\n"
                                       "  Function: TestBody\n\nIgnore and continue\\?"),
                          "An error occurred.\n\n  Condition: a == b\n  File: a.cpp\n  Line: 7\n"
                          "  Function: Function\n\nIgnore and continue?"));
  EXPECT_THAT(m_lines[0], HasSubstr("W[Alert]: 3 Dateien\n"));
  EXPECT_THAT(m_lines[3], HasSubstr("W[Video]: An error occurred."));
}
