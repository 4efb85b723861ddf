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
  /// Chooses the cells that are left out of a copy.
  class QOR_EXPORT Filter {
   public:
    virtual ~Filter() = default;
    /// Returns true to leave the cell out.
    virtual bool operator()(const QORPolyCell& cell) const = 0;
  };

  explicit QORPolyBodyCopier(int meshImplementation = Shared) : _implementation(meshImplementation) {}

  /// Null when the source cannot be read or a moved point is not finite. Cells keep their tags. Normals,
  /// tangents, analytic surfaces, sag and tolerance follow the transformation; one that mirrors turns the
  /// triangles, so that a solid stays one.
  ///
  /// The observer hears of all vertices, then edges, faces and volumes, once the copy is complete, and of
  /// their points and triangles if it asks for them. `Begins`, `Result` and `Ends` are left to the caller. A
  /// `QORPolyBodyCopierIndicesObserver` makes the copy close the gaps in the numbers of its meshes.
  zul::SharedPtr<QORPolyBody> DoCopy(const QORPolyBody& source,
                                     const QORMathTransformation* transformation = nullptr,
                                     QORPolyBodyUnaryObserver* observer = nullptr);

  /// Adds the copy to another body, behind the cells that it has and under new tags. Volumes are copied only
  /// if it can have any; its attributes and layers stay. After a failure it has the cells that it had.
  HRESULT DoCopy(const QORPolyBody& source, const QORMathTransformation* transformation, QORPolyBody& target,
                 QORPolyBodyUnaryObserver* observer = nullptr, const Filter* filter = nullptr);

 private:
  class CellCopier;

  int _implementation;
};
