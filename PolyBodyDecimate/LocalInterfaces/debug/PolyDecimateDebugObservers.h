#pragma once

#include <memory>

#include "QORPolyBarGraphObserver.h"
#include "QORPolyBodyBarGraphCollapser.h"
#include "QORPolyBodyBarGraphDecimatorObserver.h"
#include "QORPolyBodyDecimatorObserver.h"

// The observers that print to `QORZULOutput::GetOut` when "DebugQORPolyBodyDecimator" gives a level. Below
// level 2 they pass over wrong types of nodes, and over single bars.

/// Checks a graph around each edit, and as a whole at its own start and end. It registers itself.
class QORPolyBodyBarGraphDebugObserver final : public QORPolyBodyBarGraphObserver {
 public:
  QORPolyBodyBarGraphDebugObserver(QORPolyBodyBarGraph& graph, int level);
  ~QORPolyBodyBarGraphDebugObserver() override;

  /// A node that is printed whenever an edit touches it; to be set from a debugger.
  int watchedNode = 0;

  HRESULT ReactToAddNode(QORPolyBarGraph&, int node) override;
  HRESULT PrepareToRemoveNode(QORPolyBarGraph&, int node) override;
  HRESULT ReactToAddBar(QORPolyBarGraph&, int node1, int node2, int bar) override;
  HRESULT PrepareToRemoveBar(QORPolyBarGraph&, int bar) override;
  HRESULT PrepareToMergeNodes(QORPolyBarGraph&, int kept, int removed) override;
  HRESULT ReactToMergeNodes(QORPolyBarGraph&, int kept, int removed) override;
  HRESULT PrepareToMergeBars(QORPolyBarGraph&, int node1, int kept, int node2, int removed) override;
  HRESULT ReactToSplitBar(QORPolyBarGraph&, int bar, int node, int newBar) override;

 private:
  enum Checks { Validity = 0, Adjacencies = 1, Faces = 2 };
  void FullCheck();
  void CheckNode(int node, int checks);
  void CheckBar(int bar);

  QORPolyBodyBarGraph& _graph;
  const int _level;
  bool _isDirty = true;  ///< edited since the last full check
};

/// Reports the nodes of each collapse that are not surrounded by sound triangles.
class QORPolyBodyBarGraphCollapserDebugObserver final : public QORPolyBodyBarGraphCollapser::Observer {
 public:
  explicit QORPolyBodyBarGraphCollapserDebugObserver(int level);
  ~QORPolyBodyBarGraphCollapserDebugObserver() override;

  void PrepareToCollapse(const QORPolyBodyBarGraph& graph, int kept, int merged) override;
  void ReactToCollapse(const QORPolyBodyBarGraph& graph, int kept, int merged) override;

 private:
  const int _level;
};

/// Prints each step with the cost of its bar.
class QORPolyBodyBarGraphDecimatorDebugObserver final : public QORPolyBodyBarGraphDecimatorObserver {
 public:
  explicit QORPolyBodyBarGraphDecimatorDebugObserver(int level);
  ~QORPolyBodyBarGraphDecimatorDebugObserver() override;

  void PrepareToCollapseBars(const QORRawCollint& bars) override;
  void PrepareToCollapseBar(unsigned bar, double cost, double squareLength) override;

 private:
  const int _level;
  unsigned _nbSteps = 0;
};

/// Reports the input, the stitching and the result of a decimator, and watches its graph.
class QORPolyBodyDecimatorDebugObserver final : public QORPolyBodyDecimatorObserver {
 public:
  explicit QORPolyBodyDecimatorDebugObserver(int level);
  ~QORPolyBodyDecimatorDebugObserver() override;

  void ReactToNewBarGraph(QORPolyBodyBarGraph& graph) override;
  void PrepareToDeleteBarGraph(QORPolyBodyBarGraph&) override { _graphObserver.reset(); }
  void PrepareToInitialize(const QORPolyBody& body, const QORIPolyBodyFrameLayers*,
                           const QORMathTransformation*) override;
  void PrepareToStitch(const QORPolyBodyBarGraph& graph) override;
  void ReactToStitch(const QORPolyBodyBarGraph& graph) override;
  void ReactToFinalize(const QORPolyBody* result, const QORIPolyBodyFrameLayers*) override;

 private:
  std::unique_ptr<QORPolyBodyBarGraphDebugObserver> _graphObserver;
  QORPolyBodyBarGraphCollapserDebugObserver _collapserObserver{1};
  const int _level;
};
