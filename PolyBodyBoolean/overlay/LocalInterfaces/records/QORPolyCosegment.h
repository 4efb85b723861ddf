#pragma once

#include "QORPolyOverlayCoelement.h"

/// A side of a segment.
class QORPolyCosegment : public QORPolyOverlayCoelement {
 public:
  // These two are defined with QORPolyOverlaySegment.
  inline QORPolyOverlaySegment* GetSegment() const;
  inline QORPolyCosegment* GetMate() const;
  QORPolyCosegment* GetNext() const { return static_cast<QORPolyCosegment*>(next); }

  /// Returns the side of the segment's begin point that belongs to this side; null without a support.
  QORPolyCopoint* GetBeginCopoint() const;
  /// The same at the end point.
  QORPolyCopoint* GetEndCopoint() const;
};
