#include "PolyOverlaySolidWalls.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>
#include <utility>

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayFilms.h"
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

/// All in tolerances. The least width is that of half a square which is two tolerances wide, because a place
/// is mostly cut into several triangles.
constexpr double LeastWidth = std::numbers::sqrt2;
/// So far from a place that has closed its two sides are looked for. Each may have moved by one. Without a
/// limit, sides would be found that have nothing to do with it, as where solids have a wall in common.
constexpr double Reach = 2.5;
/// A gap, or a wall that both solids have lost, may vanish if it is no wider than the first, and a wall of
/// one solid alone if it is no thicker than the second. If that were 0, solids of one operand that touch
/// could not be cut, and if it were 1, plates as thin as the tolerance would lose their corners.
constexpr double LeastShared = 1, LeastThickness = 0.5;

using Sides = Poly::LineDepths<SolidSide>;
using Crossing = Sides::Crossing;

/// A point in a triangle of the overlay, and the line through it along the normal.
struct Place {
  QORMathPoint point;
  QORMathVector normal;
};

/// A triangle in which the sides of a solid have met or changed places.
struct ClosedPlace : Place {
  int solid;
  bool isCommon;  ///< another solid has closed there, too

  bool FindLostWall(std::span<const Crossing> crossings, double tolerance, KeySet<Triangle>& sides) const;
};

/// The two nearest sides that face opposite ways have closed. Where there are none, a part of the surface has
/// only folded over.
bool ClosedPlace::FindLostWall(std::span<const Crossing> crossings, double tolerance,
                               KeySet<Triangle>& sides) const {
  const Crossing *previous = nullptr, *low = nullptr, *high = nullptr;
  double nearest = HUGE_VAL;
  for (const Crossing& crossing : crossings) {
    if (crossing.change.solid != solid) continue;
    const Crossing* const before = std::exchange(previous, &crossing);
    if (!before || before->change.isWayOut == crossing.change.isWayOut) continue;
    const double farther = std::max(std::fabs(before->height), std::fabs(crossing.height));
    if (farther >= nearest) continue;
    nearest = farther;
    low = before;
    high = &crossing;
  }
  if (!low) return false;
  const bool isGap = low->change.isWayOut;
  if (high->height - low->height <= (isGap || isCommon ? LeastShared : LeastThickness) * tolerance)
    return false;
  sides.Insert(low->change.triangle);
  sides.Insert(high->change.triangle);
  return true;
}

/// A triangle in which a side of one solid has met a side of the other.
struct SharedPlace : Place {
  std::array<bool, 2> isWayOut;  ///< for the side of each solid

  /// Looks only at the walls of the solids that count.
  bool FindSweptWall(std::span<const Crossing> crossings, double tolerance, const std::array<bool, 2>& counts,
                     KeySet<Triangle>& sides) const;

 private:
  const Crossing* FindSide(std::span<const Crossing> crossings, int solid) const;
};

/// Returns the side that lies here now, as it was before the passes.
const Crossing* SharedPlace::FindSide(std::span<const Crossing> crossings, int solid) const {
  const Crossing* nearest = nullptr;
  for (const Crossing& crossing : crossings)
    if (crossing.change.solid == solid && crossing.change.isWayOut == isWayOut[solid] &&
        (!nearest || std::fabs(crossing.height) < std::fabs(nearest->height)))
      nearest = &crossing;
  return nearest;
}

/// Returns the other side of the wall that begins with the given one.
const Crossing* FindFarSide(std::span<const Crossing> crossings, const Crossing& side) {
  const Crossing* nearest = nullptr;
  double thickness = HUGE_VAL;
  for (const Crossing& crossing : crossings) {
    const double inward = (side.height - crossing.height) * (side.change.isWayOut ? 1 : -1);
    if (crossing.change.solid != side.change.solid || crossing.change.isWayOut == side.change.isWayOut ||
        inward <= 0 || inward >= thickness)
      continue;
    thickness = inward;
    nearest = &crossing;
  }
  return nearest;
}

/// The side of one solid has come here across a whole wall of the other one if that wall lay between them.
bool SharedPlace::FindSweptWall(std::span<const Crossing> crossings, double tolerance,
                                const std::array<bool, 2>& counts, KeySet<Triangle>& sides) const {
  const std::array<const Crossing*, 2> side = {FindSide(crossings, 0), FindSide(crossings, 1)};
  if (!side[0] || !side[1]) return false;
  std::array<const Crossing*, 2> farSide = {};
  std::array<double, 2> thickness = {HUGE_VAL, HUGE_VAL};
  for (const int i : {0, 1})
    if ((farSide[i] = FindFarSide(crossings, *side[i])))
      thickness[i] = std::fabs(farSide[i]->height - side[i]->height);
  if (std::max(thickness[0], thickness[1]) <= LeastShared * tolerance) return false;
  bool isSwept = false;
  for (const int i : {0, 1}) {
    if (!counts[i] || !farSide[i] || thickness[i] <= LeastThickness * tolerance) continue;
    const double height = farSide[i]->height;
    if ((height - side[i]->height) * (side[1 - i]->height - height) <= 0) continue;
    sides.Insert(side[i]->change.triangle);
    sides.Insert(farSide[i]->change.triangle);
    isSwept = true;
  }
  return isSwept;
}

