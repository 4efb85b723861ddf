/*
 * Hands one offset distance and the output body to the thickness engine, and takes back its body
 * and code, even after a failure.
 */
#include "QORPolyBodyOffsetOperator.h"

#include "QORPolyBodyOffsetThicknessImpl.h"

HRESULT QORPolyBodyOffsetOperator::Run(const QORPolyBody& body, const QORMathTransformation* transformation,
                                       QORPolyBodyUnaryObserver* observer) {
  QORPolyBodyOffsetThicknessImpl engine;
  engine.SetOutputBody(_result.get());
  engine.SetOffsetValue(_offset);
  const HRESULT result = engine.Run(body, transformation, observer, nullptr);
  _result = engine.GetResult();
  return result;
}
