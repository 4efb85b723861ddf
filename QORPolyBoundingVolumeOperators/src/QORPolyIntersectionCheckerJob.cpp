/*
 * Tests the triangles of two leaves, or of one leaf with itself, and appends a record for each
 * pair that meets or, with a clearance, comes too close without meeting. Check sorts out couples
 * and pairs by fans, the fitted tree and boxes before it hands a pair to TestForIntersection or
 * TestForContact. Both drop triangles that are merely joined in the body. The triangle lists, the
 * candidates and the intersector are members that each call overwrites, so one object must not
 * serve two threads at once.
 */
#include "QORPolyIntersectionCheckerJob.h"

#include <algorithm>
#include <cmath>

#include "QORIPolySurfaceVertexFacetNeighborhood.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyCellQueries.h"
#include "QORPolyMathGeoUtil.h"
#include "QORPolyTriangleClashSegment.h"

using namespace Poly::SelfChecks;

using Place = QORPolyIntersectionPoint;

namespace {

/// Returns true if two vertices of faces are one point of the body: the same vertex of a mesh, or one place
/// on an edge or in a corner of the body.
bool AreOnePoint(const QORPolyFace& f, int v, const QORPolyFace& g, int w) {
  if (&f == &g && v == w) return true;
  QORPolyCell *atV, *atW;
  int rowOfV, rowOfW;
  // A cell of dimension 2 means that the vertex lies inside a face, where only the test for the
  // identical vertex above can match.
  if (FAILED(f.GetSurfaceVertexCellLayer()->GetCell(v, atV, rowOfV)) || atV->GetDimension() == 2)
    return false;
  // One edge holds many vertices, so there the rows must agree as well: rows 3 and 5 of an edge
  // are two places. A corner of the body is one place whatever the rows say.
  return SUCCEEDED(g.GetSurfaceVertexCellLayer()->GetCell(w, atW, rowOfW)) && atV == atW &&
         (atV->GetDimension() == 0 || rowOfV == rowOfW);
}

/// Returns true if two bars of triangles lie on one edge of the body, at one place.
bool AreOneBar(const QORPolyFace& f, const int v[2], const QORPolyFace& g, const int w[2]) {
  QORPolyEdge *underV, *underW;
  int rowsOfV[2], rowsOfW[2];
  // Bars of one edge differ only in their rows. These are compared first with first and second
  // with second, and AreJoined passes the ends in matching order.
  return Poly::IsBarOnAnEdge(*f.GetSurfaceVertexCellLayer(), v[0], v[1], underV, rowsOfV[0], rowsOfV[1]) &&
         Poly::IsBarOnAnEdge(*g.GetSurfaceVertexCellLayer(), w[0], w[1], underW, rowsOfW[0], rowsOfW[1]) &&
         underV == underW && rowsOfV[0] == rowsOfW[0] && rowsOfV[1] == rowsOfW[1];
}

}  // namespace

// Without a clearance the boxes are compared with 0. The job keeps plain pointers to `fitted` and
// `fans`, so both must outlive it.
QORPolyIntersectionCheckerJob::QORPolyIntersectionCheckerJob(std::optional<double> clearance,
                                                             Tolerated tolerated,
                                                             const Poly::Clashes::PolyFittedPair* fitted,
                                                             const LargeFans* fans)
    : _clearance(clearance),
      _areClose(clearance.value_or(0.0)),
      _tolerated(tolerated),
      _fitted(fitted),
      _fans(fans),
      _intersector(QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)) {}

