#pragma once

#include "QORIPolyLayer.h"
#include "QORPolyBody.h"

/// Says that a body stands for a simple shape, such as a ball, for which its owner knows a formula. Derive
/// from it and add it to the body's layers; the library only hands it to a QORPolyPenetrationDataOper.
class QOR_EXPORT QORIPolyPrimitiveSupport : public QORIPolyLayer {
 public:
  static constexpr QORPolyClassId ClassId{"7C3E9B14-52A6-4D08-B1F7-6E20C4A9D3B5"};
  QORPolyClassId GetClassId() const final { return ClassId; }
};

/// Null when the body has none.
inline zul::SharedPtr<QORIPolyPrimitiveSupport> QORPolyGetSupport(const QORPolyBody& body) {
  return dynamic_cast<QORIPolyPrimitiveSupport*>(
      body.GetLayers().Find(QORIPolyPrimitiveSupport::ClassId).get());
}
