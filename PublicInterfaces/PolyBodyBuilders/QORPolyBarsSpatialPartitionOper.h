#pragma once

#include <cstdint>

#include "PolyMap.h"
#include "QORIPolyMesh.h"
#include "QORPolyBars.h"
#include "QORPolyBaseSpatialPartitionOper.h"

/// A grid that files vertices and bars of a mesh by where they lie, to find those near a place. Only cells
/// that hold something take memory.
///
/// Mesh and bars are not held. E_FAIL when one that is needed is missing, or has no such vertex or bar.
class QOR_EXPORT QORPolyBarsSpatialPartitionOper : public QORPolyBaseSpatialPartitionOper {
 public:
  using QORPolyBaseSpatialPartitionOper::QORPolyBaseSpatialPartitionOper;

  HRESULT Set(const QORIPolyMesh* mesh, const QORPolyBars* bars);
  /// Sets the mesh, without bars, and enters the vertices up to the first that fails.
  HRESULT AddVertices(const QORIPolyMesh* mesh, const QORRawCollint& vertices);
  /// Sets both and enters all bars and their vertices, up to the first that fails.
  HRESULT AddVerticesAndBars(const QORIPolyMesh* mesh, const QORPolyBars* bars);

  /// E_FAIL for one outside the box.
  HRESULT AddVertex(int vertex);
  HRESULT AddBar(int bar);
  // These look where it lies now: take it out before it moves.
  HRESULT RemoveVertex(int vertex);
  HRESULT RemoveBar(int bar);

  /// The indices of the cells that the bar crosses.
  HRESULT GetBarCells(int bar, QORRawCollint& x, QORRawCollint& y, QORRawCollint& z) const;
  /// Appends the other vertices that are at most that far from the vertex, ascending.
  HRESULT GetVertices(int vertex, double radius, QORRawCollint& vertices) const;
  /// Adds the bars in the cells within the radius whose line, without ends, passes at most that far from the
  /// vertex; bars without length have none. The list is then ascending, without repetitions.
  HRESULT GetBars(int vertex, double radius, QORRawCollint& bars) const;
  /// 0 when none is within the radius; of equally close ones the one met last.
  HRESULT GetClosestVertexToPosition(const QORMathPoint& position, double radius, int& vertex) const;

 private:
  struct Cell {
    QORRawCollint vertices, bars;
  };
  Cell& FindOrMakeCell(const CellIndex& index);
  template <class Act>
  void ForEachCellNear(const QORMathPoint& position, double radius, Act act) const;
  bool GetPosition(int vertex, QORMathPoint& position) const;
  bool GetEnds(int bar, QORMathPoint& p, QORMathPoint& q) const;

  const QORIPolyMesh* _mesh = nullptr;
  const QORPolyBars* _bars = nullptr;
  Poly::Map<std::int64_t, Cell> _cells;
};
