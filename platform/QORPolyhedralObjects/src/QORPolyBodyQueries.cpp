#include "QORPolyBodyQueries.h"

#include "JoinedMesh.h"
#include "QORIPolyMesh.h"
#include "QORMathTransformation.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyMeshQueries.h"

HRESULT QORPolyGetBoundingBox(const QORPolyBody& body, const QORMathTransformation* transformation,
                              QORMathBox& box) {
  QORMathBox around;
  for (const QORPolyFace* const face : body.GetFaces())
    if (const QORIPolyMesh* const mesh = face->GetMesh())
      if (const HRESULT result = Poly::AddToBox(*mesh, transformation, around); FAILED(result)) return result;
  for (const QORPolyEdge* const edge : body.GetEdges())
    for (const auto& use : edge->GetUses())
      if (!use.face)
        if (const HRESULT result = Poly::AddToBox(*use.curve, transformation, around); FAILED(result))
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
  return body.GetAttributes() ? body.GetAttributes()->sag.value_or(0.0) : 0.0;
}

HRESULT QORPolyIsSolidBody(const QORPolyBody& body) {
  if (body.GetAttributes() && body.GetAttributes()->dimensions[3])
    return *body.GetAttributes()->dimensions[3] ? S_OK : S_FALSE;
  return Poly::GetNbFacets(body) == 0 ? S_FALSE : QORPolyBodyIsClosed(body);
}
HRESULT QORPolyIsSkinBody(const QORPolyBody& body) {
  if (body.GetNbFaces() == 0) return S_FALSE;
  const HRESULT solid = QORPolyIsSolidBody(body);
  return FAILED(solid) ? solid : solid == S_OK ? S_FALSE : S_OK;
}
HRESULT QORPolyIsWireBody(const QORPolyBody& body) {
  return body.GetNbEdges() && !body.GetNbFaces() ? S_OK : S_FALSE;
}
HRESULT QORPolyIsPointBody(const QORPolyBody& body) {
  return body.GetNbVertices() && !body.GetNbEdges() && !body.GetNbFaces() ? S_OK : S_FALSE;
}

HRESULT QORPolyBodyIsClosed(const QORPolyBody& body) {
  JoinedMesh joined;
  const HRESULT result = joined.Build(body);
  return FAILED(result) ? result : joined.IsEven() ? S_OK : S_FALSE;
}

HRESULT QORPolyBodyIsGeometricallyClosed(const QORPolyBody& body) {
  JoinedMesh joined;
  const HRESULT result = joined.Build(body);
  if (FAILED(result)) return result;
  joined.JoinByPosition(false);
  return joined.IsBalanced() ? S_OK : S_FALSE;
}

int Poly::GetNbFacets(const QORPolyBody& body) {
  int count = 0;
  for (const QORPolyFace* const face : body.GetFaces()) count += face->GetSurface()->GetNbFacets();
  return count;
}
bool Poly::WithTriMeshOnly(const QORPolyBody& body) {
  for (const QORPolyFace* const face : body.GetFaces())
    if (!face->GetMesh()) return false;
  return true;
}
HRESULT Poly::SetSolidType(QORPolyBody& body) {
  if (!body.GetAttributes()) return E_FAIL;
  body.GetAttributes()->dimensions[3] = true;
  return S_OK;
}
