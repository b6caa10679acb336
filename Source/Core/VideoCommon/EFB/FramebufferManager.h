#pragma once

#include <array>
#include <memory>
#include <vector>

#include "Common/Math/Rectangle.h"
#include "Common/Memory/GlobalOwner.h"
#include "Common/Types.h"
#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Gfx/AbstractPipeline.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"
#include "VideoCommon/Gfx/AbstractTexture.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"
#include "VideoCommon/Gfx/RenderState.h"

enum class EFBReinterpretType : u32;
namespace Common
{
class HookBase;
}

/// The host's copy of the EFB: a whole multiple of its size, perhaps with several samples a pixel,
/// and with a layer for each eye. Video thread.
class FramebufferManager
{
public:
  using Rect = Common::Rectangle<int>;

  FramebufferManager();
  ~FramebufferManager();

  bool Initialize(int internal_resolution);
  /// Between two frames, since what was drawn is lost: rebuilds the EFB when the settings, the
  /// window or the picture want another scale than they did.
  void FollowScale();
  /// False after a rebuild for which the GPU had no memory, not even at scale 1. Then nothing is
  /// drawn, copied or read, and all else goes on.
  bool HasEFB() const { return m_efb_framebuffer != nullptr; }

  int GetEFBScale() const { return m_efb_scale; }
  int ScaleEFBCoordinate(int coordinate) const { return coordinate * m_efb_scale; }
  Rect ScaleEFBRectangle(const Rect& rect) const;
  float ScaleEFBXFloat(float x) const;
  float ScaleEFBYFloat(float y) const;

  AbstractTexture* GetEFBColorTexture() const { return m_efb_color_texture.get(); }
  AbstractTexture* GetEFBDepthTexture() const { return m_efb_depth_texture.get(); }
  AbstractFramebuffer* GetEFBFramebuffer() const { return m_efb_framebuffer.get(); }
  u32 GetEFBWidth() const { return m_efb_config.width; }
  u32 GetEFBHeight() const { return m_efb_config.height; }
  u32 GetEFBLayers() const { return m_efb_config.layers; }
  u32 GetEFBSamples() const { return m_efb_config.samples; }
  static AbstractTextureFormat GetEFBColorFormat() { return AbstractTextureFormat::RGBA8; }
  static AbstractTextureFormat GetEFBDepthFormat();
  FramebufferState GetEFBFramebufferState() const;

  void BindEFBFramebuffer();
  const AbstractPipeline* GetClearPipeline(bool color, bool alpha, bool depth) const
  {
    return m_clear_pipelines[color][alpha][depth].get();
  }

  /// A texture with one sample a pixel that holds `region`, which counts rows as the host does.
  AbstractTexture* ResolveEFBColorTexture(const Rect& region);
  AbstractTexture* ResolveEFBDepthTexture(const Rect& region, bool force_r32f = false);

  /// The guest has chosen a format. The EFB keeps its bits, so its colours may change.
  void SetPixelFormat(PixelFormat format);
  bool ReinterpretPixelData(EFBReinterpretType type);

  /// At pixels of the emulated EFB, with the host's own texels.
  u32 PeekEFBColor(u32 x, u32 y);
  float PeekEFBDepth(u32 x, u32 y);
  void PokeEFBColor(u32 x, u32 y, u32 color);
  void PokeEFBDepth(u32 x, u32 y, float depth);
  /// Comes before all else that reads or writes the EFB.
  void FlushEFBPokes();
  void InvalidatePeekCachesAfterDraw();
  /// Unless it is forced, only those that a draw has outdated.
  void InvalidatePeekCaches(bool forced);

private:
  using Pipeline = std::unique_ptr<AbstractPipeline>;

  struct EFBPeekCache
  {
    struct Tile
    {
      bool present = false;
      u8 frame_access_mask = 0;  // bit n: it was peeked n frames ago
    };

