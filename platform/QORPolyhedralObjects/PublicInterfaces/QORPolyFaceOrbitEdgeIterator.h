#pragma once

#include <vector>

#include "QORPolyEdge.h"

/// The edges of a face as one meets them on walks along its border with the face on the left, orbit after
/// orbit: each closed walk is one. An edge with the face on both sides comes twice. Where a piece of the
/// border has no edge, the walk ends.
class QOR_EXPORT QORPolyFaceOrbitEdgeIterator {
 public:
  /// Finds all orbits of a face on a mesh; other faces have none.
  explicit QORPolyFaceOrbitEdgeIterator(const QORPolyFace* face);

  void Begin() { _position = 0; }
  bool End() const { return _position >= _steps.size(); }
  QORPolyFaceOrbitEdgeIterator& operator++() {
    ++_position;
    return *this;
  }

  QORPolyEdge* GetEdge() const { return _steps[_position].edge; }
  QORIPolyCurve* GetCurve() const { return _steps[_position].curve; }   ///< on the face; no reference added
  int GetOrientation() const { return _steps[_position].orientation; }  ///< +1: from start to end vertex, -1
  int GetOrbit() const { return _steps[_position].orbit; }              ///< from 1

 private:
  struct Step {
    QORPolyEdge* edge;
    QORIPolyCurve* curve;
    int orientation, orbit;
  };
  std::vector<Step> _steps;
  std::size_t _position = 0;
};
