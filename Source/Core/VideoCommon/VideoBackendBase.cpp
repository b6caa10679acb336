/*
 * Sets up and takes down the global objects that the video backends share. InitSharedVideo clears
 * the emulated state, takes over the backend's objects, creates the common ones, initialises them
 * and then resets the emulated GPU. Only after that does it open the request queue, which
 * ShutdownSharedVideo closes first. Two helpers at the end word the file name and the signature
 * for shaders that failed.
 */
#include "VideoCommon/VideoBackendBase.h"

#include <utility>

#include "Common/Alert.h"
#include "Common/Files/UserPaths.h"
#include "Common/Memory/Memory.h"
#include "Common/Version.h"
#include "Core/Core.h"
#include "Core/System.h"
#include "VideoCommon/Draw/GeometryShaderManager.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/Draw/VertexFormatCache.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Draw/VertexShaderManager.h"
#include "VideoCommon/Draw/WidescreenManager.h"
#include "VideoCommon/Draw/XFStateTracker.h"
#include "VideoCommon/EFB/EFBInterface.h"
#include "VideoCommon/EFB/FramebufferManager.h"
#include "VideoCommon/EFB/GpuRequestQueue.h"
#include "VideoCommon/EFB/HardwareEFBInterface.h"
#include "VideoCommon/Feed/RegisterWrites.h"
#include "VideoCommon/Fifo/CommandProcessor.h"
#include "VideoCommon/Fifo/Fifo.h"
#include "VideoCommon/Fifo/PixelEngine.h"
#include "VideoCommon/Gfx/AbstractGfx.h"
#include "VideoCommon/Gfx/BoundingBox.h"
#include "VideoCommon/Gfx/PerfQueryBase.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/GraphicsModSystem/Runtime/GraphicsModManager.h"
#include "VideoCommon/Overlay/OnScreenMessages.h"
#include "VideoCommon/Overlay/PerformanceMetrics.h"
#include "VideoCommon/Pipelines/ShaderCache.h"
#include "VideoCommon/Present/FrameDumper.h"
#include "VideoCommon/Present/Presenter.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Registers/CPMemory.h"
#include "VideoCommon/Registers/TextureMemory.h"
#include "VideoCommon/Registers/XFMemory.h"
#include "VideoCommon/Resources/CustomResourceManager.h"
#include "VideoCommon/Textures/TextureCacheBase.h"
#include "VideoCommon/Textures/TextureMemoryState.h"
#include "VideoCommon/VideoSettings.h"

namespace
{
// Runs from left to right and stops at the first failure, so later objects are then left
// uninitialised. The bounding box is touched only where the backend supports one. The active
// settings must be up to date by now, as the framebuffer manager gets its resolution from them.
bool InitializeHostObjects()
{
  return g_vertex_manager->Initialize() && g_shader_cache->Initialize() &&
         g_perf_query->Initialize() && g_presenter->Initialize() &&
         g_framebuffer_manager->Initialize(g_active_video_settings.internal_resolution) &&
         g_texture_cache->Initialize() &&
         (!g_backend_info.supports_bounding_box || g_bounding_box->Initialize()) &&
         g_graphics_mod_manager->Initialize();
}

void InitializeEmulatedGPU(Core::System& system)
{
  system.GetCommandProcessor().Init();
  system.GetFifo().Init();
  system.GetPixelEngine().Init();
  InitBPMemory();
  VertexFormatCache::Init();
  system.GetVertexShaderManager().Init();
  system.GetGeometryShaderManager().Init();
  system.GetPixelShaderManager().Init();
  system.GetXFStateTracker().Init();
  TextureMemoryState::Init();
  // Comes last, after the register memory and the managers that follow it have been reset.
  MarkAllRegistersChanged();
}
}  // namespace

// The common case, with the hardware EFB interface and the plain texture cache. A backend that
// needs its own kinds passes them to InitSharedVideo itself.
bool VideoBackendBase::InitializeSharedHardware(std::unique_ptr<AbstractGfx> gfx,
                                                std::unique_ptr<VertexManagerBase> vertex_manager,
                                                std::unique_ptr<PerfQueryBase> perf_query,
                                                std::unique_ptr<BoundingBox> bounding_box)
{
  return InitSharedVideo(std::move(gfx), std::move(vertex_manager), std::move(perf_query),
                         std::move(bounding_box), std::make_unique<HardwareEFBInterface>(),
                         std::make_unique<TextureCacheBase>());
}

