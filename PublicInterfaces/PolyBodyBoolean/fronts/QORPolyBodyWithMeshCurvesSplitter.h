#pragma once

#include "QORPolyBody.h"
#include "QORPolyBodyOverlayOptions.h"

/// Splits the faces of a body along those of its edges that are mesh curves on these faces. Let these run one
/// way wherever two of them meet: a ring whose halves run against each other may part nothing.
class QOR_EXPORT QORPolyBodyWithMeshCurvesSplitter {
 public:
  /// Whatever they say, a run is tolerant, with the default resolution.
  void SetOptions(const QORPolyBodyOverlayOptions& options) { _options = options; }

  /// Returns a body of the pieces, with normals and without volumes; a copy of the body when it has no mesh
  /// curve. Null after a failure, and when a mesh curve is not alone on its edge or does not lie wholly on a
  /// face of the body.
  zul::SharedPtr<QORPolyBody> Run(const QORPolyBody& body);

 private:
  QORPolyBodyOverlayOptions _options;
};
