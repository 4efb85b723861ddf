#pragma once

#include <memory>
#include <optional>

#include "QORIPolyCurveIterator.h"
#include "QORIPolySurfaceIterator.h"
#include "QORMathTransformation.h"
#include "QORPolyBody.h"
#include "QORPolyBodyPlanarSectionOperObserver.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyPolygonBarSurfaceLayer.h"
#include "QORPolyPolygonVertex3DPositionLayer.h"

class QORPolyParallelPlanesMeshIntersector;
class QORPolySpatialPartition2D;
class QORSoftwareConfiguration;

/// Cuts a body, some surfaces or curves by planes.
///
///     std::unique_ptr<QORPolyPolygon2D> section;
///     std::unique_ptr<QORPolyPolygonVertex3DPositionLayer> positions;
///     std::unique_ptr<QORPolyPolygonBarSurfaceLayer> surfaces;
///     QORPolyBodyPlanarSectionOper oper(QORPolyExactArithmetic(QORPolyExactArithmetic::Floating), body);
///     for (const QORMathPlane& level : planes)
///       if (oper.Run(level, section, positions, surfaces) == S_OK) use(*section);
///
/// The section is a planar graph in the plane's own coordinates (u, v). Of a solid it holds all regions that
/// the closed body has in common with the plane, also where the plane runs along faces: the faces of the
/// graph that are no holes. A corner or an edge that only touches the plane gives nothing. Of another body it
/// holds every line, and regions only where the body lies in the plane.
///
/// From the second of several parallel planes on, a run only reads what lies near its plane. Whatever is cut
/// must therefore stay as it is while the operator lives. One run at a time.
class QOR_EXPORT QORPolyBodyPlanarSectionOper {
 public:
  /// The transformation, which may be null, places the body. The body counts as a solid when it says so, or
  /// else when it is closed. Only the configuration has to live as long as the operator.
  QORPolyBodyPlanarSectionOper(const QORPolyExactArithmetic& arithmetic, const QORPolyBody& body,
                               const QORMathTransformation* transformation = nullptr,
                               const QORSoftwareConfiguration* configuration = nullptr);
  QORPolyBodyPlanarSectionOper(const QORPolyExactArithmetic& arithmetic, const QORPolyBody& body,
                               bool isSolid, const QORMathTransformation* transformation = nullptr,
                               const QORSoftwareConfiguration* configuration = nullptr);
  ~QORPolyBodyPlanarSectionOper();
  QORPolyBodyPlanarSectionOper(const QORPolyBodyPlanarSectionOper&) = delete;
  QORPolyBodyPlanarSectionOper& operator=(const QORPolyBodyPlanarSectionOper&) = delete;

  /// Points of surfaces within this distance count as lying on the plane. At first only rounding does. A
  /// plane through three points of a face that lie close together, or one whose numbers were rounded, misses
  /// the far end of that face by more: it would hold a ragged part of the face only.
  void SetHalfThickness(double halfThickness) { _halfThickness = halfThickness; }
  /// Not owned; null for none.
  void SetObserver(QORPolyBodyPlanarSectionOperObserver* observer);
  QORPolyBodyPlanarSectionOperObserver* GetObserver() const { return _observer; }

  /// The faces of the body. S_FALSE, with null for all three, when the plane cuts nothing; a failure leaves
  /// them as they were. The layers tell where the polygon's vertices lie in space and from which surface,
  /// which stays the body's, its bars come.
  HRESULT Run(const QORMathPlane& plane, std::unique_ptr<QORPolyPolygon2D>& polygon,
              std::unique_ptr<QORPolyPolygonVertex3DPositionLayer>& positions,
              std::unique_ptr<QORPolyPolygonBarSurfaceLayer>& surfaces,
              const QORPolySpatialPartition2D* partition = nullptr);
  /// Only these surfaces; those that are no meshes are passed over.
  HRESULT Run(const QORMathPlane& plane, QORIPolySurfaceIterator& iterator,
              std::unique_ptr<QORPolyPolygon2D>& polygon,
              std::unique_ptr<QORPolyPolygonVertex3DPositionLayer>& positions,
              std::unique_ptr<QORPolyPolygonBarSurfaceLayer>& surfaces,
              const QORPolySpatialPartition2D* partition = nullptr);
  /// Only these curves: single points, and bars where they run in the plane.
  HRESULT Run(const QORMathPlane& plane, QORIPolyCurveIterator& iterator,
              std::unique_ptr<QORPolyPolygon2D>& polygon,
              std::unique_ptr<QORPolyPolygonVertex3DPositionLayer>& positions,
              const QORPolySpatialPartition2D* partition = nullptr);

 private:
  struct Intersectors;
  QORPolyParallelPlanesMeshIntersector* GetIntersector(const QORIPolyMesh& mesh, const QORPolyFace* face);

  const QORMathTransformation* GetTransformation() const {
    return _transformation ? &*_transformation : nullptr;
  }

  const QORPolyExactArithmetic _arithmetic;
  const zul::SharedPtr<const QORPolyBody> _body;
  const bool _isSolid;
  const std::optional<QORMathTransformation> _transformation;
  const QORSoftwareConfiguration* const _configuration;
  double _halfThickness = 0.0;
  QORPolyBodyPlanarSectionOperObserver* _observer = nullptr;
  QORMathVector _normal;                        ///< of the planes that the intersectors were made for
  std::unique_ptr<Intersectors> _intersectors;  ///< by mesh
};
