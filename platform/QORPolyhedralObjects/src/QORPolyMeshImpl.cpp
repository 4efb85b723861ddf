// Corners and positions stand in flat arrays, and a number keeps its meaning until `Compact`. So what is
// removed leaves a gap: a triangle with corners 0, or a mark in `_removedVertices`.
//
// `_rows` lists the triangles around each vertex. It is made when somebody first asks for neighbours, and
// edits keep it up to date from then on. A row may still name triangles that have left the vertex, so whoever
// reads one looks at the corners, too. Edits also have to take each triangle that they change out of
// `_apart`, or a later boolean would overlook where it crosses others.

#include "QORPolyMeshImpl.h"

#include <algorithm>
#include <climits>
#include <utility>

#include "BodySurgery.h"
#include "PolyLargeArray.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyCellQueries.h"
#include "QORPolyMeshVertexFacetNeighborhood.h"
#include "QORPolySubMesh.h"
#include "QORPolyVertexArrayLayer.h"
#include "SharedBar.h"
#include "SharedMerge.h"

#include "TriangleCorners.h"

using namespace Poly::Bodies;

namespace {

constexpr int MostReserved = 1 << 20;  // counts given in advance may be anything

template <class Value>
void AddNewLayer(QORPolyMeshImpl& mesh, const QORPolyClassId& id) {
  mesh.AddLayer(zul::SharedPtr<QORIPolyLayer>::Attach(new QORPolyVertexArrayLayer<Value>(id)).get());
}

/// A copy is mostly made to be edited, and then it grows a little.
template <class T>
std::vector<T> CopyWithRoom(const std::vector<T>& source) {
  // A sixteenth more: 1600 elements get room for 1700.
  constexpr std::size_t ShareOfRoom = 16;
  std::vector<T> copy;
  Poly::ReserveLarge(copy, source.size() + source.size() / ShareOfRoom, Poly::AllThreads);
  copy.insert(copy.end(), source.begin(), source.end());
  return copy;
}

/// Doubles a full array, as adding to it would, but asks for large pages.
template <class T>
void MakeRoom(std::vector<T>& array) {
  // The 1 lets an empty array grow at all: room goes from 0 to 1, 3, 7 and so on.
  if (array.size() == array.capacity()) Poly::ReserveLarge(array, 2 * array.size() + 1, Poly::CallingThread);
}

/// A part of a mesh shows its parent's layers behind its own.
std::vector<zul::SharedPtr<QORIPolyLayer>> GetAllLayers(const QORIPolyMesh& mesh) {
  const auto* const part = dynamic_cast<const QORPolySubMesh*>(&mesh);
  if (!part) return mesh.GetLayers();
  // Parts can be parts of parts, so this climbs to the outermost mesh, whose layers come first in
  // the list.
  auto layers = GetAllLayers(*part->GetParent());
  for (const auto& own : mesh.GetLayers()) layers.push_back(own);
  return layers;
}

}  // namespace

QORPolyMeshImpl* QORPolyMeshImpl::New(int /*precision*/, bool normals, bool uv) {
  auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(new QORPolyMeshImpl);
  if (normals) AddNewLayer<QORMathVector>(*mesh, Poly::LayerClass::VertexNormal);
  if (uv) AddNewLayer<QORMathPoint2D>(*mesh, Poly::LayerClass::VertexUV);
  return mesh.Detach();
}

