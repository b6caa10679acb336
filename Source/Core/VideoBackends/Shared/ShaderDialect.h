#pragma once

// Lines that give the generators' dialect its meaning in GLSL, whatever the API. They are macros,
// so that the header that a backend puts before a shader stays a single literal.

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

#define SUBGROUP_NAMES                                         \
  "  #define SUPPORTS_SUBGROUP_REDUCTION 1\n"                  \
  "  #define IS_HELPER_INVOCATION gl_HelperInvocation\n"       \
  "  #define IS_FIRST_ACTIVE_INVOCATION (subgroupElect())\n"   \
  "  #define SUBGROUP_MIN(value) value = subgroupMin(value)\n" \
  "  #define SUBGROUP_MAX(value) value = subgroupMax(value)\n"
