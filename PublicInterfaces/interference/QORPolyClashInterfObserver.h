/*
 * Narrows the stream of interference records to clashes by testing each record's type tag before
 * casting it down.
 */
#pragma once

#include "QORIPolyInterferenceObserver.h"
#include "QORPolyClashInterf.h"

/// An observer that hears only of the clash records.
class QOR_EXPORT QORPolyClashInterfObserver : public QORIPolyInterferenceObserver {
 public:
  void ProcessInterference(QORIPolyInterference* interference) override {
    // The tag has to be tested first, since static_cast checks nothing at run time.
    if (interference && interference->GetInterferenceType() == QORIPolyInterference::Clash)
      ProcessClashInterference(static_cast<QORPolyClashInterf*>(interference));
  }
  virtual void ProcessClashInterference(QORPolyClashInterf* interference) = 0;

 protected:
  QORPolyClashInterfObserver() = default;
};
