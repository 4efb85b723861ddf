#pragma once

#include <unordered_map>

#include "QORPolyBodyUnaryObserver.h"

/// Records what the cells, vertices and triangles of a body have become in its copy. A copy that is made with
/// this observer has meshes of its own, numbered from 1 without gaps.
class QOR_EXPORT QORPolyBodyCopierIndicesObserver : public QORPolyBodyUnaryObserver {
 public:
  /// The cell of the copy for each cell of the source.
  const Poly::Map<const QORPolyCell*, QORPolyCell*>& GetCellMap() const { return _cells; }
  /// The number in the copy for each number in a cell of the source; null when the cell was not copied.
  const QORMapOfIntToInt* GetFaceVertexIndicesMap(const QORPolyFace* face) const;
  const QORMapOfIntToInt* GetFaceTriangleIndicesMap(const QORPolyFace* face) const;
  const QORMapOfIntToInt* GetEdgeVertexIndicesMap(const QORPolyEdge* edge) const;

 private:
  friend class QORPolyBodyCopier;

  Poly::Map<const QORPolyCell*, QORPolyCell*> _cells;
  std::unordered_map<const QORPolyCell*, QORMapOfIntToInt> _vertices, _triangles;
};
