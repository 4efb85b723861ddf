#pragma once

#include "PolyOverlayKeys.h"
#include "QORMathBox.h"

// What contact detection reads of an element before it tests it. `Load` takes cell and number from a key;
// `ComputeBox` reads the vertices and their positions. Neither makes a record in the overlay.

namespace PolyOverlay {

template <int NbVertices>
struct GeometryRecord {
  QORPolyOverlayCell* cell = nullptr;
  int number = 0;  ///< of the vertex, bar or triangle in the cell
  int vertices[NbVertices] = {};
  QORMathPoint positions[NbVertices];
  QORMathBox box;
};

struct TipGeometryRecord : GeometryRecord<1> {
  HRESULT Load(const QORPolyBodyOverlay& overlay, const Tip& tip);
  HRESULT ComputeBox();
};

struct BarGeometryRecord : GeometryRecord<2> {
  HRESULT Load(const QORPolyBodyOverlay& overlay, const Bar& bar);
  HRESULT ComputeBox();
};

struct TriangleGeometryRecord : GeometryRecord<3> {
  HRESULT Load(const QORPolyBodyOverlay& overlay, const Triangle& triangle);
  HRESULT ComputeBox();
};

/// Loads a record and computes its box.
template <class Record, class Key>
HRESULT FillGeometryRecord(const QORPolyBodyOverlay& overlay, const Key& key, Record& record) {
  const HRESULT code = record.Load(overlay, key);
  return FAILED(code) ? code : record.ComputeBox();
}

}  // namespace PolyOverlay
