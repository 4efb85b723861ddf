# Most of our sources are short, and reading the headers takes longer than compiling what follows them. So the
# sources of a target are compiled a few at a time: each group is one generated source that includes them. This
# halves the time of a full build. Within a folder, names that belong to one source must differ, then. The preset
# `clang` compiles each source by itself, which shows that it includes what it needs.
#
# CMake's own UNITY_BUILD does the same, but names the sources by absolute paths. Then each checkout has groups of
# its own, and a compiler cache that several share finds nothing at once in them. From CMake 4.0 on, the property
# UNITY_BUILD_RELOCATABLE mends that; once we require that version, this file can go.
set(QOR_SOURCES_IN_GROUP 5)

# qor_group_sources(<target's name> <source>... ) sets <target's name>_sources for the caller.
function(qor_group_sources name)
  set(sources ${ARGN})
  set(result "")
  if(QOR_GROUP_SOURCES)
    list(LENGTH sources left)
    set(group 0)
    while(left GREATER 0)
      list(SUBLIST sources 0 ${QOR_SOURCES_IN_GROUP} members)
      list(REMOVE_ITEM sources ${members})
      list(LENGTH sources left)
      set(text "")
      foreach(member ${members})
        # Relative, so that all checkouts have the same text and share what the compiler cache holds.
        file(RELATIVE_PATH path ${PROJECT_BINARY_DIR}/grouped ${member})
        string(APPEND text "#include \"${path}\"\n")
      endforeach()
      set(file ${PROJECT_BINARY_DIR}/grouped/${name}_${group}.cpp)
      file(CONFIGURE OUTPUT ${file} CONTENT "${text}" @ONLY)
      list(APPEND result ${file})
      math(EXPR group "${group} + 1")
    endwhile()
  else()
    set(result ${sources})
  endif()
  set(${name}_sources ${result} PARENT_SCOPE)
endfunction()
