#pragma once

#include <memory>
#include <utility>

#include "VideoCommon/GraphicsModSystem/Config/GraphicsMod.h"
#include "VideoCommon/GraphicsModSystem/Runtime/GraphicsModAction.h"

/// Lets an action act only if its mod is enabled.
class DecoratedGraphicsModAction final : public GraphicsModAction
{
public:
  DecoratedGraphicsModAction(std::unique_ptr<GraphicsModAction> action,
                             std::shared_ptr<const GraphicsMod> mod)
      : m_action(std::move(action)), m_mod(std::move(mod))
  {
  }

  void OnDrawStarted(DrawStartedArguments* draw) override { Forward(&Base::OnDrawStarted, draw); }
  void OnEFB(EFBArguments* copy) override { Forward(&Base::OnEFB, copy); }
  void OnCustomMaterial(MaterialArguments* slot) override
  {
    Forward(&Base::OnCustomMaterial, slot);
  }
  void OnProjection(ProjectionArguments* projection) override
  {
    Forward(&Base::OnProjection, projection);
  }
  void OnProjectionAndTexture(ProjectionArguments* projection) override
  {
    Forward(&Base::OnProjectionAndTexture, projection);
  }
  void OnTextureLoad(TextureLoadArguments* load) override { Forward(&Base::OnTextureLoad, load); }
  void OnTextureCreate(TextureCreateArguments* creation) override
  {
    Forward(&Base::OnTextureCreate, creation);
  }
  void OnFrameEnd() override { Forward(&Base::OnFrameEnd); }

private:
  using Base = GraphicsModAction;

  template <typename... Arguments>
  void Forward(void (Base::*hook)(Arguments...), Arguments... arguments)
  {
    if (m_mod->enabled)
      (*m_action.*hook)(arguments...);
  }

  const std::unique_ptr<GraphicsModAction> m_action;
  const std::shared_ptr<const GraphicsMod> m_mod;
};
