#include "QORPolyBodyFromMeshBuilder.h"

#include "QORPolyBodyFromDecoMeshBarsBuilder.h"
#include "QORPolyBodyGeometryLayer.h"
#include "QORPolyDiscontinuitySegmentation.h"
#include "QORPolyFrontSegmentation.h"

HRESULT QORPolyBodyFromMeshBuilder::Run(const QORIPolyMesh& mesh, zul::SharedPtr<QORPolyBody>& body,
                                        QORPolyBodyGeometryLayer* forms) const {
  body.Reset();
  QORPolyDecoMeshBars decorated;
  if (FAILED(decorated.Append(mesh, nullptr, 0))) return E_FAIL;
  HRESULT segmented = E_FAIL;
  std::vector<QORPolyGeometricForm> formOf;
  if (_mode == Discontinuities) segmented = QORPolyDiscontinuitySegmentation::Run(decorated);
  if (_mode == Forms) segmented = QORPolyFrontSegmentation::Run(decorated, formOf);
  if (FAILED(segmented) || decorated.triangles.empty()) return E_FAIL;

  QORMapOfPtrToInt origins;
  if (FAILED(QORPolyBodyFromDecoMeshBarsBuilder::Convert(decorated, true, body, &origins))) return E_FAIL;
  formOf.resize(std::max<std::size_t>(formOf.size(), body->GetNbFaces()));  // free forms
  if (forms)
    for (const QORPolyFace* const face : body->GetFaces())
      forms->SetGeometricForm(face, formOf[*origins.Find(face) - 1]);
  return segmented;
}
