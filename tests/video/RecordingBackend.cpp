/*
 * Takes the place of a GPU by turning the backend interface's calls into text lines and remembered
 * state. The classes here reach the running RecordingBackend through `g_video_backend` and pass
 * their calls to its Note, which records the text and answers whether the call may succeed.
 * Setters and uploads write into `current`, and a draw copies that into `draws`. A test can so
 * choose a failing call, start the backend, run video code and then inspect Calls and `draws`,
 * with Forget separating one phase from the next.
 */
#include "video/RecordingBackend.h"

#include <algorithm>
#include <utility>

#include <fmt/ranges.h>

#include "Core/System.h"
#include "VideoCommon/Draw/GeometryShaderManager.h"
#include "VideoCommon/Draw/PixelShaderManager.h"
#include "VideoCommon/Draw/VertexManagerBase.h"
#include "VideoCommon/Draw/VertexShaderManager.h"
#include "VideoCommon/Gfx/AbstractFramebuffer.h"
#include "VideoCommon/Gfx/AbstractShader.h"
#include "VideoCommon/Gfx/AbstractStagingTexture.h"
#include "VideoCommon/Gfx/AbstractTexture.h"
#include "VideoCommon/Gfx/BoundingBox.h"
#include "VideoCommon/Gfx/NativeVertexFormat.h"
#include "VideoCommon/Gfx/PerfQueryBase.h"

namespace
{
using Rect = Common::Rectangle<int>;

/// The backend that runs.
RecordingBackend& Backend()
{
  // The cast is unchecked, so these classes work only while a RecordingBackend is the global
  // backend.
  return static_cast<RecordingBackend&>(*g_video_backend);
}

template <typename... Args>
bool Note(fmt::format_string<Args...> call, Args&&... args)
{
  // Callers that return nothing drop the result, so `failing_call` doesn't stop a call such as
  // SetPipeline from taking effect.
  return Backend().Note(fmt::format(call, std::forward<Args>(args)...));
}

// The arguments are evaluated first, so a creation that is made to fail is still in the list of
// calls; the caller then gets null, as from a driver that refuses.
template <typename T, typename... Args>
std::unique_ptr<T> MakeIf(bool succeeds, Args&&... args)
{
  return succeeds ? std::make_unique<T>(std::forward<Args>(args)...) : nullptr;
}

class Texture final : public AbstractTexture
{
public:
  using AbstractTexture::AbstractTexture;

  void CopyRectangleFromTexture(const AbstractTexture*, const Rect&, u32, u32, const Rect&, u32,
                                u32) override
  {
    Note("CopyRectangleFromTexture");
  }
  void ResolveFromTexture(const AbstractTexture*, const Rect&, u32, u32) override
  {
    Note("ResolveFromTexture");
  }
  void Load(u32 level, u32 width, u32 height, u32, const u8*, std::size_t, u32) override
  {
    Note("Load level {} {}x{}", level, width, height);
  }
};

class StagingTexture final : public AbstractStagingTexture
{
public:
  using AbstractStagingTexture::AbstractStagingTexture;

  void CopyFromTexture(const AbstractTexture*, const Rect&, u32, u32, const Rect&) override
  {
    // A copy that is made to fail leaves no flush pending.
    m_flush_pending = Note("CopyFromTexture");
  }
  void CopyToTexture(const Rect&, AbstractTexture*, const Rect&, u32, u32) override
  {
    Note("CopyToTexture");
  }
  bool Map() override
  {
    if (!Note("Map"))
      return false;
    // With room to spare in each row, as on a real GPU.
    m_mapped_stride = m_config.GetStride() + 16;
    // New bytes are zero and no copy writes to them, which is why readbacks give zero. A stride of
    // 64 and 10 rows take 80 * 10 = 800 bytes, which the vector keeps after Unmap.
    m_bytes.resize(m_mapped_stride * m_config.height);
    m_mapped_pointer = m_bytes.data();
    return true;
  }
  void Unmap() override { m_mapped_pointer = nullptr; }
  void Flush() override
  {
    Note("WaitForCopies");
    m_flush_pending = false;
  }

private:
  std::vector<u8> m_bytes;
};

class Gfx final : public AbstractGfx
{
public:
  bool IsHeadless() const override { return Backend().surface.width == 0; }
  SurfaceInfo GetSurfaceInfo() const override { return Backend().surface; }

