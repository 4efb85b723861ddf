#pragma once

#include <memory>
#include <vector>

#include "PolyDecimateDebugObservers.h"
#include "QORPolyBodyBarGraphDecimator.h"
#include "QORPolyBodyDecimator.h"

/// The stages behind `QORPolyBodyDecimator`.
class QORPolyBodyDecimator::Impl {
 public:
  struct Options {
    double deviation = 0, edgeDeviation = 0, edgeBarCosine = 1;
    bool freeze = false, normals = false, textures = false, insideCharts = false;
    bool stitching = false, boundaryEdges = false, avoidDuplicates = false, newDecimation = true;
    std::vector<double> weights;                    ///< of the constraints
    const QORTolerance* sliverTolerance = nullptr;  ///< null: crossings are not looked for
    unsigned frame = 1;
  };
  Options options;

  explicit Impl(QORPolyBodyDecimatorObserver* observer);
  ~Impl() { ReleaseGraph(); }

  /// Calls `event` for each observer of the chain.
  template <class Event>
  void Tell(const Event& event) const {
    for (QORPolyBodyDecimatorObserver* observer = _observer; observer; observer = observer->Next())
      event(*observer);
  }
  /// Hands the deviations to a decimation that is under way.
  void UpdateDeviation();

  HRESULT Initialize(const QORPolyBody& body, const QORIPolyBodyFrameLayers* layers,
                     const QORMathTransformation* transformation, const QORPolyBodyDecimatorEdgeQuery* query);
  HRESULT Step();
  HRESULT Finalize(QORPolyBody*& result, QORIPolyBodyFrameLayers*& resultLayers,
                   QORPolyBodyUnaryObserver* observer, MeshType meshType);
  /// All three. With layers, the observer does not hear `Begins`.
  HRESULT Run(const QORPolyBody& body, const QORIPolyBodyFrameLayers* layers,
              const QORMathTransformation* transformation, const QORPolyBodyDecimatorEdgeQuery* query,
              QORPolyBody*& result, QORIPolyBodyFrameLayers*& resultLayers,
              QORPolyBodyUnaryObserver* observer, MeshType meshType);

 private:
  class Origins;
  using Body = zul::SharedPtr<QORPolyBody>;
  using Layers = zul::SharedPtr<QORIPolyBodyFrameLayers>;

  bool IsOnOldPath() const;
  HRESULT PrepareGraph(const QORPolyBodyDecimatorEdgeQuery* query);
  HRESULT BuildResult(Body& result, Layers& layers, QORPolyBodyUnaryObserver* observer, MeshType meshType);
  HRESULT RemoveSlivers(Body& body, QORPolyBodyUnaryObserver* observer, MeshType meshType) const;
  HRESULT FinalizeOldPath(Body& result, Layers& layers);
  /// Deletes the graph, after telling the observers.
  void ReleaseGraph();
  void DeleteGraph();

  QORPolyBodyDecimatorObserver* _observer;  ///< the head of the chain
  std::unique_ptr<QORPolyBodyDecimatorDebugObserver> _debugObserver;
  std::unique_ptr<QORPolyBodyBarGraphDecimatorDebugObserver> _coreDebugObserver;

  // From `Initialize` to `Finalize`.
  std::unique_ptr<QORPolyBodyBarGraph> _graph;
  std::unique_ptr<QORPolyBodyBarGraphDecimator> _core;  ///< from the first step on
  Poly::Map<int, QORPolyCell*> _inputCells;             ///< by tag
  const QORPolyBody* _input = nullptr;
  const QORIPolyBodyFrameLayers* _inputLayers = nullptr;
};