    /// Only where a tile can't be copied as it is, and is drawn into this first.
    std::unique_ptr<AbstractTexture> texture;
    std::unique_ptr<AbstractFramebuffer> framebuffer;
    std::unique_ptr<AbstractStagingTexture> readback_texture;
    Pipeline copy_pipeline;
    std::vector<Tile> tiles;
    bool valid = false;  // some tile is present
    bool out_of_date = false;
  };

  struct EFBPokeVertex
  {
    float x, y, depth, point_size;
    u32 color;
  };

  static int ChooseScale(int internal_resolution);
  void RecreateEFBTargets();
  bool CreateEFBTargets(int scale);
  bool CreateResolveTargets();
  bool CreatePeekCaches();
  void DestroyTargets();

  bool CompileReadbackPipelines();
  bool CompileResolvePipelines();
  bool CompileConversionPipelines();
  bool CompileClearPipelines();
  bool CompilePokePipelines();

  /// As a utility draw of its own. The rest of the target is lost.
  static void DrawRegion(AbstractTexture* source, const Rect& source_rect,
                         AbstractFramebuffer* target, const Rect& target_rect,
                         const AbstractPipeline* pipeline, const SamplerState& sampler);

  // A `row` counts as the host does.
  u32 GetTileWidth() const;
  u32 GetTileHeight() const;
  u32 GetTileIndex(u32 x, u32 row) const;
  void Peek(EFBPeekCache& cache, u32 x, u32 row, void* value);
  void FillPeekCacheTile(EFBPeekCache& cache, u32 tile);
  void UpdatePeekCache(EFBPeekCache& cache, u32 x, u32 row, const void* value);
  void AgePeekCacheTiles();

  bool PokesArePoints() const;
  void AddPoke(std::vector<EFBPokeVertex>& pokes, u32 x, u32 y, float depth, u32 color);
  void DrawPokes(std::vector<EFBPokeVertex>& pokes, const AbstractPipeline* pipeline);

  PixelFormat m_color_format = PixelFormat::RGB8_Z24;  // the last one that holds colours
  int m_wanted_scale = 1;
  int m_efb_scale = 1;  // less, where that took too much memory
  TextureConfig m_efb_config;

  std::unique_ptr<AbstractTexture> m_efb_color_texture;
  std::unique_ptr<AbstractTexture> m_efb_convert_color_texture;
  std::unique_ptr<AbstractTexture> m_efb_depth_texture;
  std::unique_ptr<AbstractTexture> m_efb_color_resolve_texture;
  std::unique_ptr<AbstractTexture> m_efb_depth_resolve_texture;

  std::unique_ptr<AbstractFramebuffer> m_efb_framebuffer;
  std::unique_ptr<AbstractFramebuffer> m_efb_convert_framebuffer;
  std::unique_ptr<AbstractFramebuffer> m_efb_color_resolve_framebuffer;
  std::unique_ptr<AbstractFramebuffer> m_efb_depth_resolve_framebuffer;

  Pipeline m_efb_color_resolve_pipeline, m_efb_depth_resolve_pipeline, m_efb_restore_pipeline;
  std::array<Pipeline, 6> m_format_conversion_pipelines;
  Pipeline m_clear_pipelines[2][2][2];

  u32 m_efb_access_tile_size = 0;  // 0: the whole EFB is one tile
  u32 m_efb_access_tiles_per_row = 1;
  EFBPeekCache m_color_peek_cache, m_depth_peek_cache;

  std::unique_ptr<NativeVertexFormat> m_poke_vertex_format;
  Pipeline m_color_poke_pipeline, m_depth_poke_pipeline;
  std::vector<EFBPokeVertex> m_color_pokes, m_depth_pokes;

  std::unique_ptr<Common::HookBase> m_frame_end_hook;
};

/// Null while no video backend runs.
inline Common::GlobalOwner<FramebufferManager> g_framebuffer_manager;
