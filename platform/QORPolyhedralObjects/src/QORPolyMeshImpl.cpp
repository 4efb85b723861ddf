#include "QORPolyMeshImpl.h"

#include <algorithm>
#include <climits>
#include <utility>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyMeshVertexFacetNeighborhood.h"
#include "QORPolySubMesh.h"
#include "QORPolyVertexArrayLayer.h"
#include "SharedBar.h"
#include "TriangleCorners.h"

namespace {

constexpr int MostReserved = 1 << 20;  // counts given in advance may be anything

/// Whether an edge or a vertex of a body lies on the vertex.
bool HasPlace(const QORIPolyMesh& mesh, int vertex) {
  return std::ranges::any_of(SharedBar::GetPlaces(mesh),
                             [vertex](const auto* places) { return places->Find(vertex) != nullptr; });
}

template <class Value>
void AddNewLayer(QORPolyMeshImpl& mesh, const QORPolyClassId& id) {
  mesh.AddLayer(zul::SharedPtr<QORIPolyLayer>::Attach(new QORPolyVertexArrayLayer<Value>(id)).get());
}

/// A part of a mesh shows its parent's layers behind its own.
void CopyLayers(const QORIPolyMesh& source, QORPolyMeshImpl& target) {
  if (const auto* const part = dynamic_cast<const QORPolySubMesh*>(&source))
    CopyLayers(*part->GetParent(), target);
  target.AddCopies(source.GetLayers());
}

}  // namespace

QORPolyMeshImpl* QORPolyMeshImpl::New(int /*precision*/, bool normals, bool uv) {
  auto* const mesh = new QORPolyMeshImpl;
  if (normals) AddNewLayer<QORMathVector>(*mesh, Poly::LayerClass::VertexNormal);
  if (uv) AddNewLayer<QORMathPoint2D>(*mesh, Poly::LayerClass::VertexUV);
  return mesh;
}

QORPolyMeshImpl* QORPolyMeshImpl::New(const QORIPolyMesh* source, bool reversed) {
  if (!source) return nullptr;
  auto* const mesh = new QORPolyMeshImpl;
  if (const auto* const same = dynamic_cast<const QORPolyMeshImpl*>(source)) {
    mesh->_triangles = same->_triangles;
    mesh->_positions = same->_positions;
    mesh->_removedVertices = same->_removedVertices;
  } else {
    mesh->_triangles.resize(source->GetMaxTriangleIndex(), {0, 0, 0});
    mesh->_positions.resize(source->GetMaxVertexIndex());
    mesh->_removedVertices.assign(mesh->_positions.size(), true);
    for (const int vertex : QORIPolySurfaceVertexIterator(source)) {
      source->GetVertexPosition(vertex, mesh->_positions[vertex - 1]);
      mesh->_removedVertices[vertex - 1] = false;
    }
    for (const int triangle : QORIPolyMeshTriangleIterator(source))
      source->GetTriangle(triangle, mesh->_triangles[triangle - 1].data());
  }
  mesh->_nbTriangles = source->GetNbTriangles();
  mesh->_nbVertices = source->GetNbVertices();
  CopyLayers(*source, *mesh);
  if (reversed) {
    for (auto& corners : mesh->_triangles) std::swap(corners[1], corners[2]);
    if (const auto normals = mesh->GetVertexNormalLayer())
      for (int vertex = 1; vertex <= mesh->GetMaxVertexIndex(); ++vertex) {
        QORMathVector normal;
        normals->Get(vertex, normal);
        normals->Set(vertex, -normal);
      }
  }
  return mesh;
}

HRESULT QORPolyMeshImpl::AddVertexNormalLayer() {
  if (GetVertexNormalLayer()) return S_FALSE;
  AddNewLayer<QORMathVector>(*this, Poly::LayerClass::VertexNormal);
  return S_OK;
}

HRESULT QORPolyMeshImpl::AddVertexTextureCoordLayer() {
  if (GetVertexTextureCoordLayer()) return S_FALSE;
  AddNewLayer<QORMathPoint2D>(*this, Poly::LayerClass::VertexTextureCoord);
  return S_OK;
}

