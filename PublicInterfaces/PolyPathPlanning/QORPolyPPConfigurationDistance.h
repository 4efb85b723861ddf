#pragma once

#include "QORPolyRefCounted.h"
#include "QORResult.h"

class QORPolyPPPosition;

/// A distance between configurations that suits one problem better than the plain one. All threads of a
/// planning run ask the same object at once.
class QOR_EXPORT QORPolyPPConfigurationDistance : public QORPolyRefCounted {
 public:
  /// After a failure the plain distance is taken.
  virtual HRESULT SquareDistance(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                 double& square) const = 0;
  /// A length that no point of the moving thing exceeds on its way along the segment, and of which a piece of
  /// the segment has its share. Segment tests count their steps by it; after a failure, by the distance.
  virtual HRESULT TravelLength(const QORPolyPPPosition& /*a*/, const QORPolyPPPosition& /*b*/,
                               double& /*length*/) const {
    return E_NOTIMPL;
  }
  /// So many leading coordinates are lengths whose plain distance never exceeds this one. Searches for near
  /// configurations skip by them.
  virtual int GetNbBoundingCoordinates() const { return 0; }
};
