#pragma once

#include <vector>

#include "QORIPolyInterfWarningObserver.h"
#include "QORIPolyInterferenceObserver.h"

class QORPolyInterferenceOper;

/// The observers of an interference operator. They are not owned, are told in the order in which they were
/// attached, and may not be attached or detached during a run.
class QOR_EXPORT QORPolyInterferenceObservable {
 public:
  QORPolyInterferenceObservable() = default;
  QORPolyInterferenceObservable(const QORPolyInterferenceObservable&) = default;
  QORPolyInterferenceObservable& operator=(const QORPolyInterferenceObservable&) = default;
  virtual ~QORPolyInterferenceObservable() = default;

  /// One that is attached twice is told twice.
  virtual void AttachObserver(QORIPolyInterfWarningObserver* observer) {
    _warningObservers.push_back(observer);
  }
  virtual void AttachObserver(QORIPolyInterferenceObserver* observer) { _observers.push_back(observer); }
  virtual void DetachObserver(QORIPolyInterfWarningObserver* observer) {
    std::erase(_warningObservers, observer);
  }
  virtual void DetachObserver(QORIPolyInterferenceObserver* observer) { std::erase(_observers, observer); }

  virtual void NotifyObservers(const QORPolyInterferenceWarning* warning) {
    for (QORIPolyInterfWarningObserver* const observer : _warningObservers)
      if (observer) observer->ProcessWarning(warning);
  }
  virtual void NotifyObservers(QORPolyInterfDecoratedTriangle& first, QORPolyInterfDecoratedTriangle& second,
                               const QORMathPoint* const points) {
    for (QORIPolyInterferenceObserver* const observer : _observers)
      if (observer) observer->ProcessTrianglePair(first, second, points);
  }
  virtual void NotifyObservers(QORIPolyInterference* interference) {
    for (QORIPolyInterferenceObserver* const observer : _observers)
      if (observer) observer->ProcessInterference(interference);
  }

  virtual QORPolyInterferenceOper* CastToInterferenceOper() { return nullptr; }

  /// While nobody listens, pairs of triangles need not be visited one by one.
  bool HasInterferenceObservers() const { return !_observers.empty(); }

 private:
  std::vector<QORIPolyInterferenceObserver*> _observers;
  std::vector<QORIPolyInterfWarningObserver*> _warningObservers;
};
