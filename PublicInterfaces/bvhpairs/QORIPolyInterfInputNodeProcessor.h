#pragma once

#include "QORBVHTree.h"
#include "QORMathTransformation.h"
#include "QORResult.h"

/// Gets the pairs of objects that a QORPolyBodyTreeSetDescent finds.
class QOR_EXPORT QORIPolyInterfInputNodeProcessor {
 public:
  virtual ~QORIPolyInterfInputNodeProcessor() = default;
  /// Before and after every run, whatever comes of it.
  virtual void StartProcessing() {}
  virtual void EndProcessing() {}

  /// Two objects with their positions and numbers in their scenes, and the distance that was asked for. S_OK:
  /// the next processor gets the pair, too. S_FALSE: it is dealt with. A failure ends the run; E_ABORT ends
  /// it without being one.
  virtual HRESULT ProcessInputNodes(QORBVHTree& first, const QORMathTransformation& positionOfFirst,
                                    int firstId, QORBVHTree& second,
                                    const QORMathTransformation& positionOfSecond, int secondId,
                                    double tolerance) = 0;
};
