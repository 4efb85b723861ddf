#pragma once

#include "QORIPolyInterfInputNodeProcessor.h"

/// Leaves out pairs of objects by their numbers.
class QOR_EXPORT QORIPolyInterfInputCoupleFilter : public QORIPolyInterfInputNodeProcessor {
 public:
  /// True: the pair is left out.
  virtual bool Filter(int firstId, int secondId) = 0;

  HRESULT ProcessInputNodes(QORBVHTree&, const QORMathTransformation&, int firstId, QORBVHTree&,
                            const QORMathTransformation&, int secondId, double) override {
    return Filter(firstId, secondId) ? S_FALSE : S_OK;
  }
};
