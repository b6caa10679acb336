/*
 * Checks the rules for host names, axis bindings and Z triggers, one table row per text.
 */
#include "launcher/settings/TextRules.h"

#include <gtest/gtest.h>

using namespace Launcher;

TEST(TextRules, JudgeTexts)
{
  // The limits are tested from both sides where they matter: 253 characters for a host name, two
  // digits for an axis, three for a button. A rule judges the whole text, so "Axis 1+ " fails for
  // its last blank, and "full Axis 12-" for its small letter.
  const struct
  {
    bool (*rule)(std::string_view);
    std::string text;
    bool accepted;
  } cases[] = {
      {IsValidHostName, "red-fox_9.example", true},
      {IsValidHostName, std::string(253, 'a'), true},
      {IsValidHostName, std::string(254, 'a'), false},
      {IsValidHostName, "", false},
      {IsValidHostName, "a b", false},
      {IsValidAxisBinding, "Axis 0+", true},
      {IsValidAxisBinding, "Full Axis 12-", true},
      {IsValidAxisBinding, "full Axis 12-", false},
      {IsValidAxisBinding, "Axis 123+", false},
      {IsValidAxisBinding, "Axis +", false},
      {IsValidAxisBinding, "Axis 1+ ", false},
      {IsAllowedZTrigger, "Trigger L", true},
      {IsAllowedZTrigger, "Button 123", true},
      {IsAllowedZTrigger, "Button 1234", false},
      {IsAllowedZTrigger, "Button S", false},
      {IsAllowedZTrigger, "Button ", false},
      {IsAllowedZTrigger, "Start", false},
      {IsAllowedZTrigger, "back", false},
      {IsAllowedZTrigger, "", false},
  };
  for (const auto& c : cases)
    EXPECT_EQ(c.rule(c.text), c.accepted) << c.text;
}
