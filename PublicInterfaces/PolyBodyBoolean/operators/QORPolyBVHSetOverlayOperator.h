#pragma once

#include "QORPolyBVHOverlayOperator.h"

class QORBVHTreeSet;

/// Runs `QORPolyBVHOverlayOperator` on each two active objects of two scenes whose boxes come within the
/// overlaying tolerance.
class QOR_EXPORT QORPolyBVHSetOverlayOperator : public QORPolyBodyOverlayOptions {
 public:
  /// Holds the observer that gets the curves and bodies.
  class QOR_EXPORT Observer {
   public:
    explicit Observer(QORPolyBVHOverlayOperator::Observer& observer) : _observer(&observer) {}
    virtual ~Observer() = default;

    QORPolyBVHOverlayOperator::Observer& GetObserver() const { return *_observer; }
    /// The library does not call this.
    virtual void DescendingThrough(const QORBVHTree&, int, unsigned) {}

   private:
    QORPolyBVHOverlayOperator::Observer* _observer;
  };

  /// The options are copied; null stands for the defaults.
  explicit QORPolyBVHSetOverlayOperator(const QORPolyBodyOverlayOptions* options = nullptr);

  void SetOptions(const QORPolyBodyOverlayOptions& options) { Copy(options); }

  /// E_FAIL when a set is empty. The first pair that fails ends the run with its code.
  HRESULT Run(const QORBVHTreeSet& first, const QORBVHTreeSet& second, Observer& observer) const;
};
