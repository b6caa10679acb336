# Run by the build, not at configuring: writes what git knows of the sources into OUTPUT, from
# TEMPLATE, and a hash of those that make shaders. DEPFILE tells the build which files that depends
# on, among them those of git's that a commit or a change of branch touches.
set(revision 0000000000000000000000000000000000000000)
set(short_revision 0000000)
set(branch unknown)
set(touched "")
function(add_touched file)
  string(REPLACE " " "\\ " file ${file})
  set(touched "${touched} ${file}" PARENT_SCOPE)
endfunction()

find_program(GIT git)
function(ask_git variable)
  # The checkout may belong to somebody else than the one who builds it.
  execute_process(COMMAND ${GIT} -c safe.directory=* ${ARGN} WORKING_DIRECTORY ${SOURCE_DIR}
    OUTPUT_VARIABLE answer OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET RESULT_VARIABLE failed)
  if(NOT failed)
    set(${variable} ${answer} PARENT_SCOPE)
  endif()
endfunction()

# A folder without a repository of its own may still stand inside somebody's other one.
if(GIT AND EXISTS ${SOURCE_DIR}/.git)
  ask_git(revision rev-parse --verify HEAD)
  ask_git(short_revision describe --always)
  ask_git(branch rev-parse --abbrev-ref HEAD)
  # Ninja can't read every path, and this one may lead anywhere.
  set(git_folder "")
  ask_git(git_folder rev-parse --absolute-git-dir)
  if(git_folder)
    # Where a drive knows no links, the build learns of a commit when a source below changes.
    file(CREATE_LINK "${git_folder}" ${OUTPUT}.git RESULT ignored SYMBOLIC)
    foreach(name HEAD logs/HEAD)
      if(EXISTS ${OUTPUT}.git/${name})
        add_touched(${OUTPUT}.git/${name})
      endif()
    endforeach()
  endif()
endif()

# A shader depends on the registers, the host's abilities, its generator and the backend's dialect.
# In a folder without a repository, and before a commit, the revision tells nothing of them.
string(REGEX REPLACE "([][*?])" "[\\1]" folder ${SOURCE_DIR})  # it's no pattern, whatever its name
file(GLOB_RECURSE shader_sources ${folder}/Source/Core/*.h ${folder}/Source/Core/*.cpp)
list(FILTER shader_sources INCLUDE REGEX
  "/VideoCommon/(Gfx|Pipelines|Registers|ShaderGen)/|/VideoBackends/(.*Shader|OGL/Driver/)")
set(hashes ${revision})
foreach(file ${shader_sources})
  file(SHA1 ${file} hash)
  string(APPEND hashes ${hash})
  add_touched(${file})
endforeach()
string(SHA1 shader_revision ${hashes})

configure_file(${TEMPLATE} ${OUTPUT} @ONLY)
string(REPLACE " " "\\ " target ${OUTPUT})
# The template is named again because CMake takes an empty list for a missing one.
string(REPLACE " " "\\ " template ${TEMPLATE})
file(WRITE ${DEPFILE} "${target}: ${template}${touched}\n")