void QORPolyMeshImpl::Reserve(int nbVertices, int nbTriangles) {
  _positions.reserve(std::clamp(nbVertices, 0, MostReserved));
  _triangles.reserve(std::clamp(nbTriangles, 0, MostReserved));
}

HRESULT QORPolyMeshImpl::Freeze() {
  _frozen = true;
  return S_OK;
}

// ---- edits ----

int QORPolyMeshImpl::NewVertex(const QORMathPoint& position) {
  _positions.push_back(position);
  if (!_removedVertices.empty()) _removedVertices.push_back(false);
  if (auto* const rows = _rows.Peek()) rows->AddVertex();
  ++_nbVertices;
  return GetMaxVertexIndex();
}

HRESULT QORPolyMeshImpl::AddVertex(const QORMathPoint& position, int& vertex) {
  vertex = 0;
  if (_frozen) return E_FAIL;
  if (!position.IsFinite()) return E_INVALIDARG;
  if (_positions.size() == INT_MAX) return E_OUTOFMEMORY;
  vertex = NewVertex(position);
  return HasObservers() ? Tell([&](auto& observer) { return observer.ReactToAddVertex(vertex); }) : S_OK;
}

HRESULT QORPolyMeshImpl::CheckCorners(int a, int b, int c) const {
  return a != b && b != c && c != a && IsLiving(a) && IsLiving(b) && IsLiving(c) ? S_OK : E_INVALIDARG;
}

int QORPolyMeshImpl::NewTriangle(const std::array<int, 3>& corners) {
  _triangles.push_back(corners);
  ++_nbTriangles;
  const int triangle = static_cast<int>(_triangles.size());
  if (auto* const rows = _rows.Peek())
    for (const int vertex : corners) rows->Add(vertex, triangle, _triangles);
  return triangle;
}

HRESULT QORPolyMeshImpl::AddTriangle(int a, int b, int c, int& triangle) {
  triangle = 0;
  if (_frozen) return E_FAIL;
  if (const HRESULT result = CheckCorners(a, b, c); FAILED(result)) return result;
  if (_triangles.size() == INT_MAX) return E_OUTOFMEMORY;
  triangle = NewTriangle({a, b, c});
  return HasObservers() ? Tell([&](auto& observer) { return observer.ReactToAddTriangle(a, b, c, triangle); })
                        : S_OK;
}

std::array<int, 3> QORPolyMeshImpl::TakeTriangle(int triangle) {
  const std::array<int, 3> corners = std::exchange(_triangles[triangle - 1], {0, 0, 0});
  --_nbTriangles;
  if (auto* const rows = _rows.Peek())
    for (const int vertex : corners) rows->Remove(vertex, _triangles);
  return corners;
}

HRESULT QORPolyMeshImpl::Erase(int triangle) {
  const HRESULT result = Tell([&](auto& observer) { return observer.PrepareToRemoveTriangle(triangle); });
  TakeTriangle(triangle);
  return result;
}

HRESULT QORPolyMeshImpl::RemoveTriangle(int triangle, bool) {
  return _frozen || !IsTriangle(triangle) ? E_FAIL : Erase(triangle);
}

HRESULT QORPolyMeshImpl::RemoveVertex(int vertex) {
  if (_frozen || !IsLiving(vertex) || HasPlace(*this, vertex)) return E_FAIL;
  HRESULT result = Tell([&](auto& observer) { return observer.PrepareToRemoveVertex(vertex); });
  QORRawCollint triangles;
  GetTriangleNeighborsOfVertex(vertex, triangles);
  for (const int triangle : triangles) result = FirstFailure(result, Erase(triangle));
  if (_removedVertices.empty()) _removedVertices.resize(_positions.size());
  _removedVertices[vertex - 1] = true;
  --_nbVertices;
  return result;
}

HRESULT QORPolyMeshImpl::SetVertexPosition(int vertex, const QORMathPoint& position) {
  if (_frozen || !IsLiving(vertex)) return E_FAIL;
  if (!position.IsFinite()) return E_INVALIDARG;
  _positions[vertex - 1] = position;
  return HasObservers()
             ? Tell([&](auto& observer) { return observer.ReactToSetVertexPosition(vertex, position); })
             : S_OK;
}

