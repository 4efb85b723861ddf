/*
 * Copies surfaces, curves and points, and moves them on the way when a transformation is set. A
 * curve on a mesh first asks for the copy of that mesh, which _surfaces remembers by its source,
 * so curves of one surface meet again on one copy. These curves take their positions from the
 * moved mesh; only free curves and points are moved by their own coordinates. Normals, tangents
 * and analytic surfaces are moved in separate steps.
 */
#include "GeometryCopier.h"

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyLine.h"
#include "QORPolyMathSurfaceSupport.h"
#include "QORPolyMeshCurve.h"
#include "QORPolyPoint.h"
#include "QORPolySurfaceQueries.h"
#include "TransformNormals.h"

using namespace Poly::Bodies;

namespace {

template <class T>
zul::SharedPtr<T> Own(T* made) {
  return zul::SharedPtr<T>::Attach(made);
}

// Normals need a rule of their own: a scaling that differs by axis would tilt them off the surface
// if they were moved like directions. Entries that cannot be read are left alone.
void MoveNormals(const QORIPolyMesh& mesh, const QORMathTransformation& transformation) {
  const auto normals = mesh.GetVertexNormalLayer();
  if (!normals) return;
  const TransformNormals moveNormal(transformation);
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
    QORMathVector normal;
    if (SUCCEEDED(normals->Get(vertex, normal))) normals->Set(vertex, moveNormal(normal));
  }
}

void MoveTangents(const QORIPolyCurve& curve, const QORMathTransformation& transformation) {
  const auto tangents = curve.GetVertexTangentLayer();
  if (!tangents) return;
  for (const int vertex : QORPolyCurveVertexIterator(curve)) {
    QORMathVector tangent;
    if (SUCCEEDED(tangents->Get(vertex, tangent)))
      tangents->Set(vertex, (transformation * tangent).Normalized());
  }
}

/// The analytic surfaces behind a copy go with it.
void MoveSupports(const QORIPolyObject& copy, const QORMathTransformation& transformation) {
  for (const auto& layer : copy.GetLayers())
    if (auto* const support = dynamic_cast<QORPolyMathSurfaceSupport*>(layer.get())) {
      if (support->surface) support->surface = QORPolyGetMovedMathSurface(*support->surface, transformation);
      // A reflection changes the sign, so 1 becomes -1, in step with MoveMesh, which turns the
      // triangles over in the same case.
      if (transformation.IsReflection()) support->orientation = -support->orientation;
    }
}

bool MoveMesh(QORPolyMeshImpl& mesh, const QORMathTransformation& transformation) {
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
    QORMathPoint position;
    mesh.GetVertexPosition(vertex, position);
    if (FAILED(mesh.SetVertexPosition(vertex, transformation * position))) return false;
  }
  MoveNormals(mesh, transformation);
  // Mirrored corners run the other way round, so each triangle is inverted to keep facing outwards
  // if it did before.
  if (transformation.IsReflection())
    for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) mesh.InvertTriangle(triangle);
  return true;
}

}  // namespace

zul::SharedPtr<QORIPolySurface> GeometryCopier::Copy(QORIPolySurface* source) {
  // The reference survives the nested Copy in CopyPart, because an unordered_map keeps its
  // elements in place when it grows. A null entry counts as not yet copied, so a failed surface is
  // tried again on the next call.
  auto& copy = _surfaces[source];
  if (copy || !source->CastToTriMesh()) return copy;
  const auto* const part = QORPolySubMesh::Cast(source);
  copy = part ? CopyPart(*part) : CopyMesh(*source->CastToTriMesh());
  if (copy && _transformation) MoveSupports(*copy, *_transformation);
  return copy;
}

zul::SharedPtr<QORIPolySurface> GeometryCopier::CopyMesh(QORIPolyMesh& source) const {
  const auto* const own = dynamic_cast<const QORPolyMeshImpl*>(&source);
  // Only a frozen QORPolyMeshImpl can be handed out in place of a copy, and only while nothing
  // moves it. With a transformation it is copied, moved and then frozen again.
  const bool staysFrozen = _implementation == QORPolyBodyCopier::Shared && own && own->IsFrozen();
  if (staysFrozen && !_transformation) return &source;
  const auto copy = Own(QORPolyMeshImpl::New(&source));
  if (_transformation && !MoveMesh(*copy, *_transformation)) return nullptr;
  if (staysFrozen || _implementation == QORPolyBodyCopier::Compact) copy->Freeze();
  return copy;
}

