#pragma once

#include <utility>
#include <vector>

#include "QORIPolySurfaceVertexLine.h"
#include "QORPolyBody.h"

namespace Poly {

/// An edge with the faces on its two sides and its lines there. Holds no references.
class QOR_EXPORT InterfaceEdge {
 public:
  QORPolyEdge* edge = nullptr;
  QORPolyFace *face1 = nullptr, *face2 = nullptr;                  ///< null when absent
  QORIPolySurfaceVertexLine *curve1 = nullptr, *curve2 = nullptr;  ///< null when they are no such lines
  bool hasTwoFaces = false;                                        ///< not one, not three

  explicit InterfaceEdge(QORPolyEdge* edge);
  InterfaceEdge(const InterfaceEdge& other, bool swap) : InterfaceEdge(other) {
    if (swap) swapSides();
  }
  void swapSides() {
    std::swap(face1, face2);
    std::swap(curve1, curve2);
  }
};

/// The edges that lie between these two faces alone, in the order of the second one; `face1` is always the
/// first.
QOR_EXPORT std::vector<InterfaceEdge> GetInterfaceEdges(const QORPolyFace& first, const QORPolyFace& second);

}  // namespace Poly
