/*
 * Checks which hook a lookup finds for an address. The result depends on the position within a
 * known function, on the kind of hook, on the core that asks and on whether debug mode is enabled.
 */
#include "Core/HLE/HLE.h"

#include <gtest/gtest.h>

#include "Source/Core/Core/DebuggedGuest.h"

TEST(Hooks, AreFoundWhereTheirFunctionBegins)
{
  using enum HLE::HookType;
  constexpr u32 REPORT = 4, TRAMPOLINE = 21;
  constexpr u32 CODE = DebuggedGuest::CODE;
  DebuggedGuest guest;
  const Core::CPUThreadGuard guard(guest.system);
  PPCSymbolDatabase& symbols = guest.system.GetPPCSymbolDatabase();
  // The symbol covers 16 bytes, so the hooks from CODE to CODE + 12 lie inside it and the one at
  // 0x5000 outside.
  symbols.AddKnownSymbol(guard, CODE, 16, "OSReport", Common::Symbol::Type::Function);
  EXPECT_FALSE(HLE::HasHooks());
  HLE::SetHooksOfKnownFunctions(symbols);
  HLE::SetHook(CODE + 4, REPORT);
  HLE::SetHook(CODE + 8, TRAMPOLINE);
  HLE::SetHook(CODE + 12, 0);
  HLE::SetHook(0x5000, REPORT);

  const auto look_up = [&](u32 address, HLE::CPUCore core = HLE::CPUCore::Interpreter)
  { return HLE::LookupHook(symbols, address, core); };
  EXPECT_EQ(look_up(CODE).type, Start);
  EXPECT_EQ(look_up(CODE).index, REPORT);
  EXPECT_EQ(look_up(CODE + 4).type, None);
  // A replacing hook also works in the middle of a function, whereas the printing one at CODE + 4
  // is ignored there.
  EXPECT_EQ(look_up(CODE + 8).type, Replace);
  EXPECT_EQ(look_up(CODE + 12).type, None);
  EXPECT_EQ(look_up(0x5000).type, None);

  // Compiled code prints for debuggers only.
  EXPECT_EQ(look_up(CODE, HLE::CPUCore::Recompiler).type, Start);
  Config::SetOnLayer(Config::LayerKind::CurrentRun, Config::DebugModeEnabled, false);
  EXPECT_EQ(look_up(CODE, HLE::CPUCore::Recompiler).type, None);
  EXPECT_EQ(look_up(CODE + 8, HLE::CPUCore::Recompiler).type, Replace);
  EXPECT_EQ(look_up(CODE).type, Start);
  HLE::ClearHooks();
  symbols.Clear(guard);
}
