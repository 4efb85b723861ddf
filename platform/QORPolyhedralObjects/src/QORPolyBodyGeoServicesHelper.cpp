/*
 * Keeps two kinds of record on surfaces and bodies: the outcome of a geometry check, and an origin
 * label with a level and a scale category. A surface carries them as layers and a body in its
 * native attributes, so a body without attributes gets neither and gives S_FALSE. An outcome is
 * taken only for frozen geometry, since it would no longer hold after a change.
 */
#include "QORPolyBodyGeoServicesHelper.h"

#include <algorithm>

#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyMeshImpl.h"
#include "QORSoftwareConfiguration.h"

namespace {

struct Certificate final : QORIPolyLayer {
  static constexpr QORPolyClassId ClassId{"5B0C1A52-7E0F-4C5A-9A51-2A0B6D1E0009"};
  explicit Certificate(bool valid_) : valid(valid_) {}
  QORPolyClassId GetClassId() const override { return ClassId; }
  const bool valid;
};

// Built on the same struct that bodies keep in their attributes, so GetCertificate can return that
// part as a plain copy.
struct OriginCertificate final : QORIPolyLayer, QORPolyBodyNativeAttributes::Certificate {
  static constexpr QORPolyClassId ClassId{"8A3F6D10-42C7-4E95-B8D1-6F0E2B7C9A54"};
  explicit OriginCertificate(const QORPolyBodyNativeAttributes::Certificate& certificate)
      : QORPolyBodyNativeAttributes::Certificate(certificate) {}
  QORPolyClassId GetClassId() const override { return ClassId; }
};

template <class Layer>
HRESULT ReplaceLayer(QORIPolySurface& surface, const zul::SharedPtr<Layer>& layer) {
  // The old layer goes first, so that a look-up by class id cannot find an outdated one beside the
  // new.
  if (const auto old = surface.GetLayer(Layer::ClassId)) surface.RemoveLayer(old.get());
  return surface.AddLayer(layer.get());
}

bool IsFrozen(QORIPolySurface* surface) {
  // Parts can get more triangles, whatever the state of their parent.
  const auto* const mesh = dynamic_cast<const QORPolyMeshImpl*>(surface);
  // A null surface, or one of another class, counts as not frozen.
  return mesh && mesh->IsFrozen();
}
bool IsFrozen(const QORPolyBody& body) {
  const auto faces = body.GetFaces();
  // True for a body without faces as well.
  return std::all_of(faces.begin(), faces.end(),
                     [](const QORPolyFace* face) { return IsFrozen(face->GetSurface()); });
}

}  // namespace

HRESULT QORPolyBodyGeoServicesHelper::IsGeoValid(const QORIPolySurface& surface) {
  const auto layer = surface.GetLayer(Certificate::ClassId);
  // A missing certificate and one that says invalid give the same answer. The static cast rests on
  // the class id belonging to this type alone.
  return layer && static_cast<const Certificate&>(*layer).valid ? S_OK : S_FALSE;
}

HRESULT QORPolyBodyGeoServicesHelper::UpdateOrPutCertificate(QORIPolySurface& surface, bool valid) {
  if (!IsFrozen(&surface)) return S_FALSE;
  return ReplaceLayer(surface, zul::MakeShared<Certificate>(valid));
}

HRESULT QORPolyBodyGeoServicesHelper::IsGeoValid(const QORPolyBody& body, double tolerance,
                                                 bool& needsCheck) {
  const auto* const attributes = body.GetAttributes();
  // A negative tolerance accepts a check made with any tolerance. Otherwise it must be exactly the
  // same: a check made with 0.1 does not answer for 0.2.
  needsCheck =
      !attributes || !attributes->check || (tolerance >= 0 && tolerance != attributes->check->tolerance);
  // The attributes are read only if no check is needed, which is so only if they and their check
  // exist.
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

HRESULT QORPolyBodyGeoServicesHelper::UpdateOrPutCertificate(QORIPolySurface& surface,
                                                             const QORSoftwareConfiguration* configuration,
                                                             int originLabel, int scaleCategory) {
  // Unlike the outcome of a check, this is put on a surface whether it is frozen or not.
  const QORPolyBodyNativeAttributes::Certificate certificate = {
      originLabel, GetZULLevel(configuration, "GetCertificateLevel"), scaleCategory};
  return ReplaceLayer(surface, zul::MakeShared<OriginCertificate>(certificate));
}

std::optional<QORPolyBodyNativeAttributes::Certificate> QORPolyBodyGeoServicesHelper::GetCertificate(
    const QORIPolySurface& surface) {
  const auto layer = surface.GetLayer(OriginCertificate::ClassId);
  if (!layer) return {};
  return static_cast<const OriginCertificate&>(*layer);
}
