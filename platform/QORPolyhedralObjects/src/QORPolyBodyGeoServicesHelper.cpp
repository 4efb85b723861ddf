#include "QORPolyBodyGeoServicesHelper.h"

#include <algorithm>

#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyMeshImpl.h"
#include "QORPolySubMesh.h"
#include "QORSoftwareConfiguration.h"

namespace {

struct Certificate final : QORIPolyLayer {
  static constexpr QORPolyClassId ClassId{"5B0C1A52-7E0F-4C5A-9A51-2A0B6D1E0009"};
  explicit Certificate(bool valid_) : valid(valid_) {}
  QORPolyClassId GetClassId() const override { return ClassId; }
  const bool valid;
};

bool IsFrozen(QORIPolySurface* surface) {
  // Parts can get more triangles, whatever the state of their parent.
  const auto* const mesh = dynamic_cast<const QORPolyMeshImpl*>(surface);
  return mesh && mesh->IsFrozen();
}
bool IsFrozen(const QORPolyBody& body) {
  const auto faces = body.GetFaces();
  return std::all_of(faces.begin(), faces.end(),
                     [](const QORPolyFace* face) { return IsFrozen(face->GetSurface()); });
}

}  // namespace

HRESULT QORPolyBodyGeoServicesHelper::IsGeoValid(const QORIPolySurface& surface) {
  const auto layer = surface.GetLayer(Certificate::ClassId);
  return layer && static_cast<const Certificate&>(*layer).valid ? S_OK : S_FALSE;
}

HRESULT QORPolyBodyGeoServicesHelper::UpdateOrPutCertificate(QORIPolySurface& surface, bool valid) {
  if (!IsFrozen(&surface)) return S_FALSE;
  if (const auto old = surface.GetLayer(Certificate::ClassId)) surface.RemoveLayer(old.get());
  return surface.AddLayer(zul::MakeShared<Certificate>(valid).get());
}

HRESULT QORPolyBodyGeoServicesHelper::IsGeoValid(const QORPolyBody& body, double tolerance,
                                                 bool& needsCheck) {
  const auto* const attributes = body.GetAttributes();
  needsCheck =
      !attributes || !attributes->check || (tolerance >= 0 && tolerance != attributes->check->tolerance);
  return !needsCheck && attributes->check->valid ? S_OK : S_FALSE;
}

HRESULT QORPolyBodyGeoServicesHelper::UpdateOrPutCertificate(QORPolyBody& body, bool valid,
                                                             double tolerance) {
  if (!body.GetAttributes() || !IsFrozen(body)) return S_FALSE;
  body.GetAttributes()->check = {valid, tolerance};
  return S_OK;
}

HRESULT QORPolyBodyGeoServicesHelper::UpdateOrPutCertificate(QORPolyBody& body,
                                                             const QORSoftwareConfiguration* configuration,
                                                             int originLabel, int scaleCategory) {
  if (!body.GetAttributes()) return S_FALSE;
  body.GetAttributes()->certificate = {originLabel, GetZULLevel(configuration, "GetCertificateLevel"),
                                       scaleCategory};
  return S_OK;
}
