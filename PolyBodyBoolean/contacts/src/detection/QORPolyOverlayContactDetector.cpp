// Tells where two triangles touch. Without a tolerance the answer comes from exact signs
// (`QORPolyTriangleIntersector`), which is dear, so that most of this file is about pairs that need no such
// test. Nearly all pairs of a mesh are neighbours that have a corner or a bar in common and nothing else. The
// common corners are moved to the front of both triangles, and a look along one axis then shows in plain
// doubles that an edge through them separates the rest. With a tolerance, the places are the nearest points
// of the corners, edges and insides of both (`ContactDetectorProximity.cpp`).
//
// `s` is a side, 0 or 1, and `k` a corner, 0 to 2; edge k runs from corner k to the next one. Each side has
// an `order`: the corner that the intersector takes for its k-th one. A `Place` tells by one bit for each
// edge on which edges of the two triangles a point lies. A corner lies on two edges, and the inside on none.

#include "QORPolyOverlayContactDetector.h"

#include <algorithm>

#include "PolyExactLineLinePoint.h"
#include "PolyExactLinePlanePoint.h"
#include "PolyExceptionHR.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayTriangleStateTable.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayFace.h"

using namespace PolyOverlay;

namespace {

using Place = QORPolyIntersectionPoint;
using Order = std::array<int, 3>;

constexpr Order AsGiven = {0, 1, 2};

constexpr int Next(int k) { return k == 2 ? 0 : k + 1; }

/// +1 when the order only turns the corners, -1 when it mirrors them.
int ParityOf(const Order& order) { return order[1] == Next(order[0]) ? 1 : -1; }

/// Tells a place on the reordered triangle by the edges of the element.
int ToElementEdges(int edges, const Order& order) {
  int own = 0;
  for (int k = 0; k < 3; ++k)
    if (edges >> k & 1) own |= 1 << order[ParityOf(order) > 0 ? k : Next(k)];
  return own;
}

/// The record of the vertex, edge or triangle at a place, or null.
const QORPolyOverlayElement* FindElement(const QORPolyOverlayCell* cell, const ContactSide& side, int kind,
                                         int k) {
  if (kind == Place::Corner) return cell->GetTip(side.vertices[k]);
  if (kind == Place::Edge) return cell->GetBar(side.vertices[k], side.vertices[Next(k)]);
  return cell->AsFace()->GetTriangle(side.number);
}

const QORPolyOverlayVertex* FindVertexCell(const QORPolyOverlayCell* cell, int vertex) {
  const QORPolyOverlayCell* owner = GetOverlayCellOfVertex(cell, vertex);
  return owner ? owner->AsVertex() : nullptr;
}

/// Two triangles seen along an axis; their first `nbShared` corners are the same.
struct Shadows {
  double corners[2][3][2];
  int nbShared;

  /// +1 or -1 when a, b, c clearly turn that way; 0 when it is too close to tell in doubles.
  static int ClearTurn(const double a[2], const double b[2], const double c[2]) {
    const double left = (a[0] - c[0]) * (b[1] - c[1]), right = (a[1] - c[1]) * (b[0] - c[0]);
    const double error = 7e-16 * (std::fabs(left) + std::fabs(right)) + 1e-300;
    return (left - right > error) - (right - left > error);
  }

  /// Returns true if the other triangle lies beyond an edge of this one, but for shared ends of that edge.
  bool HasSeparatingEdge(int side) const {
    const auto &own = corners[side], &other = corners[1 - side];
    const int outside = -ClearTurn(own[0], own[1], own[2]);
    for (int e = 0; e < 3 && outside != 0; ++e) {
      if (Next(Next(e)) < nbShared) continue;
      int k = nbShared;
      while (k < 3 && ClearTurn(own[e], own[Next(e)], other[k]) == outside) ++k;
      if (k == 3) return true;
    }
    return false;
  }
};

}  // namespace

QORPolyOverlayContactDetector::QORPolyOverlayContactDetector(const QORPolyBodyOverlay& overlay)
    : _arithmetic(overlay.GetArithmetic() ? *overlay.GetArithmetic()
                                          : QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)),
      _intersector(_arithmetic),
      _crossesStrictly(overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::TolerantEAOptimisation)) {}