  std::unique_ptr<AbstractTexture> CreateTexture(const TextureConfig& config,
                                                 std::string_view name) override
  {
    return MakeIf<Texture>(Note("CreateTexture {}", name), config);
  }
  std::unique_ptr<AbstractStagingTexture> CreateStagingTexture(StagingTextureType type,
                                                               const TextureConfig& config) override
  {
    return MakeIf<StagingTexture>(Note("CreateStagingTexture"), type, config);
  }
  std::unique_ptr<AbstractFramebuffer> CreateFramebuffer(
      AbstractTexture* color, AbstractTexture* depth, std::vector<AbstractTexture*> extra) override
  {
    // Noted first, so a configuration that validation rejects also shows up as a call; validation
    // is skipped when the note itself fails.
    return MakeIf<AbstractFramebuffer>(
        Note("CreateFramebuffer") && AbstractFramebuffer::ValidateConfig(color, depth, extra),
        color, depth, extra);
  }
  std::unique_ptr<AbstractShader> CreateShaderFromSource(ShaderStage stage, std::string_view,
                                                         ShaderIncludeHandler*,
                                                         std::string_view name) override
  {
    return MakeIf<AbstractShader>(Note("CreateShaderFromSource {}", name), stage);
  }
  std::unique_ptr<AbstractShader> CreateShaderFromBinary(ShaderStage stage, std::span<const u8>,
                                                         std::string_view name) override
  {
    return MakeIf<AbstractShader>(Note("CreateShaderFromBinary {}", name), stage);
  }
  std::unique_ptr<NativeVertexFormat> CreateNativeVertexFormat(
      const VertexDeclaration& declaration) override
  {
    return MakeIf<NativeVertexFormat>(Note("CreateNativeVertexFormat"), declaration);
  }
  std::unique_ptr<AbstractPipeline> CreatePipeline(const AbstractPipelineConfig& config,
                                                   std::span<const u8>) override
  {
    return MakeIf<AbstractPipeline>(Note("CreatePipeline usage {}", u32(config.usage)), config);
  }

  void SetPipeline(const AbstractPipeline* pipeline) override
  {
    Note("SetPipeline");
    // The pointer isn't owned, so a recorded draw's pipeline may be looked into only while that
    // pipeline exists.
    Backend().current.pipeline = pipeline;
  }
  void SetScissorRect(const Rect& rect) override
  {
    Note("SetScissorRect");
    Backend().current.scissor = rect;
  }
  void SetViewport(float x, float y, float width, float height, float near, float far) override
  {
    Note("SetViewport");
    Backend().current.viewport = {x, y, width, height, near, far};
  }
  void SetTexture(u32 index, const AbstractTexture* texture) override
  {
    Note("SetTexture {}", index);
    // An index of 16 or more throws `std::out_of_range`.
    Backend().current.textures.at(index) = texture;
  }
  void SetSamplerState(u32 index, const SamplerState& state) override
  {
    Note("SetSamplerState {}", index);
    Backend().current.samplers.at(index) = state;
  }
  void SetFramebuffer(AbstractFramebuffer* framebuffer) override
  {
    Note("SetFramebuffer");
    Backend().current.framebuffer = m_current_framebuffer = framebuffer;
  }
  void SetAndDiscardFramebuffer(AbstractFramebuffer* framebuffer) override
  {
    Note("SetAndDiscardFramebuffer");
    Backend().current.framebuffer = m_current_framebuffer = framebuffer;
  }
  void SetAndClearFramebuffer(AbstractFramebuffer* framebuffer, const ClearColor&, float) override
  {
    Note("SetAndClearFramebuffer");
    Backend().current.framebuffer = m_current_framebuffer = framebuffer;
  }

  void Draw(u32, u32 vertex_count) override
  {
    Note("Draw {} vertices", vertex_count);
    // A draw without indices may follow an indexed batch, whose indices are still in `current`.
    // Only the copy is cleared; its vertices are those of the last commit and may not belong to
    // this draw.
    Backend().draws.emplace_back(Backend().current).indices.clear();
  }
  void DrawIndexed(u32, u32 index_count, u32) override
  {
    Note("DrawIndexed {} indices", index_count);
    Backend().draws.push_back(Backend().current);
  }
  void DispatchComputeShader(const AbstractShader*, u32, u32, u32, u32, u32, u32) override
  {
    Note("DispatchComputeShader");
  }

  void Flush() override { Note("Flush"); }
  void WaitForGPUIdle() override { Note("WaitForGPUIdle"); }
  bool BindBackbuffer(const ClearColor&) override { return Note("BindBackbuffer"); }
  void PresentBackbuffer() override { Note("PresentBackbuffer"); }
  void SelectLeftBuffer() override { Note("SelectLeftBuffer"); }
  void SelectRightBuffer() override { Note("SelectRightBuffer"); }
  void SelectMainBuffer() override { Note("SelectMainBuffer"); }
};

class VertexManager final : public VertexManagerBase
{
public:
  bool Initialize() override
  {
    return Note("Initialize vertex manager") && VertexManagerBase::Initialize();
  }

