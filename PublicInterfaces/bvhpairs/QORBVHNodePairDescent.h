#pragma once

#include <optional>

#include "PolyDescendPairs.h"
#include "QORResult.h"

/// Walks two trees at once, each placed by a transformation, and leaves out pairs of nodes whose boxes lie
/// farther apart than a tolerance. What happens at a pair is up to the caller's processor.
///
/// Poly::DescendPairs is the quicker way to all pairs of leaves.
class QOR_EXPORT QORBVHNodePairDescent {
 public:
  class BVHNodePairProcessor {
   public:
    virtual ~BVHNodePairProcessor() = default;
    /// True: the larger node is split. False: the pair is processed.
    virtual bool MustDescend(const QORBVHNodeConst& first, const QORBVHNodeConst& second) = 0;
    /// With the placements of the two trees, null where there is none. Anything but 0 ends the walk.
    virtual HRESULT ProcessNodePair(const QORBVHNodeConst& first, const QORMathTransformation* placeFirst,
                                    const QORBVHNodeConst& second,
                                    const QORMathTransformation* placeSecond) = 0;
  };

  /// A first placement that flattens space cannot be undone: then all boxes count as close.
  QORBVHNodePairDescent(const QORMathTransformation* placeFirst, const QORMathTransformation* placeSecond,
                        double tolerance);

  /// Whether the boxes of the two nodes come within the tolerance.
  bool Clash(const QORBVHNodeConst& first, const QORBVHNodeConst& second) const {
    return !_overlap || (*_overlap)(first, second);
  }

  /// The pair that a walk starts from is not tested. With `noClashTest` no other is, either. S_FALSE when the
  /// processor ended the walk, else S_OK.
  HRESULT Descend(const QORBVHNodeConst& first, const QORBVHNodeConst& second,
                  BVHNodePairProcessor& processor, bool noClashTest = false) const {
    return Walk(first, second, processor, noClashTest, Larger);
  }
  /// Splits the first node only, or only the second.
  HRESULT DescendNode0(const QORBVHNodeConst& first, const QORBVHNodeConst& second,
                       BVHNodePairProcessor& processor, bool noClashTest = false) const {
    return Walk(first, second, processor, noClashTest, First);
  }
  HRESULT DescendNode1(const QORBVHNodeConst& first, const QORBVHNodeConst& second,
                       BVHNodePairProcessor& processor, bool noClashTest = false) const {
    return Walk(first, second, processor, noClashTest, Second);
  }

 private:
  enum Choice { Larger, First, Second };
  HRESULT Walk(const QORBVHNodeConst& first, const QORBVHNodeConst& second, BVHNodePairProcessor& processor,
               bool noClashTest, Choice split) const;

  std::optional<QORMathTransformation> _placeFirst, _placeSecond;
  std::optional<Poly::BoxOverlap> _overlap;
};
