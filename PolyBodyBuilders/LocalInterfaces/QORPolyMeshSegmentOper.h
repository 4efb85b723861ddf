#pragma once

#include <span>

#include "PolyDisjointSets.h"
#include "QORIPolyMesh.h"
#include "QORPolySegmentLayer.h"

/// Cuts a mesh into regions of triangles that lie on one plane, sphere, cylinder or cone each; what is left
/// is cut into free forms.
/// Neither the numbers of vertices and triangles nor their order have a say.
class QORPolyMeshSegmentOper {
 public:
  /// Joins the triangles of each region to a subset; `segments`, when given, receives their forms.
  /// Triangles hang together by the `points` of their vertices, of which each has three different ones.
  static void Run(const QORIPolyMesh& mesh, std::span<const int> points, Poly::DisjointSets& partition,
                  QORPolySegmentLayer* segments);
};
