#pragma once

#include <memory>
#include <vector>

#include "QORMathPlane.h"
#include "QORMathTransformation.h"
#include "QORPolyBody.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyPolygonVertex3DPositionLayer.h"
#include "QORSoftwareConfiguration.h"
#include "QORTolerance.h"

/// Projects faces and wires onto a plane, as planar graphs in the plane's own coordinates.
///
///     std::unique_ptr<QORPolyPolygon2D> shadow;
///     QORPolyBodyToPolygon2DConverter().Project(*body.GetFace(1), shadow, plane);
///
/// A face becomes the regions around which its projected border winds: all that it covers, unless it is
/// folded over in that direction. A closed face has no border and gives nothing.
class QOR_EXPORT QORPolyBodyToPolygon2DConverter {
 public:
  using Polygon = std::unique_ptr<QORPolyPolygon2D>;
  using Positions = QORPolyPolygonVertex3DPositionLayer;

  void SetSoftwareConfiguration(QORSoftwareConfiguration* configuration) { _configuration = configuration; }
  /// Handed to the planar operators, whose results are exact with and without one. Not owned; null for none.
  void SetTolerant(const QORTolerance* tolerance) { _tolerance = tolerance; }
  /// What the layer gets for each vertex: the point on the plane (true, the default) or the point of the
  /// source, transformed.
  void Set3DLayerMode(bool isOnPlane) { _isOnPlane = isOnPlane; }

  /// Adds the projection to the polygon, which is made when it is null. The transformation comes first. With
  /// `turnsLoops`, border loops run counter-clockwise around what they cover, whichever way the mesh looks.
  HRESULT Project(const QORIPolyMesh& mesh, Polygon& polygon, const QORMathPlane& plane,
                  Positions* positions = nullptr, const QORMathTransformation* transformation = nullptr,
                  bool turnsLoops = false) const;
  /// 1, and nothing made, when the face has no mesh.
  HRESULT Project(const QORPolyFace& face, Polygon& polygon, const QORMathPlane& plane,
                  Positions* positions = nullptr, const QORMathTransformation* transformation = nullptr,
                  bool turnsLoops = false) const;
  /// Appends one polygon for each face, in their order and perhaps empty, and one for all wires together when
  /// there are any. `positions` gets a layer for each of them. 1 when some face has no mesh; after a failure
  /// nothing was appended.
  HRESULT Project(const QORPolyBody& body, std::vector<Polygon>& polygons, const QORMathPlane& plane,
                  std::vector<Positions>* positions = nullptr,
                  const QORMathTransformation* transformation = nullptr, bool turnsLoops = false) const;

 private:
  class Projection;
  HRESULT PrivateProjectWires(const QORPolyBody& body, const Projection& projection,
                              QORPolyPolygon2D& polygon, Positions& positions) const;

  const QORTolerance* _tolerance = nullptr;
  zul::SharedPtr<QORSoftwareConfiguration> _configuration;
  bool _isOnPlane = true;
};
