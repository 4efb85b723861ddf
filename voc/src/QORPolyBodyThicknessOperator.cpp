/*
 * Passes the settings of this operator to an engine, lets it run on the body, and takes over the
 * engine's result.
 */
#include "QORPolyBodyThicknessOperator.h"

#include "QORPolyBodyOffsetThicknessImpl.h"

HRESULT QORPolyBodyThicknessOperator::Run(const QORPolyBody& body,
                                          const QORMathTransformation* transformation,
                                          QORPolyBodyUnaryObserver* observer,
                                          AdvancedGeoObserver* advancedObserver) {
  QORPolyBodyOffsetThicknessImpl engine;
  engine.SetOutputBody(_result.get());
  engine.SetThicknessValues(_first, _second);
  engine.SetHeterogeneousMode(_heterogeneous);
  // A side of 0 means that no volume thickness was asked for, so the engine keeps its own setting.
  if (_volumeSide != 0) engine.SetVolumeThickness(_volumeSide, _volumeThickness);
  engine.SetOrthogonalBorderShift(_borderShift);
  engine.CleanInvalidityInput(_cleanInput);
  const HRESULT result = engine.Run(body, transformation, observer, advancedObserver);
  // The result is taken whatever the code says, so callers must check the code first.
  _result = engine.GetResult();
  return result;
}
