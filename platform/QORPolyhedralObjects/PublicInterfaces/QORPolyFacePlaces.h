#pragma once

#include "PolyMap.h"
#include "QORIPolySurfaceVertexCellLayer.h"

class QORPolyFace;

/// The border vertices of a face's surface, each with the body vertex or edge that it lies on.
class QOR_EXPORT QORPolyFacePlaces final : public QORIPolySurfaceVertexCellLayer {
 public:
  struct Place {
    QORPolyCell* cell;
    int row;  ///< the edge's curve vertex
  };
  explicit QORPolyFacePlaces(QORPolyFace* face) : _face(face) {}

  HRESULT GetCell(int vertex, QORPolyCell*& cell, int& number) const override;

 private:
  friend class QORPolyBody;
  friend class QORPolyFace;
  QORPolyFace* _face;             ///< null once the face is gone
  Poly::Map<int, Place> _places;  ///< by surface vertex
};
