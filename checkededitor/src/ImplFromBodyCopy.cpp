// The working copy of a body. A copy keeps the tags of the cells, which is how they are found in each other.

#include "ImplFromBody.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyUnaryObserver.h"
#include "QORPolySubMesh.h"

namespace Poly::CheckedEditor {
namespace {

/// Passes on what the copier says of vertices, edges and faces.
class ForwardingObserver final : public QORPolyBodyUnaryObserver {
 public:
  explicit ForwardingObserver(QORPolyBodyUnaryObserver& next) : _next(next) {}

  // Only what is overridden here gets through; calls such as Begins, BeginFace or EndVolume stop
  // at this object. Both forms of each End call are needed, as overloads are separate virtual
  // functions.
  void BeginVertex(Points points) override { _next.BeginVertex(points); }
  void EndVertex(QORPolyVertex* result, Origins origins) override { _next.EndVertex(result, origins); }
  void EndEdge(QORPolyEdge* result, Origins origins) override { _next.EndEdge(result, origins); }
  void EndFace(QORPolyFace* result, Origins origins) override { _next.EndFace(result, origins); }
  void BeginVertex(const QORPolyCellPoint* origin) override { _next.BeginVertex(origin); }
  void EndVertex(QORPolyVertex* result, QORPolyCell* origin) override { _next.EndVertex(result, origin); }
  void EndEdge(QORPolyEdge* result, QORPolyCell* origin) override { _next.EndEdge(result, origin); }
  void EndFace(QORPolyFace* result, QORPolyCell* origin) override { _next.EndFace(result, origin); }

 private:
  QORPolyBodyUnaryObserver& _next;
};

/// Deletes the edges and vertices that lie on one face, once. Their points become plain points of that face.
void DeleteCellsOfOneFace(QORPolyBody& body) {
  // Edges go first, since a vertex qualifies only once no edge holds it. Walking down from the
  // last position keeps the positions still to come valid when a deletion closes the gap. An edge
  // that one face uses twice has two uses and stays.
  for (int position = body.GetNbEdges(); position >= 1; --position)
    if (QORPolyEdge* edge = body.GetEdge(position);
        edge->GetUses().size() == 1 && edge->GetUses().front().face)
      body.DeleteEdge(edge);
  for (int position = body.GetNbVertices(); position >= 1; --position)
    if (QORPolyVertex* vertex = body.GetVertex(position); vertex->GetEdges().empty() &&
                                                          vertex->GetPointUses().size() == 1 &&
                                                          vertex->GetPointUses().front().face)
      body.DeleteVertex(vertex);
}

// Works once the copy is finished, by looking up the tag of each cell in the input. As it walks
// through the copy, cells deleted from there are not reported.
void TellOrigins(const QORPolyBody& copy, const QORPolyBody& input, QORPolyBodyUnaryObserver& observer) {
  const auto originOf = [&](const QORPolyCell* cell) {
    return input.FindCell(cell->GetDimension(), cell->GetTag());
  };
  for (QORPolyFace* const face : copy.GetFaces()) {
    observer.BeginFace();
    observer.EndFace(face, originOf(face));
  }
  for (QORPolyVertex* const vertex : copy.GetVertices()) {
    observer.BeginVertex(nullptr);
    observer.EndVertex(vertex, originOf(vertex));
  }
  for (QORPolyEdge* const edge : copy.GetEdges()) {
    observer.BeginEdge();
    observer.EndEdge(edge, originOf(edge));
  }
  for (QORPolyVolume* const volume : copy.GetVolumes()) {
    observer.BeginVolume();
    observer.EndVolume(volume, originOf(volume));
  }
}

}  // namespace

HRESULT ImplFromBody::MakeFacesEditable(const QORPolyBody& input) {
  if (!_body || !WithTriMeshOnly(*_body)) return E_FAIL;
  if (_body->GetAttributes()) _body->GetAttributes()->check.reset();
  for (QORPolyFace* const face : _body->GetFaces()) {
    // CompactFace renumbers the triangles of a partial mesh, so the former numbers are kept under
    // the tag of the face for GetWorkingTriangle. Other faces get no entry, which is read there as
    // numbers left unchanged.
    const bool isPart = dynamic_cast<const QORPolySubMesh*>(face->GetMesh()) != nullptr;
    const HRESULT result = isPart ? CompactFace(*_body, *face, nullptr, &_formerTriangles[face->GetTag()])
                                  : SubstituteWithEditableGeometry(*_body, *face);
    if (FAILED(result)) return result;
    // The key is the input face, found by the tag it shares with its copy, so that triangles named
    // by the input can be traced to the working face.
    _workingFaces.Insert(input.FindCell(2, face->GetTag())->CastToFace(), face);
  }
  return S_OK;
}

// An observer gets Begins first and Ends last, the latter with the result and also on failure.
// Origins and Result are told on success only.
HRESULT ImplFromBody::MakeEditableBody(QORPolyBody& input, QORPolyBodyUnaryObserver* observer) {
  if (observer) observer->Begins(&input, nullptr);
  _body = QORPolyBodyCopier(QORPolyBodyCopier::Shared).DoCopy(input);
  const HRESULT result = MakeFacesEditable(input);
  if (SUCCEEDED(result)) {
    // Deletion must come before registration, or _cells would keep pointers to deleted cells.
    // Faces are numbered first: with 2 faces and 3 vertices, the vertices get numbers 3 to 5.
    DeleteCellsOfOneFace(*_body);
    for (QORPolyFace* const face : _body->GetFaces()) Register(*face);
    for (QORPolyVertex* const vertex : _body->GetVertices()) Register(*vertex);
    for (QORPolyEdge* const edge : _body->GetEdges()) Register(*edge);
    if (observer) TellOrigins(*_body, input, *observer);
    if (observer) observer->Result(GetBody(), nullptr);
  }
  if (observer) observer->Ends(result);
  return result;
}

// Here the copier itself reports while it copies, so the observer may have heard of cells even if
// a face then cannot be made editable. Edges and vertices that lie on one face are kept, and
// vertices get the first numbers.
HRESULT ImplFromBody::MakeEditableBodyWithVolumes(QORPolyBody& input, QORPolyBodyUnaryObserver* observer) {
  std::optional<ForwardingObserver> forwarding;
  if (observer) forwarding.emplace(*observer);
  _body =
      QORPolyBodyCopier(QORPolyBodyCopier::Shared).DoCopy(input, nullptr, observer ? &*forwarding : nullptr);
  if (const HRESULT result = MakeFacesEditable(input); FAILED(result)) return result;
  for (QORPolyVertex* const vertex : _body->GetVertices()) Register(*vertex);
  for (QORPolyEdge* const edge : _body->GetEdges()) Register(*edge);
  for (QORPolyFace* const face : _body->GetFaces()) Register(*face);
  return S_OK;
}

}  // namespace Poly::CheckedEditor
