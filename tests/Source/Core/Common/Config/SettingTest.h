#pragma once

#include "Common/Config/Setting.h"

// Defined in a file of their own, whose initialisers may run after those of the test.
extern const Config::Setting<std::string> DEFAULT_TEXT;
extern const Config::Setting<int> WRITTEN_EARLY;
