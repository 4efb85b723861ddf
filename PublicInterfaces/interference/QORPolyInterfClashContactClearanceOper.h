#pragma once

#include "QORPolyInterfClashContactOper.h"
#include "QORPolyInterfWithClearance.h"

/// Finds the pairs of objects that clash, of the others those that touch, and of the rest those that come
/// within a clearance. `ComputeClashAsContact` and `CheckInterferenceStability` have no effect here.
class QOR_EXPORT QORPolyInterfClashContactClearanceOper
    : public QORPolyInterfWithClearance<QORPolyInterfClashContactOper> {
 public:
  explicit QORPolyInterfClashContactClearanceOper(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : QORPolyInterfWithClearance(tolerance) {}
  QORPolyInterfClashContactClearanceOper(const QORPolyInterfClashContactClearanceOper&) = default;

  HRESULT Run() override;
  QORPolyInterferenceOper* Clone() const override {
    return new QORPolyInterfClashContactClearanceOper(*this);
  }
  QORPolyInterfClashContactClearanceOper* CastToClashContactClearanceOper() override { return this; }

 protected:
  HRESULT GuessBestMemoryConsumptionHint(MemoryConsumption& hint) override;
  const char* GetOperatorName() const override { return "QORPolyInterfClashContactClearanceOper"; }
};
