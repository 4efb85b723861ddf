/*
 * Drives the decimation in batches: settings go to the plugin, and an observer, where there is
 * one, hears of each stage. Initialize has to succeed before Step is called; each Step fetches one
 * batch of bars and collapses them in order, and Finalize releases the plugin.
 */
#include "QORPolyBodyBarGraphDecimator.h"

using GraphDecimator = QORPolyBodyBarGraphDecimator;

void GraphDecimator::SetChordalDeviation(double deviation, double edgeDeviation) {
  _plugin.SetChordalDeviation(deviation, edgeDeviation);
  if (_observer) _observer->ReactToSetDeviation(deviation, edgeDeviation);
}

void GraphDecimator::SetFreezeBoundaryBars(bool freeze, double tolerance) {
  _plugin.settings.freezeBoundaryBars = freeze;
  _plugin.settings.freezeAngleTolerance = tolerance;
  if (_observer) _observer->ReactToFreezeBoundaryBars(freeze && tolerance < 0);
}

void GraphDecimator::SetConstraints(unsigned count, const double* weights) {
  _plugin.settings.constraintCount = count;
  // Without weights the earlier ones stay, although the count changes.
  if (count && weights) _plugin.settings.constraintWeights.assign(weights, weights + count);
  if (_observer) _observer->ReactToSetConstraints(count, weights);
}

HRESULT GraphDecimator::SetEdgeBarAngleCosine(double cosine) {
  // Written as a negation so that NaN is refused too; the old limit then stays.
  if (!(cosine >= -1 && cosine <= 1)) return S_FALSE;
  _plugin.settings.edgeBarCosLimit = cosine;
  return S_OK;
}

HRESULT GraphDecimator::Initialize(QORPolyBodyBarGraph& graph) {
  if (_observer) _observer->ReactToStart(graph);
  const HRESULT result = _plugin.Initialize(graph);
  // After a failed start there is no graph, so Finalize reports no end to the observer.
  _graph = SUCCEEDED(result) ? &graph : nullptr;
  return result;
}

HRESULT GraphDecimator::Step() {
  // S_FALSE also ends the step here, before anything is collapsed.
  if (const HRESULT result = _plugin.GetBarsToCollapse(_bars); result != S_OK) return result;
  if (_observer) _observer->PrepareToCollapseBars(_bars);
  for (const int bar : _bars) {
    if (_observer)
      _observer->PrepareToCollapseBar(bar, _plugin.GetQueuedCost(bar), _plugin.GetQueuedKey(bar));
    const HRESULT result = _plugin.CollapseBar(bar);
    // A failure leaves the rest of the batch untouched, while a rejected bar only costs its own
    // turn.
    if (FAILED(result)) return result;
    if (result == S_FALSE && _observer) _observer->ReactToRejectedBar(bar);
  }
  if (_observer) _observer->ReactToCollapseBars();
  return S_OK;
}

HRESULT GraphDecimator::Finalize() {
  const HRESULT result = _plugin.Release();
  if (_observer && _graph) _observer->ReactToEnd(*_graph);
  _graph = nullptr;
  return result;
}
