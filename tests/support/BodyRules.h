#pragma once

#include <string>

#include "Bodies.h"

/// Bodies of many faces, and the rules that edits must keep.
namespace test {

/// For `MakeBody`: so many faces, grown at random over the triangles.
std::vector<int> RandomFaces(const Soup& soup, int count, Random& random);

/// A ball whose main face meets itself along a meridian. Without caps that seam runs from pole to pole, and
/// both of its sides share its tips; with them it joins two edges that are loops. The first coordinate of the
/// face's UV layer runs from 0 on one side of the seam to 1 on the other.
zul::SharedPtr<QORPolyBody> MakeBallWithSeam(int meridians, int parallels, bool caps);

/// Empty when lines, points and places agree with each other, and shared points are equal in all faces. Else
/// it names the first thing that is wrong.
std::string FindBrokenRule(const QORPolyBody& body);

/// The same for the surface of a solid: by its positions it also has to be closed and manifold with that
/// Euler number, and its faces have to be bounded by edges.
std::string FindBrokenRuleOfSolid(const QORPolyBody& body, int eulerNumber);

}  // namespace test
