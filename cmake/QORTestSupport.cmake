# What tests and benchmarks share: bodies to work on, and answers that do not come from the library.
file(GLOB support CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/support/*.cpp)
add_library(qor_test_support STATIC ${support})
target_link_libraries(qor_test_support PUBLIC qorpoly_QORPolyhedralObjects gmpxx gmp)
target_include_directories(qor_test_support PUBLIC ${PROJECT_SOURCE_DIR}/tests/support)
qor_use_precompiled(qor_test_support qor_standard_headers)
