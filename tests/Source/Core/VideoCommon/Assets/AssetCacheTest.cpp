// The cache, its loader and the resource base, with assets whose loads the test controls.
#include <atomic>
#include <functional>

#include "Eventually.h"
#include "MessageRecorder.h"
#include "VideoCommon/Assets/CustomAssetCache.h"
#include "VideoCommon/Resources/Resource.h"

namespace
{
using namespace VideoCommon;
using enum Resource::State;

constexpr u64 GIB = u64(1) << 30;
/// What the cache leaves to the rest of a small machine.
constexpr u64 RESERVE = 2 * GIB;

/// The "files" of the assets.
struct Disk
{
  std::atomic<u64> size = 300;  // 0 fails
  std::atomic<bool> out_of_memory = false;
  std::atomic<int> loads = 0;
  /// While it is set, a load that has read its size waits.
  std::atomic<bool> stalled = false;
} disk;

class TestAsset : public CustomAsset
{
public:
  using CustomAsset::CustomAsset;
  std::atomic<u64> size = 0;

private:
  CustomAssetLibrary::LoadInfo LoadImpl(const std::string&) override
  {
    const u64 read = disk.size;
    ++disk.loads;
    disk.stalled.wait(true);
    if (disk.out_of_memory)
      throw std::bad_alloc();
    return {size = read};
  }
  void UnloadImpl() override { size = 0; }
};

class OtherAsset final : public TestAsset
{
  using TestAsset::TestAsset;
};

/// Gives up what it has built when its asset goes, as a texture does.
class TestResource final : public Resource
{
public:
  TestResource(CustomAssetCache& cache, const std::string& id)
      : Resource({id, nullptr, &cache}), asset(cache.CreateAsset<TestAsset>(id, nullptr, this))
  {
  }

  void MarkAssetsUsed() override { m_context.asset_cache->MarkAssetUsed(asset); }

  TestAsset* const asset;
  u64 built_size = 0;

private:
  void RequestAssets() override { m_context.asset_cache->RequestAssetLoad(asset); }
  bool ReleaseData() override { return std::exchange(built_size, 0) != 0; }
  TaskResult FetchAssetData() override
  {
    built_size = asset->size;
    return built_size != 0 ? TaskResult::Complete : TaskResult::Waiting;
  }
};

class AssetCache : public testing::Test
{
protected:
  AssetCache()
  {
    disk.size = 300;
    disk.loads = 0;
    disk.out_of_memory = false;
    cache.Initialize(RESERVE + 1000);
  }
  ~AssetCache() override { Stall(false); }

  static void Stall(bool stalled)
  {
    disk.stalled = stalled;
    disk.stalled.notify_all();
  }

  /// Runs frames that look the resource up.
  bool FramesUntil(Resource& resource, const std::function<bool()>& condition)
  {
    return Eventually(
        [&]
        {
          cache.Update();
          resource.Process();
          return condition();
        });
  }
  bool Becomes(Resource& resource, Resource::State state)
  {
    return FramesUntil(resource, [&] { return resource.GetState() == state; });
  }

  MessageRecorder log;
  CustomAssetCache cache;
  TestResource a{cache, "a"}, b{cache, "b"}, c{cache, "c"}, d{cache, "d"};
};
}  // namespace

TEST_F(AssetCache, LeavesMostMemoryToTheRest)
{
  for (const auto& [memory, budget] : {std::pair{16 * GIB, 8 * GIB}, {3 * GIB, GIB}, {GIB, 0}})
  {
    cache.Initialize(memory);
    EXPECT_EQ(cache.GetMemoryBudget(), s64(budget));
    EXPECT_EQ(log.Take(), budget == 0 ? "Not enough system memory for custom resources." : "");
  }
}

TEST_F(AssetCache, EvictsWhatWasUsedLongestAgoAndBringsItBack)
{
  for (TestResource* resource : {&a, &b, &c})
    ASSERT_TRUE(Becomes(*resource, Ready));
  // An asset may be loaded once more than needed.
  ASSERT_TRUE(Eventually(
      [&]
      {
        cache.Update();
        for (TestResource* resource : {&b, &c, &a})
          resource->Process();
        return cache.GetMemoryUsed() == 900 && b.GetState() == Ready && c.GetState() == Ready;
      }));

  // 1200 bytes are too many, and 900 are still above four fifths.
  ASSERT_TRUE(FramesUntil(d, [&] { return c.asset->size == 0 && b.asset->size == 0; }));
  EXPECT_EQ(b.GetState(), Pending);
  EXPECT_TRUE(Eventually([&] { return a.asset->size == 300 && d.asset->size == 300; }));
  EXPECT_TRUE(Becomes(b, Ready));
  EXPECT_EQ(b.built_size, 300u);
}

TEST_F(AssetCache, AChangeDuringALoadIsNotMissed)
{
  Stall(true);
  ASSERT_TRUE(FramesUntil(a, [] { return disk.loads == 1; }));
  disk.size = 400;
  cache.MarkAssetDirty("a");
  cache.MarkAssetDirty("unknown");
  cache.Update();
  Stall(false);
  EXPECT_TRUE(FramesUntil(a, [&] { return a.built_size == 400 && cache.GetMemoryUsed() == 400; }));
}

TEST_F(AssetCache, AFailedReloadIsToldOnceAndMendingEndsIt)
{
  // A ring, as mods can make it.
  a.AddDependent(&b);
  b.AddDependent(&c);
  c.AddDependent(&a);
  ASSERT_TRUE(Becomes(a, Ready));

  disk.out_of_memory = true;
  cache.MarkAssetDirty("a");
  ASSERT_TRUE(Becomes(a, Failed));
  EXPECT_EQ(c.GetState(), Failed);
  EXPECT_EQ(d.GetState(), Pending);
  EXPECT_EQ(log.Take().find("Asset 'a' error - could not be loaded: std::bad_alloc"), 0u);

  // While another asset takes its way through the loader, the failed one is left alone.
  const int loads = disk.loads;
  ASSERT_TRUE(Becomes(d, Failed));
  EXPECT_LE(disk.loads, loads + 3);

  disk.out_of_memory = false;
  cache.MarkAssetDirty("a");
  EXPECT_TRUE(Becomes(a, Ready));
  EXPECT_EQ(c.GetState(), Pending);
}

TEST_F(AssetCache, OneIdMayNameAssetsOfTwoTypes)
{
  const TestAsset* const other = cache.CreateAsset<OtherAsset>("a", nullptr, &b);
  EXPECT_NE(other, a.asset);
  EXPECT_EQ(cache.CreateAsset<TestAsset>("a", nullptr, &b), a.asset);

  cache.MarkAssetDirty("a");
  EXPECT_TRUE(Eventually(
      [&]
      {
        cache.Update();
        return other->size != 0 && a.asset->size != 0;
      }));
}
