#pragma once

#include <array>
#include <map>
#include <memory>
#include <set>

#include "QORExport.h"
#include "QORMathPoint.h"
#include "QORResult.h"

class QORPolyBody;
class QORPolyBodyBarGraph;

/// Builds a body from triangles that are given one by one. Corners that are equal in single precision become
/// one point, where the first of them lies. So build a part with fine detail near the origin.
class QOR_EXPORT QORPolyBodyFromTrianglesBuilder {
 public:
  QORPolyBodyFromTrianglesBuilder();
  ~QORPolyBodyFromTrianglesBuilder();

  /// Adds a triangle to the current face; the number is not used. Nothing is added, and the answer is
  /// S_FALSE, when that face has it already, as in files that hold a triangle twice; E_INVALIDARG when two
  /// corners are one point or a coordinate is not finite.
  HRESULT AddTriangle(const QORMathPoint points[3], int& unused);
  /// The next triangles go into another face. E_INVALIDARG before the first triangle.
  HRESULT NewFace();
  /// Faces are parted further where they are bent by at least the angle, in radians, unless that is below 0.
  /// The caller gets one reference. More triangles may follow.
  HRESULT GetPolyBody(QORPolyBody*& body, double angle);

 private:
  std::unique_ptr<QORPolyBodyBarGraph> _graph;
  std::map<std::array<float, 3>, int> _nodes;
  std::set<std::array<int, 4>> _triangles;  ///< the face, and the nodes from the lowest on
  int _face = 0;
};
