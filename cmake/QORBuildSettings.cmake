# How everything is compiled, whatever the folder.
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/lib)
set(CMAKE_ARCHIVE_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/lib)
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -DNDEBUG")

# The sign of a determinant must not depend on how the compiler fuses its products.
add_compile_options(-Wall -Wextra -Werror -ffp-contract=off)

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
  set(CMAKE_CXX_COMPILER_LAUNCHER ${QOR_CCACHE})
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
