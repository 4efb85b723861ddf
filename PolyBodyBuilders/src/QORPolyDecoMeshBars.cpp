/*
 * Keeps a mesh together with what is known about it by number: bars, face numbers, supports,
 * values per vertex and face, and vertex types. Edits go through this class so that these follow
 * the mesh when vertices merge or bars split. Where a face has different values on two sides of a
 * seam, the mesh has one vertex, and the number of another vertex stands for the further side;
 * GetVertexOfSide answers which number holds the values for a triangle. Nothing works before one
 * of the Init methods has made the parts.
 */
#include "QORPolyDecoMeshBars.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <map>
#include <vector>

#include "PolyIdenticalVertices.h"
#include "PolyMeshArrays.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyDecoMeshObserver.h"
#include "QORPolyMeshImpl.h"

namespace {

/// The numbers of a value in single precision.
template <class Value>
auto WordsOf(const Value& value) {
  // One word per double, so Value must consist of doubles only: a value of three doubles gives 3
  // words. Values that differ only beyond single precision count as equal.
  std::array<std::uint32_t, sizeof(Value) / sizeof(double)> words;
  for (std::size_t i = 0; i < words.size(); ++i)
    words[i] = Poly::Builders::PolyIdenticalVertices::WordOf(value[i]);
  return words;
}

/// All that goes by the numbers of the mesh.
struct Decorations {
  QORPolyBars bars;
  QORPolySupportLayer faces, supports;
  QORPolyMeshVertexNNormalsLayer normals;
  QORPolyMeshVertexNTexCoordsLayer textures;
  QORPolyMeshVertexNUVsLayer uvs;
  QORMapOfIntToInt types;
  /// What `GetVertexOfSide` answers, by vertex and triangle, where it is another vertex.
  QORMapOfIntIntToInt vertexOfSide;
  /// The vertices that stand for further sides of seams, by `DescribeSide`.
  std::map<std::vector<std::uint32_t>, int> sides;

  template <class Act>
  void ForEachFaceLayer(Act act) {
    act(normals), act(textures), act(uvs);
  }
  /// What `removed` has for the face goes over to `kept`.
  void PassValues(int kept, int removed, int face) {
    ForEachFaceLayer([&](auto& layer) {
      if (layer.Find(removed, face)) layer.Set(kept, face, layer.Get(removed, face));
    });
  }
  int GetVertexOfSide(int vertex, int triangle) const {
    const int* const found = vertexOfSide.IsEmpty() ? nullptr : vertexOfSide.Find({vertex, triangle});
    return found ? *found : vertex;
  }
  /// Whether some layer has different values for the face at the two vertices.
  bool IsSeamBetween(int one, int other, int face) {
    bool isSeam = false;
    ForEachFaceLayer([&](const auto& layer) {
      const auto *const ofOne = layer.Find(one, face), *const ofOther = layer.Find(other, face);
      // One layer with different values is enough for a seam. A value missing at either vertex is
      // no difference.
      isSeam |= ofOne && ofOther && WordsOf(*ofOne) != WordsOf(*ofOther);
    });
    return isSeam;
  }
  /// Returns the vertex of the mesh, the face, and what the layers have for it at the vertex of a side. A
  /// cone's tip can have thousands of sides, so they are looked up by this.
  std::vector<std::uint32_t> DescribeSide(int vertex, int side, int face) {
    std::vector<std::uint32_t> words{static_cast<std::uint32_t>(vertex), static_cast<std::uint32_t>(face)};
    ForEachFaceLayer([&](const auto& layer) {
      const auto* const value = layer.Find(side, face);
      // This word tells a missing value from one that is there, so the layers cannot be confused.
      // Vertex 5 and face 2 with just a UV pair give 5, 2, 0, 0, 1 and then the words of the pair.
      words.push_back(value != nullptr);
      if (value)
        for (const std::uint32_t word : WordsOf(*value)) words.push_back(word);
    });
    return words;
  }
  /// The triangle's corner `removed` becomes `kept`, on the side where the face has the values of `removed`.
  void PassCorner(int kept, int removed, int triangle) {
    // The corner may already stand for a further side, so its values are looked up at that vertex
    // and not at removed.
    const int face = faces.Get(triangle), own = GetVertexOfSide(removed, triangle);
    // Without a seam the values go to kept. With one, the first vertex that had the same values
    // serves for all. Say 9 merges into 4 with another UV: the triangle's entry for 4 becomes 9.
    // If 12 follows with the values of 9, its triangle is given 9 too, not 12.
    const int side = IsSeamBetween(kept, own, face)
                         ? sides.try_emplace(DescribeSide(kept, own, face), own).first->second
                         : kept;
    if (side != own) PassValues(side, own, face);
    // Only exceptions are stored, as GetVertexOfSide falls back to the vertex itself.
    if (side != kept) vertexOfSide.Update({kept, triangle}, side);
  }
  void PassBarsAndType(int kept, int removed) {
    if (bars.GetMaxBarIndex()) bars.MergeVertices(kept, removed);
    int type = 0;
    if (!types.Locate(removed, type)) return;
    // Only the PolyVertex type is handed on. Any other type goes with the removed vertex, and kept
    // stays as it was.
    if (type == QORPolyDecoMeshBars::PolyVertex) types.Update(kept, type);
    types.Remove(removed);
  }
};

template <class Value>
Value Blend(const Value& a, const Value& b, double t) {
  // A t of 0 gives a and 1 gives b: from 2 to 6 with t = 0.25 the result is 3.
  return a + (b - a) * t;
}

template <class Value>
HRESULT BlendInLayer(QORIPolyVertexLayer<Value>* layer, int a, int b, double t, int vertex) {
  // A mesh need not have every layer, so a missing one counts as success and the split goes on.
  if (!layer) return S_OK;
  Value atA, atB;
  layer->Get(a, atA), layer->Get(b, atB);
  return layer->Set(vertex, Blend(atA, atB, t));
}

}  // namespace

