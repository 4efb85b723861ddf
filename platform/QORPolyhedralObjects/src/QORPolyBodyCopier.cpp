#include "QORPolyBodyCopier.h"

#include <unordered_map>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyUnaryObserver.h"
#include "QORPolyLine.h"
#include "QORPolyMeshCurve.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyPoint.h"
#include "QORPolySubMesh.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"
#include "TransformNormals.h"

namespace {

template <class T>
zul::SharedPtr<T> Own(T* made) {
  return zul::SharedPtr<T>::Attach(made);
}

void MoveNormals(const QORIPolyMesh& mesh, const QORMathTransformation& transformation) {
  const auto normals = mesh.GetVertexNormalLayer();
  if (!normals) return;
  const TransformNormals moveNormal(transformation);
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
    QORMathVector normal;
    if (SUCCEEDED(normals->Get(vertex, normal))) normals->Set(vertex, moveNormal(normal));
  }
}

void MoveMesh(QORPolyMeshImpl& mesh, const QORMathTransformation& transformation) {
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
    QORMathPoint position;
    mesh.GetVertexPosition(vertex, position);
    mesh.SetVertexPosition(vertex, transformation * position);
  }
  MoveNormals(mesh, transformation);
  if (transformation.IsReflection())
    for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) mesh.InvertTriangle(triangle);
}

/// Copies geometry, each surface once, however many cells lie on it.
class GeometryCopier {
 public:
  GeometryCopier(int implementation, const QORMathTransformation* transformation)
      : _implementation(implementation), _transformation(transformation) {}

  zul::SharedPtr<QORIPolySurface> Copy(QORIPolySurface* source) {
    auto& copy = _surfaces[source];
    if (copy) return copy;
    QORIPolyMesh* const mesh = source->CastToTriMesh();
    if (!mesh) return nullptr;
    if (const auto* const part = QORPolySubMesh::Cast(source)) {
      // Parts of one mesh stay parts of one copy.
      const auto parent = Copy(part->GetParent());
      if (!parent) return nullptr;
      const auto made = Own(QORPolySubMesh::New(parent->CastToTriMesh()));
      for (const int triangle : QORIPolyMeshTriangleIterator(part)) made->AddParentTriangle(triangle);
      made->AddCopies(part->GetLayers());
      if (_transformation && made->GetVertexNormalLayer() != made->GetParent()->GetVertexNormalLayer())
        MoveNormals(*made, *_transformation);
      return copy = made;
    }
    const auto* const own = dynamic_cast<const QORPolyMeshImpl*>(mesh);
    if (_implementation == QORPolyBodyCopier::Shared && !_transformation && own && own->IsFrozen())
      return copy = source;
    const auto made = Own(QORPolyMeshImpl::New(mesh));
    if (_transformation) MoveMesh(*made, *_transformation);
    if (_implementation == QORPolyBodyCopier::Compact ||
        (_implementation == QORPolyBodyCopier::Shared && own && own->IsFrozen()))
      made->Freeze();
    return copy = made;
  }

  QORMathPoint Move(const QORMathPoint& position) const {
    return _transformation ? *_transformation * position : position;
  }

  /// `sibling`: the source and the copy of the first line of the same edge.
  zul::SharedPtr<QORIPolyCurve> Copy(
      QORIPolyCurve* source,
      std::pair<const QORPolySurfaceVertexLine*, const QORPolySurfaceVertexLine*> sibling) {
    zul::SharedPtr<QORIPolyCurve> copy;
    if (const auto* const line = QORPolySurfaceVertexLine::Cast(source)) {
      const auto surface = Copy(line->GetSurface());
      const bool together = sibling.first && sibling.first->IsJoinedTo(*line);
      if (surface)
        copy = Own(QORPolySurfaceVertexLine::New(*line, surface.get(), together ? sibling.second : nullptr));
    } else if (auto* const meshCurve = QORIPolyMeshCurve::Cast(source)) {
      const auto surface = Copy(meshCurve->GetMesh());
      if (!surface) return nullptr;
      const auto made = Own(QORPolyMeshCurve::New(surface->CastToTriMesh()));
      for (const int vertex : QORPolyCurveVertexIterator(*source)) {
        QORPolyMeshPointDef point;
        if (FAILED(meshCurve->GetMeshPoint(vertex, point)) || FAILED(made->AppendVertex(point)))
          return nullptr;
      }
      made->SetClosed(source->IsClosed());
      copy = made;
    } else {
      const auto made = Own(QORPolyLine::New());
      for (const int vertex : QORPolyCurveVertexIterator(*source)) {
        QORMathPoint position;
        if (FAILED(source->GetVertexPosition(vertex, position)) || FAILED(made->AppendVertex(Move(position))))
          return nullptr;
      }
      made->SetClosed(source->IsClosed());
      copy = made;
    }
    if (copy) copy->AddCopies(source->GetLayers());
    return copy;
  }

