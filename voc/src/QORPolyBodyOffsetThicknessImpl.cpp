/*
 * Offsets a body into one sheet, or thickens it between two. The operand is copied into a work
 * body, which is cleaned, compacted and oriented; its faces are then copied once for each sheet
 * into a second body, whose vertices are displaced. Normals are summed on the work body, while the
 * tables filled during copying lead from the sheets back to it. Two sheets are joined along their
 * free edges, a single one gets its first orientation back. Only then is the outcome copied, with
 * the transformation, into the result.
 */
#include "QORPolyBodyOffsetThicknessImpl.h"

#include "PolyExceptionHR.h"
#include "PolySet.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathConstants.h"
#include "QORMathTransformation.h"
#include "QORPolyBodyBoundingEdgesChecker.h"
#include "QORPolyBodyBoundingEdgesCreator.h"
#include "QORPolyBodyChecker.h"
#include "QORPolyBodyCheckpoint.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyBodyDiagnosis.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyUnaryObserver.h"
#include "QORPolyMathSurfaceSupport.h"

using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;

namespace {

/// Chooses the cells of a sheet.
class SheetFilter final : public QORPolyBodyCopier::Filter {
 public:
  SheetFilter(bool facesOnly, bool withVolumes) : _facesOnly(facesOnly), _withVolumes(withVolumes) {}

  // True leaves a cell out. With facesOnly that is everything but faces, since
  // RebuildEdgesAndVertices follows; otherwise it is the volumes alone, and those only if
  // withVolumes is false.
  bool operator()(const QORPolyCell& cell) const override {
    return _facesOnly ? cell.GetDimension() != 2 : !_withVolumes && cell.GetDimension() == 3;
  }

 private:
  bool _facesOnly, _withVolumes;
};

/// What is offset no longer lies on the analytic surface that it came from.
void ForgetMathSurface(const QORIPolyObject* object) {
  if (const auto support = object ? QORPolyMathSurfaceSupport::Find(*object) : nullptr)
    support->surface = nullptr;
}

}  // namespace

HRESULT QORPolyBodyOffsetThicknessImpl::Run(const QORPolyBody& body,
                                            const QORMathTransformation* transformation,
                                            QORPolyBodyUnaryObserver* observer,
                                            AdvancedGeoObserver* advancedObserver) {
  // The result is written while the operand is still referred to, so they must be two bodies.
  if (&body == _result.get()) return E_INVALIDARG;
  for (const double length : {_distances[0], _distances[1], _volumeThickness})
    if (!std::isfinite(length)) return E_INVALIDARG;
  _input = &body, _observer = observer, _advancedObserver = advancedObserver;
  if (observer) {
    const QORPolyBodyOperandInfo operand{const_cast<QORPolyBody*>(&body), transformation, 0};
    observer->Begins(QORPolyBodyNaryObserver::Operands(&operand, 1));
  }
  try {
    return Build(transformation);
  } catch (const Poly::ExceptionHR& exception) {
    return exception.code;
  }
}

HRESULT QORPolyBodyOffsetThicknessImpl::Build(const QORMathTransformation* transformation) {
  PrepareInput();
  BuildSheets();
  for (WorkFace& face : _faces) {
    face.normals = face.face->GetMesh()->GetVertexNormalLayer();
    face.sums = Poly::Offsets::SumNormals(*face.face->GetMesh());
  }
  DisplaceVertices();
  DisplaceEdgePoints();
  DisplaceFacePoints();
  if (_nbSheets == 2) {
    // The strips read the positions of both sheets, so this has to follow the displacement.
    BuildBorderFaces();
  } else {
    for (const WorkFace& face : _faces)  // as their volumes know them
      if (face.isReversed) FlipFace(*face.copies[0]);
  }

  const auto result = _result ? _result : QORPolyBody::NewNative(_input->HasVolumeList());
  QORPolyBodyCheckpoint checkpoint(*result);
  // The transformation is applied only here, so the distances are measured in the space of the
  // operand: if it scales by 2, an offset of 3 ends up as 6.
  ThrowIfFailed(QORPolyBodyCopier(QORPolyBodyCopier::Editable).DoCopy(*_moving, transformation, *result));
  _result = result;
  ReportFiliation(transformation && transformation->IsReflection());
  const HRESULT code = SetDomainDimension();
  checkpoint.Keep();
  return code;
}

