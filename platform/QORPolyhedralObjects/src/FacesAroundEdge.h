#pragma once

#include <span>
#include <utility>
#include <vector>

#include "QORPolyEdge.h"

namespace Poly::Bodies {

/// Pairs uses of an edge, given by their numbers, that go on in each other: those of one sheet. Two faces
/// that have the same material between them, by the direction of their normals, come first. What is left is
/// paired in the order around the edge. Without triangles on the edge the order of the numbers counts.
std::vector<std::pair<int, int>> PairAroundEdge(const QORPolyEdge& edge, std::span<const int> uses);

}  // namespace Poly::Bodies
