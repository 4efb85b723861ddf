#pragma once

#include "QORPolyBars.h"

/// Steps along chains of bars. A chain only goes on through vertices with exactly two bars; elsewhere
/// neighbours and successors are 0.
class QOR_EXPORT QORPolyDecoMeshBarsUtils {
 public:
  virtual ~QORPolyDecoMeshBarsUtils() = default;

  /// The other end of the bar. E_FAIL when the vertex is none of its ends.
  static HRESULT GetSecondVertex(int bar, int vertex, const QORPolyBars& bars, int& other);

  // The second one is 0 when both bars lead to the same vertex.
  static HRESULT GetNeighborBars(int vertex, const QORPolyBars& bars, int& first, int& second);
  static HRESULT GetNeighborVertices(int vertex, const QORPolyBars& bars, int& first, int& second);

  // The first bar at the vertex that does not lead back to `previous`, and where it leads.
  static HRESULT GetNextBar(int previous, int vertex, const QORPolyBars& bars, int& next);
  static HRESULT GetNextVertex(int previous, int vertex, const QORPolyBars& bars, int& next);
};
