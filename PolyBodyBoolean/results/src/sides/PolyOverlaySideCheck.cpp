#include "PolyOverlaySideCheck.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <optional>
#include <vector>

#include "PolyOverlaySurfaceProbe.h"
#include "PolyOverlayWindingState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyBoolean.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

struct Sample {
  double area;
  std::array<QORMathPoint, 3> corners;
  int rank = 0;  ///< how many larger ones come from its face
  bool isKept = false;

  QORMathPoint GetMiddle() const {
    return corners[0] + ((corners[1] - corners[0]) + (corners[2] - corners[0])) * (1.0 / 3);
  }
  QORMathVector GetNormal() const {
    return ((corners[1] - corners[0]) ^ (corners[2] - corners[0])).Normalized();
  }
};

/// Takes the largest triangles that are kept and those that are dropped from each face, and returns first the
/// largest one of each face.
std::vector<Sample> SelectSamples(const QORPolyOverlayOperand* operand) {
  constexpr std::size_t Most = 500;  // all of a small body, and some milliseconds of work
  const std::ptrdiff_t mostOfFace = 1 + static_cast<std::ptrdiff_t>(Most) / (1 + std::ssize(operand->faces));
  const auto isLarger = [](const Sample& a, const Sample& b) { return a.area > b.area; };
  std::vector<Sample> samples;
  for (const QORPolyOverlayFace* face : operand->faces) {
    std::vector<Sample> ofFace[2];
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      const bool isKept = GetChosenSide(face, triangle) != 0;
      Sample& sample = ofFace[isKept].emplace_back();
      sample.isKept = isKept;
      auto& [a, b, c] = sample.corners;
      face->mesh->GetTrianglePoints(triangle, a, b, c);
      sample.area = ((b - a) ^ (c - a)).Norm();
    }
    for (std::vector<Sample>& found : ofFace) {
      const auto end = found.begin() + std::min(std::ssize(found), mostOfFace);
      std::partial_sort(found.begin(), end, found.end(), isLarger);
      for (auto sample = found.begin(); sample != end && sample->area > 0; ++sample) {
        sample->rank = static_cast<int>(sample - found.begin());
        samples.push_back(*sample);
      }
    }
  }
  std::stable_sort(samples.begin(), samples.end(), [&](const Sample& a, const Sample& b) {
    return a.rank != b.rank ? a.rank < b.rank : isLarger(a, b);
  });
  if (samples.size() > Most) samples.resize(Most);
  return samples;
}

bool Combine(int booleanType, bool isInFirst, bool isInSecond) {
  if (booleanType == QORPolyBoolean::eBooleanUnion) return isInFirst || isInSecond;
  return isInFirst && isInSecond == (booleanType == QORPolyBoolean::eBooleanIntersection);
}

class SideCheck {
  /// In tolerances: so far beside a face we ask what lies there. A wall of three or more has a place that is
  /// that far from both its sides, and each of these may have moved by one.
  static constexpr double WayBeside = 1.5;

 public:
  SideCheck(const QORPolyBodyOverlay& overlay, int booleanType)
      : _booleanType(booleanType), _tolerance(overlay.GetOptions().GetOverlayingTolerance()) {
    for (const int k : {0, 1}) {
      _operands[k].Add(overlay.GetOperand(k));
      _samples[k] = SelectSamples(overlay.GetOperand(k));
      for (const QORPolyOverlayFace* face : overlay.GetOperand(k)->faces)
        for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
          if (const int orientation = GetChosenSide(face, triangle); orientation != 0)
            _result.Add(face, triangle, orientation < 0);
    }
  }

  /// Returns true if something in the result lies on both solids and bounds nothing. A body minus a near copy
  /// of itself may leave such a skin between the two.
  bool HasSkin() const {
    for (const int k : {0, 1})
      for (const Sample& sample : _samples[k]) {
        if (!sample.isKept || GetDepth(_operands[1 - k], sample.GetMiddle())) continue;
        const auto [back, front] = GetPlacesBeside(sample);
        if (const std::optional<bool> isSolid = ShouldBeSolid(back);
            isSolid && isSolid == ShouldBeSolid(front))
          return true;
      }
    return false;
  }

  /// Without this, the union of a machine part and a thin plate at its bottom may be the plate alone.
  bool HasMisplacedTriangle(int k, bool isSurface = false) const {
    const bool keepsInside = _booleanType == QORPolyBoolean::eBooleanIntersection ||
                             (_booleanType == QORPolyBoolean::eBooleanSubtraction && k == 1 && !isSurface);
    return std::ranges::any_of(_samples[k], [&](const Sample& sample) {
      const std::optional<int> depth = GetDepth(_operands[1 - k], sample.GetMiddle());
      return depth ? (*depth != 0) != (sample.isKept == keepsInside)
                   : !isSurface && HasWrongSpaceBeside(sample);
    });
  }

 private:
  /// Nothing where the surface is too near to tell.
  std::optional<int> GetDepth(const SurfaceProbe& surface, const QORMathPoint& place) const {
    return surface.GetDepth(place, _tolerance);
  }

  /// Returns whether there should be material, or nothing where that is not clear.
  std::optional<bool> ShouldBeSolid(const QORMathPoint& place) const {
    bool isIn[2];
    for (const int k : {0, 1}) {
      const std::optional<int> depth = GetDepth(_operands[k], place);
      if (!depth || std::abs(*depth) > 1) return {};  // An operand may overlap itself.
      isIn[k] = *depth != 0;
    }
    return Combine(_booleanType, isIn[0], isIn[1]);
  }

  std::array<QORMathPoint, 2> GetPlacesBeside(const Sample& sample) const {
    const QORMathVector way = sample.GetNormal() * (WayBeside * _tolerance);
    return {sample.GetMiddle() - way, sample.GetMiddle() + way};
  }

  /// Returns true if the result is solid where it must be empty, solid twice, or empty where it must be
  /// solid, although no surface is near. This tells also where the operands are near copies of each other, so
  /// that the triangles of each are too close to the other one to be on a side of it. Without it, nobody
  /// would notice that a thin wall is missing.
  bool HasWrongSpaceBeside(const Sample& sample) const {
    return std::ranges::any_of(GetPlacesBeside(sample), [&](const QORMathPoint& place) {
      const std::optional<bool> isSolid = ShouldBeSolid(place);
      const std::optional<int> depth = isSolid ? GetDepth(_result, place) : std::nullopt;
      return depth && std::abs(*depth) != *isSolid;
    });
  }

  int _booleanType;
  double _tolerance;
  SurfaceProbe _operands[2], _result;
  std::vector<Sample> _samples[2];  ///< of the operands
};

}  // namespace

bool HasMisplacedTriangle(const QORPolyBodyOverlay& overlay, int booleanType) {
  const SideCheck check(overlay, booleanType);
  return check.HasMisplacedTriangle(0) || check.HasMisplacedTriangle(1) || check.HasSkin();
}

bool HasMisplacedTriangleOfSurface(const QORPolyBodyOverlay& overlay, int surface, bool keepsInside) {
  const int type = keepsInside ? QORPolyBoolean::eBooleanIntersection : QORPolyBoolean::eBooleanSubtraction;
  return SideCheck(overlay, type).HasMisplacedTriangle(surface, /*isSurface=*/true);
}

}  // namespace PolyOverlay
