// How the contact operators split bars and move the segments that lie on them onto the pieces.

#include "QORPolyOverlayTriangulatorContactOperators.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyMap.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementParameters.h"
#include "PolyOverlayTipPoints.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTriangulatorN.h"

using namespace PolyOverlay;
using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;
using ContactOperators = QORPolyOverlayTriangulatorN::ContactOperators;

namespace {

/// The tips along a bar from one end to the other, and the piece between each two. A tip is a chain of one.
struct Chain {
  std::vector<QORPolyOverlayTip*> tips;
  std::vector<QORPolyOverlayBar*> pieces;

  void Reverse() {
    std::reverse(tips.begin(), tips.end());
    std::reverse(pieces.begin(), pieces.end());
  }
};

/// Walks along a chain.
class ChainCursor {
 public:
  explicit ChainCursor(const Chain& chain) : _chain(chain) {}

  bool IsAtEnd() const { return _position == _chain.pieces.size(); }
  QORPolyOverlayTip* GetTip() const { return _chain.tips[_position]; }
  /// At the end, the last tip again.
  QORPolyOverlayTip* GetNextTip() const { return _chain.tips[_position + !IsAtEnd()]; }
  /// Returns what the step covers: the next piece, or the tip for a walk that stays or has ended.
  QORPolyOverlayElement* Step(bool advance) {
    if (!advance || IsAtEnd()) return GetTip();
    return _chain.pieces[_position++];
  }

 private:
  const Chain& _chain;
  std::size_t _position = 0;
};

/// Which of two coinciding chains go on to their next tip: those that are joined already, else the nearest
/// pair.
std::pair<bool, bool> ChooseStep(const QORPolyBodyOverlay& overlay, const ChainCursor& own,
                                 const ChainCursor& other) {
  if (own.IsAtEnd() || other.IsAtEnd() || overlay.FindPoint(own.GetNextTip(), other.GetNextTip()))
    return {true, true};
  if (own.GetNextTip() != other.GetTip() && overlay.FindPoint(own.GetNextTip(), other.GetTip()))
    return {true, false};
  if (other.GetNextTip() != own.GetTip() && overlay.FindPoint(other.GetNextTip(), own.GetTip()))
    return {false, true};
  const double otherAlone = own.GetTip()->position.SquareDistanceTo(other.GetNextTip()->position);
  const double ownAlone = own.GetNextTip()->position.SquareDistanceTo(other.GetTip()->position);
  const double both = own.GetNextTip()->position.SquareDistanceTo(other.GetNextTip()->position);
  if (both <= std::min(ownAlone, otherAlone)) return {true, true};
  return {ownAlone <= otherAlone, ownAlone > otherAlone};
}

class BarSplitter {
 public:
  BarSplitter(QORPolyBodyOverlay& overlay, const QORPolyOverlayOperand* operand, bool isTolerant)
      : _overlay(overlay), _operand(operand), _isTolerant(isTolerant) {}

  void CreateSubBars(const ContactOperators::BarSet& bars, ContactOperators::BarSet& pieces) {
    for (QORPolyOverlayBar* bar : bars) {
      if (!bar->points) continue;
      Chain chain;
      chain.tips.push_back(bar->GetTip(0));
      for (const QORPolyCopoint* place : bar->Points()) chain.tips.push_back(GetTipOfSide(place->GetMate()));
      chain.tips.push_back(bar->GetTip(1));
      for (std::size_t i = 1; i < chain.tips.size(); ++i) {
        QORPolyOverlayBar* piece = nullptr;
        ThrowIfFailed(
            AddSegmentBetweenTips(_overlay, chain.tips[i - 1], chain.tips[i], piece, bar->cell, true));
        if (!piece) ThrowExceptionHR(E_FAIL);
        chain.pieces.push_back(piece);
        pieces.Insert(piece);
      }
      _chains.Insert(bar, std::move(chain));
    }
  }

  void TransferSegmentsToSubBars() {
    std::vector<QORPolyCosegment*> sides;
    for (unsigned i = 0; i < _chains.Size(); ++i) {
      sides.clear();
      for (QORPolyCosegment* side : _chains.GetKey(i)->Segments())
        if (!side->GetSegment()->IsExplicitLink()) sides.push_back(side);
      for (QORPolyCosegment* side : sides) TransferSegment(side, _chains.GetValue(i));
    }
  }

