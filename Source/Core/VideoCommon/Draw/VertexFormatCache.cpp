/*
 * Finds the loader for a guest vertex format and the native format for a loader's output, making
 * each on first use. `GetLoader` turns the command processor's state into a loader, and
 * `SetCurrentFormat` takes that loader, draws what is pending in another format and switches the
 * shaders over. The raw pointers kept for speed point into the two maps, whose entries stay where
 * they are as others are added. They hold until `Clear`, which therefore drops pointers and
 * entries together.
 */
#include "VideoCommon/Draw/VertexFormatCache.h"

#include <array>
#include <bit>
#include <map>
#include <memory>
#include <mutex>
#include <unordered_map>

#include "Core/System.h"
#include "VideoCommon/Draw/VertexLoader.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Draw/VertexShaderManager.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"
#include "VideoCommon/Overlay/Statistics.h"

namespace VertexFormatCache
{
namespace
{
/// A Fletcher checksum. A declaration is too short for the sums to overflow.
struct DeclarationHash
{
  // Reads the declaration as raw 16-bit words, so each byte counts, padding included. `b` adds up
  // the successive values of `a`, which makes the order of the words matter.
  std::size_t operator()(const VertexDeclaration& declaration) const
  {
    u32 a = 0xFFFF, b = 0xFFFF;
    for (const u16 word : std::bit_cast<std::array<u16, sizeof(declaration) / 2>>(declaration))
    {
      a += word;
      b += a;
    }
    // Brings a sum down to 16 bits by adding its upper half to its lower one. The first fold can
    // carry, hence the second: 0x1FFFF becomes 0x10000, and that becomes 1.
    const auto fold = [](u32 sum) { return (sum >> 16) + (sum & 0xFFFF); };
    return fold(fold(a)) | fold(fold(b)) << 16;
  }
};

/// The two words of a descriptor and the three of an attribute group.
using LoaderKey = std::array<u32, 5>;
using LoaderMap = std::map<LoaderKey, VertexLoader>;

using FormatMap =
    std::unordered_map<VertexDeclaration, std::unique_ptr<NativeVertexFormat>, DeclarationHash>;

// Allocated and never destroyed, so static destruction at exit doesn't release any formats.
// `Clear` has to do it while the renderer exists.
FormatMap& s_formats = *new FormatMap;
std::mutex s_mutex;  // guards `s_loaders`; nothing is locked inside it
LoaderMap& s_loaders = *new LoaderMap;
// The loader last used for each attribute group, as a pointer to its map entry, so that the key
// can be compared without a search.
std::array<const LoaderMap::value_type*, NUM_ATTRIBUTE_GROUPS> s_last_loaders;
NativeVertexFormat* s_current_format;

void ForgetLoaders()
{
  s_last_loaders = {};
  s_current_format = nullptr;
}

/// For shaders that fetch their vertices themselves. They count in words.
void WriteLayoutConstants(VSBlock& block, const VertexDeclaration& layout)
{
  const auto offset = [](const AttributeLayout& attribute) { return u32(attribute.offset / 4); };
  // The component count goes into the upper half: three components at byte 4 give 0x30001.
  const auto size_and_offset = [&](const AttributeLayout& attribute)
  { return u32(attribute.components) << 16 | offset(attribute); };

  block.vertex_stride = layout.stride / 4;
  block.vertex_offset_posmtx = offset(layout.position_matrix);
  block.vertex_offset_rawpos = size_and_offset(layout.position);
  block.vertex_offset_rawnormal = offset(layout.normals[0]);
  block.vertex_offset_rawtangent = offset(layout.normals[1]);
  block.vertex_offset_rawbinormal = offset(layout.normals[2]);
  block.vertex_offset_rawcolor0 = offset(layout.colors[0]);
  block.vertex_offset_rawcolor1 = offset(layout.colors[1]);
  for (u32 i = 0; i < layout.texcoords.size(); ++i)
    block.vertex_offset_rawtex[i / 4][i % 4] = size_and_offset(layout.texcoords[i]);
}
}  // namespace

void Init()
{
  ForgetLoaders();
  g_vertex_caches = {};
  g_video_statistics.vertex_loaders = 0;
}

void Clear()
{
  std::lock_guard lock(s_mutex);
  // Comes before the maps are emptied, since these pointers lead into them. References that
  // `GetLoader` has handed out end here too.
  ForgetLoaders();
  s_loaders.clear();
  s_formats.clear();
}

// The cache keeps ownership. The pointer stays good while the map grows, because the map holds
// only a `unique_ptr` to the format.
NativeVertexFormat* FindOrCreate(const VertexDeclaration& declaration)
{
  std::unique_ptr<NativeVertexFormat>& format = s_formats[declaration];
  if (!format)
    format = g_gfx->CreateNativeVertexFormat(declaration);
  return format.get();
}

NativeVertexFormat* GetUberVertexFormat(const VertexDeclaration& declaration)
{
  // What the vertex lacks is read from its first bytes, and not used.
  VertexDeclaration uber = declaration;
  const auto complete =
      [](AttributeLayout& attribute, ComponentFormat type, s32 components, bool integer = false)
  {
    // Attributes that the vertex has keep their type and offset; only missing ones are made up.
    if (!attribute.enable)
      attribute = {.type = type, .components = components, .enable = true, .integer = integer};
    // The hash covers the padding, so differing leftovers there would give equal layouts different
    // hashes.
    attribute.padding = 0;
  };

  complete(uber.position, ComponentFormat::Float, 1);
  for (AttributeLayout& normal : uber.normals)
    complete(normal, ComponentFormat::Float, 1);
  for (AttributeLayout& color : uber.colors)
    complete(color, ComponentFormat::UnsignedByte, 4);
  for (AttributeLayout& texcoord : uber.texcoords)
    complete(texcoord, ComponentFormat::Float, 1);
  complete(uber.position_matrix, ComponentFormat::UnsignedByte, 1, true);
  return FindOrCreate(uber);
}

const VertexLoader& GetLoader(u32 group)
{
  const VertexDescriptor& descriptor = g_cp_state.descriptor;
  const AttributeGroup& formats = g_cp_state.groups[group];
  const LoaderKey key{descriptor.low, descriptor.high, formats.a, formats.b, formats.c};

  const auto is_key = [&key](const LoaderKey& other)
  {
    // Each primitive comes here, and five words are too few for the call that `==` makes.
    u32 difference = 0;
    // The differences are gathered without a branch, and the result is 0 only if all five words
    // agree.
    for (std::size_t i = 0; i < key.size(); ++i)
      difference |= key[i] ^ other[i];
    return difference == 0;
  };
  const LoaderMap::value_type*& last = s_last_loaders[group];
  if (!last || !is_key(last->first))
  {
    std::lock_guard lock(s_mutex);
    // Builds a loader only if the key is new. The lock is needed just on this path, as the
    // shortcut above doesn't touch the map.
    last = &*s_loaders.try_emplace(key, descriptor, formats).first;
    g_video_statistics.vertex_loaders = s32(s_loaders.size());
  }
  return last->second;
}

void SetCurrentFormat(const VertexLoader& loader)
{
  const VertexDeclaration& layout = loader.GetDeclaration();
  if (s_current_format && g_vertex_components == loader.GetComponents() &&
      s_current_format->GetVertexDeclaration() == layout)
  {
    return;
  }

  // Must come before any of the changes below: the pending vertices were written in the old layout
  // and need the old format and constants.
  g_vertex_manager->Flush();
  s_current_format = FindOrCreate(layout);
  g_vertex_components = loader.GetComponents();

  VertexShaderManager& shader = Core::System::GetInstance().GetVertexShaderManager();
  shader.constants.components = g_vertex_components;
  WriteLayoutConstants(shader.constants, layout);
  shader.dirty = true;
}

NativeVertexFormat* GetCurrentFormat()
{
  return s_current_format;
}
}  // namespace VertexFormatCache
