#pragma once

#include <functional>
#include <vector>

#include "PolyMap.h"
#include "PolyOverlayForward.h"
#include "QORPolyBody.h"

class QORPolyBodyNaryObserver;
class QORPolyCellPoint;

namespace PolyOverlay {

/// Makes a wire body of the segments between the two operands of an overlay, which need not be conformal.
/// Each longest chain that stays on one pair of cells becomes an edge, and a closed one two. In a tolerant
/// overlay ends that lie within the resolution share their vertex. Points without segments are left out.
class IntersectionCurveBuilder {
 public:
  /// Returns +1 if a segment runs as its curve shall, -1 if against it, and 0 to abstain.
  using Voter = std::function<int(const QORPolyOverlaySegment*)>;

  /// The curves get the positions that their points have on that operand. The observer may be null. Without
  /// a voter they run along the cross product of the faces' normals, as far as these have any.
  IntersectionCurveBuilder(QORPolyBodyNaryObserver* observer, unsigned operand, Voter voter = {})
      : _observer(observer), _operand(static_cast<int>(operand)), _voter(std::move(voter)) {}

  /// S_FALSE when the body has no edge, and when there is none because there are not two operands. The
  /// transformation is only handed to the observer.
  HRESULT Build(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation);
  /// The body of the last successful `Build`, or null.
  const zul::SharedPtr<QORPolyBody>& GetBody() const { return _body; }

 private:
  class IntersectionChainConsumer;
  struct Chain {
    std::vector<QORPolyOverlayPoint*> points;
    std::vector<QORPolyOverlaySegment*> segments;  ///< the one after each point but the last
  };

  const QORPolyCopoint& GetOwnSide(const QORPolyOverlayPoint* point) const;
  unsigned GetPlaceKey(const QORPolyOverlayPoint* point) const;
  void MergeEnds(const std::vector<Chain>& chains, double resolution);
  QORPolyOverlayPoint* GetMergedEnd(QORPolyOverlayPoint* point) const;
  int VoteChainOrientation(const Chain& chain) const;
  HRESULT BuildChain(Chain chain, double resolution);
  HRESULT BuildChainEdge(const Chain& chain, std::size_t first, std::size_t last);
  QORPolyVertex* BuildChainVertex(QORPolyOverlayPoint* point);

  QORPolyBodyNaryObserver* _observer;
  int _operand;
  Voter _voter;
  bool _reportsGeometry = false;
  zul::SharedPtr<QORPolyBody> _body;
  // By the key of a place.
  Poly::Map<unsigned, QORPolyOverlayPoint*> _mergedEnds;
  Poly::Map<unsigned, QORPolyVertex*> _vertices;
};

/// Returns the side of a point or a segment that lies on the operand with that index; else side 0.
template <class Contact>
const auto& GetSideOnOperand(const Contact* contact, int operand) {
  const auto isOnOperand = [&](int i) { return contact->side[i].support->GetOperand()->index == operand; };
  return contact->side[!isOnOperand(0) && isOnOperand(1)];
}

/// Returns true if the two sides of a contact lie on these two cells, in either order.
bool LiesOnCells(const QORPolyOverlayContact* contact, const QORPolyOverlayCell* a,
                 const QORPolyOverlayCell* b);

/// Writes where a point lies on each of the two operands.
void GetCellPointsByOperand(const QORPolyOverlayPoint* point, QORPolyCellPoint cellPoints[2]);

/// Ends the report of a vertex or an edge that comes from the cells of a contact.
void NotifyContactCells(QORPolyBodyNaryObserver& observer, QORPolyCell* result,
                        const QORPolyOverlayContact* contact);

}  // namespace PolyOverlay