// One sheet is marked as a surface. Two sheets are marked as a solid only if the body is closed;
// otherwise the code is S_FALSE, which still counts as success, and the body is kept.
HRESULT QORPolyBodyOffsetThicknessImpl::SetDomainDimension() {
  QORPolyBodyNativeAttributes* const attributes = _result->GetAttributes();
  if (_nbSheets == 1) {
    if (attributes) attributes->dimensions[2] = true;
    return attributes ? S_OK : S_FALSE;
  }
  if (!attributes) return S_OK;
  if (QORPolyBodyIsClosed::IsBodyClosed(*_result) != S_OK) return S_FALSE;
  attributes->dimensions[3] = true;
  return S_OK;
}

// ---- the work body ----

void QORPolyBodyOffsetThicknessImpl::PrepareInput() {
  _work = QORPolyBodyCopier().DoCopy(*_input);
  if (!_work) ThrowExceptionHR(E_INVALIDARG);
  // Cells have to be deleted before the loop below, which stores pointers to the faces and numbers
  // them by their order.
  if (_cleanInput && QORPolyBodyChecker::FullCheck(*_work) == S_FALSE) DeleteInvalidCells();

  for (QORPolyFace* const face : _work->GetFaces()) {
    WorkFace& work = _faces.emplace_back();
    work.face = face;
    ThrowIfFailed(Poly::CompactFace(*_work, *face, &work.inputVertices, &work.inputTriangles));
    ForgetMathSurface(face->GetSurface());
    const auto volumes = face->GetVolumeUses();
    // Only a face with a single volume has a definite outer side. One between two volumes, or with
    // none, keeps its orientation.
    work.isReversed = volumes.size() == 1 && volumes.front().orientation < 0;
    if (work.isReversed) FlipFace(*face);
  }
  for (const QORPolyEdge* const edge : _work->GetEdges())
    for (const QORPolyEdge::Use& use : edge->GetUses()) ForgetMathSurface(use.curve.get());

  // BuildBorderFace needs a start and an end vertex on a free edge and rejects closed lines, so
  // missing bounds are made here.
  if (QORPolyBodyBoundingEdgesChecker::Check(*_work) == S_FALSE) {
    using Creator = QORPolyBodyBoundingEdgesCreator;
    ThrowIfFailed(Creator().Run(*_work, &Creator::SharpAnglesVertexCreator(QORPI / 4)));
  }
}

// Collects before it deletes, because several errors may name the same cell and the sets keep it
// once. Edges go before vertices, and a bad vertex takes all its edges with it.
void QORPolyBodyOffsetThicknessImpl::DeleteInvalidCells() {
  Poly::Set<QORPolyEdge*> edges;
  Poly::Set<QORPolyVertex*> vertices;
  for (const QORPolyBodyDiagnosis::Error& error : Poly::GetDiagnosis(*_work)->GetErrors())
    for (int i = 0; i < error.nbCells; ++i) {
      QORPolyCell* const cell = _work->FindCell(error.dimensions[i], error.tags[i]);
      if (!cell) continue;
      if (QORPolyEdge* const edge = cell->CastToEdge()) edges.Insert(edge);
      if (QORPolyVertex* const vertex = cell->CastToVertex()) {
        vertices.Insert(vertex);
        for (QORPolyEdge* const edge : vertex->GetEdges()) edges.Insert(edge);
      }
    }
  for (QORPolyEdge* edge : edges) {
    // The ends must be read while the edge still exists. One that is left without edges and point
    // uses is deleted as well.
    const Pair<QORPolyVertex> ends{edge->GetStartVertex(), edge->GetEndVertex()};
    ThrowIfFailed(_work->DeleteEdge(edge));
    for (QORPolyVertex* const end : ends)
      if (end && end->GetEdges().empty() && end->GetPointUses().empty()) vertices.Insert(end);
  }
  for (QORPolyVertex* vertex : vertices) ThrowIfFailed(_work->DeleteVertex(vertex));
}

