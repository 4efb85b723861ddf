/*
 * Turns a triangle mesh into a body by cutting a copy of it into faces, either at its
 * discontinuities or into segments with geometric forms, and converting the decorated result. The
 * map of origins filled by the conversion leads from each face of the body back to its segment,
 * which is how the forms reach the faces.
 */
#include "QORPolyBodyFromMeshBuilder.h"

#include "PolyMeshArrays.h"
#include "QORPolyBodyBuilderCommun.h"
#include "QORPolyBodyFromDecoMeshBarsBuilder.h"
#include "QORPolyBodyGeometryLayer.h"
#include "QORPolyDiscontinuitySegmentation.h"
#include "QORPolyFrontSegmentation.h"

namespace {

void FillGeometryLayer(const QORPolyBody& body, const QORMapOfPtrToInt& origins,
                       const QORPolySegmentLayer& segments, QORPolyBodyGeometryLayer& forms) {
  for (const QORPolyFace* const face : body.GetFaces()) {
    QORPolyGeometricForm form;
    segments.GetGeometricForm(*origins.Find(face), form);
    forms.SetGeometricForm(face, form);
  }
  for (const QORPolyEdge* const edge : body.GetEdges()) forms.SetGeometricForm(edge, {});
}

}  // namespace

HRESULT QORPolyBodyFromMeshBuilder::Run(const QORIPolyMesh& mesh, zul::SharedPtr<QORPolyBody>& body,
                                        QORPolyBodyGeometryLayer* forms) const {
  // Any other mode leaves the copy null, which ends in E_FAIL below with the body already emptied.
  const auto copy = _mode == Discontinuities || _mode == Forms ? Poly::CopyMesh(mesh, nullptr) : nullptr;
  body.Reset();  // which may have held the mesh
  if (!copy) return E_FAIL;

  zul::SharedPtr<QORPolyDecoMeshBars> decorated;
  QORPolySegmentLayer segments;
  const HRESULT segmented = _mode == Forms ? QORPolyFrontSegmentation().Run(copy.get(), decorated, &segments)
                                           : QORPolyDiscontinuitySegmentation().Run(copy.get(), decorated);
  if (FAILED(segmented) || copy->GetNbTriangles() == 0) return E_FAIL;
  QORPolyBodyBuilderCommun common(decorated.get());
  // The converter makes edges only from bars, so the borders between faces have to be bars before
  // it runs.
  common.FillPolyBarsFromFaceBorders();
  common.FlagBarsUniform();

  QORMapOfPtrToInt origins;
  if (FAILED(QORPolyBodyFromDecoMeshBarsBuilder::Convert(*decorated, body, true, true, &origins)))
    return E_FAIL;
  if (forms) FillGeometryLayer(*body, origins, segments, *forms);
  // Not S_OK, so that a success code such as S_FALSE from the segmentation reaches the caller.
  return segmented;
}

zul::SharedPtr<QORPolyBody> QORPolyBodyFromMeshBuilder::Run(const QORIPolyMesh& mesh,
                                                            QORPolyBodyGeometryLayer* forms) const {
  zul::SharedPtr<QORPolyBody> body;
  Run(mesh, body, forms);
  return body;
}
