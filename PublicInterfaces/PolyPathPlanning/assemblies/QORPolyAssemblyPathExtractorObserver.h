#pragma once

#include "QORMathTransformation.h"
#include "QORPolyObserver.h"
#include "QORUnicodeString.h"

/// Follows the concentric search of an extractor. Beginnings are told in the order of registration, all else
/// in the opposite one.
class QOR_EXPORT QORPolyAssemblyPathExtractorObserver
    : public QORPolyObserver<QORPolyAssemblyPathExtractorObserver> {
 public:
  virtual void BeginExtraction(int method, int maxIterations, double smallStep, double minRadius,
                               double maxRadius, int randomMode, double rotationMode,
                               const QORMathTransformation& start, const QORMathPoint& center) = 0;
  /// Is told the result. The value is 0 if the start was free, else -1.
  virtual void EndExtraction(HRESULT code, const QORMathTransformation& result, double value,
                             int startTested) = 0;
  /// Is never called.
  virtual void ReservedNotification() = 0;
  virtual void BeginRadiusBand(int concentricity, double lower, double upper, int nbTrials) = 0;
  /// Is told that another band is searched. On the way back the number of the band is negative.
  virtual void ReportRadiusBand(int concentricity, const double direction[4], double radius,
                                double largestAngle, int nbTrials, int nbTrialsSoFar, int,
                                QORUnicodeString message) = 0;
  /// Is told the first solution, after which the way back inwards starts.
  virtual void FirstSolutionFound(const QORMathTransformation& result, double value) = 0;
};
