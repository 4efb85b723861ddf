#pragma once

#include "QORPolyBVHBooleanOperator.h"

class QORBVHTreeSet;

/// Runs the boolean of two trees on each two active objects of two scenes whose boxes come within a
/// tolerance.
class QOR_EXPORT QORPolyBVHSetBooleanOperator : public QORPolyBVHBooleanOperator {
 public:
  /// Holds the observer that gets the results.
  class QOR_EXPORT Observer {
   public:
    explicit Observer(QORPolyBodyBinaryObserver& observer) : _observer(&observer) {}
    virtual ~Observer() = default;

    QORPolyBodyBinaryObserver& GetObserver() const { return *_observer; }
    /// The library does not call this.
    virtual void DescendingThrough(const QORBVHTree&, int, unsigned) {}

   private:
    QORPolyBodyBinaryObserver* _observer;
  };

  /// The default options; the tolerance only widens the search for pairs.
  explicit QORPolyBVHSetBooleanOperator(double tolerance) : _tolerance(tolerance) {}
  /// The search takes the overlaying tolerance of these options, and keeps it when others are set.
  explicit QORPolyBVHSetBooleanOperator(const QORPolyBodyBooleanOptions* options = nullptr)
      : QORPolyBVHBooleanOperator(options), _tolerance(GetOverlayingTolerance()) {}

  /// E_FAIL when a set is empty. The first pair that fails ends the run with its code.
  HRESULT Run(const QORBVHTreeSet& first, const QORBVHTreeSet& second,
              QORPolyBoolean::BooleanOperation operation, Observer& observer) const;

 private:
  double _tolerance;
};
