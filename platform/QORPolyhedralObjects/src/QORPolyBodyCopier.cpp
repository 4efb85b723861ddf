#include "QORPolyBodyCopier.h"

#include "GeometryCopier.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyUnaryObserver.h"
#include "QORPolySurfaceVertex.h"

/// Adds the twin of one cell after the other to a body, with the same tag and flags. The cells that it names
/// must be there already.
class QORPolyBodyCopier::CellCopier {
 public:
  CellCopier(QORPolyBody& body, GeometryCopier& geometry) : _body(body), _geometry(geometry) {}

  template <class Cell>
  bool AddAll(std::span<Cell* const> cells) {
    for (const Cell* const cell : cells) {
      _body._lastTag = cell->GetTag() - 1;
      QORPolyCell* const twin = Add(*cell);
      if (!twin) return false;
      twin->SetFlags(cell->GetFlags());
    }
    return true;
  }

 private:
  QORPolyFace* TwinOf(const QORPolyFace* face) const {
    return face ? _body.GetFace(face->GetIndex()) : nullptr;
  }
  QORPolyVertex* TwinOf(const QORPolyVertex* vertex) const {
    return vertex ? _body.GetVertex(vertex->GetIndex()) : nullptr;
  }

  QORPolyCell* Add(const QORPolyFace& face) {
    return _body.MakeFace(_geometry.Copy(face.GetSurface()).get());
  }

  QORPolyCell* Add(const QORPolyVertex& vertex) {
    QORPolyVertex* const twin = _body.MakeVertex();
    for (const auto& use : vertex.GetPointUses())
      if (QORPolyFace* const face = TwinOf(use.face)) {
        const int place = QORPolySurfaceVertex::Cast(use.point.get())->GetSurfaceVertex();
        const auto point = zul::SharedPtr<QORPolySurfaceVertex>::Attach(
            QORPolySurfaceVertex::New(face->GetSurface(), place));
        if (FAILED(_body.FaceAddVertex(face, twin, point.get()))) return nullptr;
      } else {
        const auto point = _geometry.Copy(*use.point);
        if (!point) return nullptr;
        twin->_points.push_back({nullptr, point});
      }
    return twin;
  }

  QORPolyCell* Add(const QORPolyEdge& edge) {
    QORPolyEdge* const twin = _body.NewEdge(TwinOf(edge.GetStartVertex()), TwinOf(edge.GetEndVertex()));
    for (const auto& use : edge.GetUses()) {
      const auto curve = _geometry.Copy(use.curve.get());
      if (!curve) return nullptr;
      if (!use.face)
        twin->_uses.push_back({nullptr, curve, use.side, use.orbit});
      else if (FAILED(_body.FaceAddEdge(TwinOf(use.face), twin, curve.get(), use.side)))
        return nullptr;
    }
    return twin;
  }

  QORPolyCell* Add(const QORPolyVolume& volume) {
    QORPolyVolume* const twin = _body.MakeVolume();
    for (const auto& use : volume.GetFaceUses())
      _body.VolumeAddFace(twin, TwinOf(use.face), use.orientation, use.qualifier);
    return twin;
  }

  QORPolyBody& _body;
  GeometryCopier& _geometry;
};

namespace {

void MoveAttributes(QORPolyBodyNativeAttributes& attributes, const QORMathTransformation& transformation) {
  if (transformation.IsIsometry()) return;
  for (std::optional<double>* length : {&attributes.sag, &attributes.tolerance})
    if (*length) **length *= transformation.GetLargestStretch();
}

void TellOrigins(const QORPolyBody& copy, const QORPolyBody& source, QORPolyBodyUnaryObserver& observer) {
  for (int i = 1; i <= copy.GetNbVertices(); ++i) observer.EndVertex(copy.GetVertex(i), source.GetVertex(i));
  for (int i = 1; i <= copy.GetNbEdges(); ++i) observer.EndEdge(copy.GetEdge(i), source.GetEdge(i));
  for (int i = 1; i <= copy.GetNbFaces(); ++i) observer.EndFace(copy.GetFace(i), source.GetFace(i));
  for (int i = 1; i <= copy.GetNbVolumes(); ++i) observer.EndVolume(copy.GetVolume(i), source.GetVolume(i));
}

}  // namespace

zul::SharedPtr<QORPolyBody> QORPolyBodyCopier::DoCopy(const QORPolyBody& source,
                                                      const QORMathTransformation* transformation,
                                                      QORPolyBodyUnaryObserver* observer) {
  const auto body = source.GetAttributes() ? QORPolyBody::NewNative(source.HasVolumeList())
                                           : QORPolyBody::New(source.HasVolumeList());
  // Before the faces come: they make the body forget its last check, which says nothing of a copy that was
  // moved or can be edited.
  if (QORPolyBodyNativeAttributes* const attributes = body->GetAttributes()) {
    *attributes = *source.GetAttributes();
    if (transformation) MoveAttributes(*attributes, *transformation);
  }
  body->GetLayers().AddCopies(source.GetLayers().GetAll());

  GeometryCopier geometry(_implementation, transformation);
  CellCopier cells(*body, geometry);
  if (!cells.AddAll(source.GetFaces()) || !cells.AddAll(source.GetVertices()) ||
      !cells.AddAll(source.GetEdges()) || !cells.AddAll(source.GetVolumes()))
    return nullptr;
  body->_lastTag = source._lastTag;
  if (observer) TellOrigins(*body, source, *observer);
  return body;
}
