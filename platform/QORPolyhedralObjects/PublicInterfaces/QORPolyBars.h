#pragma once

#include <array>
#include <vector>

#include "QORPolyRefCounted.h"
#include "QORRawColl.h"
#include "QORResult.h"

/// Chosen bars between vertices of one mesh, numbered from 1. Several may join the same two vertices; the
/// numbers of removed ones are not used again.
class QOR_EXPORT QORPolyBars final : public QORPolyRefCounted {
 public:
  HRESULT AddBar(int first, int second, int& bar);
  HRESULT RemoveBar(int bar);
  /// Exchanges its first and its second vertex.
  HRESULT FlipBar(int bar);
  /// The bars of `removed` go over to `kept` under their numbers; those between the two vanish.
  HRESULT MergeVertices(int kept, int removed);

  /// E_FAIL when there is no such bar (any more).
  HRESULT GetBar(int bar, int& first, int& second) const;
  /// Lowest bar between the two vertices, in either direction, or 0.
  int FindBar(int a, int b) const;
  /// The bars at a vertex, in ascending number.
  const QORRawCollint& GetBarsOfVertex(int vertex) const;
  int GetMaxBarIndex() const { return static_cast<int>(_bars.size()); }

 private:
  std::vector<std::array<int, 2>> _bars;  ///< bar b at b-1; {0, 0}: removed
  std::vector<QORRawCollint> _ofVertex;   ///< vertex v at v-1
};
