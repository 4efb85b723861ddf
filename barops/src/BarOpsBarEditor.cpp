/*
 * Splits and collapses bars, and writes the data of the new or surviving vertex from inside the
 * edit. Prepare first computes these data into the observers of the meshes and curves that the bar
 * touches. Then the edit is called on the mesh of one face, and the callbacks during it write the
 * data and collect the new bars or merges in the editor. Finish has to end each attempt, failed
 * ones too, because observers that are still prepared would write into the next change.
 */
#include "BarOpsBarEditor.h"

#include <algorithm>

#include "BarOpsBars.h"
#include "QORAssert.h"
#include "QORIPolyCurveObserver.h"
#include "QORPolyBodyEdits.h"

namespace BarOps {

/// Computes and writes the vertex data of one face, and reports what happens to its mesh.
class BarEditor::MeshObserver final : public QORIPolyMeshObserver {
 public:
  MeshObserver(BarEditor& editor, QORPolyFace& face)
      : _editor(editor),
        _face(face),
        _mesh(face.GetMesh()),
        _positions(_mesh->GetVertexPositionLayer()),
        _normals(_mesh->GetVertexNormalLayer()),
        _uvs(_mesh->GetVertexUVLayer()),
        _textures(_mesh->GetVertexTextureCoordLayer()),
        _layers(_mesh->GetLayers()) {
    // Registered last, when the layers that the callbacks write to are in place.
    _mesh->RegisterObserver(this);
  }
  ~MeshObserver() override {
    _mesh->UnregisterObserver(this);
    // Forget leaves the stores filled for reuse, so they go back to the computer only here. The
    // computer must therefore outlive the editor.
    for (Data& data : _data)
      if (!data.store.IsEmpty()) _editor._computer.Clean(data.store);
  }

  bool IsPrepared() const { return _nbPrepared > 0; }
  // Compares the ends in the given order; the bar from b to a does not count.
  bool IsPrepared(int a, int b) const {
    return std::any_of(_data.begin(), _data.begin() + _nbPrepared,
                       [&](const Data& data) { return data.a == a && data.b == b; });
  }
  // Resets only the counts. The entries stay for the next edit, and the callbacks write nothing
  // while none is prepared.
  void Forget() { _nbPrepared = _nbAdded = 0; }

  /// The bar lies between the vertices a and b of the mesh.
  HRESULT Prepare(const QORPolyBodyBarLight& bar, int a, int b, double ratio, const QORMathPoint* point) {
    // Grows only when all entries are in use: after one edit on a seam there are two, and later
    // edits fill them again.
    if (_data.size() == _nbPrepared) _data.emplace_back();
    Data& data = _data[_nbPrepared++];
    data.a = a;
    data.b = b;
    QORPolyBodyBarVertexDataComputer& computer = _editor._computer;
    if (point) data.point = *point;
    HRESULT result = point ? S_OK : computer.CalculatePoint(bar, ratio, _face, *_positions, data.point);
    // A point that is not finite stops the edit while the body is still unchanged.
    if (SUCCEEDED(result) && !data.point.IsFinite()) result = E_FAIL;
    if (SUCCEEDED(result) && _normals)
      result = computer.CalculateNormal(bar, ratio, _face, *_normals, data.normal);
    if (SUCCEEDED(result) && _uvs) result = computer.CalculateUV(bar, ratio, _face, *_uvs, data.uv);
    QORMathVector unused[2];
    if (SUCCEEDED(result) && _textures)
      result = computer.CalculateTex(bar, ratio, _face, *_textures, data.texture, unused[0], unused[1]);
    if (FAILED(result)) return result;
    QORIPolyLayerIterator layers(_layers);
    return computer.CalculateData(bar, ratio, _face, layers, data.store);
  }
  // Needs a prepared bar; the first entry is then the one that was prepared first.
  const QORMathPoint& GetPreparedPoint() const { return _data.front().point; }

