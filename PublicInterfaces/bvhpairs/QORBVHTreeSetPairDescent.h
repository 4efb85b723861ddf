#pragma once

#include "PolyDescendPairs.h"
#include "QORBVHTreeSet.h"

/// Finds the objects of one scene that come close to objects of another one.
class QOR_EXPORT QORBVHTreeSetPairDescent {
 public:
  class BVHTreePairProcessor {
   public:
    virtual ~BVHTreePairProcessor() = default;
    /// Positions are null for the identity. Anything but 0 ends the walk.
    virtual HRESULT ProcessTreePair(QORBVHTree* first, const QORMathTransformation* positionOfFirst,
                                    QORBVHTree* second, const QORMathTransformation* positionOfSecond) = 0;
  };

  /// Both sets must outlive the descent.
  QORBVHTreeSetPairDescent(const QORBVHTreeSet& first, const QORBVHTreeSet& second, double tolerance)
      : _first(first), _second(second), _areClose(tolerance) {}

  /// Whether two nodes of the trees over the sets' objects come within the tolerance.
  bool Clash(const QORBVHNodeConst& first, const QORBVHNodeConst& second) const {
    return _areClose(first, second);
  }
  /// Hands over each pair of active objects whose boxes come within the tolerance, in the order in which the
  /// objects were added. E_FAIL when a set is empty, S_FALSE when the processor ended the walk.
  HRESULT Descend(BVHTreePairProcessor& processor) const;

 private:
  const QORBVHTreeSet &_first, &_second;
  Poly::BoxOverlap _areClose;
};
