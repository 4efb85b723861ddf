#include "PolyOverlaySideCheck.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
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

std::vector<Corners> CollectTriangles(const QORPolyOverlayOperand* operand) {
  std::vector<Corners> triangles;
  for (const QORPolyOverlayFace* face : operand->faces)
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      Corners& corners = triangles.emplace_back();
      face->mesh->GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
    }
  return triangles;
}

struct Sample {
  double area;
  QORMathPoint middle;
  bool isKept;
};

/// Takes the largest triangle that is kept and the largest that is dropped from each face, and returns the
/// largest of all these.
std::vector<Sample> SelectSamples(const QORPolyOverlayOperand* operand, std::size_t most) {
  std::vector<Sample> samples;
  for (const QORPolyOverlayFace* face : operand->faces) {
    Sample largest[2] = {{0, {}, false}, {0, {}, true}};
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      Corners corners;
      face->mesh->GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
      const bool isKept = std::abs(GetOtherOperandSecondWN(face, triangle)) == 1;
      const double area = ((corners[1] - corners[0]) ^ (corners[2] - corners[0])).Norm();
      if (area <= largest[isKept].area) continue;
      const QORMathVector toMiddle = (corners[1] - corners[0]) + (corners[2] - corners[0]);
      largest[isKept] = {area, corners[0] + toMiddle * (1.0 / 3), isKept};
    }
    for (const Sample& sample : largest)
      if (sample.area > 0) samples.push_back(sample);
  }
  std::stable_sort(samples.begin(), samples.end(),
                   [](const Sample& a, const Sample& b) { return a.area > b.area; });
  if (samples.size() > most) samples.resize(most);
  return samples;
}

enum class Side { Inside, Outside, Unclear };

Side GetSide(const QORMathPoint& point, const std::vector<Corners>& solid, double tolerance) {
  double halfAngles = 0;
  for (const Corners& corners : solid) {
    const QORMathVector a = corners[0] - point, b = corners[1] - point, c = corners[2] - point;
    const double lengthA = a.Norm(), lengthB = b.Norm(), lengthC = c.Norm();
    const double longest = std::max({(b - a).Norm(), (c - b).Norm(), (a - c).Norm()});
    if (std::min({lengthA, lengthB, lengthC}) <= longest + tolerance &&
        QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(point, corners.data()) <=
            tolerance * tolerance)
      return Side::Unclear;
    halfAngles += std::atan2(
        a * (b ^ c), lengthA * lengthB * lengthC + (a * b) * lengthC + (b * c) * lengthA + (c * a) * lengthB);
  }
  // Around a solid the angles add up to a whole number of turns; an open one says nothing.
  constexpr double Slack = 0.1;
  const double turns = halfAngles / (2 * std::numbers::pi);
  if (std::fabs(turns - std::round(turns)) > Slack) return Side::Unclear;
  return std::round(turns) != 0 ? Side::Inside : Side::Outside;
}

}  // namespace

bool HasMisplacedTriangle(const QORPolyBodyOverlay& overlay, int booleanType) {
  // A curve may run a few tolerances beside its true place, and so may what lies between the two.
  const double tolerance = 4 * overlay.GetOptions().GetOverlayingTolerance();
  constexpr std::size_t Effort = 50000, FewestSamples = 8;
  for (const int k : {0, 1}) {
    const std::vector<Corners> other = CollectTriangles(overlay.GetOperand(1 - k));
    const std::size_t most = std::max(FewestSamples, Effort / (other.size() + 1));
    const bool keepsInside = booleanType == QORPolyBoolean::eBooleanIntersection ||
                             (booleanType == QORPolyBoolean::eBooleanSubtraction && k == 1);
    for (const Sample& sample : SelectSamples(overlay.GetOperand(k), most)) {
      const Side side = GetSide(sample.middle, other, tolerance);
      if (side != Side::Unclear && (side == Side::Inside) != (sample.isKept == keepsInside)) return true;
    }
  }
  return false;
}

}  // namespace PolyOverlay
