// What the decimators of this folder have in common: they choose tips that are to meet at one place, and this
// file tells whether triangles would then cross, and collapses them. Of the triangles around these tips,
// those with two or three corners among them vanish, and those with one corner move.
//
// The test looks up what lies near the moved triangles in the overlay's tree and asks the exact intersector
// whether a pair crosses. That takes logarithmic time for each triangle that moves. The tree learns of the
// changes as they are made, and is built anew after many.

#include "QORPolyOverlayBaseDecimator.h"

#include <algorithm>

#include "PolyExceptionHR.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayContactClusters.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayLevels.h"
#include "PolyOverlaySearchTrees.h"
#include "PolyOverlayTipClusters.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayFace.h"

using namespace PolyOverlay;
using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;
using BaseDecimator = QORPolyOverlayBaseDecimator;

namespace {

constexpr unsigned CollapsesBetweenRebuilds = 512;

/// Most candidates end here, so this is written without branches that the processor would have to guess.
bool AreBoxesApart(const std::array<QORMathPoint, 3>& a, const std::array<QORMathPoint, 3>& b) {
  bool areApart = false;
  for (int axis = 0; axis < 3; ++axis) {
    const auto low = [axis](const auto& p) { return std::min(std::min(p[0][axis], p[1][axis]), p[2][axis]); };
    const auto high = [axis](const auto& p) {
      return std::max(std::max(p[0][axis], p[1][axis]), p[2][axis]);
    };
    const bool isBelow = high(a) < low(b), isAbove = high(b) < low(a);
    areApart |= isBelow | isAbove;
  }
  return areApart;
}

/// As a share of the lengths that were multiplied; far more than the true error of a few products.
constexpr double RoundingOfProducts = 1e-12;

/// Returns true if two triangles whose first two corners are the same clearly have nothing else in common.
/// They only could if they lay in one plane and on one side of the common bar. Exact tests are slow just in
/// the plane.
bool ArePartedAtBar(const std::array<QORMathPoint, 3>& a, const std::array<QORMathPoint, 3>& b) {
  const QORMathVector bar = a[1] - a[0], toA = a[2] - a[0], toB = b[2] - b[0];
  const double agreement = (bar ^ toA) * (bar ^ toB), square = bar.SquareNorm();
  return agreement < 0 && agreement * agreement > RoundingOfProducts * RoundingOfProducts * square * square *
                                                      toA.SquareNorm() * toB.SquareNorm();
}

/// The same for triangles with the same first corner: they are parted when a plane through it has one of them
/// on each side.
bool ArePartedAtCorner(const std::array<QORMathPoint, 3>& a, const std::array<QORMathPoint, 3>& b) {
  const QORMathVector toA[2] = {a[1] - a[0], a[2] - a[0]}, toB[2] = {b[1] - b[0], b[2] - b[0]};
  const QORMathVector normal = (toA[0] + toA[1]) - (toB[0] + toB[1]);
  const auto isClearlyInFront = [&](const QORMathVector& side, double sign) {
    const double height = sign * (side * normal);
    return height > 0 && height * height > RoundingOfProducts * RoundingOfProducts * side.SquareNorm() *
                                               normal.SquareNorm();
  };
  return isClearlyInFront(toA[0], 1) && isClearlyInFront(toA[1], 1) && isClearlyInFront(toB[0], -1) &&
         isClearlyInFront(toB[1], -1);
}

/// Removes the record of a bar or triangle that is about to collapse, and those of its kind that coincide
/// with it.
void RemoveWithMates(QORPolyBodyOverlay& overlay, QORPolyOverlayElement* element) {
  if (!element) return;
  KeySet<QORPolyOverlayElement*> records;
  records.Insert(element);
  for (const QORPolyOverlayCoelement* side = GetContactList(element); side; side = side->next)
    if (QORPolyOverlayElement* mate = side->GetMate()->support; mate->GetKind() == element->GetKind())
      records.Insert(mate);
  for (QORPolyOverlayElement* record : records) ThrowIfFailed(overlay.RemoveElement(record));
}

}  // namespace

BaseDecimator::QORPolyOverlayBaseDecimator(QORPolyBodyOverlay& overlay)
    : ScopedObserver(overlay), _intersector(*overlay.GetArithmetic()) {}

void BaseDecimator::PrepareTree() {
  QORPolyOverlayTriangleKDTree* tree = GetTriangleKDTree(_overlay);
  ThrowIfFailed(tree ? tree->Build(ApplyChanges) : BuildTriangleKDTree(_overlay, GetTolerance(_overlay)));
}

