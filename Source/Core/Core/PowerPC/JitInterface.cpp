#include "Core/PowerPC/JitInterface.h"

#include "Core/PowerPC/JitCoreBase.h"

JitInterface::JitInterface(Core::System& system) : m_system(system) {}

JitInterface::~JitInterface() = default;
