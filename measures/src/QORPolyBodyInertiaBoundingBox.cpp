#include "QORPolyBodyInertiaBoundingBox.h"

#include "ForEachTriangle.h"
#include "QORMathTransformation.h"
#include "QORPolyBody.h"

HRESULT QORPolyBodyInertiaBoundingBox::Compute(const QORPolyBody& body, const QORMathVector (&axes)[3],
                                               const QORMathPoint& origin, QORMathBox& box,
                                               bool inModelFrame) {
  const QORMath3x3Matrix toModel(axes[0], axes[1], axes[2]);
  QORMathTransformation toFrame;
  if (FAILED(QORMathTransformation(toModel, {}).ComputeInverse(toFrame))) return S_OK;

  QORMathBox extent;
  for (const QORPolyFace* const face : body.GetFaces()) {
    const QORIPolyMesh* const mesh = face->GetMesh();
    if (!mesh) return E_FAIL;
    const HRESULT result = ForEachTriangle(*mesh, [&](int, const auto&... corners) {
      (extent.AddInside(QORMathPoint() + toFrame * (corners - origin)), ...);
    });
    if (FAILED(result)) return result;
  }
  if (inModelFrame && !extent.IsEmpty())
    extent = QORMathBox(origin + toModel * extent.GetLow().ToVector(),
                        origin + toModel * extent.GetHigh().ToVector());
  box.AddInside(extent);
  return S_OK;
}
