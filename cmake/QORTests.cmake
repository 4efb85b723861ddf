# tests/ repeats the tree: tests/<folder>/*.cpp becomes the program <folder>_tests, which sees that folder
# and what is below it. Example programs live in examples/, one a file.
find_package(GTest REQUIRED)
include(GoogleTest)
qor_precompile(qor_test_headers ${QOR_STANDARD_HEADERS} <gtest/gtest.h>)
if(QOR_PRECOMPILE_HEADERS)
  target_link_libraries(qor_test_headers PRIVATE GTest::gtest)
endif()

function(qor_test_program name)
  qor_use_precompiled(${name} qor_test_headers)
  # The last steps of optimisation take a fifth of the time to compile a test, and hardly make it run faster.
  target_compile_options(${name} PRIVATE $<$<CONFIG:Release>:-O1>)
  gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 600)
endfunction()

get_property(folders GLOBAL PROPERTY QOR_FOLDERS)
foreach(folder ${folders})
  qor_flat_name(${folder} name)
  qor_target_name(${folder} library)
  file(GLOB sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/${folder}/*.cpp)
  if(sources)
    add_executable(${name}_tests ${sources})
    target_link_libraries(${name}_tests PRIVATE ${library} qor_test_support GTest::gtest_main
                          nlohmann_json::nlohmann_json)
    target_include_directories(${name}_tests PRIVATE ${PROJECT_SOURCE_DIR}/tests/PolyBodyBoolean/support)
    qor_test_program(${name}_tests)
  endif()
endforeach()

# A recorder is looked up by the name of the function that makes it.
set_target_properties(PolyBodyBoolean_operators_tests PROPERTIES ENABLE_EXPORTS ON)

# The overlay reads its environment switches once in a process, so each gets a run of its own.
foreach(switch ActivateIntegratedIterativeBoolean BuilderWithoutConformalOverlay NaryCombineRunAllAtOnce
               NoNMGrowth QORPolyBodyOverlayWithEditableBody QORPolyBodyOverlayWithEditableResult RegulThinTriangles
               RegulTriPerfo UseBodyWithVolumeForSolid)
  add_test(NAME Switch.${switch} COMMAND PolyBodyBoolean_operators_tests
           --gtest_filter=*EachRoad.T*Cubes/Passes:*EachRoad.Touching*:*EachRoad.Drilled*:TolerantPasses.Only*)
  set_tests_properties(Switch.${switch} PROPERTIES ENVIRONMENT ${switch}=1 TIMEOUT 600)
endforeach()
# The boolean of bodies without an overlay, also pair by pair.
add_test(NAME Switch.SwitchOffQORPolyBodyOverlay COMMAND PolyBodyBoolean_operators_tests
         --gtest_filter=TreeOperators.Sets*:TreeOperators.BooleansAre*:BodyBoolean.AStop*)
set_tests_properties(Switch.SwitchOffQORPolyBodyOverlay PROPERTIES ENVIRONMENT SwitchOffQORPolyBodyOverlay=1 TIMEOUT 600)
# This one is on unless it is turned off.
add_test(NAME Switch.QORPolyBodyOverlayWithRules COMMAND PolyBodyBoolean_fronts_tests
         --gtest_filter=*Combine.*Tolerance*:Splitter.AWire*:Splitter.*Tolerance*)
set_tests_properties(Switch.QORPolyBodyOverlayWithRules PROPERTIES ENVIRONMENT QORPolyBodyOverlayWithRules=0 TIMEOUT 600)

# Variables that make a run print or write more must not change its outcome. Files go where the build does.
function(qor_add_talkative_test program filter)
  add_test(NAME Talkative.${program} COMMAND ${program} --gtest_filter=${filter})
  set_tests_properties(Talkative.${program} PROPERTIES ENVIRONMENT "TMPDIR=${PROJECT_BINARY_DIR};${ARGN}" TIMEOUT 600)
endfunction()
qor_add_talkative_test(PolyBodyDecimate_tests Decimator.Steps*:JoinDecimate.Six*:JoinDecimate.Edges*
                       DebugQORPolyBodyDecimator=2 DumpQORPolyBodyJoinDecimateBuilderParameter=1)
qor_add_talkative_test(fpoffset_tests FPOffset.AnOcta* FPOffsetTraces=1)
qor_add_talkative_test(PolyPathPlanning_assemblies_tests Assembly.Checker*:Assembly.Paths* PPBranchTrace=1 QORPPDebugPath=1)
qor_add_talkative_test(PolyBodyBoolean_fronts_tests *NaryCombine.Placed*:*NaryCombine.Surf* DebugQORPolyBodyOverlay=1)
qor_add_talkative_test(PolyBodyBoolean_operators_tests *NarySplitter.Volumes*:Join.Placed* DebugQORPolyBodyOverlay=1)
qor_add_talkative_test(robots_planning_tests Crane.Checker*:Crane.Reaches* QORPolyPPRobotCheckerTrace=1)

set(hint QORPOLYINTERFERENCEOPER_FORCE_MEMORY_HINT)
add_test(NAME Switch.${hint} COMMAND interference_tests --gtest_filter=Assembly.AnObject*)
set_tests_properties(Switch.${hint} PROPERTIES ENVIRONMENT ${hint}=0 TIMEOUT 600
                                               PASS_REGULAR_EXPRESSION "forced to MINIMUM.*  PASSED  . 1 test")

file(GLOB example_support CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/examples/support/*.cpp)
add_library(example_support STATIC ${example_support})
target_include_directories(example_support PUBLIC ${PROJECT_SOURCE_DIR}/examples/support)
target_link_libraries(example_support PUBLIC qorpoly::qorpoly)
qor_use_precompiled(example_support qor_standard_headers)
file(GLOB examples CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/examples/*.cpp)
foreach(source ${examples})
  get_filename_component(name ${source} NAME_WE)
  add_executable(example_${name} ${source})
  set_target_properties(example_${name} PROPERTIES OUTPUT_NAME ${name})
  target_link_libraries(example_${name} PRIVATE example_support)
  qor_use_precompiled(example_${name} qor_standard_headers)
endforeach()
file(GLOB sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/examples/*.cpp)
if(sources)
  add_executable(examples_tests ${sources} ${example_support})
  target_include_directories(examples_tests PRIVATE ${PROJECT_SOURCE_DIR}/examples/support)
  target_link_libraries(examples_tests PRIVATE qorpoly::qorpoly GTest::gtest_main)
  qor_test_program(examples_tests)
endif()

# Programs that go through the whole library.
file(GLOB sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/safety/*.cpp)
add_executable(safety_tests ${sources})
target_include_directories(safety_tests PRIVATE ${PROJECT_SOURCE_DIR}/tests/support
                                               ${PROJECT_SOURCE_DIR}/platform/QORSysTS/LocalInterfaces)
target_link_libraries(safety_tests PRIVATE qorpoly::qorpoly GTest::gtest_main)
qor_test_program(safety_tests)

add_test(NAME example_manners COMMAND ${CMAKE_COMMAND} -DBIN=${CMAKE_RUNTIME_OUTPUT_DIRECTORY} -DSOURCE=${PROJECT_SOURCE_DIR}/examples
                                      -DWORK=${PROJECT_BINARY_DIR}/manners -P ${PROJECT_SOURCE_DIR}/tests/examples/manners.cmake)
# What an example must do when it is run stands in examples/tests.cmake.
include(${PROJECT_SOURCE_DIR}/examples/tests.cmake OPTIONAL)

set(flags "")
if(QOR_SANITIZE)
  set(flags -fsanitize=${QOR_SANITIZE})
endif()
add_test(NAME install COMMAND ${CMAKE_COMMAND} -DBUILD=${PROJECT_BINARY_DIR} -DSOURCE=${PROJECT_SOURCE_DIR}/tests/install
                              -DCOMPILER=${CMAKE_CXX_COMPILER} -DFLAGS=${flags} -P ${PROJECT_SOURCE_DIR}/tests/install/run.cmake)

# A test of recorders finds their makers in its own program.
set_target_properties(PolyBodyBoolean_cellcontact_tests PROPERTIES ENABLE_EXPORTS ON)
