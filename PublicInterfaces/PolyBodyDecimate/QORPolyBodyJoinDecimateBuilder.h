#pragma once

#include <memory>
#include <span>
#include <vector>

#include "InOutPolyBodyBarGraphMapping.h"
#include "QORPolyBody.h"
#include "QORPolyBodyJoinDecimateBuilderObserver.h"
#include "QORPolyBodyJoinDecimateBuilderParameter.h"
#include "QORPolyMeshTypeVisitor.h"

class QORPolyBodyBarGraphBodyBuilder;
class QORPolyBodyBarGraphBuilder;
class QORPolyBodyBarGraphDebugObserver;
class QORPolyBodyBarGraphDecimator;
class QORPolyBodyBarGraphTargetPercentageObserver;

/// Joins any number of bodies, stitches them, merges their faces and decimates them, each as far as the
/// options ask, and builds one body or several. The results have frozen meshes, whatever the mesh type, and
/// no volumes.
///
/// Add the bodies, then call `Run`; or `Initialize`, `Step` while it answers S_OK, `PostProcess`,
/// `BuildPolyBody` and `Finalize`. After that the builder takes new bodies.
class QOR_EXPORT QORPolyBodyJoinDecimateBuilder : public QORPolyBodyJoinDecimateBuilderParameter {
 public:
  using MeshType = QORPolyMeshTypeVisitor::MeshType;
  using EdgeQuery = QORPolyBodyBarGraphEdgeQuery;
  using Bodies = std::vector<zul::SharedPtr<QORPolyBody>>;

  /// Hears under which tag each cell of an added body is known.
  class InputCellObserver {
   public:
    virtual ~InputCellObserver() = default;
    virtual void ReactToInputCell(QORPolyCell* cell, unsigned tag) = 0;
    /// Comes first, with the output body, from 1, into which the cells go.
    virtual void SetOutputBodyIndex(unsigned index) = 0;
  };
  /// Hears of each cell of a result that comes from an input cell, with the tag of that one.
  class OutputCellObserver {
   public:
    virtual ~OutputCellObserver() = default;
    virtual void ReactToOutputCell(unsigned parentTag, QORPolyCell* cell) = 0;
  };
  /// Entry k - 1, which may be null, hears of the cells of output body k.
  using OutputCellObservers = std::span<const std::unique_ptr<OutputCellObserver>>;

  /// The observer is not owned.
  explicit QORPolyBodyJoinDecimateBuilder(QORPolyBodyJoinDecimateBuilderObserver* observer = nullptr);
  ~QORPolyBodyJoinDecimateBuilder();

  /// Without `newOutputBody` it goes into the same output body as the one before it. S_FALSE when a face is
  /// missing from the groups of the targets.
  HRESULT AddPolyBody(const QORPolyBody& body, const QORMathTransformation* transformation = nullptr,
                      InputCellObserver* observer = nullptr, bool newOutputBody = false);

  /// Stitches and merges faces; the query, which may be null, holds edges back from merging. E_FAIL without a
  /// body.
  HRESULT Initialize(const EdgeQuery* query = nullptr);
  /// Tries one bar. S_FALSE when none is left.
  HRESULT Step();
  HRESULT PostProcess();
  /// One body of all; the caller gets one reference. The observer hears of the cells of the first output
  /// body.
  HRESULT BuildPolyBody(QORPolyBody*& body, OutputCellObserver* observer = nullptr,
                        MeshType = QORPolyMeshTypeVisitor::Compact);
  /// One for each output body; their faces have no edges and vertices.
  HRESULT BuildPolyBody(Bodies& bodies, OutputCellObservers observers,
                        MeshType = QORPolyMeshTypeVisitor::Compact);
  HRESULT Finalize();

  /// All stages. S_FALSE, with a result, when some stage had nothing to do. After E_FAIL the added bodies are
  /// forgotten as well.
  HRESULT Run(QORPolyBody*& body, OutputCellObserver* observer = nullptr,
              MeshType = QORPolyMeshTypeVisitor::Compact);
  HRESULT Run(QORPolyBody*& body, const EdgeQuery* query, OutputCellObserver* observer, MeshType);
  HRESULT Run(Bodies& bodies, const EdgeQuery* query, OutputCellObservers observers, MeshType);
  /// The same; null after a failure.
  zul::SharedPtr<QORPolyBody> Run(OutputCellObserver* observer = nullptr,
                                  MeshType = QORPolyMeshTypeVisitor::Compact);
  zul::SharedPtr<QORPolyBody> Run(const EdgeQuery* query, OutputCellObserver* observer, MeshType);

  /// Of the graph as it is now. E_FAIL without one.
  HRESULT GetBoundingBox(QORMathBox& box) const;
  int GetNbBars() const;
  QORPolyBodyJoinDecimateBuilderObserver* GetObserver() const { return m_Observer; }
  void SetObserver(QORPolyBodyJoinDecimateBuilderObserver* observer);
  unsigned char DoJournaling() const { return m_DoJournaling; }
  void SetDoJournaling(unsigned char flag) { m_DoJournaling = flag; }
  InOutPolyBodyBarGraphMapping& GetInOutPolyBodyBarGraphMapping() { return m_Mapping; }

 private:
  void InitializedAddPolyBodyParameter();
  /// Hands the present parameters to the decimator and tells the observer, before each step anew.
  void InitializedStepParameter();
  void CreateBarGraph();
  HRESULT Stitch();
  HRESULT ComputeCurvatureLayer();
  HRESULT ProcessSharpEdges();
  HRESULT BuildPolyBody(QORPolyBodyBarGraphBodyBuilder& builder,
                        std::span<zul::SharedPtr<QORPolyBody>> bodies,
                        std::span<OutputCellObserver* const> observers);
  template <class Build>
  HRESULT RunStages(const EdgeQuery* query, const Build& build);

  bool m_AddPolyBodyParametersSet = false, m_DecimationParametersSet = false;
  bool m_MergeFacesAllowed = true;  ///< not while groups of faces have targets
  std::unique_ptr<QORPolyBodyBarGraphBuilder> m_BarGraphBuilder;
  std::unique_ptr<QORPolyBodyBarGraphDecimator> m_Decimator;
  std::unique_ptr<QORPolyBodyBarGraph> m_BarGraph;
  QORPolyBodyJoinDecimateBuilderObserver* m_Observer = nullptr;
  std::unique_ptr<QORPolyBodyBarGraphDebugObserver> m_DebugObserver;
  std::unique_ptr<QORPolyBodyBarGraphTargetPercentageObserver> m_TargetPercentageObserver;
  InOutPolyBodyBarGraphMapping m_Mapping;
  QORSetOfInt m_SharpEdges;  ///< bars
  unsigned m_NbOutputBodies = 0;
};
