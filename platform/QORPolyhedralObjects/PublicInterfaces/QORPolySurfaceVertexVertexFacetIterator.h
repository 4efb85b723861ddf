#pragma once

#include <array>
#include <vector>

#include "QORIPolySurfaceVertexFacetNeighborhood.h"

/// The triangles that hold both ends of a bar, in ascending number. Cheap enough for inner loops.
class QOR_EXPORT QORPolySurfaceVertexVertexFacetIterator {
 public:
  QORPolySurfaceVertexVertexFacetIterator(const QORIPolyMesh& mesh,
                                          const QORIPolySurfaceVertexFacetNeighborhood& neighborhood, int a,
                                          int b);

  void Begin() { _position = 0; }
  bool End() const { return _position >= _count; }
  QORPolySurfaceVertexVertexFacetIterator& operator++() {
    ++_position;
    return *this;
  }
  int Get() const {
    return _position < static_cast<int>(_first.size()) ? _first[_position] : _more[_position - _first.size()];
  }
  int GetCount() const { return _count; }

 private:
  std::array<int, 6> _first;  ///< nearly all bars have two triangles
  std::vector<int> _more;
  int _count = 0, _position = 0;
};
