#pragma once

#include <functional>
#include <utility>

#include "PolyOverlayOperation.h"

class QORPolyBodyNaryObserver;

/// Makes the boolean of the two operands of an overlay: finds the winding numbers, then builds the body.
class QORPolyOverlayBooleanOperator : public PolyOverlay::OverlayOperation {
 public:
  /// The type is a `QORPolyBoolean::BooleanOperation`. The observer may be null.
  QORPolyOverlayBooleanOperator(int type, QORPolyBodyNaryObserver* observer)
      : _type(type), _observer(observer) {}

  /// Makes the operation fail for an operand that encloses some place twice, or turned inside out, if its bit
  /// is set.
  void SetRefuseOverlaps(unsigned operands) { _refusedOverlaps = operands; }
  /// Is asked when the winding numbers are known and no body has been begun. If it answers false, the
  /// operation fails.
  void SetCondition(std::function<bool()> condition) { _condition = std::move(condition); }

  /// Makes the operation fail if two solids would leave nothing but slivers that are thinner than this.
  void SetLeastThickness(double thickness) { _leastThickness = thickness; }
  /// Makes the operation fail if the result would cross itself once its exact points are rounded.
  void SetRefuseRoundedCrossings(bool on) { _refusesRoundedCrossings = on; }

  /// Cuts the triangles along the contacts first. Only the observer gets the result. E_FAIL when the overlay
  /// does not become conformal.
  HRESULT Run(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
              QORPolyOverlayDebug* debug) override;

  /// The caller releases the result, which is null when it is empty. S_FALSE when the overlay is not
  /// conformal.
  HRESULT BuildResult(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
                      QORPolyBody*& result, QORPolyOverlayDebug* debug);

 private:
  int _type;
  QORPolyBodyNaryObserver* _observer;
  unsigned _refusedOverlaps = 0;
  std::function<bool()> _condition;  ///< may be empty
  double _leastThickness = 0;
  bool _refusesRoundedCrossings = false;
};
