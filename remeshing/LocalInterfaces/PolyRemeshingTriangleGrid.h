#pragma once

#include <functional>
#include <span>
#include <utility>
#include <vector>

#include "PolyMap.h"
#include "PolyRemeshingGeometry.h"

namespace Poly::Remeshing {

/// Cuts each bar of a mesh into n segments and each triangle into n * n. All triangles on a bar share its new
/// vertices, however many they are and however they turn.
class TriangleGrid {
 public:
  /// Makes the vertex at `t` of the way from a to b, and returns its number.
  using MakeVertex = std::function<int(int a, int b, double t)>;
  /// The side of a triangle along which the rows of its grid run.
  enum Rows { AlongFirstSide, AlongLastSide };

  TriangleGrid(QORIPolyMesh& mesh, int nbSegments, MakeVertex makeVertex)
      : _mesh(mesh), _n(nbSegments), _makeVertex(std::move(makeVertex)) {}

  /// Makes the n - 1 vertices of a bar, from a to b, unless it has them.
  void CutBar(int a, int b) { CutBar(a, b, _makeVertex); }
  void CutBar(int a, int b, const MakeVertex& makeVertex);
  void CutBars(int triangle);
  /// Vertex i of a bar that was cut: a for 0, b for n.
  int GetBarVertex(int a, int b, int i) const;
  /// Replaces a triangle whose bars were cut.
  HRESULT CutTriangle(int triangle, Rows rows);

 private:
  QORIPolyMesh& _mesh;
  int _n;
  MakeVertex _makeVertex;
  Poly::Map<std::pair<int, int>, std::size_t> _bars;  ///< (lower, higher vertex): where its vertices start
  std::vector<int> _vertices;                         ///< of each bar, from its lower vertex on
  std::vector<int> _row, _nextRow;
};

/// The triangles of a mesh, by ascending number.
std::vector<int> ListTriangles(const QORIPolyMesh& mesh);

/// Splits each triangle in four at the middles of its bars. Where `barValues` has a value for a bar in the
/// direction of its first triangle, both halves get it in both directions.
HRESULT SplitInFour(QORIPolyMesh& mesh, QORMapOfIntIntToInt* barValues = nullptr);

}  // namespace Poly::Remeshing
