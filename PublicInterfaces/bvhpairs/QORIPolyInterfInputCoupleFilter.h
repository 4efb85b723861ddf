#pragma once

#include "QORIPolyInterfInputNodeProcessor.h"

class QORPolyInterfCaptureFilter;
struct QORPolyInterfDecoratedTriangle;

/// Leaves out pairs of objects by their numbers and, in an interference operator, pairs of triangles.
class QOR_EXPORT QORIPolyInterfInputCoupleFilter : public QORIPolyInterfInputNodeProcessor {
 public:
  HRESULT ProcessInputNodes(QORBVHTree&, const QORMathTransformation&, int firstId, QORBVHTree&,
                            const QORMathTransformation&, int secondId, double) override {
    return Filter(firstId, secondId) ? S_FALSE : S_OK;
  }

  /// True: the pair is left out. Asked by several threads at once.
  virtual bool Filter(QORPolyInterfDecoratedTriangle& /*first*/, QORPolyInterfDecoratedTriangle& /*second*/) {
    return false;
  }
  /// True: the pair is left out.
  virtual bool Filter(int firstId, int secondId) = 0;

  virtual QORPolyInterfCaptureFilter* CastToCaptureFilter() { return nullptr; }

 protected:
  friend class QORPolyInterferenceOper;

  /// Within one set a pair of objects may come in either order.
  enum Mode : int { OneSet = 0, TwoSets = 1 };
  /// An interference operator sets it at the start of each run.
  void SetMode(int mode) { _mode = mode; }
  int GetMode() const { return _mode; }

 private:
  int _mode = OneSet;
};
