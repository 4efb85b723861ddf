/*
 * Finds the first contacts between patches whose surfaces are thought of as moved outwards by half
 * the distance. Patches are ranked by size, so that a pair of triangles is searched from the
 * smaller patch. A range search then collects triangles and tips, close tips are joined, and the
 * remaining contacts go to the callback. The steps of Run depend on that order, since each uses
 * the ranks, trees or sets left by those before.
 */
#include "PolyHWOOffsetFirstContactDetection.h"

#include <algorithm>
#include <numeric>

#include "PolyOverlayConformalPointOperator.h"
#include "PolyOverlayElementsInRangeOperator.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlaySearchTrees.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayContactDetector.h"

namespace Poly::HWO {

using PolyOverlay::Tip;
using Key = PolyOverlay::Triangle;

HRESULT OffsetFirstContactDetection::Run(double distance) {
  _distance = distance;
  HRESULT code = InitializePatchRecords();
  if (SUCCEEDED(code)) code = InitiliazeNormalAndGeoLayer();
  if (SUCCEEDED(code)) code = GetElementsInRangeAndBuildTipsKDTree();
  if (SUCCEEDED(code)) code = AddTipContacts();
  return FAILED(code) ? code : AddOtherContacts();
}

HRESULT OffsetFirstContactDetection::InitializePatchRecords() {
  // Records are patch ids plus one, which leaves record 0 for an id of -1.
  const int count = static_cast<int>(_patches->GetNbPatches()) + 1;
  const std::vector<Key> triangles = PolyOverlay::OverlayFaceIterator(_overlay);
  std::vector<int> sizes(count), order(count);
  for (const Key& triangle : triangles) {
    const int record = _patches->GetPatchId({triangle.cellId, triangle.triangle}) + 1;
    if (record < 0 || record >= count) return E_FAIL;
    ++sizes[record];
  }
  std::iota(order.begin(), order.end(), 0);
  // Sizes of 5, 40 and 12 for records 0, 1 and 2 give the ranks 0, 2 and 1. The stable sort
  // settles ties by record.
  std::stable_sort(order.begin(), order.end(), [&](int a, int b) { return sizes[a] < sizes[b]; });
  _ranks.resize(count);
  for (int rank = 0; rank < count; ++rank) _ranks[order[rank]] = rank;

  // The record of highest rank has nothing above it to search for, so its triangles are left out.
  // Record 0 is kept at any rank, because it is also searched against itself.
  for (const Key& triangle : triangles)
    if (const int rank = GetRank(triangle);
        (rank < count - 1 || rank == _ranks[0]) && PolyOverlay::IsInPlay(_overlay, triangle))
      _searchers.push_back(triangle);
  return PolyOverlay::GetTriangleKDTree(_overlay)
             ? _overlay.UpdateKDTrees(PolyOverlay::ApplyChangesAndRebuild)
             : PolyOverlay::BuildTriangleKDTree(_overlay, 0);
}

HRESULT OffsetFirstContactDetection::InitiliazeNormalAndGeoLayer() {
  // Two surfaces that each move by half close a gap of the whole distance. Update is not called on
  // this layer, which is why its positions are the moved ones. The lambda keeps the layer alive.
  _filter.Reset(_patches,
                [layer = NormalGeoLayer::Create(_overlay), half = _distance / 2](
                    const Key& triangle, const Tip& tip, QORMathPoint& position, QORMathVector& normal) {
                  return layer->GetOffsetPosition(triangle, tip, half, position, normal);
                });
  return S_OK;
}

bool OffsetFirstContactDetection::IsSearched(const Key& a, const Key& b) const {
  if ((excludesSameCell && a.cellId == b.cellId) || !PolyOverlay::IsInPlay(_overlay, b)) return false;
  const int first = GetRank(a), second = GetRank(b);
  // Ranks give a pair from two patches one direction, so it is met once. Pairs within a patch are
  // skipped, except in record 0, where the order of the keys picks the direction.
  return first < second || (first == second && first == _ranks[0] && a < b);
}

HRESULT OffsetFirstContactDetection::GetElementsInRangeAndBuildTipsKDTree() {
  Poly::Overlay::ElementsInRangeOperator<Key, Key> search(_overlay);
  search.SetFilter([this](const Key& a, const Key& b) { return IsSearched(a, b); });
  search.SetSecondFilter([this](const Key& a, const Key& b) { return _filter.AreTrianglesInContact(a, b); });
  const HRESULT code = search.GetElementsInRange(*PolyOverlay::GetTriangleKDTree(_overlay), nullptr,
                                                 _searchers, _distance, _trianglesInRange, _tipsInRange);
  return FAILED(code) ? code : PolyOverlay::BuildTipKDTree(_overlay);
}

HRESULT OffsetFirstContactDetection::AddTipContacts() {
  // The collection ends after the triangle tests of the range search and before the first question
  // about tips.
  _filter.EndCollection();
  const PolyOverlay::KeySet<Tip> none;
  Poly::Overlay::ConformalPointOperator joiner(_overlay, none, _tipsInRange, _distance);
  joiner.SetFilter([this](const Tip& a, const Tip& b) { return _filter.AreTipsInContact(a, b); });
  std::vector<QORPolyOverlayPoint*> points;
  return joiner.GetConformalPoints(*PolyOverlay::GetTipKDTree(_overlay), points);
}

HRESULT OffsetFirstContactDetection::AddOtherContacts() {
  Poly::Overlay::TriangleContactOperator search(_overlay);
  // This search runs against the tree of the whole overlay, so both conditions are asked again.
  search.SetFilter(
      [this](const Key& a, const Key& b) { return IsSearched(a, b) && _filter.AreTrianglesInContact(a, b); });
  search.SetContactCallback(_onContact);
  search.SetDegenerateCallback(onDegenerate);
  const auto setUp = [this](QORPolyOverlayContactDetector& detector) {
    detector.SetTolerance(_distance);
    detector.SkipVertexProximity = skipsVertexProximity;
    detector.SetFlags(true, false);
    return S_OK;
  };
  return search.GetContacts(_trianglesInRange, *PolyOverlay::GetTriangleKDTree(_overlay), setUp, _distance,
                            /*clearAfter=*/false);
}

}  // namespace Poly::HWO