// ---- the sheets ----

void QORPolyBodyOffsetThicknessImpl::BuildSheets() {
  _moving = QORPolyBody::New(_work->HasVolumeList());
  if (!_heterogeneous) _edgePairs.resize(_work->GetNbEdges());
  for (int sheet = 0; sheet < _nbSheets; ++sheet) CopySheet(sheet);
  // The second sheet has to face the other way, so that the two sheets and the strips between them
  // form one consistently oriented shell.
  if (_nbSheets == 2)
    for (const WorkFace& face : _faces) FlipFace(*face.copies[1]);
  if (_heterogeneous) RebuildEdgesAndVertices();
}

void QORPolyBodyOffsetThicknessImpl::CopySheet(int sheet) {
  // The volumes of the operand are not those of a thickened body.
  const SheetFilter filter(_heterogeneous, _nbSheets == 1);
  ThrowIfFailed(
      QORPolyBodyCopier(QORPolyBodyCopier::Editable).DoCopy(*_work, nullptr, *_moving, nullptr, &filter));
  // The copier appends to the body, so the last cells are those of this sheet, in the order of the
  // work body. All the tables filled here depend on that order.
  const auto faces = _moving->GetFaces().last(_faces.size());
  for (std::size_t i = 0; i < faces.size(); ++i) _faces[i].copies[sheet] = faces[i];
  if (_heterogeneous) return;

  const auto edges = _moving->GetEdges().last(_edgePairs.size());
  for (std::size_t i = 0; i < edges.size(); ++i) {
    _edgePairs[i][sheet] = edges[i];
    _workCells[edges[i]] = _work->GetEdges()[i];
  }
  const auto vertices = _moving->GetVertices().last(_work->GetNbVertices());
  for (std::size_t i = 0; i < vertices.size(); ++i) _workCells[vertices[i]] = _work->GetVertices()[i];
}

// Swapping two corners turns a triangle over: 4, 7, 9 becomes 4, 9, 7. The stored normals are
// negated to match, and a second call undoes the first.
void QORPolyBodyOffsetThicknessImpl::FlipFace(QORPolyFace& face) {
  QORIPolyMesh& mesh = *face.GetMesh();
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    int corners[3];
    ThrowIfFailed(mesh.GetTriangle(triangle, corners));
    std::swap(corners[1], corners[2]);
    ThrowIfFailed(mesh.UpdateTriangle(triangle, corners));
  }
  if (const auto normals = mesh.GetVertexNormalLayer())
    for (const int vertex : QORIPolySurfaceVertexIterator(mesh))
      if (QORMathVector normal; SUCCEEDED(normals->Get(vertex, normal))) normals->Set(vertex, -normal);
}

QORPolyBodyOffsetThicknessImpl::WorkFace& QORPolyBodyOffsetThicknessImpl::GetWorkFace(
    const QORPolyFace* face) {
  // Indices start at 1 and the sheets follow each other. With 3 work faces, index 5 gives (5 - 1)
  // % 3 = 1, the second work face. This holds for faces of the sheets only, not for border faces,
  // which come after them.
  return _faces[static_cast<std::size_t>(face->GetIndex() - 1) % _faces.size()];
}

const QORIPolySurfaceVertexLine& QORPolyBodyOffsetThicknessImpl::GetLine(QORIPolyCurve* curve) {
  const QORIPolySurfaceVertexLine* const line = QORIPolySurfaceVertexLine::Cast(curve);
  if (!line) ThrowExceptionHR(E_FAIL);
  return *line;
}

QORMathPoint QORPolyBodyOffsetThicknessImpl::GetPosition(const QORPolyFace& face, int vertex) {
  QORMathPoint position;
  ThrowIfFailed(face.GetMesh()->GetVertexPosition(vertex, position));
  return position;
}
