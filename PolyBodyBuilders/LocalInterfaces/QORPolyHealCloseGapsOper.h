#pragma once

#include <map>

#include "PolyMeshArrays.h"
#include "QORMathBox.h"

/// Sews pieces of a decorated mesh together whose borders lie close to each other but do not have the same
/// vertices. Unlike the zipper it needs no corners to begin at.
///
/// First border vertices of different pieces become one, closest pairs first. Then every border vertex that
/// still lies close to a border of another piece is put into that border, which bends to it: no new position
/// arises.
class QORPolyHealCloseGapsOper {
 public:
  QORPolyHealCloseGapsOper(QORPolyDecoMeshBars& decorated, double tolerance)
      : _decorated(decorated), _mesh(*decorated.GetPolyMesh()), _tolerance(tolerance) {}
  /// E_INVALIDARG, with nothing changed, when the tolerance is out of all proportion to the borders.
  HRESULT Run();

 private:
  /// The sides that have one triangle.
  struct Borders {
    QORPolyBars bars;
    std::vector<int> pieceOfBar{0};
    std::map<int, std::vector<int>> piecesAt;  ///< by vertex, ascending
    QORMathBox box;
    double meanLength = 0;
  };
  /// A vertex to be put into a border.
  struct Split {
    int bar;
    double parameter;  ///< 0 at its first vertex, 1 at its second
    int vertex;
    auto operator<=>(const Split&) const = default;
  };

  Borders FindBorders() const;
  HRESULT JoinVertices(Borders borders);
  std::vector<Split> FindSplits(const Borders& borders) const;
  HRESULT PutVerticesIntoBorders(const Borders& borders);

  QORPolyDecoMeshBars& _decorated;
  const QORIPolyMesh& _mesh;
  double _tolerance;
  std::vector<int> _pieces;  ///< by triangle, as they were at first
};
