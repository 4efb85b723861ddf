#pragma once

#include <vector>

#include "QORPolyBodyBarFlip.h"
#include "QORPolyBodyBarVertexDataComputer.h"
#include "QORPolyBodySplitRefiner.h"
#include "QORProgressCallback.h"

/// Splits, collapses and flips in turn.
namespace QORPolyBodyOptimizeTools {

/// Brings all bars of a body to a target length at most, with better triangles than splits alone would leave.
///
/// From the longest bar on, the working length falls by the golden ratio from pass to pass. Each pass splits
/// what is longer, collapses the new bars that are shorter than half of it, and flips. Collapses and flips
/// happen only where the surface is flat, and the vertices that the body had stay: its shape does not change.
class QOR_EXPORT Optimizer {
 public:
  /// The flag and the computer, which may be null, are those of `QORPolyBodySplitRefiner`.
  Optimizer(double targetLength, bool splitInTheMiddle, QORPolyBodyBarVertexDataComputer* computer = nullptr)
      : _targetLength(targetLength), _splitInTheMiddle(splitInTheMiddle), _computer(computer) {}

  /// For the splits.
  void AddFilter(const zul::SharedPtr<QORPolyBodySplitRefiner::Filter>& filter);
  /// When it refuses, the run ends with E_ABORT.
  void SetProgressCallback(QORProgressCallback* callback) { _progress = callback; }

  /// Edits the body in place; the cache is not used. Its faces have to be editable: call
  /// `Poly::SubstituteWithEditableGeometry` before. S_FALSE, and nothing is done, when none of them is and
  /// for a target that is not above 0; E_FAIL when only some are; E_OUTOFMEMORY for a target that asks for
  /// more than 50 million triangles. After a failure the edits before it stay done.
  HRESULT Run(QORPolyBody& body, QORIPolyBodyBarCache* bars = nullptr);

 private:
  class Passes;

  HRESULT Split(QORPolyBody& body, double length, QORPolyBodySplitRefiner::Observer* observer,
                QORProgressCallback* progress) const;

  std::vector<zul::SharedPtr<QORPolyBodySplitRefiner::Filter>> _filters;
  double _targetLength;
  bool _splitInTheMiddle;
  zul::SharedPtr<QORPolyBodyBarVertexDataComputer> _computer;
  zul::SharedPtr<QORProgressCallback> _progress;
};

/// Keeps in a cache the bars that splits have made and that still exist.
class QOR_EXPORT RecordNewBars : public QORPolyBodySplitRefiner::Observer {
 public:
  using Bar_Data = QORIPolyBodyBarCache::Bar_Data;

  /// The cache may be null.
  explicit RecordNewBars(QORIPolyBodyBarCache* cache) : _cache(cache) {}
  HRESULT ReactToSplitBar(const Bar_Data& bar, const std::vector<Bar_Data*>& newBars) override;

 private:
  zul::SharedPtr<QORIPolyBodyBarCache> _cache;
};

/// Tells the triangles that are worse than a shape factor. As a filter it allows every flip.
class QOR_EXPORT MaxShapeFactorFilter : public QORPolyBodyBarFlip::Filter {
 public:
  explicit MaxShapeFactorFilter(double maxShapeFactor) : _maxShapeFactor(maxShapeFactor) {}

  bool IsFlipValid(int, const int[], const QORMathPoint[], const int[]) override { return true; }
  bool IsAFuturCandidate(int /*face*/, const QORPolyBodyBarFlip::Triangle_Data& triangle) const {
    return _maxShapeFactor > triangle.value;
  }

 private:
  double _maxShapeFactor;
};

/// The length of the longest bar of the body's editable faces; 0 when there is none.
QOR_EXPORT HRESULT GetLengthInitInformation(const QORPolyBody& body, double& length);

}  // namespace QORPolyBodyOptimizeTools
