#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "Common/Types.h"
#include "VideoCommon/Gfx/AbstractTexture.h"
#include "VideoCommon/Registers/TextureFormats.h"
#include "VideoCommon/Textures/GuestRows.h"

class AbstractFramebuffer;
class AbstractStagingTexture;
struct HiresTextureHandle;

/// What the host holds for an image in guest memory: a decoded texture, or an EFB copy.
///
/// Whoever needs it shares it, and the last to let go gives its texture back to the cache's pool.
/// So none may outlive the cache. Video thread.
struct TCacheEntry
{
  using HashIndex = std::multimap<u64, std::shared_ptr<TCacheEntry>>;

  TCacheEntry(std::unique_ptr<AbstractTexture> texture,
              std::unique_ptr<AbstractFramebuffer> framebuffer);
  ~TCacheEntry();
  TCacheEntry(const TCacheEntry&) = delete;
  TCacheEntry& operator=(const TCacheEntry&) = delete;

  bool IsCopy() const { return efb_copy || xfb_copy; }
  bool IsLocked() const { return lock_count > 0; }
  bool HasNativeSize(u32 width, u32 height) const
  {
    return native_width == width && native_height == height;
  }
  u32 BytesPerRow() const;
  u32 RowsOfBlocks() const;
  GuestRows GetRows() const { return {addr, BytesPerRow(), RowsOfBlocks(), memory_stride}; }

  void SetHashes(u64 value) { base_hash = hash = value; }
  /// Also makes the width the stride.
  void SetDimensions(u32 width, u32 height, u32 levels);
  /// Of its bytes as they are in guest memory now; 0 where they are not all in RAM.
  u64 ComputeHash() const;
  void CreateReference(TCacheEntry& other);

  std::unique_ptr<AbstractTexture> texture;          // never null
  std::unique_ptr<AbstractFramebuffer> framebuffer;  // only of a render target

  u32 addr = 0;
  u32 size_in_bytes = 0;  // of the base level
  u64 base_hash = 0;
  u64 hash = 0;  // with the palette's
  TextureFormat format = TextureFormat::I4;
  TLUTFormat tlut_format = TLUTFormat::IA8;
  u32 memory_stride = 0;  // bytes from one row of blocks to the next

  bool efb_copy = false;
  bool custom_texture = false;
  bool may_have_overlapping_copies = true;  // that its texture doesn't show yet
  bool arbitrary_mipmaps = false;           // its levels are not just smaller pictures of the first
  bool force_full_hash = false;
  bool xfb_copy = false;
  bool xfb_container = false;  // a whole XFB, decoded from memory

  u64 id = 0;
  u32 lock_count = 0;     // a locked entry's texture is left as it is
  bool is_found = false;  // by its address

  u32 native_width = 0;
  u32 native_height = 0;
  u32 native_levels = 0;
  s32 frame_count = 0;  // the frame of its last use; 0 for the one that runs

  /// Of a texture that a pack replaces, also while it still shows the game's own texels.
  std::shared_ptr<HiresTextureHandle> custom_handle;
  std::chrono::steady_clock::time_point custom_load_time{};  // of the data that it was made of

  // Only with graphics mods on.
  std::string texture_name;
  bool load_announced = false;

  std::optional<HashIndex::iterator> hash_position;
  /// Links copies and the textures that they have been put into, both ways.
  std::unordered_set<TCacheEntry*> references;

  /// A copy as other formats and palettes read it, the last used last. Each has its palette's hash.
  std::vector<std::shared_ptr<TCacheEntry>> conversions;

  /// The encoded copy while it waits to be written to memory. A texel of it holds four bytes.
  std::unique_ptr<AbstractStagingTexture> pending_copy;
  std::vector<u8> memory_before_copy;  // row after row, while it waits
};
