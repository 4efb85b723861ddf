#pragma once

#include "GeodesicPath.h"

/// Pulls a way tight until it is locally shortest: within the triangles that it crosses it is straight when
/// they are laid out flat, and it only bends at vertices around which neither side is shorter.
///
/// A bend by less than pi - `angularLimit` is left. The end points stay.
double RefineToLESP(GeodesicPath& path, double angularLimit);