/// Parts of one mesh stay parts of one copy.
zul::SharedPtr<QORIPolySurface> GeometryCopier::CopyPart(const QORPolySubMesh& source) {
  const auto parent = Copy(source.GetParent());
  if (!parent) return nullptr;
  const auto copy = Own(QORPolySubMesh::New(parent->CastToTriMesh()));
  // The part's triangle numbers are used as numbers in the parent, so the parent's copy has to
  // keep the numbering of its source.
  for (const int triangle : QORIPolyMeshTriangleIterator(source)) copy->AddParentTriangle(triangle);
  copy->AddCopies(source.GetLayers());
  // Normals in the parent's layer were moved along with the parent; moving them here too would
  // apply the transformation twice.
  if (_transformation && copy->GetVertexNormalLayer() != copy->GetParent()->GetVertexNormalLayer())
    MoveNormals(*copy, *_transformation);
  return copy;
}

zul::SharedPtr<QORIPolyCurve> GeometryCopier::Copy(QORIPolyCurve* source) {
  const auto* const line = QORPolySurfaceVertexLine::Cast(source);
  const auto* const meshCurve = QORIPolyMeshCurve::Cast(source);
  const auto copy = line ? CopyLine(*line) : meshCurve ? CopyMeshCurve(*meshCurve) : CopyFreeCurve(*source);
  if (!copy) return nullptr;
  if (line || meshCurve) copy->AddCopies(source->GetLayers());
  if (_transformation) {
    MoveSupports(*copy, *_transformation);
    MoveTangents(*copy, *_transformation);
  }
  return copy;
}

zul::SharedPtr<QORIPolyCurve> GeometryCopier::CopyLine(const QORPolySurfaceVertexLine& source) {
  // The previous source line is asked through a bare pointer, so it must still exist when the next
  // one is copied. An unrelated line in between ends the sharing.
  const bool isJoined = _lastLine && _lastLine->IsJoinedTo(source);
  _lastLine = &source;
  return _lastLineCopy = Own(QORPolySurfaceVertexLine::New(source, Copy(source.GetSurface()).get(),
                                                           isJoined ? _lastLineCopy.get() : nullptr));
}

zul::SharedPtr<QORIPolyCurve> GeometryCopier::CopyMeshCurve(const QORIPolyMeshCurve& source) {
  const auto surface = Copy(source.GetMesh());
  if (!surface) return nullptr;
  const auto copy = Own(QORPolyMeshCurve::New(surface->CastToTriMesh()));
  for (const int vertex : QORPolyCurveVertexIterator(source)) {
    QORPolyMeshPointDef point;
    if (FAILED(source.GetMeshPoint(vertex, point)) || FAILED(copy->AppendVertex(point))) return nullptr;
  }
  copy->SetClosed(source.IsClosed());
  return copy;
}

zul::SharedPtr<QORIPolyCurve> GeometryCopier::CopyFreeCurve(const QORIPolyCurve& source) const {
  const auto copy = Own(QORPolyLine::New(&source));
  if (!copy || !_transformation) return copy;
  for (const int vertex : QORPolyCurveVertexIterator(*copy)) {
    QORMathPoint position;
    copy->GetVertexPosition(vertex, position);
    if (FAILED(copy->SetVertexPosition(vertex, Move(position)))) return nullptr;
  }
  return copy;
}

zul::SharedPtr<QORIPolyPoint> GeometryCopier::Copy(const QORIPolyPoint& source) const {
  QORMathPoint position;
  // The moved position is checked, since a finite coordinate can overflow to infinity when it is
  // scaled.
  if (FAILED(source.GetPosition(position)) || !Move(position).IsFinite()) return nullptr;
  return Own(QORPolyPoint::New(Move(position)));
}