HRESULT QORPolyOverlayContactDetector::SetSide(int index, QORPolyOverlayCell* cell, int nbVertices,
                                               int number, const int* vertices,
                                               const QORMathPoint* positions) {
  if (!cell || !vertices || !positions || nbVertices < 1 || nbVertices > 3) return E_FAIL;
  if (nbVertices == 3 && cell->GetDimension() != 2) return E_FAIL;
  Side& side = _sides[index];
  side.cell = cell;
  side.cellId = cell->id;
  side.nbVertices = nbVertices;
  side.number = number;
  for (int k = 0; k < 3; ++k) {
    side.vertices[k] = k < nbVertices ? vertices[k] : 0;
    if (k < nbVertices) side.positions[k] = positions[k];
  }
  if (index == 0 && nbVertices == 3) {
    const QORMathVector normal = (positions[1] - positions[0]) ^ (positions[2] - positions[0]);
    _viewAxis = std::fabs(normal.x) > std::fabs(normal.y) ? 0 : 1;
    if (std::fabs(normal.z) > std::fabs(normal[_viewAxis])) _viewAxis = 2;
  }
  const bool isTestedLater = index == 1 && DefersFlatnessTest && _tolerance == 0;
  side.isFlat = !NoFlatnessTest && !isTestedLater && IsFlat(side);
  return side.isFlat ? S_FALSE : S_OK;
}

bool QORPolyOverlayContactDetector::IsFlat(const Side& side) const {
  if (side.nbVertices < 3) return side.nbVertices == 2 && side.positions[0] == side.positions[1];
  const TriangleStateTable* states = side.cell->AsFace()->states.get();
  if (const int nbSides = states ? states->GetSideCount(side.number) : 0) return nbSides == 1;
  return _arithmetic.AreColinear(side.positions[0], side.positions[1], side.positions[2]);
}

bool QORPolyOverlayContactDetector::IsSameVertex(int first, int second) const {
  const Side &a = _sides[0], &b = _sides[1];
  if (a.cell->operand != b.cell->operand) return false;
  if (a.cell == b.cell && a.vertices[first] == b.vertices[second]) return true;
  return MakeTipKey(a.cell, a.vertices[first]) == MakeTipKey(b.cell, b.vertices[second]);
}

/// Returns how many there are.
int QORPolyOverlayContactDetector::MoveSharedVerticesFirst() {
  Order &first = _sides[0].order = AsGiven, &second = _sides[1].order = AsGiven;
  int nbShared = 0;
  if (_sides[0].cell->operand != _sides[1].cell->operand) return nbShared;
  for (int i = 0; i < 3; ++i)
    for (int j = nbShared; j < 3; ++j)
      if (_sides[0].positions[i] == _sides[1].positions[second[j]] && IsSameVertex(i, second[j])) {
        std::swap(first[i], first[nbShared]);
        std::swap(second[j], second[nbShared++]);
        break;
      }
  return nbShared;
}

/// Returns true if a corner of each triangle lies at one place. These come first then.
bool QORPolyOverlayContactDetector::MoveEqualCornerFirst() {
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j)
      if (_sides[0].positions[i] == _sides[1].positions[j]) {
        std::swap(_sides[0].order[0], _sides[0].order[i]);
        std::swap(_sides[1].order[0], _sides[1].order[j]);
        return true;
      }
  return false;
}

bool QORPolyOverlayContactDetector::AreFirstCornersJoined() const {
  const auto tipOf = [](const Side& side) { return side.cell->GetTip(side.vertices[side.order[0]]); };
  const QORPolyOverlayTip *first = tipOf(_sides[0]), *second = tipOf(_sides[1]);
  return first && second && _sides[0].cell->GetOverlay().FindPoint(first, second);
}

/// Returns true if two shared vertices are joined by several edges, so that the triangles need not share a
/// bar.
bool QORPolyOverlayContactDetector::SharesDoubledEdge(int nbShared) const {
  const Side& side = _sides[0];
  for (int k = 0; k < nbShared; ++k) {
    const QORPolyOverlayVertex* from = FindVertexCell(side.cell, side.vertices[side.order[k]]);
    const QORPolyOverlayVertex* to =
        from ? FindVertexCell(side.cell, side.vertices[side.order[Next(k)]]) : nullptr;
    if (to && CountCommonEdgeCells(from, to) > 1) return true;
  }
  return false;
}

