/*
 * Joins the bars of an overlay into chains and hands them to a receiver, tip by tip. Run offers
 * every bar to TakeChainOf, which goes back to the beginning of its chain and then walks forwards.
 * The marks in `_visited` last for the whole run, so that the other bars of a finished chain do
 * not start it again. The receiver chooses the direction and can break a chain at any tip.
 */
#include "QORPolyOverlayClusterBarConcatenator.h"

#include "PolyOverlayConformalQueries.h"
#include "PolyOverlayMarks.h"
#include "QORPolyBodyOverlay.h"

using namespace PolyOverlay;

namespace {

/// One run of the concatenator. All tips and bars that it hands on are representatives.
class ChainWalk {
 public:
  ChainWalk(QORPolyOverlayClusterBarConcatenator::Receiver& receiver, ElementFilter elementFilter,
            BarFilter barFilter)
      : _receiver(receiver), _elementFilter(elementFilter), _barFilter(barFilter) {}

  /// Reports the chain through a bar, unless that has been done.
  void TakeChainOf(QORPolyOverlayBar* start) {
    if (_elementFilter && !_elementFilter(start)) return;
    QORPolyOverlayBar* bar = GetMinBar(start, _elementFilter);
    if (_visited.Has(bar) || (_barFilter && !_barFilter(start))) return;

    // A negative direction starts from the bar's second tip. With 0 the chain is walked without
    // reports, just to mark its bars.
    const int direction = _receiver.GetDirection(start);
    QORPolyOverlayTip* tip = GetMinTip(start->GetTip(direction < 0 ? 1 : 0), _elementFilter);
    GoBackToBeginning(tip, bar);
    WalkForwards(tip, bar, direction != 0);
  }

 private:
  QORPolyOverlayBar* GetOtherBar(QORPolyOverlayTip* tip, QORPolyOverlayBar* bar) const {
    return GetOtherBarAtTip(tip, bar, _elementFilter, _barFilter);
  }

  /// A closed chain begins where the walk started.
  void GoBackToBeginning(QORPolyOverlayTip*& tip, QORPolyOverlayBar*& bar) const {
    Marks passed;
    // Set fails for a bar that has been passed, which ends the loop on a closed chain.
    while (passed.Set(bar)) {
      QORPolyOverlayBar* const before = GetOtherBar(tip, bar);
      if (!before || !_receiver.CanContinue(tip, before)) return;
      tip = GetOtherTip(tip, before, _elementFilter);
      bar = before;
    }
  }

  void WalkForwards(QORPolyOverlayTip* tip, QORPolyOverlayBar* bar, bool reports) {
    do {
      if (reports) _receiver.AddTipAndBar(tip, bar);
      _visited.Set(bar);
      tip = GetOtherTip(tip, bar, _elementFilter);
      // The next bar is sought from the far tip, so the tip must be moved first.
      bar = GetOtherBar(tip, bar);
    } while (bar && !_visited.Has(bar) && _receiver.CanContinue(tip, bar));
    if (!reports) return;
    // The last tip comes with the bar at which the walk stopped, if there is one. An open chain
    // A-b1-B-b2-C gives (A, b1), (B, b2) and (C, null).
    _receiver.AddTipAndBar(tip, bar);
    _receiver.EndChain();
  }

  QORPolyOverlayClusterBarConcatenator::Receiver& _receiver;
  ElementFilter _elementFilter;
  BarFilter _barFilter;
  Marks _visited;
};

}  // namespace

HRESULT QORPolyOverlayClusterBarConcatenator::Run(const QORPolyBodyOverlay& overlay,
                                                  ElementFilter elementFilter, BarFilter barFilter) {
  if (!_receiver) return E_FAIL;
  ChainWalk walk(*_receiver, elementFilter, barFilter);
  for (QORPolyOverlayBar* const bar : overlay.Bars()) walk.TakeChainOf(bar);
  return S_OK;
}
