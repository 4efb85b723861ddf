# How everything is compiled, whatever the folder.
if(PROJECT_IS_TOP_LEVEL AND NOT CMAKE_BUILD_TYPE AND NOT CMAKE_CONFIGURATION_TYPES)
  set(CMAKE_BUILD_TYPE Release CACHE STRING "The kind of build" FORCE)
endif()
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/lib)
set(CMAKE_ARCHIVE_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/lib)
set(CMAKE_CXX_FLAGS_RELEASE "-O3 -DNDEBUG")

# The sign of a determinant must not depend on how the compiler fuses its products.
add_compile_options(-Wall -Wextra -ffp-contract=off)
if(QOR_WARNINGS_AS_ERRORS)
  add_compile_options(-Werror)
endif()

if(QOR_SANITIZE)
  add_compile_options(-fsanitize=${QOR_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
  add_link_options(-fsanitize=${QOR_SANITIZE})
  add_compile_definitions(QOR_SANITIZED=1)
  if(QOR_SANITIZE MATCHES thread)
    # oneTBB as packaged is not instrumented, and its hand-over of work looks like a race.
    add_compile_definitions(QOR_PLAIN_THREADS=1)
  endif()
endif()

find_program(QOR_CCACHE ccache)
if(QOR_CCACHE AND NOT CMAKE_CXX_COMPILER_LAUNCHER)
  # Without the first setting ccache passes over every source that uses a precompiled header; without the second
  # it reads all 100 MB of that header again for each of them. The others let all checkouts share what is compiled.
  set(cache_settings CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime
                     CCACHE_INODECACHE=1 CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1)
  if(NOT CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
    # No run of the preprocessor before each compilation. It is quick only where headers are precompiled.
    list(APPEND cache_settings CCACHE_DEPEND=1)
  endif()
  set(CMAKE_CXX_COMPILER_LAUNCHER env ${cache_settings} ${QOR_CCACHE})
endif()
find_program(QOR_LLD ld.lld)
if(QOR_LLD)
  # Without its own pages for code, this linker at times lets the protected part begin on a page that does not
  # exist, and the program does not start ("cannot apply additional memory protection").
  add_link_options(-fuse-ld=lld -Wl,-z,separate-code)
endif()

find_package(Threads REQUIRED)
find_package(TBB REQUIRED)
find_package(Eigen3 REQUIRED NO_MODULE)
find_package(nlohmann_json REQUIRED)

include(QORPrecompiledHeaders)
