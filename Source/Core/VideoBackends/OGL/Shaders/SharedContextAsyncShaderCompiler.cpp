/*
 * Hands a context through a worker's life as a raw pointer that carries ownership: made on the
 * main thread, made current on the worker, and taken back into a unique_ptr for cleanup.
 */
#include "VideoBackends/OGL/Shaders/SharedContextAsyncShaderCompiler.h"

#include "Common/Alert.h"
#include "Common/GL/GLInterfaceContext.h"
#include "VideoBackends/OGL/OGLGfx.h"

namespace OGL
{
bool SharedContextAsyncShaderCompiler::PrepareWorkerOnMainThread(void** value)
{
  *value = m_main_context.CreateSharedContext().release();
  if (!*value)
    Common::ShowWarning(LogType::Alert, "Failed to create shared context for shader compiling.");
  return *value != nullptr;
}

bool SharedContextAsyncShaderCompiler::PrepareWorkerOnWorkerThread(void* value)
{
  auto* const context = static_cast<GLInterfaceContext*>(value);
  if (!context->MakeCurrent())
  {
    delete context;  // a worker that doesn't start is not cleaned up
    return false;
  }
  tls_on_worker_context = true;
  OGLGfx::SetUpContext(*context);
  return true;
}

void SharedContextAsyncShaderCompiler::CleanupWorker(void* value)
{
  // Deleted on leaving the function, so after ClearCurrent has let go of it.
  const std::unique_ptr<GLInterfaceContext> context(static_cast<GLInterfaceContext*>(value));
  context->ClearCurrent();
}
}  // namespace OGL
