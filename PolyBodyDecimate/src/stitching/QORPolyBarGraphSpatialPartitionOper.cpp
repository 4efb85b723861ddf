/*
 * Sorts nodes and bars of a graph into grid cells, so that those near a node are found without a
 * walk over the whole graph. A node goes into the cell of its position, a bar into each cell that
 * GetCellsOfBar gives. The queries collect candidates from the occupied cells around a node and
 * then test the distance itself. Removal looks the cells up from current positions, so nodes and
 * bars must be removed before their nodes move.
 */
#include "QORPolyBarGraphSpatialPartitionOper.h"

#include <algorithm>

#include "PolyDecimateGraph.h"

using namespace Poly::Decimate;
using Partition = QORPolyBarGraphSpatialPartitionOper;

Partition::Cell& Partition::GetCell(const CellIndex& index) {
  Cell& cell = _cells[GetKey(index)];
  // The new cell is already counted in the size, so numbers start at 1, and 0 marks a cell that
  // was just created.
  if (!cell.number) cell.number = static_cast<int>(_cells.size());
  return cell;
}

QORRawColl<Partition::CellIndex> Partition::GetCellsOfBar(int bar) const {
  return GetBarCellsFromPoints(_graph->GetPosition(_graph->Node0(bar)),
                               _graph->GetPosition(_graph->Node1(bar)));
}

HRESULT Partition::AddNodesAndBars(int nodeTypes, int barTypes) {
  if (const HRESULT result = AddNodes(nodeTypes); FAILED(result)) return result;
  for (const int bar : Bars(*_graph))
    if ((_graph->GetBarType(bar) & barTypes) && _graph->IsBoundaryBar(bar)) AddBar(bar);
  return S_OK;
}

HRESULT Partition::AddNodes(int nodeTypes) {
  if (!_graph) return E_FAIL;
  // Stops at the first node that has no cell; nodes added before it stay in the grid.
  for (const int node : Nodes(*_graph))
    if ((_graph->GetNodeType(node) & nodeTypes) && _graph->IsBoundaryNode(node) && FAILED(AddNode(node)))
      return E_FAIL;
  return S_OK;
}

HRESULT Partition::AddNode(int node) {
  CellIndex index;
  if (!_graph || !GetCellFromPoint(_graph->GetPosition(node), index)) return E_FAIL;
  GetCell(index).nodes.push_back(node);
  return S_OK;
}

HRESULT Partition::AddBar(int bar) {
  if (!_graph) return E_FAIL;
  for (const CellIndex& index : GetCellsOfBar(bar)) GetCell(index).bars.push_back(bar);
  return S_OK;
}

void Partition::RemoveNode(int node) {
  if (CellIndex index; GetCellFromPoint(_graph->GetPosition(node), index))
    std::erase(GetCell(index).nodes, node);
}

void Partition::RemoveBar(int bar) {
  for (const CellIndex& index : GetCellsOfBar(bar)) std::erase(GetCell(index).bars, bar);
}

std::vector<const Partition::Cell*> Partition::GetCellsNear(const QORMathPoint& point,
                                                            double distance) const {
  std::vector<const Cell*> cells;
  CellIndex low, high;
  if (!GetCells(point, distance, low, high)) return cells;
  // Uses find rather than GetCell, so that a query creates no cells.
  for (int x = low[0]; x <= high[0]; ++x)
    for (int y = low[1]; y <= high[1]; ++y)
      for (int z = low[2]; z <= high[2]; ++z)
        if (const auto found = _cells.find(GetKey({x, y, z})); found != _cells.end())
          cells.push_back(&found->second);
  return cells;
}

std::vector<int> Partition::GetNodesNear(int node, double distance) const {
  std::vector<int> nodes;
  const QORMathPoint& position = _graph->GetPosition(node);
  for (const Cell* const cell : GetCellsNear(position, distance))
    for (const int other : cell->nodes)
      if (other != node && position.SquareDistanceTo(_graph->GetPosition(other)) <= distance * distance)
        nodes.push_back(other);
  return nodes;
}

std::vector<int> Partition::GetBarsNear(int node, double distance) const {
  std::vector<int> bars;
  const QORMathPoint& position = _graph->GetPosition(node);
  for (const Cell* const cell : GetCellsNear(position, distance))
    for (const int bar : cell->bars) {
      const QORMathPoint& start = _graph->GetPosition(_graph->Node0(bar));
      const QORMathVector along = _graph->GetPosition(_graph->Node1(bar)) - start;
      // The norm of the cross product is the bar length times the distance to the bar's line, so
      // squares can be compared without a division. For a bar from (0,0,0) to (2,0,0), a node at
      // (1,1,0) and distance 1, this is 4 <= 1 * 4. A bar without length would pass for every node
      // and is left out.
      if (along.SquareNorm() > 0 &&
          ((position - start) ^ along).SquareNorm() <= distance * distance * along.SquareNorm())
        bars.push_back(bar);
    }
  // A bar is collected once for each cell it lies in, and unique drops only neighbouring repeats,
  // hence the sort.
  std::sort(bars.begin(), bars.end());
  bars.erase(std::unique(bars.begin(), bars.end()), bars.end());
  return bars;
}
