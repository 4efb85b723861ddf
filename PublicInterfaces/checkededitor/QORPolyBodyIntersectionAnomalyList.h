#pragma once

#include <vector>

#include "QORPolyBodyIntersectionAnomaly.h"
#include "QORResult.h"

/// Pairs of intersecting triangles, in the order in which they were reported. A pair may stand in it twice.
class QOR_EXPORT QORPolyBodyIntersectionAnomalyList {
 public:
  using Impl = std::vector<QORPolyBodyIntersectionAnomaly>;

  HRESULT AddPair(int triangle1, QORPolyFace* face1, int triangle2, QORPolyFace* face2,
                  const QORListValQORMathPoint& points = {}) {
    _anomalies.emplace_back(triangle1, face1, triangle2, face2, points);
    return S_OK;
  }

  /// Never null.
  const Impl* GetImpl() const { return &_anomalies; }

 private:
  Impl _anomalies;
};
