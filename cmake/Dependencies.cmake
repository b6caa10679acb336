# Every library that the build calls, as one imported target each. A project that embeds the core may
# have its own targets for the same libraries, so ours begin with `morvin::`.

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
if(NOT EXISTS ${built_libraries}/vma/include/vk_mem_alloc.h)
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

# An imported target morvin::NAME from the pkg-config module MODULE.
function(morvin_import_pkg_config name module)
  string(MAKE_C_IDENTIFIER ${module} id)
  pkg_check_modules(${id} REQUIRED IMPORTED_TARGET ${module})
  add_library(morvin::${name} ALIAS PkgConfig::${id})
endfunction()
morvin_import_pkg_config(zstd libzstd)
morvin_import_pkg_config(spng spng)
morvin_import_pkg_config(libusb libusb-1.0)
morvin_import_pkg_config(xxhash libxxhash)
morvin_import_pkg_config(enet libenet)

# An imported target morvin::NAME from a header and, unless it is header-only, a library.
function(morvin_import_library name header)
  string(MAKE_C_IDENTIFIER morvin_${name} id)
  find_path(${id}_INCLUDE ${header} REQUIRED NO_CACHE)
  add_library(morvin::${name} INTERFACE IMPORTED)
  target_include_directories(morvin::${name} SYSTEM INTERFACE ${${id}_INCLUDE})
  foreach(library IN LISTS ARGN)
    find_library(${id}_${library} ${library} REQUIRED NO_CACHE)
    target_link_libraries(morvin::${name} INTERFACE ${${id}_${library}})
  endforeach()
endfunction()
morvin_import_library(picojson picojson.h)
morvin_import_library(mbedcrypto mbedtls/md.h mbedcrypto)
morvin_import_library(GLX GL/glx.h GLX X11)
morvin_import_library(sfml-network SFML/Network.hpp sfml-network sfml-system)
morvin_import_library(spirv-cross spirv_cross/spirv_hlsl.hpp
                      spirv-cross-hlsl spirv-cross-glsl spirv-cross-core)
# These two are loaded at their first use.
morvin_import_library(cubeb-headers cubeb/cubeb.h)
morvin_import_library(curl-headers curl/curl.h)

# Debian's CMake package of glslang fails without the command-line tools, so pkg-config describes it.
# The library has no type information: a file that uses its classes needs -fno-sanitize=vptr.
# An embedding project may have a `PkgConfig::glslang` of its own, without `spirv`.
pkg_check_modules(glslang_with_spirv REQUIRED IMPORTED_TARGET spirv glslang)
morvin_import_library(glslang glslang/Public/ShaderLang.h glslang-default-resource-limits)
# In later versions it's `glslang` that calls these, so they stand behind it once more.
morvin_import_library(spirv-tools spirv-tools/optimizer.hpp SPIRV-Tools-opt SPIRV-Tools)
target_link_libraries(morvin::glslang INTERFACE PkgConfig::glslang_with_spirv morvin::spirv-tools)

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

add_library(morvin::vma INTERFACE IMPORTED)
target_include_directories(morvin::vma SYSTEM INTERFACE ${built_libraries}/vma/include)

add_subdirectory(${PROJECT_SOURCE_DIR}/cmake/imgui)
