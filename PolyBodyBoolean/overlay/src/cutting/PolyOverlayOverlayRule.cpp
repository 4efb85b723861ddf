/*
 * Lets a rule orient the segments of an overlay chain by chain, then removes what ends up without
 * orientation. RuleChainVisitor gathers the steps of a chain and holds a vote that gives the chain
 * one common orientation or none. ApplyRules then releases dangling chains, starting from the open
 * ends the visitor collected, and cleans up last, because the removal reads the multiplicities set
 * before. SignOfBarDihedral computes a sign for a segment from the two triangles that meet there.
 */
#include "PolyOverlayOverlayRule.h"

#include <algorithm>
#include <vector>

#include "PolyOverlayKeySet.h"
#include "PolyOverlaySegmentChains.h"
#include "PolyOverlayShapes.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {
namespace {

void DropOrientation(QORPolyOverlaySegment* segment) {
  segment->multiplicity = 0;
  segment->flags &= ~QORPolyOverlaySegment::MultiplicityMask;
}

/// Lets the rule vote on each chain, and remembers where the open ones end.
class RuleChainVisitor : public SegmentChainVisitor {
 public:
  explicit RuleChainVisitor(OverlayRule& rule) : _rule(rule) {}

  const KeySet<QORPolyOverlayPoint*>& GetOpenEnds() const { return _openEnds; }

 private:
  struct Step {
    QORPolyOverlayPoint* from;
    QORPolyOverlaySegment* segment;  ///< null at the last point
  };

  int GetDirection(QORPolyOverlaySegment* segment) override { return segment->multiplicity < 0 ? -1 : 1; }
  bool Accept(QORPolyOverlayPoint*, QORPolyOverlaySegment*) override { return true; }
  void Emit(QORPolyOverlayPoint* point, QORPolyOverlaySegment* segment) override {
    _steps.push_back({point, segment});
  }

  void EndChain() override {
    if (_steps.size() >= 2) OnChain();
    _steps.clear();
  }

  void OnChain() {
    if (_steps.front().from != _steps.back().from) {
      _openEnds.Insert(_steps.front().from);
      _openEnds.Insert(_steps.back().from);
    }
    // The last step holds just the end point and a null segment, so it must go before the loops
    // below dereference segments.
    _steps.pop_back();

    int votes[3] = {};  // for -1, 0 and +1
    for (const Step& step : _steps) {
      // The multiplicity serves for now as the direction along the chain: -1 when the segment is
      // walked from begin to end, else 1. Multiplying the rule's sign by it makes votes
      // comparable. Signs +1 on a forward and -1 on a reversed segment both count as -1, and
      // multiplying by that winner below restores +1 and -1.
      step.segment->SetMultiplicity(step.segment->begin == step.from ? -1 : 1);
      if (int sign = 0; _rule.OrientSegment(step.segment, sign))
        ++votes[std::clamp(sign, -1, 1) * step.segment->multiplicity + 1];
    }
    const int nbVoters = votes[0] + votes[1] + votes[2];
    const int* winner = std::max_element(votes, votes + 3);
    // More than half of the segments must vote and more than half of the votes must agree. Of 5
    // segments, 3 must vote and 2 of those agree; a tie decides nothing.
    const bool isDecided = nbVoters > static_cast<int>(_steps.size()) / 2 && 2 * *winner > nbVoters;
    for (const Step& step : _steps) {
      if (isDecided)
        step.segment->SetMultiplicity(step.segment->multiplicity * static_cast<int>(winner - votes - 1));
      else
        DropOrientation(step.segment);
    }
  }

  OverlayRule& _rule;
  std::vector<Step> _steps;
  KeySet<QORPolyOverlayPoint*> _openEnds;
};

/// A release changes no ring, so one pass over the ends finds all that dangle.
void ReleaseDanglingChains(const KeySet<QORPolyOverlayPoint*>& ends, OverlayRule& rule) {
  for (QORPolyOverlayPoint* point : ends) {
    // A chain that dangles at both ends is released from the first one; at the second its
    // multiplicity is already 0.
    if (point->GetValence() != 1 || point->ring->multiplicity == 0 || !rule.CanDropDanglingChain(point))
      continue;
    for (QORPolyOverlaySegment* segment = point->ring; segment;
         segment = GetNextSegmentOfChain(point, segment)) {
      DropOrientation(segment);
      point = segment->GetOtherPoint(point);
    }
  }
}

void RemoveWhatIsNotKept(QORPolyBodyOverlay& overlay, OverlayRule& rule) {
  for (QORPolyOverlayPatch* patch : overlay.Patches()) overlay.RemovePatch(patch);
  for (QORPolyOverlayPoint* point : overlay.Points())
    if (!rule.KeepPoint(point)) overlay.RemovePoint(point);
  for (QORPolyOverlaySegment* segment : overlay.Segments()) {
    if (segment->HasMultiplicity()) continue;
    // The ends are saved before the segment goes, and are removed too when no other segment is
    // left in their ring.
    QORPolyOverlayPoint* const ends[2] = {segment->begin, segment->end};
    overlay.RemoveSegment(segment);
    for (QORPolyOverlayPoint* end : ends)
      if (!end->ring) overlay.RemovePoint(end);
  }
}

bool BoundsMaterial(const QORPolyOverlayFace* face) { return face->jump[face->operand->index] != 0; }

}  // namespace

HRESULT ApplyRules(QORPolyBodyOverlay& overlay, OverlayRule& rule) {
  RuleChainVisitor visitor(rule);
  const HRESULT code = SegmentChainWalker(visitor).WalkAll(overlay);
  if (SUCCEEDED(code)) ReleaseDanglingChains(visitor.GetOpenEnds(), rule);
  // The removal also runs after a failed walk, whose code is still returned.
  RemoveWhatIsNotKept(overlay, rule);
  return FAILED(code) ? code : S_OK;
}

bool SignOfBarDihedral(const QORPolyOverlaySegment* segment, const QORPolyOverlayTriangle* a,
                       const QORPolyOverlayTriangle* b, bool marksFaces, int& sign) {
  QORMathVector normalA, normalB;
  a->ComputeNormal(normalA);
  b->ComputeNormal(normalB);
  // Swapping a and b flips the sign. Parallel normals give 0, and the false result then counts as
  // an abstention when a rule passes it on.
  sign = SignOfTripleProduct(normalA, normalB, segment->end->GetPosition() - segment->begin->GetPosition());
  constexpr unsigned BothSides = QORPolyOverlayFace::Inside | QORPolyOverlayFace::Outside;
  if (marksFaces && BoundsMaterial(b->GetFace())) a->GetFace()->flags |= BothSides;
  if (marksFaces && BoundsMaterial(a->GetFace())) b->GetFace()->flags |= BothSides;
  return sign != 0;
}

}  // namespace PolyOverlay
