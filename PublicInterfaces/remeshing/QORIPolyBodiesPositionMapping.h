#pragma once

#include "QORPolyRefCounted.h"
#include "QORResult.h"

class QORPolyBody;

/// Leads from points of one body, the source, to points of another one with the same cells, the target. It
/// holds both bodies, which must not be edited, and any number of threads may use it at once.
class QOR_EXPORT QORIPolyBodiesPositionMapping : public QORPolyRefCounted {
 public:
  /// A point in a triangle of a face.
  struct PolyMeshPoint {
    PolyMeshPoint() = default;
    PolyMeshPoint(int face_, int triangle_, const double* weights_)
        : face(face_), triangle(triangle_), weights{weights_[0], weights_[1], weights_[2]} {}

    int face = 0;  ///< its place in the body's list, from 1
    int triangle = 0;
    double weights[3] = {};  ///< of the triangle's corners
  };
  /// A point on a bar of an edge.
  struct PolyEdgePoint {
    PolyEdgePoint() = default;
    PolyEdgePoint(int edge_, int bar_, double parameter_) : edge(edge_), bar(bar_), parameter(parameter_) {}

    int edge = 0;          ///< its place in the body's list, from 1
    int bar = 0;           ///< counted from 1 along the edge: bar b joins its points b and b + 1
    double parameter = 0;  ///< 0 at the start of the bar, 1 at its end
  };

  /// No reference is added.
  virtual const QORPolyBody* GetSourcePolyBody() const = 0;
  virtual const QORPolyBody* GetTargetPolyBody() const = 0;
  virtual bool CanMapEdgePoints() const = 0;
  virtual bool CanMapMeshPoints() const = 0;
  /// Both return E_FAIL, and leave `mapped` as it was, when `source` is not the source body or has no such
  /// point.
  virtual HRESULT MapEdgePoint(const PolyEdgePoint& point, const QORPolyBody* source,
                               PolyEdgePoint& mapped) const = 0;
  virtual HRESULT MapMeshPoint(const PolyMeshPoint& point, const QORPolyBody* source,
                               PolyMeshPoint& mapped) const = 0;

 protected:
  QORIPolyBodiesPositionMapping() = default;
};
