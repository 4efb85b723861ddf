#pragma once

#include <algorithm>

#include "QORPolyEdgeCurveIterator.h"

/// The curves in one orbit of an edge; without a number, those of all orbits.
class QORPolyEdgeOrbitCurveIterator : public QORPolyEdgeCurveIterator {
 public:
  using QORPolyEdgeCurveIterator::QORPolyEdgeCurveIterator;
  /// The orbit is numbered from 1; there is nothing in one that the edge does not have.
  QORPolyEdgeOrbitCurveIterator(const QORPolyEdge* edge, int orbit)
      : QORPolyEdgeCurveIterator(edge ? GetOrbitUses(*edge, orbit) : std::span<const QORPolyEdge::Use>()) {}

 private:
  static std::span<const QORPolyEdge::Use> GetOrbitUses(const QORPolyEdge& edge, int orbit) {
    const std::span<const QORPolyEdge::Use> uses = edge.GetUses();
    const auto first =
        std::find_if(uses.begin(), uses.end(), [&](const auto& use) { return use.orbit == orbit; });
    return {first, std::find_if(first, uses.end(), [&](const auto& use) { return use.orbit != orbit; })};
  }
};
