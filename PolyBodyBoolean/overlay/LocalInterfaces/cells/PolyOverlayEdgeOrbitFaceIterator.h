#pragma once

#include <iterator>

#include "QORPolyEdgeFaceIterator.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

/// The face cells around an edge cell, each once, in the order of the edge's uses. A null edge has none.
///
///     for (QORPolyOverlayFace* face : EdgeOrbitFaceIterator(edge)) ...
class EdgeOrbitFaceIterator {
 public:
  explicit EdgeOrbitFaceIterator(const QORPolyOverlayEdge* edge)
      : _edge(edge), _faces(edge ? edge->GetPolyEdge() : nullptr) {
    SkipFacesWithoutCell();
  }

  bool End() const { return _faces.End(); }
  QORPolyOverlayFace* operator*() const {
    return End() ? nullptr : _edge->operand->FindFace(_faces.GetFace());
  }
  EdgeOrbitFaceIterator& operator++() {
    ++_faces;
    SkipFacesWithoutCell();
    return *this;
  }
  EdgeOrbitFaceIterator begin() const { return *this; }
  std::default_sentinel_t end() const { return {}; }
  bool operator==(std::default_sentinel_t) const { return End(); }

 private:
  void SkipFacesWithoutCell() {
    while (!End() && !**this) ++_faces;
  }

  const QORPolyOverlayEdge* _edge;
  QORPolyEdgeFaceIterator _faces;
};

}  // namespace PolyOverlay