// The mesh with its observer, on top of the decorations. The decorations are a base of their own
// so that InitAsCopyOf can assign them alone, while mesh and observer stay those of the new owner.
struct QORPolyDecoMeshBars::Parts : Decorations {
  Parts(QORPolyDecoMeshBars* owner, zul::SharedPtr<QORIPolyMesh> decorated)
      : mesh(std::move(decorated)),
        ownNormals(mesh->GetVertexNormalLayer()),
        ownTextures(mesh->GetVertexTextureCoordLayer()),
        ownUVs(mesh->GetVertexUVLayer()),
        observer(owner) {
    mesh->RegisterObserver(&observer);
  }
  // The mesh is shared and may outlive these parts, so it must not keep a pointer to their
  // observer.
  ~Parts() { mesh->UnregisterObserver(&observer); }

  // Declared ahead of the layers because the constructor reads them from it. They are fetched
  // once, so a layer added to the mesh later is not seen here.
  zul::SharedPtr<QORIPolyMesh> mesh;
  zul::SharedPtr<QORIPolySurfaceVertexNormalLayer> ownNormals;
  zul::SharedPtr<QORIPolySurfaceVertexTextureCoordLayer> ownTextures;
  zul::SharedPtr<QORIPolySurfaceVertexUVLayer> ownUVs;
  QORPolyDecoMeshObserver observer;
};

QORPolyDecoMeshBars::QORPolyDecoMeshBars() = default;
QORPolyDecoMeshBars::~QORPolyDecoMeshBars() = default;

HRESULT QORPolyDecoMeshBars::Init() {
  const auto mesh =
      zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(Poly::DoublePrecision, true, true));
  // Has to come before InitPrivate, which takes hold of the layers the mesh has at that moment.
  mesh->AddVertexTextureCoordLayer();
  InitPrivate(mesh);
  return S_OK;
}

// Decorates the given mesh itself, not a copy, so edits made here change the caller's mesh.
HRESULT QORPolyDecoMeshBars::Init(QORIPolyMesh* mesh) {
  if (!mesh) return E_FAIL;
  InitPrivate(mesh);
  return S_OK;
}

HRESULT QORPolyDecoMeshBars::InitAsCopyOf(const QORPolyDecoMeshBars& other) {
  // Copying from itself is refused, since InitPrivate would replace the parts before their
  // decorations could be read.
  if (!other._parts || &other == this) return E_FAIL;
  InitPrivate(zul::SharedPtr<QORIPolyMesh>::Attach(QORPolyMeshImpl::New(other.GetPolyMesh())));
  // The decorations go by number, which relies on the copied mesh having the same vertex and
  // triangle numbers.
  static_cast<Decorations&>(*_parts) = *other._parts;
  _wires = other._wires;
  return S_OK;
}

