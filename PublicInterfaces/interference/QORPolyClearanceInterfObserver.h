/*
 * Picks out clearance records by their type tag and hands them on already cast, so derived classes
 * need no cast.
 */
#pragma once

#include "QORIPolyInterferenceObserver.h"
#include "QORPolyClearanceInterf.h"

/// An observer that hears only of the clearance records.
class QOR_EXPORT QORPolyClearanceInterfObserver : public QORIPolyInterferenceObserver {
 public:
  void ProcessInterference(QORIPolyInterference* interference) override {
    if (interference && interference->GetInterferenceType() == QORIPolyInterference::Clearance)
      ProcessClearanceInterference(static_cast<QORPolyClearanceInterf*>(interference));
  }
  // Never gets null from the dispatch above; calls may overlap when several threads report.
  virtual void ProcessClearanceInterference(QORPolyClearanceInterf* interference) = 0;

 protected:
  QORPolyClearanceInterfObserver() = default;
};