  /// A bar that is also a piece of another one stays, and only loses its points.
  void RemoveSplitImplicitBars(const ContactOperators::BarSet& pieces) {
    for (unsigned i = 0; i < _chains.Size(); ++i) {
      QORPolyOverlayBar* bar = _chains.GetKey(i);
      if (!bar->IsImplicit()) continue;
      if (!pieces.Contains(bar))
        _overlay.RemoveBar(bar);
      else
        while (bar->points) _overlay.RemovePoint(bar->points->GetPoint());
    }
  }

 private:
  /// Replaces a segment by its pieces, also in the patches that it bounds. In a tolerant overlay the cuts on
  /// its two sides may not match; then it is dropped, with these patches, and the next search finds it again.
  void TransferSegment(QORPolyCosegment* side, const Chain& chain) {
    QORPolyOverlaySegment* segment = side->GetSegment();
    const bool leavesOperand = _operand && side->GetMate()->support->GetOperand() != _operand;
    if (!leavesOperand && !segment->IsBetweenTips()) return;

    _newSegments.clear();
    const bool isCut = leavesOperand ? AddPiecesOnOtherOperand(side, chain) : AddPieces(side, chain);
    if (!isCut && (!_isTolerant || leavesOperand)) ThrowExceptionHR(E_FAIL);
    std::vector<QORPolyOverlayPatch> patches;
    if (isCut && !leavesOperand)
      for (const QORPolyOverlayPatch* patch = segment->firstPatch; patch;
           patch = patch->GetNextPatch(segment))
        patches.emplace_back(*patch).EraseSegment(segment);
    _overlay.RemoveSegment(segment);
    for (QORPolyOverlayPatch& patch : patches) {
      for (QORPolyOverlaySegment* piece : _newSegments) patch.InsertSegment(piece);
      QORPolyOverlayPatch* stored = nullptr;
      ThrowIfFailed(_overlay.AddPatch(patch, stored));
    }
  }

  /// Gives the chain of the element across the segment, in the direction of the bar on this side. Returns
  /// false when there is none.
  bool GetMateChain(const QORPolyCosegment* side, int orientation, Chain& chain) const {
    QORPolyOverlayElement* mate = side->GetMate()->support;
    if (mate->IsTip()) {
      chain.tips = {mate->AsTip()};
      return true;
    }
    QORPolyOverlayBar* bar = mate->AsBar();
    const int sameWay = bar ? orientation * GetCosegmentOrientationOnBar(side->GetMate()) : 0;
    if (sameWay == 0) return false;
    if (!_chains.Locate(bar, chain)) {
      if (bar->points) return false;
      chain = {{bar->GetTip(0), bar->GetTip(1)}, {bar}};
    }
    if (sameWay < 0) chain.Reverse();
    return true;
  }

  /// Returns false as soon as a piece has no counterpart.
  bool AddPieces(const QORPolyCosegment* side, const Chain& chain) {
    const int orientation = GetCosegmentOrientationOnBar(side);
    Chain mateChain;
    if (!GetMateChain(side, orientation, mateChain)) return false;
    ChainCursor own(chain), other(mateChain);
    QORPolyOverlayPoint* link = _overlay.FindPoint(own.GetTip(), other.GetTip());
    while (!own.IsAtEnd() || !other.IsAtEnd()) {
      const auto [ownAdvances, otherAdvances] = ChooseStep(_overlay, own, other);
      QORPolyOverlayElement *ownPiece = own.Step(ownAdvances), *otherPiece = other.Step(otherAdvances);
      QORPolyOverlayPoint* nextLink = nullptr;
      _overlay.AddPointOnElements(own.GetTip(), other.GetTip(), nextLink);
      if (!AddPiece(side, ownPiece, otherPiece, link, nextLink, orientation)) return false;
      link = nextLink;
    }
    return true;
  }

