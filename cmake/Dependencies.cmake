# Every library that the build calls, as one imported target each.

# scripts/build-libraries keeps what Debian doesn't have in a folder named after its own text.
set(recipe ${PROJECT_SOURCE_DIR}/scripts/build-libraries)
set_property(DIRECTORY ${PROJECT_SOURCE_DIR} APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${recipe})
file(SHA256 ${recipe} key)
string(SUBSTRING ${key} 0 16 key)
if("$ENV{XDG_CACHE_HOME}" STREQUAL "")
  set(built_libraries $ENV{HOME}/.cache/tovrax-morvin/${key})
else()
  set(built_libraries $ENV{XDG_CACHE_HOME}/tovrax-morvin/${key})
endif()
if(NOT EXISTS ${built_libraries}/vma)
  message(FATAL_ERROR "The folder ${built_libraries} lacks some libraries. "
                      "scripts/install-dependencies installs them.")
endif()

find_package(Threads REQUIRED)
find_package(PkgConfig REQUIRED)
find_package(fmt 9 REQUIRED)
find_package(ZLIB REQUIRED)
find_package(LibLZMA REQUIRED)
find_package(BZip2 REQUIRED)
if(MORVIN_TESTS)
  find_package(GTest REQUIRED)
  find_package(benchmark REQUIRED)
endif()

# An imported target NAME from the pkg-config module MODULE.
function(import_pkg_config name module)
  string(MAKE_C_IDENTIFIER ${module} id)
  pkg_check_modules(${id} REQUIRED IMPORTED_TARGET ${module})
  add_library(${name} ALIAS PkgConfig::${id})
endfunction()
import_pkg_config(zstd::zstd libzstd)
import_pkg_config(spng::spng spng)
import_pkg_config(libusb::libusb libusb-1.0)
import_pkg_config(xxHash::xxhash libxxhash)
import_pkg_config(enet::enet libenet)

# An imported target NAME from a header and, unless it is header-only, a library.
function(import_library name header)
  string(MAKE_C_IDENTIFIER ${name} id)
  find_path(${id}_INCLUDE ${header} REQUIRED NO_CACHE)
  add_library(${name} INTERFACE IMPORTED)
  target_include_directories(${name} SYSTEM INTERFACE ${${id}_INCLUDE})
  foreach(library IN LISTS ARGN)
    find_library(${id}_${library} ${library} REQUIRED NO_CACHE)
    target_link_libraries(${name} INTERFACE ${${id}_${library}})
  endforeach()
endfunction()
import_library(picojson::picojson picojson.h)
import_library(MbedTLS::crypto mbedtls/md.h mbedcrypto)
import_library(GLX::GLX GL/glx.h GLX X11)
import_library(SFML::network SFML/Network.hpp sfml-network sfml-system)
import_library(SPIRV-Cross::hlsl spirv_cross/spirv_hlsl.hpp
               spirv-cross-hlsl spirv-cross-glsl spirv-cross-core)
# These two are loaded at their first use.
import_library(cubeb::headers cubeb/cubeb.h)
import_library(curl::headers curl/curl.h)

# Debian's CMake package of glslang fails without the command-line tools, so pkg-config describes it.
# The library has no type information: a file that uses its classes needs -fno-sanitize=vptr.
# An embedding project may have a `PkgConfig::glslang` of its own, without `spirv`.
pkg_check_modules(glslang_with_spirv REQUIRED IMPORTED_TARGET spirv glslang)
import_library(glslang::glslang glslang/Public/ShaderLang.h glslang-default-resource-limits)
# In later versions it's `glslang` that calls these, so they stand behind it once more.
import_library(SPIRV-Tools::opt spirv-tools/optimizer.hpp SPIRV-Tools-opt SPIRV-Tools)
target_link_libraries(glslang::glslang INTERFACE PkgConfig::glslang_with_spirv SPIRV-Tools::opt)

# What only the launcher calls; a program which embeds the core may have its own.
if(PROJECT_IS_TOP_LEVEL)
  find_package(OpenSSL REQUIRED)
  # A folder may have been found in an older prefix, which must not outlive a change of the recipe.
  set(SDL3_DIR SDL3_DIR-NOTFOUND)
  find_package(SDL3 3.2 REQUIRED PATHS ${built_libraries}/SDL3)
  if(NOT TARGET SDL3::SDL3)
    add_library(SDL3::SDL3 ALIAS SDL3::SDL3-static)
  endif()
endif()

add_library(VulkanMemoryAllocator INTERFACE IMPORTED)
target_include_directories(VulkanMemoryAllocator SYSTEM INTERFACE ${built_libraries}/vma/include)

add_subdirectory(${PROJECT_SOURCE_DIR}/cmake/imgui)
