#include "PolyOverlayPlacesBesideCuts.h"

#include <array>
#include <cstdlib>
#include <optional>

#include "PolyLineDepths.h"
#include "PolyOverlayComponentClassifiers.h"
#include "PolyOverlayFaceTrees.h"
#include "PolyOverlayWindingState.h"
#include "QORBVHTree.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

/// All lengths are in tolerances. A curve may run a little beside its true place, and so may what lies
/// between the two.
constexpr double Clearance = 2;
/// The nearest place is clear of an upright wall, and lies in a part that may be too narrow for the others,
/// which are also clear of walls that slant.
constexpr double Distances[] = {1.25 * Clearance, 2.5 * Clearance, 5 * Clearance};

/// Answers for the few places of which one triangle of the solid does not tell enough.
class Solid {
 public:
  Solid(const QORPolyBodyOverlay& overlay, int operand) : _tree(BuildOperandBVHTree(overlay, 2, operand)) {
    for (const QORPolyOverlayFace* face : overlay.GetOperand(operand)->faces)
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
        std::array<QORMathPoint, 3> corners;
        face->mesh->GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
        _depths.Add(corners, 1);
      }
    _depths.Build(overlay.GetThreadMode());
  }

  bool IsNear(const QORMathPoint& point, double distance) const {
    return !_tree || FindNearestTriangle(*_tree, nullptr, point, distance).first;
  }
  bool IsAround(const QORMathPoint& point) const {
    int depth = 0;
    _depths.ForEachCrossing(point, {0, 0, 1}, [&](const Poly::LineDepths<int>::Crossing& crossing) {
      if (crossing.height > 0) depth += crossing.change;
    });
    return depth != 0;
  }

 private:
  zul::SharedPtr<QORBVHTree> _tree;
  Poly::LineDepths<int> _depths;
};

}  // namespace

PlacesBesideCuts::PlacesBesideCuts(const QORPolyBodyOverlay& overlay, int surface)
    : _surface(surface), _tolerance(overlay.GetOptions().GetOverlayingTolerance()) {
  for (const QORPolyOverlaySegment* segment : overlay.Segments()) {
    const int side = segment->GetSupport(1)->GetOperand()->index == surface;
    const QORPolyOverlayTriangle* const own = segment->GetSupport(side)->AsTriangle();
    const QORPolyOverlayTriangle* const ofSolid = segment->GetSupport(1 - side)->AsTriangle();
    if (!own || !ofSolid) continue;
    const QORMathPoint begin = segment->begin->GetPosition(), end = segment->end->GetPosition();
    QORMathVector normal, outwards;
    own->ComputeNormal(normal);
    ofSolid->ComputeNormal(outwards);
    QORMathVector aside = normal ^ (end - begin);
    if (aside.SquareNorm() == 0) continue;
    aside = aside.Normalized() * (aside * outwards < 0 ? -_tolerance : _tolerance);
    for (const double distance : Distances)
      for (const bool isInside : {false, true})
        _places.push_back(
            {begin + (end - begin) * 0.5 + aside * (isInside ? -distance : distance), isInside});
  }
}

bool PlacesBesideCuts::HasMisplaced(const QORPolyBodyOverlay& overlay, bool keepsInside) const {
  if (_places.empty()) return false;
  const zul::SharedPtr<QORBVHTree> tree = BuildOperandBVHTree(overlay, 2, _surface);
  if (!tree) return true;
  std::optional<Solid> solid;
  for (const Place& place : _places) {
    const auto [face, triangle] = FindNearestTriangle(*tree, nullptr, place.point, Clearance * _tolerance);
    if (!face) continue;  // beyond the border of the surface
    const bool isKept = std::abs(GetOtherOperandSecondWN(face, triangle)) == 1,
               seemsInside = isKept == keepsInside;
    if (place.isInside == seemsInside) continue;
    if (!solid) solid.emplace(overlay, 1 - _surface);
    if (!solid->IsNear(place.point, Clearance * _tolerance) && solid->IsAround(place.point) != seemsInside)
      return true;
  }
  return false;
}

}  // namespace PolyOverlay