void BaseDecimator::AddTipWithMates(QORPolyOverlayTip* tip) {
  for (QORPolyOverlayTip* member : TipClusterIterator(tip)) _collapseTips.Insert(member);
}

void BaseDecimator::CollectTriangles(const QORMathPoint& target) {
  for (const QORPolyOverlayTip* tip : _collapseTips) {
    if (tip->position == target) continue;
    for (const OrientedTriangle& around : TipTriangleIterator(tip)) {
      if (!IsInPlay(around.face, around.triangle)) continue;
      if (_collapseTips.Contains(around.face->GetTip(around.vertex[1])) ||
          _collapseTips.Contains(around.face->GetTip(around.vertex[2])))
        _degenerateTriangles.Insert(around.GetKey());
      else if (_movingTriangles.Insert(around.GetKey()) == S_OK)
        _geometries.push_back(
            {around.GetKey(), {target, around.GetPosition(1), around.GetPosition(2)}, tip->position});
    }
  }
}

std::vector<QORPolyOverlayTip*> BaseDecimator::GetLiveTips(ElementSetObserver& touched) {
  std::vector<QORPolyOverlayTip*> tips;
  for (QORPolyOverlayElement* element : touched.GetElements())
    if (element->IsLive()) tips.push_back(element->AsTip());
  return tips;
}

void BaseDecimator::ClearCollapse() {
  _collapseTips.RemoveAll();
  _degenerateTriangles.RemoveAll();
  _movingTriangles.RemoveAll();
  _geometries.clear();
}

void BaseDecimator::PrepareToRemoveTriangle(QORPolyOverlayFace* face, int triangle) {
  _degenerateTriangles.Remove(Triangle(face, triangle));
}

void BaseDecimator::ReactToUpdateTriangle(QORPolyOverlayFace* face, int formerTriangle, int triangle, int,
                                          int) {
  if (formerTriangle != triangle && _degenerateTriangles.Remove(Triangle(face, formerTriangle)) == S_OK)
    _degenerateTriangles.Insert(Triangle(face, triangle));
}

// ---- The test

/// Corners that the two have in common, and a side between such corners, do not count.
bool BaseDecimator::DoTrianglesCross(std::array<QORMathPoint, 3> a, std::array<QORMathPoint, 3> b) {
  if (AreBoxesApart(a, b)) return false;
  int nbShared = 0;
  for (int i = 0; i < 3; ++i) {
    const auto same = std::find(b.begin() + nbShared, b.end(), a[i]);
    if (same == b.end()) continue;
    std::swap(a[nbShared], a[i]);
    std::swap(b[nbShared], *same);
    ++nbShared;
  }
  switch (nbShared) {
    case 0:
      return _intersector.Intersect(a.data(), b.data()) > QORPolyTriangleIntersector::Nothing;
    case 1:
      return !ArePartedAtCorner(a, b) &&
             _intersector.Intersect(a[0], a[1], a[2], b[1], b[2]) > QORPolyTriangleIntersector::OnePoint;
    case 2:
      return !ArePartedAtBar(a, b) &&
             _intersector.Intersect(a[0], a[1], a[2], b[2]) > QORPolyTriangleIntersector::OneSegment;
    default:
      return false;
  }
}

/// A collapse moves about a dozen triangles, too few to share among threads.
bool BaseDecimator::IsCollapseIntersectionFree(TrianglePair& pair) {
  const QORPolyOverlayTriangleKDTree* tree = GetTriangleKDTree(_overlay);
  if (!tree) ThrowExceptionHR(E_FAIL);
  for (std::size_t i = 0; i < _geometries.size(); ++i) {
    const TriangleGeometry& moved = _geometries[i];
    for (std::size_t j = 0; j < i; ++j)
      if (DoTrianglesCross(moved.corners, _geometries[j].corners)) {
        pair = {moved.key, _geometries[j].key};
        return false;
      }
    ThrowIfFailed(tree->FindCandidates(moved.corners.data(), 0, -1, _candidates));
    for (const Triangle& key : _candidates.keys) {
      std::array<QORMathPoint, 3> corners;
      ThrowIfFailed(GetTrianglePositions(_overlay, key, corners.data()));
      if (AreBoxesApart(moved.corners, corners) || _movingTriangles.Contains(key) ||
          _degenerateTriangles.Contains(key) || !IsInPlay(_overlay, key))
        continue;
      if (DoTrianglesCross(moved.corners, corners)) {
        pair = {moved.key, key};
        return false;
      }
    }
  }
  return true;
}

