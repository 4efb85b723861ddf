#pragma once

#include "QORPolyInterfWithClearance.h"

/// Finds the pairs of objects that clash and, of the others, those that come within a clearance.
class QOR_EXPORT QORPolyInterfClashClearanceOper : public QORPolyInterfWithClearance<QORPolyInterfClashOper> {
 public:
  explicit QORPolyInterfClashClearanceOper(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : QORPolyInterfWithClearance(tolerance) {}
  QORPolyInterfClashClearanceOper(const QORPolyInterfClashClearanceOper&) = default;

  HRESULT Run() override;
  QORPolyInterferenceOper* Clone() const override { return new QORPolyInterfClashClearanceOper(*this); }
  QORPolyInterfClashClearanceOper* CastToClashClearanceOper() override { return this; }

 protected:
  HRESULT GuessBestMemoryConsumptionHint(MemoryConsumption& hint) override;
  const char* GetOperatorName() const override { return "QORPolyInterfClashClearanceOper"; }
};
