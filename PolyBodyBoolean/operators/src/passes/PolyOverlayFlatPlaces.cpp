#include "PolyOverlayFlatPlaces.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <queue>
#include <random>
#include <tuple>
#include <utility>
#include <vector>

#include "PolyOverlayChildWriter.h"
#include "PolyOverlayElementsInRangeOperator.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlaySearchTrees.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORTolerance.h"

namespace PolyOverlay {
namespace {

/// First each triangle takes the vertices of the other operand that lie in it. From there, diagonals are
/// turned in all that is flat around them. Elsewhere the triangles stay as they are.
class FlatPlaces {
 public:
  /// The tips are the corners of the triangles.
  FlatPlaces(QORPolyBodyOverlay& overlay, KeySet<Triangle> triangles, KeySet<Tip> tips, double range,
             double distance)
      : _overlay(overlay),
        _triangles(std::move(triangles)),
        _tips(std::move(tips)),
        _range(range),
        _distance(distance) {}

  HRESULT Run() {
    HRESULT code = ExchangeVertices();
    if (FAILED(code) || _pieces.IsEmpty()) return code;
    SpreadOverFlatPlaces();
    code = ShortenDiagonals();
    if (SUCCEEDED(code)) code = FindOrigins();
    return FAILED(code) ? code : _overlay.UpdateKDTrees(ApplyChangesAndRebuild);
  }

 private:
  /// A bar inside a face, with the vertices opposite: first that to the left of the way from a to b.
  struct Quadrangle {
    QORPolyOverlayFace* face = nullptr;
    int a = 0, b = 0;
    std::array<int, 2> triangles{};
    std::array<int, 2> opposite{};
  };
  /// The gain, the face and the ends of the bar. The largest gain comes first.
  using Flip = std::tuple<double, unsigned, int, int>;

  HRESULT ShortenDiagonals();
  void PushSides(QORPolyOverlayFace* face, int triangle, std::priority_queue<Flip>& flips) const;
  bool FindQuadrangle(QORPolyOverlayFace* face, int a, int b, Quadrangle& found) const;
  /// Its ends, then the vertices opposite.
  std::array<QORMathPoint, 4> GetCorners(const Quadrangle& place) const {
    std::array<QORMathPoint, 4> corners;
    place.face->GetVertexPosition(place.a, corners[0]);
    place.face->GetVertexPosition(place.b, corners[1]);
    place.face->GetVertexPosition(place.opposite[0], corners[2]);
    place.face->GetVertexPosition(place.opposite[1], corners[3]);
    return corners;
  }
  bool IsFlat(const Quadrangle& place) const;
  double ComputeGain(const Quadrangle& place) const;
  void SpreadOverFlatPlaces();

  HRESULT ExchangeVertices();
  HRESULT FindPlace(const Tip& tip, const QORMathPoint& position, Triangle& place);
  bool LiesIn(const QORMathPoint& point, const std::array<QORMathPoint, 3>& corners) const;
  HRESULT Subdivide(const Triangle& triangle, std::vector<QORMathPoint> points);

  void RememberTriangles();
  HRESULT FindOrigins() const;

