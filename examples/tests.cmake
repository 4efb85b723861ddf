# One line for each example: what it is run with.
set(data ${CMAKE_SOURCE_DIR}/examples/data)
add_test(NAME example_measure COMMAND example_measure ${data}/block.obj ${data}/ball.off)
