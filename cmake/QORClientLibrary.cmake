# The one shared library that clients link, and its installed CMake package.
get_property(folders GLOBAL PROPERTY QOR_FOLDERS)
set(objects "")
set(includes "")
foreach(folder ${folders})
  qor_target_name(${folder} name)
  get_target_property(type ${name} TYPE)
  if(type STREQUAL "STATIC_LIBRARY")
    list(APPEND objects $<TARGET_OBJECTS:${name}>)
  endif()
  qor_public_headers(${folder} public)
  if(IS_DIRECTORY ${public})
    list(APPEND includes ${public})
  endif()
endforeach()
add_library(qorpoly SHARED ${objects})
target_link_libraries(qorpoly PRIVATE TBB::tbb Threads::Threads)
# Instances of the standard library's templates would be exported whatever the visibility says.
target_link_options(qorpoly PRIVATE -Wl,--version-script=${PROJECT_SOURCE_DIR}/cmake/exports.map)
set_target_properties(qorpoly PROPERTIES LINK_DEPENDS ${PROJECT_SOURCE_DIR}/cmake/exports.map)
target_compile_features(qorpoly INTERFACE cxx_std_20)
target_include_directories(qorpoly INTERFACE "$<BUILD_INTERFACE:${includes}>" $<INSTALL_INTERFACE:include/qorpoly>)
# Before version 1.0 every minor version may change what clients see.
set_target_properties(qorpoly PROPERTIES VERSION ${PROJECT_VERSION}
                                         SOVERSION ${PROJECT_VERSION_MAJOR}.${PROJECT_VERSION_MINOR}
                                         LINKER_LANGUAGE CXX
                                         SYSTEM ON)  # clients' warnings do not concern our headers
add_library(qorpoly::qorpoly ALIAS qorpoly)

if(QOR_INSTALL)
  include(CMakePackageConfigHelpers)
  install(TARGETS qorpoly EXPORT qorpoly LIBRARY DESTINATION lib)
  install(EXPORT qorpoly NAMESPACE qorpoly:: FILE qorpolyConfig.cmake DESTINATION lib/cmake/qorpoly)
  write_basic_package_version_file(qorpolyConfigVersion.cmake COMPATIBILITY SameMinorVersion)
  install(FILES ${CMAKE_CURRENT_BINARY_DIR}/qorpolyConfigVersion.cmake DESTINATION lib/cmake/qorpoly)
  configure_file(cmake/qorpoly.pc.in ${CMAKE_CURRENT_BINARY_DIR}/qorpoly.pc @ONLY)
  install(FILES ${CMAKE_CURRENT_BINARY_DIR}/qorpoly.pc DESTINATION lib/pkgconfig)
  install(DIRECTORY examples DESTINATION share/doc/qorpoly PATTERN tests.cmake EXCLUDE)
  install(DIRECTORY docs DESTINATION share/doc/qorpoly)
  install(FILES README.md CONTRIBUTING.md CHANGELOG.md DESTINATION share/doc/qorpoly)
  # The documents name headers by their folders in the sources, which an installed library does not have.
  install(CODE [[
    file(GLOB documents "$ENV{DESTDIR}${CMAKE_INSTALL_PREFIX}/share/doc/qorpoly/docs/*.md")
    foreach(document ${documents})
      file(READ ${document} text)
      string(REGEX REPLACE "\\(\\.\\./(PublicInterfaces|platform)/[^)]*/" "(../../../../include/qorpoly/" text "${text}")
      file(WRITE ${document} "${text}")
    endforeach()
  ]])
endif()
