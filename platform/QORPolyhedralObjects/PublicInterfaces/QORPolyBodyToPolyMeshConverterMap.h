#pragma once

#include <vector>

#include "QORExport.h"

class QORPolyCell;
class QORPolyFace;

/// Leads from the mesh that `QORPolyBodyToPolyMeshConverter` has filled back to the cells of the body.
class QOR_EXPORT QORPolyBodyToPolyMeshConverterMap {
 public:
  /// Null for a triangle that does not come from the body.
  QORPolyFace* GetTriangle(int triangle) const { return At(_faces, triangle); }
  /// The cell of the lowest dimension that has the vertex; null for one that does not come from the body.
  QORPolyCell* GetVertex(int vertex) const { return At(_cells, vertex); }

  void SetTriangle(int triangle, QORPolyFace* face) { Put(_faces, triangle, face); }
  void SetVertex(int vertex, QORPolyCell* cell) { Put(_cells, vertex, cell); }

 private:
  template <class Cell>
  static Cell* At(const std::vector<Cell*>& cells, std::size_t number) {
    return number < cells.size() ? cells[number] : nullptr;
  }
  template <class Cell>
  static void Put(std::vector<Cell*>& cells, std::size_t number, Cell* cell) {
    if (number >= cells.size()) cells.resize(number + 1);
    cells[number] = cell;
  }

  std::vector<QORPolyFace*> _faces;
  std::vector<QORPolyCell*> _cells;
};
