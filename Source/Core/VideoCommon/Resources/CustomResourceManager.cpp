#include "VideoCommon/Resources/CustomResourceManager.h"

namespace VideoCommon
{
struct CustomResourceManager::Data
{
};

CustomResourceManager::CustomResourceManager(Core::System& system) : m_system(system) {}

CustomResourceManager::~CustomResourceManager() = default;
}  // namespace VideoCommon
