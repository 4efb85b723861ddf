#pragma once

#include "QORIPolyMesh.h"

/// Halves the bars of an editable mesh that are longer than a limit. Run it until it has nothing left to do;
/// with a limit above 0 that comes to an end.
class QOR_EXPORT QORPolyLocalBisectionRefineOper {
 public:
  QORPolyLocalBisectionRefineOper(QORIPolyMesh& mesh, double longestBar)
      : _mesh(mesh), _longest(longestBar) {}

  /// Halves each such bar once. S_FALSE when none was halved.
  HRESULT Run();

 private:
  QORIPolyMesh& _mesh;
  double _longest;
};
