#include "PolyOverlaySolidWalls.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentClusters.h"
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

/// Where a line has met a solid before the passes.
struct Crossing {
  double height;
  bool isWayOut;
  Triangle triangle;

  bool operator<(const Crossing& other) const {
    return height != other.height ? height < other.height : isWayOut < other.isWayOut;
  }
};

/// A point in a triangle of the overlay, and the line through it along the normal.
struct Place {
  QORMathPoint point;
  QORMathVector normal;
  double area;  ///< of the triangle, twice

  /// Returns true if the line crosses a triangle no farther away than `reach`. `side` is normal to it, and
  /// points out of the solid.
  bool Cross(const Corners& corners, const QORMathVector& side, double reach, Crossing& crossing) const;
};

bool Place::Cross(const Corners& corners, const QORMathVector& side, double reach, Crossing& crossing) const {
  const double slope = side * normal;
  if (slope == 0) return false;
  const double height = side * (corners[0] - point) / slope;
  if (!(std::fabs(height) <= reach)) return false;
  const QORMathPoint crossed = point + normal * height;
  for (int i = 0; i < 3; ++i)
    if (((corners[(i + 1) % 3] - corners[i]) ^ (crossed - corners[i])) * side < 0) return false;
  crossing.height = height;
  crossing.isWayOut = slope > 0;
  return true;
}

/// A triangle in which the sides of a solid have met or changed places.
struct ClosedPlace : Place {
  int solid;
  bool isCommon;  ///< another solid has closed there, too
  std::vector<Crossing> crossings = {};

  void Add(const Crossing& crossing, int crossed) {
    if (crossed == solid) crossings.push_back(crossing);
  }
  bool FindLostWall(double tolerance, KeySet<Triangle>& sides);
};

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

/// A triangle in which a side of one solid has met a side of the other.
struct SharedPlace : Place {
  std::array<bool, 2> isWayOut;  ///< for the side of each solid
  std::array<std::vector<Crossing>, 2> crossings = {};

  void Add(const Crossing& crossing, int crossed) { crossings[crossed].push_back(crossing); }
  /// Looks only at the walls of the solids that count.
  bool FindSweptWall(double tolerance, const std::array<bool, 2>& counts, KeySet<Triangle>& sides) const;

 private:
  const Crossing* FindSide(int solid) const;
  const Crossing* FindFarSide(int solid, const Crossing& side) const;
};

/// Returns the side that lies here now, as it was before the passes.
const Crossing* SharedPlace::FindSide(int solid) const {
  const Crossing* nearest = nullptr;
  for (const Crossing& crossing : crossings[solid])
    if (crossing.isWayOut == isWayOut[solid] &&
        (!nearest || std::fabs(crossing.height) < std::fabs(nearest->height)))
      nearest = &crossing;
  return nearest;
}

/// Returns the other side of the wall that begins with the given one.
const Crossing* SharedPlace::FindFarSide(int solid, const Crossing& side) const {
  const Crossing* nearest = nullptr;
  double thickness = HUGE_VAL;
  for (const Crossing& crossing : crossings[solid]) {
    const double inward = (side.height - crossing.height) * (side.isWayOut ? 1 : -1);
    if (crossing.isWayOut == side.isWayOut || inward <= 0 || inward >= thickness) continue;
    thickness = inward;
    nearest = &crossing;
  }
  return nearest;
}