// Only appends to `pairs`, so the finds of many couples can gather in one vector.
void QORPolyIntersectionCheckerJob::Check(const QORPolyBVHDescentSelf::Couple& couple,
                                          std::vector<FoundPair>& pairs) {
  if (_fans && _fans->AreInOneFan(*couple.first, *couple.second)) return;
  const bool isOneLeaf = couple.first == couple.second;
  // Bit j of entry i says that triangle i of the first leaf may be near triangle j of the second.
  unsigned mayBeNear[Poly::Clashes::PolyFittedTree::LeafSize] = {};
  if (_fitted) {
    if (!_fitted->MayComeWithin(*couple.first, *couple.second, _clearance.value_or(0.0))) return;
    _fitted->FindCandidates(*couple.first, *couple.second, _clearance.value_or(0.0), _candidates);
    if (_candidates.empty()) return;
    // Candidate (2, 5) sets bit 5 of entry 2, that is 32. The second number must stay below the
    // number of bits in an unsigned.
    for (const auto& candidate : _candidates) mayBeNear[candidate.first] |= 1u << candidate.second;
  }
  Load(*couple.first, *couple.second, _first);
  if (!isOneLeaf) Load(*couple.second, *couple.first, _second);
  const std::vector<Triangle>& second = isOneLeaf ? _first : _second;
  // In a leaf coupled with itself, j starts behind i, so that no triangle meets itself and no pair
  // is tested twice.
  for (std::size_t i = 0; i < _first.size(); ++i)
    for (std::size_t j = isOneLeaf ? i + 1 : 0; j < second.size(); ++j) {
      // The bits go by the place in the leaf, not by i and j, because Load may have left out
      // triangles before these.
      if (_fitted && !(mayBeNear[_first[i].index] >> second[j].index & 1)) continue;
      // Fan 0 stands for none, so two triangles without a fan are still tested.
      if (_first[i].fan && _first[i].fan == second[j].fan) continue;
      if (!_areClose(_first[i].box, second[j].box)) continue;
      if (_clearance)
        TestForContact(_first[i], second[j], pairs);
      else
        TestForIntersection(_first[i], second[j], pairs);
    }
}

void QORPolyIntersectionCheckerJob::Load(const QORBVHNodeConst& leaf, const QORBVHNodeConst& other,
                                         std::vector<Triangle>& triangles) {
  // Cleared before the test for a face, so that a leaf without one yields no triangles instead of
  // those of the last couple.
  triangles.clear();
  QORPolyFace* const face = QORPolyBVHDescentSelf::GetFace(leaf);
  if (!face) return;
  const QORIPolyMesh& mesh = *face->GetMesh();
  const std::span<const QORBVHItem> items = QORPolyBVHAttribute::Get(leaf)->GetItems();
  const int* const fans = _fans ? _fans->GetFans(leaf) : nullptr;
  for (const QORBVHItem& item : items) {
    if (!_areClose(item.box, other.GetBox())) continue;
    Triangle& triangle = triangles.emplace_back();
    triangle.face = face;
    triangle.number = item.number;
    // Taken from the item's address, since the size of `triangles` falls behind as soon as one
    // item is skipped.
    triangle.index = static_cast<int>(&item - items.data());
    triangle.fan = fans ? fans[triangle.index] : 0;
    triangle.box = item.box;
    mesh.GetTriangle(item.number, triangle.vertices);
    mesh.GetTrianglePoints(item.number, triangle.corners[0], triangle.corners[1], triangle.corners[2]);
  }
}

void QORPolyIntersectionCheckerJob::TestForIntersection(const Triangle& a, const Triangle& b,
                                                        std::vector<FoundPair>& pairs) {
  if (_intersector.Intersect(a.corners, b.corners) <= QORPolyTriangleIntersector::Nothing) return;
  int count;
  const Place* const first = _intersector.GetIntersectionPoints(count);
  // The span only views the points of the intersector, so it has to be used up before the next
  // call of Intersect.
  const Places places(first, count);
  if (AreJoined(a, b, places)) return;
  // Joined triangles vanish without a record, while tolerated ones are reported under a kind of
  // their own, whatever the number of points.
  const FoundPair::Kind kind = IsTolerated(a, b, places) ? FoundPair::Tolerated
                               : count == 1              ? FoundPair::AtPoint
                               : count == 2              ? FoundPair::AlongSegment
                                                         : FoundPair::OverArea;
  FoundPair pair{kind, {a.face, b.face}, {a.number, b.number}, {}, 0};
  // A pair has room for two points. With three or more the loop ends at once and both stay empty.
  for (int i = 0; i < count && count <= 2; ++i)
    pair.points[i] = QORPolyTriangleClashSegment::GetPoint(places[i], a.corners, b.corners);
  pairs.push_back(pair);
}