  /// The element of the other operand is not cut: each tip along the bar gets a point on it.
  bool AddPiecesOnOtherOperand(const QORPolyCosegment* side, const Chain& chain) {
    const QORPolyOverlaySegment* segment = side->GetSegment();
    QORPolyOverlayElement* mate = side->GetMate()->support;
    const bool isReversed = side->GetEndCopoint()->support == chain.tips.front();
    QORPolyOverlayPoint *link = segment->GetPoint(isReversed), *lastLink = segment->GetPoint(!isReversed);
    for (std::size_t i = 0; i < chain.pieces.size(); ++i) {
      QORPolyOverlayPoint* nextLink = lastLink;
      if (i + 1 < chain.pieces.size()) {
        QORPolyOverlayPoint prototype;
        QORPolyOverlayTip* tip = chain.tips[i + 1];
        prototype.side[side->IsSecondSide()].SetSupport(tip);
        prototype.side[!side->IsSecondSide()].SetSupport(mate);
        for (QORPolyCopoint& place : prototype.side) place.ProjectOnSupport(tip->position);
        _overlay.AddPoint(prototype, nextLink);
      }
      if (!AddPiece(side, chain.pieces[i], mate, link, nextLink, isReversed ? -1 : 1)) return false;
      link = nextLink;
    }
    return true;
  }

  bool AddPiece(const QORPolyCosegment* side, QORPolyOverlayElement* own, QORPolyOverlayElement* other,
                QORPolyOverlayPoint* begin, QORPolyOverlayPoint* end, int orientation) {
    if (!begin || !end || begin == end) return false;
    if (side->IsSecondSide()) std::swap(own, other);
    const QORPolyOverlaySegment* whole = side->GetSegment();
    QORPolyOverlaySegment* piece = nullptr;
    _overlay.AddSegmentWithMultiplicity(own, other, begin, end, orientation * whole->multiplicity, piece);
    if (!piece || piece == whole) return false;
    piece->UpdateFlags(whole);
    _newSegments.push_back(piece);
    return true;
  }

  QORPolyBodyOverlay& _overlay;
  const QORPolyOverlayOperand* _operand;
  bool _isTolerant;
  Poly::Map<QORPolyOverlayBar*, Chain> _chains;
  std::vector<QORPolyOverlaySegment*> _newSegments;  ///< the pieces of the segment at hand
};

/// Puts the tips that an explicit bar has between the ends of one of its implicit bars on that one too.
void PassTipsToPiece(QORPolyBodyOverlay& overlay, QORPolyOverlayBar* bar, QORPolyOverlaySegment* link,
                     ContactOperators::BarSet& bars) {
  QORPolyOverlayBar* piece = GetBarOfSide(&link->side[0]);
  if (!piece) ThrowExceptionHR(E_FAIL);
  for (QORPolyOverlayTip* tip : GetTipsBetween(bar, piece->FindTip(0), piece->FindTip(1))) {
    bars.Insert(piece);
    ThrowIfFailed(AddTipPointOnSegmentBars(overlay, tip, link));
  }
}

/// Collects what has to be split because of the tips on an explicit bar, before that bar itself is.
void CollectBarForTransfer(QORPolyBodyOverlay& overlay, QORPolyOverlayBar* bar,
                           ContactOperators::BarSet& bars) {
  if (bar->IsImplicit() || !bar->points || !bar->segments) return;
  bool coincidesAsAWhole = false;
  for (const QORPolyCosegment* side : bar->Segments()) {
    QORPolyOverlaySegment* segment = side->GetSegment();
    if (!segment->IsExplicitLink())
      coincidesAsAWhole |= bar->segments->GetNext() && segment->IsBetweenTips();
    else
      PassTipsToPiece(overlay, bar, segment, bars);
  }
  if (coincidesAsAWhole) bars.Insert(bar);
}

}  // namespace

void ContactOperators::SplitBarsWithTransfer() {
  BarSet bars;
  for (QORPolyOverlayBar* bar : _overlay.Bars())
    if (IsOurs(bar)) CollectBarForTransfer(_overlay, bar, bars);
  CompleteAndSplit(bars);

  for (QORPolyOverlayBar* bar : _overlay.Bars()) {
    if (!bar->points || !IsOurs(bar)) continue;
    if (bar->IsImplicit()) ThrowExceptionHR(E_FAIL);
    bars.Insert(bar);
  }
  CompleteAndSplit(bars);
}

void ContactOperators::CompleteAndSplit(BarSet& bars) {
  if (bars.IsEmpty()) return;
  CompleteSetOfBarsToSplit(bars);
  BarSet pieces;
  SplitBars(bars, pieces);
}

void ContactOperators::SplitBars(BarSet& bars, BarSet& pieces) {
  BarSplitter splitter(_overlay, _operand, _options.GetTolerance());
  splitter.CreateSubBars(bars, pieces);
  splitter.TransferSegmentsToSubBars();
  splitter.RemoveSplitImplicitBars(pieces);
  bars.RemoveAll();
}