void QORPolyDecoMeshBars::InitPrivate(zul::SharedPtr<QORIPolyMesh> mesh) {
  // Whatever was decorated before is dropped, along with its observer.
  _parts = std::make_unique<Parts>(this, std::move(mesh));
}

void QORPolyDecoMeshBars::Clear() { _parts.reset(); }

// ---- its parts ----

QORIPolyMesh* QORPolyDecoMeshBars::GetPolyMesh() const { return _parts ? _parts->mesh.get() : nullptr; }
QORPolyBars* QORPolyDecoMeshBars::GetPolyBars() const { return _parts ? &_parts->bars : nullptr; }
QORPolySurfaceFacetSupportLayer* QORPolyDecoMeshBars::GetFacetSupportLayer() const {
  return _parts ? &_parts->faces : nullptr;
}
QORPolyBarsBarSupportLayer* QORPolyDecoMeshBars::GetBarSupportLayer() const {
  return _parts ? &_parts->supports : nullptr;
}
QORPolyMeshVertexNNormalsLayer* QORPolyDecoMeshBars::GetNNormalsLayer() const {
  return _parts ? &_parts->normals : nullptr;
}
QORPolyMeshVertexNTexCoordsLayer* QORPolyDecoMeshBars::GetNTexCoordsLayer() const {
  return _parts ? &_parts->textures : nullptr;
}
QORPolyMeshVertexNUVsLayer* QORPolyDecoMeshBars::GetNUVsLayer() const {
  return _parts ? &_parts->uvs : nullptr;
}
QORIPolySurfaceVertexNormalLayer* QORPolyDecoMeshBars::GetNormalLayer() const {
  return _parts ? _parts->ownNormals.get() : nullptr;
}
QORIPolySurfaceVertexTextureCoordLayer* QORPolyDecoMeshBars::GetTexCoordLayer() const {
  return _parts ? _parts->ownTextures.get() : nullptr;
}
QORIPolySurfaceVertexUVLayer* QORPolyDecoMeshBars::GetUVLayer() const {
  return _parts ? _parts->ownUVs.get() : nullptr;
}

// ---- filling ----

HRESULT QORPolyDecoMeshBars::AddVertex(const QORMathPoint& position, int& vertex) {
  vertex = 0;
  return _parts ? _parts->mesh->AddVertex(position, vertex) : E_FAIL;
}

HRESULT QORPolyDecoMeshBars::AddBar(int first, int second, int& bar, int support) {
  bar = 0;
  // Both ends must be vertices of the mesh, so a bar cannot refer to a number that is not there.
  if (!_parts || !_parts->mesh->IsVertex(first) || !_parts->mesh->IsVertex(second) ||
      FAILED(_parts->bars.AddBar(first, second, bar)))
    return E_FAIL;
  return _parts->supports.Set(bar, support);
}

HRESULT QORPolyDecoMeshBars::AddTriangle(int a, int b, int c, int& triangle, int face) {
  triangle = 0;
  // The face is checked before the mesh is touched. Face 0 is accepted and stands for no face, as
  // GetBarFace reads it.
  if (!_parts || face < 0 || FAILED(_parts->mesh->AddTriangle(a, b, c, triangle))) return E_FAIL;
  return _parts->faces.Set(triangle, face);
}

HRESULT QORPolyDecoMeshBars::SetVertexNormal(int vertex, const QORMathVector& normal, int face) {
  return _parts && _parts->mesh->IsVertex(vertex) ? _parts->normals.Set(vertex, face, normal) : E_FAIL;
}

HRESULT QORPolyDecoMeshBars::SetVertexUV(int vertex, const QORMathPoint2D& pair, int face) {
  return _parts && _parts->mesh->IsVertex(vertex) ? _parts->uvs.Set(vertex, face, pair) : E_FAIL;
}

HRESULT QORPolyDecoMeshBars::SetVertexType(int vertex, int type) {
  return _parts ? _parts->types.Update(vertex, type) : E_FAIL;
}

// ---- questions ----

int QORPolyDecoMeshBars::GetVertexType(int vertex) const {
  // Vertices without an entry are ordinary, so only the others need one.
  int type = OrdinaryVertex;
  if (_parts) _parts->types.Locate(vertex, type);
  return type;
}

