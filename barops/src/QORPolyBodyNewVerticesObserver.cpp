/*
 * Keeps, for each face and edge of a body, the set of vertices known there, and updates it as
 * meshes and curves report changes. One flag of the owner is shared by all observers: while it is
 * off, additions are ignored but removals still count. Vertices present at construction are
 * entered as well if the flag is on then, so switching it off right afterwards leaves a record of
 * the vertices that the body had.
 */
#include "QORPolyBodyNewVerticesObserver.h"

#include "QORIPolyCurveObserver.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyCellQueries.h"

using Owner = QORPolyBodyNewVerticesObserver;

namespace {

/// The vertices that are known in one cell.
class KnownVertices {
 public:
  explicit KnownVertices(const bool& isActive) : _isActive(isActive) {}

  bool Contains(int vertex) const {
    // A negative number turns into a huge one in the cast and is thus unknown, like one beyond the
    // end.
    return static_cast<std::size_t>(vertex) < _isKnown.size() && _isKnown[vertex];
  }

 protected:
  HRESULT Add(int vertex) {
    if (!_isActive) return S_OK;
    // Grows on demand: adding 7 to an empty set makes 8 entries, of which 0 to 6 are unknown.
    if (static_cast<std::size_t>(vertex) >= _isKnown.size()) _isKnown.resize(vertex + 1);
    _isKnown[vertex] = true;
    return S_OK;
  }
  // Done even when inactive. Otherwise a later vertex that gets the same number would pass for the
  // one removed.
  HRESULT Remove(int vertex) {
    if (Contains(vertex)) _isKnown[vertex] = false;
    return S_OK;
  }

 private:
  const bool& _isActive;
  std::vector<bool> _isKnown;  ///< by vertex number
};

template <class Observers>
bool Knows(const Observers& observers, int position, int vertex) {
  // Positions count from 1, so 3 reads the entry at index 2; a position out of range knows
  // nothing.
  return position >= 1 && position <= static_cast<int>(observers.size()) &&
         observers[position - 1]->Contains(vertex);
}

}  // namespace

class Owner::FaceObserver final : public QORIPolyMeshObserver, public KnownVertices {
 public:
  FaceObserver(QORIPolyMesh* mesh, const bool& isActive) : KnownVertices(isActive) {
    for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) Add(vertex);
    if (!Poly::IsFullyEditable(mesh)) return;  // it never changes, and other threads may be using it
    _mesh = mesh;
    mesh->RegisterObserver(this);
  }
  ~FaceObserver() override {
    // Null if the mesh was never registered with. Otherwise the reference keeps the mesh alive
    // until this call.
    if (_mesh) _mesh->UnregisterObserver(this);
  }

  HRESULT ReactToAddVertex(int vertex) override { return Add(vertex); }
  HRESULT PrepareToRemoveVertex(int vertex) override { return Remove(vertex); }

 private:
  zul::SharedPtr<QORIPolyMesh> _mesh;
};

class Owner::EdgeObserver final : public QORIPolyCurveObserver, public KnownVertices {
 public:
  EdgeObserver(QORIPolyCurve* curve, const bool& isActive) : KnownVertices(isActive), _curve(curve) {
    if (!curve) return;
    for (const int vertex : QORPolyCurveVertexIterator(*curve)) Add(vertex);
    curve->RegisterObserver(this);
  }
  ~EdgeObserver() override {
    if (_curve) _curve->UnregisterObserver(this);
  }

  HRESULT ReactToAppendVertex(QORIPolyCurve&, int vertex) override { return Add(vertex); }
  HRESULT ReactToSplitBar(QORIPolyCurve&, int, int, int vertex) override { return Add(vertex); }
  // Of the two vertices just the removed one is forgotten; the other keeps its state.
  HRESULT PrepareToMergeVertices(QORIPolyCurve&, int, int removed) override { return Remove(removed); }

 private:
  zul::SharedPtr<QORIPolyCurve> _curve;
};

Owner::QORPolyBodyNewVerticesObserver(const QORPolyBody& body, bool) { InitStructure(body); }
Owner::~QORPolyBodyNewVerticesObserver() = default;

// An edge without curve gets an observer too: leaving it out would shift the positions of all
// later edges, by which the queries look them up.
void Owner::InitStructure(const QORPolyBody& body) {
  for (const QORPolyEdge* const edge : body.GetEdges())
    _edges.push_back(zul::MakeShared<EdgeObserver>(Poly::GetCurve(edge), _isActive));
  for (const QORPolyFace* const face : body.GetFaces())
    _faces.push_back(zul::MakeShared<FaceObserver>(face->GetMesh(), _isActive));
}

bool Owner::IsNewFaceVertex(int face, int vertex) const { return Knows(_faces, face, vertex); }
bool Owner::IsNewEdgeVertex(int edge, int vertex) const { return Knows(_edges, edge, vertex); }
