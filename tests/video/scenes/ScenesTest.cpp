// The renderers judge each other. `--gtest_shuffle --gtest_repeat=N` gives other random states.
#include <gtest/gtest.h>

#include "video/scenes/Comparison.h"

namespace
{
constexpr Way BY_SOFTWARE{"Software", &SOFTWARE};
constexpr Way BY_VULKAN{"Vulkan", &VULKAN};
constexpr Way BY_VULKAN_UBER{"VulkanUber", &VULKAN, true};
constexpr Way BY_OPENGL{"OpenGL", &OPENGL};
constexpr Way BY_OPENGL_UBER{"OpenGLUber", &OPENGL, true};

/// A process costs as much as a small scene, so the scenes of a subject share one.
struct Trial
{
  std::string subject;
  Way way;
  std::vector<SelectedScene> scenes;
  Way judge = BY_SOFTWARE;

  // PrintToStringParamName makes the test's name from this, such as Output_VulkanUber. It has to
  // be unique within a suite and hold only letters, digits and underscores.
  friend std::ostream& operator<<(std::ostream& out, const Trial& trial)
  {
    return out << trial.subject << "_" << trial.way.label;
  }
};

/// 0 where the scene isn't drawn that way.
u32 StepOf(const NamedScene& scene, const Way& way)
{
  if (scene.judge == Judge::SoftwareFromTheTop && way.renderer != &VULKAN)
    return 0;
  if (!way.uber)
    return scene.specialised_step;
  // The Vulkan step is 0 by default, so a new scene is left out of that way until it sets one,
  // while OpenGL draws it at once.
  return way.renderer == &VULKAN ? scene.uber_sample_step : scene.uber_step;
}

std::vector<Trial> EverySceneEveryWay()
{
  const std::pair<const char*, std::vector<NamedScene>> subjects[] = {
      {"Combiners", CombinerScenes()},
      {"Textures", TextureScenes()},
      {"Output", OutputScenes()},
      {"Vertices", VertexScenes()},
      {"Shapes", ShapeScenes()}};
  std::vector<Trial> trials;
  for (const Way& way : {BY_VULKAN, BY_VULKAN_UBER, BY_OPENGL, BY_OPENGL_UBER})
  {
    // Gathers over all subjects what the software renderer can't judge, with Vulkan's specialised
    // shaders as the judge instead.
    Trial beyond{"BeyondSoftware", way, {}, BY_VULKAN};
    for (const auto& [subject, scenes] : subjects)
    {
      // The reference holds only until `trials` grows again, so nothing may be added to it in the
      // loop below.
      Trial& trial = trials.emplace_back(Trial{subject, way, {}});
      for (const NamedScene& scene : scenes)
      {
        if (const u32 step = StepOf(scene, way))
          (scene.judge == Judge::OtherShaders ? beyond : trial).scenes.push_back({scene, {step}});
      }
    }
    // Vulkan would be judging itself here, so these scenes run only on OpenGL.
    if (way.renderer != &VULKAN)
      trials.push_back(beyond);
  }
  // A way may leave out every scene of a subject, and a trial without scenes would compare
  // nothing.
  std::erase_if(trials, [](const Trial& trial) { return trial.scenes.empty(); });
  return trials;
}

/// The branches of the generators that neither software driver takes by itself.
std::vector<Trial> ScenesOnWeakerHosts()
{
  using Info = VideoBackendInfo;
  // Steps are given by hand and StepOf isn't asked. An unknown name throws while the tests are
  // being listed, before any has run.
  const auto scene = [](const char* name, u32 step = 1) {
    return SelectedScene{FindScene(name), {step}};
  };
  return {
      {"NoEarlyDepth", {"OpenGL", &OPENGL, false, &Info::supports_early_z}, {scene("Depth")}},
      {"NoDualSource",
       {"OpenGL", &OPENGL, false, &Info::supports_dual_source_blend},
       {scene("DestinationAlpha")}},
      {"BrokenDiscard",
       {"OpenGLUber", &OPENGL, true, nullptr, DriverBugTable::Bug::BrokenDiscardWithEarlyDepth},
       {scene("Depth", 6)}},
      {"ForwardDepthRange",
       {"Vulkan", &VULKAN, false, nullptr, DriverBugTable::Bug::BrokenReversedDepthRange},
       {scene("Depth"), scene("DepthFunctions"), scene("Triangles")}},
      {"Sample",
       {"OpenGLES", &OPENGL_ES},
       {scene("LogicOperations", 3), scene("RandomCombiners", 120), scene("LinesAndPoints", 3)}},
      {"Sample", {"OpenGL33", &OPENGL_3_3}, {scene("RandomCombiners", 120), scene("Sampling", 13)}},
  };
}

using Scenes = testing::TestWithParam<Trial>;
INSTANTIATE_TEST_SUITE_P(, Scenes, testing::ValuesIn(EverySceneEveryWay()),
                         testing::PrintToStringParamName());
INSTANTIATE_TEST_SUITE_P(OnWeakerHosts, Scenes, testing::ValuesIn(ScenesOnWeakerHosts()),
                         testing::PrintToStringParamName());

TEST_P(Scenes, Agree)
{
  // A copy, because the parameter is const and the seeds may be replaced.
  Trial trial = GetParam();
  if (GTEST_FLAG_GET(shuffle))
  {
    // Without shuffling the selection keeps its default seed, so plain runs repeat the same
    // picture. With it, all scenes of the trial share the seed that GoogleTest reports, which is
    // enough to bring a failure back.
    for (SelectedScene& selected : trial.scenes)
      selected.selection.seed = testing::UnitTest::GetInstance()->random_seed();
  }
  ExpectAgreement(trial.scenes, trial.way, trial.judge);
}
}  // namespace
