/*
 * Checks what the Vulkan backend chooses from the reports of a device or surface, without starting
 * the backend or opening a window. Most checks are tables, where a row holds a made-up report and
 * the expected answer. The Select functions return their choice, while DetectDriver() leaves its
 * result in the DriverBugTable, from where GetDetails() fetches it.
 */
#include <vector>

#include <gtest/gtest.h>

#include "VideoBackends/Vulkan/Device/GPUInfo.h"
#include "VideoBackends/Vulkan/SwapChainChoices.h"
#include "VideoCommon/Gfx/DriverBugTable.h"

using namespace Vulkan;

TEST(VulkanChoices, DetectsTheDriver)
{
  using DriverBugTable::Driver;
  using DriverBugTable::Vendor;
  // A driver ID outranks the other two: 4 gives NVIDIA in spite of "AMD" in the name, and 26 gives
  // Mesa although the name says Apple. With ID 0 the vendor ID and the name must do. Vendor 0x13B5
  // needs both, as "Mali-G52" is ARM but "Immortalis" stays Unknown.
  const struct
  {
    u32 driver_id, vendor_id;
    const char* name;
    Vendor vendor;
    Driver driver;
  } cases[] = {
      {3, 0x1002, "AMD Radeon", Vendor::Mesa, Driver::MesaRadeon},
      {6, 0x8086, "Intel(R) Xe", Vendor::Mesa, Driver::MesaIntel},
      {18, 0x5143, "Turnip Adreno", Vendor::Mesa, Driver::Freedreno},
      {24, 0x10DE, "NVK", Vendor::Mesa, Driver::Nouveau},
      {13, 0x10005, "llvmpipe", Vendor::Mesa, Driver::Unknown},
      {26, 0x10005, "Apple M1", Vendor::Mesa, Driver::Unknown},
      {4, 0x10DE, "AMD in the name", Vendor::NVIDIA, Driver::NVIDIA},
      {0, 0x1002, "RADV POLARIS10", Vendor::Mesa, Driver::MesaRadeon},
      {0, 0x1022, "", Vendor::ATI, Driver::ATI},
      {0, 0, "AMD Radeon", Vendor::ATI, Driver::ATI},
      {0, 0x8087, "", Vendor::Intel, Driver::Intel},
      {0, 0, "Adreno 630", Vendor::Qualcomm, Driver::Qualcomm},
      {0, 0x13B6, "", Vendor::ARM, Driver::ARM},
      {0, 0x13B5, "Mali-G52", Vendor::ARM, Driver::ARM},
      {0, 0x13B5, "Immortalis", Vendor::Unknown, Driver::Unknown},
      {0, 0x1010, "", Vendor::Imagination, Driver::Imagination},
      {0, 0x106B, "Apple M1", Vendor::Apple, Driver::Portability},
      {14, 0x1002, "AMD Radeon Pro", Vendor::ATI, Driver::Portability},
  };
  for (const auto& c : cases)
  {
    GPUInfo gpu;
    gpu.driverID = c.driver_id;
    gpu.vendorID = c.vendor_id;
    gpu.deviceName = c.name;
    DetectDriver(gpu);
    // The table is global, so each round replaces what the round before has found.
    const DriverBugTable::DriverDetails& found = DriverBugTable::GetDetails();
    EXPECT_EQ(found.api, DriverBugTable::API::Vulkan);
    EXPECT_EQ(found.vendor, c.vendor) << c.vendor_id << " " << c.name;
    EXPECT_EQ(found.driver, c.driver) << c.vendor_id << " " << c.name;
  }
}

