#pragma once

#include "QORPolyBodyOverlayOptions.h"
#include "QORResult.h"

class QORBVHTree;
class QORIPolyCurve;
class QORMathTransformation;
class QORPolyBody;
class QORPolyCell;

/// Finds the curves along which the bodies of two trees meet, and cuts copies of the bodies along them. Pairs
/// whose boxes do not meet are left out. All that is reported stands in the frame of the pair's first body.
class QOR_EXPORT QORPolyBVHOverlayOperator : public QORPolyBodyOverlayOptions {
 public:
  /// For each pair it hears of the curves as they are found, of the curves after the cutting, and of the two
  /// cut bodies. Who keeps a curve or a body adds a reference.
  class QOR_EXPORT Observer {
   public:
    virtual ~Observer() = default;

    /// The library does not call these two.
    virtual void Begins(QORPolyBody*, const QORMathTransformation*, QORPolyBody*,
                        const QORMathTransformation*) {}
    virtual void Ends(HRESULT) {}

    virtual void BeginInitialIntersectionCurves() {}
    virtual void EndInitialIntersectionCurves() {}
    virtual void BeginProcessedIntersectionCurves() {}
    virtual void EndProcessedIntersectionCurves() {}
    /// A curve, and the cells of the two bodies that meet along it.
    virtual void IntersectionCurve(QORIPolyCurve&, QORPolyCell* /*ofFirst*/, QORPolyCell* /*ofSecond*/) {}
    /// A vertex, edge or face of the cut body that comes next, and its origin in either body or null.
    virtual void MapPolyCells(QORPolyCell* /*processed*/, QORPolyCell* /*inFirst*/,
                              QORPolyCell* /*inSecond*/) {}
    virtual void ProcessedOperand0(QORPolyBody&) {}
    virtual void ProcessedOperand1(QORPolyBody&) {}
  };

  /// The options are copied; null stands for the defaults.
  explicit QORPolyBVHOverlayOperator(const QORPolyBodyOverlayOptions* options = nullptr);

  const QORPolyBodyOverlayOptions& GetOptions() const { return *this; }
  void SetOptions(const QORPolyBodyOverlayOptions& options) { Copy(options); }

  /// Pointers may be null. S_FALSE when a tree is empty, E_FAIL when a pair fails.
  HRESULT Run(const QORBVHTree& first, const QORMathTransformation* firstTransformation,
              const QORBVHTree& second, const QORMathTransformation* secondTransformation, Observer& observer,
              QORPolyBodyOverlayDebug* debug = nullptr) const;
};
