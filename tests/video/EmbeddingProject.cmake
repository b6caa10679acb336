# What a project may have set for its own sources, and added itself, before it adds the core.
set(CMAKE_UNITY_BUILD ON)
add_library(project-options INTERFACE)
target_compile_options(project-options INTERFACE -ffast-math -fno-exceptions -fno-rtti)
link_libraries(project-options)
add_compile_options(-Ofast -Wpedantic -Wconversion -Werror)
set_source_files_properties(main.cpp PROPERTIES COMPILE_OPTIONS -Wno-conversion)
foreach(library glslang::glslang VulkanMemoryAllocator xxHash::xxhash)
  add_library(${library} INTERFACE IMPORTED GLOBAL)
endforeach()
file(CONFIGURE OUTPUT src/Common/Math/FloatResultClass.h CONTENT "#error It is the project's.")
include_directories(${CMAKE_CURRENT_BINARY_DIR}/src)

# Two of the core's objects, and a program that asks them for the class of a NaN.
set(core ${CMAKE_BINARY_DIR}/tovrax-morvin/Source/Core/CMakeFiles)
set(objects ${core}/core.dir/Core/PowerPC/PowerPCState.cpp.o
            ${core}/common.dir/Common/Math/FloatResultClass.cpp.o)
set_source_files_properties(${objects} PROPERTIES GENERATED ON EXTERNAL_OBJECT ON)
file(CONFIGURE OUTPUT classify-nan.cpp CONTENT [[
#include "Core/PowerPC/PowerPCState.h"

int main()
{
  PowerPC::PowerPCState state;
  return state.SetFprfFromDouble(std::bit_cast<double>(0x7FF8000000000000)) == 0x11000 ? 0 : 1;
}
]])
add_executable(classify-nan classify-nan.cpp ${objects})
target_compile_features(classify-nan PRIVATE cxx_std_20)
target_include_directories(classify-nan SYSTEM PRIVATE tovrax-morvin/Source/Core)
