#include "QORPolyBodyGeoComparator.h"

#include <algorithm>

#include "QOR3DPointSetKDTree.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyVertexDistanceLayerIterator.h"
#include "QORPolyDeviation.h"
#include "QORPolyMeshQueries.h"

namespace {

std::vector<QORMathPoint> GetVertices(const QORPolyBody& body) {
  std::vector<QORMathPoint> points;
  int face, vertex;
  for (QORPolyBodyVertexDistanceLayerIterator walk(body); !walk.End(); walk.Next()) {
    walk.Get(face, vertex);
    body.GetFace(face)->GetMesh()->GetVertexPosition(vertex, points.emplace_back());
  }
  return points;
}

std::vector<QORMathPoint> GetCentroids(const QORPolyBody& body) {
  std::vector<QORMathPoint> points;
  for (const QORPolyFace* face : body.GetFaces())
    for (const int triangle : QORIPolyMeshTriangleIterator(face->GetMesh())) {
      QORMathPoint a, b, c;
      face->GetMesh()->GetTrianglePoints(triangle, a, b, c);
      points.push_back((a + b + c) * (1.0 / 3));
    }
  return points;
}

}  // namespace

HRESULT QORPolyBodyGeoComparator::Run() {
  _minimum = _maximum = _average = 0;
  _nbPoints = 0;
  if (!_first || !_second) return E_FAIL;
  const HRESULT there = RunPass(*_first, *_second);
  if (FAILED(there)) return E_FAIL;
  const HRESULT back = RunPass(*_second, *_first);
  if (FAILED(back)) return E_FAIL;
  const bool areEqual =
      there == S_OK && back == S_OK && Poly::GetNbFacets(*_first) == Poly::GetNbFacets(*_second);
  return areEqual ? S_OK : S_FALSE;
}

HRESULT QORPolyBodyGeoComparator::RunPass(QORPolyBody& measured, QORPolyBody& reference) {
  const auto tree = QORPolyBodyBVHTreeBuilder().Run(&reference);
  if (!tree) return E_FAIL;
  zul::SharedPtr<QORPolyDeviationMap> map;
  const HRESULT onVertices = RunDeviation(GetVertices(measured), *tree, true, map);
  if (FAILED(onVertices)) return onVertices;
  if (const HRESULT result = WriteLayers(measured, *map); FAILED(result)) return result;
  if (_mode != OnVerticesAndCentroids) return onVertices;
  const HRESULT onCentroids = RunDeviation(GetCentroids(measured), *tree, false, map);
  return onCentroids == S_OK ? onVertices : onCentroids;
}

HRESULT QORPolyBodyGeoComparator::RunDeviation(std::span<const QORMathPoint> points, QORBVHTree& reference,
                                               bool isExact, zul::SharedPtr<QORPolyDeviationMap>& map) {
  if (points.empty()) return E_FAIL;
  const QOR3DPointSetKDTree cloud(points);
  QORPolyDeviation deviation(_tolerance);
  deviation.MatchVertices(isExact);
  if (const HRESULT result = deviation.Initialize(&cloud, &reference); FAILED(result)) return result;
  const HRESULT result = deviation.Run();
  map = deviation.GetDeviationMap();
  if (result != S_OK) return result;  // nothing to compare with: they differ
  _minimum = std::min(_minimum, deviation.GetMin());
  _maximum = std::max(_maximum, deviation.GetMax());
  for (std::size_t i = 0; i < points.size(); ++i) _average += ((*map)[i] - _average) / ++_nbPoints;
  const double allowed = isExact ? 0 : _tolerance.GetLengthEpsilon();
  return deviation.GetMin() >= -allowed && deviation.GetMax() <= allowed ? S_OK : S_FALSE;
}

HRESULT QORPolyBodyGeoComparator::WriteLayers(const QORPolyBody& body, const QORPolyDeviationMap& map) const {
  if (_layerName.IsEmpty()) return S_OK;
  HRESULT result = S_OK;
  std::size_t point = 0;
  for (QORPolyBodyVertexDistanceLayerIterator walk(body); !walk.End(); walk.Next()) {
    int face, vertex;
    walk.Get(face, vertex);
    const auto layer = Poly::AddNewLayer(*body.GetFace(face)->GetSurface(), _layerName.ConvertToChar());
    result = FirstFailure(result, layer->Set(vertex, map[point++]));
  }
  return result;
}