  // On a seam the first new vertex takes entry 0 and the second entry 1. Vertices beyond the
  // prepared ones are left alone.
  HRESULT ReactToAddVertex(int vertex) override {
    // The mesh makes its vertices in the order of the edge's lines, as the data were made.
    return _nbAdded < _nbPrepared ? Write(_data[_nbAdded++], vertex) : S_OK;
  }

  // Has to come before the triangles of the bar are reported, since ReactToSplitTriangle builds on
  // `_split` and `_middle`. Only the first mesh to report enters the two halves, as the others
  // would name the same ones again.
  HRESULT ReactToSplitBar(int a, int b, int vertex) override {
    if (!IsPrepared()) return S_OK;
    _split = {&_face, a, b};
    _middle = vertex;
    if (_editor._newBars.empty()) _editor._newBars = {{&_face, a, vertex}, {&_face, vertex, b}};
    return S_OK;
  }

  // If a triangle a, b, c is cut at the middle m, its first half is a, m, c. The corner that is
  // neither a nor m is c, so the bar from m to c is added.
  HRESULT ReactToSplitTriangle(int, int first, int) override {
    // The first half lies at the end a.
    if (IsPrepared())
      _editor._newBars.push_back({&_face, _middle, GetOppositeVertex(*_mesh, first, _split.a, _middle)});
    return S_OK;
  }

  // Records each merge in a prepared face, even one without data of its own, because Collapse
  // removes vertices by this list.
  HRESULT PrepareToMergeVertices(int kept, int removed) override {
    if (!IsPrepared()) return S_OK;
    _editor._merges.push_back({&_face, kept, removed});
    // The order of the ends is ignored, since either may survive: data for (7, 3) also serve when
    // 3 is kept and 7 removed.
    for (std::size_t i = 0; i < _nbPrepared; ++i)
      if (std::minmax(_data[i].a, _data[i].b) == std::minmax(kept, removed)) return Write(_data[i], kept);
    return S_OK;
  }

 private:
  /// For the vertex that comes to lie between a and b. A face with a seam has two such bars.
  struct Data {
    int a = 0, b = 0;
    QORMathPoint point, texture;
    QORMathVector normal;
    QORMathPoint2D uv;
    QORPolyBuckets<void*> store;
  };

  HRESULT Write(Data& data, int vertex) {
    HRESULT result = _positions->Set(vertex, data.point);
    if (SUCCEEDED(result) && _normals) result = _normals->Set(vertex, data.normal);
    if (SUCCEEDED(result) && _uvs) result = _uvs->Set(vertex, data.uv);
    // The texture coordinates are computed as a point in space, but the layer takes only x and y.
    if (SUCCEEDED(result) && _textures) result = _textures->Set(vertex, {data.texture.x, data.texture.y});
    if (FAILED(result)) return result;
    // Runs over the same list of layers as Prepare did, so that the stored data meet the layers
    // they were computed for.
    QORIPolyLayerIterator layers(_layers);
    return _editor._computer.SetData(layers, vertex, data.store);
  }

  BarEditor& _editor;
  QORPolyFace& _face;
  // The reference keeps the mesh alive until the destructor has unregistered from it.
  const zul::SharedPtr<QORIPolyMesh> _mesh;
  const zul::SharedPtr<QORIPolySurfaceVertexPositionLayer> _positions;
  const zul::SharedPtr<QORIPolySurfaceVertexNormalLayer> _normals;  ///< this and the next two may be null
  const zul::SharedPtr<QORIPolySurfaceVertexUVLayer> _uvs;
  const zul::SharedPtr<QORIPolySurfaceVertexTextureCoordLayer> _textures;
  const std::vector<zul::SharedPtr<QORIPolyLayer>> _layers;

