#pragma once

#include <vector>

#include "QORIPolyMesh.h"
#include "QORMathTransformation.h"
#include "QORPolyBooleanOper2D.h"
#include "QORPolyPolygonBarSurfaceLayer.h"
#include "QORPolyPolygonVertex3DPositionLayer.h"

/// Cuts one mesh by planes that share their normal. The first cut reads every triangle, later ones only those
/// near the plane. The mesh must not be edited in between.
class QOR_EXPORT QORPolyParallelPlanesMeshIntersector {
 public:
  enum Role {
    Sheet,             ///< bars have multiplicity 0; parts that lie in the plane become regions
    Skin,              ///< closed together with others; normals point out of the material
    InvertedSkin = -1  ///< the same with normals that point into it
  };

  /// The transformation places the mesh; it may be null and has to live as long as this object.
  QORPolyParallelPlanesMeshIntersector(const QORMathVector& normal, const QORIPolyMesh& mesh,
                                       const QORMathTransformation* transformation, Role role)
      : _normal(normal), _mesh(&mesh), _transformation(transformation), _role(role) {}

  /// Points within this distance count as lying on the plane.
  void SetHalfThickness(double halfThickness) { _halfThickness = halfThickness; }

  /// Adds the section to the boolean's polygon. For a skin, operand 0 gets what lies just above the plane and
  /// operand 1 what lies just below, each with the material on the left of its bars seen from the normal's
  /// tip: their union is all that the plane holds, also where it runs along faces.
  /// 0: the plane meets nothing, 1: bars were added.
  HRESULT Intersect(const QORMathPlane& plane, QORPolyBooleanOper2D& boolean,
                    QORPolyPolygonVertex3DPositionLayer& positions, QORPolyPolygonBarSurfaceLayer& surfaces);

 private:
  class Cut;
  void Sort();

  QORMathVector _normal;
  zul::SharedPtr<const QORIPolyMesh> _mesh;
  const QORMathTransformation* _transformation;
  Role _role;
  double _halfThickness = 0.0;

  static constexpr std::size_t BlockSize = 64;
  bool _wasCut = false;
  double _size = 0;             ///< largest sum of a point's coordinates
  std::vector<int> _triangles;  ///< by ascending lowest height along the normal; empty before the second cut
  std::vector<double> _lows;    ///< of these triangles
  std::vector<double> _highs;   ///< highest height in each block of them
};
