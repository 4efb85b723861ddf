#pragma once

#include <vector>

#include "QORPolyVertex.h"

/// The points of a body vertex on its faces, orbit after orbit. Faces that hang together through the orbits
/// of the edges there make one: two solids that touch at the vertex have one each.
class QOR_EXPORT QORPolyVertexOrbitPointIterator {
 public:
  explicit QORPolyVertexOrbitPointIterator(const QORPolyVertex* vertex);

  void Begin() { _position = 0; }
  bool End() const { return _position >= _steps.size(); }
  QORPolyVertexOrbitPointIterator& operator++() {
    ++_position;
    return *this;
  }
  QORPolyFace* GetFace() const { return _steps[_position].face; }
  int GetSurfaceVertex() const { return _steps[_position].surfaceVertex; }
  int GetOrbit() const { return _steps[_position].orbit; }  ///< from 1

 private:
  struct Step {
    QORPolyFace* face;
    int surfaceVertex, orbit;
  };
  std::vector<Step> _steps;
  std::size_t _position = 0;
};
