# One line for each example: what it is run with.
set(data ${PROJECT_SOURCE_DIR}/examples/data)
add_test(NAME example_boolean COMMAND ${CMAKE_COMMAND} -DPROGRAM=$<TARGET_FILE:example_boolean> -DDATA=${data}
                                      -DWORK=${PROJECT_BINARY_DIR}/boolean -P ${PROJECT_SOURCE_DIR}/tests/examples/boolean.cmake)
add_test(NAME example_measure COMMAND example_measure ${data}/block.obj ${data}/ball.off)
set_tests_properties(example_measure PROPERTIES PASS_REGULAR_EXPRESSION "volume 64000 mm3.*\n0 mm apart")
add_test(NAME example_measure_inside COMMAND example_measure ${data}/block.obj ${data}/nut.obj)
set_tests_properties(example_measure_inside PROPERTIES PASS_REGULAR_EXPRESSION "nut.obj lies inside .*block.obj, 16 mm below")
# What the plate and its pin share counts once: 30 x 30 x 4 and 6 x 6 x 36 mm3.
add_test(NAME example_measure_overlap COMMAND example_measure ${data}/bolt.obj)
set_tests_properties(example_measure_overlap PROPERTIES PASS_REGULAR_EXPRESSION "volume 4896 mm3")
add_test(NAME example_section COMMAND example_section ${data}/block.obj 0 0 0 1 1 1 ${PROJECT_BINARY_DIR}/section.svg)
set_tests_properties(example_section PROPERTIES PASS_REGULAR_EXPRESSION "9 lines, 9 points")
# But for its last digits, the plane runs along a face.
add_test(NAME example_section_foot COMMAND example_section ${data}/block.obj 0 0 -20 1e-8 1e-8 1 ${PROJECT_BINARY_DIR}/foot.svg)
set_tests_properties(example_section_foot PROPERTIES PASS_REGULAR_EXPRESSION "^4 lines, 4 points")
add_test(NAME example_clash COMMAND example_clash ${data}/block.obj ${data}/block.obj 1 1 1)
set_tests_properties(example_clash PROPERTIES PASS_REGULAR_EXPRESSION "closed curve of 234 mm")
# One of two pieces lies inside a cube that lacks a triangle.
add_test(NAME example_clash_inside COMMAND example_clash ${data}/ajar.obj ${data}/pieces.obj)
set_tests_properties(example_clash_inside PROPERTIES PASS_REGULAR_EXPRESSION "one lies inside the other")
# Rounding leaves a gap between blocks that stand side by side.
add_test(NAME example_clash_beside COMMAND example_clash ${data}/block.obj ${data}/block.obj 40.00000000000001 0 0)
set_tests_properties(example_clash_beside PROPERTIES PASS_REGULAR_EXPRESSION "^no clash")
add_test(NAME example_inspect COMMAND example_inspect ${data}/block.obj)
set_tests_properties(example_inspect PROPERTIES PASS_REGULAR_EXPRESSION "40 x 40 x 40 mm.*closed: yes.*valid shape: yes.*conversion: yes")
# Smooth regions of a bumpy surface have ragged borders, which are no folds.
add_test(NAME example_inspect_relief COMMAND example_inspect ${data}/relief.obj)
set_tests_properties(example_inspect_relief PROPERTIES PASS_REGULAR_EXPRESSION "free of folds: yes.*valid shape: yes")
# Lacks a triangle.
add_test(NAME example_inspect_open COMMAND example_inspect ${data}/ajar.obj)
set_tests_properties(example_inspect_open PROPERTIES PASS_REGULAR_EXPRESSION "closed: no.*3 sides")
add_test(NAME example_selfcheck COMMAND example_selfcheck ${data}/ball.off ${data}/crossing.off)
set_tests_properties(example_selfcheck PROPERTIES PASS_REGULAR_EXPRESSION "along a curve of 3 points")
add_test(NAME example_selfcheck_near COMMAND example_selfcheck ${data}/near.obj)
set_tests_properties(example_selfcheck_near PROPERTIES PASS_REGULAR_EXPRESSION "near.obj: clean")
add_test(NAME example_routing COMMAND example_routing ${PROJECT_BINARY_DIR}/routing.svg)
set_tests_properties(example_routing PROPERTIES PASS_REGULAR_EXPRESSION "16 connectors")
add_test(NAME example_rays COMMAND example_rays ${data}/block.obj 0 1 2 1 0 0)
set_tests_properties(example_rays PROPERTIES PASS_REGULAR_EXPRESSION "starts inside.*out at .20, 1, 2.")
# Far smaller than the default resolution.
add_test(NAME example_rays_tiny COMMAND example_rays ${data}/grain.obj -1e-4 0 0 1 0 0)
set_tests_properties(example_rays_tiny PROPERTIES PASS_REGULAR_EXPRESSION "in  at .-5e-05, 0, 0.*out at .5e-05, 0, 0.")
# Through two corners, of three faces each, which count once.
add_test(NAME example_rays_corners COMMAND example_rays ${data}/block.obj -50 -50 -50 1 1 1)
set_tests_properties(example_rays_corners PROPERTIES PASS_REGULAR_EXPRESSION "outside\nin  at .-20, [^\n]*\nout at .20, 20, 20.[^\n]*\nseconds")
# Out through a saddle, where two of six triangles face the ray.
add_test(NAME example_rays_saddle COMMAND example_rays ${data}/relief.obj 13 5 -2.75 -3 -1 1)
set_tests_properties(example_rays_saddle PROPERTIES PASS_REGULAR_EXPRESSION "outside\nin  at .2, [^\n]*\nout at .1, 1, 1.25.[^\n]*\nseconds")
# Across the gap that rounding has left between two boxes.
add_test(NAME example_rays_flush COMMAND example_rays ${data}/flush.obj -3 1 4 0.4 -0.1 -0.4)
set_tests_properties(example_rays_flush PROPERTIES PASS_REGULAR_EXPRESSION "outside\nin  at [^\n]*\nout at .-0.8074[^\n]*\nseconds")
add_test(NAME example_rays_sheet COMMAND example_rays ${data}/bothsides.obj 4 1 -5 0 0 1)
set_tests_properties(example_rays_sheet PROPERTIES PASS_REGULAR_EXPRESSION "starts outside.*out at .4, 1, 0.")
add_test(NAME example_planning COMMAND example_planning ${PROJECT_BINARY_DIR}/planning.svg)
set_tests_properties(example_planning PROPERTIES PASS_REGULAR_EXPRESSION "moves:")
add_test(NAME example_faces COMMAND example_faces ${data}/block.obj ${data}/knob.off)
set_tests_properties(example_faces PROPERTIES PASS_REGULAR_EXPRESSION "6 faces, 12 edges and 8 vertices.*sphere of radius 13 mm")
# The block parts each side of the pin in two, and both halves keep its name.
add_test(NAME example_drill COMMAND example_drill ${data}/block.obj ${data}/bolt.obj)
set_tests_properties(example_drill PROPERTIES PASS_REGULAR_EXPRESSION "part 1: 1564 mm2.*tool 7: 108 mm2.*tool 7: 108 mm2")
add_test(NAME example_deviation COMMAND example_deviation ${data}/ball.off ${data}/block.obj ${PROJECT_BINARY_DIR}/deviation.ply)
set_tests_properties(example_deviation PROPERTIES PASS_REGULAR_EXPRESSION "deviation -10.66 to 25 mm")
# Outside a model that is inside out.
add_test(NAME example_deviation_inward COMMAND example_deviation ${data}/ajar.obj ${data}/inward.obj ${PROJECT_BINARY_DIR}/inward.ply)
set_tests_properties(example_deviation_inward PROPERTIES PASS_REGULAR_EXPRESSION "deviation 10 to 20.7846 mm")
# From the middle of a pin that runs through a plate to its edge at the plate's surface.
add_test(NAME example_deviation_overlap COMMAND example_deviation ${data}/grain.obj ${data}/bolt.obj ${PROJECT_BINARY_DIR}/overlap.ply)
set_tests_properties(example_deviation_overlap PROPERTIES PASS_REGULAR_EXPRESSION "deviation -3.605[0-9]* to -3.605")
# The same pin and plate, but for a far point that no triangle uses.
add_test(NAME example_deviation_stray COMMAND example_deviation ${data}/stray.obj ${data}/bolt.obj ${PROJECT_BINARY_DIR}/stray.ply)
set_tests_properties(example_deviation_stray PROPERTIES PASS_REGULAR_EXPRESSION "3 points, deviation 5 to 5 mm")
add_test(NAME example_geodesic COMMAND example_geodesic ${data}/block.obj -20 -20 -20 20 20 20)
set_tests_properties(example_geodesic PROPERTIES PASS_REGULAR_EXPRESSION "# 89.4427 mm")
# From the plate's edge to the foot of the pin, which has no vertex in common with it.
add_test(NAME example_geodesic_overlap COMMAND example_geodesic ${data}/bolt.obj 15 -15 2 3 3 20)
set_tests_properties(example_geodesic_overlap PROPERTIES PASS_REGULAR_EXPRESSION "# 35.9442 mm")
add_test(NAME example_remesh COMMAND example_remesh ${data}/block.obj ${PROJECT_BINARY_DIR}/remesh.obj 5)
set_tests_properties(example_remesh PROPERTIES PASS_REGULAR_EXPRESSION "triangles [0-9][0-9][0-9][0-9] volume 64000 area 9600")
# Refining alone gives 968 triangles, many of them thin, between the short sides of its curves.
add_test(NAME example_remesh_curved COMMAND example_remesh ${data}/knob.off ${PROJECT_BINARY_DIR}/remeshed_knob.obj 10)
set_tests_properties(example_remesh_curved PROPERTIES PASS_REGULAR_EXPRESSION "triangles 5[0-9][0-9] volume 187")
# The round wall is as high as the length. The surface has room for a dozen even triangles with such sides.
add_test(NAME example_remesh_round_wall COMMAND example_remesh ${data}/stud.obj ${PROJECT_BINARY_DIR}/remeshed_stud.obj 3)
set_tests_properties(example_remesh_round_wall PROPERTIES PASS_REGULAR_EXPRESSION "triangles [0-9][0-9] volume")
# Triangles that ended at the border of the strip would be 34 more, and all of these thin.
add_test(NAME example_remesh_strip COMMAND example_remesh ${data}/rim.obj ${PROJECT_BINARY_DIR}/remeshed_rim.obj 12)
set_tests_properties(example_remesh_strip PROPERTIES PASS_REGULAR_EXPRESSION "triangles 2[01][0-9] volume 199")
# A bent sheet is thinner than its two sides would move: it would end up with a volume of 21.
add_test(NAME example_remesh_thin COMMAND example_remesh ${data}/bent.obj ${PROJECT_BINARY_DIR}/remeshed_sheet.obj 20)
set_tests_properties(example_remesh_thin PROPERTIES PASS_REGULAR_EXPRESSION "volume 14.99")
# The volume of the block hides that of the sheet, whose sides would cross and enclose 4 mm3 more.
add_test(NAME example_remesh_thin_beside_thick COMMAND example_remesh ${data}/fin.obj ${PROJECT_BINARY_DIR}/remeshed_fin.obj 20)
set_tests_properties(example_remesh_thin_beside_thick PROPERTIES PASS_REGULAR_EXPRESSION "volume 64007")
# However long the sides may be, the ball keeps nineteen twentieths of its 63,923 mm3.
add_test(NAME example_remesh_long COMMAND example_remesh ${data}/ball.off ${PROJECT_BINARY_DIR}/remeshed_ball.obj 10000)
set_tests_properties(example_remesh_long PROPERTIES PASS_REGULAR_EXPRESSION "volume 6[123][0-9][0-9][0-9]")
add_test(NAME example_fillholes COMMAND example_fillholes ${data}/cup.obj ${PROJECT_BINARY_DIR}/closed.obj)
set_tests_properties(example_fillholes PROPERTIES PASS_REGULAR_EXPRESSION "2 holes, 0 stay open.*triangles 16 volume 1036 ")
add_test(NAME example_bodyboolean COMMAND ${CMAKE_COMMAND} -DPROGRAM=$<TARGET_FILE:example_bodyboolean> -DDATA=${data}
                                          -DWORK=${PROJECT_BINARY_DIR}/bodyboolean -P ${PROJECT_SOURCE_DIR}/tests/examples/bodyboolean.cmake)
