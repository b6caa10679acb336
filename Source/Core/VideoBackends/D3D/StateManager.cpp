/*
 * Stands between the renderer and the device context, to spare the context bindings that haven't
 * changed. For drawing, wanted bindings gather in `m_pending` with their bits in `m_dirty`, and
 * `Apply` compares them with `m_applied` and sends them. Compute has its own record, `m_compute`,
 * and is sent at once; its constants, textures and samplers are taken from the pending pixel ones
 * by `SyncComputeBindings`, which has to come before a dispatch. The records are bare pointers, so
 * an object must be unbound here before it goes.
 */
#include "VideoBackends/D3D/StateManager.h"

#include <bit>

#include "VideoBackends/D3D/D3DBase.h"
#include "VideoBackends/D3D/DXFramebuffer.h"
#include "VideoCommon/Gfx/VideoBackendInfo.h"

namespace D3D
{
namespace
{
/// One of the context's calls that fill consecutive slots.
template <typename T>
using SlotBinder = void (ID3D11DeviceContext::*)(u32 first, u32 count, T* const* objects);

// Stores the wanted value and tells whether it differs from the one before. The record has changed
// by then, so on true the caller must make the matching call on the context.
template <typename T>
bool Update(T& applied, const T& wanted)
{
  return std::exchange(applied, wanted) != wanted;
}

template <typename T>
void BindDirtySlots(SlotBinder<T> bind, T** applied, T* const* wanted, u16 dirty_slots)
{
  // Each step clears the lowest set bit, so only marked slots are visited: 0b10100 gives slots 2
  // and 4. A slot that was changed and changed back is not sent.
  for (u32 rest = dirty_slots; rest != 0; rest &= rest - 1)
  {
    const u32 slot = std::countr_zero(rest);
    if (Update(applied[slot], wanted[slot]))
      (context.Get()->*bind)(slot, 1, &applied[slot]);
  }
}

/// One call for each run of slots that have changed.
template <typename T, std::size_t count>
void BindChangedRuns(SlotBinder<T> bind, std::array<T*, count>& applied, T* const* wanted)
{
  // With slots 1, 2 and 5 changed, 1 and 2 go out in one call and 5 in another. The slot that ends
  // a run has just been compared, so the outer increment may step over it.
  for (u32 slot = 0; slot < count; ++slot)
  {
    const u32 first = slot;
    while (slot < count && Update(applied[slot], wanted[slot]))
      ++slot;
    if (slot != first)
      (context.Get()->*bind)(first, slot - first, &applied[first]);
  }
}

template <typename T, std::size_t count>
void EmptySlotsOf(T* view, SlotBinder<T> bind, std::array<T*, count>& applied)
{
  // The edit is made on a copy, so that the comparison with `applied` finds just the emptied
  // slots.
  std::array wanted = applied;
  for (T*& slot : wanted)
  {
    if (slot == view)
      slot = nullptr;
  }
  BindChangedRuns(bind, applied, wanted.data());
}
}  // namespace

template <typename T>
bool StateManager::Take(T Bindings::*binding)
{
  return Update(m_applied.*binding, m_pending.*binding);
}

void StateManager::Apply()
{
  if (m_dirty == 0)
    return;

  // Targets first: a texture can't be bound for reading while it is still one of them.
  if (IsDirty(Targets))
    ApplyTargets();
  if (IsDirty(PixelConstants, VertexConstants, CustomConstants, GeometryConstants))
    ApplyConstants();
  if (IsDirty(VertexBuffer, IndexBuffer, InputAssembler))
    ApplyInputAssembler();
  if (IsDirty(PixelShader, VertexShader, GeometryShader))
    ApplyShaders();
  if (IsDirty(BlendState, DepthStencilState, RasterizerState))
    ApplyStates();
  ApplyTextures();
  m_dirty = 0;
}

void StateManager::ApplyTargets()
{
  // One call binds all three, so each must be taken before it, and the results don't matter: dirty
  // targets are always sent.
  Take(&Bindings::framebuffer);
  Take(&Bindings::bounding_box);
  Take(&Bindings::integer_target);

  const DXFramebuffer* const framebuffer = m_applied.framebuffer;
  if (!framebuffer)
    return context->OMSetRenderTargets(0, nullptr, nullptr);

  const auto targets = framebuffer->GetRTVs(m_applied.integer_target);
  // With one target the bounding box gets slot 1 + 1 = 2, after the target in 0 and the second
  // source colour in 1.
  const u32 count = u32(targets.size());
  if (!g_backend_info.supports_bounding_box)
    return context->OMSetRenderTargets(count, targets.data(), framebuffer->GetDSV());

  // Views share their registers with the targets, and one more is left for a second source colour.
  context->OMSetRenderTargetsAndUnorderedAccessViews(count, targets.data(), framebuffer->GetDSV(),
                                                     count + 1, 1, &m_applied.bounding_box);
}

void StateManager::ApplyConstants()
{
  if (Take(&Bindings::pixel_constants))
    context->PSSetConstantBuffers(0, 2, m_applied.pixel_constants.data());
  if (Take(&Bindings::vertex_constants))
  {
    context->VSSetConstantBuffers(0, 1, &m_applied.vertex_constants);
    context->VSSetConstantBuffers(1, 1, &m_applied.vertex_constants);
  }
  if (Take(&Bindings::custom_constants))
  {
    context->PSSetConstantBuffers(2, 1, &m_applied.custom_constants);
    context->VSSetConstantBuffers(2, 1, &m_applied.custom_constants);
  }
  if (Take(&Bindings::geometry_constants))
    context->GSSetConstantBuffers(0, 1, &m_applied.geometry_constants);
}

void StateManager::ApplyInputAssembler()
{
  // `vertices` refers to the applied record, so the call sees what `Take` has just stored.
  if (const VertexBinding& vertices = m_applied.vertices; Take(&Bindings::vertices))
    context->IASetVertexBuffers(0, 1, &vertices.buffer, &vertices.stride, &vertices.offset);
  if (Take(&Bindings::indices))
    context->IASetIndexBuffer(m_applied.indices, DXGI_FORMAT_R16_UINT, 0);
  if (Take(&Bindings::topology))
    context->IASetPrimitiveTopology(m_applied.topology);
  if (Take(&Bindings::layout))
    context->IASetInputLayout(m_applied.layout);
}

void StateManager::ApplyShaders()
{
  if (Take(&Bindings::pixel_shader))
    context->PSSetShader(m_applied.pixel_shader);
  if (Take(&Bindings::vertex_shader))
    context->VSSetShader(m_applied.vertex_shader);
  if (Take(&Bindings::geometry_shader))
    context->GSSetShader(m_applied.geometry_shader);
}

void StateManager::ApplyStates()
{
  if (Take(&Bindings::blend))
    context->OMSetBlendState(m_applied.blend, nullptr, 0xFFFFFFFF);
  if (Take(&Bindings::depth))
    context->OMSetDepthStencilState(m_applied.depth, 0);
  if (Take(&Bindings::rasterizer))
    context->RSSetState(m_applied.rasterizer);
}

void StateManager::ApplyTextures()
{
  // The shift puts the first slot's bit at bit 0, and the cast keeps 16 bits from there.
  BindDirtySlots(&ID3D11DeviceContext::PSSetShaderResources, m_applied.textures.data(),
                 m_pending.textures.data(), u16(m_dirty >> Texture0));
  BindDirtySlots(&ID3D11DeviceContext::PSSetSamplers, m_applied.samplers.data(),
                 m_pending.samplers.data(), u16(m_dirty >> Sampler0));
  // Clears only the bits below `PixelConstants`. `UnbindTexture` comes here outside `Apply`, and
  // the other bindings must stay dirty for the next one.
  m_dirty &= ~u64(0) << PixelConstants;
}

u16 StateManager::UnsetTexture(ID3D11ShaderResourceView* view)
{
  if (!view)
    return 0;

  u16 applied_slots = 0;
  // The view may be in one record alone: wanted but not sent yet, or sent but since replaced. Both
  // are searched, and the slots where the context still has it are returned.
  for (u32 slot = 0; slot < PIXEL_SLOTS; ++slot)
  {
    if (m_pending.textures[slot] == view)
      SetTexture(slot, nullptr);
    if (m_applied.textures[slot] == view)
      applied_slots |= 1 << slot;
  }
  return applied_slots;
}

void StateManager::UnbindTexture(ID3D11ShaderResourceView* view)
{
  // Only a view that the context still holds needs sending now. Otherwise it is enough that it is
  // no longer pending.
  if (UnsetTexture(view) != 0)
    ApplyTextures();
  EmptySlotsOf(view, &ID3D11DeviceContext::CSSetShaderResources, m_compute.textures);
}

void StateManager::UnbindComputeImage(ID3D11UnorderedAccessView* view)
{
  EmptySlotsOf(view, &ID3D11DeviceContext::CSSetUnorderedAccessViews, m_compute.images);
}

void StateManager::ForgetFramebuffer(const DXFramebuffer* framebuffer)
{
  if (m_pending.framebuffer == framebuffer)
    SetFramebuffer(nullptr);
  // The targets are dirty by now: either that has just changed them, or another was pending.
  if (m_applied.framebuffer == framebuffer)
  {
    // Done at once, since the framebuffer may be gone before the next `Apply`.
    m_applied.framebuffer = nullptr;
    context->OMSetRenderTargets(0, nullptr, nullptr);
  }
}

void StateManager::SetComputeUAV(u32 index, ID3D11UnorderedAccessView* view)
{
  if (Update(m_compute.images[index], view))
    context->CSSetUnorderedAccessViews(0, COMPUTE_SLOTS, m_compute.images.data());
}

void StateManager::SetComputeShader(ID3D11ComputeShader* shader)
{
  if (Update(m_compute.shader, shader))
    context->CSSetShader(shader);
}

void StateManager::SyncComputeBindings()
{
  // Reads the pending bindings rather than the applied ones, so it needs no `Apply` first, and it
  // leaves `m_dirty` alone. Compute gets only the first of the pixel constant buffers.
  if (Update(m_compute.constants, m_pending.pixel_constants[0]))
    context->CSSetConstantBuffers(0, 1, &m_compute.constants);
  BindChangedRuns(&ID3D11DeviceContext::CSSetShaderResources, m_compute.textures,
                  m_pending.textures.data());
  BindChangedRuns(&ID3D11DeviceContext::CSSetSamplers, m_compute.samplers,
                  m_pending.samplers.data());
}
}  // namespace D3D
