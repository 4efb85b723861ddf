/*
 * Descends a tree of bounding boxes against itself and collects the couples of leaves that may
 * meet. FindCouples leaves the walk to Poly::DescendPairs, whose questions Pruner passes on to
 * Break, ContinueDescent and Choose. GetCouples then turns the couples into stack entries through
 * ProcessLeafNodes; it calls FindFaceNodes first, since the entries refer to the nodes of their
 * faces.
 */
#include "QORPolyBVHDescentSelf.h"

#include <atomic>
#include "PolyPlacedBody.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBodyGeoServicesHelper.h"

using namespace Poly::Clashes;

bool QORPolyBVHDescentSelf::IsFace(const QORBVHNodeConst& node) {
  const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(node);
  return attribute && attribute->IsFace();
}

QORPolyFace* QORPolyBVHDescentSelf::GetFace(const QORBVHNodeConst& node) {
  const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(node);
  return attribute ? attribute->GetOwnerFace() : nullptr;
}

// All couples inside a face lie below its node, paired with itself.
int QORPolyBVHDescentSelf::ContinueDescent(const QORBVHNodeConst* node, int&) {
  if (!node) return 0;
  if (!(_mode & BetweenFaces) && !_discardValidFaces) return 1;
  // Above the faces there is no owner, and the descent has to go on to reach them.
  const QORPolyFace* const face = GetFace(*node);
  if (!face) return 1;
  // With BetweenFaces the walk ends here. Otherwise this point is reached only when valid faces
  // are discarded, so only a face whose surface is not found valid is searched.
  return !(_mode & BetweenFaces) && QORPolyBodyGeoServicesHelper::IsGeoValid(*face->GetSurface()) != S_OK;
}

int QORPolyBVHDescentSelf::ContinueDescent(const QORBVHNodeConst* first, const QORBVHNodeConst* second, int&,
                                           int&) {
  if (!first || !second || !_areClose(*first, *second)) return 0;
  if (!(_mode & InsideFaces)) return 1;
  const QORPolyFace *const f = GetFace(*first), *const g = GetFace(*second);
  // A node without an owner may still have the other's face below it, so only two known, different
  // faces end the descent.
  return !f || !g || f == g;
}

// Names the node to split: 1 for the first if its box is larger, else 2, also for equal volumes; 0
// leaves it open, which Pruner takes as the first.
int QORPolyBVHDescentSelf::Choose(const QORBVHNodeConst* first, const QORBVHNodeConst* second) {
  if (!first || !second || first == second) return 0;
  const auto volumeOf = [](const QORPolyBoxf& box) {
    // Widening the first factor makes the whole product double: sides of 1e13 give 1e39, which is
    // beyond the range of float.
    return double{box.high[0] - box.low[0]} * (box.high[1] - box.low[1]) * (box.high[2] - box.low[2]);
  };
  return volumeOf(first->GetBox()) > volumeOf(second->GetBox()) ? 1 : 2;
}

/// Puts the questions of the platform's descent to the virtual operations.
struct QORPolyBVHDescentSelf::Pruner {
  bool operator()(const QORBVHNodeConst& a, const QORBVHNodeConst& b) const {
    // After a break every question is answered with no, so that the descent runs out on all
    // threads.
    if (isBroken.load(std::memory_order_relaxed)) return false;
    if (int outcome = 0; descent.Break(outcome)) {
      // The exchange lets only the first thread that breaks write the outcome, so two threads
      // never write it at once.
      if (!isBroken.exchange(true)) descent._outcome = outcome;
      return false;
    }
    int ofFirst = -1, ofSecond = -1;
    // A node paired with itself is recognized by its address and goes to the overload for a single
    // node.
    return &a == &b ? descent.ContinueDescent(&a, ofFirst)
                    : descent.ContinueDescent(&a, &b, ofFirst, ofSecond);
  }
  bool SplitsFirst(const QORBVHNodeConst& a, const QORBVHNodeConst& b) const {
    return descent.Choose(&a, &b) != 2;
  }

