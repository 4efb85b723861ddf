/*
 * Decides whether two bodies have the same geometry by measuring each against the other. A pass
 * builds a tree over the reference and measures the vertices of the other body, and in one mode
 * its centroids too. Both directions are needed, since a body that is a mere part of another
 * deviates from it in one direction only. Minimum, maximum and average run on through all passes.
 */
#include "QORPolyBodyGeoComparator.h"

#include <algorithm>

#include "QOR3DPointSetKDTree.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyDeviation.h"
#include "QORPolyMeshQueries.h"

namespace {

/// The points are numbered face by face, and within each in the order of its vertices.
QOR3DPointSetKDTree GetKDTreeFromVertices(const QORPolyBody& body) {
  // AddDeviationLayers counts through faces and vertices in the same order; change both together.
  std::vector<QORMathPoint> points;
  for (const QORPolyFace* face : body.GetFaces())
    for (const int vertex : QORIPolySurfaceVertexIterator(face->GetMesh()))
      face->GetMesh()->GetVertexPosition(vertex, points.emplace_back());
  return QOR3DPointSetKDTree(points);
}

// Centroids reveal surfaces that share all vertices but are folded differently. Take the corners
// (0,0,0), (1,0,0), (1,1,0), (0,1,1): cut from the first to the third, one centroid is (2/3, 1/3,
// 0), while the other diagonal passes 1/3 above it.
QOR3DPointSetKDTree GetKDTreeFromCentroids(const QORPolyBody& body) {
  std::vector<QORMathPoint> points;
  for (const QORPolyFace* face : body.GetFaces())
    for (const int triangle : QORIPolyMeshTriangleIterator(face->GetMesh())) {
      QORMathPoint a, b, c;
      face->GetMesh()->GetTrianglePoints(triangle, a, b, c);
      points.push_back((a + b + c) * (1.0 / 3));
    }
  return QOR3DPointSetKDTree(points);
}

}  // namespace

HRESULT QORPolyBodyGeoComparator::Run() {
  // Starting from 0 means that the minimum is never above 0 and the maximum never below.
  _minimum = _maximum = _average = 0;
  _nbPoints = 0;
  if (!_first || !_second || !Poly::WithTriMeshOnly(*_first) || !Poly::WithTriMeshOnly(*_second))
    return E_FAIL;
  const HRESULT there = RunPass(*_first, *_second);
  if (FAILED(there)) return E_FAIL;
  // The way back is measured even if the first pass found a difference, so that the statistics
  // cover both.
  const HRESULT back = RunPass(*_second, *_first);
  if (FAILED(back)) return E_FAIL;
  // The same shape cut into another number of triangles does not count as equal.
  const bool areEqual =
      there == S_OK && back == S_OK && Poly::GetNbFacets(*_first) == Poly::GetNbFacets(*_second);
  return areEqual ? S_OK : S_FALSE;
}

HRESULT QORPolyBodyGeoComparator::RunPass(QORPolyBody& measured, QORPolyBody& reference) {
  const auto tree = QORPolyBodyBVHTreeBuilder().Run(&reference);
  if (!tree) return E_FAIL;
  zul::SharedPtr<QORPolyDeviationMap> map;
  const HRESULT onVertices = RunDeviation(GetKDTreeFromVertices(measured), *tree, true, map);
  if (FAILED(onVertices)) return onVertices;
  // The layers are written before a difference ends the pass, so that it can be seen on the body.
  if (const HRESULT result = AddDeviationLayers(measured, *map); FAILED(result)) return result;
  if (_mode != OnVerticesAndCentroids) return onVertices;
  const HRESULT onCentroids = RunDeviation(GetKDTreeFromCentroids(measured), *tree, false, map);
  // A difference or failure at the centroids outweighs equal vertices.
  return onCentroids == S_OK ? onVertices : onCentroids;
}

HRESULT QORPolyBodyGeoComparator::RunDeviation(const QOR3DPointSetKDTree& points, const QORBVHTree& reference,
                                               bool isExact, zul::SharedPtr<QORPolyDeviationMap>& map) {
  QORPolyDeviation deviation(_tolerance);
  deviation.MatchVertices(isExact);
  if (const HRESULT result = deviation.Initialize(&points, &reference); FAILED(result)) return result;
  const HRESULT result = deviation.Run();
  map = deviation.GetDeviationMap();
  if (FAILED(result)) return result;
  for (std::size_t i = 0; i < map->GetNbPoints(); ++i)
    if (!map->IsValid(i)) return S_FALSE;  // infinitely far away
  if (result != S_OK) return E_FAIL;       // there are no points
  _minimum = std::min(_minimum, deviation.GetMin());
  _maximum = std::max(_maximum, deviation.GetMax());
  // A running mean that needs no sum: after 2 and 4 it is 0 + 2/1 = 2, then 2 + (4 - 2)/2 = 3.
  for (std::size_t i = 0; i < map->GetNbPoints(); ++i) _average += ((*map)[i] - _average) / ++_nbPoints;
  // Vertices have to match exactly, while centroids are computed and therefore rounded.
  const double allowed = isExact ? 0 : _tolerance.GetLengthEpsilon();
  return deviation.GetMin() >= -allowed && deviation.GetMax() <= allowed ? S_OK : S_FALSE;
}

HRESULT QORPolyBodyGeoComparator::AddDeviationLayers(const QORPolyBody& body,
                                                     const QORPolyDeviationMap& map) const {
  if (_layerName.IsEmpty()) return S_OK;
  HRESULT result = S_OK;
  std::size_t point = 0;
  for (const QORPolyFace* const face : body.GetFaces()) {
    const auto layer = Poly::AddNewLayer(*face->GetSurface(), _layerName.ConvertToChar());
    for (const int vertex : QORIPolySurfaceVertexIterator(face->GetMesh()))
      result = FirstFailure(result, layer->Set(vertex, map[point++]));
  }
  return result;
}