  void UploadUtilityUniforms(const void* data, u32 size) override
  {
    Note("UploadUtilityUniforms");
    const u8* const bytes = static_cast<const u8*>(data);
    // Copied, because the caller's data may not outlive the call.
    Backend().current.utility_uniforms.assign(bytes, bytes + size);
  }

  bool UploadTexelBuffer(const void*, u32 size, TexelBufferFormat, u32& offset) override
  {
    offset = 0;
    return Note("UploadTexelBuffer {} bytes", size);
  }

  void UploadUniforms() override
  {
    const Core::System& system = Core::System::GetInstance();
    // Testing and clearing in one step lets one note cover all changes since the last upload; a
    // second call with nothing newly dirty notes nothing.
    if (std::exchange(system.GetVertexShaderManager().dirty, false))
      Note("UploadUniforms vertex");
    if (std::exchange(system.GetGeometryShaderManager().dirty, false))
      Note("UploadUniforms geometry");
    if (std::exchange(system.GetPixelShaderManager().dirty, false))
      Note("UploadUniforms pixel");
  }

private:
  // Copies the batch out of the base class's buffers into `current`, where the next draw picks it
  // up. Four vertices of 36 bytes give 144 bytes. Both bases are 0 because each commit replaces
  // the one before and so starts at the front.
  void CommitBuffer(u32 vertex_count, u32 stride, u32 index_count, u32& base_vertex,
                    u32& base_index) override
  {
    RecordingBackend::Draw& draw = Backend().current;
    draw.vertices.assign(m_batch_base_pointer, m_batch_base_pointer + vertex_count * stride);
    draw.stride = stride;
    draw.indices.assign(m_scratch_index_buffer->data(),
                        m_scratch_index_buffer->data() + index_count);
    base_vertex = base_index = 0;
  }
};

class PerfQuery final : public PerfQueryBase
{
public:
  bool Initialize() override { return Note("Initialize perf query"); }
  void EnableQuery(PerfQueryGroup group) override { Note("EnableQuery {}", u32(group)); }
  void DisableQuery(PerfQueryGroup group) override { Note("DisableQuery {}", u32(group)); }
};

class Box final : public BoundingBox
{
public:
  bool Initialize() override { return Note("Initialize bounding box"); }
  std::vector<s32> Read(u32 first, u32 count) override
  {
    Note("ReadBoundingBox");
    // `first + count` may not exceed 4, the size of the array: Read(1, 2) returns the values at 1
    // and 2.
    const auto values = std::span(Backend().bounding_box).subspan(first, count);
    return {values.begin(), values.end()};
  }
  void Write(u32 first, std::span<const s32> values) override
  {
    Note("WriteBoundingBox from {}: {}", first, fmt::join(values, " "));
    std::ranges::copy(values, Backend().bounding_box.begin() + first);
  }
};
}  // namespace

RecordingBackend::RecordingBackend()
{
  capabilities.api_type = APIType::Vulkan;
  capabilities.aa_modes = {1, 4};
}

bool RecordingBackend::Initialize(const WindowSystemInfo&)
{
  // Pointers from an earlier run could dangle. The calls and draws of that run stay until Forget.
  current = {};
  return InitializeSharedHardware(std::make_unique<Gfx>(), std::make_unique<VertexManager>(),
                                  std::make_unique<PerfQuery>(), std::make_unique<Box>());
}

// Records the call and then decides its outcome, so failing calls are in the list too. The
// comparison is by prefix: with `failing_call` set to "CreateTexture", a call "CreateTexture EFB"
// fails while "CreateStagingTexture" doesn't.
bool RecordingBackend::Note(std::string call)
{
  // Runs outside the lock, so the callback may use Calls or Count, which take the same
  // non-recursive mutex.
  if (on_call)
    on_call(call);
  const std::lock_guard lock(m_calls_lock);
  m_calls.push_back(std::move(call));
  // Still under the lock, so the last element is this call and not another thread's. The test for
  // empty is needed because any text starts with an empty prefix.
  return failing_call.empty() || !m_calls.back().starts_with(failing_call);
}

// Returns copies, so the caller can read them while other threads go on noting. The prefix "Draw"
// also matches "DrawIndexed"; "Draw " with a space picks the plain draws.
std::vector<std::string> RecordingBackend::Calls(std::string_view prefix)
{
  const std::lock_guard lock(m_calls_lock);
  std::vector<std::string> calls;
  std::ranges::copy_if(m_calls, std::back_inserter(calls),
                       [prefix](const std::string& call) { return call.starts_with(prefix); });
  return calls;
}

// `current` stays, because the bindings are still in force and the next draw must record them.
void RecordingBackend::Forget()
{
  const std::lock_guard lock(m_calls_lock);
  m_calls.clear();
  draws.clear();
}
