/*
 * Registers handlers in a fresh MMIO mapping and then reads and writes guest addresses through it.
 * An access finds its handler by width and by part of the address, and the handler works by the
 * method it was given: a constant, a masked variable or a function. A visitor can learn which
 * method that is, and accesses that find no register read as zero and are logged.
 */
#include "Core/HW/MMIO.h"

#include <algorithm>

#include <gtest/gtest.h>

#include "Common/Log.h"
#include "Core/System.h"

class Registers : public testing::Test
{
protected:
  Core::System& system = Core::System::GetInstance();
  std::unique_ptr<MMIO::Mapping> mapping = std::make_unique<MMIO::Mapping>();
};

TEST_F(Registers, HaveSlotsByAddressAndWidth)
{
  struct
  {
    const char* what;
    u32 written, read;
    // Whether the read address leads to the slot of the written one.
    bool same;
  } const cases[] = {
      {"bits 16 to 23 don't count", 0x0C003000, 0x0CFF3000, true},
      {"bit 24 does", 0x0C003000, 0x0D003000, false},
      {"a halfword's second byte", 0x0C003000, 0x0C003001, true},
      {"the next halfword", 0x0C003000, 0x0C003002, false},
      {"the last halfword", 0x0DFFFFFE, 0x0DFFFFFF, true},
  };
  for (const auto& c : cases)
  {
    SCOPED_TRACE(c.what);
    // Starts with no registers, so that just the one below can answer.
    mapping = std::make_unique<MMIO::Mapping>();
    mapping->Register<u16>(c.written, MMIO::Constant<u16>(0x1234), MMIO::Nop<u16>());
    EXPECT_EQ(mapping->Read<u16>(system, c.read), c.same ? 0x1234 : 0);
    // Other widths have slots of their own, which a 16-bit registration leaves empty.
    EXPECT_EQ(mapping->Read<u8>(system, c.read), 0);
    EXPECT_EQ(mapping->Read<u32>(system, c.read), 0u);
  }
}

TEST_F(Registers, BehaveAsTheirMethodsSay)
{
  u32 value = 0x12345678;
  mapping->Register<u32>(0x0C003000, MMIO::DirectRead(&value, 0xFFFF),
                         MMIO::DirectWrite(&value, 0xFF00FF00));
  EXPECT_EQ(mapping->Read<u32>(system, 0x0C003000), 0x5678u);
  // The masked value replaces the whole variable. Were the bits outside the mask kept, 0xFF34FF78
  // would be left.
  mapping->Write<u32>(system, 0x0C003000, 0xFFFFFFFF);
  EXPECT_EQ(value, 0xFF00FF00);

  u32 seen_address = 0;
  // A second registration replaces both methods. With no read method the register reads as 0
  // afterwards, not as the 7 that the earlier DirectRead would give.
  mapping->Register<u32>(0x0C003000, nullptr,
                         MMIO::ComplexWrite<u32>(
                             [&](Core::System&, u32 address, u32 written)
                             {
                               seen_address = address;
                               value = written;
                             }));
  mapping->Write<u32>(system, 0x0CAB3000, 7);
  EXPECT_EQ(value, 7u);
  // The function gets the address as it was accessed, not the one it was registered under.
  EXPECT_EQ(seen_address, 0x0CAB3000u);
  EXPECT_EQ(mapping->Read<u32>(system, 0x0C003000), 0u);
}

TEST_F(Registers, ShowTheirMethodToTheRecompiler)
{
  struct Visitor final : MMIO::ReadMethodVisitor<u16>
  {
    void VisitConstant(u16 value) override { seen = "constant " + std::to_string(value); }
    void VisitDirect(const u16* address, u32 mask) override
    {
      seen = "direct " + std::to_string(*address) + " " + std::to_string(mask);
    }
    void VisitComplex(const MMIO::ReadFunction<u16>*) override { seen = "complex"; }
    std::string seen;
  } visitor;
  const u16 variable = 5;

  const auto see = [&](MMIO::ReadMethodPointer<u16> method)
  {
    MMIO::ReadHandler<u16> handler;
    if (method)
      handler.ResetMethod(std::move(method));
    handler.Visit(visitor);
    return visitor.seen;
  };
  EXPECT_EQ(see(MMIO::Constant<u16>(3)), "constant 3");
  EXPECT_EQ(see(MMIO::DirectRead(&variable, 0xFF)), "direct 5 255");
  // A handler that was given no method presents itself as a function.
  EXPECT_EQ(see(nullptr), "complex");
}

TEST_F(Registers, ReportAccessesToWhatIsNoRegister)
{
  std::string log;
  Common::Log::LogDispatcher::Create();
  Common::Log::LogDispatcher::AddListener([&](auto, std::string_view line) { log += line; });
  EXPECT_EQ(mapping->Read<u32>(system, 0x0C00ABCC), 0u);
  mapping->Write<u8>(system, 0x0D000001, 0xFE);
  mapping->Register<u16>(0x0C000000, MMIO::ComplexRead<u16>([](auto&, u32) { return u16(1); }),
                         nullptr);
  mapping->Write<u16>(system, 0x0C000000, 1);
  Common::Log::LogDispatcher::Destroy();

  EXPECT_NE(log.find("Trying to read 32 bits from an invalid MMIO (addr=0c00abcc)\n"), log.npos);
  EXPECT_NE(log.find("Trying to write 8 bits to an invalid MMIO (addr=0d000001, val=000000fe)\n"),
            log.npos);
  // Two lines for three bad accesses: the write to a register that has just a read method is
  // silent.
  EXPECT_EQ(std::ranges::count(log, '\n'), 2);
}
