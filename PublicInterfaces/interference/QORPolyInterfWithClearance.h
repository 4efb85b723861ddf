#pragma once

#include <cmath>

#include "QORPolyInterfClashOper.h"

/// The settings and the result that the two clearance operators add to the operator that they stand on.
template <class Base>
class QORPolyInterfWithClearance : public Base {
 public:
  /// Objects that are not farther apart than this are reported. E_INVALIDARG, with nothing changed, for a
  /// distance that is negative or not finite.
  virtual HRESULT SetClearanceTolerance(double distance) {
    return distance >= 0 && std::isfinite(distance) ? Base::Set(_clearance, distance) : E_INVALIDARG;
  }
  virtual double GetClearanceTolerance() const { return _clearance; }
  /// The triangles within the clearance.
  virtual HRESULT ComputeClearanceMeshes(bool on) { return Base::Set(_clearanceMeshes, on); }
  virtual bool IsComputingClearanceMeshes() const { return _clearanceMeshes; }
  /// The parts of them that are within it. Only records for whole objects get these.
  virtual HRESULT ComputeRefinedClearanceAreas(bool on) { return Base::Set(_refinedClearanceAreas, on); }
  virtual bool IsComputingRefinedClearanceAreas() const { return _refinedClearanceAreas; }
  virtual HRESULT ComputeMinDistance(bool on) { return Base::Set(_minDistance, on); }
  virtual bool IsComputingMinDistance() const { return _minDistance; }

  /// Null before the first run.
  zul::SharedPtr<QORPolyClearanceInterfList> GetClearanceInterferences() {
    return this->template GetTypedResult<QORPolyClearanceInterfList>();
  }

 protected:
  explicit QORPolyInterfWithClearance(const QORTolerance& tolerance) : Base(tolerance) {}
  QORPolyInterfWithClearance(const QORPolyInterfWithClearance&) = default;

 private:
  double _clearance = 0.0;
  bool _clearanceMeshes = false, _refinedClearanceAreas = false, _minDistance = false;
};
