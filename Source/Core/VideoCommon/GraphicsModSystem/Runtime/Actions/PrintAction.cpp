#include "VideoCommon/GraphicsModSystem/Runtime/Actions/PrintAction.h"

#include "Common/Log.h"

void PrintAction::OnDrawStarted(DrawStartedArguments*)
{
  LogInfo(LogType::Video, "OnDrawStarted Called");
}

void PrintAction::OnEFB(EFBArguments* copy)
{
  if (!copy || !copy->scaled_width || !copy->scaled_height)
    return;
  LogInfo(LogType::Video, "OnEFB Called. Original [{}, {}], Scaled [{}, {}]", copy->unscaled_width,
          copy->unscaled_height, *copy->scaled_width, *copy->scaled_height);
}

void PrintAction::OnProjection(ProjectionArguments*)
{
  LogInfo(LogType::Video, "OnProjection Called");
}

void PrintAction::OnProjectionAndTexture(ProjectionArguments*)
{
  LogInfo(LogType::Video, "OnProjectionAndTexture Called");
}

void PrintAction::OnTextureLoad(TextureLoadArguments* load)
{
  if (load)
    LogInfo(LogType::Video, "OnTextureLoad Called.  Texture: {}", load->texture_name);
}
