#pragma once

#include <functional>
#include <limits>
#include <vector>

#include "PolyOverlayVerticalOrder.h"
#include "QORResult.h"

class QORBVHTree;
class QORPolyOverlayTriangleKDTree;

namespace PolyOverlay {

/// Finds what lies straight below a triangle of a conformal overlay, along -z.
///
/// The ray starts at a *seed*: the lowest corner of the triangle, slid down along upright triangles as far as
/// they lead, so that the ray leaves it through open space. Triangles that have the seed as a corner are not
/// met.
class FindTriangleBelow {
 public:
  using Condition = std::function<bool(QORPolyOverlayFace*, int triangle)>;

  /// Nothing stops the slide, and the filter accepts all triangles that are in play.
  FindTriangleBelow();

  /// The search ends, without a ray, when the slide meets a triangle for which this holds.
  void SetStopCondition(Condition condition) { _stopsAt = std::move(condition); }
  /// Triangles that the filter refuses are as if they were not there.
  void SetFilter(Condition filter) { _accepts = std::move(filter); }

  /// `face` and `triangle` come back as a triangle at the seed, whose vertex in that face is `seedVertex`.
  /// `faceBelow` is null when nothing lies below; `orientationBelow` is +1 when that triangle faces upwards,
  /// else -1. Returns S_FALSE when the stop condition has held. Fails where the overlay is not conformal:
  /// when the seed touches a triangle of which the records do not know, or the two nearest triangles below
  /// lie on each other.
  HRESULT Run(const QORBVHTree& faceTree, QORPolyOverlayFace*& face, int& triangle, int& seedVertex,
              QORPolyOverlayFace*& faceBelow, int& triangleBelow, int& orientationBelow) const;
  /// The same through the tree of triangles, for an overlay without exact points.
  HRESULT FindSeedVertexAndTriangleBelow(const QORPolyOverlayTriangleKDTree& tree, QORPolyOverlayFace*& face,
                                         int& triangle, int& seedVertex, QORPolyOverlayFace*& faceBelow,
                                         int& triangleBelow, int& orientationBelow) const;  // spare

  static constexpr double NoFloor = -std::numeric_limits<double>::infinity();
  /// Both write at least those accepted triangles that the ray from the point towards -z meets or touches
  /// before it passes the height `floor`.
  HRESULT FindCandidates(const QORBVHTree& faceTree, const QORMathPoint& point, double floor,
                         std::vector<ProjectedTriangle>& candidates) const;
  HRESULT FindCandidates(const QORPolyOverlayTriangleKDTree& tree, const QORMathPoint& point, double floor,
                         std::vector<ProjectedTriangle>& candidates) const;

 private:
  template <class Tree>
  HRESULT Search(const Tree& tree, QORPolyOverlayFace*& face, int& triangle, int& seedVertex,
                 QORPolyOverlayFace*& faceBelow, int& triangleBelow, int& orientationBelow) const;
  HRESULT SlideDown(QORPolyOverlayFace*& face, int& triangle, int& seedVertex) const;
  void AddCandidate(QORPolyOverlayFace* face, int triangle, const QORMathPoint& point, double floor,
                    std::vector<ProjectedTriangle>& candidates) const;

  Condition _stopsAt;
  Condition _accepts;
};

}  // namespace PolyOverlay