bool VideoBackendBase::InitSharedVideo(std::unique_ptr<AbstractGfx> gfx,
                                       std::unique_ptr<VertexManagerBase> vertex_manager,
                                       std::unique_ptr<PerfQueryBase> perf_query,
                                       std::unique_ptr<BoundingBox> bounding_box,
                                       std::unique_ptr<EFBInterfaceBase> efb_interface,
                                       std::unique_ptr<TextureCacheBase> texture_cache)
{
  // These are cleared before any object exists that could read them. The BP registers follow
  // later, in InitializeEmulatedGPU.
  g_cp_state = {};
  xfmem = {};
  g_texture_memory.fill(0);
  Core::System::GetInstance().GetPerformanceMetrics().Reset();
  // Set ahead of the steps that can fail; ShutdownSharedVideo sets it back.
  m_initialized = true;

  // From here on the globals own the backend's objects. Both these and the common ones below are
  // in place before the first Initialize call, so that one object's setup can reach the others.
  g_gfx = std::move(gfx);
  g_vertex_manager = std::move(vertex_manager);
  g_perf_query = std::move(perf_query);
  g_bounding_box = std::move(bounding_box);
  g_texture_cache = std::move(texture_cache);
  g_efb_interface = std::move(efb_interface);

  g_presenter = std::make_unique<VideoCommon::Presenter>();
  g_frame_dumper = std::make_unique<FrameDumper>();
  g_framebuffer_manager = std::make_unique<FramebufferManager>();
  g_shader_cache = std::make_unique<VideoCommon::ShaderCache>();
  g_graphics_mod_manager = std::make_unique<GraphicsModManager>();
  g_widescreen = std::make_unique<WidescreenManager>();

  // Before anything is made of them: a stored sample count may be one that this GPU lacks.
  g_video_settings.SanitizeChoices();
  // InitializeHostObjects reads the active settings, so they are brought up to date after the
  // choices are sanitised and before it runs.
  VideoSettings::UpdateActive();

  if (!InitializeHostObjects())
  {
    Common::ShowWarning(LogType::Video, "Failed to initialize renderer classes");
    // A bare return would leave the objects alive in the globals, which own them by now.
    Shutdown();
    return false;
  }
  // The guard's block spans only the resets, so it is released before the shader caches are
  // loaded.
  Core::System& system = Core::System::GetInstance();
  {
    // A guest that runs is writing into the gather pipe.
    const Core::CPUThreadGuard guard(system);
    InitializeEmulatedGPU(system);
  }

  if (g_video_settings.dump_textures)
  {
    OnScreenMessages::AddMessage("Texture Dumping is enabled. This will reduce performance.", 5000,
                                 OnScreenMessages::YELLOW);
  }
  g_shader_cache->LoadCachesAndPrecompile();
  system.GetCustomResourceManager().Initialize(Common::GetTotalPhysicalMemory());
  // Opened last, when the objects that a request may need have been initialised.
  g_gpu_request_queue.Open();
  return true;
}

// Copes with objects that were never created: reset() does nothing to an empty pointer, and the
// pointers that are called through are tested first. The order matters, since objects let go of
// things that others own or made.
void VideoBackendBase::ShutdownSharedVideo()
{
  g_gpu_request_queue.Close();
  Core::System& system = Core::System::GetInstance();
  system.GetCustomResourceManager().Shutdown();
  g_frame_dumper.reset();
  g_presenter.reset();
  OnScreenMessages::DropIconTextures();
  // The vertex manager, shader cache and texture cache first give up what they hold while their
  // neighbours still exist. They are destroyed only further down.
  if (g_vertex_manager)
    g_vertex_manager->DropCustomShaders();
  if (g_shader_cache)
    g_shader_cache->Shutdown();
  if (g_texture_cache)
    g_texture_cache->Shutdown();

  g_bounding_box.reset();
  g_perf_query.reset();
  g_graphics_mod_manager.reset();
  g_texture_cache.reset();
  g_framebuffer_manager.reset();
  g_shader_cache.reset();
  g_vertex_manager.reset();
  g_efb_interface.reset();
  g_widescreen.reset();
  VertexFormatCache::Clear();  // its formats are the renderer's objects
  // Goes after the other renderer objects, as what they still hold may have been made by it.
  g_gfx.reset();

  m_initialized = false;
  system.GetFifo().Shutdown();
}

std::string MakeBadShaderFileName(std::string_view stage, int counter)
{
  // No separator is added, so the folder's path has to end in one. Stage "vs", counter 3 and a
  // backend named "Vulkan" give bad_vs_Vulkan_3.txt; without a backend its place stays empty and
  // two underscores meet.
  return fmt::format("{}bad_{}_{}_{}.txt",
                     FileUtil::LookUpUserPath(FileUtil::UserPathIndex::FailedShaders), stage,
                     g_video_backend ? g_video_backend->GetName() : "", counter);
}

std::string MakeBadShaderSignature()
{
  // Can be called with no backend chosen, in which case the second line ends after its label.
  return fmt::format("Pelorin Version: {}\nVideo Backend: {}", Common::GetBuildVersionString(),
                     g_video_backend ? g_video_backend->GetDisplayName() : "");
}
