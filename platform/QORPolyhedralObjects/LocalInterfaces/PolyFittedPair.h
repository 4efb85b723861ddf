#pragma once

#include <vector>

#include "PolyFittedTree.h"
#include "QORMathTransformation.h"

namespace Poly::Clashes {

/// Tells how far apart nodes and triangles of two trees are at least, by their fitted boxes. No bound
/// exceeds the distance of the triangles as they are rounded in the world, so it only ever spares exact
/// tests. Any number of threads may ask.
class PolyFittedPair {
 public:
  /// Two triangles by their positions in their leaves.
  struct Candidate {
    int first, second;
    float bound;  ///< their distance is not below it
  };

  /// `toFirst` carries the second tree into the frame of the first and keeps lengths. The margin is more than
  /// all that rounding, and a placement that keeps lengths only nearly, can do to a distance.
  PolyFittedPair(const PolyFittedTree& first, const PolyFittedTree& second,
                 const QORMathTransformation& toFirst, double margin)
      : _first(&first), _second(&second), _toFirst(toFirst), _margin(margin) {}

  /// From now on all bounds count on this direction as well, which runs from the first tree to the second and
  /// is given in the frame of the first. Between bodies that are far apart, that of the shortest way known is
  /// better than all others; the vector 0 stands for none.
  void SetWay(const QORMathVector& way);

  /// A lower bound of the squared distance. The work ends as soon as one above `enough` is known.
  double GetSquareGap(const QORBVHNodeConst& first, const QORBVHNodeConst& second, double enough) const;
  /// Asks about the boxes only. These also meet where all triangles of one node lie inside the other's.
  bool AreBoxesWithin(const QORBVHNodeConst& first, const QORBVHNodeConst& second, double distance) const {
    return !(GetSquareGap(first, second, distance * distance) > distance * distance);
  }
  /// Returns false if no two triangles come within the distance.
  bool MayComeWithin(const QORBVHNodeConst& first, const QORBVHNodeConst& second, double distance) const;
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
  const PolyFittedTree *_first, *_second;
  QORMathTransformation _toFirst;  ///< from the frame of the second tree
  double _margin;
  QORMathVector _way, _wayInSecond;  ///< the same unit vector in both frames, or 0
};

}  // namespace Poly::Clashes
