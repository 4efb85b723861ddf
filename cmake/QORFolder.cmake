# qor_folder(<folder> [<folder it may include>...])
#
# One folder of the house, as one static library:
#   src/                sources
#   LocalInterfaces/    headers for the library's own folders, not installed
#   PublicInterfaces/   headers that clients get (platform folders); the system's own folders keep theirs
#                       in <top>/PublicInterfaces/<folder>/
# src/ and LocalInterfaces/ may have one level of subfolders by subject; headers are included by their bare
# names. All sources are found by themselves; a folder without sources yet is an interface library.
set_property(GLOBAL PROPERTY QOR_FOLDERS "")

# The name of a folder where a path cannot stand, as in the names of its tests.
function(qor_flat_name folder result)
  string(REGEX REPLACE "^platform/" "" name ${folder})
  string(REPLACE "/" "_" name ${name})
  set(${result} ${name} PARENT_SCOPE)
endfunction()

# Targets carry the name of the library, so that they cannot meet those of a project that this one is a part of.
function(qor_target_name folder result)
  qor_flat_name(${folder} name)
  set(${result} qorpoly_${name} PARENT_SCOPE)
endfunction()

function(qor_public_headers folder result)
  if(folder MATCHES "^platform/")
    set(${result} ${PROJECT_SOURCE_DIR}/${folder}/PublicInterfaces PARENT_SCOPE)
  else()
    set(${result} ${PROJECT_SOURCE_DIR}/PublicInterfaces/${folder} PARENT_SCOPE)
  endif()
endfunction()

function(qor_folder folder)
  qor_flat_name(${folder} flat_name)
  qor_target_name(${folder} name)
  set(top ${PROJECT_SOURCE_DIR}/${folder})
  qor_public_headers(${folder} public)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${top}/src/*.cpp)
  file(GLOB public_parent CONFIGURE_DEPENDS LIST_DIRECTORIES true ${public}) # notices when it appears
  file(GLOB subjects CONFIGURE_DEPENDS LIST_DIRECTORIES true ${top}/LocalInterfaces/[a-z]*)

  set(depends "")
  foreach(other ${ARGN})
    qor_target_name(${other} other_name)
    list(APPEND depends ${other_name})
  endforeach()

  if(sources)
    qor_group_sources(${flat_name} ${sources})
    add_library(${name} STATIC ${${flat_name}_sources})
    if(QOR_GROUP_SOURCES AND CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
      # The compiler takes every included file for a header, where a class may not use a nameless namespace.
      target_compile_options(${name} PRIVATE -Wno-subobject-linkage)
    endif()
    set(scope PUBLIC)
    target_link_libraries(${name} PRIVATE TBB::tbb Eigen3::Eigen nlohmann_json::nlohmann_json)
    qor_use_precompiled(${name} qor_standard_headers)
    target_include_directories(${name} PRIVATE ${top}/src)
  else()
    add_library(${name} INTERFACE)
    set(scope INTERFACE)
  endif()
  foreach(directory ${public} ${top}/LocalInterfaces ${subjects})
    if(IS_DIRECTORY ${directory})
      target_include_directories(${name} ${scope} ${directory})
    endif()
  endforeach()
  target_link_libraries(${name} ${scope} ${depends} Threads::Threads)

  set_property(GLOBAL APPEND PROPERTY QOR_FOLDERS ${folder})
  if(QOR_INSTALL)
    file(GLOB headers CONFIGURE_DEPENDS ${public}/*.h) # subfolders are folders of the house themselves
    install(FILES ${headers} DESTINATION include/qorpoly)
  endif()
endfunction()
