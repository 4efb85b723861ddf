#pragma once

#include <functional>

#include "PolyOverlayOperation.h"

class QORBVHNodeConst;
class QORBVHNodePairDescent;
class QORPolyBodyOverlayOptions;

namespace PolyOverlay {

/// Gets a node of each tree that stands for a body.
using BodyPairAction = std::function<HRESULT(const QORBVHNodeConst&, const QORBVHNodeConst&)>;

/// Runs the action on the pairs of bodies below two nodes, up to its first failure, which is returned. Unless
/// all pairs are asked for, only children that clash are entered. The two given nodes are not tested.
HRESULT ForEachBodyPair(const QORBVHNodeConst& first, const QORBVHNodeConst& second,
                        const QORBVHNodePairDescent& descent, bool allPairs, const BodyPairAction& action);

/// Makes an overlay for each pair of bodies of two trees, and runs an operation on it.
struct TreePairOverlayRunner {
  /// E_FAIL after the first pair that fails. Pointers may be null.
  HRESULT Run(const QORBVHNodeConst& first, const QORMathTransformation* firstTransformation,
              const QORBVHNodeConst& second, const QORMathTransformation* secondTransformation,
              OverlayOperation& operation, QORPolyOverlayDebug* debug) const;

  const QORPolyBodyOverlayOptions& options;
  bool allPairs = false;      ///< also those whose boxes do not meet
  BodyPairAction retry = {};  ///< if given, a second attempt at a pair that has failed
};

}  // namespace PolyOverlay