/// Returns true unless the triangle belongs to a shell that is inside out, so that its normal points into the
/// solid.
bool IsTurnedOutwards(const QORPolyOverlayFace* face, int triangle) {
  return GetTriangleFirstWN(face, triangle, face->operand->index) >= 0;
}

/// Returns true if the triangle stands for both sides of the solid, or if the solid is inside out beside it.
bool HaveSidesMet(QORPolyOverlayFace* face, int triangle, const QORPolyOverlayOperand* solid) {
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
  std::array<QORMathPoint, 3> corners;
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
    return {a + ((b - a) + (c - a)) * (1.0 / 3), normal};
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
      places.push_back({corner + (incentre - corner) * share, normal});
    return places;
  }
};

/// Triangles in which sides of the solids have met.
struct Places {
  std::vector<ClosedPlace> closed;
  std::vector<SharedPlace> shared;

  void Add(const QORPolyBodyOverlay& overlay, QORPolyOverlayFace* face, int triangle, double leastWidth);
  void AddShared(const Shape& shape, const std::array<bool, 2>& isWayOut, double leastWidth);
  /// Adds the sides of walls and gaps of which only a film is left. Without them, an intersection that takes
  /// in a narrowing strip at the edge of a plate thinner than the tolerance would be empty.
  void AddFilms(const QORPolyBodyOverlay& overlay, double tolerance);
};

void Places::Add(const QORPolyBodyOverlay& overlay, QORPolyOverlayFace* face, int triangle,
                 double leastWidth) {
  const auto& operands = overlay.GetOperands();
  const auto nbClosed = std::count_if(operands.begin(), operands.end(), [&](const auto* operand) {
    return HaveSidesMet(face, triangle, operand);
  });
  const bool isShared = nbClosed == 0 && IsShared(face, triangle, operands);
  if (nbClosed == 0 && !isShared) return;
  const Shape shape(face, triangle);
  if (!shape.IsWiderThan(leastWidth)) return;
  for (const QORPolyOverlayOperand* operand : operands)
    if (HaveSidesMet(face, triangle, operand))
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

/// Calls `take` with each triangle of touched faces that is in play, and with one of each untouched face.
template <class Take>
void ForEachInPlay(const QORPolyBodyOverlay& overlay, const Take& take) {
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands())
    for (QORPolyOverlayFace* face : operand->faces)
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
        if (!IsInPlay(face, triangle)) continue;
        take(face, triangle);
        if (face->IsUntouched()) break;
      }
}

/// Returns the regions between two sides of the solid where only a film is left: both sides have come to the
/// same corners, but have other diagonals. The film would go over to what lies around it.
std::vector<int> FindFilmsOfSolid(const QORPolyBodyOverlay& overlay, int solid, double thickness) {
  FilmFinder finder(thickness);
  const auto forEachSide = [&](const auto& take) {
    ForEachInPlay(overlay, [&](const QORPolyOverlayFace* face, int triangle) {
      unsigned back = 0, front = 0;
      GetTriangleSideVolumes(face, triangle, back, front);
      FilmFinder::Sides sides;
      sides.back = static_cast<int>(back);
      sides.front = static_cast<int>(front);
      sides.isBoundary = GetTriangleFirstWN(face, triangle, solid) != 0;
      sides.isFar = face->IsUntouched();
      for (const int operand : {0, 1}) sides.isOf[operand] = GetTriangleFirstWN(face, triangle, operand) != 0;
      QORMathPoint corners[3];
      face->mesh->GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
      take(sides, corners);
    });
  };
  forEachSide([&](const auto& sides, const auto& corners) { finder.Measure(sides, corners); });
  if (!finder.EndMeasuring()) return {};
  forEachSide([&](const auto& sides, const auto& corners) { finder.Collect(sides, corners); });
  return finder.GetFilms();
}

void Places::AddFilms(const QORPolyBodyOverlay& overlay, double tolerance) {
  const auto& operands = overlay.GetOperands();
  if (operands.size() != 2) return;
  std::array<std::vector<int>, 2> films;
  for (const int solid : {0, 1})
    if (operands[solid]->dimensions == QORPolyOverlayOperand::Solids)
      films[solid] = FindFilmsOfSolid(overlay, solid, MostFilmThickness * tolerance);
  if (films[0].empty() && films[1].empty()) return;
  ForEachInPlay(overlay, [&](const QORPolyOverlayFace* face, int triangle) {
    unsigned back = 0, front = 0;
    GetTriangleSideVolumes(face, triangle, back, front);
    const auto isFilm = [&](int solid) {
      return std::ranges::binary_search(films[solid], static_cast<int>(back)) ||
             std::ranges::binary_search(films[solid], static_cast<int>(front));
    };
    const std::array<bool, 2> isClosed = {isFilm(0), isFilm(1)};
    if (!isClosed[0] && !isClosed[1]) return;
    const Shape shape(face, triangle);
    if (!shape.IsWiderThan(LeastWidth * tolerance)) return;
    for (const int solid : {0, 1})
      if (isClosed[solid]) closed.push_back({shape.GetMiddle(), solid, isClosed[1 - solid]});
  });
}

