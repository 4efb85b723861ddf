#pragma once

#include "QORExport.h"
#include "QORResult.h"

class QORMathTransformation;
class QORPolyBody;

/// An offset of the caller's, with which an assembly problem shrinks a part that may penetrate the scene.
class QOR_EXPORT QORPolyBodyFuzzyOffset {
 public:
  virtual ~QORPolyBodyFuzzyOffset() = default;
  /// Offsets the placed bodies as one, inwards for a distance below 0, and counts the places where that went
  /// wrong. The last two arguments are always 0.
  virtual HRESULT Compute(QORPolyBody** bodies, QORMathTransformation** placements, unsigned count,
                          double offset, double accuracy, int* nbProblems, int, int) = 0;
  /// Writes the result, which the caller releases. It is null if nothing is left.
  virtual HRESULT GetResult(QORPolyBody*& body) = 0;
};
