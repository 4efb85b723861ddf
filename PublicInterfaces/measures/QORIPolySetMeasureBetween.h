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
  /// Gives the value of two objects, with the point on each of them in the world. Returns E_FAIL, with the
  /// value -1, if a filter has left them out or the last run did not measure them as they stood.
  virtual HRESULT GetResultData(int firstId, int secondId, double& value, QORMathPoint& first,
                                QORMathPoint& second) const = 0;
  /// Gives the value of the best pair, its objects and the point on each. Returns E_FAIL if there is none.
  virtual HRESULT GetResultData(double& value, int& firstId, QORMathPoint& first, int& secondId,
                                QORMathPoint& second) const = 0;

 protected:
  MeasureMode _mode = EveryPair;
  std::vector<QORIPolyInterfInputCoupleFilter*> _filters;
};
