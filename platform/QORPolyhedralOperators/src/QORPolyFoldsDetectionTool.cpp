/*
 * Finds places where a curve or a surface turns back sharply. Each search comes down to IsFold,
 * which compares the direction before a place with the direction after it: segments along a curve,
 * or the heights of the two triangles at a bar. Bars come out as pairs, their ends at equal
 * positions of two lists, and results are appended to what the lists already hold.
 */
#include "QORPolyFoldsDetectionTool.h"

#include "QORIPolyMeshTriangleIterator.h"

bool QORPolyFoldsDetectionTool::IsFold(const QORMathVector& before, const QORMathVector& after,
                                       double threshold) const {
  // A vector this short has no dependable direction, so a degenerate triangle or segment never
  // counts as a fold.
  const double shortest = _tolerance.GetLengthEpsilon();
  return before.Norm() > shortest && after.Norm() > shortest &&
         before.GetAngleTo(after) > threshold + _tolerance.GetAngularTolerance();
}

HRESULT QORPolyFoldsDetectionTool::DetectFoldPointsOnCurve(const QORIPolyCurve& curve,
                                                           QORRawCollint& points) const {
  std::vector<std::pair<int, QORMathPoint>> corners;  // no two neighbours at one place
  const auto goTo = [&](int vertex) {
    QORMathPoint point;
    const HRESULT result = curve.GetVertexPosition(vertex, point);
    if (corners.empty() || point.DistanceTo(corners.back().second) > _tolerance.GetLengthEpsilon())
      corners.push_back({vertex, point});
    return result;
  };
  for (const int vertex : QORPolyCurveVertexIterator(curve))
    if (const HRESULT result = goTo(vertex); FAILED(result)) return result;
  // The walk continues over the seam, so that the first and the last corner are tested too. A
  // closed curve 1, 2, 3, 4 becomes 4, 1, 2, 3, 4, 1, and the loop below, which leaves out both
  // ends, tests 1, 2, 3 and 4 once each.
  if (curve.IsClosed() && corners.size() > 1) {
    goTo(curve.GetFirstVertex());
    corners.insert(corners.begin(), corners[corners.size() - 2]);
  }
  for (std::size_t i = 1; i + 1 < corners.size(); ++i)
    if (IsFold(corners[i].second - corners[i - 1].second, corners[i + 1].second - corners[i].second,
               _insideCurve))
      points.Append(corners[i].first);
  return S_OK;
}

/// From the bar to the triangle's third corner, at right angles to the bar.
HRESULT QORPolyFoldsDetectionTool::GetHeight(const QORIPolyMesh& mesh, int triangle, int a, int b,
                                             QORMathVector& height) const {
  int corners[3];
  QORMathPoint start, end, apex;
  // The third corner is what remains of the sum: corners 4, 7, 9 and the bar 7, 9 give 20 - 7 - 9
  // = 4. Both a and b must therefore be corners of the triangle.
  if (FAILED(mesh.GetTriangle(triangle, corners)) || FAILED(mesh.GetVertexPosition(a, start)) ||
      FAILED(mesh.GetVertexPosition(b, end)) ||
      FAILED(mesh.GetVertexPosition(corners[0] + corners[1] + corners[2] - a - b, apex)))
    return E_FAIL;
  const QORMathVector along = (end - start).Normalized(), side = apex - start;
  height = side - along * (side * along);
  return S_OK;
}

HRESULT QORPolyFoldsDetectionTool::DetectFoldBarsOnSurface(const QORIPolyMesh& mesh,
                                                           QORRawCollint (&bars)[2]) const {
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    int corners[3], neighbors[3];
    if (FAILED(mesh.GetTriangle(triangle, corners)) ||
        FAILED(mesh.GetTriangleNeighborsOfTriangle(triangle, neighbors)))
      return E_FAIL;
    for (int i = 0; i < 3; ++i) {
      if (neighbors[i] <= triangle) continue;  // none, or done from there
      const int a = corners[i], b = corners[(i + 1) % 3];
      QORMathVector own, other;
      if (FAILED(GetHeight(mesh, triangle, a, b, own)) || FAILED(GetHeight(mesh, neighbors[i], a, b, other)))
        return E_FAIL;
      // In a flat surface the two heights point away from each other, so the first is turned
      // round: flat gives an angle of 0, a triangle folded onto its neighbour 180 degrees.
      if (IsFold(-own, other, _insideSurface)) bars[0].Append(a), bars[1].Append(b);
    }
  }
  return S_OK;
}

HRESULT QORPolyFoldsDetectionTool::DetectFoldBarsBetweenSurfaces(
    const QORIPolySurfaceVertexLine* const (&lines)[2], QORRawCollint (&bars)[2][2]) const {
  // Rows are taken from the first line and used for both, so the two lines must number their
  // vertices alike.
  const QORIPolySurfaceVertexLine& line = *lines[0];
  const auto test = [&](int row, int next) {
    QORMathVector heights[2];
    int ends[2][2];
    for (int k = 0; k < 2; ++k) {
      const QORIPolyMesh* const mesh = QORIPolyMesh::Cast(lines[k]->GetSurface());
      const int a = ends[k][0] = lines[k]->GetSurfaceVertex(row),
                b = ends[k][1] = lines[k]->GetSurfaceVertex(next);
      int triangle, more;
      // A bar that has no triangle, or too many, on one side is not a place where two surfaces meet.
      if (!mesh || !a || !b || FAILED(mesh->GetTriangleNeighborsOfBar(a, b, triangle, more)) || more)
        return S_OK;
      if (FAILED(GetHeight(*mesh, triangle, a, b, heights[k]))) return E_FAIL;
    }
    if (IsFold(-heights[0], heights[1], _betweenSurfaces))
      for (int k = 0; k < 2; ++k) bars[k][0].Append(ends[k][0]), bars[k][1].Append(ends[k][1]);
    return S_OK;
  };
  HRESULT result = S_OK;
  for (int row = line.GetFirstVertex(), next; (next = line.GetNextVertex(row)) != 0; row = next)
    result = FirstFailure(result, test(row, next));
  if (line.IsClosed()) result = FirstFailure(result, test(line.GetLastVertex(), line.GetFirstVertex()));
  return result;
}
