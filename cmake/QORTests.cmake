# tests/ repeats the tree: tests/<folder>/*.cpp becomes the program <folder>_tests, which sees that folder
# and what is below it. Example programs live in examples/, one a file.
find_package(GTest REQUIRED)
include(GoogleTest)

file(GLOB support CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/support/*.cpp)
if(support)
  add_library(qor_test_support STATIC ${support})
  target_link_libraries(qor_test_support PUBLIC QORPolyhedralObjects gmpxx gmp)
  target_include_directories(qor_test_support PUBLIC ${CMAKE_SOURCE_DIR}/tests/support)
else()
  add_library(qor_test_support INTERFACE)
  target_link_libraries(qor_test_support INTERFACE gmpxx gmp)
  target_include_directories(qor_test_support INTERFACE ${CMAKE_SOURCE_DIR}/tests/support)
endif()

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
file(GLOB examples CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/examples/*.cpp)
foreach(source ${examples})
  get_filename_component(name ${source} NAME_WE)
  add_executable(example_${name} ${source} ${example_support})
  set_target_properties(example_${name} PROPERTIES OUTPUT_NAME ${name})
  target_include_directories(example_${name} PRIVATE ${CMAKE_SOURCE_DIR}/examples/support)
  target_link_libraries(example_${name} PRIVATE qorpoly::qorpoly)
endforeach()
# What an example must do when it is run stands in examples/tests.cmake.
include(${CMAKE_SOURCE_DIR}/examples/tests.cmake OPTIONAL)
