#pragma once

#include "QORExport.h"

class QORIPolyInterference;
class QORMathPoint;
struct QORPolyInterfDecoratedTriangle;

/// Hears what an interference operator finds while it runs. Several threads may tell it at once.
class QOR_EXPORT QORIPolyInterferenceObserver {
 public:
  virtual ~QORIPolyInterferenceObserver() = default;
  /// A record is complete; it stays the operator's.
  virtual void ProcessInterference(QORIPolyInterference* interference) = 0;
  /// Two triangles meet. The two points are the ends of their common segment, else their closest points.
  /// Told by the clash and the clash-and-clearance operator when they make one record for two objects.
  virtual void ProcessTrianglePair(QORPolyInterfDecoratedTriangle& first,
                                   QORPolyInterfDecoratedTriangle& second,
                                   const QORMathPoint* const points) = 0;

 protected:
  QORIPolyInterferenceObserver() = default;
  QORIPolyInterferenceObserver(const QORIPolyInterferenceObserver&) = default;
  QORIPolyInterferenceObserver& operator=(const QORIPolyInterferenceObserver&) = default;
};