  QORPolyBodyOverlay& _overlay;
  KeySet<Triangle> _triangles;  ///< that may change
  /// What a triangle was before.
  struct Former {
    std::array<QORMathPoint, 3> corners;
    int origin;
  };
  std::map<Triangle, Former> _former;
  KeySet<Tip> _tips;
  KeySet<Triangle> _pieces;  ///< around the new vertices, then all in the same flat places
  double _range, _distance;
  KeySet<Triangle> _around;  ///< of the vertex at hand
};

// ---- diagonals ----

/// Contacts that are known already hold their triangles.
bool FlatPlaces::FindQuadrangle(QORPolyOverlayFace* face, int a, int b, Quadrangle& found) const {
  found = {face, a, b, {}, {}};
  if (FAILED(face->mesh->GetTriangleNeighborsOfBar(a, b, found.triangles[0], found.triangles[1])))
    return false;
  for (const int triangle : found.triangles) {
    if (!triangle || face->GetTriangle(triangle) || !_triangles.Contains(Triangle(face, triangle)))
      return false;
    std::array<int, 3> corners{};
    face->mesh->GetTriangle(triangle, corners[0], corners[1], corners[2]);
    const auto isEnd = [&](int corner) { return corner == a || corner == b; };
    const int apex = !isEnd(corners[0]) ? 0 : !isEnd(corners[1]) ? 1 : 2;
    found.opposite[corners[(apex + 1) % 3] == a ? 0 : 1] = corners[apex];
  }
  return found.opposite[0] && found.opposite[1];
}

/// Returns true if the other diagonal would hardly move the surface.
bool FlatPlaces::IsFlat(const Quadrangle& place) const {
  const auto [a, b, left, right] = GetCorners(place);
  return std::fabs((left - a) * ((b - a) ^ (left - right)).Normalized()) <= _distance;
}

/// Returns by how much the other diagonal is shorter, or 0 where the bar has to stay.
double FlatPlaces::ComputeGain(const Quadrangle& place) const {
  // As a share of the length, and of its square. Where rounding decides, a bar could be turned to and fro for
  // ever.
  const double rounding = QORGetDefaultTolerance().GetRelativeFactor();
  const auto [a, b, left, right] = GetCorners(place);
  const double length = a.DistanceTo(b), gain = length - left.DistanceTo(right);
  if (!(gain > rounding * length) || !IsFlat(place)) return 0;
  const QORMathVector normal = ((b - a) ^ (left - right)).Normalized();
  const auto isInFront = [&](const QORMathPoint& p, const QORMathPoint& q, const QORMathPoint& r) {
    return ((q - p) ^ (r - p)) * normal > rounding * length * length;
  };
  const bool isConvex = isInFront(a, b, left) && isInFront(b, a, right) && isInFront(left, right, b) &&
                        isInFront(right, left, a);
  return isConvex ? gain : 0;
}

void FlatPlaces::SpreadOverFlatPlaces() {
  for (unsigned i = 0; i < _pieces.Size(); ++i) {
    const Triangle piece = _pieces[i];
    QORPolyOverlayFace* const face = _overlay.GetFace(piece.cellId);
    std::array<int, 3> corners{};
    face->mesh->GetTriangle(piece.triangle, corners[0], corners[1], corners[2]);
    for (int k = 0; k < 3; ++k) {
      Quadrangle place;
      if (FindQuadrangle(face, corners[k], corners[(k + 1) % 3], place) && IsFlat(place))
        for (const int triangle : place.triangles) _pieces.Insert(Triangle(face, triangle));
    }
  }
}

void FlatPlaces::PushSides(QORPolyOverlayFace* face, int triangle, std::priority_queue<Flip>& flips) const {
  std::array<int, 3> corners{};
  if (FAILED(face->mesh->GetTriangle(triangle, corners[0], corners[1], corners[2]))) return;
  for (int i = 0; i < 3; ++i) {
    const auto [a, b] = std::minmax(corners[i], corners[(i + 1) % 3]);
    Quadrangle place;
    if (!FindQuadrangle(face, a, b, place)) continue;
    if (const double gain = ComputeGain(place); gain > 0) flips.emplace(gain, face->id, a, b);
  }
}

HRESULT FlatPlaces::ShortenDiagonals() {
  std::priority_queue<Flip> flips;
  for (const Triangle& triangle : _pieces)
    PushSides(_overlay.GetFace(triangle.cellId), triangle.triangle, flips);
  while (!flips.empty()) {
    const auto [gain, faceId, a, b] = flips.top();
    flips.pop();
    QORPolyOverlayFace* const face = _overlay.GetFace(faceId);
    Quadrangle place;
    if (!FindQuadrangle(face, a, b, place) || ComputeGain(place) != gain) continue;
    QORPolyMeshImpl* const mesh = face->RebuildEditableMesh();
    if (!mesh) return E_FAIL;
    // The mesh refuses bars on edges of the body, and a second bar between two vertices.
    if (FAILED(mesh->FlipBar(a, b))) continue;
    for (const int triangle : place.triangles) PushSides(face, triangle, flips);
  }
  return S_OK;
}

// ---- vertices ----

/// Returns true for a point in the plane of the triangle that is not close to its border. There it would
/// leave pieces much thinner than the tolerance, which the passes cut again and again.
bool FlatPlaces::LiesIn(const QORMathPoint& point, const std::array<QORMathPoint, 3>& corners) const {
  const auto& [a, b, c] = corners;
  const QORMathVector normal = ((b - a) ^ (c - a)).Normalized();
  const double margin = _range / 2;
  const auto isInside = [&](const QORMathPoint& from, const QORMathPoint& to) {
    return (normal ^ (to - from)) * (point - from) > margin * from.DistanceTo(to);
  };
  return std::fabs((point - a) * normal) <= _distance && isInside(a, b) && isInside(b, c) && isInside(c, a);
}

/// Returns the triangle of the other operand on which a vertex of a flat place lies, or the null key. Where a
/// vertex of the other operand is close enough, the two will become one.
HRESULT FlatPlaces::FindPlace(const Tip& tip, const QORMathPoint& position, Triangle& place) {
  _around.RemoveAll();
  place = {};
  const HRESULT code = GetTriangleKDTree(_overlay)->GetElementsInRange(position, _range, _around);
  const QORPolyOverlayOperand* const operand = _overlay.GetCell(tip.cellId)->operand;
  for (const Triangle& triangle : _around) {
    if (_overlay.GetCell(triangle.cellId)->operand == operand) continue;
    std::array<QORMathPoint, 3> corners;
    if (FAILED(GetTrianglePositions(_overlay, triangle, corners.data()))) return E_FAIL;
    const auto isClose = [&](const QORMathPoint& corner) { return corner.DistanceTo(position) <= _range; };
    if (std::ranges::any_of(corners, isClose)) {
      place = {};
      return code;
    }
    if (_triangles.Contains(triangle) && LiesIn(position, corners) &&
        !_overlay.GetFace(triangle.cellId)->GetTriangle(triangle.triangle))
      place = triangle;
  }
  return code;
}

HRESULT FlatPlaces::ExchangeVertices() {
  std::vector<std::pair<Triangle, QORMathPoint>> places;
  for (const Tip& tip : _tips) {
    QORMathPoint position;
    Triangle place;
    HRESULT code = GetTipPosition(_overlay, tip, position);
    if (SUCCEEDED(code)) code = FindPlace(tip, position, place);
    if (FAILED(code)) return code;
    if (!place.IsNull()) places.emplace_back(place, position);
  }
  // Where only one operand has vertices in the other, its triangles meet few large ones anyway.
  const auto isOfFirst = [&](const auto& place) {
    return _overlay.GetCell(place.first.cellId)->operand->index == 0;
  };
  if (std::ranges::none_of(places, isOfFirst) || std::ranges::all_of(places, isOfFirst)) return S_OK;
  RememberTriangles();
  std::ranges::stable_sort(places, {}, &std::pair<Triangle, QORMathPoint>::first);
  std::vector<QORMathPoint> points;
  for (auto first = places.begin(); first != places.end();) {
    const Triangle triangle = first->first;
    points.clear();
    for (; first != places.end() && first->first == triangle; ++first) points.push_back(first->second);
    if (const HRESULT code = Subdivide(triangle, points); FAILED(code)) return code;
  }
  return S_OK;
}

/// Each point cuts the piece in which it lies into three. Pieces that have been cut stay in the list, so that
/// the next point finds its way from one to the next.
HRESULT FlatPlaces::Subdivide(const Triangle& triangle, std::vector<QORMathPoint> points) {
  struct Piece {
    std::array<int, 3> vertices;
    int firstChild = 0;
  };
  QORPolyOverlayFace* const face = _overlay.GetFace(triangle.cellId);
  QORPolyMeshImpl* const mesh = face->RebuildEditableMesh();
  if (!mesh) return E_FAIL;
  std::array<int, 3> vertices{};
  mesh->GetTriangle(triangle.triangle, vertices[0], vertices[1], vertices[2]);
  std::vector<Piece> pieces{{vertices}};
  const auto findChild = [&](const QORMathPoint& point, int piece) {
    const int first = pieces[piece].firstChild;
    for (int i = first; i < first + 3; ++i) {
      std::array<QORMathPoint, 3> corners;
      for (const int k : {0, 1, 2}) face->GetVertexPosition(pieces[i].vertices[k], corners[k]);
      if (LiesIn(point, corners)) return i;
    }
    return -1;
  };
  // Points along a line would make a long way of it.
  std::shuffle(points.begin(), points.end(), std::minstd_rand());
  for (const QORMathPoint& point : points) {
    int piece = 0;
    while (piece >= 0 && pieces[piece].firstChild) piece = findChild(point, piece);
    if (piece < 0) continue;  // It lies close to a bar between two pieces.
    int vertex = 0;
    if (const HRESULT code = mesh->AddVertex(point, vertex); FAILED(code)) return code;
    pieces[piece].firstChild = static_cast<int>(pieces.size());
    const std::array<int, 3> corners = pieces[piece].vertices;
    for (const int k : {0, 1, 2}) pieces.push_back({{corners[k], corners[(k + 1) % 3], vertex}});
  }
  ChildWriter writer(face, triangle.triangle);
  for (const Piece& piece : pieces) {
    if (piece.firstChild) continue;
    int child = 0;
    if (const HRESULT code = writer.AddChild(piece.vertices, child); FAILED(code)) return code;
    _triangles.Insert(Triangle(face, child));
    _pieces.Insert(Triangle(face, child));
  }
  _triangles.Remove(triangle);
  return mesh->RemoveTriangle(triangle.triangle);
}

// ---- origins ----

void FlatPlaces::RememberTriangles() {
  for (const Triangle& triangle : _triangles) {
    Former& former = _former[triangle];
    GetTrianglePositions(_overlay, triangle, former.corners.data());
    former.origin = _overlay.GetFace(triangle.cellId)->GetOriginTriangle(triangle.triangle);
  }
}

/// Flips carry the triangles away from where they were. Each gets the origin of what lay at its middle. The
/// tree does not know of the edits yet.
HRESULT FlatPlaces::FindOrigins() const {
  const auto& tree = GetTriangleKDTree(_overlay)->GetTree();
  PieceTree::Found found;
  for (const Triangle& piece : _pieces) {
    QORPolyOverlayFace* const face = _overlay.GetFace(piece.cellId);
    std::array<QORMathPoint, 3> corners;
    if (FAILED(GetTrianglePositions(_overlay, piece, corners.data()))) return E_FAIL;
    const QORMathPoint middle = corners[0] + ((corners[1] - corners[0]) + (corners[2] - corners[0])) / 3.0;
    const QORMathPoint place[3] = {middle, middle, middle};
    tree.GetPieces().FindNear(place, _distance, AllGroups, found);
    const Former* nearest = nullptr;
    double least = HUGE_VAL;
    for (const int item : found.items) {
      const auto former = _former.find(tree.GetKey(item));
      if (former == _former.end() || former->first.cellId != piece.cellId) continue;
      const auto& [a, b, c] = former->second.corners;
      const double distance = QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(middle, {a, b, c});
      if (distance < least) least = distance, nearest = &former->second;
    }
    if (nearest && FAILED(face->mesh->SetParentTriangle(piece.triangle, nearest->origin))) return E_FAIL;
  }
  return S_OK;
}

}  // namespace

HRESULT RefineFlatPlaces(QORPolyBodyOverlay& overlay, int operand, double range, double distance,
                         const std::function<bool(const Triangle&, const Triangle&)>& filter) {
  Poly::Overlay::ElementsInRangeOperator<Triangle, Triangle> search(overlay);
  search.SetFilter(filter);
  search.SkipOwnOperand(true);
  KeySet<Triangle> triangles, found;
  KeySet<Tip> tips;
  search.SetFound(&found);
  const HRESULT code =
      search.GetElementsInRange(*GetTriangleKDTree(overlay), nullptr,
                                OperandFaceCellIterator(overlay.GetOperand(operand)), range, triangles, tips);
  if (FAILED(code)) return code;
  for (const Triangle& triangle : found) triangles.Insert(triangle);
  return FlatPlaces(overlay, std::move(triangles), std::move(tips), range, distance).Run();
}

}  // namespace PolyOverlay
