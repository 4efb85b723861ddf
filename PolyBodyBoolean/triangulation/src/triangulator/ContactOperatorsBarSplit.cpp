// How the contact operators split bars and move the segments that lie on them onto the pieces.

#include "QORPolyOverlayTriangulatorContactOperators.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "PolyMap.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementParameters.h"
#include "PolyOverlayTipPoints.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTriangulatorN.h"

using namespace PolyOverlay;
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

  HRESULT CreateSubBars(const ContactOperators::BarSet& bars, ContactOperators::BarSet& pieces) {
    for (QORPolyOverlayBar* bar : bars) {
      if (!bar->points) continue;
      Chain chain;
      chain.tips.push_back(bar->GetTip(0));
      for (const QORPolyCopoint* place : bar->Points()) chain.tips.push_back(GetTipOfSide(place->GetMate()));
      chain.tips.push_back(bar->GetTip(1));
      for (std::size_t i = 1; i < chain.tips.size(); ++i) {
        QORPolyOverlayBar* piece = nullptr;
        const HRESULT code =
            AddSegmentBetweenTips(_overlay, chain.tips[i - 1], chain.tips[i], piece, bar->cell, true);
        if (FAILED(code) || !piece) return FirstFailure(code, E_FAIL);
        chain.pieces.push_back(piece);
        pieces.Insert(piece);
      }
      _chains.Insert(bar, std::move(chain));
    }
    return S_OK;
  }

  HRESULT TransferSegmentsToSubBars() {
    std::vector<QORPolyCosegment*> sides;
    for (unsigned i = 0; i < _chains.Size(); ++i) {
      sides.clear();
      for (QORPolyCosegment* side : _chains.GetKey(i)->Segments())
        if (!side->GetSegment()->IsExplicitLink()) sides.push_back(side);
      for (QORPolyCosegment* side : sides)
        if (const HRESULT code = TransferSegment(side, _chains.GetValue(i)); FAILED(code)) return code;
    }
    return S_OK;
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
  /// Replaces a segment by its pieces, also in the patches that it bounds.
  HRESULT TransferSegment(QORPolyCosegment* side, const Chain& chain) {
    QORPolyOverlaySegment* segment = side->GetSegment();
    const bool leavesOperand = _operand && side->GetMate()->support->GetOperand() != _operand;
    if (!leavesOperand && !segment->IsBetweenTips()) return S_OK;

    _newSegments.clear();
    const HRESULT code = leavesOperand ? AddPiecesOnOtherOperand(side, chain) : AddPieces(side, chain);
    if (FAILED(code) && (!_isTolerant || leavesOperand)) return code;
    std::vector<QORPolyOverlayPatch> patches;
    if (SUCCEEDED(code) && !leavesOperand)
      for (const QORPolyOverlayPatch* patch = segment->firstPatch; patch;
           patch = patch->GetNextPatch(segment))
        patches.emplace_back(*patch).EraseSegment(segment);
    _overlay.RemoveSegment(segment);
    for (QORPolyOverlayPatch& patch : patches) {
      for (QORPolyOverlaySegment* piece : _newSegments) patch.InsertSegment(piece);
      QORPolyOverlayPatch* stored = nullptr;
      if (const HRESULT added = _overlay.AddPatch(patch, stored); FAILED(added)) return added;
    }
    return S_OK;
  }

  /// The chain of the element across the segment, in the direction of the bar on this side.
  HRESULT GetMateChain(const QORPolyCosegment* side, int orientation, Chain& chain) const {
    QORPolyOverlayElement* mate = side->GetMate()->support;
    if (mate->IsTip()) {
      chain.tips = {mate->AsTip()};
      return S_OK;
    }
    QORPolyOverlayBar* bar = mate->AsBar();
    const int sameWay = bar ? orientation * GetCosegmentOrientationOnBar(side->GetMate()) : 0;
    if (sameWay == 0) return E_FAIL;
    if (!_chains.Locate(bar, chain)) {
      if (bar->points) return E_FAIL;
      chain = {{bar->GetTip(0), bar->GetTip(1)}, {bar}};
    }
    if (sameWay < 0) chain.Reverse();
    return S_OK;
  }

  HRESULT AddPieces(const QORPolyCosegment* side, const Chain& chain) {
    const int orientation = GetCosegmentOrientationOnBar(side);
    Chain mateChain;
    if (const HRESULT code = GetMateChain(side, orientation, mateChain); FAILED(code)) return code;
    ChainCursor own(chain), other(mateChain);
    QORPolyOverlayPoint* link = _overlay.FindPoint(own.GetTip(), other.GetTip());
    while (!own.IsAtEnd() || !other.IsAtEnd()) {
      const auto [ownAdvances, otherAdvances] = ChooseStep(_overlay, own, other);
      QORPolyOverlayElement *ownPiece = own.Step(ownAdvances), *otherPiece = other.Step(otherAdvances);
      QORPolyOverlayPoint* nextLink = nullptr;
      _overlay.AddPointOnElements(own.GetTip(), other.GetTip(), nextLink);
      if (const HRESULT code = AddPiece(side, ownPiece, otherPiece, link, nextLink, orientation);
          FAILED(code))
        return code;
      link = nextLink;
    }
    return S_OK;
  }

  /// The element of the other operand is not cut: each tip along the bar gets a point on it.
  HRESULT AddPiecesOnOtherOperand(const QORPolyCosegment* side, const Chain& chain) {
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
      if (const HRESULT code = AddPiece(side, chain.pieces[i], mate, link, nextLink, isReversed ? -1 : 1);
          FAILED(code))
        return code;
      link = nextLink;
    }
    return S_OK;
  }

  HRESULT AddPiece(const QORPolyCosegment* side, QORPolyOverlayElement* own, QORPolyOverlayElement* other,
                   QORPolyOverlayPoint* begin, QORPolyOverlayPoint* end, int orientation) {
    if (!begin || !end || begin == end) return E_FAIL;
    if (side->IsSecondSide()) std::swap(own, other);
    const QORPolyOverlaySegment* whole = side->GetSegment();
    QORPolyOverlaySegment* piece = nullptr;
    const HRESULT code =
        _overlay.AddSegmentWithMultiplicity(own, other, begin, end, orientation * whole->multiplicity, piece);
    if (!piece || piece == whole) return FirstFailure(code, E_FAIL);
    piece->UpdateFlags(whole);
    _newSegments.push_back(piece);
    return S_OK;
  }

  QORPolyBodyOverlay& _overlay;
  const QORPolyOverlayOperand* _operand;
  bool _isTolerant;
  Poly::Map<QORPolyOverlayBar*, Chain> _chains;
  std::vector<QORPolyOverlaySegment*> _newSegments;  ///< the pieces of the segment at hand
};

