#pragma once

#include <span>
#include <unordered_map>
#include <vector>

#include "PolyDecimateGraph.h"

/// The tests that a bar has to pass before it collapses, and what they have to remember along **curves**,
/// which are chains of edge bars or boundary bars. It follows the edits of the graph as its observer.
///
/// Positions are those of the node that is left, one for each frame.
class QORPolyBodyDecimatorBarChecker final : private QORPolyBodyBarGraphObserver {
 public:
  using Positions = std::span<const QORMathPoint>;
  /// The line on which an edge bar lay before the decimation.
  struct Line {
    QORMathPoint first, second;
    double DistanceTo(const QORMathPoint& point) const;
  };

  QORPolyBodyDecimatorBarChecker(QORPolyBodyBarGraph& graph, bool mergeEdgeBars, bool recordLines);
  ~QORPolyBodyDecimatorBarChecker() override;
  QORPolyBodyDecimatorBarChecker(const QORPolyBodyDecimatorBarChecker&) = delete;
  QORPolyBodyDecimatorBarChecker& operator=(const QORPolyBodyDecimatorBarChecker&) = delete;

  void SetEdgeChordalDeviation(double deviation) { _edgeDeviation = deviation; }

  /// Returns true if curves stay within the edge deviation and no triangle turns by more than 60 degrees.
  bool CheckPlacement(int bar, int a, int b, Positions positions);
  /// Returns true if the surface does not pinch.
  bool CheckTopology(int a, int b, bool avoidDuplicates);
  /// Returns true if not all triangles at the two nodes collapse.
  bool LeavesTriangles(int a, int b) const;
  /// Returns true if no two edge bars leave a node in directions whose cosine reaches the limit.
  bool CheckEdgeBarAngles(int bar, int a, int b, Positions positions, double cosineLimit) const;
  const std::unordered_map<int, Line>& GetReferenceLines() const { return _lines; }

 private:
  /// A neighbour of the bar under test along its curve, and the deviation that the collapse would give it.
  struct SideBar {
    int bar = 0;
    double deviation = 0;
  };

  bool IsCurveBar(int bar) const { return _graph.IsEdgeBar(bar) || _graph.IsBoundaryBar(bar); }
  int FindNextCurveBar(int bar, int node) const;
  double GetDeviation(int bar) const;
  bool CheckSheets(int a, int b);
  bool CheckEdgeDeviation(int bar, int a, int b, Positions positions);
  bool CheckNormalDeviation(int node, int excluded, Positions positions) const;
  void RecordReferenceLines(int bar, int a, int b, const QORMathPoint& position);

  HRESULT PrepareToRemoveBar(QORPolyBarGraph&, int bar) override;
  HRESULT PrepareToMergeBars(QORPolyBarGraph&, int, int kept, int, int merged) override;

  QORPolyBodyBarGraph& _graph;
  const bool _mergeEdgeBars, _recordLines;
  double _edgeDeviation = 0;

  std::unordered_map<int, double> _deviations;  ///< how far a bar of a curve may be from what it replaces
  std::unordered_map<int, Line> _lines;
  int _currentBar = 0;
  SideBar _sideBars[2];
  std::vector<int> _marks;  ///< by node; the neighbours of a node under test hold `_stamp`
  int _stamp = 0;
};
