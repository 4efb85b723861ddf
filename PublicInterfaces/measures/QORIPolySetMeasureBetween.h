#pragma once

#include <vector>

#include "QORMathPoint.h"
#include "QORResult.h"

class QORBVHTreeSet;
class QORIPolyInterfInputCoupleFilter;

/// A measure between the objects of two scenes, or between those of one.
class QOR_EXPORT QORIPolySetMeasureBetween {
 public:
  enum MeasureMode {
    EveryPair = 0,  ///< each pair gets its value
    BestCouple = 1  ///< only the best pair counts, and of two scenes only pairs that might be it are measured
  };

  virtual ~QORIPolySetMeasureBetween() = default;

  virtual void SetMeasureMode(MeasureMode mode) { _mode = mode; }
  /// The scenes stay the caller's. They must live until other ones are set, `Reboot` is called or the
  /// measure is gone.
  virtual HRESULT SetFirstOperand(QORBVHTreeSet* set) = 0;
  virtual HRESULT SetSecondOperand(QORBVHTreeSet* set) = 0;
  /// Filters stay the caller's, too; each sees the object of the first scene first.
  virtual void AddInputCoupleFilter(QORIPolyInterfInputCoupleFilter* filter) {
    if (filter) _filters.push_back(filter);
  }
  virtual void RemoveInputCoupleFilter(QORIPolyInterfInputCoupleFilter* filter) {
    std::erase(_filters, filter);
  }
  /// Forgets scenes, filters and results.
  virtual void Reboot() = 0;

  virtual HRESULT Run() = 0;
  /// Of two objects, with the point on each, in the world. E_FAIL, and the value -1, when they are left out
  /// by a filter or were not measured as they stood in the last run.
  virtual HRESULT GetResultData(int firstId, int secondId, double& value, QORMathPoint& first,
                                QORMathPoint& second) const = 0;
  /// Of the best pair. E_FAIL when there is none.
  virtual HRESULT GetResultData(double& value, int& firstId, QORMathPoint& first, int& secondId,
                                QORMathPoint& second) const = 0;

 protected:
  MeasureMode _mode = EveryPair;
  std::vector<QORIPolyInterfInputCoupleFilter*> _filters;
};
