/*
 * Takes a loaded vertex through the transform and lighting registers in xfmem, in four steps that
 * fill one TransformedVertex. The steps build on each other: lighting reads the view position and
 * the first normal, embossed coordinates read the view position and the other two normals, and
 * coordinates made from colours read the lit ones. So position and normals have to come before
 * colours, and texture coordinates last. Light sums stay in floats until all lights are added, and
 * only then become bytes.
 */
#include "VideoBackends/Software/TransformUnit.h"

#include <bit>

#include "Common/Alert.h"
#include "Common/Math/SaturatingCast.h"
#include "VideoCommon/Registers/BPMemory.h"

namespace SW::TransformUnit
{
namespace
{
constexpr u32 ALPHA = 3;

/// Red, green, blue and alpha, from 0 to 255 for each light that adds to them.
using LightSum = std::array<float, 4>;

Vec3 ToVec3(const std::array<float, 3>& v)
{
  return {v[0], v[1], v[2]};
}

// Red is the highest byte: 0x11223344 has a red of 0x11 and an alpha of 0x44.
RGBA ToRGBA(u32 color)
{
  return {u8(color >> 24), u8(color >> 16), u8(color >> 8), u8(color)};
}

Vec3 Multiply3x3(const float* m, const Vec3& v)
{
  const auto row = [&](const float* r) { return r[0] * v.x + r[1] * v.y + r[2] * v.z; };
  return {row(m), row(m + 3), row(m + 6)};
}

// The twelve floats lie row by row, and the fourth of each row is a translation, as if `v` had a
// fourth component of 1.
Vec3 Multiply3x4(const float* m, const Vec3& v)
{
  const auto row = [&](const float* r) { return r[0] * v.x + r[1] * v.y + r[2] * v.z + r[3]; };
  return {row(m), row(m + 4), row(m + 8)};
}

// A zero denominator gives full light for a positive numerator and none otherwise, which keeps
// infinities and NaNs from this division out of the sum.
float SafeDivide(float numerator, float denominator)
{
  if (denominator == 0)
    return numerator > 0 ? 1.0f : 0.0f;
  return numerator / denominator;
}

/// Also normalises `direction`, which points from the vertex to the light.
float LightAttenuation(const XFLight& light, Vec3& direction, const Vec3& normal,
                       LitChannel control)
{
  const float distance_squared = direction.Dot(direction);
  const float distance = std::sqrt(distance_squared);
  direction = direction / distance;
  // A quadratic in `a` with the light's cosatt coefficients, cut off at zero so that attenuation
  // can't turn a light negative here.
  const auto by_angle = [&](float a) {
    return std::max(0.0f, ToVec3(light.cosatt).Dot({1, a, a * a}));
  };

  switch (control.attenuation_func)
  {
    case AttenuationFunc::None:
    case AttenuationFunc::Directional:
      if (direction.x == 0 && direction.y == 0 && direction.z == 0)
        direction = normal;
      return 1;
    case AttenuationFunc::Point:
    {
      // Here `a` compares the normal with the light's own direction, and is 0 when the surface
      // faces away from the light. It feeds both polynomials, so the distance plays no part in
      // this case.
      const bool faces_light = direction.Dot(normal) >= 0;
      const float a = faces_light ? std::max(0.0f, normal.Dot(ToVec3(light.direction))) : 0;
      Vec3 k = ToVec3(light.distatt);
      if (control.diffuse_func != DiffuseFunc::None)
        k = k.Normalized();
      return SafeDivide(by_angle(a), k.Dot({1, a, a * a}));
    }
    case AttenuationFunc::Spot:
    {
      // Here `a` compares the direction to the light with the light's own, and the divisor grows
      // with distance. With cosatt {0, 0, 4}, distatt {1, 0, 0.25}, a = 0.5 and a distance of 2,
      // the result is 1 / 2 = 0.5.
      const float a = std::max(0.0f, direction.Dot(ToVec3(light.direction)));
      return SafeDivide(by_angle(a), ToVec3(light.distatt).Dot({1, distance, distance_squared}));
    }
  }
  Common::ShowWarning(LogType::Video, "Invalid attnfunc: {}", control.attenuation_func);
  return 1;
}

void AddLightColor(const TransformedVertex& vertex, const Vec3& normal, u32 light_number,
                   LitChannel control, LightSum& sum)
{
  const XFLight light = xfmem.Light(light_number);
  Vec3 direction = ToVec3(light.position) - vertex.view_position;
  // Has to come before the switch, whose dot products need the direction that this call
  // normalises.
  float factor = LightAttenuation(light, direction, normal, control);
  switch (control.diffuse_func)
  {
    case DiffuseFunc::None:
      break;
    // Unlike Clamp, this lets a light behind the surface take away from the sum.
    case DiffuseFunc::Sign:
      factor *= direction.Dot(normal);
      break;
    case DiffuseFunc::Clamp:
      factor *= std::max(0.0f, direction.Dot(normal));
      break;
    default:
      // An invalid diffuse function drops the light altogether, whereas an invalid attenuation
      // function only leaves it unattenuated.
      Common::ShowWarning(LogType::Video, "Invalid diffusefunc: {}", control.hex);
      return;
  }

  const RGBA color = ToRGBA(light.color);
  for (u32 i = 0; i < 4; ++i)
    sum[i] += color[i] * factor;
}

/// All four components as `control` lights them; it is meant for three of them, or for the fourth.
RGBA LightChannel(const LoadedVertex& in, const TransformedVertex& out, u32 channel,
                  LitChannel control)
{
  const auto pick = [&](ColorSource source, u32 register_color)
  { return ToRGBA(source == ColorSource::Vertex ? in.colors[channel] : register_color); };

  // The material colour is what the light is multiplied with. Without lighting it is the result,
  // and the ambient colour isn't read.
  RGBA color = pick(control.material_source, xfmem.material_color[channel]);
  if (!control.lighting_enabled)
    return color;

  // Starts from the ambient colour, so a channel with no lights in its mask still shows its
  // material in ambient light.
  LightSum sum;
  std::ranges::copy(pick(control.ambient_source, xfmem.ambient_color[channel]), sum.begin());
  for (u32 light = 0; light < NUM_LIGHTS; ++light)
  {
    if (control.LightMask() >> light & 1)
      AddLightColor(out, out.normals[0], light, control, sum);
  }
  for (u32 i = 0; i < 4; ++i)
  {
    // Clamping waits until here, so a negative light can offset one that went beyond 255. Adding
    // the top bit makes 255 count as 256, and full light then keeps the material exactly; a light
    // of 128 turns 200 into 200 * 129 >> 8 = 100.
    const u32 light = Common::SaturatingCast<u8>(sum[i]);
    color[i] = u8(color[i] * (light + (light >> 7)) >> 8);
  }
  return color;
}

/// Zero for a row that holds no coordinates.
Vec3 ReadSourceRow(SourceRow row, const LoadedVertex& in)
{
  switch (row)
  {
    case SourceRow::Geometry:
      return in.position;
    case SourceRow::Normal:
      return in.normals[0];
    case SourceRow::BinormalT:
      return in.normals[1];
    case SourceRow::BinormalB:
      return in.normals[2];
    default:
      // The subtraction is unsigned, so a row before Tex0 becomes a huge index and fails the range
      // check too.
      const u32 index = u32(row) - u32(SourceRow::Tex0);
      return index < MAX_TEXGENS ? Vec3{in.tex_coords[index][0], in.tex_coords[index][1], 1}
                                 : Vec3{};
  }
}

Vec3 TransformTexCoordRegular(TexMtxInfo texinfo, u32 index, const LoadedVertex& in)
{
  if (texinfo.sourcerow == SourceRow::Colors || texinfo.sourcerow > SourceRow::BinormalB)
  {
    ASSERT(LogType::Video,
           texinfo.sourcerow >= SourceRow::Tex0 && texinfo.sourcerow <= SourceRow::Tex7);
  }
  Vec3 source = ReadSourceRow(texinfo.sourcerow, in);
  // One NaN would spread through the matrix product to the whole coordinate.
  for (float* component : {&source.x, &source.y, &source.z})
  {
    if (std::isnan(*component))
      *component = 1;
  }
  if (texinfo.inputform == TexInputForm::AB11)
    source.z = 1;

  // Texture matrices are looked up in the same way as position matrices, by an index that the
  // vertex carries for each coordinate.
  Vec3 coord = Multiply3x4(xfmem.PositionMatrix(in.texture_matrices[index]), source);
  // Sets the divisor to 1. The second matrix below can still change it, so `z` must be tested for
  // zero after both.
  if (texinfo.projection == TexGenProjection::ST)
    coord.z = 1;

  if (xfmem.dual_texture.enabled)
  {
    const PostMtxInfo post = xfmem.postMtxInfo[index];
    coord =
        Multiply3x4(xfmem.PostMatrix(post.base_index), post.normalize ? coord.Normalized() : coord);
  }

  // What the hardware gives in place of a division by zero.
  if (coord.z == 0)
  {
    // An x of 0.5 becomes 0.25, and 3 becomes 1. The texture's scale is applied later, to the
    // clamped value.
    coord.x = std::clamp(coord.x * 0.5f, -1.0f, 1.0f);
    coord.y = std::clamp(coord.y * 0.5f, -1.0f, 1.0f);
  }
  return coord;
}

/// An earlier coordinate, moved towards a light along the surface.
Vec3 EmbossTexCoord(TexMtxInfo texinfo, const TransformedVertex& vertex)
{
  const Vec3 light_position = ToVec3(xfmem.Light(texinfo.emboss_light).position);
  const Vec3 direction = (light_position - vertex.view_position).Normalized();
  // Must be a coordinate that TransformTexCoord has already written for this vertex, so one with a
  // lower index.
  const Vec3& source = vertex.tex_coords[texinfo.emboss_source];
  return {direction.Dot(vertex.normals[1]) + source.x, direction.Dot(vertex.normals[2]) + source.y,
          source.z};
}
}  // namespace

void TransformPosition(const LoadedVertex& in, TransformedVertex& out)
{
  // Lighting and embossing use this position too, so it is kept apart from the projected one.
  out.view_position = Multiply3x4(xfmem.PositionMatrix(in.position_matrix), in.position);
  const auto [x, y, z] = out.view_position;
  const std::array<float, 6>& p = xfmem.projection.raw;
  if (xfmem.projection.type == ProjectionType::Perspective)
  {
    // Keeps what lies on the near plane from being clipped for a rounding error.
    constexpr float JUST_BELOW_ONE = std::bit_cast<float>(0x3F7FFFFE);
    // The fourth component, which the others are later divided by, is -z: what lies in front of
    // the viewer has a negative z. That is also why p[1] and p[3] multiply z here but are plain
    // offsets in the other case.
    out.projected_position = {x * p[0] + z * p[1], y * p[2] + z * p[3],
                              (z * p[4] + p[5]) * JUST_BELOW_ONE, -z};
  }
  else
  {
    out.projected_position = {x * p[0] + p[1], y * p[2] + p[3], z * p[4] + p[5], 1};
  }
}

void TransformNormals(const LoadedVertex& in, TransformedVertex& out)
{
  // Chosen by the position's matrix index, so that normals and view position share one space, as
  // their dot products in lighting require. The first normal is made a unit vector for the same
  // reason.
  const float* matrix = xfmem.NormalMatrix(in.position_matrix);
  // The lengths of the other two are the depth of an embossed surface.
  out.normals = {Multiply3x3(matrix, in.normals[0]).Normalized(),
                 Multiply3x3(matrix, in.normals[1]), Multiply3x3(matrix, in.normals[2])};
}

void LightVertexColors(const LoadedVertex& in, TransformedVertex& out)
{
  for (u32 channel = 0; channel < MAX_COLOR_CHANNELS; ++channel)
  {
    // Colour and alpha have separate controls, so the channel is lit twice: this line writes all
    // four components, and the next replaces the alpha.
    out.colors[channel] = LightChannel(in, out, channel, xfmem.color[channel]);
    out.colors[channel][ALPHA] = LightChannel(in, out, channel, xfmem.alpha[channel])[ALPHA];
  }
}

void TransformTexCoord(const LoadedVertex& in, TransformedVertex& out)
{
  // Goes upwards, as an embossed coordinate builds on an earlier one.
  for (u32 i = 0; i < TexGenCount(); ++i)
  {
    const TexMtxInfo texinfo = xfmem.texMtxInfo[i];
    switch (texinfo.texgentype)
    {
      case TexGenType::Regular:
        out.tex_coords[i] = TransformTexCoordRegular(texinfo, i, in);
        break;
      case TexGenType::EmbossMap:
        out.tex_coords[i] = EmbossTexCoord(texinfo, out);
        break;
      case TexGenType::Color0:
      case TexGenType::Color1:
      {
        ASSERT(LogType::Video, texinfo.inputform == TexInputForm::AB11);
        // The lit colour, not the vertex's own: red becomes x and green y, so a red of 51 gives
        // 0.2.
        const RGBA& color = out.colors[texinfo.texgentype == TexGenType::Color1];
        out.tex_coords[i] = {color[0] / 255.0f, color[1] / 255.0f, 1};
        break;
      }
      default:
        LogError(LogType::Video, "Bad tex gen type {}", texinfo.texgentype);
    }
  }

  // Only now, since embossing reads other coordinates unscaled.
  for (u32 i = 0; i < TexGenCount(); ++i)
  {
    // From fractions of a texture to texels: with a scale_minus_1 of 255, 0.5 becomes 128. The
    // divisor `z` stays as it is, since scaling it too would cancel this out.
    out.tex_coords[i].x *= float(bpmem.texcoord_scales[i].s.scale_minus_1 + 1);
    out.tex_coords[i].y *= float(bpmem.texcoord_scales[i].t.scale_minus_1 + 1);
  }
}
}  // namespace SW::TransformUnit