// ---- The collapse

void BaseDecimator::CollapseTips(const QORMathPoint& position) {
  if (_collapseTips.IsEmpty()) return;
  _nbCollapsed += _collapseTips.Size() - 1;
  const QORMathPoint target = position;  // It may be that of a tip that goes.
  const std::vector<QORPolyOverlayTip*> tips(_collapseTips.begin(), _collapseTips.end());

  if (_overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::NormalFix))
    SetTipsPosition(tips, target);
  else
    MoveTipsTo(tips, target);
  for (const Triangle& key : _degenerateTriangles) CleanDegenerateTriangle(key);
  ThrowIfFailed(OptimizeTipClusterAndUpdate(_overlay, tips));
  TieTips();
  for (const Triangle& key : _degenerateTriangles) GlueDegenerateTriangle(key);

  const bool rebuilds = _nbCollapsed > CollapsesBetweenRebuilds;
  if (rebuilds) _nbCollapsed %= CollapsesBetweenRebuilds;
  ThrowIfFailed(GetTriangleKDTree(_overlay)->Build(rebuilds ? ApplyChangesAndRebuild : ApplyChanges));
}

std::vector<int> BaseDecimator::GetStayingCorners(const QORPolyOverlayFace* face,
                                                  const int vertices[3]) const {
  std::vector<int> corners;
  for (int corner = 0; corner < 3; ++corner)
    if (!_collapseTips.Contains(face->GetTip(vertices[corner]))) corners.push_back(corner);
  return corners;
}

/// Takes away the contacts of the triangle and of those of its sides that shrink to nothing.
void BaseDecimator::CleanDegenerateTriangle(const Triangle& key) {
  QORPolyOverlayFace* face = _overlay.GetFace(key.cellId);
  int vertices[3];
  if (!face || FAILED(GetTriangleVertices(face, key.triangle, vertices))) return;
  const std::vector<int> staying = GetStayingCorners(face, vertices);
  for (int corner = 0; corner < 3; ++corner) {
    if (!staying.empty() && corner != staying[0]) continue;
    QORPolyOverlayBar* opposite =
        FindBarOfVertexPair(face, vertices[(corner + 1) % 3], vertices[(corner + 2) % 3]);
    RemoveWithMates(_overlay, opposite);
  }
  RemoveWithMates(_overlay, face->GetTriangle(key.triangle));
}

void BaseDecimator::TieTips() {
  for (unsigned i = 0; i < _collapseTips.Size(); ++i)
    for (unsigned j = i + 1; j < _collapseTips.Size(); ++j) {
      QORPolyOverlayPoint* point = nullptr;
      ThrowIfFailed(_overlay.AddPointOnElements(_collapseTips[i], _collapseTips[j], point));
    }
}

/// A triangle whose corners could not be merged stays as a needle without width. Its two long sides are
/// joined.
void BaseDecimator::GlueDegenerateTriangle(const Triangle& key) {
  QORPolyOverlayFace* face = _overlay.GetFace(key.cellId);
  int vertices[3];
  if (!face || FAILED(GetTriangleVertices(face, key.triangle, vertices))) return;
  SetTriangleSided(face, key.triangle);
  const std::vector<int> staying = GetStayingCorners(face, vertices);
  if (staying.empty()) return;
  if (staying.size() != 1) ThrowExceptionHR(E_FAIL);

  const int apex = vertices[staying[0]], left = vertices[(staying[0] + 1) % 3],
            right = vertices[(staying[0] + 2) % 3];
  QORPolyOverlayBar* first = GetOrCreateBarOfVertexPair(face, apex, left);
  QORPolyOverlayBar* second = GetOrCreateBarOfVertexPair(face, apex, right);
  QORPolyOverlayPoint* atApex = nullptr;
  QORPolyOverlayPoint* atBase = _overlay.FindPoint(face->GetTip(left), face->GetTip(right));
  _overlay.GetOrAddPointOfElement(face->GetOrAddTip(apex), atApex);
  if (!first || !second || !atApex || !atBase) ThrowExceptionHR(E_FAIL);
  QORPolyOverlaySegment* segment = nullptr;
  ThrowIfFailed(_overlay.AddSegmentOnElements(first, second, atApex, atBase, segment));
}
