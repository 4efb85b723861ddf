#pragma once

#include "QORPolyBody.h"
#include "QORSoftwareConfiguration.h"

class QORPolyBodyNaryObserver;

/// Takes a body apart where more than two triangles share a bar, or several fans a vertex: each sheet gets
/// vertices of its own there. No point moves and no crossing is looked for, so the sheets still touch.
class QOR_EXPORT QORPolyBodyMakeManifold {
 public:
  /// The configuration is counted and may be null.
  void SetSoftwareConfiguration(QORSoftwareConfiguration* configuration) { _configuration = configuration; }

  /// The caller releases the result, which has no volumes. The observer is never called.
  HRESULT Run(const QORPolyBody& body, QORPolyBody*& result, QORPolyBodyNaryObserver* observer = nullptr);

 private:
  zul::SharedPtr<QORSoftwareConfiguration> _configuration;
};
