#pragma once

#include "QORPolyBodyGeometryLayer.h"
#include "QORPolyDecoMeshBars.h"

/// Cuts a mesh into regions of triangles that lie on one plane, sphere, cylinder or cone each; what is left
/// is cut into free forms.
///
/// From each triangle that is still free, the forms that its neighbourhood suggests are grown as far as they
/// fit, and the largest region stays. A region only counts when its points lie much closer to the form than
/// they need to: one that ends where the tolerance is used up is a piece of something else. Neither the
/// numbers of triangles nor their order have a say.
class QORPolyMeshSegmentOper {
 public:
  /// Gives each triangle the number of its region, from 1, as its face. `forms` tells what region i is at i
  /// - 1.
  static void Run(QORPolyDecoMeshBars& mesh, std::vector<QORPolyGeometricForm>& forms);
};
