#pragma once

#include <memory>

#include "QORIPolyInterfInputFacesFilter.h"
#include "QORPolyInterfListOf.h"
#include "QORPolyInterferenceOper.h"
#include "QORPolyPenetrationDataOper.h"

namespace Poly::Interferences {
class CrossingBuilderFactory;
}

/// What the collision and the ACM operator have in common: both look at the part of each object that has
/// crossed the surface of the other.
///
/// The first run fixes the three switches about inclusion for good. Granularity, the stop at the first
/// interference and the progress callback have no effect.
class QOR_EXPORT QORPolyInterfCrossingOper : public QORPolyInterferenceOper {
 public:
  ~QORPolyInterfCrossingOper() override;
  HRESULT Run() override;

  virtual HRESULT CheckWaterTightness(bool on) { return Set(_checksWaterTightness, on); }
  virtual bool IsCheckingWaterTightness() const { return _checksWaterTightness; }
  virtual HRESULT CheckInclusionInsideOpenObjects(bool on) { return Set(_looksInsideOpen, on); }
  virtual bool IsCheckingInclusionInsideOpenObjects() const { return _looksInsideOpen; }

  /// Counted; null for none.
  void SetFacesFilter(QORIPolyInterfInputFacesFilter* filter);
  /// On by default: all contact points of a collision have the same direction and depth.
  void SetOneDirectionPerCollision(bool on);
  /// Not owned.
  void SetPenetrationDataOper(QORPolyPenetrationDataOper& oper);
  /// `GetCollisions` sorts the records by the numbers of their objects.
  void SortInterferenceList(bool on) { _sorts = on; }
  /// `GetCollisions` makes the object with the lower number the first of each record.
  void SwapInterferences(bool on) { _swaps = on; }

 protected:
  QORPolyInterfCrossingOper(const QORTolerance& tolerance,
                            std::unique_ptr<Poly::Interferences::CrossingBuilderFactory> factory);
  /// A copy has the switches only, and cannot run: E_FAIL.
  QORPolyInterfCrossingOper(const QORPolyInterfCrossingOper& other);

  /// The result, swapped and sorted as asked; null before the first run.
  zul::SharedPtr<QORPolyInterferenceList> GetOrderedResult();

 private:
  void InitFirstRun();

  std::unique_ptr<Poly::Interferences::CrossingBuilderFactory> _factory;
  bool _checksWaterTightness = false, _looksInsideOpen = false;
  bool _isFirstRun = true, _swaps = false, _sorts = false;
};
