#pragma once

#include <array>
#include <vector>

#include "PolyOverlayForward.h"
#include "QORResult.h"

/// Where a side of a point, or a tip, lies on an element that holds it.
///
/// Parameters are the weights of the element's vertices: (1, 0, 0) on a tip, those of the two tips and a 0 on
/// a bar, those of the three corners on a triangle. Unless it says otherwise, nothing here changes the
/// overlay.
namespace PolyOverlay {

/// The weights of the first and of the second tip of a bar.
using BarParameters = std::array<double, 2>;

/// The support of the copoint must be the element or a part of its border. Fails where it is seen not to be.
HRESULT GetCopointParametersOnElement(QORPolyOverlayElement* element, const QORPolyCopoint* copoint,
                                      double parameters[3]);
HRESULT GetCopointParametersOnBar(QORPolyOverlayBar* bar, const QORPolyCopoint* copoint,
                                  double parameters[3]);
/// Returns S_FALSE, and zeros, for a copoint on a side that has no coordinates.
HRESULT GetCopointParametersOnTriangle(QORPolyOverlayTriangle* triangle, const QORPolyCopoint* copoint,
                                       double parameters[3]);
/// The same for a copoint on the bar of a known side, which runs from corner `side` to the next one. The
/// orientation is positive when the bar runs that way too.
HRESULT PlaceBarParametersOnTriangleSide(const QORPolyCopoint* copoint, int side, int orientation,
                                         double parameters[3]);

/// The tip must be an end of the bar or be joined to it by a point.
HRESULT GetTipParametersOnBar(QORPolyOverlayTip* tip, QORPolyOverlayBar* bar, double parameters[2]);
/// Appends every place at which the tip is known on the bar. Fails when the list is still empty.
HRESULT CollectTipParametersOnBar(QORPolyOverlayTip* tip, QORPolyOverlayBar* bar,
                                  std::vector<BarParameters>& places);  // spare
/// By the kind of the element, one of the operations before and after this one. On a tip all parameters are
/// 0.
HRESULT GetTipParametersOnElement(QORPolyOverlayTip* tip, QORPolyOverlayElement* element,
                                  double parameters[3]);
/// The tip must be a corner of the triangle, or an implicit tip in it or on one of its sides.
HRESULT GetTipCoordinatesOnElement(QORPolyOverlayTip* tip, QORPolyOverlayTriangle* triangle,
                                   double parameters[3]);

/// Returns the tips that a bar carries between two tips on it, either of which may be an end, in the bar's
/// order.
std::vector<QORPolyOverlayTip*> GetTipsBetween(const QORPolyOverlayBar* bar, const QORPolyOverlayTip* a,
                                               const QORPolyOverlayTip* b);

/// Expresses a place on a bar, which may be implicit, on the smallest element of the mesh that holds it.
HRESULT TransferParametersToExplicitElement(const double onBar[3], QORPolyOverlayBar* bar,
                                            QORPolyOverlayElement*& element, double parameters[3]);

/// Where weights on a bar or a triangle are exactly 0, replaces the element by the tip or bar of it that
/// holds the place, and the weights by those on that one.
void ReduceToSubElement(QORPolyOverlayElement*& element, double weights[3]);

}  // namespace PolyOverlay
