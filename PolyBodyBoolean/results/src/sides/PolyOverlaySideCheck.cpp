#include "PolyOverlaySideCheck.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <optional>
#include <vector>

#include "PolyOverlayFilms.h"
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
  /// In tolerances. Faces move by one, and where they have not been cut, they may cross a little. Farther
  /// from them, a place tells for certain; any number from 1 to 1.5 gives the same answers.
  static constexpr double Clearance = 1.25;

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

  /// Returns true if a good part of the result lies on both solids and bounds nothing. A few narrow triangles
  /// may do so. A body minus a near copy of itself may leave such a skin between the two.
  bool HasSkin() const {
    constexpr double MostShare = 0.05;
    // A skin is no thicker than a film. What is thicker is a thin wall, and has to stay.
    const double distance = (Clearance + MostFilmThickness) * _tolerance;
    double inAll = 0, inSkin = 0;
    for (const int k : {0, 1})
      for (const Sample& sample : _samples[k]) {
        if (!sample.isKept) continue;
        inAll += sample.area;
        bool isSolid[2];
        if (!_operands[1 - k].GetDepth(sample.GetMiddle(), _tolerance) &&
            FindWhatLiesBeside(sample, isSolid, distance) && isSolid[0] == isSolid[1])
          inSkin += sample.area;
      }
    return inSkin > MostShare * inAll;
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
    return surface.GetDepth(place, Clearance * _tolerance);
  }

  /// Writes whether there should be material behind the sample and before it. Returns false where that is not
  /// clear.
  bool FindWhatLiesBeside(const Sample& sample, bool isSolid[2], double distance) const {
    for (const int k : {0, 1}) {
      const QORMathPoint place = GetPlaceBeside(sample, k, distance);
      const std::optional<int> first = GetDepth(_operands[0], place), second = GetDepth(_operands[1], place);
      // An operand may overlap itself.
      if (!first || !second || std::abs(*first) > 1 || std::abs(*second) > 1) return false;
      isSolid[k] = Combine(_booleanType, *first != 0, *second != 0);
    }
    return true;
  }

  QORMathPoint GetPlaceBeside(const Sample& sample, int side, double distance) const {
    return sample.GetMiddle() + sample.GetNormal() * (side == 0 ? -distance : distance);
  }

  /// Returns true if the result is solid where it must be empty, solid twice, or empty where it must be
  /// solid, although no surface is near. This tells also where the operands are near copies of each other, so
  /// that the triangles of each are too close to the other one to be on a side of it. Without it, nobody
  /// would notice that a thin wall is missing.
  bool HasWrongSpaceBeside(const Sample& sample) const {
    // In tolerances: a wall of three or more has a place that is clear of both its sides.
    constexpr double HalfWall = 1.5;
    const double distance = HalfWall * _tolerance;
    return std::ranges::any_of(std::array{-distance, distance}, [&](double height) {
      const QORMathPoint place = sample.GetMiddle() + sample.GetNormal() * height;
      const std::optional<int> first = GetDepth(_operands[0], place);
      if (!first || std::abs(*first) > 1) return false;  // An operand may overlap itself.
      const std::optional<int> second = GetDepth(_operands[1], place);
      if (!second || std::abs(*second) > 1) return false;
      const std::optional<int> depth = GetDepth(_result, place);
      return depth && std::abs(*depth) != Combine(_booleanType, *first != 0, *second != 0);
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
