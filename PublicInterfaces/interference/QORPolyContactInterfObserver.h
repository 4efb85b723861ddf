/*
 * Passes a record to the typed handler if its tag says contact, and silently drops null and other
 * kinds.
 */
#pragma once

#include "QORIPolyInterferenceObserver.h"
#include "QORPolyContactInterf.h"

/// An observer that hears only of the contact records.
class QOR_EXPORT QORPolyContactInterfObserver : public QORIPolyInterferenceObserver {
 public:
  void ProcessInterference(QORIPolyInterference* interference) override {
    if (interference && interference->GetInterferenceType() == QORIPolyInterference::Contact)
      ProcessContactInterference(static_cast<QORPolyContactInterf*>(interference));
  }
  // A concrete observer must define this and also ProcessTrianglePair, which stays pure here.
  virtual void ProcessContactInterference(QORPolyContactInterf* interference) = 0;

 protected:
  QORPolyContactInterfObserver() = default;
};
