#pragma once

#include "QORPolyPPPath.h"
#include "QORPolyPPRRT.h"

/// Reads ways out of trees that nobody grows any more.
class QOR_EXPORT QORPolyPPRRTTreePathOperator : public QORPolyRefCounted {
 public:
  void SetTreeFromStart(zul::SharedPtr<QORPolyPPRRT> tree) { _fromStart = std::move(tree); }
  void SetTreeFromTarget(zul::SharedPtr<QORPolyPPRRT> tree) { _fromTarget = std::move(tree); }
  /// Reads ways out of the trees. `given` is a way that is known already, or null.
  virtual void Run(const QORPolyPPPath* given) = 0;

 protected:
  zul::SharedPtr<QORPolyPPRRT> _fromStart, _fromTarget;
};
