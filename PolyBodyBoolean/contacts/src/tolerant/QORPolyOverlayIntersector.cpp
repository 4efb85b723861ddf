/*
 * Finds the triangle pairs of two bounding volume trees that come near each other and passes them
 * to an operator, which the derived intersector creates. The Run overloads all end in Descend,
 * which brackets the work with debug stages and walks both trees at once. On the way down the
 * processor first settles which face each side belongs to, then compares the boxes of the leaves,
 * and finally loads the surviving pairs.
 */
#include "QORPolyOverlayIntersector.h"

#include <vector>

#include "PolyOverlayFaintCrossings.h"
#include "PolyOverlayTipGeometry.h"
#include "PolyOverlayTreeLeaves.h"
#include "QORBVHNodePairDescent.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayDebug.h"

using namespace PolyOverlay;
namespace Debug = Poly::Overlay::Debug;

namespace {

// Holds the state of one walk through both trees: the current face of each side, the nearby items
// and the first failure. The descent calls it back, and it starts nested descents itself.
class PairProcessor final : public QORBVHNodePairDescent::BVHNodePairProcessor {
 public:
  PairProcessor(QORPolyBodyOverlay& overlay, const QORBVHNodePairDescent& descent,
                TrianglePairOperator& operation, const QORPolyOverlayIntersector::PairFilter& filter,
                const QORPolyOverlayIntersector::GetIdOperand& operandOf)
      : _descent(descent),
        _filter(filter),
        _leaves{TreeLeaves(overlay.GetOperand(operandOf(0))), TreeLeaves(overlay.GetOperand(operandOf(1)))},
        _tolerance(overlay.GetOptions().DoTolerant() && operation.IsTolerant()
                       ? overlay.GetOptions().GetOverlayingTolerance()
                       : 0),
        _crossings(overlay, operation) {}

  HRESULT GetStatus() const { return _status; }

  // When a node turns out to belong to a face, that face is set for its side and a nested descent
  // starts from the same pair. False is then returned because the nested descent has done the work
  // below; true would do it twice.
  bool MustDescend(const QORBVHNodeConst& first, const QORBVHNodeConst& second) override {
    if (!IsWanted(first, second)) return false;
    for (const int side : {0, 1}) {
      if (_faces[side] || !(_faces[side] = _leaves[side].GetFace(side == 0 ? first : second))) continue;
      _descent.Descend(first, second, *this);
      // The face holds only below this pair. Left set, it would be taken for the face of the nodes
      // visited next.
      _faces[side] = nullptr;
      return false;
    }
    return !first.IsLeaf() || !second.IsLeaf();
  }

  HRESULT ProcessNodePair(const QORBVHNodeConst& first, const QORMathTransformation*,
                          const QORBVHNodeConst& second, const QORMathTransformation*) override {
    // Leaves are read only once both faces are known, since Read needs the face.
    if (!_faces[0] || !_faces[1] || !first.IsLeaf() || !second.IsLeaf() || !IsWanted(first, second))
      return _status;
    const TreeLeaves::Leaf &a = _leaves[0].Read(first, *_faces[0]), &b = _leaves[1].Read(second, *_faces[1]);
    if (_leaves[0].GetHubs().MeetOnlyAtHub(first, _leaves[1].GetHubs(), second, _tolerance)) return S_OK;
    // The buffer is kept between calls to save allocations. Its pointers refer to the items of the
    // current leaf and are replaced for the next pair.
    _near.clear();
    for (const TreeLeaves::Item& item : a.items)
      if (item.box.IsIntersecting(b.box, _tolerance)) _near.push_back(&item);
    // Testing against the whole leaf box first saves work. With 8 items on each side, 2 of them
    // near b.box, an item of the second leaf takes at most 1 + 2 box tests instead of 8.
    for (const TreeLeaves::Item& other : b.items) {
      if (_near.empty() || !other.box.IsIntersecting(a.box, _tolerance)) continue;
      for (const TreeLeaves::Item* own : _near)
        if (own->box.IsIntersecting(other.box, _tolerance) && FAILED(Process(own->triangle, other.triangle)))
          return _status = E_FAIL;
    }
    return S_OK;
  }

 private:
  bool IsWanted(const QORBVHNodeConst& first, const QORBVHNodeConst& second) const {
    // After a failure no pair is wanted any more, so the rest of the walk is cut short. A face is
    // not paired with itself, and an empty filter accepts all pairs.
    return SUCCEEDED(_status) && (!_faces[0] || _faces[0] != _faces[1]) &&
           (!_filter || _filter(first, second));
  }

