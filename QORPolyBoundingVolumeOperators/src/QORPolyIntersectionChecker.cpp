#include "QORPolyIntersectionChecker.h"

#include <algorithm>
#include <cmath>
#include <mutex>

#include "PolyDescendPairs.h"
#include "QORIPolySurfaceVertexFacetNeighborhood.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyCellQueries.h"
#include "QORPolyCurveFromBarsIterator.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyMathGeoUtil.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyTriangleClashSegment.h"
#include "QORPolyTriangleIntersector.h"

std::atomic<int> QORPolyIntersectionChecker::CoupleData::nbintersectglobal = 0;
std::atomic<int> QORPolyIntersectionChecker::CoupleData::nbcontactglobal = 0;

namespace {

using Couple = QORPolyIntersectionChecker::Couple;
using Place = QORPolyIntersectionPoint;

struct Triangle {
  QORPolyFace* face;
  int number;
  int vertices[3];
  QORMathPoint corners[3];
  QORPolyBoxf box;
};

/// Two triangles that meet or are too close.
struct FoundPair {
  enum Kind { AtPoint, AlongSegment, OverArea, TooClose } kind;
  QORPolyFace* faces[2];
  int triangles[2];
  /// The common point, the ends of the segment, nothing for an area; else the closest points.
  QORMathPoint points[2];
  double distance = 0;

  FoundPair(Kind kind_, const Triangle& a, const Triangle& b)
      : kind(kind_), faces{a.face, b.face}, triangles{a.number, b.number} {}
};

/// Whether two vertices of faces are one point of the body: the same vertex of a mesh, or one place on an
/// edge or in a corner of the body.
bool AreOnePoint(const QORPolyFace& f, int v, const QORPolyFace& g, int w) {
  if (&f == &g && v == w) return true;
  QORPolyCell *atV, *atW;
  int rowOfV, rowOfW;
  if (FAILED(f.GetSurfaceVertexCellLayer()->GetCell(v, atV, rowOfV)) || atV->GetDimension() == 2)
    return false;
  return SUCCEEDED(g.GetSurfaceVertexCellLayer()->GetCell(w, atW, rowOfW)) && atV == atW &&
         (atV->GetDimension() == 0 || rowOfV == rowOfW);
}

/// The same for bars of the triangles.
bool AreOneBar(const QORPolyFace& f, const int v[2], const QORPolyFace& g, const int w[2]) {
  QORPolyEdge *onF, *onG;
  int rowsOfV[2], rowsOfW[2];
  return Poly::IsBarOnAnEdge(*f.GetSurfaceVertexCellLayer(), v[0], v[1], onF, rowsOfV[0], rowsOfV[1]) &&
         Poly::IsBarOnAnEdge(*g.GetSurfaceVertexCellLayer(), w[0], w[1], onG, rowsOfW[0], rowsOfW[1]) &&
         onF == onG && rowsOfV[0] == rowsOfW[0] && rowsOfV[1] == rowsOfW[1];
}

/// Whether the points in which two triangles meet are a corner or a bar that they share as neighbours. Two
/// triangles of one mesh with the same three vertices count as neighbours, too.
bool AreJoined(const Triangle& a, const Triangle& b, std::span<const Place> places) {
  int v[3], w[3];
  bool areOneInMesh = a.face == b.face;
  for (std::size_t i = 0; i < places.size(); ++i) {
    if (places[i].GetKind(0) != Place::Corner || places[i].GetKind(1) != Place::Corner) return false;
    v[i] = a.vertices[places[i].GetNumber(0)];
    w[i] = b.vertices[places[i].GetNumber(1)];
    areOneInMesh &= v[i] == w[i];
  }
  if (areOneInMesh) return true;
  if (places.size() == 1) return AreOnePoint(*a.face, v[0], *b.face, w[0]);
  return places.size() == 2 && AreOneBar(*a.face, v, *b.face, w);
}

/// Whether two triangles only touch, corner on corner, and all of these corners lie on the border of one of
/// the meshes.
bool TouchAtFreeBars(const Triangle& a, const Triangle& b, std::span<const Place> places) {
  const auto areAllOnBorder = [&](const Triangle& triangle, int side) {
    const auto around = triangle.face->GetMesh()->GetVertexFacetNeighborhood();
    return std::all_of(places.begin(), places.end(), [&](const Place& place) {
      return place.GetKind(0) == Place::Corner && place.GetKind(1) == Place::Corner &&
             around->IsBoundaryVertex(triangle.vertices[place.GetNumber(side)]);
    });
  };
  return areAllOnBorder(a, 0) || areAllOnBorder(b, 1);
}

/// Tests couple after couple on one thread.
class Examiner {
 public:
  /// Without a clearance it is negative.
  Examiner(const QORBVHTree& tree, double clearance, bool discardFreeBars)
      : _tree(tree),
        _clearance(clearance),
        _areClose(std::max(clearance, 0.0)),
        _discardFreeBars(discardFreeBars) {}