 private:
  int _implementation;
  const QORMathTransformation* _transformation;
  std::unordered_map<const QORIPolySurface*, zul::SharedPtr<QORIPolySurface>> _surfaces;
};

}  // namespace

zul::SharedPtr<QORPolyBody> QORPolyBodyCopier::DoCopy(const QORPolyBody& source,
                                                      const QORMathTransformation* transformation,
                                                      QORPolyBodyUnaryObserver* observer) {
  GeometryCopier geometry(_implementation, transformation);
  const auto body = source.GetAttributes() ? QORPolyBody::NewNative(source.HasVolumeList())
                                           : QORPolyBody::New(source.HasVolumeList());
  if (source.GetAttributes()) *body->GetAttributes() = *source.GetAttributes();
  body->GetLayers().AddCopies(source.GetLayers().GetAll());

  const auto sameTag = [&](const QORPolyCell* cell) { body->_lastTag = cell->GetTag() - 1; };
  const auto twinOf = [](auto* cell, auto cells) { return cell ? cells[cell->GetIndex() - 1] : nullptr; };

  for (const QORPolyFace* const face : source.GetFaces()) {
    const auto surface = geometry.Copy(face->GetSurface());
    if (!surface) return nullptr;
    sameTag(face);
    body->MakeFace(surface.get())->SetFlags(face->GetFlags());
  }
  for (const QORPolyVertex* const vertex : source.GetVertices()) {
    sameTag(vertex);
    QORPolyVertex* const copy = body->MakeVertex();
    copy->SetFlags(vertex->GetFlags());
    for (const auto& use : vertex->GetPointUses())
      if (QORPolyFace* const face = twinOf(use.face, body->GetFaces())) {
        const auto* const point = QORPolySurfaceVertex::Cast(use.point.get());
        if (!point) return nullptr;
        const auto twin = Own(QORPolySurfaceVertex::New(face->GetSurface(), point->GetSurfaceVertex()));
        if (FAILED(body->FaceAddVertex(face, copy, twin.get()))) return nullptr;
      } else {
        QORMathPoint position;
        if (FAILED(use.point->GetPosition(position))) return nullptr;
        copy->_points.push_back({nullptr, Own(QORPolyPoint::New(geometry.Move(position)))});
      }
  }
  for (const QORPolyEdge* const edge : source.GetEdges()) {
    sameTag(edge);
    QORPolyEdge* const copy = body->NewEdge(twinOf(edge->GetStartVertex(), body->GetVertices()),
                                            twinOf(edge->GetEndVertex(), body->GetVertices()));
    copy->SetFlags(edge->GetFlags());
    std::pair<const QORPolySurfaceVertexLine*, const QORPolySurfaceVertexLine*> sibling;
    for (const auto& use : edge->GetUses()) {
      const auto curve = geometry.Copy(use.curve.get(), sibling);
      if (!curve) return nullptr;
      if (!sibling.first)
        sibling = {QORPolySurfaceVertexLine::Cast(use.curve.get()),
                   QORPolySurfaceVertexLine::Cast(curve.get())};
      if (QORPolyFace* const face = twinOf(use.face, body->GetFaces())) {
        if (FAILED(body->FaceAddEdge(face, copy, curve.get(), use.side))) return nullptr;
      } else {
        copy->_uses.push_back({nullptr, curve, use.side, 1});
      }
    }
  }
  for (const QORPolyVolume* const volume : source.GetVolumes()) {
    sameTag(volume);
    QORPolyVolume* const copy = body->MakeVolume();
    copy->SetFlags(volume->GetFlags());
    for (const auto& use : volume->GetFaceUses())
      body->VolumeAddFace(copy, twinOf(use.face, body->GetFaces()), use.orientation, use.qualifier);
  }
  body->_lastTag = source._lastTag;
  if (observer) {
    for (int i = 1; i <= body->GetNbVertices(); ++i)
      observer->EndVertex(body->GetVertex(i), source.GetVertex(i));
    for (int i = 1; i <= body->GetNbEdges(); ++i) observer->EndEdge(body->GetEdge(i), source.GetEdge(i));
    for (int i = 1; i <= body->GetNbFaces(); ++i) observer->EndFace(body->GetFace(i), source.GetFace(i));
    for (int i = 1; i <= body->GetNbVolumes(); ++i)
      observer->EndVolume(body->GetVolume(i), source.GetVolume(i));
  }
  return body;
}
