#include "PolyOverlaySolidWalls.h"

#include <algorithm>
#include <cmath>

#include "PolyOverlayTriangleState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {
namespace {

using Corners = std::array<QORMathPoint, 3>;

/// In tolerances.
constexpr double LeastWidth = 2, Reach = 2.5, LeastThickness = 0.5, LeastGap = 1, LeastCommon = 1;
/// Of all places the largest ones are looked at.
constexpr std::size_t MostPlaces = 1000;

/// Where the line through the middle of a closed place has met the solid before the passes.
struct Crossing {
  double height;
  bool isWayOut;
  Triangle triangle;

  bool operator<(const Crossing& other) const {
    return height != other.height ? height < other.height : isWayOut < other.isWayOut;
  }
};

/// A triangle in which the sides of a solid have met or changed places.
struct ClosedPlace {
  QORMathPoint middle;
  QORMathVector normal;
  double area;
  int solid;
  bool isCommon;  ///< another solid has closed there, too
  std::vector<Crossing> crossings = {};

  void Cross(const Corners& corners, const Triangle& triangle, double reach);
  bool FindLostWall(double tolerance, KeySet<Triangle>& sides);
};

void ClosedPlace::Cross(const Corners& corners, const Triangle& triangle, double reach) {
  const QORMathVector side = (corners[1] - corners[0]) ^ (corners[2] - corners[0]);
  const double slope = side * normal;
  if (slope == 0) return;
  const double height = side * (corners[0] - middle) / slope;
  if (!(std::fabs(height) <= reach)) return;
  const QORMathPoint point = middle + normal * height;
  for (int i = 0; i < 3; ++i)
    if (((corners[(i + 1) % 3] - corners[i]) ^ (point - corners[i])) * side < 0) return;
  crossings.push_back({height, slope > 0, triangle});
}

/// The two nearest sides that face opposite ways have closed. Where there are none, a part of the surface has
/// only folded over.
bool ClosedPlace::FindLostWall(double tolerance, KeySet<Triangle>& sides) {
  std::sort(crossings.begin(), crossings.end());
  const Crossing *low = nullptr, *high = nullptr;
  double nearest = HUGE_VAL;
  for (std::size_t i = 1; i < crossings.size(); ++i) {
    const double farther = std::max(std::fabs(crossings[i - 1].height), std::fabs(crossings[i].height));
    if (crossings[i - 1].isWayOut == crossings[i].isWayOut || farther >= nearest) continue;
    nearest = farther;
    low = &crossings[i - 1];
    high = &crossings[i];
  }
  if (!low) return false;
  const bool isGap = low->isWayOut;
  if (high->height - low->height <= (isGap ? LeastGap : isCommon ? LeastCommon : LeastThickness) * tolerance)
    return false;
  sides.Insert(low->triangle);
  sides.Insert(high->triangle);
  return true;
}

/// Returns true if the triangle stands for both sides of the solid, or if the solid is inside out beside it.
bool IsClosed(QORPolyOverlayFace* face, int triangle, const QORPolyOverlayOperand* solid) {
  if (solid->dimensions != QORPolyOverlayOperand::Solids) return false;
  if (GetTriangleFirstWN(face, triangle, solid->index) == 0)
    return HasOperandInFiliation(face, triangle, solid->index);
  int back = 0, front = 0;
  return SUCCEEDED(GetTriangleSecondAndTotalWN(face, triangle, solid->index, back, front)) &&
         std::min(back, front) < 0;
}

void AddClosedPlaces(const QORPolyBodyOverlay& overlay, QORPolyOverlayFace* face, int triangle,
                     double leastWidth, std::vector<ClosedPlace>& places) {
  const auto& operands = overlay.GetOperands();
  const auto nbClosed = std::count_if(operands.begin(), operands.end(),
                                      [&](const auto* operand) { return IsClosed(face, triangle, operand); });
  if (nbClosed == 0) return;
  QORMathPoint a, b, c;
  face->mesh->GetTrianglePoints(triangle, a, b, c);
  const QORMathVector ab = b - a, ac = c - a, normal = ab ^ ac;
  const double area = normal.Norm(), longest = std::max({ab.Norm(), ac.Norm(), (c - b).Norm()});
  if (area <= leastWidth * longest) return;
  for (const QORPolyOverlayOperand* operand : operands)
    if (IsClosed(face, triangle, operand))
      places.push_back({a + (ab + ac) * (1.0 / 3), normal * (1 / area), area, operand->index, nbClosed > 1});
}

std::vector<ClosedPlace> FindClosedPlaces(const QORPolyBodyOverlay& overlay, double leastWidth) {
  std::vector<ClosedPlace> places;
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands())
    for (QORPolyOverlayFace* face : operand->faces)
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
        if (!IsTriangleKept(face, triangle)) AddClosedPlaces(overlay, face, triangle, leastWidth, places);
  if (places.size() > MostPlaces) {
    std::nth_element(places.begin(), places.begin() + MostPlaces, places.end(),
                     [](const ClosedPlace& a, const ClosedPlace& b) { return a.area > b.area; });
    places.erase(places.begin() + MostPlaces, places.end());
  }
  return places;
}

}  // namespace

SolidWalls::SolidWalls(const QORPolyBodyOverlay& overlay) {
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands()) {
    if (operand->dimensions != QORPolyOverlayOperand::Solids) continue;
    for (const QORPolyOverlayFace* face : operand->faces)
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
        Side& side = _sides.emplace_back(Side{{}, Triangle(face, triangle), operand->index});
        face->mesh->GetTrianglePoints(triangle, side.corners[0], side.corners[1], side.corners[2]);
      }
  }
}

bool SolidWalls::FindClosed(const QORPolyBodyOverlay& overlay, double tolerance, bool countsCommon,
                            KeySet<Triangle>& closed) const {
  std::vector<ClosedPlace> places = FindClosedPlaces(overlay, LeastWidth * tolerance);
  if (!countsCommon) std::erase_if(places, [](const ClosedPlace& place) { return place.isCommon; });
  if (places.empty()) return false;
  std::sort(places.begin(), places.end(),
            [](const ClosedPlace& a, const ClosedPlace& b) { return a.middle.x < b.middle.x; });
  const double reach = Reach * tolerance;
  for (const auto& [corners, triangle, solid] : _sides) {
    const auto range = std::minmax({corners[0].x, corners[1].x, corners[2].x});
    auto place = std::partition_point(places.begin(), places.end(),
                                      [&](const ClosedPlace& p) { return p.middle.x < range.first - reach; });
    for (; place != places.end() && place->middle.x <= range.second + reach; ++place)
      if (place->solid == solid) place->Cross(corners, triangle, reach);
  }
  bool hasLostWall = false;
  for (ClosedPlace& place : places) hasLostWall |= place.FindLostWall(tolerance, closed);
  return hasLostWall;
}

}  // namespace PolyOverlay
