#include "PolyOverlaySideCheck.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <optional>
#include <vector>

#include "PolyOverlayWindingState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyBoolean.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

using Corners = std::array<QORMathPoint, 3>;

/// A triangle in axes that no model is aligned with, so that lines along one of them hardly ever pass through
/// sides of triangles.
struct Facet {
  Corners corners;
  QORMathPoint low, high;
};

Facet ReadFacet(const QORPolyOverlayFace* face, int triangle) {
  static const QORMathVector up = QORMathVector(0.3713, 0.2174, 0.9026).Normalized(),
                             right = (up ^ QORMathVector(0.4391, 0.8315, 0.3402)).Normalized(),
                             ahead = up ^ right;
  Facet facet;
  face->mesh->GetTrianglePoints(triangle, facet.corners[0], facet.corners[1], facet.corners[2]);
  for (QORMathPoint& corner : facet.corners) {
    const QORMathVector place = corner - QORMathPoint(0, 0, 0);
    corner = QORMathPoint(place * right, place * ahead, place * up);
  }
  facet.low = facet.high = facet.corners[0];
  for (const QORMathPoint& corner : facet.corners)
    for (int axis = 0; axis < 3; ++axis) {
      facet.low[axis] = std::min(facet.low[axis], corner[axis]);
      facet.high[axis] = std::max(facet.high[axis], corner[axis]);
    }
  return facet;
}

using Surface = std::vector<Facet>;

Surface ReadOperand(const QORPolyOverlayOperand* operand) {
  Surface surface;
  for (const QORPolyOverlayFace* face : operand->faces)
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
      surface.push_back(ReadFacet(face, triangle));
  return surface;
}

Surface ReadResult(const QORPolyBodyOverlay& overlay) {
  Surface surface;
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands())
    for (const QORPolyOverlayFace* face : operand->faces)
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
        const int orientation = GetOtherOperandSecondWN(face, triangle);
        if (std::abs(orientation) != 1) continue;
        Corners& corners = surface.emplace_back(ReadFacet(face, triangle)).corners;
        if (orientation < 0) std::swap(corners[1], corners[2]);
      }
  return surface;
}

struct Sample {
  double area;
  Corners corners;
  int rank = 0;  ///< how many larger ones come from its face
  bool isKept = false;
};

/// Takes the largest triangles that are kept and those that are dropped from each face, and returns first the
/// largest one of each face.
std::vector<Sample> SelectSamples(const QORPolyOverlayOperand* operand, std::size_t most) {
  const std::ptrdiff_t mostOfFace = 1 + static_cast<std::ptrdiff_t>(most) / (1 + std::ssize(operand->faces));
  const auto isLarger = [](const Sample& a, const Sample& b) { return a.area > b.area; };
  std::vector<Sample> samples;
  for (const QORPolyOverlayFace* face : operand->faces) {
    std::vector<Sample> ofFace[2];
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      const Corners corners = ReadFacet(face, triangle).corners;
      const bool isKept = std::abs(GetOtherOperandSecondWN(face, triangle)) == 1;
      const double area = ((corners[1] - corners[0]) ^ (corners[2] - corners[0])).Norm();
      ofFace[isKept].push_back({area, corners});
    }
    for (const bool isKept : {false, true}) {
      std::vector<Sample>& found = ofFace[isKept];
      const auto end = found.begin() + std::min(std::ssize(found), mostOfFace);
      std::partial_sort(found.begin(), end, found.end(), isLarger);
      for (auto sample = found.begin(); sample != end && sample->area > 0; ++sample)
        samples.push_back({sample->area, sample->corners, static_cast<int>(sample - found.begin()), isKept});
    }
  }
  std::stable_sort(samples.begin(), samples.end(), [&](const Sample& a, const Sample& b) {
    return a.rank != b.rank ? a.rank < b.rank : isLarger(a, b);
  });
  if (samples.size() > most) samples.resize(most);
  return samples;
}

bool IsNear(const QORMathPoint& point, const Facet& facet, double distance) {
  for (int axis = 0; axis < 3; ++axis)
    if (point[axis] < facet.low[axis] - distance || point[axis] > facet.high[axis] + distance) return false;
  return QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(point, facet.corners.data()) <=
         distance * distance;
}

/// Returns how often the surface goes around the point, from what lies above it; nothing near the surface.
std::optional<int> GetDepth(const QORMathPoint& point, const Surface& surface, double clearance) {
  int depth = 0;
  for (const Facet& facet : surface) {
    if (IsNear(point, facet, clearance)) return std::nullopt;
    if (point.x < facet.low.x || point.x > facet.high.x || point.y < facet.low.y || point.y > facet.high.y ||
        point.z > facet.high.z)
      continue;
    // Twice the areas that the point, seen from above, spans with the sides.
    double areas[3];
    for (int k = 0; k < 3; ++k) {
      const QORMathVector a = facet.corners[k] - point, b = facet.corners[(k + 1) % 3] - point;
      areas[k] = a.x * b.y - a.y * b.x;
    }
    const auto [least, most] = std::minmax({areas[0], areas[1], areas[2]});
    if (least < 0 && most > 0) continue;
    constexpr double Hair = 1e-9;
    const double whole = areas[0] + areas[1] + areas[2];
    if (std::min(std::fabs(least), std::fabs(most)) <= Hair * std::fabs(whole)) return std::nullopt;
    double height = 0;
    for (int k = 0; k < 3; ++k) height += areas[(k + 1) % 3] / whole * (facet.corners[k].z - point.z);
    if (height > 0) depth += whole > 0 ? 1 : -1;
  }
  return depth;
}

