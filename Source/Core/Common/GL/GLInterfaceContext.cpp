/*
 * Chooses the context class for a kind of window, X11 being the one served here, and hands the
 * context out only after it has initialized.
 */
#include "Common/GL/GLInterfaceContext.h"

#include "Common/GL/GLInterface/GLX.h"
#include "Common/WindowSystemInfo.h"

std::unique_ptr<GLInterfaceContext> GLInterfaceContext::Create(const WindowSystemInfo& window,
                                                               bool stereo, bool core,
                                                               bool prefer_gles)
{
  if (window.type != WindowSystemType::X11)
    return nullptr;

  std::unique_ptr<GLInterfaceContext> context = std::make_unique<GLXInterfaceContext>();
  // Set before Initialize, which otherwise starts with the mode NotSet.
  if (prefer_gles)
    context->m_mode = GLInterfaceMode::OpenGLES;
  if (!context->Initialize(window, stereo, core))
    return nullptr;
  return context;
}
