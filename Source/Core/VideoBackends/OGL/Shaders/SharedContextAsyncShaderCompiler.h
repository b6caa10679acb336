#pragma once

#include "VideoCommon/Pipelines/AsyncShaderCompiler.h"

class GLInterfaceContext;

namespace OGL
{
/// True on a worker of the compiler below, which must leave the main context's state alone.
inline thread_local bool tls_on_worker_context = false;

/// Gives each worker a context of its own that shares the main one's objects.
class SharedContextAsyncShaderCompiler final : public AsyncShaderCompiler
{
public:
  explicit SharedContextAsyncShaderCompiler(GLInterfaceContext& main_context)
      : m_main_context(main_context)
  {
  }

protected:
  bool PrepareWorkerOnMainThread(void** value) override;
  bool PrepareWorkerOnWorkerThread(void* value) override;
  void CleanupWorker(void* value) override;

private:
  GLInterfaceContext& m_main_context;
};
}  // namespace OGL
