# Installs the library into a folder of its own, then builds and runs the client against it.
set(work ${BUILD}/install-test)
file(REMOVE_RECURSE ${work})
function(run)
  execute_process(COMMAND ${ARGN} RESULT_VARIABLE code)
  if(code)
    message(FATAL_ERROR "failed: ${ARGN}")
  endif()
endfunction()
run(${CMAKE_COMMAND} --install ${BUILD} --prefix ${work}/prefix)
run(${CMAKE_COMMAND} -G Ninja -S ${SOURCE} -B ${work}/build -DCMAKE_PREFIX_PATH=${work}/prefix
    -DCMAKE_CXX_COMPILER=${COMPILER} "-DCMAKE_CXX_FLAGS=${FLAGS}")
run(${CMAKE_COMMAND} --build ${work}/build)
run(${work}/build/client)

# The same without CMake, as the README says.
set(ENV{PKG_CONFIG_PATH} ${work}/prefix/lib/pkgconfig)
run(sh -c "${COMPILER} -std=c++20 ${FLAGS} ${SOURCE}/client.cpp $(pkg-config --cflags --libs qorpoly) -o ${work}/plain")
run(${work}/plain)

# The examples come along. One of them tells whether their build works.
run(${CMAKE_COMMAND} -G Ninja -S ${work}/prefix/share/doc/qorpoly/examples -B ${work}/examples
    -DCMAKE_PREFIX_PATH=${work}/prefix -DCMAKE_CXX_COMPILER=${COMPILER} "-DCMAKE_CXX_FLAGS=${FLAGS}")
run(${CMAKE_COMMAND} --build ${work}/examples --target measure)

# So do the documents, and what they link to.
set(doc ${work}/prefix/share/doc/qorpoly)
file(GLOB documents ${doc}/*.md ${doc}/docs/*.md)
foreach(document ${documents})
  get_filename_component(folder ${document} DIRECTORY)
  file(READ ${document} text)
  string(REGEX MATCHALL "\\([^][() #:`]+\\.(md|h|cpp|png)" links "${text}")
  foreach(link ${links})
    string(SUBSTRING ${link} 1 -1 link)
    if(NOT EXISTS ${folder}/${link})
      message(FATAL_ERROR "${document} links to ${link}")
    endif()
  endforeach()
endforeach()

# Only configured: building it would compile the whole library once more.
run(${CMAKE_COMMAND} -G Ninja -S ${SOURCE}/subproject -B ${work}/subproject -DCMAKE_CXX_COMPILER=${COMPILER})

# Two copies of the standard library's templates, ours and the client's, must not meet in the loader.
execute_process(COMMAND nm --dynamic --defined-only ${work}/prefix/lib/libqorpoly.so OUTPUT_VARIABLE symbols
                COMMAND_ERROR_IS_FATAL ANY)
string(REGEX MATCH " _Z(T[VIS]|GV)?Z?N?K?(St|3tbb|5Eigen|8nlohmann)[^\n]*" foreign "${symbols}")
if(foreign)
  message(FATAL_ERROR "the library exports${foreign}")
endif()
