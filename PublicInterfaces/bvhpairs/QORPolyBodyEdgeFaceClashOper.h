#pragma once

#include <vector>

#include "QORMathTransformation.h"
#include "QORResult.h"

class QORBVHNodeConst;

/// Finds where the curve of an edge crosses the triangles of a face. Bars that lie in the plane of a triangle
/// do not cross it.
class QOR_EXPORT QORPolyBodyEdgeFaceClashOper {
 public:
  /// Where the tree of edges is put, and the tree of faces; null: as they are. The relative placement follows
  /// from the two and is not read.
  QORPolyBodyEdgeFaceClashOper(const QORMathTransformation* placeEdge,
                               const QORMathTransformation* placeFaces,
                               const QORMathTransformation* relative = nullptr);

  /// Appends three coordinates and two indices for each bar of the edge and each triangle of the face that
  /// meet, in the order of these two: the bar, which starts at the curve's vertex of that number, and the
  /// triangle. `edge` and `face` are the nodes of these cells or nodes below them. The ends of an open curve
  /// do not count with `excludeExtremities`. E_INVALIDARG for other nodes and when a coordinate is not
  /// finite. `swap` says which way the relative placement points, so it changes nothing.
  HRESULT ClashEdgeAgainstFace(const QORBVHNodeConst& edge, const QORBVHNodeConst& face,
                               std::vector<double>& points, std::vector<int>& indices, bool swap = false,
                               bool excludeExtremities = false) const;

 private:
  QORMathTransformation _placeEdge, _placeFaces;
};
