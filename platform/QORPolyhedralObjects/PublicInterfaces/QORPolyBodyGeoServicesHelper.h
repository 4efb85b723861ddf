#pragma once

#include "QORPolyBody.h"
#include "QORPolyBodyNativeAttributes.h"

class QORSoftwareConfiguration;

/// Remembers the outcome of geometric checks. Only frozen meshes can be remembered: others may change at any
/// time.
class QOR_EXPORT QORPolyBodyGeoServicesHelper {
 public:
  /// 0 when the surface was found valid and cannot have changed since, else 1.
  static HRESULT IsGeoValid(const QORIPolySurface& surface);
  /// Notes the outcome on a frozen mesh; 1 when the surface is none.
  static HRESULT UpdateOrPutCertificate(QORIPolySurface& surface, bool valid);

  /// The outcome of the body's last check, 0 or 1; a negative tolerance means any. `needsCheck` says that
  /// there is none that still holds.
  static HRESULT IsGeoValid(const QORPolyBody& body, double tolerance, bool& needsCheck);
  /// Notes the outcome of a check with that tolerance; 1 when some face is not frozen or the body has no
  /// attributes.
  static HRESULT UpdateOrPutCertificate(QORPolyBody& body, bool valid, double tolerance);
  /// Notes who has examined the body, and under which settings. That says nothing about the outcome.
  /// `S_FALSE` when the body has no attributes.
  static HRESULT UpdateOrPutCertificate(QORPolyBody& body, const QORSoftwareConfiguration* configuration,
                                        int originLabel, int scaleCategory);
  /// The same for the mesh of one face. Copies of the mesh start without.
  static HRESULT UpdateOrPutCertificate(QORIPolySurface& surface,
                                        const QORSoftwareConfiguration* configuration, int originLabel,
                                        int scaleCategory);
  /// What the last of these calls has noted on the surface.
  static std::optional<QORPolyBodyNativeAttributes::Certificate> GetCertificate(
      const QORIPolySurface& surface);
};
