#pragma once

#include <array>
#include <map>
#include <vector>

#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"
#include "PolyOverlayOrientedTriangle.h"

class QORProgressCallback;

// Where the skin of a solid touches itself along a line, four or more of its triangles share each bar, and
// wedges of material and of void take turns around it. *Inflation* pushes the bottom of a wedge of void out
// into that void, so that the material on its two sides joins.
//
// The skin consists of the triangles in play with a jump for operand 0. All tips here are references of their
// clusters.
namespace Poly::HWO {

struct HullOptions;

/// Inflates in passes until no such bar is left. E_FAIL when a pass gets nowhere, or after too many. S_FALSE
/// if a solid went because it still touches a larger one.
HRESULT HealValidNonManifoldBarWithInflation(QORPolyBodyOverlay& overlay, const HullOptions& options,
                                             double distance, QORProgressCallback* progress);

/// Returns true if four or more triangles of the skin lie around the bar and turn inwards and outwards by
/// turns. They are then listed in their order around it, so that the first two have void between them.
bool IsValidNonManifoldBar(const QORPolyBodyOverlay& overlay, const PolyOverlay::Bar& bar,
                           std::vector<PolyOverlay::OrientedTriangle>& triangles);

/// The triangles that bound one wedge along a chain of tips.
class NMCurveMFan {
 public:
  using Tip = PolyOverlay::Tip;
  using Triangle = PolyOverlay::Triangle;

  explicit NMCurveMFan(QORPolyBodyOverlay& overlay) : _overlay(overlay) {}

  /// Follows the wedge between two triangles on the first bar of the curve as far as it goes on. Changes
  /// nothing.
  HRESULT BuildFan(const std::vector<Tip>& curve, const Triangle& a, const Triangle& b);
  /// The corners of all triangles of the fan.
  std::vector<Tip> GetCorners() const;
  /// Puts the old triangles out of play, and adds the new ones to the set. Their crossings are not looked
  /// for.
  HRESULT InflateFan(double distance, PolyOverlay::KeySet<Triangle>& added);

 private:
  /// One tip of the fan, with the triangles of each side of the wedge there, in the order in which they were
  /// met.
  struct Station {
    Tip tip;
    std::vector<Triangle> sides[2];
  };
  /// Where a wedge stops without closing, a thin triangle on each side bridges the gap from the tip to its
  /// moved copy.
  struct End {
    bool isOpen = true;
    Tip outerCorner[2];
  };

  bool Turn(const Tip& tip, Triangle& triangle, Tip& outer) const;
  bool TurnUntil(const Tip& tip, const Tip& from, const Tip& to, std::vector<Triangle>& triangles) const;
  HRESULT FinishEnd(int end, const std::array<Triangle, 2>& triangles);
  bool IsMoved(const Tip& tip) const;
  QORMathPoint ComputeInflatedPosition(const Station& station, double distance) const;
  HRESULT AddInflatedVertices(double distance);
  HRESULT ReplaceFanTriangles(PolyOverlay::KeySet<Triangle>& added);

  QORPolyBodyOverlay& _overlay;
  std::vector<Station> _stations;
  End _ends[2];
  std::map<std::pair<Tip, unsigned>, int> _copies;  ///< the new vertex of a tip in the face with that id
};

}  // namespace Poly::HWO
