#pragma once

#include "QORPolyBody.h"
#include "QORPolyDeviationMap.h"
#include "QORTolerance.h"
#include "QORUnicodeString.h"

class QOR3DPointSetKDTree;
class QORBVHTree;

/// Tells whether two bodies have the same geometry, and how far apart they are: the vertices of each body are
/// measured against the surface of the other one.
class QOR_EXPORT QORPolyBodyGeoComparator {
 public:
  enum PBCompareMode : int {
    OnVertices = 0,
    /// The centres of the triangles as well: more strict where surfaces are curved.
    OnVerticesAndCentroids = 1
  };

  explicit QORPolyBodyGeoComparator(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : _tolerance(tolerance) {}

  HRESULT SetOperands(QORPolyBody* first, QORPolyBody* second) {
    _first = first, _second = second;
    return S_OK;
  }
  void SetComparatorMode(PBCompareMode mode) { _mode = mode; }
  /// Each run leaves the deviations of the vertices in a layer of doubles of that name on the surfaces of
  /// both bodies. Without a name it leaves none.
  void AddDeviationLayers(const QORUnicodeString& name) { _layerName = name; }

  /// S_OK when the bodies are equal: all vertices lie exactly on the other surface, centres do within the
  /// length epsilon, and there are as many triangles in both. S_FALSE when they differ. E_FAIL when one of
  /// them is missing, empty or cannot be read.
  HRESULT Run();

  /// The smallest and the largest signed deviation of the last run, 0 included, and the mean of all.
  double GetMin() const { return _minimum; }
  double GetMax() const { return _maximum; }
  double GetAverage() const { return _average; }

 private:
  HRESULT RunPass(QORPolyBody& measured, QORPolyBody& reference);
  HRESULT RunDeviation(const QOR3DPointSetKDTree& points, const QORBVHTree& reference, bool isExact,
                       zul::SharedPtr<QORPolyDeviationMap>& map);
  HRESULT AddDeviationLayers(const QORPolyBody& body, const QORPolyDeviationMap& map) const;

  QORTolerance _tolerance;
  PBCompareMode _mode = OnVertices;
  QORUnicodeString _layerName;
  zul::SharedPtr<QORPolyBody> _first, _second;
  double _minimum = 0, _maximum = 0, _average = 0;
  std::size_t _nbPoints = 0;  ///< measured so far in this run
};
