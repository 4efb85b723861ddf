#pragma once

#include <vector>

#include "QORPolyBodySimpleClashOper.h"

/// Tests pairs of nodes, which a descent of the caller's own has found, for a clash of their triangles:
///
///     QORPolyBVHNodePairStack pairs;  // push what the descent finds
///     QORPolyBVHClashOper oper;
///     oper.SetOperands(pairs);
///     std::unique_ptr<QORIPolyCurveIterator> curves;
///     QORPolyBodySimpleClashOper::ClashStatus status;
///     oper.Run(QORPolyBodySimpleClashOper::AllCurves, curves, status);
///
/// QORPolyBodySimpleClashOper finds the pairs of two bodies by itself.
class QOR_EXPORT QORPolyBVHClashOper {
 public:
  using ClashMode = QORPolyBodySimpleClashOper::ClashMode;
  using ClashStatus = QORPolyBodySimpleClashOper::ClashStatus;

  /// Copies the pairs that have not been read yet; their meshes have to stay.
  void SetOperands(const QORPolyBVHNodePairStack& pairs);

  /// Can be repeated. Pairs without a mesh clash with nothing. E_INVALIDARG, with the status Unknown, when a
  /// coordinate is not finite, unless only the first clash is asked for and another pair has one. No surface
  /// is held after a run, so `releaseSurfaces` changes nothing.
  HRESULT Run(ClashMode mode, std::unique_ptr<QORIPolyCurveIterator>& curves, ClashStatus& status,
              bool releaseSurfaces = false);
  /// Of the last run: pairs that clash, and how many pairs of triangles were tested.
  void GetDebugInfos(std::int64_t& clashingPairs, std::int64_t& trianglePairs) const {
    clashingPairs = _nbClashingPairs, trianglePairs = _nbTrianglePairs;
  }
  void ResetDebugInfos() { _nbClashingPairs = 0; }
  /// Nothing is kept from run to run, so nothing is dropped.
  void FlushCachedData() {}

 private:
  std::vector<QORPolyBVHNodePair> _pairs;
  std::int64_t _nbClashingPairs = 0, _nbTrianglePairs = 0;
};
