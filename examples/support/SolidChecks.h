#pragma once

#include <functional>

#include "MeshFile.h"

// Questions that tell whether a solid is what one would expect of the mesh that it was made from.

/// Returns true if triangles cross, or are closer than the clearance although they share no corner.
bool MeetsItself(const Mesh& mesh, double clearance = 0);

/// Returns true if the volumes differ by no more than a surface that moves by a few tolerances explains.
bool HasSameVolume(const Mesh& solid, const Mesh& other, double tolerance);

/// Returns true if lids that the solid has at holes of the mesh seem to lie on each other within the
/// distance. Each hole of a flat face gets a lid of its own. So where a bore ends in a face that is missing,
/// two lids that differ by rounding only make a film that closes the bore.
bool MayHaveFilms(const Mesh& solid, const Mesh& mesh, double distance);

/// Throws std::runtime_error if the volume is wrong because of gaps that are wider than the tolerance, and
/// names a tolerance that closes them. The pieces of a mesh with gaps enclose too little when each has lids
/// of its own, or too much where these close a bore. `heal` makes a solid of the mesh without the gaps.
void CheckGaps(const Mesh& mesh, double tolerance, const Mesh& solid,
               const std::function<Mesh(const Mesh&)>& heal);
