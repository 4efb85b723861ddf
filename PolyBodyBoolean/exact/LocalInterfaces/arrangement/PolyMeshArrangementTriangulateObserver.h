#pragma once

#include <vector>

#include "QORPolyPolygonObserver2D.h"

namespace Poly::MeshArrangement {

class CoordinateInterface;

/// Keeps what the triangulator knows about a planar graph in step with the edits of the overlay: the keys of
/// its vertices, the supports of its bars, and their covers.
///
/// The cover of a bar is a third multiplicity beside the two of the graph: that of the overlaps with
/// triangles of a smaller number.
class TriangulateObserver final : public QORPolyPolygonObserver2D {
 public:
  explicit TriangulateObserver(CoordinateInterface& coordinates) : _coordinates(coordinates) {}

  /// For an empty graph.
  void Reset() { _covers.clear(); }
  bool HasCovers() const { return !_covers.empty(); }
  int& CoverOf(const QORPolyBar2D* bar);

  HRESULT PrepareToMergeVertices(QORPolyVertex2D* kept, QORPolyVertex2D* gone) override;
  HRESULT ReactToSplitBar(QORPolyBar2D* bar, QORPolyVertex2D* vertex, QORPolyBar2D* newBar) override;
  HRESULT PrepareToMergeBars(QORPolyBar2D* kept, QORPolyBar2D* gone) override;

 private:
  CoordinateInterface& _coordinates;
  std::vector<int> _covers;  ///< by bar
};

}  // namespace Poly::MeshArrangement
