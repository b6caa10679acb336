#pragma once

/// The lines that give the generators' HLSL names their meaning in GLSL. A macro, so that the
/// header that a backend puts before a shader stays a single literal.
#define HLSL_NAMES          \
  "  #define float2 vec2\n" \
  "  #define float3 vec3\n" \
  "  #define float4 vec4\n" \
  "  #define uint2 uvec2\n" \
  "  #define uint3 uvec3\n" \
  "  #define uint4 uvec4\n" \
  "  #define int2 ivec2\n"  \
  "  #define int3 ivec3\n"  \
  "  #define int4 ivec4\n"  \
  "  #define frac fract\n"  \
  "  #define lerp mix\n"
