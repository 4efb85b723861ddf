#pragma once

#include <array>
#include <functional>
#include <vector>

#include "QORMathPoint.h"
#include "QORProgressCallback.h"
#include "QORRawColl.h"
#include "QORResult.h"

class QORIPolyMesh;

/// Spans a closed polygon in space by the triangles of least area that have its nodes as corners. They turn
/// as the polygon runs. Nothing tests whether they cross each other.
///
/// The search takes a time that grows with the cube of the number of nodes, so a long polygon is first
/// spanned on some of its nodes, and then the pockets between these.
class QOR_EXPORT QORPolyFillNonPlanarHole {
 public:
  enum Measure : int {
    Area = 0,
    AreaAndNormals = 1  ///< a triangle counts the more, the farther it tilts from the normals at its corners
  };

  void SetMeasure(int measure) { _measure = measure; }
  void SetProgressCallback(QORProgressCallback* progress) { _progress = progress; }
  /// The data are copied. The normals may be null.
  void SetBoundaryData(int nbNodes, const QORMathPoint* positions, const QORMathVector* normals);
  /// The triangles will not be such, given by their nodes counted from 0, for which the filter returns false.
  void SetTriangleFilter(std::function<bool(int, int, int)> filter) { _triangleFilter = std::move(filter); }

  /// E_INVALIDARG for fewer than three nodes and for one that is not finite, E_FAIL if the filter leaves no
  /// way.
  HRESULT Run();
  /// Adds the triangles to the mesh. The list gives the vertex of each node; without one, new vertices are
  /// made.
  HRESULT GetResult(QORIPolyMesh& mesh, const QORRawCollint* vertices) const;

 private:
  HRESULT Span(const std::vector<int>& nodes);
  HRESULT SpanBest(const std::vector<int>& nodes);
  double GetCost(int a, int b, int c) const;

  int _measure = Area;
  zul::SharedPtr<QORProgressCallback> _progress;
  std::vector<QORMathPoint> _positions;
  std::vector<QORMathVector> _normals;
  std::function<bool(int, int, int)> _triangleFilter;
  std::vector<std::array<int, 3>> _triangles;
};
