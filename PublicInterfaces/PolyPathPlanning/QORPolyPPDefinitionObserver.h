#pragma once

#include "QORPolyPPPosition.h"

/// Is told what a problem consists of, first what is there already.
class QOR_EXPORT QORPolyPPDefinitionObserver : public QORPolyRefCounted {
 public:
  virtual void OnStart(const QORPolyPPPosition& start) = 0;
  virtual void OnTarget(const QORPolyPPPosition& target) = 0;
  virtual void OnBlackHole(const QORPolyPPPosition& position) = 0;
  virtual void OnIntermediateTarget(const QORPolyPPPosition& position) = 0;
};
