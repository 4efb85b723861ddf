/*
 * Reverses a whole sheet, which is the set of bars reached from a given one through its neighbours
 * in the fans at both ends.
 */
#include "QORPolyBodyBarGraphFaceFlip.h"

#include "QORPolyBodyBarGraph.h"

QORSetOfInt QORPolyBodyBarGraphFaceFlip::GetSheet(const QORPolyBodyBarGraph& graph, int first) {
  QORSetOfInt sheet;
  sheet.Insert(first);
  // The set is also the queue and grows during the walk, so Insert must append new bars and ignore
  // known ones.
  for (unsigned i = 0; i < sheet.Size(); ++i) {
    const int bar = sheet[i];
    for (const int node : {graph.Node0(bar), graph.Node1(bar)})
      for (const int neighbour : {graph.NextBarInFan(node, bar), graph.PreviousBarInFan(node, bar)})
        if (neighbour) sheet.Insert(neighbour);
  }
  return sheet;
}

HRESULT QORPolyBodyBarGraphFaceFlip::Flip(QORPolyBodyBarGraph& graph, int bar, Observer* observer) {
  if (!graph.IsBarValid(bar)) return E_INVALIDARG;
  const QORSetOfInt sheet = GetSheet(graph, bar);
  // Skips entry 0, the bar that the caller passed in.
  for (unsigned i = 1; observer && i < sheet.Size(); ++i) observer->ReactToFlipBar(sheet[i]);
  graph.ReverseSheet(sheet);
  return sheet.Size() > 1 ? S_OK : S_FALSE;
}
