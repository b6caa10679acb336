/*
 * Runs the CMake script that writes the shader revision on a small source tree in a temporary
 * folder and compares what it writes after each change. A changed shader generator must give a new
 * revision, a change elsewhere must not.
 */
#include <cstdlib>

#include <gtest/gtest.h>

#include "Common/Files/FileUtil.h"
#include "TemporaryFolder.h"

// What keeps shaders between runs must know old ones in a folder without a repository, too.
TEST(ShaderRevision, FollowsTheSourcesThatMakeShaders)
{
  const TemporaryFolder folder;
  folder.Write("template", "@shader_revision@");
  const auto write = [&]
  {
    // CMake hands definitions to a script only if they come before `-P`. `WRITE_VERSION` is a
    // macro with a string literal, which the compiler joins to its neighbours.
    const std::string command = "cmake -D SOURCE_DIR=" + folder.Path().string() +
                                " -D TEMPLATE=" + folder / "template" +
                                " -D OUTPUT=" + folder / "output" +
                                " -D DEPFILE=" + folder / "depfile" + " -P '" WRITE_VERSION "'";
    EXPECT_EQ(std::system(command.c_str()), 0);
    std::string revision;
    FileUtil::LoadFileContents(folder / "output", &revision);
    return revision;
  };

  constexpr const char* FOG = "Source/Core/VideoCommon/ShaderGen/Fog.cpp";
  folder.Write(FOG, "thin");
  const std::string thin = write();
  EXPECT_EQ(thin.size(), 40u + 1);  // CMake ends the line
  folder.Write("Source/Core/VideoCommon/Present/Presenter.cpp", "another");
  // The presenter lies in VideoCommon as well, but not among the generators.
  EXPECT_EQ(write(), thin);
  folder.Write(FOG, "thick");
  EXPECT_NE(write(), thin);
}