/// The side of one solid has come here across a whole wall of the other one if that wall lay between them.
bool SharedPlace::FindSweptWall(double tolerance, const std::array<bool, 2>& counts,
                                KeySet<Triangle>& sides) const {
  const std::array<const Crossing*, 2> side = {FindSide(0), FindSide(1)};
  if (!side[0] || !side[1]) return false;
  std::array<const Crossing*, 2> farSide = {};
  std::array<double, 2> thickness = {HUGE_VAL, HUGE_VAL};
  for (const int i : {0, 1})
    if ((farSide[i] = FindFarSide(i, *side[i])))
      thickness[i] = std::fabs(farSide[i]->height - side[i]->height);
  if (std::max(thickness[0], thickness[1]) <= LeastCommon * tolerance) return false;
  bool isSwept = false;
  for (const int i : {0, 1}) {
    if (!counts[i] || !farSide[i] || thickness[i] <= LeastThickness * tolerance) continue;
    const double height = farSide[i]->height;
    if ((height - side[i]->height) * (side[1 - i]->height - height) <= 0) continue;
    sides.Insert(side[i]->triangle);
    sides.Insert(farSide[i]->triangle);
    isSwept = true;
  }
  return isSwept;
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

/// Returns true if the triangle stands for one side of each of two solids.
bool IsShared(QORPolyOverlayFace* face, int triangle, std::span<QORPolyOverlayOperand* const> solids) {
  return solids.size() == 2 && std::ranges::all_of(solids, [&](const QORPolyOverlayOperand* solid) {
           return solid->dimensions == QORPolyOverlayOperand::Solids &&
                  GetTriangleFirstWN(face, triangle, solid->index) != 0;
         });
}

/// The measures of a triangle.
struct Shape {
  Corners corners;
  std::array<double, 3> lengths;  ///< of the sides across from the corners
  double border;
  double area;  ///< twice
  QORMathVector normal;

  Shape(const QORPolyOverlayFace* face, int triangle) {
    auto& [a, b, c] = corners;
    face->mesh->GetTrianglePoints(triangle, a, b, c);
    lengths = {(c - b).Norm(), (a - c).Norm(), (b - a).Norm()};
    border = lengths[0] + lengths[1] + lengths[2];
    normal = (b - a) ^ (c - a);
    area = normal.Norm();
    normal = normal * (1 / area);
  }
  bool IsWiderThan(double width) const { return area > width * *std::ranges::max_element(lengths); }
  Place GetMiddle() const {
    const auto& [a, b, c] = corners;
    return {a + ((b - a) + (c - a)) * (1.0 / 3), normal, area};
  }
  /// Returns the middles of the circles in the corners that are so wide. There are none if a circle of that
  /// width does not fit into the triangle.
  std::vector<Place> GetCorners(double width) const {
    const double share = width / 2 * border / area;
    if (share >= 1) return {};
    const auto& [a, b, c] = corners;
    const QORMathPoint incentre = a + ((b - a) * lengths[1] + (c - a) * lengths[2]) * (1 / border);
    std::vector<Place> places;
    for (const QORMathPoint& corner : corners)
      places.push_back({corner + (incentre - corner) * share, normal, area});
    return places;
  }
};

/// Triangles in which sides of the solids have met.
struct Places {
  std::vector<ClosedPlace> closed;
  std::vector<SharedPlace> shared;

  void Add(const QORPolyBodyOverlay& overlay, QORPolyOverlayFace* face, int triangle, double leastWidth);
  void AddShared(const Shape& shape, const std::array<bool, 2>& isWayOut, double leastWidth);
  void KeepLargest();
};

void Places::Add(const QORPolyBodyOverlay& overlay, QORPolyOverlayFace* face, int triangle,
                 double leastWidth) {
  const auto& operands = overlay.GetOperands();
  const auto nbClosed = std::count_if(operands.begin(), operands.end(),
                                      [&](const auto* operand) { return IsClosed(face, triangle, operand); });
  const bool isShared = nbClosed == 0 && IsShared(face, triangle, operands);
  if (nbClosed == 0 && !isShared) return;
  const Shape shape(face, triangle);
  if (!shape.IsWiderThan(leastWidth)) return;
  for (const QORPolyOverlayOperand* operand : operands)
    if (IsClosed(face, triangle, operand))
      closed.push_back({shape.GetMiddle(), operand->index, nbClosed > 1});
  if (isShared)
    AddShared(shape, {GetTriangleFirstWN(face, triangle, 0) > 0, GetTriangleFirstWN(face, triangle, 1) > 0},
              leastWidth);
}

void Places::AddShared(const Shape& shape, const std::array<bool, 2>& isWayOut, double leastWidth) {
  shared.push_back({shape.GetMiddle(), isWayOut});
  // A face at a small angle to a wall may have come across it in one corner only.
  for (const Place& corner : shape.GetCorners(leastWidth)) shared.push_back({corner, isWayOut});
}

void Places::KeepLargest() {
  const auto reduce = [](auto& places) {
    if (places.size() <= MostPlaces) return;
    std::nth_element(places.begin(), places.begin() + MostPlaces, places.end(),
                     [](const Place& a, const Place& b) { return a.area > b.area; });
    places.erase(places.begin() + MostPlaces, places.end());
  };
  reduce(closed);
  reduce(shared);
}

Places FindPlaces(const QORPolyBodyOverlay& overlay, double leastWidth) {
  Places places;
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands())
    for (QORPolyOverlayFace* face : operand->faces)
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
        if (!IsTriangleKept(face, triangle)) places.Add(overlay, face, triangle, leastWidth);
  places.KeepLargest();
  return places;
}

