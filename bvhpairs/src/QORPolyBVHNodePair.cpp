/*
 * Fills one side of a node pair and finds the mesh behind its user data.
 */
#include "QORPolyBVHNodePair.h"

#include "QORPolyBVHAttribute.h"

HRESULT QORPolyBVHNodePair::Side::Set(const QORBVHNodeConst* node_, QORIPolyMesh* mesh_,
                                      const QORMathTransformation* transformation_) {
  // A null node leaves the side untouched; a null transformation keeps the one already there.
  if (!node_) return E_INVALIDARG;
  node = node_;
  mesh = mesh_;
  if (transformation_) transformation = *transformation_;
  return S_OK;
}

QORIPolyMesh* QORPolyBVHNodePair::Side::GetUserMesh() const {
  const QORPolyBVHAttribute* const face = userData ? QORPolyBVHAttribute::Get(*userData) : nullptr;
  return face ? QORIPolyMesh::Cast(face->GetSurface(true)) : nullptr;
}
