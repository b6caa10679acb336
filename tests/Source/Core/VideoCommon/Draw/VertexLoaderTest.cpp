/*
 * Loads vertices from their packed source bytes and compares the host vertices with values worked
 * out by hand. Most tests build a loader directly from descriptor words and attribute groups;
 * others draw, and look at the recorded draws and the constants that describe the layout to the
 * shaders. Indexed attributes read emulated memory through the array bases and strides, so
 * SetArray must come before the load.
 */
#include "VideoCommon/Draw/VertexLoader.h"

#include <random>

#include "Core/HW/Memmap.h"
#include "RecordedDraws.h"
#include "VideoCommon/Draw/VertexFormatCache.h"
#include "VideoCommon/Draw/VertexShaderManager.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace
{
constexpr u32 DIRECT = 1, INDEX8 = 2, INDEX16 = 3;
// Where the descriptor's first word has their modes.
constexpr u32 POSITION = 9, NORMAL = 11, COLOR0 = 13, COLOR1 = 15;

class VertexLoaderTest : public RecordedDraws
{
protected:
  // The result is cut to the number of vertices that the loader reports, which is lower than the
  // count when some are left out.
  static Bytes Load(VertexDescriptor descriptor, AttributeGroup group, const Bytes& source)
  {
    const VertexLoader loader(descriptor, group);
    EXPECT_EQ(source.size() % loader.GetSourceSize(), 0u);
    const u32 count = u32(source.size() / loader.GetSourceSize());
    Bytes out(count * loader.GetDeclaration().stride);
    out.resize(loader.Load(source.data(), count, out.data()) * loader.GetDeclaration().stride);
    return out;
  }

  void SetArray(u32 array, u32 stride, const Bytes& bytes)
  {
    // Each array has 4096 bytes to itself before the next one begins.
    const u32 address = 0x1000 * (array + 1);
    video.system.GetMemory().CopyToEmu(address, bytes.data(), bytes.size());
    WriteCP(CP_ARRAY_BASE + array, address);
    WriteCP(CP_ARRAY_STRIDE + array, stride);
  }
};
}  // namespace

TEST_F(VertexLoaderTest, ConvertsComponentsToFloats)
{
  // A position with two fraction bits, a normal, and a coordinate with one.
  const struct
  {
    u32 format;
    Bytes components;
    Floats vertex;
  } cases[] = {
      {0, {128, 2, 255}, {32, 0.5, 63.75, 1, 0x1p-6, 255 / 128.f, 64}},
      {1, {128, 64, 255}, {-32, 16, -0.25, -2, 1, -0x1p-6, -64}},
      {2, {0x80, 0, 0, 2, 0x40, 0}, {8192, 0.5, 4096, 1, 0x1p-14, 0.5, 16384}},
      {3, {0x80, 0, 0xFF, 0xFE, 0x40, 0}, {-8192, -0.5, 4096, -2, -0x1p-13, 1, -16384}},
      {4, BigEndian({1.5, -2, 3}), {1.5, -2, 3, 1.5, -2, 3, 1.5}},
      {7, BigEndian({1.5, -2, 3}), {1.5, -2, 3, 1.5, -2, 3, 1.5}},
  };
  for (const auto& c : cases)
  {
    const AttributeGroup group{
        1 | c.format << 1 | 2 << 4 | c.format << 10 | c.format << 22 | 1 << 25, 0, 0};
    Bytes direct;
    // Seven components, three each for the position and the normal and one for the coordinate, run
    // through the same three values.
    for (std::size_t i = 0; i < c.components.size() / 3 * 7; ++i)
      direct.push_back(c.components[i % c.components.size()]);
    EXPECT_EQ(AsFloats(Load({DIRECT << POSITION | DIRECT << NORMAL, DIRECT}, group, direct)),
              c.vertex);

    Bytes array = c.components;
    // All three indices lead to the same byte by different strides: 0x102 * 3, 0x81 * 6 and 0x56 *
    // 9 are all 774. A wrong stride or byte order would read the filler.
    array.insert(array.begin(), 0x102 * 3, 0xEE);
    SetArray(CP_ARRAY_POSITION, 3, array);
    SetArray(CP_ARRAY_NORMAL, 6, array);
    SetArray(CP_ARRAY_TEXCOORD0, 9, array);
    EXPECT_EQ(AsFloats(Load({INDEX16 << POSITION | INDEX8 << NORMAL, INDEX16}, group,
                            {1, 2, 0x81, 0, 0x56})),
              c.vertex);
  }
}