/// Returns the vertices that have been joined with others of their own solid. Where sides of one solid have
/// met, each triangle has such a corner.
KeySet<Tip> FindJoinedVertices(const QORPolyBodyOverlay& overlay) {
  KeySet<Tip> joined;
  std::vector<std::pair<Tip, Tip>> vertices;  // each after its place
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands()) {
    if (operand->dimensions != QORPolyOverlayOperand::Solids) continue;
    vertices.clear();
    for (const Tip& tip : OperandTipIterator(operand))
      vertices.emplace_back(GetPermanentRefKey(overlay, tip), tip);
    std::sort(vertices.begin(), vertices.end());
    for (std::size_t i = 1; i < vertices.size(); ++i)
      if (vertices[i - 1].first == vertices[i].first) {
        joined.Insert(vertices[i - 1].second);
        joined.Insert(vertices[i].second);
      }
  }
  return joined;
}

/// A triangle, named by the places of its corners.
struct Layer {
  std::array<Tip, 3> corners;
  int solid;
  bool isTurned;
  Triangle triangle;
};

/// Returns the triangles that have one of these corners, sorted by their places. Null stands for all corners.
std::vector<Layer> CollectLayers(const QORPolyBodyOverlay& overlay, const KeySet<Tip>* corners) {
  std::vector<Layer> layers;
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands()) {
    if (operand->dimensions != QORPolyOverlayOperand::Solids) continue;
    for (const QORPolyOverlayFace* face : operand->faces)
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
        Layer layer = {{}, operand->index, false, Triangle(face, triangle)};
        auto& [a, b, c] = layer.corners;
        if (FAILED(GetTriangleTipHandles(face, triangle, layer.corners.data()))) continue;
        if (corners && !corners->Contains(a) && !corners->Contains(b) && !corners->Contains(c)) continue;
        for (Tip& corner : layer.corners) corner = GetPermanentRefKey(overlay, corner);
        if (a == b || b == c || a == c) continue;
        for (const auto& [first, second] : {std::pair(&a, &b), std::pair(&b, &c), std::pair(&a, &b)})
          if (*second < *first) {
            std::swap(*first, *second);
            layer.isTurned = !layer.isTurned;
          }
        layers.push_back(layer);
      }
  }
  std::ranges::sort(layers, {}, &Layer::corners);
  return layers;
}

