#include "VideoCommon/Present/Presenter.h"

namespace VideoCommon
{
void Presenter::NotifySurfaceReplaced(void* new_surface)
{
  m_pending_surface = new_surface;
  m_surface_replaced = true;
}

void Presenter::SetBackbufferSize(int width, int height)
{
  m_surface_width = width;
  m_surface_height = height;
}
}  // namespace VideoCommon