  void Examine(const Couple& couple, std::vector<FoundPair>& findings) {
    const bool isOneLeaf = couple.first == couple.second;
    Load(*couple.first, *couple.second, _first);
    if (!isOneLeaf) Load(*couple.second, *couple.first, _second);
    const std::vector<Triangle>& second = isOneLeaf ? _first : _second;
    for (std::size_t i = 0; i < _first.size(); ++i)
      for (std::size_t j = isOneLeaf ? i + 1 : 0; j < second.size(); ++j)
        if (_areClose(_first[i].box, second[j].box)) Examine(_first[i], second[j], findings);
  }

 private:
  void Load(const QORBVHNodeConst& leaf, const QORBVHNodeConst& other, std::vector<Triangle>& triangles) {
    triangles.clear();
    QORPolyFace* const face = leaf.GetAttribute()->CastAsPolyAttribute()->GetOwnerFace();
    const QORIPolyMesh& mesh = *face->GetMesh();
    for (const QORBVHItem& item : _tree.GetItems(leaf)) {
      if (!_areClose(item.box, other.GetBox())) continue;
      Triangle& triangle = triangles.emplace_back();
      triangle.face = face;
      triangle.number = item.number;
      triangle.box = item.box;
      mesh.GetTriangle(item.number, triangle.vertices);
      mesh.GetTrianglePoints(item.number, triangle.corners[0], triangle.corners[1], triangle.corners[2]);
    }
  }

  void Examine(const Triangle& a, const Triangle& b, std::vector<FoundPair>& findings) {
    if (_intersector.Intersect(a.corners, b.corners) > QORPolyTriangleIntersector::Nothing) {
      int count;
      const Place* const first = _intersector.GetIntersectionPoints(count);
      const std::span<const Place> places(first, count);
      if (AreJoined(a, b, places) || (_discardFreeBars && TouchAtFreeBars(a, b, places))) return;
      FoundPair& found = findings.emplace_back(count == 1   ? FoundPair::AtPoint
                                               : count == 2 ? FoundPair::AlongSegment
                                                            : FoundPair::OverArea,
                                               a, b);
      for (int i = 0; i < std::min(count, 2); ++i)
        found.points[i] = QORPolyTriangleClashSegment::GetPoint(places[i], a.corners, b.corners);
      return;
    }
    if (_clearance < 0) return;
    double square;
    QORMathPoint points[2];
    if (!QORPolyMathGeoUtil::FastTriangleToTriangleContact(a.corners, b.corners, _clearance * _clearance,
                                                           square, points[0], points[1]))
      return;
    for (const int v : a.vertices)
      for (const int w : b.vertices)
        if (AreOnePoint(*a.face, v, *b.face, w)) return;
    FoundPair& finding = findings.emplace_back(FoundPair::TooClose, a, b);
    std::copy(points, points + 2, finding.points);
    finding.distance = std::sqrt(square);
  }

