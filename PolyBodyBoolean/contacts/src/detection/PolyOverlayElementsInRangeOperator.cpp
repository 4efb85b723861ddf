/*
 * Finds the given triangles that have triangles of a tree within a range, and gathers the tips of
 * both. After the tree's own search, boxes and two optional filters decide. Threads collect into
 * separate queries, which are merged afterwards on the calling thread. The keys are sorted before
 * insertion, so their order does not depend on the timing of the threads.
 */
#include "PolyOverlayElementsInRangeOperator.h"

#include <algorithm>

#include "DetectionChunks.h"
#include "PolyExceptionHR.h"
#include "PolyOverlayGeometryRecords.h"
#include "PolyOverlayKeyQueries.h"
#include "QORPolyOverlayCell.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTriangleKDTree.h"

namespace Poly::Overlay {

using namespace PolyOverlay;

namespace {

/// Inserts the keys in ascending order, each once. Returns S_FALSE when the set had one already.
template <class Key>
HRESULT InsertSorted(std::vector<Key> keys, KeySet<Key>& set) {
  std::sort(keys.begin(), keys.end());
  keys.erase(std::unique(keys.begin(), keys.end()), keys.end());
  HRESULT code = S_OK;
  // S_OK is 0 and S_FALSE is 1, so a single key that was there already turns the whole result into
  // S_FALSE. The sign bit of a failure survives as well.
  for (const Key& key : keys) code |= set.Insert(key);
  return code;
}

// Makes room for three handles and has them written straight into it: with 6 tips present, entries
// 6 to 8 are filled.
void AppendTips(const QORPolyBodyOverlay& overlay, const Triangle& triangle, std::vector<Tip>& tips) {
  tips.resize(tips.size() + 3);
  ThrowIfFailed(GetTriangleTipHandles(overlay, triangle, &tips[tips.size() - 3]));
}

}  // namespace

/// What one thread has found.
template <class Element, class Other>
struct alignas(64) ElementsInRangeOperator<Element, Other>::Query {
  QORPolyOverlayTriangleKDTree::Candidates candidates;
  // A set, so that a triangle found again by the same thread does not add its tips twice.
  KeySet<Other> found;
  std::vector<Element> withHits;
  std::vector<Tip> tipsOfFound, tipsOfGiven;
};

template <class Element, class Other>
void ElementsInRangeOperator<Element, Other>::RunQuery(const QORPolyOverlayTriangleKDTree& tree,
                                                       const QORMathBox* box, const Element& triangle,
                                                       double range, Query& query) const {
  TriangleGeometryRecord own, other;
  ThrowIfFailed(FillGeometryRecord(_overlay, triangle, own));
  // Leaves out triangles too far from the box before the costlier search in the tree. Null means
  // no such limit.
  if (box && !box->IsIntersecting(own.box, range)) return;
  const int skippedOperand = _skipsOwnOperand ? own.cell->operand->index : -1;
  ThrowIfFailed(tree.FindCandidates(own.positions, range, skippedOperand, query.candidates));

  bool hasHit = false;
  for (const Other& candidate : query.candidates.keys) {
    // The first filter spares fetching the geometry; the second runs only for pairs whose boxes
    // are near enough. A filter that is not set lets all pass.
    if (_firstFilter && !_firstFilter(triangle, candidate)) continue;
    ThrowIfFailed(FillGeometryRecord(_overlay, candidate, other));
    if (!own.box.IsIntersecting(other.box, range) || (_secondFilter && !_secondFilter(triangle, candidate)))
      continue;
    // Counts even if an earlier triangle has found the same candidate, since this one still has a
    // hit.
    hasHit = true;
    if (query.found.Insert(candidate) == S_OK) AppendTips(_overlay, candidate, query.tipsOfFound);
  }
  if (!hasHit) return;
  query.withHits.push_back(triangle);
  AppendTips(_overlay, triangle, query.tipsOfGiven);
}

template <class Element, class Other>
HRESULT ElementsInRangeOperator<Element, Other>::GetElementsInRange(
    const QORPolyOverlayTriangleKDTree& tree, const QORMathBox* box, std::span<const Element> triangles,
    double range, KeySet<Element>& withHits, KeySet<Tip>& tipsOfFound, KeySet<Tip>& tipsOfGiven) const {
  std::vector<Query> queries(CountThreadSlots(_overlay));
  HRESULT code = Poly::CodeOf([&] {
    ForEachInChunks(_overlay, triangles.size(), [&](std::size_t i, unsigned thread) {
      RunQuery(tree, box, triangles[i], range, queries[thread]);
    });
  });
  // The caller's sets are still untouched at this point.
  if (FAILED(code)) return code;

  const auto ofAllThreads = [&]<class Key>(std::vector<Key> Query::*member) {
    std::vector<Key> keys;
    for (const Query& query : queries)
      keys.insert(keys.end(), (query.*member).begin(), (query.*member).end());
    return keys;
  };
  // This set is optional, and its code does not enter the result.
  if (_found) {
    std::vector<Other> found;
    for (const Query& query : queries) found.insert(found.end(), query.found.begin(), query.found.end());
    InsertSorted(std::move(found), *_found);
  }
  // S_FALSE tells that one of the three sets had a key before the call. Finds repeated among the
  // threads do not cause it, as they are dropped first.
  code = InsertSorted(ofAllThreads(&Query::withHits), withHits);
  code |= InsertSorted(ofAllThreads(&Query::tipsOfFound), tipsOfFound);
  return code | InsertSorted(ofAllThreads(&Query::tipsOfGiven), tipsOfGiven);
}

template class ElementsInRangeOperator<Triangle, Triangle>;

}  // namespace Poly::Overlay
