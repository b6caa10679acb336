/*
 * Transforms vertex positions to clip space, with variants for several instruction sets.
 * SelectClipSpaceKernel turns its two flags into template arguments, and Select takes the first
 * variant in its list that the processor supports. The kernels load a position, apply a position
 * matrix and then the projection, and store one ClipVertex per vertex. The position matrix is
 * either shared by the run or chosen by an index in front of each position. Matrices come from the
 * global graphics state at the time of the call.
 */
#include "VideoCommon/Draw/ClipSpaceKernels.h"

#include <immintrin.h>

#include "Common/CPUInfo.h"
#include "Core/System.h"
#include "VideoCommon/Draw/VertexShaderManager.h"
#include "VideoCommon/Registers/CPMemory.h"
#include "VideoCommon/Registers/XFMemory.h"

namespace
{
using ClipVertex = CPUCull::ClipVertex;

// Serves both as the last row of a position matrix, which has just three rows in memory, and as
// the w of 1 that completes a position.
constexpr __m128 UNIT_W{0, 0, 0, 1};

/// Four rows, or four columns.
struct Matrix
{
  __m128 x, y, z, w;
};

Matrix Transpose(Matrix m)
{
  _MM_TRANSPOSE4_PS(m.x, m.y, m.z, m.w);
  return m;
}

Matrix LoadPositionRows(u32 index)
{
  const float* const rows = xfmem.PositionMatrix(index);
  return {_mm_loadu_ps(rows), _mm_loadu_ps(rows + 4), _mm_loadu_ps(rows + 8), UNIT_W};
}

Matrix LoadSharedColumns()
{
  return Transpose(LoadPositionRows(g_cp_state.PositionMatrixIndex()));
}

// Transposed because Apply scales whole columns by single components of the point.
Matrix LoadProjectionColumns()
{
  const auto& rows = Core::System::GetInstance().GetVertexShaderManager().constants.cproj;
  return Transpose({_mm_loadu_ps(rows[0].data()), _mm_loadu_ps(rows[1].data()),
                    _mm_loadu_ps(rows[2].data()), _mm_loadu_ps(rows[3].data())});
}

/// With a z, whatever follows the position stands in w.
template <bool has_z, bool per_vertex>
__m128 LoadRawPosition(const u8* vertex)
{
  // A matrix index takes up the first four bytes of the vertex, and the position follows. With a
  // z, 16 bytes are loaded for a position of 12, which is why the last vertex needs four readable
  // bytes behind it. Without one, 8 bytes are loaded and z becomes 0.
  const auto* const position = reinterpret_cast<const __m128i*>(vertex + (per_vertex ? 4 : 0));
  return _mm_castsi128_ps(has_z ? _mm_loadu_si128(position) : _mm_loadl_epi64(position));
}

template <bool has_z, bool per_vertex>
__m128 LoadPosition(const u8* vertex)
{
  // Clears whatever was loaded into w before the 1 is put there. ApplyRows multiplies by w, so
  // stray bytes would spoil the translation.
  const __m128 xyz = _mm_castsi128_ps(_mm_setr_epi32(-1, -1, -1, 0));
  return _mm_or_ps(_mm_and_ps(LoadRawPosition<has_z, per_vertex>(vertex), xyz), UNIT_W);
}

/// The point's w counts as 1.
__m128 Apply(const Matrix& columns, __m128 point)
{
  // Leaving out point[3] lets TransformSSE2 pass raw positions. It also holds for the projection,
  // because the last row of a position matrix gives a w of 1.
  return columns.x * point[0] + columns.y * point[1] + columns.z * point[2] + columns.w;
}

[[gnu::target("sse3")]] __m128 ApplyRows(const Matrix& rows, __m128 point)
{
  // Two rounds of adding neighbours sum up the four products of each row. UNIT_W takes the place
  // of a fourth product: it shrinks to 0 and 1, then to 1, which is the w of the result.
  return _mm_hadd_ps(_mm_hadd_ps(rows.x * point, rows.y * point),
                     _mm_hadd_ps(rows.z * point, UNIT_W));
}

template <bool has_z, bool per_vertex>
void TransformSSE2(ClipVertex* out, const u8* vertex, u32 stride, u32 count)
{
  const Matrix projection = LoadProjectionColumns();
  // One matrix for the whole run, unless the vertices bring their own, which then replaces it on
  // each pass.
  Matrix columns = LoadSharedColumns();
  for (u32 i = 0; i < count; ++i, vertex += stride)
  {
    if constexpr (per_vertex)
      columns = Transpose(LoadPositionRows(*vertex));
    const __m128 world = Apply(columns, LoadRawPosition<has_z, per_vertex>(vertex));
    _mm_storeu_ps(&out[i].x, Apply(projection, world));
  }
}

// Horizontal additions pay off only where each vertex has a matrix that would have to be
// transposed.
[[gnu::target("sse3")]] void TransformSSE3(ClipVertex* out, const u8* vertex, u32 stride, u32 count)
{
  const Matrix projection = LoadProjectionColumns();
  for (u32 i = 0; i < count; ++i, vertex += stride)
  {
    const __m128 position = LoadPosition<true, true>(vertex);
    _mm_storeu_ps(&out[i].x, Apply(projection, ApplyRows(LoadPositionRows(*vertex), position)));
  }
}

[[gnu::target("sse4.1")]] void TransformSSE41(ClipVertex* out, const u8* vertex, u32 stride,
                                              u32 count)
{
  const Matrix projection = LoadProjectionColumns();
  for (u32 i = 0; i < count; ++i, vertex += stride)
  {
    const __m128 raw = LoadRawPosition<true, true>(vertex);
    // The mask takes the fourth component from UNIT_W and the others from the vertex, one
    // instruction in place of the two in LoadPosition.
    const __m128 position = _mm_blend_ps(raw, UNIT_W, 0b1000);
    _mm_storeu_ps(&out[i].x, Apply(projection, ApplyRows(LoadPositionRows(*vertex), position)));
  }
}

/// A matrix for each of two vertices.
struct MatrixPair
{
  // The first matrix goes into the lower halves and the second into the upper ones, matching the
  // order of the points in TransformPairs.
  [[gnu::target("avx")]] MatrixPair(const Matrix& first, const Matrix& second)
      : x(_mm256_setr_m128(first.x, second.x)),
        y(_mm256_setr_m128(first.y, second.y)),
        z(_mm256_setr_m128(first.z, second.z)),
        w(_mm256_setr_m128(first.w, second.w))
  {
  }

