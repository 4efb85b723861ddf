# Reading the headers of the standard library takes longer than compiling most of our sources, so it is done once.
# Only g++ does so: the build with clang shows that every source includes what it needs.
if(NOT CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
  set(QOR_PRECOMPILE_HEADERS OFF)
endif()

set(QOR_STANDARD_HEADERS
    <algorithm> <array> <atomic> <bit> <chrono> <cmath> <compare> <cstdint> <deque> <functional> <limits> <map>
    <memory> <mutex> <numeric> <optional> <queue> <set> <span> <sstream> <stdexcept> <string> <thread> <tuple>
    <unordered_map> <unordered_set> <utility> <vector>)

# A target that does nothing but compile these headers.
function(qor_precompile name)
  if(QOR_PRECOMPILE_HEADERS)
    file(CONFIGURE OUTPUT ${PROJECT_BINARY_DIR}/${name}.cpp CONTENT "")
    add_library(${name} OBJECT ${PROJECT_BINARY_DIR}/${name}.cpp)
    target_precompile_headers(${name} PRIVATE ${ARGN})
  endif()
endfunction()

# g++ takes a precompiled header only under the options that it was made with, and programs would otherwise be
# compiled with -fPIE where the libraries have -fPIC.
function(qor_use_precompiled target headers)
  if(QOR_PRECOMPILE_HEADERS)
    set_target_properties(${target} PROPERTIES POSITION_INDEPENDENT_CODE OFF)
    target_compile_options(${target} PRIVATE -fPIC)
    target_precompile_headers(${target} REUSE_FROM ${headers})
  endif()
endfunction()

qor_precompile(qor_standard_headers ${QOR_STANDARD_HEADERS})