QORMathPoint GetMiddle(const Corners& corners) {
  return corners[0] + ((corners[1] - corners[0]) + (corners[2] - corners[0])) * (1.0 / 3);
}

bool IsThickerThan(const Corners& corners, double thickness) {
  const QORMathVector sides[] = {corners[1] - corners[0], corners[2] - corners[1], corners[0] - corners[2]};
  const double longest = std::max({sides[0].Norm(), sides[1].Norm(), sides[2].Norm()});
  return (sides[0] ^ sides[1]).Norm() > thickness * longest;
}

/// Tests the corners and the middle.
bool LiesOn(const Corners& corners, const Surface& surface, double tolerance) {
  const QORMathPoint points[] = {GetMiddle(corners), corners[0], corners[1], corners[2]};
  return std::ranges::all_of(points, [&](const QORMathPoint& point) {
    return std::ranges::any_of(surface, [&](const Facet& facet) { return IsNear(point, facet, tolerance); });
  });
}

bool Combine(int booleanType, bool isInFirst, bool isInSecond) {
  if (booleanType == QORPolyBoolean::eBooleanUnion) return isInFirst || isInSecond;
  return isInFirst && isInSecond == (booleanType == QORPolyBoolean::eBooleanIntersection);
}

/// Looks at what lies before and behind a triangle on the surface of the other operand.
class FlushCheck {
 public:
  FlushCheck(const QORPolyBodyOverlay& overlay, int booleanType)
      : _operands{ReadOperand(overlay.GetOperand(0)), ReadOperand(overlay.GetOperand(1))},
        _result(ReadResult(overlay)),
        _booleanType(booleanType) {}

  const Surface& GetOperand(int index) const { return _operands[index]; }

  /// Returns true if the result has a wall there that bounds nothing, or lacks one.
  bool IsWrongAt(const Sample& sample, double clearance) const {
    const Corners& corners = sample.corners;
    const QORMathVector normal = ((corners[1] - corners[0]) ^ (corners[2] - corners[0])).Normalized();
    bool isSolid[2];
    std::optional<int> depths[2];
    for (const int k : {0, 1}) {
      const QORMathPoint place = GetMiddle(corners) + normal * (k == 0 ? -2 * clearance : 2 * clearance);
      const std::optional<int> first = GetDepth(place, _operands[0], clearance),
                               second = GetDepth(place, _operands[1], clearance);
      // An operand may overlap itself.
      if (!first || !second || std::abs(*first) > 1 || std::abs(*second) > 1) return false;
      isSolid[k] = Combine(_booleanType, *first != 0, *second != 0);
      depths[k] = GetDepth(place, _result, clearance);
    }
    if (isSolid[0] == isSolid[1]) return sample.isKept;
    return depths[0].value_or(isSolid[0]) != isSolid[0] || depths[1].value_or(isSolid[1]) != isSolid[1];
  }

 private:
  Surface _operands[2], _result;
  int _booleanType;
};

}  // namespace

bool HasMisplacedTriangle(const QORPolyBodyOverlay& overlay, int booleanType) {
  // A curve may run a few tolerances beside its true place, and so may what lies between the two. Where
  // surfaces cross at a small angle, narrow triangles lie within the tolerance of the other one.
  const double tolerance = overlay.GetOptions().GetOverlayingTolerance(), clearance = 4 * tolerance,
               leastFlushWidth = 64 * tolerance;
  constexpr std::size_t Effort = 50000, FewestSamples = 8;
  const FlushCheck flush(overlay, booleanType);
  for (const int k : {0, 1}) {
    const Surface& other = flush.GetOperand(1 - k);
    const std::size_t most = std::max(FewestSamples, Effort / (other.size() + 1));
    const bool keepsInside = booleanType == QORPolyBoolean::eBooleanIntersection ||
                             (booleanType == QORPolyBoolean::eBooleanSubtraction && k == 1);
    for (const Sample& sample : SelectSamples(overlay.GetOperand(k), most)) {
      if (const std::optional<int> depth = GetDepth(GetMiddle(sample.corners), other, clearance)) {
        if ((*depth != 0) != (sample.isKept == keepsInside)) return true;
      } else if (IsThickerThan(sample.corners, leastFlushWidth) && LiesOn(sample.corners, other, tolerance) &&
                 flush.IsWrongAt(sample, clearance)) {
        return true;
      }
    }
  }
  return false;
}

}  // namespace PolyOverlay
