/*
 * Compiles a shader asset into the stages that one draw or pass needs, off the video thread. A
 * build checks the asset against the limits, queues one work item and then polls `compiled` at
 * each lookup. The worker fills the shared `m_pending`, which becomes `m_current` once the needed
 * stages exist; until then `GetData` still gives the last finished set.
 */
#include "VideoCommon/Resources/ShaderResource.h"

#include <utility>

#include "VideoCommon/Gfx/VideoBackendInfo.h"
#include "VideoCommon/Pipelines/AsyncShaderCompiler.h"
#include "VideoCommon/Pipelines/PipelineUtils.h"
#include "VideoCommon/Resources/CustomShaders.h"
#include "VideoCommon/Resources/MaterialLimits.h"

namespace VideoCommon
{
class ShaderResource::ShaderCompileWorkItem final : public AsyncShaderCompiler::WorkItem
{
public:
  explicit ShaderCompileWorkItem(const ShaderResource& resource)
      : m_resource(resource), m_data(resource.m_pending)
  {
    const HostShaderFlags host = resource.m_host_shader_flags;
    // Without a key a geometry shader is needed only for stereo. With one, the fitted key alone
    // decides. The host must support the stage in either case: a pass in stereo on a host without
    // geometry shaders gets none.
    bool has_work_for_geometry_shader = host.stereo;
    if (resource.m_pipeline_key)
    {
      // Here, since the settings that it reads belong to the video thread.
      const PipelineUid key = FitToHost(g_backend_info.api_type, host, *resource.m_pipeline_key);
      m_vertex_uid = key.vs_uid;
      m_geometry_uid = key.gs_uid;
      m_pixel_uid = key.ps_uid;
      has_work_for_geometry_shader = !key.gs_uid->IsPassthrough();
    }
    m_data->needs_geometry_shader = host.has_geometry_shaders && has_work_for_geometry_shader;
  }

  bool Compile() override
  {
    // Set at the end of the scope, when all stages are stored, as `Build` reads them once it sees
    // the flag.
    const AsyncShaderCompiler::EndSignal signal(m_data->compiled);
    const APIType api = g_backend_info.api_type;
    const HostShaderFlags host = m_resource.m_host_shader_flags;
    const std::string& defines = m_resource.m_defines;
    const ShaderData& shader = *m_data->shader_data;

    if (m_data->needs_geometry_shader)
      m_data->geometry_shader = CreateCustomGeometryShader(m_geometry_uid, api, host);
    m_data->pixel_shader = GenerateCustomPixelShader(m_pixel_uid, defines, api, host, shader);
    // The stages share their declarations, and one mistake is worth one alert.
    if (m_data->pixel_shader)
      m_data->vertex_shader = GenerateCustomVertexShader(m_vertex_uid, defines, api, host, shader);
    // True even if a stage is missing; `Build` finds the null shader and fails.
    return true;
  }

  void Retrieve() override {}

private:
  const ShaderResource& m_resource;
  const std::shared_ptr<Data> m_data;
  std::optional<VertexShaderUid> m_vertex_uid;
  std::optional<GeometryShaderUid> m_geometry_uid;
  std::optional<PixelShaderUid> m_pixel_uid;
};

ShaderResource::ShaderResource(ResourceContext context,
                               const std::optional<PipelineUid>& pipeline_key, std::string defines,
                               HostShaderFlags host_shader_flags)
    : AssetResource(std::move(context)),
      m_host_shader_flags(host_shader_flags),
      m_pipeline_key(pipeline_key),
      m_defines(std::move(defines))
{
}

void ShaderResource::Prepare()
{
  // A new record, since a worker that is still busy with the old one holds and writes to that.
  m_pending = std::make_shared<Data>();
  m_compile_queued = false;
}

Resource::TaskResult ShaderResource::FetchAssetData()
{
  m_pending->shader_data = m_asset->GetData();
  const ShaderData* const shader = m_pending->shader_data.get();
  if (!shader)
    return TaskResult::Waiting;
  if (shader->samplers.size() > GetSamplerUnits(m_pipeline_key.has_value()).count)
    return Fail("the shader has too many samplers");
  // Without binding layouts all of them would end up in the first unit.
  if (!shader->samplers.empty() && g_backend_info.api_type == APIType::OpenGL &&
      !g_backend_info.supports_binding_layout)
  {
    return Fail("this OpenGL driver can't bind the shader's samplers");
  }
  if (shader->properties.size() > MAX_PROPERTIES)
    return Fail("the shader has too many properties");
  return TaskResult::Complete;
}

Resource::TaskResult ShaderResource::Build()
{
  if (!std::exchange(m_compile_queued, true))
    m_context.shader_compiler->QueueWorkItem(std::make_unique<ShaderCompileWorkItem>(*this), 0);
  if (!m_pending->compiled)
    return TaskResult::Waiting;

  // A missing pixel shader leaves the vertex shader null too, and a missing geometry shader counts
  // only if one was needed.
  if (!m_pending->vertex_shader || !m_pending->pixel_shader ||
      (m_pending->needs_geometry_shader && !m_pending->geometry_shader))
  {
    return Fail("the shader doesn't compile");
  }
  // Work items for pipelines hold the old record by themselves, so it can be replaced while they
  // compile with it.
  m_current = std::move(m_pending);
  return TaskResult::Complete;
}
}  // namespace VideoCommon