void QORPolyIntersectionCheckerJob::TestForContact(const Triangle& a, const Triangle& b,
                                                   std::vector<FoundPair>& pairs) {
  // Most triangles that are close are neighbours in one mesh, which is quickly told.
  if (a.face == b.face && std::ranges::find_first_of(a.vertices, b.vertices) != std::end(a.vertices)) return;
  // The distance is tested in squares: a clearance of 0.1 passes 0.01, and a square of 0.0064 is
  // reported as 0.08. The costlier tests follow only for close triangles, and the last one drops
  // those that meet, which a job without clearance reports.
  QORMathPoint onA, onB;
  double square;
  if (QORPolyMathGeoUtil::FastTriangleToTriangleContact(a.corners, b.corners, *_clearance * *_clearance,
                                                        square, onA, onB) &&
      !AreNeighbours(a, b) &&
      _intersector.Intersect(a.corners, b.corners) <= QORPolyTriangleIntersector::Nothing)
    pairs.push_back(
        {FoundPair::TooClose, {a.face, b.face}, {a.number, b.number}, {onA, onB}, std::sqrt(square)});
}

/// Returns true if the points in which two triangles meet are a corner or a bar that joins them. Two
/// triangles of one mesh with the same three vertices count as joined, too.
bool QORPolyIntersectionCheckerJob::AreJoined(const Triangle& a, const Triangle& b, Places places) {
  int v[3], w[3];
  bool areOneInMesh = a.face == b.face;
  for (std::size_t i = 0; i < places.size(); ++i) {
    // A common point that is no corner of both triangles shows that they meet beyond a joint.
    if (places[i].GetKind(0) != Place::Corner || places[i].GetKind(1) != Place::Corner) return false;
    v[i] = a.vertices[places[i].GetNumber(0)];
    w[i] = b.vertices[places[i].GetNumber(1)];
    areOneInMesh &= v[i] == w[i];
  }
  if (areOneInMesh) return true;
  // Here the vertex numbers differ or belong to two meshes, as across an edge or a seam, so the
  // cells of the body decide. Three common corners then never count as joined.
  if (places.size() == 1) return AreOnePoint(*a.face, v[0], *b.face, w[0]);
  return places.size() == 2 && AreOneBar(*a.face, v, *b.face, w);
}

bool QORPolyIntersectionCheckerJob::IsTolerated(const Triangle& a, const Triangle& b, Places places) const {
  if (_tolerated == QORPolySelfCheckSettings::Nothing) return false;
  const auto isOnBorder = [](const Triangle& triangle, const Place& place, int side) {
    return place.GetKind(side) == Place::Corner &&
           triangle.face->GetMesh()->GetVertexFacetNeighborhood()->IsBoundaryVertex(
               triangle.vertices[place.GetNumber(side)]);
  };
  // Example for the last rule below: two points, both corner on corner, are tolerated if both lie
  // on the border of a's mesh, but not if each mesh has only one of them on its border.
  std::size_t nbCorners = 0, nbOnBorderOfA = 0, nbOnBorderOfB = 0;
  for (const Place& place : places) {
    nbCorners += place.GetKind(0) == Place::Corner && place.GetKind(1) == Place::Corner;
    nbOnBorderOfA += isOnBorder(a, place, 0);
    nbOnBorderOfB += isOnBorder(b, place, 1);
  }
  // Here one corner on a border is enough, even if the triangles cross elsewhere.
  if (_tolerated == QORPolySelfCheckSettings::EdgeTriangles) return nbOnBorderOfA + nbOnBorderOfB > 0;
  // They only touch, corner on corner, and all of these corners lie on the border of one of the meshes.
  return places.size() <= 2 && nbCorners == places.size() &&
         (nbOnBorderOfA == nbCorners || nbOnBorderOfB == nbCorners);
}

bool QORPolyIntersectionCheckerJob::AreNeighbours(const Triangle& a, const Triangle& b) {
  // One common vertex suffices. Unlike the quick test in TestForContact, this also finds
  // neighbours across edges and seams, where the numbers differ.
  for (const int v : a.vertices)
    for (const int w : b.vertices)
      if (AreOnePoint(*a.face, v, *b.face, w)) return true;
  return false;
}
