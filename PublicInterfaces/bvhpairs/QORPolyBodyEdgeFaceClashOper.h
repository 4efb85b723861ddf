#pragma once

#include "QORPolyBodySimpleClashFaceEdgeIterator.h"

class QORBVHNodeConst;
class QORBVHTree;

/// Finds where the curve of an edge crosses the triangles of a body. Bars that lie in the plane of a triangle
/// do not cross it.
class QOR_EXPORT QORPolyBodyEdgeFaceClashOper {
 public:
  struct Crossing : QORPolyBodySimpleClashFaceEdgeIterator::Crossing {
    QORPolyFace* face;
  };

  /// Where the edge is put, and the tree of faces; null: as they are.
  QORPolyBodyEdgeFaceClashOper(const QORMathTransformation* placeEdge,
                               const QORMathTransformation* placeFaces);

  /// Appends a crossing for each bar and triangle that meet, by face, bar and triangle. The ends of an open
  /// curve do not count with `excludeExtremities`. E_INVALIDARG when a coordinate is not finite.
  HRESULT ClashEdgeAgainstFaces(const QORIPolyCurve& edge, const QORBVHTree& faces,
                                std::vector<Crossing>& crossings, bool excludeExtremities = false) const;

 private:
  QORMathTransformation _placeEdge, _placeFaces;
};
