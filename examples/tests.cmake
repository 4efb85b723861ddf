# One line for each example: what it is run with.
set(data ${CMAKE_SOURCE_DIR}/examples/data)
add_test(NAME example_measure COMMAND example_measure ${data}/block.obj ${data}/ball.off)
add_test(NAME example_section COMMAND example_section ${data}/block.obj 0 0 0 1 1 1 ${CMAKE_BINARY_DIR}/section.svg)
set_tests_properties(example_section PROPERTIES PASS_REGULAR_EXPRESSION "9 lines, 9 points")
add_test(NAME example_clash COMMAND example_clash ${data}/block.obj ${data}/block.obj 1 1 1)
set_tests_properties(example_clash PROPERTIES PASS_REGULAR_EXPRESSION "closed curve of 234 mm")
add_test(NAME example_selfcheck COMMAND example_selfcheck ${data}/ball.off ${data}/crossing.off)
set_tests_properties(example_selfcheck PROPERTIES PASS_REGULAR_EXPRESSION "along a curve of 3 points")
