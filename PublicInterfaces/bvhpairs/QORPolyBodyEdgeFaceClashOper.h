#pragma once

#include "QORPolyBodySimpleClashFaceEdgeIterator.h"

class QORBVHNodeConst;

/// Finds where the curve of an edge crosses the triangles of a body. Bars that lie in the plane of a triangle
/// do not cross it.
class QOR_EXPORT QORPolyBodyEdgeFaceClashOper {
 public:
  struct Crossing : QORPolyBodySimpleClashFaceEdgeIterator::Crossing {
    QORPolyFace* face;
  };

  /// Where the tree of edges is put, and the tree of faces; null: as they are. The relative placement follows
  /// from the two and is not read.
  QORPolyBodyEdgeFaceClashOper(const QORMathTransformation* placeEdge,
                               const QORMathTransformation* placeFaces,
                               const QORMathTransformation* relative = nullptr);

  /// Appends a crossing for each bar of the edge and each triangle below `faces` that meet, by face, bar and
  /// triangle. `edge` is the node or the leaf of one edge, `faces` any node of a tree of faces. The ends of
  /// an open curve do not count with `excludeExtremities`. E_INVALIDARG for other nodes and when a coordinate
  /// is not finite. `swap` says which way the relative placement points, so it changes nothing.
  HRESULT ClashEdgeAgainstFace(const QORBVHNodeConst& edge, const QORBVHNodeConst& faces,
                               std::vector<Crossing>& crossings, bool swap = false,
                               bool excludeExtremities = false) const;

 private:
  QORMathTransformation _placeEdge, _placeFaces;
};
