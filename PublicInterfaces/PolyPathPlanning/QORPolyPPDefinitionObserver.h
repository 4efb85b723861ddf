#pragma once

#include "QORPolyPPPosition.h"

/// Is told what a problem consists of, first what is there already.
class QOR_EXPORT QORPolyPPDefinitionObserver : public QORPolyRefCounted {
 public:
  virtual void OnStart(QORPolyPPPosition* start) = 0;
  virtual void OnTarget(QORPolyPPPosition* target) = 0;
  virtual void OnBlackHole(QORPolyPPPosition* position) = 0;
  virtual void OnIntermediateTarget(QORPolyPPPosition* position) = 0;
};
