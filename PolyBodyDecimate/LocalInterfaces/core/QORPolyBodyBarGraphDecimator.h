#pragma once

#include "QORPolyBodyBarGraphDecimatorObserver.h"
#include "QORPolyBodyDecimatorQMPlugin.h"

/// Decimates a body bar graph step by step. Both the decimator of bodies and the builder that joins and
/// decimates drive it.
class QORPolyBodyBarGraphDecimator {
 public:
  /// The observer is not owned, and may be null.
  explicit QORPolyBodyBarGraphDecimator(QORPolyBodyBarGraphDecimatorObserver* observer = nullptr)
      : _observer(observer) {}
  void SetObserver(QORPolyBodyBarGraphDecimatorObserver* observer) { _observer = observer; }

  void SetChordalDeviation(double deviation, double edgeDeviation);
  /// With a tolerance below 0 the whole boundary stays, else its corners that turn by more.
  void SetFreezeBoundaryBars(bool freeze, double tolerance);
  void SetConstraints(unsigned count, const double* weights);
  void SetAvoidDuplicateTriangles(bool flag) { _plugin.settings.avoidDuplicateTriangles = flag; }
  /// S_FALSE, and nothing changes, unless the value lies between -1 and 1.
  HRESULT SetEdgeBarAngleCosine(double cosine);
  void DoMergeEdgeBars(bool flag) { _plugin.settings.mergeEdgeBars = flag; }
  void DoEnsureOneTriangle(bool flag) { _plugin.settings.ensureOneTriangle = flag; }
  void DoDetectOutputSmoothEdgesAndRecomputeNormals(bool flag) {
    _plugin.settings.detectOutputSmoothEdges = flag;
  }
  void DoAllowVertexMerge(bool flag) { _plugin.settings.allowVertexMerge = flag; }
  void SetTargetPercentageObserver(QORPolyBodyBarGraphTargetPercentageObserver* observer) {
    _plugin.settings.target = observer;
  }

  /// The graph has to live until `Finalize`.
  HRESULT Initialize(QORPolyBodyBarGraph& graph);
  /// S_OK after a bar was collapsed or refused; S_FALSE when none is left.
  HRESULT Step();
  HRESULT PostProcess(QORSetOfInt& sharpBars) const { return _plugin.PostProcessSharpEdges(sharpBars); }
  HRESULT Finalize();

 private:
  QORPolyBodyDecimatorQMPlugin _plugin;
  QORPolyBodyBarGraphDecimatorObserver* _observer;
  QORPolyBodyBarGraph* _graph = nullptr;
  QORRawCollint _bars;  ///< of the step
};
