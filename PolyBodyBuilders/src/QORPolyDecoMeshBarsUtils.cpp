/*
 * Finds the way along bars that form a line, from a vertex to the bars and vertices beside it.
 */
#include "QORPolyDecoMeshBarsUtils.h"

HRESULT QORPolyDecoMeshBarsUtils::GetSecondVertex(int bar, int vertex, const QORPolyBars& bars, int& other) {
  other = 0;
  int first, second;
  if (FAILED(bars.GetBar(bar, first, second)) || (vertex != first && vertex != second)) return E_FAIL;
  other = vertex == first ? second : first;
  return S_OK;
}

HRESULT QORPolyDecoMeshBarsUtils::GetNeighborBars(int vertex, const QORPolyBars& bars, int& first,
                                                  int& second) {
  int previous;
  GetNextBar(0, vertex, bars, first);
  // With no first bar this sets previous to 0, and the second bar is 0 as well.
  GetSecondVertex(first, vertex, bars, previous);
  return GetNextBar(previous, vertex, bars, second);
}

HRESULT QORPolyDecoMeshBarsUtils::GetNeighborVertices(int vertex, const QORPolyBars& bars, int& first,
                                                      int& second) {
  GetNextVertex(0, vertex, bars, first);
  return GetNextVertex(first, vertex, bars, second);
}

// The next bar is 0 unless exactly two bars meet at the vertex. With previous 0 the first of the
// two is taken, as neither leads to vertex 0; if both lead back to the previous vertex, none is.
HRESULT QORPolyDecoMeshBarsUtils::GetNextBar(int previous, int vertex, const QORPolyBars& bars, int& next) {
  next = 0;
  const QORRawCollint& both = bars.GetBarsOfVertex(vertex);
  if (both.Size() != 2) return S_OK;
  for (const int bar : both) {
    int other;
    GetSecondVertex(bar, vertex, bars, other);
    if (other != previous && !next) next = bar;
  }
  return S_OK;
}

HRESULT QORPolyDecoMeshBarsUtils::GetNextVertex(int previous, int vertex, const QORPolyBars& bars,
                                                int& next) {
  int bar;
  GetNextBar(previous, vertex, bars, bar);
  GetSecondVertex(bar, vertex, bars, next);
  return S_OK;
}
