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
  /// What moves the tree's content in this run, or null; the pointer is good until `Finish` has returned.
  virtual HRESULT BeforeRun(const QORMathTransformation* placement) {
    _placement = placement;
    return S_OK;
  }
  /// For each point that has a distance, by increasing number: the leaf that holds its triangle, and which of
  /// the leaf's triangles it is, from 0, in the order of the leaf's items and of its surface.
  virtual void Update(std::size_t point, std::size_t triangle, const QORBVHNodeConst& leaf) = 0;
  /// The map is complete. What is changed in it now counts for the smallest and the largest distance.
  virtual HRESULT Finish() { return S_OK; }

 protected:
  const QORMathTransformation* _placement = nullptr;
};
