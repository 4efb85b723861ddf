#pragma once

#include <vector>

#include "PolyOverlayForward.h"
#include "QORIPolyMeshObserver.h"

namespace PolyOverlay {

/// Keeps a face cell in step with the edits of its mesh. It removes the records that an edit makes wrong,
/// tells the overlay's journal what takes their place, keeps the tables by triangle, and tells the cell-edit
/// observers. The mesh itself carries edits of its border into the other faces, each of which has a listener
/// of its own.
class FaceMeshObserver final : public QORIPolyMeshObserver {
 public:
  explicit FaceMeshObserver(QORPolyOverlayFace& face) : _face(face) {}
  ~FaceMeshObserver() override = default;

  HRESULT ReactToAddVertex(int vertex) override;
  HRESULT PrepareToRemoveVertex(int vertex) override;
  HRESULT ReactToSplitBar(int a, int b, int newVertex) override;
  HRESULT PrepareToMergeVertices(int kept, int removed) override;
  HRESULT ReactToMergeVertices(int kept, int removed) override;
  HRESULT ReactToSetVertexPosition(int vertex, const QORMathPoint& position) override;
  HRESULT ReactToAddTriangle(int a, int b, int c, int triangle) override;
  HRESULT PrepareToRemoveTriangle(int triangle) override;
  HRESULT ReactToFlipBar(int a, int b) override;
  HRESULT ReactToSplitTriangle(int triangle, int first, int second) override;
  HRESULT ReactToUpdateTriangle(int triangle, int newTriangle, int vertex, int replaced) override;

 private:
  void AddTriangleData(int triangle);
  void RemoveTriangleData(int triangle);
  /// Adds the data of a triangle that takes the place of another, or of a part of it.
  void InheritTriangleData(int heir, int triangle);
  /// Removes the record of the bar between two vertices if no triangle but `leaving` lies on it.
  void RemoveBarIfBare(int a, int b, int leaving);
  /// Removes the record of the bar from `fixed` to `moved`, which the bar from `fixed` to the kept vertex
  /// replaces.
  void RetireBar(int fixed, int moved);
  void RetireCollapsingTriangle(int triangle, const int corners[3]);

  QORPolyOverlayFace& _face;
  bool _isSnapping = false;     ///< the next move is the listener's own, onto the grid
  int _kept = 0, _removed = 0;  ///< the vertices of the merge in progress, else 0
  std::vector<int> _apexes;     ///< the third corners of the triangles that it has removed
};

}  // namespace PolyOverlay
