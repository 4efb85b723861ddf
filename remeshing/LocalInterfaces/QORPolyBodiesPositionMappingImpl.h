#pragma once

#include <memory>
#include <vector>

#include "PolyMap.h"
#include "QORIPolyBodiesPositionMapping.h"
#include "QORPolyBody.h"
#include "QORPolyPointMeshDistanceAccelerator.h"

class QORMAPSPolyVertices;
class QORPolyBodyCopierIndicesObserver;

/// The mapping from a simplified body to its projection body, which lies on it: a point goes to the nearest
/// point of those triangles of the projection body that lie over its own.
class QORPolyBodiesPositionMappingImpl final : public QORIPolyBodiesPositionMapping {
 public:
  /// `source` is a copy of `decimated`, as `copy` has recorded it. `points` tells where the vertices that
  /// `decimated` has lost lie in it; `target` still has them all.
  QORPolyBodiesPositionMappingImpl(const QORPolyBody& source, const QORPolyBody& target,
                                   const QORPolyBody& decimated, const QORPolyBodyCopierIndicesObserver& copy,
                                   QORMAPSPolyVertices& points);

  const QORPolyBody* GetSourcePolyBody() const override { return _source.get(); }
  const QORPolyBody* GetTargetPolyBody() const override { return _target.get(); }
  bool CanMapEdgePoints() const override { return true; }
  bool CanMapMeshPoints() const override { return true; }
  HRESULT MapEdgePoint(const PolyEdgePoint& point, const QORPolyBody* source,
                       PolyEdgePoint& mapped) const override;
  HRESULT MapMeshPoint(const PolyMeshPoint& point, const QORPolyBody* source,
                       PolyMeshPoint& mapped) const override;

 private:
  /// The triangles of the target that may lie over one of the source.
  struct Candidates {
    std::vector<int> triangles;
    std::unique_ptr<QORPolyPointMeshDistanceAccelerator> accelerator;  ///< where they are many
  };
  /// Where a bar of the target's edge starts on the source's.
  struct BarStart {
    int sourceBar;
    double parameter;
  };
  using FaceMapping = std::vector<Candidates>;  ///< by triangle of the source
  using EdgeMapping = std::vector<BarStart>;    ///< for each bar of the target, in order

  static EdgeMapping MapEdge(const QORPolyEdge& decimated, const QORPolyEdge& target);
  static FaceMapping MapFace(const QORPolyFace& decimated, const QORPolyFace& target,
                             const QORMapOfIntToInt& sourceTriangles, QORMAPSPolyVertices& points);

  zul::SharedPtr<const QORPolyBody> _source, _target;
  std::vector<FaceMapping> _faces;
  std::vector<EdgeMapping> _edges;
};