// Keeps all numbers, gaps included, so numbers of the source are valid in the copy. The rows of
// triangles around vertices are not copied but made again on demand.
QORPolyMeshImpl* QORPolyMeshImpl::New(const QORIPolyMesh* source, bool reversed) {
  if (!source) return nullptr;
  auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(new QORPolyMeshImpl);
  if (const auto* const same = dynamic_cast<const QORPolyMeshImpl*>(source)) {
    mesh->_triangles = CopyWithRoom(same->_triangles);
    mesh->_positions = CopyWithRoom(same->_positions);
    mesh->_removedVertices = same->_removedVertices;
    mesh->_apart.CopyFrom(same->_apart);
  } else {
    mesh->_triangles.resize(source->GetMaxTriangleIndex(), {0, 0, 0});
    mesh->_positions.resize(source->GetMaxVertexIndex());
    // For other classes every number starts as a gap, with corners 0 or the mark set, and the
    // walks below fill in those that are in use.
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
  // The copy starts a history of its own: all its triangles count as initial, and with no parents
  // listed each one is its own parent.
  mesh->_nbInitialTriangles = mesh->GetMaxTriangleIndex();
  mesh->AddCopies(GetAllLayers(*source));
  // This comes after the layers have been added, as the normals have to be turned along with the
  // triangles. Swapping the zeros of a gap does no harm.
  if (reversed) {
    for (auto& corners : mesh->_triangles) std::swap(corners[1], corners[2]);
    if (const auto normals = mesh->GetVertexNormalLayer())
      for (int vertex = 1; vertex <= mesh->GetMaxVertexIndex(); ++vertex) {
        QORMathVector normal;
        normals->Get(vertex, normal);
        normals->Set(vertex, -normal);
      }
  }
  return mesh.Detach();
}

HRESULT QORPolyMeshImpl::AddVertexNormalLayer() {
  // S_FALSE still counts as success; it only says that there was nothing to add.
  if (GetVertexNormalLayer()) return S_FALSE;
  AddNewLayer<QORMathVector>(*this, Poly::LayerClass::VertexNormal);
  return S_OK;
}

// Copies without gaps and leaves the source as it is. On return `vertices` and `triangles` hold
// the old number of each new one. Unlike `Compact`, this keeps vertices that no triangle uses.
QORPolyMeshImpl* QORPolyMeshImpl::NewCompact(const QORIPolyMesh& source, std::vector<int>& vertices,
                                             std::vector<int>& triangles) {
  vertices.clear();
  triangles.clear();
  for (const int vertex : QORIPolySurfaceVertexIterator(source)) vertices.push_back(vertex);
  for (const int triangle : QORIPolyMeshTriangleIterator(source)) triangles.push_back(triangle);

  auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(new QORPolyMeshImpl);
  mesh->_positions.resize(vertices.size());
  mesh->_triangles.resize(triangles.size());
  for (std::size_t i = 0; i < vertices.size(); ++i)
    source.GetVertexPosition(vertices[i], mesh->_positions[i]);
  for (std::size_t i = 0; i < triangles.size(); ++i) {
    source.GetTriangle(triangles[i], mesh->_triangles[i].data());
    // With vertices 2 5 9 in use, the corners 5 9 2 become 2 3 1.
    for (int& corner : mesh->_triangles[i]) corner = PositionIn(vertices, corner);
  }
  mesh->_nbVertices = mesh->GetMaxVertexIndex();
  mesh->_nbTriangles = mesh->_nbInitialTriangles = mesh->GetMaxTriangleIndex();
  // A layer that gives no extract is left out.
  for (const auto& layer : GetAllLayers(source))
    if (const auto extract = layer->Extract(vertices, triangles)) mesh->AddLayer(extract.get());
  return mesh.Detach();
}

int QORPolyMeshImpl::GetParentTriangle(int triangle) const {
  // Subtracting 1 as unsigned turns 0 into a huge number, so one comparison refuses both ends of
  // the range. An entry of 0 means that no parent was set.
  const bool isKnown =
      static_cast<unsigned>(triangle) - 1u < _parentTriangles.size() && _parentTriangles[triangle - 1];
  return isKnown ? _parentTriangles[triangle - 1] : triangle;
}

HRESULT QORPolyMeshImpl::SetParentTriangle(int triangle, int parent) {
  if (_frozen || !IsTriangle(triangle)) return E_FAIL;
  if (parent < 1) return E_INVALIDARG;
  // The list reaches only as far as the highest triangle that was given a parent; the entries
  // filled in between are 0.
  if (static_cast<std::size_t>(triangle) > _parentTriangles.size()) _parentTriangles.resize(triangle);
  _parentTriangles[triangle - 1] = parent;
  return S_OK;
}

HRESULT QORPolyMeshImpl::AddVertexTextureCoordLayer() {
  if (GetVertexTextureCoordLayer()) return S_FALSE;
  AddNewLayer<QORMathPoint2D>(*this, Poly::LayerClass::VertexTextureCoord);
  return S_OK;
}

void QORPolyMeshImpl::Reserve(int nbVertices, int nbTriangles) {
  // This limits only what is set aside in advance. A larger mesh still fits and grows through
  // `MakeRoom`, and a negative count reserves nothing.
  Poly::ReserveLarge(_positions, std::clamp(nbVertices, 0, MostReserved), Poly::AllThreads);
  Poly::ReserveLarge(_triangles, std::clamp(nbTriangles, 0, MostReserved), Poly::AllThreads);
}

HRESULT QORPolyMeshImpl::Freeze() {
  // Edits such as `AddVertex` and `Compact` look at this flag and refuse with E_FAIL.
  _frozen = true;
  return S_OK;
}

// ---- edits ----

HRESULT QORPolyMeshImpl::Fill(std::vector<QORMathPoint> positions,
                              std::vector<std::array<int, 3>> triangles) {
  // Observers are not told about single vertices and triangles here, so there must be none, and no
  // vertices may exist yet.
  if (_frozen || HasObservers() || !_positions.empty()) return E_FAIL;
  const auto nbVertices = static_cast<unsigned>(positions.size());
  // For 0 and negative numbers the unsigned difference is huge, so they fail the same test as
  // numbers that are too high.
  const auto isVertex = [&](int vertex) { return static_cast<unsigned>(vertex) - 1u < nbVertices; };
  const auto isSound = [&](const std::array<int, 3>& corners) {
    const auto [a, b, c] = corners;
    return a != b && b != c && c != a && isVertex(a) && isVertex(b) && isVertex(c);
  };
  // Everything is checked before anything is taken over, so bad input leaves the mesh as it was.
  if (!std::ranges::all_of(positions, &QORMathPoint::IsFinite) || !std::ranges::all_of(triangles, isSound))
    return E_INVALIDARG;
  _positions = std::move(positions);
  _triangles = std::move(triangles);
  _nbVertices = GetMaxVertexIndex();
  _nbTriangles = GetMaxTriangleIndex();
  // Rows that were made while the mesh was empty know nothing of the new triangles.
  _rows.Drop();
  return S_OK;
}

// Leaves the checks and the telling of observers to the caller.
int QORPolyMeshImpl::NewVertex(const QORMathPoint& position) {
  MakeRoom(_positions);
  _positions.push_back(position);
  // The marks stay empty until the first removal; from then on they need one entry for each
  // position.
  if (!_removedVertices.empty()) _removedVertices.push_back(false);
  // `Peek` gives null while nobody has asked for neighbours, and then there is nothing to keep up
  // to date.
  if (auto* const rows = _rows.Peek()) rows->AddVertex();
  ++_nbVertices;
  return GetMaxVertexIndex();
}

HRESULT QORPolyMeshImpl::AddVertex(const QORMathPoint& position, int& vertex) {
  vertex = 0;
  if (_frozen) return E_FAIL;
  if (!position.IsFinite()) return E_INVALIDARG;
  // Numbers are of type int, so one more vertex would have none.
  if (_positions.size() == INT_MAX) return E_OUTOFMEMORY;
  vertex = NewVertex(position);
  // The vertex is part of the mesh by now. A failure from an observer is passed on, but takes
  // nothing back.
  return HasObservers() ? Tell([&](auto& observer) { return observer.ReactToAddVertex(vertex); }) : S_OK;
}

HRESULT QORPolyMeshImpl::CheckCorners(int a, int b, int c) const {
  // The corners must differ and exist, which also keeps 0 free as the sign of a removed triangle.
  return a != b && b != c && c != a && IsLiving(a) && IsLiving(b) && IsLiving(c) ? S_OK : E_INVALIDARG;
}

int QORPolyMeshImpl::NewTriangle(const std::array<int, 3>& corners) {
  MakeRoom(_triangles);
  _apart.Extend(static_cast<int>(_triangles.size()) + 1);
  _triangles.push_back(corners);
  ++_nbTriangles;
  const int triangle = static_cast<int>(_triangles.size());
  // The corners are in the array before the rows get to see it.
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

// Removes a triangle without telling observers and returns its corners, from which `CutTriangles`
// builds the halves.
std::array<int, 3> QORPolyMeshImpl::TakeTriangle(int triangle) {
  // The corners are cleared before the rows are updated, so that the triangle no longer counts as
  // one that holds these vertices.
  const std::array<int, 3> corners = std::exchange(_triangles[triangle - 1], {0, 0, 0});
  --_nbTriangles;
  if (auto* const rows = _rows.Peek())
    for (const int vertex : corners) rows->Remove(vertex, _triangles);
  return corners;
}

HRESULT QORPolyMeshImpl::Erase(int triangle) {
  // Observers are asked while the corners can still be read. The triangle goes even if one of them
  // fails, and the caller learns of that from the result.
  const HRESULT result = Tell([&](auto& observer) { return observer.PrepareToRemoveTriangle(triangle); });
  TakeTriangle(triangle);
  return result;
}

HRESULT QORPolyMeshImpl::RemoveTriangle(int triangle, bool) {
  return _frozen || !IsTriangle(triangle) ? E_FAIL : Erase(triangle);
}

HRESULT QORPolyMeshImpl::RemoveVertex(int vertex) {
  // A vertex that has a place in a body cannot be taken away through the mesh alone.
  if (_frozen || !IsLiving(vertex) || BodySurgery::HasPlace(*this, vertex)) return E_FAIL;
  HRESULT result = Tell([&](auto& observer) { return observer.PrepareToRemoveVertex(vertex); });
  QORRawCollint triangles;
  // The list is a copy, so erasing triangles may change the rows during the loop. It has to be
  // fetched before the vertex is marked, because a removed vertex has no neighbours to give.
  GetTriangleNeighborsOfVertex(vertex, triangles);
  for (const int triangle : triangles) result = FirstFailure(result, Erase(triangle));
  // The first removal creates the marks, all false, for the vertices that exist.
  if (_removedVertices.empty()) _removedVertices.resize(_positions.size());
  _removedVertices[vertex - 1] = true;
  --_nbVertices;
  return result;
}

HRESULT QORPolyMeshImpl::SetVertexPosition(int vertex, const QORMathPoint& position) {
  if (_frozen || !IsLiving(vertex)) return E_FAIL;
  if (!position.IsFinite()) return E_INVALIDARG;
  Move(vertex, position);
  return HasObservers()
             ? Tell([&](auto& observer) { return observer.ReactToSetVertexPosition(vertex, position); })
             : S_OK;
}

// Changes the position only; checks and observers are up to the caller.
void QORPolyMeshImpl::Move(int vertex, const QORMathPoint& position) {
  _positions[vertex - 1] = position;
  // A moved vertex changes all triangles around it, and instead of looking them up this forgets
  // the whole record.
  _apart.Clear();
}

// `corner` is the index 0 to 2 within the triangle, while `vertex` is a number in the mesh.
// Observers are not told.
void QORPolyMeshImpl::ReplaceCorner(int triangle, int corner, int vertex) {
  _apart.Remove(triangle);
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
  _apart.Remove(triangle);
  int vertex = 0, replaced = 0, changes = 0;
  auto* const rows = _rows.Peek();
  for (int i = 0; i < 3; ++i) {
    // Only vertices that leave or join the triangle matter to the rows, not those that change
    // their place in it. From 1 2 3 to 2 3 4 all three places change, but only 1 leaves and 4
    // joins.
    if (rows && !Holds(now, before[i])) rows->Remove(before[i], _triangles);
    if (rows && !Holds(before, now[i])) rows->Add(now[i], triangle, _triangles);
    if (now[i] == before[i]) continue;
    ++changes;
    vertex = now[i];
    replaced = before[i];
  }
  // Observers get a pair of vertices only if exactly one place has changed: 1 2 3 to 1 2 4 reports
  // 4 for 3. Otherwise both are 0.
  if (changes != 1) vertex = replaced = 0;
  return Tell(
      [&](auto& observer) { return observer.ReactToUpdateTriangle(triangle, triangle, vertex, replaced); });
}

HRESULT QORPolyMeshImpl::InvertTriangle(int triangle) {
  if (_frozen || !IsTriangle(triangle)) return E_FAIL;
  // The triangle keeps its three vertices, so the rows around them stay right.
  std::swap(_triangles[triangle - 1][1], _triangles[triangle - 1][2]);
  return Tell([&](auto& observer) { return observer.ReactToUpdateTriangle(triangle, triangle, 0, 0); });
}

// Replaces each triangle at the bar by two that meet at `middle`, which must already be a vertex.
// Observers are not told; the cuts are returned so that the caller can do it.
std::vector<QORPolyMeshImpl::Halves> QORPolyMeshImpl::CutTriangles(int a, int b, int middle) {
  const auto layers = GetLayers();
  QORRawCollint triangles;
  // The triangles are listed before the first cut, so the halves are not cut again.
  GetTriangleNeighborsOfBar(a, b, triangles);
  std::vector<Halves> cuts;
  for (const int triangle : triangles) {
    std::array<int, 3> atA = TakeTriangle(triangle), atB = atA;
    // Replacing one end in place keeps the turn. Cutting the bar 1 2 of triangle 1 2 3 at 7 gives
    // 1 7 3 and 7 2 3.
    std::replace(atA.begin(), atA.end(), b, middle);
    std::replace(atB.begin(), atB.end(), a, middle);
    const Halves& cut = cuts.emplace_back(Halves{triangle, NewTriangle(atA), NewTriangle(atB)});
    // The halves inherit the parent of the triangle and not its number, so repeated cuts still
    // lead back to the first one.
    for (const int half : {cut.first, cut.second}) SetParentTriangle(half, GetParentTriangle(triangle));
    for (const auto& layer : layers) layer->SplitTriangle(triangle, cut.first, cut.second);
  }
  return cuts;
}

HRESULT QORPolyMeshImpl::SplitBar(int a, int b, int& vertex) {
  vertex = 0;
  SharedBar shared;
  // A bar without triangles is not split.
  if (!shared.Find(*this, a, b) || !shared.HasTriangles()) return E_FAIL;
  const HRESULT result = shared.Split(_positions[a - 1] * 0.5 + _positions[b - 1] * 0.5, true);
  // The number is handed out even if the result reports a failure.
  vertex = shared.bars.front().middle;
  return result;
}

// Replaces the bar between two triangles by the other diagonal of the quadrangle that they form.
// All reasons to refuse are checked before the first change.
HRESULT QORPolyMeshImpl::FlipBar(int a, int b) {
  int along, against;
  // Without a second triangle the bar lies on a border and there is no quadrangle.
  if (_frozen || FAILED(GetTriangleNeighborsOfBar(a, b, along, against)) || !against) return E_FAIL;
  const auto cornerAfter = [this](int triangle, int vertex) {
    const auto& corners = _triangles[triangle - 1];
    return corners[(CornerOf(corners, vertex) + 1) % 3];
  };
  // From here on `along` runs from a to b and `against` from b to a. If no swap achieves that, the
  // two are not turned alike and the flip is refused.
  if (cornerAfter(along, a) != b) std::swap(along, against);
  if (cornerAfter(along, a) != b || cornerAfter(against, b) != a) return E_FAIL;
  const int left = cornerAfter(along, b), right = cornerAfter(against, a);
  QORRawCollint onDiagonal;
  // The new bar must not exist yet. If both triangles have the same third corner, left equals
  // right and the query itself fails, which refuses that case, too.
  if (FAILED(GetTriangleNeighborsOfBar(left, right, onDiagonal)) || !onDiagonal.IsEmpty()) return E_FAIL;
  for (const QORPolyFacePlaces* const places : BodySurgery::GetPlaces(*this)) {
    QORPolyEdge* edge;
    int atA, atB;
    // A bar on an edge of a body is part of its shape and has to stay.
    if (Poly::IsBarOnAnEdge(*places, a, b, edge, atA, atB)) return E_FAIL;
  }

  // Triangles a b left and b a right become a right left and b left right, which keeps their turn.
  // Both are changed before observers hear of either, so they never see half a flip.
  ReplaceCorner(along, CornerOf(_triangles[along - 1], b), right);
  ReplaceCorner(against, CornerOf(_triangles[against - 1], a), left);
  HRESULT result =
      Tell([&](auto& observer) { return observer.ReactToUpdateTriangle(along, along, right, b); });
  result = FirstFailure(result, Tell([&](auto& observer) {
                          return observer.ReactToUpdateTriangle(against, against, left, a);
                        }));
  return FirstFailure(result, Tell([&](auto& observer) { return observer.ReactToFlipBar(a, b); }));
}

HRESULT QORPolyMeshImpl::MergeVertices(int kept, int removed) {
  if (_frozen || kept == removed || !IsLiving(kept) || !IsLiving(removed)) return E_FAIL;
  const auto isShared = [&](const QORPolyFacePlaces* places) {
    return places->Find(kept) || places->Find(removed);
  };
  // If one of the vertices has a place on a face, other meshes may be concerned, so the merge is
  // passed on as a whole.
  if (std::ranges::any_of(BodySurgery::GetPlaces(*this), isShared))
    return SharedMerge::MergeMeshVertices(*this, kept, removed);
  const HRESULT result = Tell([&](auto& observer) { return observer.PrepareToMergeVertices(kept, removed); });
  return FirstFailure(result, MoveTriangles(kept, removed));
}

// Expects that the preparing call to observers has been made, and ends with the one that reports
// the merge.
HRESULT QORPolyMeshImpl::MoveTriangles(int kept, int removed) {
  HRESULT result = S_OK;
  QORRawCollint triangles;
  GetTriangleNeighborsOfVertex(removed, triangles);
  std::vector<int> others;
  for (const int triangle : triangles)
    if (Holds(_triangles[triangle - 1], kept))
      result = FirstFailure(result, Erase(triangle));
    else
      others.push_back(triangle);
  // By now no triangle with both vertices is left, so putting `kept` in gives three different
  // corners.
  for (const int triangle : others) {
    ReplaceCorner(triangle, CornerOf(_triangles[triangle - 1], removed), kept);
    result = FirstFailure(result, Tell([&](auto& observer) {
                            return observer.ReactToUpdateTriangle(triangle, triangle, kept, removed);
                          }));
  }
  return FirstFailure(result,
                      Tell([&](auto& observer) { return observer.ReactToMergeVertices(kept, removed); }));
}

// Closes the gaps in the numbering. Numbers held outside lose their meaning unless they are
// carried over with the two maps given to layers and observers.
HRESULT QORPolyMeshImpl::Compact() {
  // Places are stored by vertex number, so the mesh cannot be renumbered while a face has some.
  if (_frozen || !std::ranges::all_of(BodySurgery::GetPlaces(*this), &QORPolyFacePlaces::IsEmpty))
    return E_FAIL;
  // These become the maps from old to new numbers, with 0 for what is dropped.
  QORRawCollint vertices, triangles;
  vertices.Resize(GetMaxVertexIndex());
  triangles.Resize(GetMaxTriangleIndex());
  // At first an entry only marks that a triangle uses the vertex. A vertex without triangles is
  // dropped, even if it was never removed.
  for (const auto& corners : _triangles)
    if (corners[0])
      for (const int vertex : corners) vertices[vertex] = 1;
  int nbVertices = 0, nbTriangles = 0;
  std::vector<int> parents;
  for (int old = 1; old <= vertices.Size(); ++old)
    if (vertices[old]) {
      // If 1, 3 and 4 of four vertices are used, the map becomes 1 0 2 3. A new number is never
      // above the old one, so moving a position within the array overwrites nothing that is still
      // needed.
      vertices[old] = ++nbVertices;
      _positions[nbVertices - 1] = _positions[old - 1];
    }
  for (int old = 1; old <= triangles.Size(); ++old) {
    const auto [a, b, c] = _triangles[old - 1];
    if (a == 0) continue;
    // Parents have to be read under the old numbers, before the list is replaced. They are kept
    // only if there is a history to keep.
    if (_nbInitialTriangles || !_parentTriangles.empty()) parents.push_back(GetParentTriangle(old));
    triangles[old] = ++nbTriangles;
    _triangles[nbTriangles - 1] = {vertices[a], vertices[b], vertices[c]};
  }
  _positions.resize(nbVertices);
  _triangles.resize(nbTriangles);
  _removedVertices.clear();
  _parentTriangles = std::move(parents);
  // The order of the triangles does not change, so the initial ones that are left still come first
  // and only have to be counted.
  _nbInitialTriangles = static_cast<int>(std::count_if(
      triangles.begin(), triangles.begin() + _nbInitialTriangles, [](int now) { return now != 0; }));
  // The count of triangles needs no update, as removed ones were never part of it.
  _nbVertices = nbVertices;
  // The rows and the record still use the old numbers.
  _rows.Drop();
  _apart.Clear();
  // Layers follow before observers are told, so these find the values under the new numbers.
  for (const auto& layer : GetLayers()) layer->Compact(vertices, triangles);
  return Tell([&](auto& observer) { return observer.ReactToCompact(vertices, triangles); });
}

// ---- neighbourhood ----

const QORPolyTriangleRows& QORPolyMeshImpl::Rows() const {
  // The rows are built from the corners at the first request and then kept.
  return _rows.Get([this] { return QORPolyTriangleRows(_triangles, GetMaxVertexIndex()); });
}

zul::SharedPtr<QORIPolySurfaceVertexFacetNeighborhood> QORPolyMeshImpl::GetVertexFacetNeighborhood() const {
  return zul::SharedPtr<QORIPolySurfaceVertexFacetNeighborhood>::Attach(
      new QORPolyMeshVertexFacetNeighborhood(this));
}

// Fills a list of the caller's own, which stays valid while the caller edits the mesh.
HRESULT QORPolyMeshImpl::GetTriangleNeighborsOfVertex(int vertex, QORRawCollint& triangles) const {
  // The list is emptied first, so after a failure it holds nothing from an earlier call.
  triangles.RemoveAll();
  if (!IsLiving(vertex)) return E_FAIL;
  for (const int triangle : Rows().Get(vertex))
    if (Holds(_triangles[triangle - 1], vertex)) triangles.Append(triangle);
  return S_OK;
}

// Two living vertices without a common triangle give success and an empty list, which `FlipBar`
// relies on.
HRESULT QORPolyMeshImpl::GetTriangleNeighborsOfBar(int a, int b, QORRawCollint& triangles) const {
  triangles.RemoveAll();
  if (a == b || !IsLiving(a) || !IsLiving(b)) return E_FAIL;
  const std::span<const int> atA = Rows().Get(a), atB = Rows().Get(b);
  // A triangle at the bar stands in the rows of both ends, so it is enough to search the shorter
  // one.
  for (const int triangle : atA.size() < atB.size() ? atA : atB)
    if (Holds(_triangles[triangle - 1], a) && Holds(_triangles[triangle - 1], b)) triangles.Append(triangle);
  return S_OK;
}