  HRESULT Process(int first, int second) {
    FaceTrianglePair pair;
    for (const int k : {0, 1}) {
      pair.faces[k] = _faces[k];
      pair.triangles[k] = k == 0 ? first : second;
    }
    return FAILED(pair.Load()) ? E_FAIL : _crossings.Process(pair);
  }

  const QORBVHNodePairDescent& _descent;
  // Only a reference: the filter, which may be a temporary made by Run, has to live until the
  // descent ends.
  const QORPolyOverlayIntersector::PairFilter& _filter;
  TreeLeaves _leaves[2];
  // Zero unless both the overlay and the operation are tolerant.
  double _tolerance;
  QORPolyOverlayFace* _faces[2] = {};  ///< null while the descent is above the faces
  std::vector<const TreeLeaves::Item*> _near;
  FaintCrossings _crossings;
  HRESULT _status = S_OK;
};

}  // namespace

void QORPolyOverlayIntersector::BeginStage(QORPolyOverlayDebug* debug) const {
  if (debug) debug->BeginStage(Debug::eOverlay, IsTolerant() ? Debug::ePatchDetection : Debug::eIntersect);
}

void QORPolyOverlayIntersector::EndStage(QORPolyOverlayDebug* debug, QORPolyBodyOverlay& overlay,
                                         HRESULT status) const {
  if (debug)
    debug->EndStage(Debug::eOverlay, IsTolerant() ? Debug::ePatchDetection : Debug::eIntersect, &overlay,
                    status);
}

HRESULT QORPolyOverlayIntersector::Run(const QORBVHNodeConst& first, const QORBVHNodeConst& second,
                                       const QORBVHNodePairDescent& descent, const GetIdOperand& operandOf,
                                       QORPolyBodyOverlay& overlay, QORPolyOverlayDebug* debug) const {
  // The descent comes from the caller here, together with whatever tolerance it was made with. The
  // overloads with transformations build their own.
  return Descend(first, second, descent, {}, operandOf, overlay, debug);
}

HRESULT QORPolyOverlayIntersector::Run(const QORBVHNodeConst& first,
                                       const QORMathTransformation* firstTransformation,
                                       const QORBVHNodeConst& second,
                                       const QORMathTransformation* secondTransformation,
                                       const GetIdOperand& operandOf, QORPolyBodyOverlay& overlay,
                                       QORPolyOverlayDebug* debug) const {
  return Run(first, firstTransformation, second, secondTransformation, {}, operandOf, overlay, debug);
}

HRESULT QORPolyOverlayIntersector::Run(const QORBVHNodeConst& first,
                                       const QORMathTransformation* firstTransformation,
                                       const QORBVHNodeConst& second,
                                       const QORMathTransformation* secondTransformation,
                                       const PairFilter& filter, const GetIdOperand& operandOf,
                                       QORPolyBodyOverlay& overlay, QORPolyOverlayDebug* debug) const {
  const QORBVHNodePairDescent descent(firstTransformation, secondTransformation,
                                      GetFlooredTolerance(overlay, !IsTolerant()));
  return Descend(first, second, descent, filter, operandOf, overlay, debug);
}

HRESULT QORPolyOverlayIntersector::Descend(const QORBVHNodeConst& first, const QORBVHNodeConst& second,
                                           const QORBVHNodePairDescent& descent, const PairFilter& filter,
                                           const GetIdOperand& operandOf, QORPolyBodyOverlay& overlay,
                                           QORPolyOverlayDebug* debug) const {
  BeginStage(debug);
  // This value remains if no operator could be created. Trees that do not clash give S_OK instead,
  // as the processor starts with that status.
  HRESULT status = E_FAIL;
  if (const std::unique_ptr<TrianglePairOperator> operation = CreateTriangleIntersector(overlay)) {
    PairProcessor processor(overlay, descent, *operation, filter, operandOf);
    if (descent.Clash(first, second)) descent.Descend(first, second, processor);
    status = processor.GetStatus();
  }
  // Reached on failure too, so that each BeginStage has its EndStage.
  EndStage(debug, overlay, status);
  return status;
}

std::unique_ptr<TrianglePairOperator> QORPolyOverlayExactIntersector::CreateTriangleIntersector(
    QORPolyBodyOverlay& overlay) const {
  return std::make_unique<OverlayTriangleIntersector>(overlay, _mode);
}

std::unique_ptr<TrianglePairOperator> QORPolyOverlayTolerantIntersector::CreateTriangleIntersector(
    QORPolyBodyOverlay& overlay) const {
  return std::make_unique<CoplanarPatchOperator>(overlay.GetOptions());
}
