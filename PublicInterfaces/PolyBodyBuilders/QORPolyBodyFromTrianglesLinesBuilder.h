#pragma once

#include <memory>

#include "PolyMap.h"
#include "QORMathBox.h"
#include "QORPolyBody.h"

/// Makes a body of raw geometry handed over piece by piece: triangle arrays and meshes, which belong to the
/// face with the number given along, line strips and curves, which become edges with that number.
///
/// Positions are rounded to single precision, and points that come together are one. Edges also arise where a
/// face ends without a line. A piece that is refused adds nothing: E_INVALIDARG for a position that is not
/// finite.
class QOR_EXPORT QORPolyBodyFromTrianglesLinesBuilder {
 public:
  QORPolyBodyFromTrianglesLinesBuilder();
  ~QORPolyBodyFromTrianglesLinesBuilder();
  QORPolyBodyFromTrianglesLinesBuilder(const QORPolyBodyFromTrianglesLinesBuilder&) = delete;
  QORPolyBodyFromTrianglesLinesBuilder& operator=(const QORPolyBodyFromTrianglesLinesBuilder&) = delete;

  /// Begins anew; nothing can be added before one of these. Here points are one when they are equal in single
  /// precision; `size`, a hint, is the number of points to come.
  HRESULT Init(int size);
  /// Here points are one within the tolerance: each goes to the closest one that came before it. `box`, a
  /// hint as well, is about where they lie.
  HRESULT Init(float tolerance, const QORMathBox& box);

  /// Three floats for each vertex and each normal, two for each UV pair; the three corners of each triangle
  /// count from 0. Normals and UV pairs may be null. The number of the face is above 0; of several values
  /// that it gives to one point the last holds. 1 when triangles were left out because a corner is out of
  /// range.
  HRESULT ConcatenateMesh(const float* vertices, int nbVertices, const unsigned* triangles, int nbTriangles,
                          const float* normals, const float* uvs, int face);
  HRESULT ConcatenateMesh(const QORIPolyMesh& mesh, int face);
  HRESULT ConcatenateLineStrip(const float* points, int nbPoints, int support);
  HRESULT ConcatenateCurve(const QORIPolyCurve& curve, int support);

  /// Makes the body, with edges if told so: along the lines, and wherever else a face ends. `origins` then
  /// tells the number that each face and each edge was given; 0 for edges that had no line. Of lines with
  /// different numbers along the same points the first one borders the faces, the others become wires.
  ///
  /// 1 when the body is made but triangles were left out: those whose corners came together, and those that
  /// repeat another one of their face.
  HRESULT BuildPolyBody(zul::SharedPtr<QORPolyBody>& body, bool edges = true,
                        QORMapOfPtrToInt* origins = nullptr) const;

 private:
  class Impl;
  std::unique_ptr<Impl> _impl;
};