Places FindPlaces(const QORPolyBodyOverlay& overlay, double leastWidth) {
  Places places;
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands())
    for (QORPolyOverlayFace* face : operand->faces)
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
        if (IsInPlay(face, triangle)) places.Add(overlay, face, triangle, leastWidth);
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
  bool isTurned;  ///< against the order of the corners
  bool isTurnedOutwards;
  Triangle triangle;
};

/// Returns the triangles that have one of these corners, sorted by their places. Null stands for all corners.
std::vector<Layer> CollectLayers(const QORPolyBodyOverlay& overlay, const KeySet<Tip>* corners) {
  std::vector<Layer> layers;
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands()) {
    if (operand->dimensions != QORPolyOverlayOperand::Solids) continue;
    for (const QORPolyOverlayFace* face : operand->faces)
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
        Layer layer = {{}, operand->index, false, IsTurnedOutwards(face, triangle), Triangle(face, triangle)};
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
      jump[end->solid] += (end->isTurned == first->isTurned) == end->isTurnedOutwards ? 1 : -1;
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
  return places;
}

/// Calls `find` with each place and the sides that a line through it meets nearby, the lowest first. Returns
/// true if one of the calls does.
template <class AnyPlace, class Find>
bool FindAny(const std::vector<AnyPlace>& places, const Sides& sides, double tolerance, const Find& find) {
  bool hasFound = false;
  std::vector<Crossing> crossings;
  for (const AnyPlace& place : places) {
    sides.GetCrossings(place.point, place.normal, crossings, Reach * tolerance);
    hasFound |= find(place, crossings);
  }
  return hasFound;
}

}  // namespace

SolidWalls::SolidWalls(const QORPolyBodyOverlay& overlay) : _threadMode(overlay.GetThreadMode()) {
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands()) {
    if (operand->dimensions != QORPolyOverlayOperand::Solids) continue;
    for (const QORPolyOverlayFace* face : operand->faces)
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
        std::array<QORMathPoint, 3> corners;
        face->mesh->GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
        _sides.Add(corners, {Triangle(face, triangle), operand->index, IsTurnedOutwards(face, triangle)});
      }
  }
}

/// Most bodies only cross each other, and no line is ever asked for.
const SolidWalls::Sides& SolidWalls::GetSides() {
  if (!std::exchange(_areSidesReady, true)) _sides.Build(_threadMode);
  return _sides;
}

bool SolidWalls::FindLost(const QORPolyBodyOverlay& overlay, double tolerance, const WallLosses& losses,
                          KeySet<Triangle>& lost) {
  Places places = FindPlaces(overlay, LeastWidth * tolerance);
  places.AddFilms(overlay, tolerance);
  if (!losses.common) std::erase_if(places.closed, [](const ClosedPlace& place) { return place.isCommon; });
  if (!losses.swept[0] && !losses.swept[1]) places.shared.clear();
  if (places.closed.empty() && places.shared.empty()) return false;
  const bool hasClosed =
      FindAny(places.closed, GetSides(), tolerance, [&](const ClosedPlace& place, const auto& crossings) {
        return place.FindLostWall(crossings, tolerance, lost);
      });
  const bool hasSwept =
      FindAny(places.shared, GetSides(), tolerance, [&](const SharedPlace& place, const auto& crossings) {
        return place.FindSweptWall(crossings, tolerance, losses.swept, lost);
      });
  return hasClosed || hasSwept;
}

bool SolidWalls::FindLostEarly(const QORPolyBodyOverlay& overlay, double tolerance, KeySet<Triangle>& lost) {
  const KeySet<Tip> joined = FindJoinedVertices(overlay);
  if (joined.IsEmpty()) return false;
  Places places = FindPlacesBetweenPasses(overlay, LeastWidth * tolerance, &joined);
  if (places.closed.empty()) return false;
  const bool hasClosed =
      FindAny(places.closed, GetSides(), tolerance, [&](const ClosedPlace& place, const auto& crossings) {
        return place.FindLostWall(crossings, tolerance, lost);
      });
  if (!hasClosed) return false;
  places = FindPlacesBetweenPasses(overlay, LeastWidth * tolerance, nullptr);
  FindAny(places.shared, GetSides(), tolerance, [&](const SharedPlace& place, const auto& crossings) {
    return place.FindSweptWall(crossings, tolerance, {true, true}, lost);
  });
  return true;
}

}  // namespace PolyOverlay
