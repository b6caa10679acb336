#pragma once

#include <array>
#include <bitset>
#include <map>
#include <memory>
#include <optional>
#include <ranges>
#include <span>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "Common/Memory/GlobalOwner.h"
#include "Common/Types.h"
#include "VideoCommon/Gfx/RenderState.h"
#include "VideoCommon/Gfx/TextureConfig.h"
#include "VideoCommon/Textures/TCacheEntry.h"
#include "VideoCommon/Textures/TextureInfo.h"

namespace Common
{
class HookBase;
}
namespace VideoCommon
{
struct CustomTextureData;

class MaterialResource;
}  // namespace VideoCommon
struct EFBCopy;

struct TextureConfigHash
{
  std::size_t operator()(const TextureConfig& config) const;
};

/// The name of a dumped level's file, without folder and extension.
std::string DumpFileName(const std::string& full_name, u32 level, bool arbitrary_mipmaps);

/// Turns the images in guest memory into textures of the host and keeps them, and takes copies of
/// the EFB both ways: into guest memory, and into textures that stand for that memory at the EFB's
/// own resolution. The guest never says that it has changed an image: hashes tell. Video thread.
class TextureCacheBase
{
public:
  using Entry = std::shared_ptr<TCacheEntry>;
  using SamplerStates = std::array<SamplerState, 8>;

  TextureCacheBase();
  virtual ~TextureCacheBase();
  TextureCacheBase(const TextureCacheBase&) = delete;
  TextureCacheBase& operator=(const TextureCacheBase&) = delete;

  bool Initialize();
  /// Must come before its destruction. Pending copies are dropped.
  void Shutdown();
  /// Writes the pending copies and forgets everything.
  void InvalidateAll();
  /// Drops what has not been used for long. The end of a frame calls it.
  void Cleanup(s32 current_frame);

  /// The texture that a unit's registers describe; null when there is none.
  TCacheEntry* Load(u32 unit);
  /// `custom_scale` is the host's texels for one of the guest's.
  static SamplerState DeriveSamplerState(u32 unit, float custom_scale, bool custom_texture,
                                         bool arbitrary_mipmaps);
  virtual void BindTextures(std::bitset<8> used_units, const SamplerStates& samplers);

  /// Sends a copy to guest memory and, where the renderer draws with textures, keeps it as an
  /// entry, which it returns.
  Entry TakeEFBCopy(const EFBCopy& copy);
  /// Draws a mod's material, which is `Ready`, over such an entry. Guest memory doesn't see it.
  void DrawMaterial(TCacheEntry& copy, const VideoCommon::MaterialResource& material);
  void FlushPendingEFBCopies();
  /// To be called before memory of the guest is read. True when copies were still to be written
  /// there.
  bool WritePendingCopiesTo(std::span<const u8> memory);
  /// The picture that guest memory holds there, in rows `stride` bytes apart: the XFB copy that
  /// made it, or else its bytes decoded, with the copies in it pasted in. Null, after a line in the
  /// log, when that can't be an XFB.
  Entry GetXFBTexture(u32 address, u32 width, u32 height, u32 stride);

  /// For the entries' destructor.
  void ReleaseToPool(TCacheEntry& entry);

protected:
  /// Encodes into the top left of `staging`. False when it has not: then memory stays as it is.
  virtual bool CopyEFBToRAM(AbstractStagingTexture& staging, const EFBCopy& copy);
  virtual void CopyEFBToTexture(TCacheEntry& entry, const EFBCopy& copy);

private:
  using AddressIndex = std::multimap<u32, Entry>;
  using StagingTexture = std::unique_ptr<AbstractStagingTexture>;

  struct HostTexture
  {
    std::unique_ptr<AbstractTexture> texture;
    std::unique_ptr<AbstractFramebuffer> framebuffer;  // only of a render target
  };
  struct PoolEntry
  {
    HostTexture host;
    s32 frame_count = 0;  // the frame of its release; 0 for the one that runs
  };
  struct FreeStagingTexture
  {
    StagingTexture texture;
    s32 frame_count = 0;  // as above
  };
  struct RecordedSettings
  {
    bool operator==(const RecordedSettings&) const = default;

    int color_samples = 0;
    bool format_overlay = false;
    bool format_overlay_centred = false;
    bool custom_textures = false;
    bool cache_custom_textures = false;
    bool stereo = false;
    bool stereo_mono_depth = false;
    bool gpu_texture_decoding = false;
    bool efb_scaled_copy = false;
    bool arbitrary_mipmap_detection = false;
    bool graphics_mods = false;
    u32 graphics_mod_change_count = 0;
  };
  /// How a texture is known by its content.
  struct Lookup
  {
    u64 base_hash = 0;
    u64 palette_hash = 0;
    u64 full_hash = 0;           // of all that is compared
    bool hash_suffices = false;  // to stand for the content at any address
    /// Such a texture comes from memory as a whole, since only there are its levels together.
    bool next_level_is_copy = false;
  };

  // Entries and the pool: TextureCacheBase.cpp
  bool CreateUtilityTextures();
  /// Takes over the active settings that its entries depend on. True when they have changed.
  bool UpdateRecordedSettings();
  std::optional<HostTexture> AllocateTexture(const TextureConfig& config);
  Entry CreateEntry(HostTexture host);
  /// Both of them; null without a texture.
  Entry AllocateEntry(const TextureConfig& config);
  void AddEntry(const Entry& entry);
  /// Takes it out of the cache, and returns the position after it. A pending copy is not written.
  AddressIndex::iterator InvalidateEntry(AddressIndex::iterator position);
  void RemoveFromHashIndex(TCacheEntry& entry);
  AddressIndex::iterator FindPosition(const TCacheEntry& entry);
  /// Those that start near enough to overlap a range.
  std::ranges::subrange<AddressIndex::iterator> EntriesNear(u32 address, u32 size);
  void AgeEntries(s32 current_frame);
  void AgePools(s32 current_frame);
  u8* ReserveDecodeBuffer(std::size_t size);

