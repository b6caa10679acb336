/*
 * Reflects a SPIR-V module with SPIRV-Cross and turns the resources it finds into flat records of
 * set, binding, array size and Vulkan descriptor type. Buffers map to one fixed type each, while
 * sampled images are told apart by dimension. The remaining kinds get a type that a caller can
 * recognise as unusable. A module that the library rejects gives an empty optional, not an
 * exception.
 */
#include "VideoBackends/Vulkan/DescriptorUses.h"

#include <spirv_cross/spirv_cross.hpp>

#include "Common/Log.h"

namespace Vulkan
{
namespace
{
DescriptorUse Describe(const spirv_cross::Compiler& compiler, const spirv_cross::Resource& resource,
                       VkDescriptorType type)
{
  // The type holds one size per array dimension, so the count is their product: [4][3] gives 12,
  // and a resource that is no array keeps 1.
  u32 count = 1;
  for (const u32 size : compiler.get_type(resource.type_id).array)
    count *= size;
  // A block may have no name but its type's.
  const std::string& name =
      resource.name.empty() ? compiler.get_name(resource.base_type_id) : resource.name;
  return {name, compiler.get_decoration(resource.id, spv::DecorationDescriptorSet),
          compiler.get_decoration(resource.id, spv::DecorationBinding), count, type};
}
}  // namespace

std::optional<std::vector<DescriptorUse>> FindDescriptorUses(const std::vector<u32>& code)
{
  try
  {
    const spirv_cross::Compiler compiler(code);
    const spirv_cross::ShaderResources used =
        compiler.get_shader_resources(compiler.get_active_interface_variables());

    std::vector<DescriptorUse> uses;
    const auto add = [&](const auto& resources, VkDescriptorType type)
    {
      for (const spirv_cross::Resource& resource : resources)
        uses.push_back(Describe(compiler, resource, type));
    };
    for (const spirv_cross::Resource& resource : used.sampled_images)
    {
      // A texel buffer is also listed as a sampled image, and only its dimension shows that it
      // needs another descriptor type.
      const bool is_buffer = compiler.get_type(resource.base_type_id).image.dim == spv::DimBuffer;
      uses.push_back(Describe(compiler, resource,
                              is_buffer ? VK_DESCRIPTOR_TYPE_UNIFORM_TEXEL_BUFFER
                                        : VK_DESCRIPTOR_TYPE_COMBINED_IMAGE_SAMPLER));
    }
    // SPIR-V doesn't record whether a buffer's offset is given at bind time, so the dynamic type
    // is a choice made here.
    add(used.uniform_buffers, VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER_DYNAMIC);
    add(used.storage_buffers, VK_DESCRIPTOR_TYPE_STORAGE_BUFFER);
    for (const auto* const others :
         {&used.storage_images, &used.separate_images, &used.separate_samplers,
          &used.subpass_inputs, &used.acceleration_structures, &used.push_constant_buffers})
      add(*others, VK_DESCRIPTOR_TYPE_MAX_ENUM);
    return uses;
  }
  catch (const spirv_cross::CompilerError& error)
  {
    LogError(LogType::Video, "Failed to find what a shader uses: {}", error.what());
    return std::nullopt;
  }
}
}  // namespace Vulkan