/// Puts the tips that an explicit bar has between the ends of one of its implicit bars on that one too.
HRESULT PassTipsToPiece(QORPolyBodyOverlay& overlay, QORPolyOverlayBar* bar, QORPolyOverlaySegment* link,
                        ContactOperators::BarSet& bars) {
  QORPolyOverlayBar* piece = GetBarOfSide(&link->side[0]);
  if (!piece) return E_FAIL;
  for (QORPolyOverlayTip* tip : GetTipsBetween(bar, piece->FindTip(0), piece->FindTip(1))) {
    bars.Insert(piece);
    if (const HRESULT code = AddTipPointOnSegmentBars(overlay, tip, link); FAILED(code)) return code;
  }
  return S_OK;
}

/// Collects what has to be split because of the tips on an explicit bar, before that bar itself is.
HRESULT CollectBarForTransfer(QORPolyBodyOverlay& overlay, QORPolyOverlayBar* bar,
                              ContactOperators::BarSet& bars) {
  if (bar->IsImplicit() || !bar->points || !bar->segments) return S_OK;
  bool coincidesAsAWhole = false;
  for (const QORPolyCosegment* side : bar->Segments()) {
    QORPolyOverlaySegment* segment = side->GetSegment();
    if (!segment->IsExplicitLink())
      coincidesAsAWhole |= bar->segments->GetNext() && segment->IsBetweenTips();
    else if (const HRESULT code = PassTipsToPiece(overlay, bar, segment, bars); FAILED(code))
      return code;
  }
  if (coincidesAsAWhole) bars.Insert(bar);
  return S_OK;
}

}  // namespace

HRESULT ContactOperators::SplitBarsWithTransfer() {
  BarSet bars;
  for (QORPolyOverlayBar* bar : _overlay.Bars())
    if (IsOurs(bar))
      if (const HRESULT code = CollectBarForTransfer(_overlay, bar, bars); FAILED(code)) return code;
  if (const HRESULT code = CompleteAndSplit(bars); FAILED(code)) return code;

  for (QORPolyOverlayBar* bar : _overlay.Bars()) {
    if (!bar->points || !IsOurs(bar)) continue;
    if (bar->IsImplicit()) return E_FAIL;
    bars.Insert(bar);
  }
  return CompleteAndSplit(bars);
}

HRESULT ContactOperators::CompleteAndSplit(BarSet& bars) {
  if (bars.IsEmpty()) return S_OK;
  const HRESULT code = CompleteSetOfBarsToSplit(bars);
  BarSet pieces;
  return FAILED(code) ? code : SplitBars(bars, pieces);
}

HRESULT ContactOperators::SplitBars(BarSet& bars, BarSet& pieces) {
  BarSplitter splitter(_overlay, _operand, _options.GetTolerance());
  HRESULT code = splitter.CreateSubBars(bars, pieces);
  if (SUCCEEDED(code)) code = splitter.TransferSegmentsToSubBars();
  splitter.RemoveSplitImplicitBars(pieces);
  bars.RemoveAll();
  return code;
}
