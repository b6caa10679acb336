#pragma once

#include <map>
#include <string>

namespace picojson
{
class value;
}

namespace VideoCommon
{
/// `picojson::object`, for headers that only pass one on.
using JsonObject = std::map<std::string, picojson::value>;
}  // namespace VideoCommon
