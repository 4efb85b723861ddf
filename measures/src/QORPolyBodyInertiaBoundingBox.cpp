/*
 * Extends a box by the extent of a body's face meshes, measured along the axes of a given frame.
 * The extent is gathered apart and added at the end, so a face that has no mesh or cannot be boxed
 * leaves the caller's box unchanged.
 */
#include "QORPolyBodyInertiaBoundingBox.h"

#include "QORMathTransformation.h"
#include "QORPolyBody.h"
#include "QORPolyBoundingVolumeCompute.h"

HRESULT QORPolyBodyInertiaBoundingBox::Compute(const QORPolyBody& body, const QORMathVector (&axes)[3],
                                               const QORMathPoint& origin, QORMathBox& box,
                                               bool inModelFrame) {
  const QORMathTransformation toModel(QORMath3x3Matrix(axes[0], axes[1], axes[2]), origin.ToVector());
  QORMathTransformation toFrame;
  if (FAILED(toModel.ComputeInverse(toFrame))) return S_OK;

  QORMathBox extent;
  for (const QORPolyFace* const face : body.GetFaces()) {
    if (!face->GetMesh()) return E_FAIL;
    QORMathBox ofFace;
    const HRESULT result =
        QORPolyBoundingVolumeCompute::ComputeBoxFromPolyMesh(*face->GetMesh(), ofFace, &toFrame);
    if (FAILED(result)) return result;
    extent.AddInside(ofFace);
  }
  if (inModelFrame && !extent.IsEmpty())
    extent = QORMathBox(toModel * extent.GetLow(), toModel * extent.GetHigh());
  // What the box already holds stays in it, so several bodies can share one box.
  box.AddInside(extent);
  return S_OK;
}
