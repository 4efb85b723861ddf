#pragma once

#include "QORPolyBody.h"

class QORMathTransformation;
class QORPolyBodyUnaryObserver;

/// Copies bodies. The copy has the same cells in the same order, and all numbers of vertices and triangles
/// are those of the source.
class QOR_EXPORT QORPolyBodyCopier {
 public:
  enum MeshImplementation {
    Editable = 0,  ///< every mesh becomes an editable copy; parts of a mesh stay parts of it
    Compact = 1,   ///< the same, and frozen at the end
    Shared = 4     ///< frozen meshes are shared unless they have to move, others become editable copies
  };
  explicit QORPolyBodyCopier(int meshImplementation = Shared) : _implementation(meshImplementation) {}

  /// Null when the source cannot be read or a moved point is not finite. Normals, analytic surfaces, sag and
  /// tolerance follow the transformation; one that mirrors turns the triangles, so that a solid stays one.
  /// The observer hears of all vertices, then edges, faces and volumes, once the copy is complete.
  zul::SharedPtr<QORPolyBody> DoCopy(const QORPolyBody& source,
                                     const QORMathTransformation* transformation = nullptr,
                                     QORPolyBodyUnaryObserver* observer = nullptr);

 private:
  class CellCopier;

  int _implementation;
};
