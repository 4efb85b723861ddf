#include "PolyOverlaySideCheck.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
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
  int rank = 0;  ///< how many larger ones come from its face
  bool isKept = false;
};

/// Takes the largest triangles that are kept and those that are dropped from each face, and returns first the
/// largest one of each face. From few faces it takes more, since some of them may lie on the other operand and
/// tell nothing.
std::vector<Sample> SelectSamples(const QORPolyOverlayOperand* operand, std::size_t most) {
  constexpr std::ptrdiff_t FromAllFaces = 32;
  const std::ptrdiff_t mostOfFace = 1 + FromAllFaces / (1 + std::ssize(operand->faces));
  const auto isLarger = [](const Sample& a, const Sample& b) { return a.area > b.area; };
  std::vector<Sample> samples;
  for (const QORPolyOverlayFace* face : operand->faces) {
    std::vector<Sample> ofFace[2];
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      Corners corners;
      face->mesh->GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
      const QORMathVector toSecond = corners[1] - corners[0], toThird = corners[2] - corners[0];
      const bool isKept = std::abs(GetOtherOperandSecondWN(face, triangle)) == 1;
      ofFace[isKept].push_back({(toSecond ^ toThird).Norm(), corners[0] + (toSecond + toThird) * (1.0 / 3)});
    }
    for (const bool isKept : {false, true}) {
      std::vector<Sample>& found = ofFace[isKept];
      const auto end = found.begin() + std::min(std::ssize(found), mostOfFace);
      std::partial_sort(found.begin(), end, found.end(), isLarger);
      for (auto sample = found.begin(); sample != end && sample->area > 0; ++sample)
        samples.push_back({sample->area, sample->middle, static_cast<int>(sample - found.begin()), isKept});
    }
  }
  std::stable_sort(samples.begin(), samples.end(), [&](const Sample& a, const Sample& b) {
    return a.rank != b.rank ? a.rank < b.rank : isLarger(a, b);
  });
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
