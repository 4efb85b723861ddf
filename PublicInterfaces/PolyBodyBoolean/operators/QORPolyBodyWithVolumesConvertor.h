#pragma once

#include "QORPolyBody.h"
#include "QORSoftwareConfiguration.h"

class QORMathTransformation;
class QORPolyBodyNaryObserver;

/// Turns a solid without volumes into a body with the same faces and one volume for each region inside it.
/// Its shells must not cross each other. The result stands in the solid's own frame; the transformation,
/// which may be null, is only handed to the observer.
class QOR_EXPORT QORPolyBodyWithVolumesConvertor {
 public:
  /// The configuration is counted and may be null.
  void SetSoftwareConfiguration(QORSoftwareConfiguration* configuration) { _configuration = configuration; }

  /// The caller releases the result. S_FALSE, with `result` left alone, for a body that has volumes or is no
  /// solid. E_FAIL for one that encloses nothing.
  HRESULT Run(const QORPolyBody& body, const QORMathTransformation* transformation, QORPolyBody*& result,
              QORPolyBodyNaryObserver* observer = nullptr) const;
  /// Null in all these cases.
  zul::SharedPtr<QORPolyBody> Run(const QORPolyBody& body,
                                  const QORMathTransformation* transformation = nullptr,
                                  QORPolyBodyNaryObserver* observer = nullptr) const;

 private:
  zul::SharedPtr<QORSoftwareConfiguration> _configuration;
};
