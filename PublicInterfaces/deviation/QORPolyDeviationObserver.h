#pragma once

#include <cstddef>

#include "QORMathTransformation.h"

class QOR3DPointSetKDTree;
class QORBVHNodeConst;
class QORPolyDeviationMap;

/// Hears from a deviation which triangle each point got its distance from. All calls come from the thread
/// that runs the deviation; a negative answer ends its call with that code.
class QOR_EXPORT QORPolyDeviationObserver {
 public:
  virtual ~QORPolyDeviationObserver() = default;

  /// The points and the map that every run will fill.
  virtual HRESULT AfterInitialize(const QOR3DPointSetKDTree&, QORPolyDeviationMap&) { return S_OK; }
  /// Where the surface stands in this run: the placement moves what its tree contains.
  virtual HRESULT BeforeRun(const QORMathTransformation& placement) {
    _placement = placement;
    return S_OK;
  }
  /// For each point that has a distance, by increasing number: the triangle, by its number in the mesh of its
  /// face, and the leaf that holds it.
  virtual void Update(std::size_t point, int triangle, const QORBVHNodeConst& leaf) = 0;
  /// The map is complete.
  virtual HRESULT Finish() { return S_OK; }

 protected:
  QORMathTransformation _placement;
};
