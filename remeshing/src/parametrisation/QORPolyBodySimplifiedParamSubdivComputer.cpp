// Four bodies take part. The *source* has been simplified and is to be subdivided, which happens on its
// *copy*. A mapping leads from the source to the *target*, the body before it was simplified, and the
// *evaluation* body has the triangles of the target in the shape that is wanted.
//
// The subdivision puts the vertex x between a and b, at the share t of the way. Its place on the source
// follows from those of a and b, as up to three vertices with weights. The mapping carries the place on, and
// the evaluation body has the position there. For a vertex on an edge, the place that is carried on is a bar
// of the edge, and t.

#include "QORPolyBodySimplifiedParamSubdivComputer.h"

#include <algorithm>

#include "PolyRemeshingGeometry.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyBodyCopierIndicesObserver.h"
#include "QORPolyCellQueries.h"

using namespace Poly::Remeshing;
using SubdivComputer = QORPolyBodySimplifiedParamSubdivComputer;

zul::SharedPtr<SubdivComputer> SubdivComputer::Create(const QORIPolyBodiesPositionMapping* mapping,
                                                      const QORPolyBody* evaluation,
                                                      zul::SharedPtr<QORPolyBody>& copy,
                                                      QORMapOfPtrToPtr& origins) {
  copy = nullptr;
  if (!mapping || !mapping->GetSourcePolyBody() || !evaluation) return nullptr;
  auto numbers = std::make_unique<QORPolyBodyCopierIndicesObserver>();
  copy = QORPolyBodyCopier(QORPolyBodyCopier::Editable)
             .DoCopy(*mapping->GetSourcePolyBody(), nullptr, numbers.get());
  if (!copy) return nullptr;
  origins.RemoveAll();
  const auto& cells = numbers->GetCellMap();
  for (unsigned k = 0; k < cells.Size(); ++k)
    origins.Insert(cells.GetValue(k), const_cast<QORPolyCell*>(cells.GetKey(k)));
  return zul::MakeShared<SubdivComputer>(copy.get(), evaluation, std::move(numbers), mapping);
}

SubdivComputer::QORPolyBodySimplifiedParamSubdivComputer(
    const QORPolyBody* copy, const QORPolyBody* evaluation,
    std::unique_ptr<QORPolyBodyCopierIndicesObserver> numbers, const QORIPolyBodiesPositionMapping* mapping)
    : _copy(copy),
      _evaluation(evaluation),
      _numbers(std::move(numbers)),
      _mapping(mapping),
      _status(InitPolyBodyCellMapping()) {}

SubdivComputer::~QORPolyBodySimplifiedParamSubdivComputer() = default;

HRESULT SubdivComputer::InitPolyBodyCellMapping() {
  const QORPolyBody* const source = _mapping ? _mapping->GetSourcePolyBody() : nullptr;
  if (!source || !_numbers || !_evaluation || _evaluation->GetNbFaces() != source->GetNbFaces() ||
      _evaluation->GetNbEdges() != source->GetNbEdges())
    return E_FAIL;
  const auto enter = [&](const QORPolyCell* cell) {
    QORPolyCell* copy = nullptr;
    return _numbers->GetCellMap().Locate(cell, copy) && _positions.Insert(copy, cell->GetIndex()) == S_OK;
  };
  if (!std::ranges::all_of(source->GetFaces(), enter) || !std::ranges::all_of(source->GetEdges(), enter))
    return E_FAIL;

  for (const QORPolyEdge* const edge : source->GetEdges()) {
    Edge& own = _edges.emplace_back();
    const QORIPolyCurve *const coarse = Poly::GetCurve(edge), *const fine = Poly::GetCurve(
                                                                  _evaluation->GetEdge(edge->GetIndex()));
    const QORMapOfIntToInt* const inCopy = _numbers->GetEdgeVertexIndicesMap(edge);
    if (!coarse || !fine || !inCopy) continue;
    int bar = 0;
    for (const int vertex : QORPolyCurveVertexIterator(*coarse))
      if (int number = 0; ++bar, inCopy->Locate(vertex, number)) own.bars.Insert(number, bar);
    for (const int vertex : QORPolyCurveVertexIterator(*fine))
      fine->GetVertexPosition(vertex, own.points.emplace_back());
    if (fine->IsClosed() && !own.points.empty()) own.points.push_back(own.points.front());
  }
  return S_OK;
}

void SubdivComputer::BeginFaceSubdivision(const QORPolyFace* face) {
  _places.clear();
  const bool isKnown = SUCCEEDED(_status) && _positions.Locate(face, _face);
  const QORMapOfIntToInt* const inCopy =
      isKnown ? _numbers->GetFaceVertexIndicesMap(_mapping->GetSourcePolyBody()->GetFace(_face)) : nullptr;
  if (!inCopy) {
    _status = E_FAIL;
    return;
  }
  _places.resize(face->GetMesh()->GetMaxVertexIndex() + 1);
  for (unsigned k = 0; k < inCopy->Size(); ++k)
    _places.at(inCopy->GetValue(k)) = QORPolyMeshPointDef(inCopy->GetKey(k));
}

