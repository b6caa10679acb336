#pragma once

#include <string>

#include <gtest/gtest.h>

#include "AlertRecorder.h"
#include "Core/Machine.h"
#include "Core/PowerPC/PowerPC.h"
#include "Core/System.h"

/// A machine that is up as long as the object lives. Alerts that the test doesn't take fail it.
class TestMachine
{
public:
  explicit TestMachine(const Core::MachineOptions& options = {})
  {
    EXPECT_TRUE(Core::StartMachine(system, options));
  }
  ~TestMachine()
  {
    Core::StopMachine(system);
    EXPECT_EQ(TakeAlerts(), "");
  }
  TestMachine(const TestMachine&) = delete;
  TestMachine& operator=(const TestMachine&) = delete;

  std::string TakeAlerts() { return m_alerts.Take(); }

  Core::System& system = Core::System::GetInstance();
  PowerPC::PowerPCState& state = system.GetPowerPC().GetState();

private:
  AlertRecorder m_alerts;
};