  const QORBVHTree& _tree;
  double _clearance;
  Poly::BoxOverlap _areClose;
  bool _discardFreeBars;
  QORPolyTriangleIntersector _intersector{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
  std::vector<Triangle> _first, _second;
};

/// The corners of both triangles.
QORListValQORMathPoint GetCorners(const FoundPair& finding) {
  QORListValQORMathPoint corners;
  corners.Resize(6);
  for (int side = 0; side < 2; ++side) {
    QORMathPoint* const p = corners.begin() + 3 * side;
    finding.faces[side]->GetMesh()->GetTrianglePoints(finding.triangles[side], p[0], p[1], p[2]);
  }
  return corners;
}

void Tell(const QORPolyBodySelfClearanceObserver::List& observers, const FoundPair& finding) {
  const auto idOf = [&](int side) {
    return zul::SharedPtr<QORCellId>::Attach(QORCellId::New(finding.faces[side]));
  };
  const auto first = idOf(0), second = idOf(1);
  if (finding.kind == FoundPair::TooClose) {
    const QORListValQORMathPoint corners = GetCorners(finding);
    QORMathPoint weights[2];
    for (int side = 0; side < 2; ++side) {
      const QORPolyMathGeoDistanceUtil::TriangleData triangle(corners.begin() + 3 * side);
      const auto closest = QORPolyMathGeoDistanceUtil::ClosestPoint(finding.points[side], triangle);
      weights[side] = {closest.weights[0], closest.weights[1], closest.weights[2]};
    }
    observers.Tell([&](QORPolyBodySelfClearanceObserver& observer) {
      observer.AddClearance(first.get(), finding.triangles[0], weights[0], second.get(), finding.triangles[1],
                            weights[1], finding.distance);
    });
    return;
  }
  QORListValQORMathPoint points;
  if (finding.kind == FoundPair::OverArea) points = GetCorners(finding);
  if (finding.kind != FoundPair::OverArea) points.Append(finding.points[0]);
  if (finding.kind == FoundPair::AlongSegment) points.Append(finding.points[1]);
  observers.Tell([&](QORPolyBodySelfClearanceObserver& observer) {
    observer.AddIntersection(first.get(), finding.triangles[0], second.get(), finding.triangles[1], points);
  });
}

void AddBars(const FoundPair& finding, QORPolyCurveFromBarsConcatenator& bars) {
  if (finding.kind == FoundPair::AlongSegment) bars.AddBar(finding.points[0], finding.points[1]);
  if (finding.kind != FoundPair::OverArea) return;
  const QORListValQORMathPoint corners = GetCorners(finding);
  for (int i = 0; i < 6; ++i) bars.AddBar(corners.begin()[i], corners.begin()[i / 3 * 3 + (i + 1) % 3]);
}

void AddTriangles(const FoundPair& finding, QORPolyMeshImpl& mesh) {
  const QORListValQORMathPoint corners = GetCorners(finding);
  int vertices[6], triangle;
  for (int i = 0; i < 6; ++i) mesh.AddVertex(corners.begin()[i], vertices[i]);
  for (const int i : {0, 3}) mesh.AddTriangle(vertices[i], vertices[i + 1], vertices[i + 2], triangle);
}

}  // namespace

int QORPolyIntersectionChecker::Check() {
  _curves.reset();
  _triangles.Reset();
  const bool hasClearance = _options & Clearance;
  const int nbCouples = static_cast<int>(_couples.size());
  CoupleData::nbintersectglobal += nbCouples;
  if (hasClearance) CoupleData::nbcontactglobal += nbCouples;

  std::atomic<bool> stop = false, refused = false;
  std::mutex mutex;
  int done = 0;
  const auto report = [&](int count) {
    if (!_progress && _observers.IsEmpty()) return;
    const std::lock_guard lock(mutex);
    if (refused) return;
    done += count;
    bool goOn = true;
    _observers.Tell([&](auto& observer) { goOn = goOn && observer.Progress(done, nbCouples) == 0; });
    if (goOn && _progress) goOn = _progress->SetProgress(done, nbCouples);
    if (!goOn) stop = refused = true;
  };

  constexpr std::size_t Stretch = 64;
  std::vector<std::vector<FoundPair>> findings((_couples.size() + Stretch - 1) / Stretch);
  const auto examine = [&](std::size_t begin, std::size_t end, unsigned) {
    if (stop) return;
    Examiner examiner(_tree, hasClearance ? _clearance : -1.0, _discardFreeBars);
    std::vector<FoundPair>& found = findings[begin / Stretch];
    for (std::size_t i = begin; i < end; ++i) {
      examiner.Examine(_couples[i], found);
      if (_options == AnyIntersection && !found.empty()) {
        stop = true;
        break;
      }
    }
    report(static_cast<int>(end - begin));
  };
  report(0);
  Poly::ForEachRange(_couples.size(), Stretch, examine, _mode);
  if (refused) return E_ABORT;

  int result = 0;
  auto curves = std::make_unique<QORPolyCurveFromBarsIterator>(_tolerance.GetLengthEpsilon());
  const auto triangles = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  for (const bool isClose : {false, true})
    for (const std::vector<FoundPair>& part : findings)
      for (const FoundPair& finding : part) {
        if (isClose != (finding.kind == FoundPair::TooClose)) continue;
        result |= isClose ? TooClose : Intersection;
        if (_options == AnyIntersection) return result;
        if (!_observers.IsEmpty()) Tell(_observers, finding);
        if (isClose) AddTriangles(finding, *triangles);
        if (_options & Curves) AddBars(finding, curves->GetConcatenator());
      }
  if (_options & Curves && result & Intersection) _curves = std::move(curves);
  if (result & TooClose) _triangles = triangles;
  return result;
}