void SubdivComputer::EndFaceSubdivision(const QORPolyFace*) {
  if (std::exchange(_face, 0) == 0) _status = E_FAIL;
  _places.clear();
}

/// Finds the place of x on the source from those of a and b, which lie in one of its triangles.
HRESULT SubdivComputer::AddSubdivVertex(int a, int x, int b, double t) {
  if (std::min({a, x, b}) < 1) return E_FAIL;
  _places.resize(std::max<std::size_t>(_places.size(), std::max({a, x, b}) + 1));
  if (_places[x].GetType() != QORPolyMeshPointDef::None) return S_OK;
  QORPolyMeshPointDef place;
  for (const auto& [end, share] : {std::pair(_places[a], 1 - t), std::pair(_places[b], t)}) {
    if (end.GetType() == QORPolyMeshPointDef::None) return E_FAIL;
    for (int k = 0; k < end.GetType(); ++k) {
      int slot = 0;
      while (slot < 3 && place.vertices[slot] != 0 && place.vertices[slot] != end.vertices[k]) ++slot;
      if (slot == 3) return E_FAIL;
      place.vertices[slot] = end.vertices[k];
      place.weights[slot] += share * end.weights[k];
    }
  }
  _places[x] = place;
  return S_OK;
}

/// Names the place by the first triangle of the source that has all its vertices.
HRESULT SubdivComputer::GetSimplPointInfo(const QORPolyMeshPointDef& place,
                                          QORIPolyBodiesPositionMapping::PolyMeshPoint& point) const {
  const QORIPolyMesh& mesh = *_mapping->GetSourcePolyBody()->GetFace(_face)->GetMesh();
  QORRawCollint triangles;
  mesh.GetTriangleNeighborsOfBar(place.vertices[0], place.vertices[1], triangles);
  for (const int triangle : triangles) {
    const Triple v = VerticesOf(mesh, triangle);
    if (place.vertices[2] != 0 && std::ranges::count(v, place.vertices[2]) == 0) continue;
    double weights[3] = {};
    for (int k = 0; k < place.GetType(); ++k)
      weights[std::ranges::find(v, place.vertices[k]) - v.begin()] = place.weights[k];
    point = {_face, triangle, weights};
    return S_OK;
  }
  return E_FAIL;
}

HRESULT SubdivComputer::ComputePosition(int a, int x, int b, double t, const QORPolyFace* face,
                                        QORIPolySurfaceVertexPositionLayer& layer) {
  if (FAILED(_status)) return _status;
  if (!_positions.Contains(face)) return S_OK;
  QORIPolyBodiesPositionMapping::PolyMeshPoint point, mapped;
  if (FAILED(AddSubdivVertex(a, x, b, t)) || FAILED(GetSimplPointInfo(_places[x], point))) return E_FAIL;
  if (const HRESULT result = _mapping->MapMeshPoint(point, _mapping->GetSourcePolyBody(), mapped);
      FAILED(result))
    return result;
  const QORIPolyMesh* const mesh = _evaluation->GetFace(_face)->GetMesh();
  if (!mesh || !mesh->IsTriangle(mapped.triangle)) return E_FAIL;
  return layer.Set(x, Combine(CornersOf(*mesh, mapped.triangle),
                              {mapped.weights[0], mapped.weights[1], mapped.weights[2]}));
}

HRESULT SubdivComputer::ComputePosition(int curveA, int /*curveX*/, int /*curveB*/, int a, int x, int b,
                                        double t, const QORPolyEdge* edge, const QORPolyFace* face,
                                        QORIPolySurfaceVertexPositionLayer& layer) {
  if (FAILED(_status)) return _status;
  QORIPolyBodiesPositionMapping::PolyEdgePoint point(0, 0, t), mapped;
  if (!_positions.Contains(face) || !_positions.Locate(edge, point.edge)) return S_OK;
  const Edge& own = _edges[point.edge - 1];
  if (FAILED(AddSubdivVertex(a, x, b, t)) || !own.bars.Locate(curveA, point.bar)) return E_FAIL;
  if (const HRESULT result = _mapping->MapEdgePoint(point, _mapping->GetSourcePolyBody(), mapped);
      FAILED(result))
    return result;
  if (mapped.bar < 1 || mapped.bar >= std::ssize(own.points)) return E_FAIL;
  const QORMathPoint& start = own.points[mapped.bar - 1];
  return layer.Set(x, start + (own.points[mapped.bar] - start) * mapped.parameter);
}
