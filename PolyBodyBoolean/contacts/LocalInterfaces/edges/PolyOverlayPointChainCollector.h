#pragma once

#include <vector>

#include "PolyOverlayRecords.h"
#include "QORPolyOverlayReclassifier.h"

namespace PolyOverlay {

/// Receives a chain of points from routing, straightens it, and writes it into the overlay.
///
/// The chain stands for a piece of an edge of one operand that lies on the other. Routing gives the points
/// their sides on that other operand; their sides on the edge lie on the element that holds both ends of the
/// chain.
class PointChainCollector {
 public:
  /// `curveSide` is the side, 0 or 1, that lies on the edge.
  PointChainCollector(QORPolyBodyOverlay& overlay, int curveSide);

  /// Starts a chain with the point of A. Both sides must stay until the chain is done with.
  void Begin(QORPolyCopoint& a, QORPolyCopoint& b);
  void Append(const QORPolyCopoint& side) { _chain.push_back(*side.GetPoint()); }
  /// Appends a point at a position on an element of the other operand.
  void Append(QORPolyOverlayElement* element, const QORMathPoint& position) {
    _chain.push_back(MakePoint(element, position));
  }
  /// Pulls the points towards the straight way from A to B, and adds points until each two share an element.
  void Refine();
  /// Adds the useful points and the segments between them. A and B must be stored. E_FAIL when two points
  /// cannot be joined; what was added by then stays, and is listed.
  HRESULT Commit();

  /// The first and the last point, and those between them that `IsChainPointUseful` accepts.
  std::vector<QORPolyOverlayPoint> GetUsefulPoints() const;
  /// The stored points of the last `Commit`, from that of A on.
  const std::vector<QORPolyOverlayPoint*>& GetCommittedPoints() const { return _committed; }

 private:
  QORPolyOverlayPoint MakePoint(QORPolyOverlayElement* element, const QORMathPoint& position) const;
  QORPolyOverlayPoint StraightenChainPoint(const QORPolyOverlayPoint& point) const;
  /// Inserts so many points behind the one at place i. Fails when the two points there share no element.
  HRESULT SubdivideChainStretch(std::size_t i, int count, std::vector<QORPolyOverlayPoint>& chain) const;
  /// Appends the point, after one on a bar if that is needed. Returns false, and appends nothing, if that is
  /// not enough.
  bool AppendNeighbour(const QORPolyOverlayPoint& point);

  QORPolyBodyOverlay& _overlay;
  QORPolyOverlayReclassifier _reclassifier;
  int _curveSide, _otherSide;
  QORPolyCopoint *_a = nullptr, *_b = nullptr;
  QORPolyOverlayElement* _common = nullptr;  ///< the element of the edge that holds both ends
  std::vector<QORPolyOverlayPoint> _chain;
  std::vector<QORPolyOverlayPoint*> _committed;
};

/// Returns false for a side of a point that repeats one of its neighbours in a chain, or that lies on the
/// elements which join them anyway. Neighbours may be null.
bool IsChainPointUseful(const QORPolyCopoint* side, const QORPolyCopoint* previous,
                        const QORPolyCopoint* next);

}  // namespace PolyOverlay
