#pragma once

#include <mutex>
#include <string>
#include <utility>

#include <gtest/gtest.h>

#include "Common/Alert.h"
#include "Core/Machine.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

/// A machine that is up as long as the object lives. Alerts that the test doesn't take fail it.
class TestMachine
{
public:
  explicit TestMachine(const Core::MachineOptions& options = {})
  {
    Common::SetAlertHandler(
        [this](std::string_view text, bool, Common::AlertStyle)
        {
          std::lock_guard lock(m_mutex);
          m_alerts += std::string(text) + "\n";
          return true;
        });
    EXPECT_TRUE(Core::StartMachine(system, options));
  }
  ~TestMachine()
  {
    Core::StopMachine(system);
    EXPECT_EQ(TakeAlerts(), "");
    Common::SetAlertHandler({});
  }
  TestMachine(const TestMachine&) = delete;
  TestMachine& operator=(const TestMachine&) = delete;

  std::string TakeAlerts()
  {
    std::lock_guard lock(m_mutex);
    return std::exchange(m_alerts, {});
  }

  Core::System& system = Core::System::GetInstance();
  PowerPC::PowerPCState& state = system.GetPowerPC().GetState();

private:
  std::mutex m_mutex;
  std::string m_alerts;
};
