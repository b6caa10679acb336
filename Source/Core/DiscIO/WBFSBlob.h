#pragma once

#include <memory>
#include <string>

#include "DiscIO/Blob.h"

namespace FileUtil
{
class DirectIOFile;
}

namespace DiscIO
{
/// The first disc of a WBFS file. `path` leads to the files in which a large image goes on.
std::unique_ptr<BlobReader> OpenWBFS(FileUtil::DirectIOFile file, const std::string& path,
                                     std::string* error);
}  // namespace DiscIO
