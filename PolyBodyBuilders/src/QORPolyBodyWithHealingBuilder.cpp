#include "QORPolyBodyWithHealingBuilder.h"

#include <cmath>

#include "QORIPolySurfaceVertexLine.h"
#include "QORMathBox.h"
#include "QORMathTransformation.h"
#include "QORPolyBodyBuilderCommun.h"
#include "QORPolyBodyFromDecoMeshBarsBuilder.h"
#include "QORPolyDecoMeshBarsZipper.h"
#include "QORPolyMeshImpl.h"

struct QORPolyBodyWithHealingBuilder::Impl {
  QORPolyDecoMeshBars mesh;               ///< faces and supports are positions in the lists below, from 1
  std::vector<const QORPolyFace*> faces;  ///< null where the mapping was not asked for
  std::vector<const QORPolyEdge*> edges;
  float tolerance = 0;
  bool isAuto = false, clones = false, onFace = false, withEdges = true;

  HRESULT AppendFace(const QORPolyFace& face, const QORMathTransformation* transformation,
                     std::vector<int>& vertices);
  HRESULT AppendCurve(const QORIPolyCurve& curve, const QORMathTransformation* transformation,
                      const std::vector<int>* vertices);
  double GetTolerance() const;
};

HRESULT QORPolyBodyWithHealingBuilder::Impl::AppendFace(const QORPolyFace& face,
                                                        const QORMathTransformation* transformation,
                                                        std::vector<int>& vertices) {
  zul::SharedPtr<QORIPolyMesh> surface(face.GetMesh());
  if (!surface) return E_FAIL;
  // Normals have to point out of the body.
  const auto volumes = face.GetVolumeUses();
  if (volumes.size() == 1 && volumes[0].orientation < 0)
    surface = zul::SharedPtr<QORIPolyMesh>::Attach(QORPolyMeshImpl::New(surface.get(), true));
  return mesh.Append(*surface, transformation, static_cast<int>(faces.size()), &vertices);
}

HRESULT QORPolyBodyWithHealingBuilder::Impl::AppendCurve(const QORIPolyCurve& curve,
                                                         const QORMathTransformation* transformation,
                                                         const std::vector<int>* vertices) {
  const auto* const line = vertices ? dynamic_cast<const QORIPolySurfaceVertexLine*>(&curve) : nullptr;
  int first = -1, last = -1;
  const auto addBar = [&](int vertex) {
    if (last >= 0) mesh.bars.push_back({last, vertex, static_cast<int>(edges.size())});
    last = vertex;
  };
  for (const int number : QORPolyCurveVertexIterator(curve)) {
    int vertex = line ? (*vertices)[line->GetSurfaceVertex(number)] : -1;
    if (vertex < 0) {
      QORMathPoint position;
      if (FAILED(curve.GetVertexPosition(number, position)) || !position.IsFinite()) return E_INVALIDARG;
      vertex = mesh.AddVertex(transformation ? *transformation * position : position);
    }
    addBar(vertex);
    if (first < 0) first = vertex;
  }
  if (curve.IsClosed() && first >= 0) addBar(first);
  return S_OK;
}

double QORPolyBodyWithHealingBuilder::Impl::GetTolerance() const {
  if (clones) return 0;
  if (!isAuto) return tolerance;
  QORMathBox box;
  for (const QORMathPoint& position : mesh.positions) box.AddInside(position);
  return box.GetDiagonal().z / 1024;
}

QORPolyBodyWithHealingBuilder::QORPolyBodyWithHealingBuilder() : _impl(std::make_unique<Impl>()) {}
QORPolyBodyWithHealingBuilder::~QORPolyBodyWithHealingBuilder() = default;

HRESULT QORPolyBodyWithHealingBuilder::SetTolerance(float tolerance) {
  if (!(tolerance >= 0) || std::isinf(tolerance)) return E_INVALIDARG;
  _impl->tolerance = tolerance;
  return S_OK;
}

HRESULT QORPolyBodyWithHealingBuilder::SetAutoMode(bool isAuto) {
  _impl->isAuto = isAuto;
  if (isAuto) _impl->clones = false;
  return S_OK;
}

HRESULT QORPolyBodyWithHealingBuilder::SetCloneMode(bool clones) {
  _impl->clones = clones;
  if (clones) _impl->isAuto = false;
  return S_OK;
}