/// Returns true if a look along the first triangle's normal proves that only the shared corners and the edge
/// between them are common. That settles the pieces of one flat region, which are in one plane only up to
/// rounding and so are the dearest pairs in space.
bool QORPolyOverlayContactDetector::AreClearlySideBySide(int nbShared) const {
  Shadows shadows;
  shadows.nbShared = nbShared;
  const int u = Next(_viewAxis), v = Next(u);
  for (int s = 0; s < 2; ++s)
    for (int k = 0; k < 3; ++k) {
      const QORMathPoint& corner = _sides[s].positions[_sides[s].order[k]];
      shadows.corners[s][k][0] = corner[u];
      shadows.corners[s][k][1] = corner[v];
    }
  return shadows.HasSeparatingEdge(0) || shadows.HasSeparatingEdge(1);
}

void QORPolyOverlayContactDetector::IntersectTriangles() {
  int nbShared = MoveSharedVerticesFirst();
  if (nbShared >= 2 && SharesDoubledEdge(nbShared)) {
    _sides[0].order = _sides[1].order = AsGiven;
    nbShared = 0;
  }
  const bool isTied =
      _dropsKnownPoint && _sides[0].cell->operand != _sides[1].cell->operand && MoveEqualCornerFirst();
  if (AreClearlySideBySide(nbShared + isTied) && (!isTied || AreFirstCornersJoined())) return;
  if (isTied) _sides[0].order = _sides[1].order = AsGiven;
  if (DefersFlatnessTest && !NoFlatnessTest && IsFlat(_sides[1])) return;
  const auto corner = [this](int side, int k) -> const QORMathPoint& {
    return _sides[side].positions[_sides[side].order[k]];
  };
  _intersector.ComputeBarycentricCoordinates(!_wantsCodesOnly);
  const int nbFound = _intersector.Intersect(corner(0, 0), corner(0, 1), corner(0, 2), corner(1, 0),
                                             corner(1, 1), corner(1, 2));
  if (nbFound <= std::min(nbShared, 2)) return;

  if (ComputeOrientation)
    _orientation = (_intersector.GetRelativeOrientation() > 0 ? 1 : -1) * ParityOf(_sides[0].order) *
                   ParityOf(_sides[1].order);
  int count = 0;
  const Place* found = _intersector.GetIntersectionPoints(count);
  for (int i = 0; i < count; ++i) AddPoint(found[i], i);
}

/// Returns true if the point is a shared vertex or is in the overlay already, and has been added as such.
bool QORPolyOverlayContactDetector::AddKnownPoint(Place place) {
  if (place.GetKind(0) == Place::Corner && place.GetKind(1) == Place::Corner &&
      IsSameVertex(place.GetNumber(0), place.GetNumber(1))) {
    _points.emplace_back(place, nullptr).isSharedVertex = true;
    return true;
  }
  const QORPolyOverlayElement* elements[2];
  for (int side = 0; side < 2; ++side) {
    elements[side] = FindElement(_sides[side].cell, _sides[side], place.GetKind(side), place.GetNumber(side));
    if (!elements[side]) return false;
  }
  QORPolyOverlayPoint* point = _sides[0].cell->GetOverlay().FindPoint(elements[0], elements[1]);
  if (point) _points.emplace_back(place, point);
  return point != nullptr;
}

/// The exact place, rounded once. So a corner stays where it is and a point in a plane along the axes stays
/// in it, where weighted sums would leave it by a few units in the last place and cost further passes.
QORMathPoint QORPolyOverlayContactDetector::GetNearestPosition(Place place) const {
  const auto corner = [&](int s, int k) { return _sides[s].positions[(place.GetNumber(s) + k) % 3]; };
  for (const int s : {0, 1})
    if (place.GetKind(s) == Place::Corner) return corner(s, 0);
  if (place.GetKind(0) == Place::Edge && place.GetKind(1) == Place::Edge)
    return Poly::Exact::UncachedLineLinePoint(corner(0, 0), corner(0, 1), corner(1, 0), corner(1, 1))
        .GetApproximation();
  const int line = place.GetKind(1) == Place::Edge;
  const auto& plane = _sides[1 - line].positions;
  return Poly::Exact::UncachedLinePlanePoint(corner(line, 0), corner(line, 1), plane[0], plane[1], plane[2])
      .GetApproximation();
}

