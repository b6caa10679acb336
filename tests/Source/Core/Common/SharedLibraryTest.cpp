/*
 * Checks how versioned library names are built, then loads the C math library and calls a function
 * found in it. A lookup without an open library, or for an unknown name, gives null.
 */
#include <cmath>

#include <gtest/gtest.h>

#include "Common/SharedLibrary.h"

using namespace Common;

TEST(SharedLibrary, FindsWhatALibraryHolds)
{
  EXPECT_EQ(SharedLibrary::GetVersionedName("vulkan"), "libvulkan.so");
  EXPECT_EQ(SharedLibrary::GetVersionedName("vulkan", 1), "libvulkan.so.1");
  EXPECT_EQ(SharedLibrary::GetVersionedName("vulkan", 1, 3), "libvulkan.so.1.3");

  SharedLibrary library;
  EXPECT_EQ(library.FindSymbol("cos"), nullptr);
  EXPECT_FALSE(library.Open("libno-such-thing.so"));
  // Programs load `libm.so.6`; a plain `libm.so` comes with the development files and may be a
  // linker script.
  ASSERT_TRUE(library.Open(SharedLibrary::GetVersionedName("m", 6)));
  EXPECT_EQ(library.FindSymbol("no_such_function"), nullptr);
  const auto cosine = reinterpret_cast<double (*)(double)>(library.FindSymbol("cos"));
  ASSERT_TRUE(cosine);
  EXPECT_EQ(cosine(0), 1);
  library.Close();
  EXPECT_FALSE(library.IsOpen());
}
