#pragma once

#include "QORMathBox.h"
#include "QORPolyBodySweptVolumeOper.h"

/// Thins a list of positions before a sweep. A position goes when moving straight between those that stay
/// before and after it passes within the tolerance. The first and the last stay, unless they are alone and
/// the same. After a failure the list is as it was.
class QOR_EXPORT QORPolyBodySweptVolumeServices {
 public:
  /// Measures at the corners of the box. The array comes from `new[]`; it is freed and replaced by another
  /// such. E_INVALIDARG without placements, for an empty box and for a tolerance below 0.
  static HRESULT FilterPositions(QORMathTransformation*& placements, unsigned& count, double tolerance,
                                 const QORMathBox& box);
  /// The same with the box of a mesh; E_FAIL when it has no vertices.
  static HRESULT FilterPositions(QORMathTransformation*& placements, unsigned& count, double tolerance,
                                 const QORIPolyMesh* mesh);
  /// Measures at every vertex of the mesh, which each layer has to know. The tolerance has to be above 0.
  static HRESULT FilterPositions(QORPolyBodySweptVolumeOper::PositionLayers& layers, double tolerance,
                                 const QORIPolyMesh* mesh);
};
