#pragma once

#include <optional>
#include <vector>

#include "PolyFittedTree.h"
#include "PolyPlacedBody.h"

namespace Poly::Clashes {

/// Tells how far apart nodes and triangles of two placed bodies are at least, by their fitted boxes. No bound
/// exceeds the distance of the triangles as they are rounded in the world, so it only ever spares exact
/// tests. Any number of threads may ask.
class PolyFittedPair {
 public:
  /// Two triangles by their positions in their leaves.
  struct Candidate {
    int first, second;
    float bound;  ///< their distance is not below it
  };

  /// None unless both trees can be fitted and both placements keep lengths.
  static std::optional<PolyFittedPair> Make(const PolyPlacedBody& first, const PolyPlacedBody& second);

  /// A lower bound of the squared distance. The work ends as soon as one above `enough` is known.
  double GetSquareGap(const QORBVHNodeConst& first, const QORBVHNodeConst& second, double enough) const;
  bool MayComeWithin(const QORBVHNodeConst& first, const QORBVHNodeConst& second, double distance) const {
    return !(GetSquareGap(first, second, distance * distance) > distance * distance);
  }
  /// Of two nodes of which at least one has children, whether the first is to be split.
  bool SplitsFirst(const QORBVHNodeConst& first, const QORBVHNodeConst& second) const {
    return second.IsLeaf() || (!first.IsLeaf() && _first->GetBox(first).area >= _second->GetBox(second).area);
  }
  /// The squared distance between the centres of their boxes.
  double GetSquareWay(const QORBVHNodeConst& first, const QORBVHNodeConst& second) const {
    return _first->GetBox(first).center.SquareDistanceTo(_toFirst * _second->GetBox(second).center);
  }

  /// Replaces the list by the pairs of triangles of two leaves that may come within the distance.
  void FindCandidates(const QORBVHNodeConst& first, const QORBVHNodeConst& second, double distance,
                      std::vector<Candidate>& candidates) const;

  /// By how much bounds are lowered against rounding.
  double GetMargin() const { return _margin; }

 private:
  PolyFittedPair() = default;

  const PolyFittedTree *_first = nullptr, *_second = nullptr;
  QORMathTransformation _toFirst;  ///< from the frame of the second tree
  double _margin = 0.0;
};

}  // namespace Poly::Clashes
