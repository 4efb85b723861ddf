/*
 * Carries marks on overlay triangles through a pass in which triangles are split, renumbered,
 * removed and moved. PassTracker holds the marks, keyed by face id and triangle index, and listens
 * to the overlay so that the keys stay right. ContactPolygonStore gathers contact polygons per
 * triangle and turns them into InContact marks, either on the pieces when the triangle is replaced
 * or on the whole triangle in Flush. NormalTurnWatch keeps the normals from before the first move,
 * and MarkTurnedTriangles compares them with the current ones.
 */
#include "PolyHWOPassTracking.h"

#include <algorithm>
#include <span>
#include <utility>

#include "PolyHWOEngineOptions.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyPolygon2D.h"

namespace Poly::HWO {

using namespace PolyOverlay;
using PolyOverlay::Triangle;  // Poly has one, too

namespace {

/// Returns true if a vertex moves so far that its triangles are no longer the same.
bool IsDisturbing(const QORPolyBodyOverlay& overlay, double squareDistance) {
  // The limit is squared because the distance is; a move of exactly the resolution does not count.
  const double resolution = GetResolution(overlay.GetOptions());
  return squareDistance > resolution * resolution;
}

/// It is zero for a triangle without area.
QORMathVector GetUnitNormal(const QORPolyBodyOverlay& overlay, const Triangle& triangle) {
  QORMathPoint corners[3];
  if (FAILED(GetTrianglePositions(overlay, triangle, corners))) return {};
  const QORMathVector normal = (corners[1] - corners[0]) ^ (corners[2] - corners[0]);
  const double length = normal.Norm();
  return length > 0 ? normal / length : normal;
}

/// Returns true if, seen along the normal, a line through two points of `a` has all of `a` on one side and
/// all of `b` on the other. The points may stand in any order.
bool Separates(std::span<const QORMathPoint> a, std::span<const QORMathPoint> b,
               const QORMathVector& normal) {
  // Both directions of a pair are tried, so it is enough to look for `a` on the left. A pair of
  // equal points gives 0 for every side and so separates nothing.
  for (const QORMathPoint& from : a)
    for (const QORMathPoint& to : a) {
      const auto side = [&](const QORMathPoint& point) { return ((to - from) ^ (point - from)) * normal; };
      const auto isLeft = [&](const QORMathPoint& point) { return side(point) > 0; };
      const auto isRight = [&](const QORMathPoint& point) { return side(point) < 0; };
      // Points of `b` on the line are allowed, so shapes that merely share an edge count as
      // separate. With the normal along z, the line from (0,0) to (1,0) has (0,1) of `a` on its
      // left and (0,-1) of `b` on its right. One point of `b` must be strictly to the right, or a
      // `b` lying wholly on the line would pass.
      if (std::none_of(a.begin(), a.end(), isRight) && std::none_of(b.begin(), b.end(), isLeft) &&
          std::any_of(b.begin(), b.end(), isRight))
        return true;
    }
  return false;
}

// Moves the entry to its new key without copying the value. If `to` already has an entry, that one
// stays and the moved one is dropped.
template <class Value>
void Renumber(std::map<Triangle, Value>& map, const Triangle& from, const Triangle& to) {
  if (auto node = map.extract(from)) {
    node.key() = to;
    map.insert(std::move(node));
  }
}

}  // namespace

PassTracker::PassTracker(QORPolyBodyOverlay& overlay, Poly::Overlay::ElementsList& elements)
    : _overlay(overlay), _elements(elements) {
  // The overlay keeps this address until the destructor takes it back, so it must outlive the
  // tracker.
  overlay.AddObserver(this);
  overlay.AddCellObserver(this);
}

PassTracker::~PassTracker() {
  _overlay.RemoveObserver(this);
  _overlay.RemoveCellObserver(this);
}

// True if at least one of the given marks is set; a triangle without an entry has none.
bool PassTracker::Has(const Triangle& triangle, unsigned marks) const {
  const auto found = _marks.find(triangle);
  return found != _marks.end() && (found->second & marks);
}

unsigned PassTracker::Count(Mark mark) const {
  return static_cast<unsigned>(
      std::count_if(_marks.begin(), _marks.end(), [mark](const auto& entry) { return entry.second & mark; }));
}

void PassTracker::Rename(const Triangle& former, const Triangle& triangle) {
  Renumber(_marks, former, triangle);
}

void PassTracker::DisturbAround(QORPolyOverlayCell* cell, int vertex) {
  for (const OrientedTriangle& around : TipTriangleIterator(cell, vertex)) Add(around.GetKey(), Disturbed);
}

// Without this, a later triangle with the same index would inherit the marks.
void PassTracker::PrepareToRemoveTriangle(QORPolyOverlayFace* face, int triangle) {
  _marks.erase({face->id, triangle});
}

void PassTracker::ReactToUpdateTriangle(QORPolyOverlayFace* face, int formerTriangle, int triangle, int,
                                        int) {
  Rename({face->id, formerTriangle}, {face->id, triangle});
}

// Records the explicit tips that support the new point as changed; implicit ones are passed over.
void PassTracker::AddPoint(QORPolyOverlayPoint* point) {
  for (const QORPolyCopoint& side : point->side)
    if (const QORPolyOverlayTip* tip = side.support->AsTip(); tip && !tip->IsImplicit())
      _elements.changedTips.Insert(Tip(tip->cell, tip->index));
}

// Disturbs the triangles around the supporting tips, provided that the watch is on and the point's
// sides lay further apart than the resolution.
void PassTracker::RemovePoint(QORPolyOverlayPoint* point) {
  if (!watchesRemovedPoints || !IsDisturbing(_overlay, point->GetCopointSquareDistance())) return;
  for (const QORPolyCopoint& side : point->side)
    if (const QORPolyOverlayTip* tip = side.support->AsTip(); tip && !tip->IsImplicit())
      DisturbAround(tip->cell, tip->index);
}

void ContactPolygonStore::AddPolygon(const ContactRecord& contact, int side) {
  constexpr int Corners = 3;
  const Triangle triangle = contact.sides[side].GetTriangle();
  // The mark already holds for the whole triangle, so its polygons no longer matter.
  if (_tracker.Has(triangle, PassTracker::InContact)) return;
  Polygon polygon;
  int corners = 0;
  for (const ContactPointRecord& point : contact.points) {
    polygon.push_back(point.registered ? point.registered->GetPosition() : point.position);
    corners += point.place.GetKind(side) == QORPolyIntersectionPoint::Corner;
  }
  // A polygon with three points at corners covers the triangle, so whatever piece is cut from it
  // is in contact. With two corners it may cover a part, and the pieces must be tested against it
  // later.
  if (corners >= Corners)
    _tracker.Add(triangle, PassTracker::InContact);
  else
    _polygons[triangle].push_back(std::move(polygon));
}

// Polygons still stored belong to triangles that were not cut, so these are marked as a whole.
void ContactPolygonStore::Flush() {
  for (const auto& entry : _polygons) _tracker.Add(entry.first, PassTracker::InContact);
  _polygons.clear();
}

// Saves what ReactToNewTriangle needs to know about the old triangle. It must run while that
// triangle still has its marks and its corner positions.
void ContactPolygonStore::PrepareToReplaceTriangle(QORPolyOverlayFace* face, int triangle,
                                                   const QORPolyPolygon2D& pieces) {
  if (pieces.GetNbFaces() <= 1) return;
  const Triangle key(face->id, triangle);
  _isWhole = _tracker.Has(key, PassTracker::InContact);
  _normal = GetUnitNormal(_overlay, key);
  _current.clear();
  // Taking the polygons out also keeps Flush from marking the replaced triangle.
  if (auto node = _polygons.extract(key)) _current = std::move(node.mapped());
}

void ContactPolygonStore::ReactToNewTriangle(QORPolyOverlayFace* face, int triangle) {
  const Triangle key(face->id, triangle);
  QORMathPoint corners[3];
  if (FAILED(GetTrianglePositions(_overlay, key, corners))) return;
  // Both calls are needed, as the separating line may run along an edge of either shape. With a
  // zero normal nothing separates, and the piece counts as overlapping.
  const auto overlaps = [&](const Polygon& polygon) {
    return !Separates(corners, polygon, _normal) && !Separates(polygon, corners, _normal);
  };
  if (_isWhole || std::any_of(_current.begin(), _current.end(), overlaps))
    _tracker.Add(key, PassTracker::InContact);
}

NormalTurnWatch::NormalTurnWatch(QORPolyBodyOverlay& overlay, PassTracker& tracker, unsigned pass)
    : _overlay(overlay), _tracker(tracker) {
  // The limits are 60, about 75.5 and 90 degrees, so later passes tolerate larger turns. Pass 0
  // takes 0.5, pass 1 takes 0.25, and pass 5 is cut to index 2 and takes 0.
  constexpr double LeastCosines[] = {0.5, 0.25, 0};
  _leastCosine = LeastCosines[std::min<std::size_t>(pass, std::size(LeastCosines) - 1)];
  overlay.AddCellObserver(this);
}

NormalTurnWatch::~NormalTurnWatch() { _overlay.RemoveCellObserver(this); }

// A turn of 70 degrees has the cosine 0.34: below 0.5, so it is marked in pass 0, but not below
// 0.25 in pass 1. A triangle that has lost its area gives 0, which the limit 0 lets through. One
// that is already Disturbed is raised to DoublyDisturbed.
void NormalTurnWatch::MarkTurnedTriangles() {
  for (const auto& [triangle, normal] : _normals)
    if (normal * GetUnitNormal(_overlay, triangle) < _leastCosine)
      _tracker.Add(triangle, _tracker.Has(triangle, PassTracker::Disturbed) ? PassTracker::DoublyDisturbed
                                                                            : PassTracker::Disturbed);
}

void NormalTurnWatch::PrepareToRemoveTriangle(QORPolyOverlayFace* face, int triangle) {
  _normals.erase({face->id, triangle});
}

// An existing entry is kept, so several small moves add up and are measured against the normal
// before the first one.
void NormalTurnWatch::PrepareToSetVertexPosition(QORPolyOverlayCell* cell, int vertex) {
  for (const OrientedTriangle& around : TipTriangleIterator(cell, vertex))
    _normals.try_emplace(around.GetKey(), GetUnitNormal(_overlay, around.GetKey()));
  // There is room for one position, so the reaction to a move must come before the next move is
  // prepared.
  _formerPosition = GetCellVertexPosition(cell, vertex);
}

void NormalTurnWatch::ReactToSetVertexPosition(QORPolyOverlayCell* cell, int vertex) {
  if (IsDisturbing(_overlay, GetCellVertexPosition(cell, vertex).SquareDistanceTo(_formerPosition)))
    _tracker.DisturbAround(cell, vertex);
}

void NormalTurnWatch::ReactToUpdateTriangle(QORPolyOverlayFace* face, int formerTriangle, int triangle, int,
                                            int) {
  Renumber(_normals, {face->id, formerTriangle}, {face->id, triangle});
}

// The new index comes first here, unlike in ReactToUpdateTriangle.
void NormalTurnWatch::ReactToRenameTriangle(QORPolyOverlayFace* face, int triangle, int formerTriangle) {
  if (triangle == formerTriangle) return;
  const Triangle former(face->id, formerTriangle), key(face->id, triangle);
  _tracker.Rename(former, key);
  _tracker.Add(key, PassTracker::DoublyDisturbed);
  // The old normal is not carried over; the turn is measured from the renamed triangle's present
  // shape.
  _normals.erase(former);
  _normals.try_emplace(key, GetUnitNormal(_overlay, key));
}

}  // namespace Poly::HWO