TEST(VulkanChoices, TakesTheBestSurfaceFormat)
{
  using enum AbstractTextureFormat;
  constexpr VkColorSpaceKHR SDR = VK_COLOR_SPACE_SRGB_NONLINEAR_KHR;
  constexpr VkSurfaceFormatKHR rgba{VK_FORMAT_R8G8B8A8_UNORM, SDR},
      bgra{VK_FORMAT_B8G8R8A8_UNORM, SDR}, ten_bits{VK_FORMAT_A2B10G10R10_UNORM_PACK32, SDR},
      half{VK_FORMAT_R16G16B16A16_SFLOAT, VK_COLOR_SPACE_EXTENDED_SRGB_LINEAR_EXT};
  // The order of the offer doesn't count: RGBA wins over a BGRA listed before it, and ten bits win
  // though listed last. A lone VK_FORMAT_UNDEFINED leaves the choice free, and an sRGB format is
  // exchanged for its UNORM twin. A format in the wrong colour space is passed over, even with HDR
  // on.
  const struct
  {
    const char* what;
    std::vector<VkSurfaceFormatKHR> offered;
    bool hdr;
    SwapChainFormat expected;
  } cases[] = {
      {"any", {{VK_FORMAT_UNDEFINED, SDR}}, true, {rgba, RGBA8}},
      {"only sRGB", {{VK_FORMAT_B8G8R8A8_SRGB, SDR}}, false, {bgra, BGRA8}},
      {"both orders", {bgra, rgba}, false, {rgba, RGBA8}},
      {"HDR off", {rgba, half, ten_bits}, false, {ten_bits, RGB10_A2}},
      {"HDR on", {rgba, half, ten_bits}, true, {half, RGBA16F}},
      {"other colour spaces",
       {{half.format, SDR}, {ten_bits.format, VK_COLOR_SPACE_HDR10_ST2084_EXT}, bgra},
       true,
       {bgra, BGRA8}},
      {"none fits", {half, {VK_FORMAT_R5G6B5_UNORM_PACK16, SDR}}, false, {{}, Undefined}},
  };
  for (const auto& c : cases)
  {
    // An empty answer turns into Undefined, so the row where none fits is compared like the
    // others.
    const auto chosen =
        SelectSurfaceFormat(c.offered, c.hdr).value_or(SwapChainFormat{{}, Undefined});
    EXPECT_EQ(chosen.surface.format, c.expected.surface.format) << c.what;
    EXPECT_EQ(chosen.surface.colorSpace, c.expected.surface.colorSpace) << c.what;
    EXPECT_EQ(chosen.texture, c.expected.texture) << c.what;
  }
}

TEST(VulkanChoices, TakesPresentModeCountAndSizeFromWhatIsOffered)
{
  constexpr auto FIFO = VK_PRESENT_MODE_FIFO_KHR, IMMEDIATE = VK_PRESENT_MODE_IMMEDIATE_KHR,
                 MAILBOX = VK_PRESENT_MODE_MAILBOX_KHR, RELAXED = VK_PRESENT_MODE_FIFO_RELAXED_KHR;
  // Without vsync, IMMEDIATE comes before MAILBOX, and FIFO is left for the case that nothing else
  // is there. The last row offers no FIFO, and then IMMEDIATE has to serve with vsync too.
  const struct
  {
    std::vector<VkPresentModeKHR> offered;
    VkPresentModeKHR with_vsync, without;
  } modes[] = {
      {{MAILBOX, IMMEDIATE, FIFO}, FIFO, IMMEDIATE},
      {{FIFO, MAILBOX}, FIFO, MAILBOX},
      {{RELAXED, FIFO}, FIFO, RELAXED},
      {{RELAXED, IMMEDIATE}, IMMEDIATE, IMMEDIATE},
  };
  for (const auto& c : modes)
  {
    EXPECT_EQ(SelectPresentMode(c.offered, true), c.with_vsync);
    EXPECT_EQ(SelectPresentMode(c.offered, false), c.without);
  }

  constexpr auto OPAQUE = VK_COMPOSITE_ALPHA_OPAQUE_BIT_KHR,
                 PREMULTIPLIED = VK_COMPOSITE_ALPHA_PRE_MULTIPLIED_BIT_KHR,
                 INHERIT = VK_COMPOSITE_ALPHA_INHERIT_BIT_KHR;
  EXPECT_EQ(SelectCompositeAlpha({.supportedCompositeAlpha = OPAQUE | INHERIT}), OPAQUE);
  EXPECT_EQ(SelectCompositeAlpha({.supportedCompositeAlpha = PREMULTIPLIED | INHERIT}),
            PREMULTIPLIED);

  // One image more than the minimum is wanted: 2 + 1 is cut to 2 by the maximum, while a maximum
  // of 0 means no limit and gives 3.
  EXPECT_EQ(SelectImageCount({.minImageCount = 2, .maxImageCount = 2}), 2u);
  EXPECT_EQ(SelectImageCount({.minImageCount = 2, .maxImageCount = 0}), 3u);

  const auto size = [](VkExtent2D current, VkExtent2D wanted)
  {
    const VkExtent2D chosen = SelectExtent(
        {.currentExtent = current, .minImageExtent = {4, 8}, .maxImageExtent = {900, 700}}, wanted);
    return std::pair<int, int>(chosen.width, chosen.height);
  };
  EXPECT_EQ(size({101, 77}, {640, 480}), std::pair(101, 77));
  // A current extent of ~0u leaves the size to the swap chain. The wanted one is then clamped on
  // each axis: 1 rises to 4, and 5000 falls to 700.
  EXPECT_EQ(size({~0u, ~0u}, {640, 480}), std::pair(640, 480));
  EXPECT_EQ(size({~0u, ~0u}, {1, 5000}), std::pair(4, 700));
}
