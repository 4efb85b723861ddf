#pragma once

#include <span>

#include "QORPolyDecoMeshBars.h"

/// Sews faces together whose borders lie close to each other but do not have the same points.
///
/// First border points of different faces become one, closest pairs first. Then every border point that still
/// lies close to a border of another face is put into that border, which bends to it: the points of the input
/// stay where they are.
class QORPolyDecoMeshBarsZipper {
 public:
  QORPolyDecoMeshBarsZipper(QORPolyDecoMeshBars& mesh, double tolerance)
      : _mesh(mesh), _tolerance(tolerance) {}
  /// Adds to `nbLeftOut` how many triangles went because corners came together. E_INVALIDARG when the
  /// tolerance is out of all proportion to the borders.
  HRESULT Close(int& nbLeftOut);

 private:
  /// A side of a triangle that has no other triangle.
  struct Border {
    int from, to;  ///< points, along the triangle
    int triangle, corner;
  };
  /// A point to be put into a border.
  struct Split {
    int border;
    double parameter;  ///< 0 at its start, 1 at its end
    int point;
  };

  void FindBorders();
  bool JoinPoints();
  void PutPointsIntoBorders();
  void SplitTriangle(std::span<const Split> splits);
  void SplitBars(std::vector<Split>& splits);
  bool IsOfFace(int point, int face) const;

  QORPolyDecoMeshBars& _mesh;
  double _tolerance;
  std::vector<Border> _borders;
  std::vector<std::pair<int, int>> _faces;  ///< border points with the faces that end there, ascending
};