  std::vector<Data> _data;
  // `_nbPrepared` counts the valid entries at the front of `_data`; `_nbAdded` is the next of them
  // to be written to a new vertex.
  std::size_t _nbPrepared = 0, _nbAdded = 0;
  InFace _split{};  ///< the bar whose triangles are being cut, at `_middle`
  int _middle = 0;
};

/// Computes and writes the tangent and the parameter of one curve.
class BarEditor::CurveObserver final : public QORIPolyCurveObserver {
 public:
  CurveObserver(BarEditor& editor, QORIPolyCurve& curve)
      : _editor(editor),
        _curve(&curve),
        _tangents(curve.GetVertexTangentLayer()),
        _ws(curve.GetVertexWLayer()) {
    curve.RegisterObserver(this);
  }
  ~CurveObserver() override { _curve->UnregisterObserver(this); }

  HRESULT Prepare(const QORPolyBodyBarLight& bar, double ratio) {
    // Set before the computing; if that fails, Finish resets it.
    _isPrepared = true;
    const HRESULT result =
        _tangents ? _editor._computer.CalculateTgt(bar, ratio, *_curve, *_tangents, _tangent) : S_OK;
    return SUCCEEDED(result) && _ws ? _editor._computer.CalculateW(bar, ratio, *_curve, *_ws, _w) : result;
  }
  void Forget() { _isPrepared = false; }

  // For a bar on an edge the vertex number of the curve is the one that GetNewVertex promises, not
  // that of a mesh.
  HRESULT ReactToSplitBar(QORIPolyCurve&, int, int, int vertex) override {
    if (_isPrepared) _editor._newVertex = vertex;
    return Write(vertex);
  }
  HRESULT PrepareToMergeVertices(QORIPolyCurve&, int kept, int) override { return Write(kept); }

 private:
  HRESULT Write(int vertex) const {
    // Changes of the curve outside a prepared edit pass through here, too, and must not get old
    // data.
    if (!_isPrepared) return S_OK;
    const HRESULT result = _tangents ? _tangents->Set(vertex, _tangent) : S_OK;
    return SUCCEEDED(result) && _ws ? _ws->Set(vertex, _w) : result;
  }

