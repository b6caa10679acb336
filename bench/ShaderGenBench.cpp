// Writing a shader's text must cost little beside compiling it, and the UID builders, which run
// before every draw, far less again. Each time is also printed as a share of the first.

#include "Ratio.h"
#include "Source/Core/VideoCommon/ShaderGen/CompileAsVulkan.h"
#include "Source/Core/VideoCommon/ShaderGen/RandomUids.h"
#include "VideoCommon/Registers/BPMemory.h"
#include "VideoCommon/Registers/XFMemory.h"
#include "VideoCommon/ShaderGen/Pixel/PixelShaderGen.h"
#include "VideoCommon/ShaderGen/Pixel/UberPixelShaderGen.h"

namespace
{
constexpr HostShaderFlags HOST{.fast_depth = true,
                               .has_dual_source_blend = true,
                               .has_geometry_shaders = true,
                               .has_bitfield_ops = true,
                               .has_dynamic_sampler_indexing = true};

ShaderCode SixteenStages()
{
  // Built once, at the first call, so that Write times the generator and not the making of its
  // input.
  static const pixel_shader_uid_data uid = []
  {
    pixel_shader_uid_data random = RandomUids(1).Pixel();
    // This is the index of the last stage, so 15 means sixteen stages, while the 8 below is a
    // count.
    random.last_tev_stage = 15;
    random.texgen_count = 8;
    random.shader_blend = random.logic_op_emulated = false;
    random.depth_test_mode = DepthTestMode::Late;
    random.fog_function = FogType::Exp;
    return random;
  }();
  return GeneratePixelShaderCode(APIType::Vulkan, HOST, uid);
}

ShaderCode Uber()
{
  return UberShader::GenPixelShader(APIType::Vulkan, HOST, {8, false, true, false, false, 0});
}

void Compile(benchmark::State& state, ShaderCode (*generate)())
{
  // The text is made outside the loop, so only the compiler is timed.
  const std::string text = generate().TakeBuffer();
  CompileAsVulkan(ShaderStage::Pixel, text);  // the first one starts the library
  for (auto _ : state)
    benchmark::DoNotOptimize(CompileAsVulkan(ShaderStage::Pixel, text).value());
}

void Write(benchmark::State& state, ShaderCode (*generate)())
{
  for (auto _ : state)
    benchmark::DoNotOptimize(generate());
}

/// For the largest state.
template <typename Uid>
void BuildUid(benchmark::State& state, Uid (*build)())
{
  // The builders take no arguments and read these global registers, so the registers must be set
  // before the loop. The number of texture coordinates stands in both register sets, and the two
  // are kept equal.
  bpmem.genMode.last_tev_stage = 15;
  bpmem.genMode.numtexgens = 8;
  xfmem.numTexGen.numTexGens = 8;
  for (auto _ : state)
    benchmark::DoNotOptimize(build());
}

// As the first to run, this is the unit for all ratios, those of the uber shader too. If
// Compile/Uber shows 4 and Write/Uber 0.02, writing the uber shader takes 0.02 / 4, or 0.5 %, of
// its own compilation.
BENCHMARK_CAPTURE(Compile, SixteenStages, SixteenStages);
BENCHMARK_CAPTURE(Write, SixteenStages, SixteenStages);
BENCHMARK_CAPTURE(Compile, Uber, Uber);
BENCHMARK_CAPTURE(Write, Uber, Uber);
// The second argument only names the case in the output, and the third is the function passed on.
BENCHMARK_CAPTURE(BuildUid, Pixel, GetPixelShaderUid);
BENCHMARK_CAPTURE(BuildUid, Vertex, GetVertexShaderUid);
BENCHMARK_CAPTURE(BuildUid, UberPixel, UberShader::GetPixelShaderUid);
}  // namespace

int main(int argc, char** argv)
{
  return RunWithRatios(argc, argv);
}
