# The program `bodyboolean` as its users meet it: what it prints, how it leaves, and which files it writes.
file(REMOVE_RECURSE ${WORK})
file(WRITE ${WORK}/corner.off "OFF\n4 4 0\n0 0 0\n6 0 0\n0 6 0\n0 0 6\n3 0 2 1\n3 0 1 3\n3 1 2 3\n3 2 0 3\n")
file(WRITE ${WORK}/open.obj "v 0 0 0\nv 6 0 0\nv 0 6 0\nv 0 0 6\nf 1 3 2\nf 1 2 4\nf 2 3 4\n")

function(expect faces volume)
  execute_process(COMMAND ${PROGRAM} ${ARGN} WORKING_DIRECTORY ${WORK} RESULT_VARIABLE code OUTPUT_VARIABLE out)
  if(NOT code EQUAL 0 OR NOT out MATCHES "^${faces} faces[^\n]*\ntriangles [0-9]+ volume ${volume} area [0-9.]+ seconds [0-9.]+\n$")
    message(SEND_ERROR "${ARGN}: left with ${code} and printed '${out}'")
  endif()
endfunction()

function(expect_refusal reason)
  execute_process(COMMAND ${PROGRAM} ${ARGN} never.obj WORKING_DIRECTORY ${WORK} RESULT_VARIABLE code
                  OUTPUT_VARIABLE out ERROR_VARIABLE complaint)
  if(NOT code EQUAL 1 OR out OR NOT complaint MATCHES "${reason}" OR EXISTS ${WORK}/never.obj)
    message(SEND_ERROR "${ARGN}: left with ${code} and printed '${out}${complaint}'")
  endif()
endfunction()

# The corner lies inside the block. Each result is read again, the empty one too.
expect(10 63964 ${DATA}/block.obj difference corner.off hollow.off)
expect(0 0 hollow.off intersection corner.off empty.obj)
expect(4 36 empty.obj union corner.off corner.obj)
expect(6 64000 hollow.off union corner.obj --level 32767)

# A copy that is off by a hair is the same body, in passes and in one run.
file(WRITE ${WORK}/near.off "OFF\n4 4 0\n0.0002 0 0\n6 0.0003 0\n0 6 -0.0001\n0 0 6.0002\n3 0 2 1\n3 0 1 3\n3 1 2 3\n3 2 0 3\n")
expect(0 0 corner.off difference near.off --tolerance 0.001)
expect(4 36 corner.off union near.off --tolerance 0.001 --level 0)

# Whether there is an overlay is chosen once in the life of a process.
set(ENV{SwitchOffQORPolyBodyOverlay} 1)
expect(10 63964 ${DATA}/block.obj difference corner.off)
unset(ENV{SwitchOffQORPolyBodyOverlay})

expect_refusal("open.obj is not closed" corner.off union open.obj)
expect_refusal("unknown operation" corner.off symmetric corner.off)
expect_refusal("above 0" corner.off union corner.off --tolerance 0)
expect_refusal("whole number" corner.off union corner.off --level 1.5)