/// The same as `FindPlaces`, before one triangle has come to stand for all that lie on each other. Leaves out
/// places that both solids have closed, and triangles that have none of the corners.
Places FindPlacesBetweenPasses(const QORPolyBodyOverlay& overlay, double leastWidth,
                               const KeySet<Tip>* corners) {
  const std::vector<Layer> layers = CollectLayers(overlay, corners);
  Places places;
  for (auto first = layers.begin(), end = first; first != layers.end(); first = end) {
    std::array<int, 2> nbSides = {}, jump = {};
    for (end = first; end != layers.end() && end->corners == first->corners; ++end) {
      ++nbSides[end->solid];
      jump[end->solid] += end->isTurned == first->isTurned ? 1 : -1;
    }
    if (end - first < 2) continue;
    const std::array<bool, 2> isClosed = {nbSides[0] > 0 && jump[0] == 0, nbSides[1] > 0 && jump[1] == 0};
    const bool isShared = jump[0] != 0 && jump[1] != 0;
    if (isClosed[0] == isClosed[1] && !isShared) continue;
    const Shape shape(overlay.GetFace(first->triangle.cellId), first->triangle.triangle);
    if (!shape.IsWiderThan(leastWidth)) continue;
    if (isShared)
      places.AddShared(shape, {jump[0] > 0, jump[1] > 0}, leastWidth);
    else
      places.closed.push_back({shape.GetMiddle(), isClosed[1], false});
  }
  places.KeepLargest();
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

template <class AnyPlace>
void SolidWalls::Cross(std::vector<AnyPlace>& places, double reach) const {
  if (places.empty()) return;
  std::sort(places.begin(), places.end(),
            [](const Place& a, const Place& b) { return a.point.x < b.point.x; });
  for (const auto& [corners, triangle, solid] : _sides) {
    std::array<double, 3> low, high;
    for (const int axis : {0, 1, 2}) {
      const auto [least, most] = std::minmax({corners[0][axis], corners[1][axis], corners[2][axis]});
      low[axis] = least - reach;
      high[axis] = most + reach;
    }
    const auto isWithin = [&](const Place& place, int axis) {
      return place.point[axis] >= low[axis] && place.point[axis] <= high[axis];
    };
    const QORMathVector side = (corners[1] - corners[0]) ^ (corners[2] - corners[0]);
    Crossing crossing = {0, false, triangle};
    auto place = std::partition_point(places.begin(), places.end(),
                                      [&](const Place& p) { return p.point.x < low[0]; });
    for (; place != places.end() && place->point.x <= high[0]; ++place)
      if (isWithin(*place, 1) && isWithin(*place, 2) && place->Cross(corners, side, reach, crossing))
        place->Add(crossing, solid);
  }
}

bool SolidWalls::FindLost(const QORPolyBodyOverlay& overlay, double tolerance, const WallLosses& losses,
                          KeySet<Triangle>& lost) const {
  Places places = FindPlaces(overlay, LeastWidth * tolerance);
  if (!losses.common) std::erase_if(places.closed, [](const ClosedPlace& place) { return place.isCommon; });
  if (!losses.swept[0] && !losses.swept[1]) places.shared.clear();
  Cross(places.closed, Reach * tolerance);
  Cross(places.shared, Reach * tolerance);
  bool hasLostWall = false;
  for (ClosedPlace& place : places.closed) hasLostWall |= place.FindLostWall(tolerance, lost);
  for (const SharedPlace& place : places.shared)
    hasLostWall |= place.FindSweptWall(tolerance, losses.swept, lost);
  return hasLostWall;
}

bool SolidWalls::FindLostEarly(const QORPolyBodyOverlay& overlay, double tolerance,
                               KeySet<Triangle>& lost) const {
  const KeySet<Tip> joined = FindJoinedVertices(overlay);
  if (joined.IsEmpty()) return false;
  Places places = FindPlacesBetweenPasses(overlay, LeastWidth * tolerance, &joined);
  Cross(places.closed, Reach * tolerance);
  bool hasLostWall = false;
  for (ClosedPlace& place : places.closed) hasLostWall |= place.FindLostWall(tolerance, lost);
  if (!hasLostWall) return false;
  places = FindPlacesBetweenPasses(overlay, LeastWidth * tolerance, nullptr);
  Cross(places.shared, Reach * tolerance);
  for (const SharedPlace& place : places.shared) place.FindSweptWall(tolerance, {true, true}, lost);
  return true;
}

}  // namespace PolyOverlay
