/*
 * Keeps bars between numbered vertices, with a list of the bars at each vertex so that neighbours
 * are found without a search through all bars. Each edit changes the pair of a bar and the lists
 * of its vertices together. A removed bar leaves the pair 0, 0 behind, and its number is not used
 * again.
 */
#include "QORPolyBars.h"

#include <algorithm>

#include "PolyGrowTo.h"

HRESULT QORPolyBars::AddBar(int first, int second, int& bar) {
  bar = 0;
  if (first < 1 || second < 1 || first == second) return E_INVALIDARG;
  // Growing comes first, so a failure leaves no bar without its list entries.
  if (const HRESULT result = Poly::GrowTo(_ofVertex, std::max(first, second)); FAILED(result)) return result;
  _bars.push_back({first, second});
  bar = GetMaxBarIndex();
  _ofVertex[first - 1].Append(bar);
  _ofVertex[second - 1].Append(bar);
  return S_OK;
}

HRESULT QORPolyBars::RemoveBar(int bar) {
  int first, second;
  if (FAILED(GetBar(bar, first, second))) return E_FAIL;
  for (const int vertex : {first, second}) {
    QORRawCollint& bars = _ofVertex[vertex - 1];
    bars.RemovePosition(bars.Locate(bar));
  }
  _bars[bar - 1] = {0, 0};
  return S_OK;
}

HRESULT QORPolyBars::FlipBar(int bar) {
  int first, second;
  if (FAILED(GetBar(bar, first, second))) return E_FAIL;
  _bars[bar - 1] = {second, first};
  return S_OK;
}

HRESULT QORPolyBars::MergeVertices(int kept, int removed) {
  // none
  if (kept < 1 || removed < 1 || kept == removed) return E_INVALIDARG;
  while (const int between = FindBar(kept, removed)) RemoveBar(between);
  if (GetBarsOfVertex(removed).IsEmpty()) return S_OK;
  // Must come before the references below are taken, as resizing may move the lists.
  if (static_cast<std::size_t>(kept) > _ofVertex.size()) _ofVertex.resize(kept);
  QORRawCollint &from = _ofVertex[removed - 1], &to = _ofVertex[kept - 1];
  for (const int bar : from) {
    std::ranges::replace(_bars[bar - 1], removed, kept);
    to.Append(bar);
    // Keeps the list ascending: with 2, 5 and the new bar 3, the appended 2, 5, 3 is turned into
    // 2, 3, 5.
    std::rotate(std::upper_bound(to.begin(), to.end() - 1, bar), to.end() - 1, to.end());
  }
  from = {};
  return S_OK;
}

HRESULT QORPolyBars::GetBar(int bar, int& first, int& second) const {
  if (bar < 1 || bar > GetMaxBarIndex() || _bars[bar - 1][0] == 0) return E_FAIL;
  first = _bars[bar - 1][0], second = _bars[bar - 1][1];
  return S_OK;
}

int QORPolyBars::FindBar(int a, int b) const {
  // Without this test any bar at the vertex would seem to match.
  if (a == b) return 0;
  if (GetBarsOfVertex(b).Size() < GetBarsOfVertex(a).Size()) std::swap(a, b);
  for (const int bar : GetBarsOfVertex(a))
    if (_bars[bar - 1][0] == b || _bars[bar - 1][1] == b) return bar;
  return 0;
}

// A vertex that no bar has reached yet gets the shared empty list. The reference may dangle once a
// later edit grows the table.
const QORRawCollint& QORPolyBars::GetBarsOfVertex(int vertex) const {
  static const QORRawCollint none;
  return vertex >= 1 && static_cast<std::size_t>(vertex) <= _ofVertex.size() ? _ofVertex[vertex - 1] : none;
}