  __m256 x, y, z, w;
};

using MultiplyAddFunction = __m256 (*)(__m256 a, __m256 b, __m256 addend);

[[gnu::target("avx")]] __m256 MultiplyThenAdd(__m256 a, __m256 b, __m256 addend)
{
  return a * b + addend;
}

[[gnu::target("avx,fma")]] __m256 FusedMultiplyAdd(__m256 a, __m256 b, __m256 addend)
{
  return _mm256_fmadd_ps(a, b, addend);
}

template <MultiplyAddFunction multiply_add>
[[gnu::target("avx"), gnu::always_inline]] inline __m256 Apply(const MatrixPair& columns,
                                                               __m256 points)
{
  // The permutations work within each half, so 0x00, 0x55 and 0xAA spread the x, y and z of each
  // point over its own half. As in the narrow version, w counts as 1 and columns.w is simply
  // added.
  __m256 sum = multiply_add(columns.x, _mm256_permute_ps(points, 0x00), columns.w);
  sum = multiply_add(columns.y, _mm256_permute_ps(points, 0x55), sum);
  return multiply_add(columns.z, _mm256_permute_ps(points, 0xAA), sum);
}

// Forced inline so that the body takes on the target of the function that calls it. The fused
// multiply-add can then be part of the loop, although this function itself asks for AVX alone.
template <bool has_z, bool per_vertex, MultiplyAddFunction multiply_add>
[[gnu::target("avx"), gnu::always_inline]] inline void TransformPairs(ClipVertex* out,
                                                                      const u8* first, u32 stride,
                                                                      u32 count)
{
  const Matrix projection_columns = LoadProjectionColumns();
  const Matrix shared_columns = LoadSharedColumns();
  const MatrixPair projection(projection_columns, projection_columns);
  const MatrixPair shared(shared_columns, shared_columns);

  for (u32 i = 0; i < count; i += 2, first += 2 * stride)
  {
    // With an odd count the last vertex is paired with itself, so nothing is read behind the
    // input. With 5 vertices this happens at i = 4.
    const bool is_alone = i + 1 == count;
    const u8* const second = is_alone ? first : first + stride;
    __m256 points = _mm256_setr_m128(LoadPosition<has_z, per_vertex>(first),
                                     LoadPosition<has_z, per_vertex>(second));
    if constexpr (per_vertex)
    {
      const MatrixPair rows(LoadPositionRows(*first), LoadPositionRows(*second));
      // The wide horizontal addition doesn't cross the halves, so the two vertices stay apart.
      // rows.w is UNIT_W twice and needs no product, as in ApplyRows.
      points = _mm256_hadd_ps(_mm256_hadd_ps(rows.x * points, rows.y * points),
                              _mm256_hadd_ps(rows.z * points, rows.w));
    }
    else
    {
      points = Apply<multiply_add>(shared, points);
    }

    const __m256 clip = Apply<multiply_add>(projection, points);
    // Stores just the lower half for a lone vertex, since the upper one would land behind the last
    // element that the caller asked for.
    if (is_alone)
      _mm_storeu_ps(&out[i].x, _mm256_castps256_ps128(clip));
    else
      _mm256_storeu_ps(&out[i].x, clip);
  }
}

template <bool has_z, bool per_vertex>
[[gnu::target("avx")]] void TransformAVX(ClipVertex* out, const u8* vertex, u32 stride, u32 count)
{
  TransformPairs<has_z, per_vertex, MultiplyThenAdd>(out, vertex, stride, count);
}

template <bool has_z, bool per_vertex>
[[gnu::target("avx,fma")]] void TransformFMA(ClipVertex* out, const u8* vertex, u32 stride,
                                             u32 count)
{
  TransformPairs<has_z, per_vertex, FusedMultiplyAdd>(out, vertex, stride, count);
}

template <bool has_z, bool per_vertex>
CPUCull::TransformFunction Select(const Common::CPUInfo& cpu)
{
  // Both flags are needed, as TransformFMA is compiled for both extensions.
  if (cpu.has_avx && cpu.has_fma)
    return TransformFMA<has_z, per_vertex>;
  if (cpu.has_avx)
    return TransformAVX<has_z, per_vertex>;
  // The SSE4.1 and SSE3 kernels are written for positions with a z and an index in each vertex.
  // Other layouts go on to SSE2, which also serves processors without any of these extensions.
  if (has_z && per_vertex && cpu.has_sse41)
    return TransformSSE41;
  if (has_z && per_vertex && cpu.has_sse3)
    return TransformSSE3;
  return TransformSSE2<has_z, per_vertex>;
}
}  // namespace

CPUCull::TransformFunction SelectClipSpaceKernel(const Common::CPUInfo& cpu, bool has_z,
                                                 bool per_vertex)
{
  if (has_z)
    return per_vertex ? Select<true, true>(cpu) : Select<true, false>(cpu);
  return per_vertex ? Select<false, true>(cpu) : Select<false, false>(cpu);
}
