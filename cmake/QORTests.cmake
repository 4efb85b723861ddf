# tests/ repeats the tree: tests/<folder>/*.cpp becomes the program <folder>_tests, which sees that folder
# and what is below it. Example programs live in examples/, one a file.
find_package(GTest REQUIRED)
include(GoogleTest)

get_property(folders GLOBAL PROPERTY QOR_FOLDERS)
foreach(folder ${folders})
  qor_target_name(${folder} name)
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/${folder}/*.cpp)
  if(sources)
    add_executable(${name}_tests ${sources})
    target_link_libraries(${name}_tests PRIVATE ${name} qor_test_support GTest::gtest_main
                          nlohmann_json::nlohmann_json)
    gtest_discover_tests(${name}_tests DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 600)
  endif()
endforeach()

file(GLOB example_support CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/examples/support/*.cpp)
add_library(example_support STATIC ${example_support})
target_include_directories(example_support PUBLIC ${CMAKE_SOURCE_DIR}/examples/support)
target_link_libraries(example_support PUBLIC qorpoly::qorpoly)
file(GLOB examples CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/examples/*.cpp)
foreach(source ${examples})
  get_filename_component(name ${source} NAME_WE)
  add_executable(example_${name} ${source})
  set_target_properties(example_${name} PROPERTIES OUTPUT_NAME ${name})
  target_link_libraries(example_${name} PRIVATE example_support)
endforeach()
file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/examples/*.cpp)
if(sources)
  add_executable(examples_tests ${sources} ${example_support})
  target_include_directories(examples_tests PRIVATE ${CMAKE_SOURCE_DIR}/examples/support)
  target_link_libraries(examples_tests PRIVATE qorpoly::qorpoly GTest::gtest_main)
  gtest_discover_tests(examples_tests DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 600)
endif()
# What an example must do when it is run stands in examples/tests.cmake.
include(${CMAKE_SOURCE_DIR}/examples/tests.cmake OPTIONAL)

set(flags "")
if(QOR_SANITIZE)
  set(flags -fsanitize=${QOR_SANITIZE})
endif()
add_test(NAME install COMMAND ${CMAKE_COMMAND} -DBUILD=${CMAKE_BINARY_DIR} -DSOURCE=${CMAKE_SOURCE_DIR}/tests/install
                              -DCOMPILER=${CMAKE_CXX_COMPILER} -DFLAGS=${flags} -P ${CMAKE_SOURCE_DIR}/tests/install/run.cmake)
