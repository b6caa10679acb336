#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace IOS::HLE
{
/// Where the network configuration stands in the NAND.
constexpr std::string_view NETWORK_CONFIG_PATH = "/shared2/sys/net/02/config.dat";

/// A path of the NAND that is looked up elsewhere.
struct NandRedirect
{
  std::string source_path;
  std::string target_path;
};

/// Where the NAND's files are while a machine runs that must not change the user's own.
struct WiiRoots
{
  std::string temporary_root;  // empty: the user's own files
  std::string redirect_root;   // may be empty while the other is not
  std::vector<NandRedirect> temporary_redirects;
  std::vector<NandRedirect> redirects;
  bool active = false;
};

/// Of this process. Set before the machine starts; no thread may change them while it runs.
WiiRoots& GetWiiRoots();

/// Deletes the temporary folders and forgets all redirects. What can't be deleted stays, with a
/// line in the log.
void CleanUpWiiRoot();
}  // namespace IOS::HLE
