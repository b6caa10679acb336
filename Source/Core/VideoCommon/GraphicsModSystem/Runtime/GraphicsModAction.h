#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "Common/Types.h"
#include "VideoCommon/ShaderGen/CustomShaderTexts.h"

namespace Common
{
struct Matrix44;
}
namespace VideoCommon
{
class MaterialResource;
}

// All actions of one occasion get the same record, so each sees what the earlier ones have done.

struct DrawStartedArguments
{
  std::span<const u32> texture_units;  // one for each name among the draw's textures
  bool* skip = nullptr;
  std::optional<CustomShaderTexts>* custom_pixel_shader = nullptr;
  /// For that shader. The bytes are uploaded only when the last draw had them at another place.
  std::span<const u8>* custom_uniforms = nullptr;
};

struct EFBArguments
{
  u32 unscaled_width = 0;
  u32 unscaled_height = 0;
  bool* skip = nullptr;
  // Of the host's texture. Guest memory gets the unscaled copy in any case.
  u32* scaled_width = nullptr;
  u32* scaled_height = nullptr;
};

struct MaterialArguments
{
  VideoCommon::MaterialResource* material = nullptr;  // an action may fill it
};

struct ProjectionArguments
{
  Common::Matrix44* matrix = nullptr;
};

struct TextureLoadArguments
{
  std::string_view texture_name;
};

struct TextureCreateArguments
{
  std::string_view texture_name;
  u32 width = 0;
  u32 height = 0;
};

/// What a mod does when one of its targets comes by. A hook's argument may be null, and so may the
/// pointers in it. Video thread.
class GraphicsModAction
{
public:
  virtual ~GraphicsModAction() = default;

  virtual void OnDrawStarted(DrawStartedArguments*) {}
  /// Before a copy of the EFB is made, be it an XFB or not.
  virtual void OnEFB(EFBArguments*) {}
  /// After it: the material is drawn over the copy.
  virtual void OnCustomMaterial(MaterialArguments*) {}
  virtual void OnProjection(ProjectionArguments*) {}
  virtual void OnProjectionAndTexture(ProjectionArguments*) {}
  /// When a draw first uses an entry of the texture cache.
  virtual void OnTextureLoad(TextureLoadArguments*) {}
  virtual void OnTextureCreate(TextureCreateArguments*) {}
  virtual void OnFrameEnd() {}
};
