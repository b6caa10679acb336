// The other tests take the layer's silence for a verdict, so it must be able to speak.

#include <functional>

#include "Direct3D12Test.h"
#include "VideoBackends/D3D12/DX12Texture.h"
#include "VideoBackends/D3D12/Device/Buffers.h"
#include "VideoBackends/D3D12/Device/DX12Context.h"

using namespace D3D12;

// Records faulty commands straight into the backend's command list and expects the layer under it
// to complain of each.
TEST_F(Direct3D12, IsToldOfWrongUseBehindItsBack)
{
  ASSERT_TRUE(Start());
  Canvas canvas(4, 4);
  const auto texture = DX12Texture::Create({.width = 4, .height = 4}, "");
  ComPtr<ID3D12Resource> buffer;
  ASSERT_TRUE(SUCCEEDED(CreateBuffer(D3D12_HEAP_TYPE_UPLOAD, 4096, buffer)));

  const auto list = [] { return g_dx_context->GetCommandList(); };
  // Copies 4 by 4 texels of 4 bytes from the buffer. Direct3D 12 wants row pitches in multiples of
  // 256 and offsets in multiples of 512, so (0, 256, 0) is valid and each of the first three rows
  // breaks one thing. With x = 1 the copy would fill columns 1 to 4 of a texture that ends at
  // column 3.
  const auto upload = [&](u32 offset, u32 pitch, u32 x)
  {
    const D3D12_TEXTURE_COPY_LOCATION to = texture->GetCopyLocation(0, 0);
    const D3D12_TEXTURE_COPY_LOCATION from{.Resource = buffer.Get(),
                                           .Type = D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT,
                                           .PlacedFootprint = {.Offset = offset,
                                                               .Format = DXGI_FORMAT_R8G8B8A8_UNORM,
                                                               .Width = 4,
                                                               .Height = 4,
                                                               .Depth = 1,
                                                               .RowPitch = pitch}};
    texture->TransitionToState(D3D12_RESOURCE_STATE_COPY_DEST);
    list()->CopyTextureRegion(&to, x, 0, 0, &from, nullptr);
  };

  // Each follows a sound draw, whose state is still bound.
  const struct
  {
    const char* complaint;
    std::function<void()> act;
  } cases[] = {
      {"a row pitch of 128", [&] { upload(0, 128, 0); }},
      {"a footprint at 256", [&] { upload(256, 256, 0); }},
      {"a copy leaves its destination", [&] { upload(0, 256, 1); }},
      {"a discard needs", [&] { list()->DiscardResource(texture->GetResource(), nullptr); }},
      {"pixel t0 needs",
       [&]
       {
         // The texture is still bound for sampling, but no longer in a state that allows it.
         texture->TransitionToState(D3D12_RESOURCE_STATE_COPY_DEST);
         list()->DrawInstanced(3, 1, 0, 0);
       }},
      {"pixel t0 is not set",
       [&]
       {
         // Changing to another root signature drops the bindings, and changing back doesn't
         // restore them.
         list()->SetGraphicsRootSignature(g_dx_context->GetGXRootSignature()->object.Get());
         list()->SetGraphicsRootSignature(g_dx_context->GetUtilityRootSignature()->object.Get());
         list()->DrawInstanced(3, 1, 0, 0);
       }},
      {"not those of its targets",
       [&]
       {
         // The bound pipeline was made for a target, which is now gone.
         list()->OMSetRenderTargets(0, nullptr, nullptr);
         list()->DrawInstanced(3, 1, 0, 0);
       }},
      {"dead when its list runs",
       [&]
       {
         // The copy itself is valid, but its source is released before the list runs. This has to
         // be the last row, as the others need the buffer.
         upload(0, 256, 0);
         buffer.Reset();
       }},
  };
  canvas.Use({.pixel_text = TEXTURED});
  for (const auto& c : cases)
  {
    g_gfx->SetTexture(0, texture.get());
    canvas.Fill({0, 0, 1, 1});
    c.act();
    // Some complaints come only when the list runs, so it must finish before they are taken.
    g_gfx->WaitForGPUIdle();
    EXPECT_THAT(video.TakeComplaints(), HasSubstr(c.complaint));
  }
}
