#pragma once

#include <memory>

#include "PolyMap.h"
#include "QORPolyBodyDecimatorEdgeQuery.h"
#include "QORPolyBodyDecimatorObserver.h"
#include "QORPolyMeshTypeVisitor.h"
#include "QORResult.h"

class QORPolyBodyDecimatorCaptureObserver;
class QORPolyBodyUnaryObserver;
class QORTolerance;

/// Makes a body with fewer triangles and the same faces, edges and vertices, by collapsing the bars that
/// change its shape least. The result has no volumes. `QORPolyBodyJoinDecimateBuilder` can aim at a number of
/// triangles.
///
/// Call `Run`; or `Initialize`, then `Step` while it answers S_OK, then `Finalize`. The caller gets one
/// reference of the result and of its frame layers. The input is never changed.
class QOR_EXPORT QORPolyBodyDecimator {
 public:
  using MeshType = QORPolyMeshTypeVisitor::MeshType;

  /// The observer is not owned.
  explicit QORPolyBodyDecimator(QORPolyBodyDecimatorObserver* observer = nullptr);
  ~QORPolyBodyDecimator();

  // ---- options ----

  /// A point of the result lies within `deviation` of the planes of all triangles that it stands for; the
  /// default, 0, decimates nothing. Edges and boundaries move by at most `edgeDeviation`; below 0 it is the
  /// same value, and 0 also freezes the boundary. Both can be changed between steps.
  void SetChordalDeviation(double deviation, double edgeDeviation);
  /// No collapse makes an edge turn by this angle, in radians, or more at one node.
  void SetEdgeBarAngleLimiter(double angle);
  void DoFreezeBoundaryBars(unsigned char flag);
  /// Without these two flags the result has no normals, and no texture coordinates or layers of doubles.
  void DoProcessNormalLayer(unsigned char flag);
  void DoProcessTextureLayer(unsigned char flag);
  void DoKeepTextureCoordinatesInsideCharts(unsigned char flag);
  /// The first layers of doubles of the faces, times their weights, count as further coordinates: where they
  /// vary, triangles stay. They tie no vertex to a place. More than two make the first step fail with
  /// E_INVALIDARG.
  void DoProcessConstraints(unsigned count, const double* weights);
  /// First joins the boundaries that have exactly the same positions.
  void DoStitching(unsigned char flag);
  void DoCreateBoundaryEdges(unsigned char flag);
  /// Keeps two triangles from lying back to back. Without it, a shell smaller than the deviation can vanish.
  void DoAvoidDuplicateTriangles(unsigned char flag);
  /// Checks the result and removes the slivers that cross. The tolerance has to outlive the run. When
  /// crossings are left, `Finalize` answers S_FALSE; `Run` does not tell.
  void DoCheckForSelfIntersections(unsigned char flag, const QORTolerance* tolerance);
  /// On by default. Without it, unless the environment has "UseNewQORPolyBodyDecimator", `Finalize` does all
  /// the work, on one frame, by the deviations and the frozen boundary alone, and tells no observer. `Step`
  /// then does nothing.
  void DoUseNewDecimation(unsigned char flag);
  /// That frame, from 1.
  void SelectFrame(unsigned frame);

  // ---- stage by stage ----

  /// All frames of the layers are decimated together. The transformation moves the result.
  HRESULT Initialize(const QORPolyBody& body, const QORIPolyBodyFrameLayers* layers = nullptr,
                     const QORMathTransformation* transformation = nullptr,
                     const QORPolyBodyDecimatorEdgeQuery* query = nullptr);
  /// Tries one bar. S_FALSE when none is left.
  HRESULT Step();
  /// The map receives the input cell of each vertex, edge and face of the result; null for one that is new.
  HRESULT Finalize(QORPolyBody*& result, QORIPolyBodyFrameLayers*& resultLayers,
                   QORMapOfPtrToPtr* origins = nullptr);
  HRESULT Finalize(QORPolyBody*& result, QORIPolyBodyFrameLayers*& resultLayers,
                   QORPolyBodyUnaryObserver* observer, MeshType meshType);

  // ---- at once; S_FALSE, with a result, when nothing was decimated; after a failure there is none ----

  HRESULT Run(const QORPolyBody& body, const QORIPolyBodyFrameLayers& layers,
              const QORMathTransformation* transformation, QORPolyBody*& result,
              QORIPolyBodyFrameLayers*& resultLayers, QORMapOfPtrToPtr* origins = nullptr);
  HRESULT Run(const QORPolyBody& body, const QORMathTransformation* transformation, QORPolyBody*& result,
              QORMapOfPtrToPtr* origins = nullptr);
  HRESULT Run(const QORPolyBody& body, const QORMathTransformation* transformation, QORPolyBody*& result,
              QORPolyBodyUnaryObserver* observer, MeshType meshType);
  HRESULT Run(const QORPolyBody& body, const QORMathTransformation* transformation,
              const QORPolyBodyDecimatorEdgeQuery* query, QORPolyBody*& result,
              QORPolyBodyUnaryObserver* observer, MeshType meshType);

  /// The bar graph of a body, which the caller deletes; null when the body cannot be read.
  static QORPolyBodyBarGraph* NewBarGraph(const QORPolyBody& body, const QORIPolyBodyFrameLayers* layers,
                                          const QORMathTransformation* transformation, unsigned char normals,
                                          unsigned nbConstraints, unsigned char dataLayers,
                                          unsigned char insideCharts);

 private:
  class Impl;

  std::unique_ptr<QORPolyBodyDecimatorCaptureObserver> _capture;
  std::unique_ptr<Impl> _impl;
};
