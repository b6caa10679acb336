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
/// A GameCube disc in a WIA file or in its successor, RVZ.
std::unique_ptr<BlobReader> OpenWIA(FileUtil::DirectIOFile file, std::string* error);
}  // namespace DiscIO
