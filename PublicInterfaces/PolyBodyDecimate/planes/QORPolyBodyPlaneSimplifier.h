#pragma once

#include <map>
#include <vector>

#include "QORIPolyMesh.h"
#include "QORMathBox.h"
#include "QORMathPlane.h"

class QORMathTransformation;
class QORPolyBody;

namespace Poly::Decimate {
class GriddedMesh;
}

/// Replaces the nearly flat regions of a body by a few large triangles, for viewing from afar. Points are
/// snapped down to a grid; triangles that hang together and are parallel form a **cluster**; each cluster is
/// laid into its plane, and its outline is simplified. The faces of the result are simplified one by one, so
/// they have no edges and may gape. It prints its stages to `QORZULOutput::GetOut`.
class QOR_EXPORT QORPolyBodyPlaneSimplifier {
 public:
  struct Cluster {
    QORMathPlane plane;
    unsigned identifier = 0;
    double area = 0;                       ///< on the grid
    std::vector<unsigned> triangles;       ///< from 0, among those that the grid has left
    zul::SharedPtr<QORIPolyMesh> surface;  ///< the result; null when its triangles cover nothing
    int mergedInto = -1;
    QORMathBox box;
    QORMathVector normalSum;
    int normalCount = 0;
  };
  using Clusters = std::map<unsigned, Cluster>;

  virtual ~QORPolyBodyPlaneSimplifier() = default;

  /// In degrees, against the first triangle of a cluster; opposite normals agree too. At first 1.
  void SetDihedralAngleTolerance(double degrees) { _angle = degrees; }
  /// How far an outline may move; at first 1.
  void SetDecimateClusterTolerance(double tolerance) { _outlineTolerance = tolerance; }
  /// At first, and unless it is above 0, it is 1. Normals are compared on the grid, so a slanted plane stays
  /// whole only if its triangles are some hundred times larger.
  void SetGridSize(double size) { _gridSize = size; }
  void DecimateCluster(bool) {}                          ///< outlines are always simplified
  void FillHolesFaces(bool flag) { _fillHoles = flag; }  ///< on at first
  /// Smaller clusters are dropped.
  void SetMinClusterTriangles(int count) { _minTriangles = count; }
  void SetMinClusterlArea(double area) { _minArea = area; }
  /// Parallel clusters that touch become one. Each counts as thicker by the tolerance, which is 1 at first.
  void SetClusterMerging(bool flag) { _merge = flag; }
  void SetClusterMergingTolerance(double tolerance) { _mergeTolerance = tolerance; }
  void ProcessTexCoords(bool flag) { _textures = flag; }

  /// One face for each cluster, moved by the transformation; the caller gets one reference. E_INVALIDARG when
  /// a position is not finite.
  HRESULT Run(const QORPolyBody& body, const QORMathTransformation& transformation,
              QORPolyBody*& result) const;
  HRESULT Run(const QORPolyBody& body, const QORMathTransformation& transformation, Clusters& clusters) const;

 private:
  using GriddedMesh = Poly::Decimate::GriddedMesh;

  bool AreParallel(const QORMathVector& a, const QORMathVector& b) const;
  HRESULT GridMesh(const QORPolyBody& body, const QORMathTransformation& transformation,
                   GriddedMesh& mesh) const;
  void DetectPlaneClusters(const GriddedMesh& mesh, Clusters& clusters) const;
  void FilterClusters(Clusters& clusters) const;
  static void OptimizeClusters(const GriddedMesh& mesh, Clusters& clusters);
  HRESULT MergeClusters(const GriddedMesh& mesh, Clusters& clusters) const;
  HRESULT ProjectAndSimplify(const GriddedMesh& mesh, Clusters& clusters) const;

  double _angle = 1, _outlineTolerance = 1, _gridSize = 1, _mergeTolerance = 1, _minArea = 0;
  int _minTriangles = 0;
  bool _fillHoles = true, _merge = false, _textures = false;
};
