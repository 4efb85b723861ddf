#pragma once

#include "QORPolyRefCounted.h"
#include "QORResult.h"

class QORPolyPPPosition;

/// A distance between configurations that suits one problem better than the plain one. All threads of a
/// planning run ask the same object at once.
class QOR_EXPORT QORPolyPPConfigurationDistance : public QORPolyRefCounted {
 public:
  /// Writes the squared distance. If this fails, the plain distance is taken.
  virtual HRESULT SquareDistance(const QORPolyPPPosition& a, const QORPolyPPPosition& b, double& square) = 0;
  /// Writes a length that no point of the moving thing exceeds on its way along the segment, and of which
  /// each piece of the segment has its share. Segment tests count their steps by it, or by the distance if
  /// this fails.
  virtual HRESULT TravelLength(const QORPolyPPPosition& /*a*/, const QORPolyPPPosition& /*b*/,
                               double& /*length*/) const {
    return E_NOTIMPL;
  }
  /// Writes an image of the configuration in flat space, `GetImageDimension` numbers long, if that is above
  /// 0. No two images are farther apart than `SquareDistance` says. Searches for near configurations skip by
  /// them; without images they look at all.
  virtual void GetImage(const QORPolyPPPosition&, double* /*image*/) const {}
  virtual unsigned GetImageDimension() const { return 0; }
  /// Writes what `SquareDistance` gives for two configurations, from their images alone. Fails if these do
  /// not tell it; searches are faster where they do.
  virtual HRESULT SquareDistanceOfImages(const double* /*a*/, const double* /*b*/, double& /*square*/) const {
    return E_NOTIMPL;
  }
};