# The patch has to bulge: a flat lid would give less than 3,600 mm3.
add_test(NAME example_fillholes_curved COMMAND example_fillholes ${data}/bowl.obj ${PROJECT_BINARY_DIR}/ball.obj)
set_tests_properties(example_fillholes_curved PROPERTIES PASS_REGULAR_EXPRESSION "0 stay open.*volume 3[789]")
# The ring has 8,290 mm2; a patch that grows out of the crack as a fin adds thousands.
add_test(NAME example_fillholes_crack COMMAND example_fillholes ${data}/cracked.obj ${PROJECT_BINARY_DIR}/ring.obj)
set_tests_properties(example_fillholes_crack PROPERTIES PASS_REGULAR_EXPRESSION "0 stay open.*area 8[234][0-9][0-9]")
# A plate with a square bore that lacks three of its four walls.
add_test(NAME example_fillholes_corners COMMAND example_fillholes ${data}/slot.obj ${PROJECT_BINARY_DIR}/plate.obj)
set_tests_properties(example_fillholes_corners PROPERTIES PASS_REGULAR_EXPRESSION "0 stay open.*volume 8 area 32 ")
# The same, with so many points on the walls that the rim has 62. Taut walls cut the bore's corners a little.
add_test(NAME example_fillholes_channel COMMAND example_fillholes ${data}/channel.obj ${PROJECT_BINARY_DIR}/channel.obj)
set_tests_properties(example_fillholes_channel PROPERTIES PASS_REGULAR_EXPRESSION "0 stay open.*volume 16[89]")
# A flat face between leaning walls, and no dome.
add_test(NAME example_fillholes_roof COMMAND example_fillholes ${data}/roof.obj ${PROJECT_BINARY_DIR}/roof.obj)
set_tests_properties(example_fillholes_roof PROPERTIES PASS_REGULAR_EXPRESSION "0 stay open.*volume 20.78")
add_test(NAME example_fillholes_cone COMMAND example_fillholes ${data}/cone.obj ${PROJECT_BINARY_DIR}/cone.obj)
set_tests_properties(example_fillholes_cone PROPERTIES PASS_REGULAR_EXPRESSION "0 stay open.*volume 453[56]")
# Two tubes in each other lack all ends: four rims in one plane, and faces between the first two and the last two of them.
add_test(NAME example_fillholes_tubes COMMAND example_fillholes ${data}/tubes.obj ${PROJECT_BINARY_DIR}/tubes.obj)
set_tests_properties(example_fillholes_tubes PROPERTIES PASS_REGULAR_EXPRESSION "0 stay open.*volume 1140 area 1456 ")
# A hexagonal nut lacks the walls of its bore, which lids would close.
add_test(NAME example_fillholes_nut COMMAND example_fillholes ${data}/nut.obj ${PROJECT_BINARY_DIR}/nut.obj)
set_tests_properties(example_fillholes_nut PROPERTIES PASS_REGULAR_EXPRESSION "0 stay open.*volume 62.35")
add_test(NAME example_fillholes_window COMMAND example_fillholes ${data}/window.obj ${PROJECT_BINARY_DIR}/window.obj)
set_tests_properties(example_fillholes_window PROPERTIES PASS_REGULAR_EXPRESSION "0 stay open.*volume 252 area 336 ")
# The patch of least area is a slope: 1,595 mm3.
add_test(NAME example_fillholes_stair COMMAND example_fillholes ${data}/stair.obj ${PROJECT_BINARY_DIR}/stair.obj)
set_tests_properties(example_fillholes_stair PROPERTIES PASS_REGULAR_EXPRESSION "0 stay open.*volume 1160 area 832 ")
add_test(NAME example_fillholes_nick COMMAND example_fillholes ${data}/nick.obj ${PROJECT_BINARY_DIR}/nick.obj)
set_tests_properties(example_fillholes_nick PROPERTIES PASS_REGULAR_EXPRESSION "0 stay open.*volume 11520 area 4368 ")
add_test(NAME example_fillholes_angle COMMAND example_fillholes ${data}/angle.obj ${PROJECT_BINARY_DIR}/angle.obj)
set_tests_properties(example_fillholes_angle PROPERTIES PASS_REGULAR_EXPRESSION "0 stay open.*volume 5760 area 4392 ")
add_test(NAME example_fillholes_leg COMMAND example_fillholes ${data}/leg.obj ${PROJECT_BINARY_DIR}/leg.obj)
set_tests_properties(example_fillholes_leg PROPERTIES PASS_REGULAR_EXPRESSION "0 stay open.*volume 5760 area 4392 ")
# Their rims do not tell how far the corner reached, nor what was in the plate.
add_test(NAME example_fillholes_corner COMMAND example_fillholes ${data}/corner.obj ${PROJECT_BINARY_DIR}/corner.obj)
set_tests_properties(example_fillholes_corner PROPERTIES PASS_REGULAR_EXPRESSION "1 stay open")
add_test(NAME example_fillholes_sink COMMAND example_fillholes ${data}/sink.obj ${PROJECT_BINARY_DIR}/sink.obj)
set_tests_properties(example_fillholes_sink PROPERTIES PASS_REGULAR_EXPRESSION "2 stay open")
# The missing walls of the pin cannot but cross the plate.
add_test(NAME example_fillholes_pin COMMAND example_fillholes ${data}/pin.obj ${PROJECT_BINARY_DIR}/pin.obj)
set_tests_properties(example_fillholes_pin PROPERTIES PASS_REGULAR_EXPRESSION "0 stay open.*volume 60 area 152 ")
# The missing triangle cannot but cross the spike.
add_test(NAME example_fillholes_pierced COMMAND example_fillholes ${data}/pierced.obj ${PROJECT_BINARY_DIR}/pierced.obj)
set_tests_properties(example_fillholes_pierced PROPERTIES PASS_REGULAR_EXPRESSION "0 stay open.*volume 1004 ")
add_test(NAME example_offset COMMAND example_offset ${data}/block.obj ${PROJECT_BINARY_DIR}/offset.obj -5 0.1)
set_tests_properties(example_offset PROPERTIES PASS_REGULAR_EXPRESSION "volume 27000 area 5400")
# Two boxes on each other are one solid, and as such thick enough.
add_test(NAME example_offset_stack COMMAND example_offset ${data}/stack.obj ${PROJECT_BINARY_DIR}/stack.obj -1 0.1)
set_tests_properties(example_offset_stack PROPERTIES PASS_REGULAR_EXPRESSION "volume 48 area 92 ")
# Sharp bends alone would give 13,952 mm3 and round ones in the hollows 12 more; faces that move by a tenth too much take 50 away.
add_test(NAME example_offset_faces COMMAND example_offset ${data}/knob.off ${PROJECT_BINARY_DIR}/knob.off -1 0.01)
set_tests_properties(example_offset_faces PROPERTIES PASS_REGULAR_EXPRESSION "volume 139[56][0-9]\\.")
# A ball of 10 mm without its top has 1,033 mm2: half a millimetre on it takes 1.051 times half of that, 543 mm3.
add_test(NAME example_offset_open COMMAND example_offset ${data}/bowl.obj ${PROJECT_BINARY_DIR}/thick.obj 0.5 0.1)
set_tests_properties(example_offset_open PROPERTIES PASS_REGULAR_EXPRESSION "got the thickness.*volume 54[0-9]")
# 42 x 42 x 301 mm less 40 x 40 x 300 mm.
add_test(NAME example_offset_bin COMMAND example_offset ${data}/bin.obj ${PROJECT_BINARY_DIR}/bin.obj 1 0.1)
set_tests_properties(example_offset_bin PROPERTIES PASS_REGULAR_EXPRESSION "got the thickness.*volume 50964 ")
# Half a millimetre under a plate of 81 mm2, and a little around the speck.
add_test(NAME example_offset_speck COMMAND example_offset ${data}/speck.obj ${PROJECT_BINARY_DIR}/plate.obj -0.5 0.1)
set_tests_properties(example_offset_speck PROPERTIES PASS_REGULAR_EXPRESSION "volume 4[01]\\.")
# A cube that lacks a triangle is no open surface.
add_test(NAME example_offset_ajar COMMAND example_offset ${data}/ajar.obj ${PROJECT_BINARY_DIR}/hollow.obj 0.5 0.1)
set_tests_properties(example_offset_ajar PROPERTIES PASS_REGULAR_EXPRESSION "^offset: the surface has gaps")
# Nor is a plate that lacks a narrow side, and more than that of its top.
add_test(NAME example_offset_gaps COMMAND example_offset ${data}/gaps.obj ${PROJECT_BINARY_DIR}/hollow.obj 0.5 0.1)
set_tests_properties(example_offset_gaps PROPERTIES PASS_REGULAR_EXPRESSION "^offset: the surface has gaps")
add_test(NAME example_decimate COMMAND example_decimate ${data}/ball.off ${PROJECT_BINARY_DIR}/decimate.obj 0.25)
set_tests_properties(example_decimate PROPERTIES PASS_REGULAR_EXPRESSION "triangles 128 volume")
# A block cannot do with fewer than it has.
add_test(NAME example_decimate_block COMMAND example_decimate ${data}/block.obj ${PROJECT_BINARY_DIR}/decimated.obj 0.5)
set_tests_properties(example_decimate_block PROPERTIES PASS_REGULAR_EXPRESSION "ruin the shape.*triangles 12 volume 64000 ")
# Nor can a fork with thin tines, whose faces are sewn before.
add_test(NAME example_decimate_fork COMMAND example_decimate ${data}/fork.obj ${PROJECT_BINARY_DIR}/fork.obj 0.5)
set_tests_properties(example_decimate_fork PROPERTIES PASS_REGULAR_EXPRESSION "ruin the shape.*triangles 28 volume 39.9999")
add_test(NAME example_stitch COMMAND example_stitch ${data}/loose.obj ${PROJECT_BINARY_DIR}/stitch.obj 0.1)
set_tests_properties(example_stitch PROPERTIES PASS_REGULAR_EXPRESSION "triangles 6 volume 16[67]")
# A cube and a tetrahedron that lack a face each.
add_test(NAME example_stitch_open COMMAND example_stitch ${data}/cup.obj ${PROJECT_BINARY_DIR}/open.obj 0.1)
set_tests_properties(example_stitch_open PROPERTIES PASS_REGULAR_EXPRESSION "^7 sides of triangles stay free")
add_test(NAME example_interfere COMMAND example_interfere --depth --clearance 1 ${data}/block.obj ${data}/ball.off ${data}/block.obj)
set_tests_properties(example_interfere PROPERTIES PASS_REGULAR_EXPRESSION "^1 2 clash [^\n]* deep: [^\n]*block.obj, [^\n]*ball.off\n1 3 clash[^\n]*\n2 3 clash[^\n]*\nseconds")
add_test(NAME example_interfere_inside COMMAND example_interfere ${data}/ajar.obj ${data}/pieces.obj)
set_tests_properties(example_interfere_inside PROPERTIES PASS_REGULAR_EXPRESSION "^1 2 clash")
# One stands on the other, but their points are rounded.
add_test(NAME example_interfere_standing COMMAND example_interfere ${data}/table.obj ${data}/crate.obj)
set_tests_properties(example_interfere_standing PROPERTIES PASS_REGULAR_EXPRESSION "^1 2 contact")
add_test(NAME example_contacts COMMAND example_contacts ${data}/block.obj ${data}/ball.off ${data}/brick.obj)
set_tests_properties(example_contacts PROPERTIES PASS_REGULAR_EXPRESSION "^1 3 area 400\nseconds")
# The files have moved both by more than the resolution.
add_test(NAME example_contacts_rounded COMMAND example_contacts ${data}/floor.obj ${data}/pillar.obj)
set_tests_properties(example_contacts_rounded PROPERTIES PASS_REGULAR_EXPRESSION "^1 2 area 60000[01]")
add_test(NAME example_heal COMMAND example_heal ${data}/loose.obj ${PROJECT_BINARY_DIR}/heal.obj 0.1)
set_tests_properties(example_heal PROPERTIES PASS_REGULAR_EXPRESSION "1 volumes.*volume 16[67]")
# Both pieces lack a side, which is no gap; with a large tolerance the smaller one must not vanish.
add_test(NAME example_heal_detail COMMAND example_heal ${data}/cup.obj ${PROJECT_BINARY_DIR}/healed.obj 5)
set_tests_properties(example_heal_detail PROPERTIES PASS_REGULAR_EXPRESSION "volume 1036 ")
# In a slanted pose, sides that lie in one plane differ by rounding; no wall may remain there.
add_test(NAME example_heal_flush COMMAND example_heal ${data}/flush.obj ${PROJECT_BINARY_DIR}/flush.obj 0)
set_tests_properties(example_heal_flush PROPERTIES PASS_REGULAR_EXPRESSION "volume 1(7|6.99999).* area 5(8|7.99999)")
# Where rounding makes the solid meet itself, nothing is missing, and the program must not say so.
add_test(NAME example_heal_twisted COMMAND example_heal ${data}/twisted.obj ${PROJECT_BINARY_DIR}/twisted.obj 0)
set_tests_properties(example_heal_twisted PROPERTIES PASS_REGULAR_EXPRESSION "^1 volumes and [0-9]+ faces\ntriangles [0-9]+ volume 19.65981")
# The lids over the outline of the missing face and over the bore lie on each other but for rounding.
add_test(NAME example_heal_uncapped COMMAND example_heal ${data}/uncapped.obj ${PROJECT_BINARY_DIR}/uncapped.obj 0)
set_tests_properties(example_heal_uncapped PROPERTIES PASS_REGULAR_EXPRESSION "1 volumes.* volume 1146.[0-9]* area 946.")
# The lids over the gaps at its ends must not close the bore.
add_test(NAME example_heal_bored COMMAND example_heal ${data}/bored.obj ${PROJECT_BINARY_DIR}/bored.obj 0)
set_tests_properties(example_heal_bored PROPERTIES PASS_REGULAR_EXPRESSION "volume 531.16")
# The six sides of a box lie a little apart.
add_test(NAME example_heal_gaps COMMAND example_heal ${data}/sides.obj ${PROJECT_BINARY_DIR}/gaps.obj 0)
set_tests_properties(example_heal_gaps PROPERTIES PASS_REGULAR_EXPRESSION "^heal: gaps are wider than the tolerance: 0.003")
add_test(NAME example_heal_sewn COMMAND example_heal ${data}/sides.obj ${PROJECT_BINARY_DIR}/box.obj 0.01)
set_tests_properties(example_heal_sewn PROPERTIES PASS_REGULAR_EXPRESSION "volume (999|1000)")
# Blocks that only share corners and sides are all there: 345 mm3.
add_test(NAME example_heal_corners COMMAND example_heal ${data}/corners.obj ${PROJECT_BINARY_DIR}/corners.obj 0)
set_tests_properties(example_heal_corners PROPERTIES PASS_REGULAR_EXPRESSION "volume 34(4.9999|5)")
# A solid that touches others counts also if it is inside out.
add_test(NAME example_heal_tiles COMMAND example_heal ${data}/tiles.obj ${PROJECT_BINARY_DIR}/tiles.obj 0)
set_tests_properties(example_heal_tiles PROPERTIES PASS_REGULAR_EXPRESSION "volume 72 ")
add_test(NAME example_split COMMAND example_split ${data}/block.obj ${PROJECT_BINARY_DIR}/pieces.obj ${data}/slant.obj)
set_tests_properties(example_split PROPERTIES PASS_REGULAR_EXPRESSION "piece 1 volume 32000\npiece 2 volume 32000\ntriangles")
add_test(NAME example_bodyboolean_overlap COMMAND example_bodyboolean ${data}/block.obj difference ${data}/bolt.obj)
set_tests_properties(example_bodyboolean_overlap PROPERTIES PASS_REGULAR_EXPRESSION "volume 59104 ")
# What the two solids share counts once, also if one is inside out and the other has a side twice.
add_test(NAME example_split_overlap COMMAND example_split ${data}/bolt.obj ${PROJECT_BINARY_DIR}/bolts.obj ${data}/slant.obj)
set_tests_properties(example_split_overlap PROPERTIES PASS_REGULAR_EXPRESSION "piece 1 volume 2448\npiece 2 volume 2448\ntriangles")
add_test(NAME example_join COMMAND example_join 0.01 ${PROJECT_BINARY_DIR}/joined.obj ${data}/sides.obj)
set_tests_properties(example_join PROPERTIES PASS_REGULAR_EXPRESSION "6 faces, 12 edges and 8 vertices; 0 edges are free.*volume (999|1000)\\.")
# Each shell is turned outwards by itself.
add_test(NAME example_join_shells COMMAND example_join 0.01 ${PROJECT_BINARY_DIR}/shells.obj ${data}/sides.obj ${data}/inward.obj)
set_tests_properties(example_join_shells PROPERTIES PASS_REGULAR_EXPRESSION "0 edges are free.*volume 128[78]\\.")
add_test(NAME example_assembly COMMAND example_assembly ${data}/block.obj ${data}/peg.obj -80 0 0 120)
set_tests_properties(example_assembly PROPERTIES PASS_REGULAR_EXPRESSION "^1 -?0 -?0 -?0 -?0 1 .*\n1 -?0 -?0 -80 [^\n]*\nseconds")
add_test(NAME example_assembly_standing COMMAND example_assembly ${data}/table.obj ${data}/crate.obj 22 17 29 60)
set_tests_properties(example_assembly_standing PROPERTIES PASS_REGULAR_EXPRESSION " 22 .* 17 .* 29\nseconds")
add_test(NAME example_assembly_slot COMMAND example_assembly ${data}/tslot.obj ${data}/slider.obj 0 0 30 120)
set_tests_properties(example_assembly_slot PROPERTIES PASS_REGULAR_EXPRESSION " 30\nseconds")
# With so little play, only a straight way leads out.
add_test(NAME example_assembly_key COMMAND example_assembly ${data}/tslot.obj ${data}/key.obj 0 0 30 15)
set_tests_properties(example_assembly_key PROPERTIES PASS_REGULAR_EXPRESSION " 30\nseconds")
# A card that lies flat would pass through the wall above it without touching it on the way.
add_test(NAME example_assembly_card COMMAND example_assembly ${data}/case.obj ${data}/card.obj 0 0 30 0.1)
set_tests_properties(example_assembly_card PROPERTIES PASS_REGULAR_EXPRESSION "no way was found in that time")
add_test(NAME example_robot COMMAND example_robot ${PROJECT_BINARY_DIR}/robot.svg)
set_tests_properties(example_robot PROPERTIES PASS_REGULAR_EXPRESSION "moves:")
add_test(NAME example_borders COMMAND example_borders ${data}/ball.off 3 ${PROJECT_BINARY_DIR}/borders.svg)
set_tests_properties(example_borders PROPERTIES PASS_REGULAR_EXPRESSION "after; 2 faces")
add_test(NAME example_borders_block COMMAND example_borders ${data}/block.obj 3 ${PROJECT_BINARY_DIR}/borders_block.svg)
set_tests_properties(example_borders_block PROPERTIES PASS_REGULAR_EXPRESSION "160 after; 2 faces")
# It passes close beside corners of the relief, and starts where it cannot reach the level.
add_test(NAME example_borders_relief COMMAND example_borders ${data}/relief.obj 1.25 ${PROJECT_BINARY_DIR}/borders_relief.svg)
set_tests_properties(example_borders_relief PROPERTIES PASS_REGULAR_EXPRESSION "after; 3 faces")
# The border goes round the open cube and ends on the rim of the open tetrahedron.
add_test(NAME example_borders_open COMMAND example_borders ${data}/cup.obj 5 ${PROJECT_BINARY_DIR}/borders_open.svg)
set_tests_properties(example_borders_open PROPERTIES PASS_REGULAR_EXPRESSION "after; 4 faces")
# The families one after the other, on an open cube and an open tetrahedron.
add_test(NAME example_cradle COMMAND example_cradle ${data}/cup.obj ${PROJECT_BINARY_DIR}/cradle.obj 0.5)
set_tests_properties(example_cradle PROPERTIES PASS_REGULAR_EXPRESSION "clears the part by 0\\.(4[0-9]*|5) mm")
# The lids over the gaps at its ends must not close the bore, which the cradle would fill, too.
add_test(NAME example_cradle_bored COMMAND example_cradle ${data}/bored.obj ${PROJECT_BINARY_DIR}/bored_cradle.obj 0.5)
set_tests_properties(example_cradle_bored PROPERTIES PASS_REGULAR_EXPRESSION "clears the part by 0\\.(4[0-9]*|5) mm")
# A box whose sides lie a little apart: 13 x 13 x 6.5 mm without a hollow of 11 x 11 x 5.5.
add_test(NAME example_cradle_sides COMMAND example_cradle ${data}/sides.obj ${PROJECT_BINARY_DIR}/sides_cradle.obj 0.5)
set_tests_properties(example_cradle_sides PROPERTIES PASS_REGULAR_EXPRESSION "the cradle has 433\\.[0-9]* mm3")
# In metres, too, the spike of the part counts: without it, the cradle would have 433 mm3.
add_test(NAME example_cradle_metres COMMAND example_cradle ${data}/spike.obj ${PROJECT_BINARY_DIR}/spike_cradle.obj 0.0005)
set_tests_properties(example_cradle_metres PROPERTIES PASS_REGULAR_EXPRESSION "the cradle has 4\\.80[0-9]*e-07")
