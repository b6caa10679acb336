#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>

class VideoBackendBase;

/// How the real driver is made to pass for another. It still does the work and judges it, but the
/// loader gets only the functions that the other would have.
struct GLDisguise
{
  /// A real context of ES 3.2.
  bool es = false;
  /// Major x 100 + minor x 10; 0 leaves it.
  int version = 0;
  std::set<std::string> hidden_extensions = {};
  std::set<std::string> missing_functions = {};
  /// Taller arrays of textures get no memory; 0 leaves them.
  int tallest_storage = 0;
  /// Answers of `glGetIntegerv`.
  std::map<unsigned, int> integers = {};
};

/// The OpenGL backend on such a context. One disguise at a time.
std::unique_ptr<VideoBackendBase> MakeDisguisedGLBackend(GLDisguise disguise);
