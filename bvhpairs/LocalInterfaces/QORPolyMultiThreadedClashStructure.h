#pragma once

#include <memory>

#include "PolyThreadMode.h"
#include "PolyTriangleClashes.h"
#include "QORPolyBodySimpleClashOper.h"

/// What the triangles of pairs of nodes have in common: the same on any number of threads.
class QORPolyMultiThreadedClashStructure {
 public:
  using ClashMode = QORPolyBodySimpleClashOper::ClashMode;
  using ClashStatus = QORPolyBodySimpleClashOper::ClashStatus;

  QORPolyMultiThreadedClashStructure(ClashMode mode, Poly::ThreadMode threads)
      : _wantsCurves(mode != QORPolyBodySimpleClashOper::FirstClash), _threads(threads) {}

  /// Pairs without a mesh clash with nothing.
  void ComputeClash(const std::vector<QORPolyBVHNodePair>& pairs);
  /// E_INVALIDARG when a coordinate of some pair is not finite. When only the first clash is asked for and
  /// there is one, no other pair matters: which of them have been tested by then hangs on timing.
  HRESULT GetResult() const { return _wantsCurves || _nbClashingPairs == 0 ? _result : S_OK; }
  /// Nothing that is still to come can change the answer.
  bool IsDecided() const { return _wantsCurves ? FAILED(_result) : _nbClashingPairs > 0; }

  ClashStatus GetStatus() const {
    return _nbClashingPairs > 0 ? QORPolyBodySimpleClashOper::Clash : QORPolyBodySimpleClashOper::NoClash;
  }
  /// Null without a clash and when only the first one was asked for.
  std::unique_ptr<QORIPolyCurveIterator> MakeCurves() const;
  std::int64_t GetNbClashingPairs() const { return _nbClashingPairs; }
  std::int64_t GetNbTrianglePairs() const { return _nbTrianglePairs; }

 private:
  bool _wantsCurves;
  Poly::ThreadMode _threads;
  HRESULT _result = S_OK;  ///< the first failure of a pair
  std::vector<Poly::Clashes::PolyTriangleClashes::Segment> _segments;
  std::int64_t _nbClashingPairs = 0, _nbTrianglePairs = 0;
};