HRESULT QORPolyBodyWithHealingBuilder::CreateOnFace(bool onFace) {
  _impl->onFace = onFace;
  return S_OK;
}

HRESULT QORPolyBodyWithHealingBuilder::CreatePolyEdges(bool edges) {
  _impl->withEdges = edges;
  return S_OK;
}

HRESULT QORPolyBodyWithHealingBuilder::Concatenate(const QORPolyBody& body,
                                                   const QORMathTransformation* transformation,
                                                   bool keepMapping) {
  const auto before = _impl->mesh.GetSize();
  const std::size_t nbFaces = _impl->faces.size(), nbEdges = _impl->edges.size();
  HRESULT result = S_OK;
  Poly::Map<const QORPolyFace*, int> places;
  std::vector<std::vector<int>> vertices(body.GetNbFaces());
  for (const QORPolyFace* const face : body.GetFaces()) {
    _impl->faces.push_back(keepMapping ? face : nullptr);
    const int place = static_cast<int>(places.Size());
    places.Insert(face, place);
    if (SUCCEEDED(result)) result = _impl->AppendFace(*face, transformation, vertices[place]);
  }
  for (const QORPolyEdge* const edge : body.GetEdges()) {
    _impl->edges.push_back(keepMapping ? edge : nullptr);
    for (const QORPolyEdge::Use& use : edge->GetUses())
      if (SUCCEEDED(result))
        result = _impl->AppendCurve(*use.curve, transformation,
                                    use.face ? &vertices[*places.Find(use.face)] : nullptr);
  }
  if (FAILED(result)) {
    _impl->mesh.ShrinkTo(before);
    _impl->faces.resize(nbFaces);
    _impl->edges.resize(nbEdges);
  }
  return result;
}

HRESULT QORPolyBodyWithHealingBuilder::BuildPolyBody(zul::SharedPtr<QORPolyBody>& body,
                                                     QORMapOfPtrToPtr* origins) const {
  using namespace QORPolyBodyBuilderCommun;
  body.Reset();
  QORPolyDecoMeshBars mesh = _impl->mesh;
  if (!_impl->clones)
    for (auto& bar : mesh.bars) bar.support = 0;

  JoinSamePositions(mesh);
  int nbLeftOut = RemoveCollapsedTriangles(mesh);
  nbLeftOut += MergeIdenticalTriangles(mesh);
  MergeIdenticalVertices(mesh);
  const std::vector<int> previous = FlagConnectedFaces(mesh);
  if (const double tolerance = _impl->GetTolerance(); tolerance > 0)
    if (const HRESULT result = QORPolyDecoMeshBarsZipper(mesh, tolerance).Close(nbLeftOut); FAILED(result))
      return result;
  RemoveRedundantBars(mesh);
  if (_impl->onFace)
    for (auto& triangle : mesh.triangles) triangle.face = 1;

  QORMapOfPtrToInt numbers;
  const bool withEdges = _impl->withEdges && !_impl->onFace;
  const HRESULT result = QORPolyBodyFromDecoMeshBarsBuilder::Convert(mesh, withEdges, body, &numbers);
  if (FAILED(result)) return result;
  if (origins && !_impl->onFace) {
    const auto add = [&](const QORPolyCell* cell, const QORPolyCell* origin) {
      if (origin) origins->Insert(cell, const_cast<QORPolyCell*>(origin));
    };
    for (const QORPolyFace* const face : body->GetFaces())
      add(face, _impl->faces[previous[*numbers.Find(face)] - 1]);
    for (const QORPolyEdge* const edge : body->GetEdges())
      if (const int support = *numbers.Find(edge)) add(edge, _impl->edges[support - 1]);
  }
  return nbLeftOut ? S_FALSE : S_OK;
}

HRESULT QORPolyBodyWithHealingBuilder::BuildMonoFacePolyBody(zul::SharedPtr<QORPolyBody>& body) const {
  using namespace QORPolyBodyBuilderCommun;
  QORPolyDecoMeshBars mesh = _impl->mesh;
  JoinSamePositions(mesh);
  const int nbLeftOut = RemoveCollapsedTriangles(mesh);
  for (auto& triangle : mesh.triangles) triangle.face = 1;
  const HRESULT result = QORPolyBodyFromDecoMeshBarsBuilder::Convert(mesh, false, body);
  return FAILED(result) ? result : nbLeftOut ? S_FALSE : S_OK;
}