  QORPolyBVHDescentSelf& descent;
  mutable std::atomic<bool> isBroken = false;
};

std::vector<QORPolyBVHDescentSelf::Couple> QORPolyBVHDescentSelf::FindCouples(Poly::ThreadMode mode) {
  _outcome = 0;
  if (!_root || PolyPlacedBody{*_root, {}}.GetCellDimension() != 2) return {};
  // The lock stays empty without a mutex; with one it is held until the couples are returned, but
  // no longer while GetCouples processes them.
  std::unique_lock<std::mutex> lock;
  if (_mutex) lock = std::unique_lock<std::mutex>(*_mutex);

  const Pruner mayMeet{*this};
  using Couples = std::vector<Couple>;
  const auto add = [](const QORBVHNodeConst& a, const QORBVHNodeConst& b, Couples& couples) {
    couples.push_back({&a, &b});
  };
  Couples all;
  for (const Couples& part : Poly::DescendPairs<Couples>(*_root, mayMeet, add, mode))
    all.insert(all.end(), part.begin(), part.end());
  return all;
}

// Returns the member itself, so the next call empties what an earlier caller still refers to.
QORPolyBVHNodePairStack& QORPolyBVHDescentSelf::GetCouples() {
  _couples.Empty();
  FindFaceNodes();
  for (const auto& [first, second] : FindCouples(Poly::CallingThread)) {
    // Asked again before each couple; after a break the entries pushed so far stay, and the stack
    // is still marked as finished.
    if (int outcome = 0; Break(outcome)) {
      _outcome = outcome;
      break;
    }
    ProcessLeafNodes(first, second);
  }
  _couples.SetFinish();
  return _couples;
}

void QORPolyBVHDescentSelf::FindFaceNodes() {
  // The map is filled once and reused by later calls.
  if (!_root || !_faceNodes.IsEmpty()) return;
  for (std::vector left{_root}; !left.empty();) {
    const QORBVHNodeConst& node = *left.back();
    left.pop_back();
    // Nothing below a face's node is visited, so each entry is the topmost node of its face on
    // that path.
    if (IsFace(node))
      _faceNodes.Insert(GetFace(node), &node);
    else
      for (const QORBVHNodeConst& child : node.GetChildren()) left.push_back(&child);
  }
}

// Returns 0 when an entry was pushed and a negative code when the couple was left out.
int QORPolyBVHDescentSelf::ProcessLeafNodes(const QORBVHNodeConst* first, const QORBVHNodeConst* second) {
  if (!first || !second) return -1;
  if (!QORPolyBVHAttribute::Get(*first) || !QORPolyBVHAttribute::Get(*second)) return -2;
  const QORPolyFace *const f = GetFace(*first), *const g = GetFace(*second);
  if (!f || !g) return -4;
  // Concerns couples within one face only; a couple of two valid faces still goes through.
  if (_discardValidFaces && f == g && QORPolyBodyGeoServicesHelper::IsGeoValid(*f->GetSurface()) == S_OK)
    return -6;
  const auto meshOf = [](const QORBVHNodeConst& leaf) {
    return QORIPolyMesh::Cast(QORPolyBVHAttribute::Get(leaf)->GetSurface());
  };
  const auto nodeOf = [&](const QORPolyFace* face) {
    // Null if the map does not know the face, as when FindFaceNodes has not run.
    return _faceNodes.Contains(face) ? *_faceNodes.Find(face) : nullptr;
  };
  QORPolyBVHNodePair pair;
  pair.SetFirst(first, meshOf(*first));
  pair.SetSecond(second, meshOf(*second));
  pair.SetFirstUserData(nodeOf(f));
  pair.SetSecondUserData(nodeOf(g));
  pair.SetIndex1(f->GetIndex());
  pair.SetIndex2(g->GetIndex());
  _couples.Push(pair);
  return 0;
}
