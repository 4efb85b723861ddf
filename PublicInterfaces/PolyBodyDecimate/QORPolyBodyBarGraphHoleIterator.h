#pragma once

#include "QORPolyBodyBarGraphHoleBarIterator.h"

/// Walks over the **holes** that a `QORPolyBodyStitcher` can close: cracks inside a face, each with the
/// boundary bars around it.
class QOR_EXPORT QORPolyBodyBarGraphHoleIterator {
 public:
  virtual ~QORPolyBodyBarGraphHoleIterator() = default;

  virtual int Size() const = 0;
  virtual QORPolyBodyBarGraphHoleIterator& Begin() = 0;
  virtual bool End() const = 0;
  virtual QORPolyBodyBarGraphHoleIterator& operator++() = 0;
  /// The current hole, which lives as long as this iterator; null at the end.
  virtual QORPolyBodyBarGraphHoleBarIterator* GetHoleBarIterator() = 0;
  virtual double GetHoleValue() const = 0;  ///< always 0

 protected:
  QORPolyBodyBarGraphHoleIterator() = default;
};
