/*
 * Answers questions about a whole body: its box, its sag, its facet count, and whether it is a
 * solid, skin, wire or point body. The kind follows from which cells there are, except that a
 * solid is told by a stored attribute or, without one, by whether the body is closed. The yes or
 * no answers are S_OK and S_FALSE, which both pass SUCCEEDED, so compare with S_OK.
 */
#include "QORPolyBodyQueries.h"

#include "QORIPolyMesh.h"
#include "QORMathTransformation.h"
#include "QORPolyBodyIsClosed.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBoundingVolumeCompute.h"

HRESULT QORPolyGetBoundingBox(const QORPolyBody& body, const QORMathTransformation* transformation,
                              QORMathBox& box) {
  // Gathered apart, so that a failure leaves the caller's box as it was. On success the caller's
  // box is extended, not replaced.
  QORMathBox around;
  for (const QORPolyFace* const face : body.GetFaces())
    if (const QORIPolyMesh* const mesh = face->GetMesh())
      if (const HRESULT result =
              QORPolyBoundingVolumeCompute::ComputeBoxFromPolyMesh(*mesh, around, transformation);
          FAILED(result))
        return result;
  // Only curves and points without a face are added; those on a face are left to its mesh.
  for (const QORPolyEdge* const edge : body.GetEdges())
    for (const auto& use : edge->GetUses())
      if (!use.face)
        if (const HRESULT result =
                QORPolyBoundingVolumeCompute::ComputeBoxFromPolyCurve(*use.curve, around, transformation);
            FAILED(result))
          return result;
  QORMathPoint position;
  for (const QORPolyVertex* const vertex : body.GetVertices())
    for (const auto& use : vertex->GetPointUses())
      if (!use.face && SUCCEEDED(use.point->GetPosition(position)))
        around.AddInside(transformation ? *transformation * position : position);
  if (around.IsEmpty()) return E_FAIL;
  box.AddInside(around);
  return S_OK;
}

double QORPolyGetSag(const QORPolyBody& body) {
  // An unset sag and missing attributes both give 0.
  return body.GetAttributes() ? body.GetAttributes()->sag.value_or(0.0) : 0.0;
}

HRESULT QORPolyIsSolidBody(const QORPolyBody& body) {
  // A stored answer wins over the shape, even if the body has since been opened or closed.
  if (body.GetAttributes() && body.GetAttributes()->dimensions[3])
    return *body.GetAttributes()->dimensions[3] ? S_OK : S_FALSE;
  return Poly::GetNbFacets(body) == 0 ? S_FALSE : QORPolyBodyIsClosed::IsBodyClosed(body);
}
HRESULT QORPolyIsSkinBody(const QORPolyBody& body) {
  if (body.GetNbFaces() == 0) return S_FALSE;
  // A failed test for a solid is passed on, not taken for a no.
  const HRESULT solid = QORPolyIsSolidBody(body);
  return FAILED(solid) ? solid : solid == S_OK ? S_FALSE : S_OK;
}
HRESULT QORPolyIsWireBody(const QORPolyBody& body) {
  return body.GetNbEdges() && !body.GetNbFaces() ? S_OK : S_FALSE;
}
HRESULT QORPolyIsPointBody(const QORPolyBody& body) {
  return body.GetNbVertices() && !body.GetNbEdges() && !body.GetNbFaces() ? S_OK : S_FALSE;
}

int Poly::GetNbFacets(const QORPolyBody& body) {
  int count = 0;
  for (const QORPolyFace* const face : body.GetFaces()) count += face->GetSurface()->GetNbFacets();
  return count;
}
bool Poly::WithTriMeshOnly(const QORPolyBody& body) {
  // A body without faces passes.
  for (const QORPolyFace* const face : body.GetFaces())
    if (!face->GetMesh()) return false;
  return true;
}
HRESULT Poly::SetSolidType(QORPolyBody& body) {
  if (!body.GetAttributes()) return E_FAIL;
  // From now on QORPolyIsSolidBody answers S_OK without looking at the shape.
  body.GetAttributes()->dimensions[3] = true;
  return S_OK;
}
void Poly::LetShapeTellSolid(QORPolyBody& body) {
  QORPolyBodyNativeAttributes* const attributes = body.GetAttributes();
  // Only a stored false is cleared; true and unset stay. Afterwards QORPolyIsSolidBody goes by the
  // shape again.
  if (attributes && attributes->dimensions[3] == false)
    attributes->dimensions[2] = attributes->dimensions[3] = std::nullopt;
}