HRESULT QORPolyDecoMeshBars::GetVertexFaces(int vertex, QORRawCollint& faces) const {
  faces.RemoveAll();
  if (!_parts || FAILED(_parts->mesh->GetTriangleNeighborsOfVertex(vertex, faces))) return E_FAIL;
  // The triangles are replaced in place by their faces, then sorted so that equal ones lie side by
  // side for unique. Triangles with faces 2, 1, 2 give 1, 2.
  for (int& entry : faces) entry = _parts->faces.Get(entry);
  std::sort(faces.begin(), faces.end());
  faces.Resize(static_cast<int>(std::unique(faces.begin(), faces.end()) - faces.begin()));
  return S_OK;
}

int QORPolyDecoMeshBars::GetNbVertexFaces(int vertex) const {
  QORRawCollint faces;
  GetVertexFaces(vertex, faces);
  return faces.Size();
}

int QORPolyDecoMeshBars::GetVertexFace(int vertex) const {
  QORRawCollint faces;
  GetVertexFaces(vertex, faces);
  // Returns 0 both for a vertex without triangles and for one where several faces meet.
  return faces.Size() == 1 ? faces[1] : 0;
}

int QORPolyDecoMeshBars::GetBarFace(int bar) const {
  int a, b, first, second;
  if (!_parts || FAILED(_parts->bars.GetBar(bar, a, b)) ||
      FAILED(_parts->mesh->GetTriangleNeighborsOfBar(a, b, first, second)))
    return 0;
  const int one = _parts->faces.Get(first), other = _parts->faces.Get(second);
  // A bar belongs to a face if no other face touches it. The pairs (3, 0), (0, 3) and (3, 3) give
  // 3, while (3, 5) gives 0 because the bar separates two faces.
  return !one ? other : !other || one == other ? one : 0;
}

int QORPolyDecoMeshBars::GetVertexOfSide(int vertex, int triangle) const {
  return _parts ? _parts->GetVertexOfSide(vertex, triangle) : 0;
}

HRESULT QORPolyDecoMeshBars::GetMaxKeyForTriangles(int& face) const {
  face = 0;
  if (!_parts) return E_FAIL;
  for (const int triangle : QORIPolyMeshTriangleIterator(*_parts->mesh))
    face = std::max(face, _parts->faces.Get(triangle));
  return S_OK;
}

HRESULT QORPolyDecoMeshBars::GetCopyOfFacetSupportLayer(QORPolySurfaceFacetSupportLayer& copy) const {
  if (!_parts) return E_FAIL;
  for (const int triangle : QORIPolyMeshTriangleIterator(*_parts->mesh))
    copy.Set(triangle, _parts->faces.Get(triangle));
  return S_OK;
}

// ---- edits ----

HRESULT QORPolyDecoMeshBars::MergeVertices(int kept, int removed) {
  // Read before the merge, because afterwards these triangles no longer belong to removed.
  QORRawCollint triangles;
  if (!_parts || FAILED(_parts->mesh->GetTriangleNeighborsOfVertex(removed, triangles))) return E_FAIL;
  if (const HRESULT result = _parts->mesh->MergeVertices(kept, removed); FAILED(result)) return result;
  for (const int triangle : triangles) _parts->PassCorner(kept, removed, triangle);
  _parts->PassBarsAndType(kept, removed);
  return _parts->mesh->RemoveVertex(removed);
}

HRESULT QORPolyDecoMeshBars::MergeVertices(std::span<const int> kept) {
  if (!_parts) return E_FAIL;
  QORIPolyMesh& mesh = *_parts->mesh;
  // Entry v names the vertex that v becomes, with entry 0 unused, so the size is the highest
  // vertex number plus one.
  if (std::ssize(kept) != mesh.GetMaxVertexIndex() + 1) return E_INVALIDARG;
  std::vector<int> removed;
  for (int vertex = 1; vertex < std::ssize(kept); ++vertex) {
    if (kept[vertex] == vertex || !mesh.IsVertex(vertex)) continue;
    // Targets must stay themselves, so chains are refused: 3 to 2 with 2 to 1 fails, and 3 has to
    // name 1 directly. All entries are checked before the mesh changes.
    if (!mesh.IsVertex(kept[vertex]) || kept[kept[vertex]] != kept[vertex]) return E_INVALIDARG;
    removed.push_back(vertex);
  }
  if (removed.empty()) return S_OK;

  // One pass over the triangles handles all merges together, so no triangle is rewritten once per
  // merged corner.
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    std::array<int, 3> before;
    mesh.GetTriangle(triangle, before.data());
    const std::array<int, 3> now{kept[before[0]], kept[before[1]], kept[before[2]]};
    if (now == before) continue;
    // A triangle with two equal corners has no area left: (1, 2, 3) becomes (1, 2, 2) when 3 goes
    // into 2, and is removed.
    const bool vanishes = now[0] == now[1] || now[1] == now[2] || now[2] == now[0];
    const HRESULT result =
        vanishes ? mesh.RemoveTriangle(triangle) : mesh.UpdateTriangle(triangle, now.data());
    if (FAILED(result)) return result;
    for (int i = 0; i < 3; ++i)
      if (now[i] != before[i]) _parts->PassCorner(now[i], before[i], triangle);
  }
  // Only now has every triangle let go of these vertices, so they can be removed.
  for (const int vertex : removed) {
    if (const HRESULT result = mesh.RemoveVertex(vertex); FAILED(result)) return result;
    _parts->PassBarsAndType(kept[vertex], vertex);
  }
  return S_OK;
}

