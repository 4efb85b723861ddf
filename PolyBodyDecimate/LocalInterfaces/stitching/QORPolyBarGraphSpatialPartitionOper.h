#pragma once

#include <unordered_map>
#include <vector>

#include "QORPolyBaseSpatialPartitionOper.h"
#include "QORResult.h"

class QORPolyBodyBarGraph;

/// A regular grid over nodes and bars of a body bar graph, in frame 0. An element has to be removed before it
/// moves.
class QORPolyBarGraphSpatialPartitionOper final : public QORPolyBaseSpatialPartitionOper {
 public:
  struct Cell {
    int number = 0;  ///< in the order in which the cells were made
    std::vector<int> nodes, bars;
  };

  QORPolyBarGraphSpatialPartitionOper(const QORMathBox& box, double width)
      : QORPolyBaseSpatialPartitionOper(box, width) {}
  void SetBarGraph(const QORPolyBodyBarGraph& graph) { _graph = &graph; }

  /// These take the boundary nodes and boundary bars whose types are in the masks.
  HRESULT AddNodesAndBars(int nodeTypes, int barTypes);
  HRESULT AddNodes(int nodeTypes);
  /// E_FAIL when the node lies outside the box.
  HRESULT AddNode(int node);
  HRESULT AddBar(int bar);
  void RemoveNode(int node);
  void RemoveBar(int bar);

  /// The other nodes within the distance.
  std::vector<int> GetNodesNear(int node, double distance) const;
  /// The bars of the cells within the distance whose **lines** come as near, in ascending number.
  std::vector<int> GetBarsNear(int node, double distance) const;
  std::vector<const Cell*> GetCellsNear(const QORMathPoint& point, double distance) const;

 private:
  static std::size_t GetKey(const CellIndex& index) {
    return (static_cast<std::size_t>(index[0]) * MostCells + index[1]) * MostCells + index[2];
  }
  Cell& GetCell(const CellIndex& index);
  QORRawColl<CellIndex> GetCellsOfBar(int bar) const;

  const QORPolyBodyBarGraph* _graph = nullptr;
  std::unordered_map<std::size_t, Cell> _cells;
};