void QORPolyMeshImpl::ReplaceCorner(int triangle, int corner, int vertex) {
  const int replaced = std::exchange(_triangles[triangle - 1][corner], vertex);
  if (auto* const rows = _rows.Peek()) {
    rows->Remove(replaced, _triangles);
    rows->Add(vertex, triangle, _triangles);
  }
}

HRESULT QORPolyMeshImpl::UpdateTriangle(int triangle, const int corners[3]) {
  if (_frozen || !IsTriangle(triangle)) return E_FAIL;
  if (const HRESULT result = CheckCorners(corners[0], corners[1], corners[2]); FAILED(result)) return result;
  const std::array<int, 3> now{corners[0], corners[1], corners[2]};
  const std::array<int, 3> before = std::exchange(_triangles[triangle - 1], now);
  int vertex = 0, replaced = 0, changes = 0;
  auto* const rows = _rows.Peek();
  for (int i = 0; i < 3; ++i) {
    if (rows && !Holds(now, before[i])) rows->Remove(before[i], _triangles);
    if (rows && !Holds(before, now[i])) rows->Add(now[i], triangle, _triangles);
    if (now[i] == before[i]) continue;
    ++changes;
    vertex = now[i];
    replaced = before[i];
  }
  if (changes != 1) vertex = replaced = 0;
  return Tell(
      [&](auto& observer) { return observer.ReactToUpdateTriangle(triangle, triangle, vertex, replaced); });
}

HRESULT QORPolyMeshImpl::InvertTriangle(int triangle) {
  if (_frozen || !IsTriangle(triangle)) return E_FAIL;
  std::swap(_triangles[triangle - 1][1], _triangles[triangle - 1][2]);
  return Tell([&](auto& observer) { return observer.ReactToUpdateTriangle(triangle, triangle, 0, 0); });
}

std::vector<QORPolyMeshImpl::Halves> QORPolyMeshImpl::CutTriangles(int a, int b, int middle) {
  for (const auto& layer : GetLayers()) layer->SplitBar(a, b, middle);
  QORRawCollint triangles;
  GetTriangleNeighborsOfBar(a, b, triangles);
  std::vector<Halves> cuts;
  for (const int triangle : triangles) {
    std::array<int, 3> atA = TakeTriangle(triangle), atB = atA;
    std::replace(atA.begin(), atA.end(), b, middle);
    std::replace(atB.begin(), atB.end(), a, middle);
    cuts.push_back({triangle, NewTriangle(atA), NewTriangle(atB)});
  }
  return cuts;
}

HRESULT QORPolyMeshImpl::SplitBar(int a, int b, int& vertex) {
  vertex = 0;
  SharedBar shared;
  if (!shared.Find(*this, a, b)) return E_FAIL;

  const QORMathPoint middle = _positions[a - 1] * 0.5 + _positions[b - 1] * 0.5;
  std::vector<std::vector<Halves>> cuts;
  for (SharedBar::InMesh& bar : shared.bars) {
    bar.middle = bar.mesh->NewVertex(middle);
    cuts.push_back(bar.mesh->CutTriangles(bar.a, bar.b, bar.middle));
  }
  shared.SplitEdges();
  vertex = shared.bars.front().middle;

  // Observers hear of it only now, when the body is whole again.
  HRESULT result = S_OK;
  const auto tell = [&result](const SharedBar::InMesh& bar, auto event, auto... numbers) {
    result =
        FirstFailure(result, bar.mesh->Tell([&](auto& observer) { return (observer.*event)(numbers...); }));
  };
  for (const SharedBar::InMesh& bar : shared.bars)
    tell(bar, &QORIPolyMeshObserver::ReactToAddVertex, bar.middle);
  for (std::size_t i = 0; i < cuts.size(); ++i) {
    const SharedBar::InMesh& bar = shared.bars[i];
    tell(bar, &QORIPolyMeshObserver::ReactToSplitBar, bar.a, bar.b, bar.middle);
    for (const Halves& cut : cuts[i])
      tell(bar, &QORIPolyMeshObserver::ReactToSplitTriangle, cut.triangle, cut.first, cut.second);
  }
  return result;
}