void QORPolyOverlayContactDetector::AddPoint(Place found, int index) {
  if (found.code == 0) Poly::ThrowExceptionHR(E_FAIL);
  const Place place{static_cast<std::uint8_t>(ToElementEdges(found.GetEdges(0), _sides[0].order) |
                                              ToElementEdges(found.GetEdges(1), _sides[1].order) << 3)};
  if (_wantsCodesOnly) {
    _points.emplace_back(place, nullptr);
    return;
  }
  if (AddKnownPoint(place)) return;

  double coordinates[2][3];
  for (int s = 0; s < 2; ++s) {
    const Side& side = _sides[s];
    const double* weights = _intersector.GetBarycentricCoordinates(index, s);
    // On an edge the weights are stored from that edge's first vertex on.
    const int start = place.GetKind(s) == Place::Edge ? place.GetNumber(s) : 0;
    for (int k = 0; k < 3; ++k) coordinates[s][(side.order[k] + 3 - start) % 3] = weights[k];
  }
  QORMathPoint position = GetNearestPosition(place);
  _arithmetic.Normalize(position);
  _points.emplace_back(place, coordinates, position);
}

bool QORPolyOverlayContactDetector::HasSegment(const QORPolyOverlayPoint* from, const QORPolyOverlayPoint* to,
                                               const QORPolyOverlayElement* a,
                                               const QORPolyOverlayElement* b) {
  for (const QORPolyOverlaySegment* segment : SegmentsAround(from)) {
    const int first = segment->side[0].support != a;
    if (segment->side[first].support == a && segment->side[1 - first].support == b &&
        segment->GetOtherPoint(from) == to)
      return true;
  }
  return false;
}

/// Returns true if the overlay has all that was found: one point, or a segment between a side of each
/// triangle.
bool QORPolyOverlayContactDetector::IsKnownContact() const {
  if (_points.size() == 1) return _points[0].registered != nullptr;
  if (_points.size() != 2 || !_points[0].registered || !_points[1].registered || _tolerance != 0)
    return false;
  const Place common{static_cast<std::uint8_t>(_points[0].place.code & _points[1].place.code)};
  const QORPolyOverlayElement* bars[2];
  for (int side = 0; side < 2; ++side) {
    if (common.GetKind(side) != Place::Edge) return false;
    bars[side] = FindElement(_sides[side].cell, _sides[side], Place::Edge, common.GetNumber(side));
  }
  return HasSegment(_points[0].registered, _points[1].registered, bars[0], bars[1]);
}

HRESULT QORPolyOverlayContactDetector::Run() {
  Clear();
  const HRESULT code = Poly::CodeOf([this] { FindPoints(); });
  return code == S_OK && _points.empty() ? S_FALSE : code;
}

void QORPolyOverlayContactDetector::FindPoints() {
  if (_tolerance != 0)
    FindNearFeatures();
  else if (_sides[0].nbVertices == 3 && _sides[1].nbVertices == 3)
    IntersectTriangles();
  if (_dropsMultiPoint && _points.size() >= 3) Clear();
  if (_tolerance != 0 && !_noPolygonOrdering && !_wantsCodesOnly) {
    OrderPolygon();
    if (ComputeOrientation && _points.size() > 2) OrientPolygon();
  }
  if (_dropsKnownPoint && IsKnownContact()) Clear();
}

HRESULT QORPolyOverlayContactDetector::ComputeContact(ContactRecord& record) {
  if (_sides[0].isFlat || _sides[1].isFlat) return S_FALSE;
  const HRESULT code = Run();
  if (code == S_OK) {
    record = {{_sides[0], _sides[1]}, _isAmbiguous ? ContactRecord::AmbiguousPolygon : 0u, _points};
    record.SetOrientation(_orientation);
  }
  Clear();
  return code;
}

HRESULT QORPolyOverlayContactDetector::ComputeLocationCodes(Poly::Overlay::NonTolerantContactInfo& info) {
  if (_sides[0].isFlat || _sides[1].isFlat) return S_FALSE;
  _wantsCodesOnly = true;
  const HRESULT code = Run();
  _wantsCodesOnly = false;
  if (code == S_OK) {
    info = {{_sides[0], _sides[1]}};
    info.SetNbPoints(static_cast<int>(_points.size()));
    for (int i = 0; i < info.GetNbPoints(); ++i) info.SetPoint(i, _points[i].place);
  }
  Clear();
  return code;
}

void QORPolyOverlayContactDetector::Clear() {
  _points.clear();
  _orientation = 0;
  _isAmbiguous = false;
}