  // From a unit to its entry: TextureCacheLookup.cpp
  TCacheEntry* LoadUnit(u32 unit, bool force);
  bool IsStillBound(u32 unit) const;
  Entry GetTexture(u32 hash_samples, const TextureInfo& info);
  Lookup HashTexture(u32 hash_samples, const TextureInfo& info) const;
  Entry FindCopy(const TextureInfo& info, const Lookup& lookup);
  /// Whether the level after the base one is an EFB copy.
  bool IsNextLevelCopy(const TextureInfo& info) const;
  /// Without an entry it names the one that a new texture may replace.
  Entry FindByAddress(const TextureInfo& info, const Lookup& lookup,
                      std::optional<AddressIndex::iterator>& oldest);
  Entry FindByHash(const TextureInfo& info, const Lookup& lookup);
  Entry PrepareForSampling(const Entry& entry, const TextureInfo& info, const Lookup& lookup);

  // From bytes to an entry: TextureCacheDecoding.cpp
  Entry CreateEntryFromMemory(const TextureInfo& info, const Lookup& lookup);
  Entry DecodeLevels(const TextureInfo& info);
  bool DecodeOnGPU(TCacheEntry& entry, const TextureInfo& info, const TextureInfo::MipLevel& level);
  Entry DecodeXFB(const GuestRows& rows);
  /// Those that the rows are made of. None overlaps another.
  std::vector<Entry> FindXFBCopies(const GuestRows& rows);

  // Texture packs: TextureCacheReplacements.cpp
  static bool HasNewerReplacement(const TCacheEntry& entry);
  /// With the game's own texels where the replacement is not loaded yet, or can't be used.
  Entry CreateReplacedEntry(const TextureInfo& info, std::shared_ptr<HiresTextureHandle> handle);
  Entry UploadReplacement(const HiresTextureHandle& handle,
                          const VideoCommon::CustomTextureData& data);

  // Copies inside larger textures: TextureCachePartialUpdates.cpp
  Entry ApplyPartialTextureUpdates(const Entry& entry, const TextureInfo& info,
                                   const Lookup& lookup);
  bool PasteCopy(TCacheEntry& target, TCacheEntry& copy);
  /// Lets an older copy show a newer one that covers a part of it. False when it can't.
  bool UpdateCopy(TCacheEntry& older, TCacheEntry& newer);

  // One entry from another: TextureCacheConversions.cpp
  /// The copy as a texture of that format and palette shows its bytes: itself, or a conversion that
  /// goes with it. Null where there is no way but through memory.
  Entry ConvertCopy(const Entry& copy, const TextureInfo& info, const Lookup& lookup);
  Entry ApplyPalette(const TCacheEntry& copy, const TextureInfo& info);
  Entry ReinterpretEntry(const TCacheEntry& copy, TextureFormat new_format);
  Entry AllocateConversionOf(const TCacheEntry& copy);
  void ScaleEntryTo(TCacheEntry& entry, u32 width, u32 height);

  // Copies: TextureCacheCopies.cpp
  Entry CreateCopyEntry(const EFBCopy& copy);
  /// Returns the copies that are covered in part.
  std::vector<Entry> MakeRoomForCopy(const GuestRows& rows);
  StagingTexture TakeStagingTexture();
  StagingTexture EncodeCopy(const EFBCopy& copy);
  void FlushEFBCopy(TCacheEntry& entry);
  void WriteEFBCopyToMemory(const GuestRows& destination, StagingTexture staging);
  void ReleaseStagingTexture(StagingTexture staging);

  // Graphics mods: TextureCacheMods.cpp
  static u32 GetModChangeCount();
  /// Returns the new texture's name; with mods off, none.
  static std::string AnnounceCreation(const TextureInfo& info);
  static void AnnounceFirstLoad(TCacheEntry& entry, const TextureInfo& info);
  static void NameCopy(TCacheEntry& entry);

  // TextureCacheDump.cpp
  void DumpLevels(const TCacheEntry& entry, const TextureInfo& info);
  void DumpTexture(const AbstractTexture& texture, const std::string& full_name, u32 level,
                   bool arbitrary_mipmaps);

  std::unique_ptr<u8[]> m_decode_buffer;
  std::size_t m_decode_buffer_size = 0;

  AddressIndex m_entries_by_address;         // all that are live
  TCacheEntry::HashIndex m_entries_by_hash;  // those that may serve any address
  std::array<Entry, 8> m_bound_entries;
  std::unordered_multimap<TextureConfig, PoolEntry, TextureConfigHash> m_texture_pool;
  u64 m_next_entry_id = 0;
  RecordedSettings m_recorded_settings;

  std::unique_ptr<AbstractTexture> m_efb_encoding_texture;
  std::unique_ptr<AbstractFramebuffer> m_efb_encoding_framebuffer;
  std::unique_ptr<AbstractTexture> m_gpu_decoding_texture;
  std::vector<FreeStagingTexture> m_free_staging_textures;
  std::vector<Entry> m_pending_efb_copies;  // oldest first

  std::unique_ptr<Common::HookBase> m_frame_end_hook;
  std::unique_ptr<Common::HookBase> m_config_changed_hook;
  std::unordered_set<std::string> m_dumped_texture_names;
};

/// Null while no video backend runs.
inline Common::GlobalOwner<TextureCacheBase> g_texture_cache;