  BarEditor& _editor;
  const zul::SharedPtr<QORIPolyCurve> _curve;
  const zul::SharedPtr<QORIPolyCurveVertexTangentLayer> _tangents;  ///< this and the next may be null
  const zul::SharedPtr<QORIPolyCurveVertexWLayer> _ws;
  bool _isPrepared = false;
  QORMathVector _tangent;
  double _w = 0;
};

BarEditor::BarEditor(const QORPolyBody& body, QORPolyBodyBarVertexDataComputer& computer)
    : _computer(computer) {
  // Curves are observed for all edges, but meshes only for editable faces. PrepareOnEdge thus
  // finds no observer for a locked face and refuses the bar before anything changes.
  for (const QORPolyEdge* const edge : body.GetEdges())
    for (const QORPolyEdge::Use& use : edge->GetUses())
      _curves[use.curve.get()] = zul::MakeShared<CurveObserver>(*this, *use.curve);
  for (QORPolyFace* const face : body.GetFaces())
    if (Poly::IsFullyEditable(face->GetSurface()))
      _meshes[face] = zul::MakeShared<MeshObserver>(*this, *face);
}

// Defined here, where the observer classes are complete, as it releases them.
BarEditor::~BarEditor() = default;

BarEditor::MeshObserver* BarEditor::Find(const QORPolyFace* face) const {
  const auto found = _meshes.find(face);
  return found == _meshes.end() ? nullptr : found->second.get();
}

HRESULT BarEditor::Prepare(const QORPolyBodyBarLight& bar, double ratio, const QORMathPoint* point) {
  QOR_ASSERT(_preparedMeshes.empty() && _preparedCurves.empty());  // the edit before has been finished
  _newBars.clear();
  _merges.clear();
  _edited = {};
  if (!bar.cell) return E_FAIL;
  if (bar.cell->CastToEdge()) return PrepareOnEdge(bar, ratio, point);
  // Find gives null for a face that is not editable and for a cell that is no face, so both fail
  // here.
  MeshObserver* const mesh = Find(bar.cell->CastToFace());
  if (!mesh) return E_FAIL;
  _edited = {bar.cell->CastToFace(), bar.first, bar.second};
  // Listed before the computing, so that Finish also resets an observer that failed halfway.
  _preparedMeshes.push_back(mesh);
  return mesh->Prepare(bar, bar.first, bar.second, ratio, point);
}

HRESULT BarEditor::PrepareOnEdge(const QORPolyBodyBarLight& bar, double ratio, const QORMathPoint* point) {
  for (const QORPolyEdge::Use& use : bar.cell->CastToEdge()->GetUses()) {
    const auto* const line = QORIPolySurfaceVertexLine::Cast(use.curve.get());
    MeshObserver* const mesh = Find(use.face);
    const auto curve = _curves.find(use.curve.get());
    if (!line || !mesh || curve == _curves.end()) return E_FAIL;
    const int a = line->GetSurfaceVertex(bar.first), b = line->GetSurfaceVertex(bar.second);
    // In this face both ends are one vertex, so there is no bar to edit. If that holds for all
    // uses, `_edited` stays empty and the edit answers S_FALSE.
    if (a == b) continue;
    // The first side with a real bar is the one on which the edit is called.
    if (!_edited.face) _edited = {use.face, a, b};

    HRESULT result = S_OK;
    if (!mesh->IsPrepared()) {
      _preparedMeshes.push_back(mesh);
      result = mesh->Prepare(bar, a, b, ratio, point);
    } else if (!mesh->IsPrepared(a, b)) {
      // The other side of a seam has data of its own, which the name of the edge's bar would not reach.
      const QORMathPoint same = mesh->GetPreparedPoint();
      result = mesh->Prepare({a, b, use.face}, a, b, ratio, &same);
    }
    _preparedCurves.push_back(curve->second.get());
    if (SUCCEEDED(result)) result = curve->second->Prepare(bar, ratio);
    if (FAILED(result)) return result;
  }
  return S_OK;
}

HRESULT BarEditor::Finish(HRESULT code, bool isDone) {
  for (MeshObserver* const mesh : _preparedMeshes) mesh->Forget();
  for (CurveObserver* const curve : _preparedCurves) curve->Forget();
  _preparedMeshes.clear();
  _preparedCurves.clear();
  // A failure goes through as it is; otherwise S_OK means done and S_FALSE that the body has
  // refused.
  return FAILED(code) ? code : isDone ? S_OK : S_FALSE;
}

HRESULT BarEditor::Split(const QORPolyBodyBarLight& bar, double ratio) {
  if (const HRESULT result = Prepare(bar, ratio, nullptr); FAILED(result) || !_edited.face)
    return Finish(result, false);
  int vertex;
  const HRESULT result = _edited.face->GetMesh()->SplitBar(_edited.a, _edited.b, vertex);
  // For a bar on an edge the curve's observer has set the number already, and the mesh's own
  // number must not replace it.
  if (bar.cell == _edited.face) _newVertex = vertex;
  return vertex ? Finish(result, true) : Finish(S_OK, false);
}

HRESULT BarEditor::Collapse(const QORPolyBodyBarLight& bar, bool keepFirst, double ratio,
                            const QORMathPoint& point) {
  if (const HRESULT result = Prepare(bar, ratio, &point); FAILED(result) || !_edited.face)
    return Finish(result, false);
  // MergeVertices keeps its first vertex: with ends 4 and 9 and `keepFirst` false, 9 survives and
  // 4 goes.
  if (!keepFirst) std::swap(_edited.a, _edited.b);
  HRESULT result = _edited.face->GetMesh()->MergeVertices(_edited.a, _edited.b);
  // No prepared mesh has announced a merge, which is taken as a refusal.
  if (_merges.empty()) return Finish(S_OK, false);
  // Removes the merged vertices that are still in their meshes. A failure does not stop the loop,
  // and the first one is returned.
  for (const InFace& merge : _merges)
    if (QORIPolyMesh& mesh = *merge.face->GetMesh(); mesh.IsVertex(merge.b))
      result = FirstFailure(result, mesh.RemoveVertex(merge.b));
  return Finish(result, true);
}

}  // namespace BarOps