HRESULT QORPolyMeshImpl::MergeVertices(int kept, int removed) {
  if (_frozen || kept == removed || !IsLiving(kept) || !IsLiving(removed) || HasPlace(*this, removed))
    return E_FAIL;
  HRESULT result = Tell([&](auto& observer) { return observer.PrepareToMergeVertices(kept, removed); });
  QORRawCollint triangles;
  GetTriangleNeighborsOfVertex(removed, triangles);
  std::vector<int> others;
  for (const int triangle : triangles)
    if (Holds(_triangles[triangle - 1], kept))
      result = FirstFailure(result, Erase(triangle));
    else
      others.push_back(triangle);
  for (const int triangle : others) {
    const auto& corners = _triangles[triangle - 1];
    ReplaceCorner(triangle,
                  static_cast<int>(std::find(corners.begin(), corners.end(), removed) - corners.begin()),
                  kept);
    result = FirstFailure(result, Tell([&](auto& observer) {
                            return observer.ReactToUpdateTriangle(triangle, triangle, kept, removed);
                          }));
  }
  return FirstFailure(result,
                      Tell([&](auto& observer) { return observer.ReactToMergeVertices(kept, removed); }));
}

HRESULT QORPolyMeshImpl::Compact() {
  if (_frozen || !std::ranges::all_of(SharedBar::GetPlaces(*this), &QORPolyFacePlaces::IsEmpty))
    return E_FAIL;
  QORRawCollint vertices, triangles;
  vertices.Resize(GetMaxVertexIndex());
  triangles.Resize(GetMaxTriangleIndex());
  for (const auto& corners : _triangles)
    if (corners[0])
      for (const int vertex : corners) vertices[vertex] = 1;
  int nbVertices = 0, nbTriangles = 0;
  for (int old = 1; old <= vertices.Size(); ++old)
    if (vertices[old]) {
      vertices[old] = ++nbVertices;
      _positions[nbVertices - 1] = _positions[old - 1];
    }
  for (int old = 1; old <= triangles.Size(); ++old) {
    const auto [a, b, c] = _triangles[old - 1];
    if (a == 0) continue;
    triangles[old] = ++nbTriangles;
    _triangles[nbTriangles - 1] = {vertices[a], vertices[b], vertices[c]};
  }
  _positions.resize(nbVertices);
  _triangles.resize(nbTriangles);
  _removedVertices.clear();
  _nbVertices = nbVertices;
  _rows.Drop();
  for (const auto& layer : GetLayers()) layer->Compact(vertices, triangles);
  return Tell([&](auto& observer) { return observer.ReactToCompact(vertices, triangles); });
}

// ---- neighbourhood ----

const QORPolyTriangleRows& QORPolyMeshImpl::Rows() const {
  return _rows.Get([this] { return QORPolyTriangleRows(_triangles, GetMaxVertexIndex()); });
}

zul::SharedPtr<QORIPolySurfaceVertexFacetNeighborhood> QORPolyMeshImpl::GetVertexFacetNeighborhood() const {
  return zul::SharedPtr<QORIPolySurfaceVertexFacetNeighborhood>::Attach(
      new QORPolyMeshVertexFacetNeighborhood(this));
}

HRESULT QORPolyMeshImpl::GetTriangleNeighborsOfVertex(int vertex, QORRawCollint& triangles) const {
  triangles.RemoveAll();
  if (!IsLiving(vertex)) return E_FAIL;
  for (const int triangle : Rows().Get(vertex))
    if (Holds(_triangles[triangle - 1], vertex)) triangles.Append(triangle);
  return S_OK;
}

HRESULT QORPolyMeshImpl::GetTriangleNeighborsOfBar(int a, int b, QORRawCollint& triangles) const {
  triangles.RemoveAll();
  if (a == b || !IsLiving(a) || !IsLiving(b)) return E_FAIL;
  const std::span<const int> atA = Rows().Get(a), atB = Rows().Get(b);
  for (const int triangle : atA.size() < atB.size() ? atA : atB)
    if (Holds(_triangles[triangle - 1], a) && Holds(_triangles[triangle - 1], b)) triangles.Append(triangle);
  return S_OK;
}
