#pragma once

#include "GeodesicPath.h"

/// Pulls a way tight until it is locally shortest: within the triangles that it crosses it is straight when
/// they are laid out flat, and it only bends at vertices around which neither side is shorter.
///
/// It passes a vertex beside it when the angle on that side is below `angularLimit`, just under pi. The end
/// points stay. Gives the length.
double RefineToLESP(GeodesicPath& path, double angularLimit);