HRESULT QORPolyDecoMeshBars::SplitBar(int a, int b, double t, int& vertex) {
  vertex = 0;
  if (!_parts) return E_FAIL;
  QORIPolyMesh& mesh = *_parts->mesh;
  const QORMathPoint position = Blend(Poly::PositionOf(mesh, a), Poly::PositionOf(mesh, b), t);
  // Checked before the split, so an overflow or a bad t leaves the mesh as it was.
  if (!position.IsFinite()) return E_INVALIDARG;
  HRESULT result = mesh.SplitBar(a, b, vertex);
  if (SUCCEEDED(result)) result = mesh.SetVertexPosition(vertex, position);
  if (SUCCEEDED(result)) result = BlendInLayer(GetNormalLayer(), a, b, t, vertex);
  if (SUCCEEDED(result)) result = BlendInLayer(GetTexCoordLayer(), a, b, t, vertex);
  if (SUCCEEDED(result)) result = BlendInLayer(GetUVLayer(), a, b, t, vertex);
  if (FAILED(result)) return result;

  QORRawCollint halves;
  mesh.GetTriangleNeighborsOfVertex(vertex, halves);
  Poly::Map<int, std::pair<int, int>> sides;  // by face: the ends whose blend the new vertex has itself
  for (const int half : halves) {
    // The halves need their face number and sides by now; PassToHalves is what sets them.
    const int face = _parts->faces.Get(half);
    // These are the vertices that hold the values on this half's side of a seam, which need not be
    // a and b themselves.
    const std::pair ends(GetVertexOfSide(a, half), GetVertexOfSide(b, half));
    int blended = vertex;
    // The other side of a seam has a vertex of its own for a moment, which goes into the new one.
    if (sides.Insert(face, ends) == S_FALSE && *sides.Find(face) != ends) mesh.AddVertex(position, blended);
    // A layer gets a value only if both ends have one for the face, since half a blend would be
    // made up.
    _parts->ForEachFaceLayer([&](auto& layer) {
      if (layer.Find(ends.first, face) && layer.Find(ends.second, face))
        layer.Set(blended, face, Blend(layer.Get(ends.first, face), layer.Get(ends.second, face), t));
    });
    if (blended == vertex) continue;
    // The temporary vertex is treated like any merged one. Two halves on the far side of a seam
    // each bring one, and the second is found to have the values of the first, so both end up with
    // the same number.
    _parts->PassCorner(vertex, blended, half);
    // It leaves the mesh, but its number may live on as the one that holds the values of the far
    // side.
    mesh.RemoveVertex(blended);
  }
  return S_OK;
}

void QORPolyDecoMeshBars::PassToHalves(int triangle, int first, int second) {
  // Holds the corners of both halves, because SplitBar asks each half about both ends of the bar,
  // though a half has only one of them as a corner.
  int corners[6] = {};
  _parts->mesh->GetTriangle(first, corners);
  _parts->mesh->GetTriangle(second, corners + 3);
  for (const int half : {first, second}) {
    _parts->faces.Set(half, _parts->faces.Get(triangle));
    // Only corners that had another vertex in the old triangle need an entry; the rest answer for
    // themselves.
    for (const int vertex : corners)
      if (const int side = GetVertexOfSide(vertex, triangle); side != vertex)
        _parts->vertexOfSide.Update({vertex, half}, side);
  }
}