TEST_F(VertexLoaderTest, ConvertsColours)
{
  // A short channel is widened by repeating its top bits, so that its largest value becomes 255.
  // The red of 0xA66D is 10100 in five bits, which becomes 10100101, or 165. Formats without alpha
  // give 255.
  const struct
  {
    Bytes source, rgba;
  } formats[] = {
      {{0xA6, 0x6D}, {165, 207, 107, 255}},
      {{1, 2, 3}, {1, 2, 3, 255}},
      {{1, 2, 3, 4}, {1, 2, 3, 255}},
      {{0x12, 0x34}, {0x11, 0x22, 0x33, 0x44}},
      {{0b111111'10, 0b0001'0100, 0b10'110000}, {255, 0x86, 0x49, 0xC3}},
      {{1, 2, 3, 4}, {1, 2, 3, 4}},
  };
  for (u32 format = 0; format < std::size(formats); ++format)
  {
    const auto& [source, rgba] = formats[format];
    // Two bytes of position come first. They turn into two floats, so the colour begins at byte 8
    // of the result.
    Bytes direct{0, 0};
    direct.insert(direct.end(), source.begin(), source.end());
    Bytes vertex = Load({DIRECT << POSITION | DIRECT << COLOR0, 0}, {format << 14, 0, 0}, direct);
    EXPECT_EQ(Bytes(vertex.begin() + 8, vertex.end()), rgba) << format;

    // The second colour keeps its own array where there is no first.
    SetArray(CP_ARRAY_COLOR0 + 1, 1, direct);
    vertex = Load({DIRECT << POSITION | INDEX8 << COLOR1, 0}, {format << 18, 0, 0}, {0, 0, 2});
    EXPECT_EQ(Bytes(vertex.begin() + 8, vertex.end()), rgba) << format;
  }
}

TEST_F(VertexLoaderTest, LaysOutMatrixIndicesAndTellsTheShaders)
{
  // Matrix indices for the position and the coordinates 1 and 4; coordinates 4 (s) and 7 (s, t).
  WriteCP(CP_DESCRIPTOR_LOW, 1 | 1 << 2 | 1 << 5 | DIRECT << POSITION);
  WriteCP(CP_DESCRIPTOR_HIGH, DIRECT << 8 | INDEX8 << 14);
  // Coordinate 4 gets one fraction bit, and coordinate 7 two components with three fraction bits:
  // 5 becomes 2.5, and 8 and 24 become 1 and 3.
  WriteCP(CP_GROUP_C + 3, 1 | (1 | 3 << 4) << 23);
  SetArray(CP_ARRAY_TEXCOORD0 + 7, 2, {0, 0, 8, 24});
  DrawVertices(GXPrimitive::Points, 3, 1, Bytes{0xC3, 0x46, 9, 1, 2, 5, 1});
  Flush();

  const Bytes& vertex = backend.draws.at(0).vertices;
  EXPECT_THAT(std::span(vertex).first(4), ElementsAre(3, 0, 0, 0));
  // Only six bits of a matrix index count: 0xC3 is 3 and 0x46 is 6. A coordinate with an index
  // takes three floats with the index last, and zeros fill in what the source lacks, so coordinate
  // 1 is 0, 0, 6.
  EXPECT_THAT(AsFloats(std::span(vertex).subspan(4)), ElementsAre(1, 2, 0, 0, 6, 2.5, 0, 9, 1, 3));
  EXPECT_EQ(vs.components,
            VB_HAS_POSMTXIDX | VB_HAS_TEXMTXIDX0 * 0b10010 | VB_HAS_UV0 * 0b10010010);
  EXPECT_EQ(vs.vertex_stride, 11u);
  // The component count is in the upper half and the offset in words in the lower: two floats from
  // word 1, after the matrix index.
  EXPECT_EQ(vs.vertex_offset_rawpos, 0x20001u);
  EXPECT_THAT(vs.vertex_offset_rawtex,
              ElementsAre(uint4{0, 0x30003, 0, 0}, uint4{0x30006, 0, 0, 0x20009}));
}

TEST_F(VertexLoaderTest, TheLastNormalsStandInForMissingOnes)
{
  Bytes elements(18);
  // Divided by 128, element i is i sixteenths, so the scaled results are simply positions in the
  // array.
  for (u8 i = 0; i < elements.size(); ++i)
    elements[i] = i * 8;
  SetArray(CP_ARRAY_NORMAL, 9, elements);
  const VertexDescriptor descriptor{DIRECT << POSITION | INDEX8 << NORMAL, 0};
  const auto sixteenths = [](Floats values)
  {
    for (float& value : values)
      value *= 16;
    return values;
  };
  EXPECT_THAT(sixteenths(AsFloats(Load(descriptor, {1 << 9, 0, 0}, {0, 0, 1}))),
              ElementsAre(0, 0, 9, 10, 11, 12, 13, 14, 15, 16, 17));
  // Bit 31 gives each of the three vectors its own index. Each still reads its own part of an
  // element: index 0 for the second vector gives 3, 4, 5, not 0, 1, 2.
  const AttributeGroup separate{1 << 9 | 1u << 31, 0, 0};
  EXPECT_THAT(sixteenths(AsFloats(Load(descriptor, separate, {0, 0, 1, 0, 1}))),
              ElementsAre(0, 0, 9, 10, 11, 3, 4, 5, 15, 16, 17));

  // These vertices have no normals, so the constants must hold the last ones loaded above,
  // although that loader is gone.
  DrawTriangles();
  EXPECT_EQ(vs.cnormal, (float4{9 / 16.f, 10 / 16.f, 11 / 16.f, 0}));
  EXPECT_EQ(vs.ctangent[0], 3 / 16.f);
  EXPECT_EQ(vs.cbinormal[0], 15 / 16.f);
}

TEST_F(VertexLoaderTest, AllOnesLeaveAVertexOutAndElementsBeyondMemoryAreZero)
{
  SetArray(CP_ARRAY_POSITION, 2, {1, 2, 3, 4});
  EXPECT_THAT(AsFloats(Load({INDEX8 << POSITION, 0}, {}, {1, 0xFF, 0, 0xFF})),
              ElementsAre(3, 4, 1, 2));
  // The all-ones test looks at the whole index: 0x00FF is an ordinary index into memory that is
  // still zero, and only 0xFFFF leaves its vertex out.
  EXPECT_THAT(AsFloats(Load({INDEX16 << POSITION, 0}, {}, {0, 0xFF, 0xFF, 0xFF})),
              ElementsAre(0, 0));

  const Memory::HostSpan ram = video.system.GetMemory().GetHostSpanForAddress(0);
  // With a stride of 2, element 0 lies within the last three bytes, element 1 has one byte inside
  // and one outside, and element 200 is wholly outside. An element that is only partly inside
  // memory reads as zero altogether.
  std::fill_n(ram.data + ram.size - 3, 3, 7);
  WriteCP(CP_ARRAY_BASE, u32(ram.size) - 3);
  EXPECT_THAT(AsFloats(Load({INDEX8 << POSITION, 0}, {}, {0, 1, 200})),
              ElementsAre(7, 7, 0, 0, 0, 0));
}

TEST_F(VertexLoaderTest, DrawsNothingOfWhatCannotBeLoaded)
{
  // One case each for too little data, a missing position and a colour format that does not exist.
  // Each must drop the draw and say why in the log.
  const struct
  {
    u32 descriptor, group, size;
    const char* complaint;
  } cases[] = {
      {DIRECT << POSITION, 9, 35, "35 bytes are too few for 3 of 12 bytes each"},
      {DIRECT << COLOR0, 9, 100, "no position"},
      {DIRECT << POSITION | DIRECT << COLOR1, 6 << 18, 100, "unknown format"},
  };
  for (const auto& c : cases)
  {
    WriteCP(CP_DESCRIPTOR_LOW, c.descriptor);
    WriteCP(CP_GROUP_A, c.group);
    DrawVertices(GXPrimitive::Triangles, 0, 3, Bytes(c.size));
    EXPECT_THAT(TakeIndexCounts(), IsEmpty());
    EXPECT_THAT(video.TakeLog(), HasSubstr(c.complaint));
  }
}

TEST_F(VertexLoaderTest, EveryFormatReadsAndWritesWhatItDeclares)
{
  // The buffers have their exact sizes, for the sanitizer to watch.
  std::mt19937 random(1);
  const auto word = [&] { return u32(random()); };
  for (u32 round = 0; round < 2000; ++round)
  {
    const VertexLoader loader({word(), word()}, {word(), word(), word()});
    if (!loader.GetFault().empty())
      continue;
    for (u32 array = 0; array < NUM_CP_ARRAYS; ++array)
    {
      // The bases lie in the last 4096 bytes of memory, so elements often cross its end. Shifting
      // a random stride by a random amount gives small strides as well as huge ones.
      g_cp_state.array_bases[array] = 0x17FFFFF - word() % 0x1000;
      g_cp_state.array_strides[array] = word() >> word() % 32;
    }
    Bytes source(loader.GetSourceSize());
    std::ranges::generate(source, word);
    // Zeros here and 0xFF in the buffer for two: a byte that the loader declares but does not
    // write would differ between them.
    Bytes first(loader.GetDeclaration().stride, 0);
    loader.Load(source.data(), 1, first.data());

    // As the second of two it is the same.
    Bytes twice = source, both(2 * first.size(), 0xFF);
    twice.insert(twice.end(), source.begin(), source.end());
    // A random index can be all ones. Then vertices are left out, and there is no second one to
    // compare.
    if (loader.Load(twice.data(), 2, both.data()) == 2)
    {
      ASSERT_EQ(Bytes(both.begin() + first.size(), both.end()), first);
    }
  }
}

TEST_F(VertexLoaderTest, EqualLayoutsShareAFormatAndABatch)
{
  // Groups 0 and 1 differ in their source but both give three floats, so the first two draws join
  // into 1 + 2 points. Group 2 gives two floats and breaks the batch, and going back to group 0
  // breaks it again.
  WriteCP(CP_GROUP_A + 1, 1);  // three bytes
  WriteCP(CP_GROUP_A + 2, 0);  // two bytes
  AddAtOrigin(GXPrimitive::Points, 1);
  DrawVertices(GXPrimitive::Points, 1, 2, Bytes(6));
  DrawVertices(GXPrimitive::Points, 2, 4, Bytes(8));
  AddAtOrigin(GXPrimitive::Points, 1);
  Flush();
  EXPECT_EQ(backend.Count("CreateNativeVertexFormat"), 4u);  // each has an uber format
  EXPECT_THAT(TakeIndexCounts(), ElementsAre(3, 4, 1));

  const VertexDeclaration& uber =
      g_vertex_manager->GetUberPipelineKey().vertex_format->GetVertexDeclaration();
  using enum ComponentFormat;
  // The uber format declares every attribute, whatever the vertex has. Those that are missing
  // point at offset 0, where the position is, so they read bytes that exist.
  VertexDeclaration expected;
  expected.stride = 12;
  expected.position = {Float, 3, 0, true};
  expected.normals.fill({Float, 1, 0, true});
  expected.colors.fill({UnsignedByte, 4, 0, true});
  expected.texcoords.fill({Float, 1, 0, true});
  expected.position_matrix = {UnsignedByte, 1, 0, true, true};
  EXPECT_EQ(uber, expected);
}
