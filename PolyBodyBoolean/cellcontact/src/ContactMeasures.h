#pragma once

#include "PolyOverlayPieceTree.h"
#include "QORPolyCellContactTriangleOverlap.h"

namespace PolyOverlay::CellContact {

using ContactSideMeasure = QORPolyCellContactTriangleOverlap::ContactSideMeasure;

/// A face on which contacts are measured. What they share is made once. Any number of threads may measure.
class MeasuredFace {
 public:
  explicit MeasuredFace(const QORPolyOverlayFace& face);
  MeasuredFace(const MeasuredFace&) = delete;

  /// A piece that touches the face's border nowhere has the largest double as its squared extent.
  void Measure(const OverlapContactGeo& geometry, double tolerance, ContactSideMeasure& measure) const;
  /// Says whether the border could be read.
  HRESULT GetCode() const { return _code; }

 private:
  double ComputeSquareExtent(const OverlapRegion& region, double tolerance, PieceTree::Found& found) const;
  /// Returns true if all of the way between two points of a curve lies within twice the tolerance.
  bool IsChordOnBorder(const ContactPoint& a, const ContactPoint& b, double tolerance,
                       PieceTree::Found& found) const;
  /// The same for a straight line and the distance itself.
  bool IsLineNearBorder(const QORMathPoint& from, const QORMathPoint& to, double distance,
                        PieceTree::Found& found) const;

  double _area;
  std::vector<std::array<QORMathPoint, 2>> _bars;  ///< of the edges around the face
  PieceTree _tree;
  HRESULT _code;
};

/// Measures a contact on an edge, whose border is its two vertices.
void ComputeEdgeSideInfo(const QORPolyOverlayEdge& edge, const OverlapContactGeo& geometry, double tolerance,
                         ContactSideMeasure& measure);

}  // namespace PolyOverlay::CellContact
