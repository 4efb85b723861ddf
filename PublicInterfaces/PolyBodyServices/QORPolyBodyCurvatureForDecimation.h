#pragma once

#include <span>

#include "QORPolyBody.h"
#include "QORUnicodeString.h"

class QORPolyBodyBarGraph;

/// Gives each vertex of a surface a weight from 0 to 1 that grows with its mean curvature, so that decimation
/// can spare what is bent.
///
/// The weights span the range of what was measured, without its outliers, whatever that range is: on an even
/// sphere they show little but rounding. They stand in a layer of doubles named `GetCurvatureLayerId`.
class QOR_EXPORT QORPolyBodyCurvatureForDecimation {
 public:
  static QORUnicodeString GetCurvatureLayerId();

  /// Weights are raised to the exponent: above 1 spares only the sharpest places. Each face is measured by
  /// itself, and its border counts as bent. `layer` receives the layer's name.
  static HRESULT Compute(QORPolyBody& body, QORUnicodeString& layer, double exponent);
  /// One range for all bodies; null ones are passed over.
  static HRESULT Compute(std::span<QORPolyBody* const> bodies, QORUnicodeString& layer, double exponent);
  /// In every frame of the graph. Around a node, faces count together when they have the same normal there:
  /// on a sharp edge each side has its own weight.
  static HRESULT Compute(QORPolyBodyBarGraph& graph, double exponent);
};
