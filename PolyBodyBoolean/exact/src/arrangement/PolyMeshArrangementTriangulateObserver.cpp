/*
 * Keeps covers, supports and vertex keys in step with the planar graph while its bars are split
 * and its vertices and bars merged.
 */
#include "PolyMeshArrangementTriangulateObserver.h"

#include "PolyMeshArrangementCoordinateInterface.h"
#include "QORPolyPolygon2D.h"

namespace Poly::MeshArrangement {

int& TriangulateObserver::CoverOf(const QORPolyBar2D* bar) {
  if (std::ssize(_covers) <= bar->index) _covers.resize(bar->index + 1);
  return _covers[bar->index];
}

HRESULT TriangulateObserver::PrepareToMergeVertices(QORPolyVertex2D* kept, QORPolyVertex2D* gone) {
  _coordinates.Merge(kept->index, gone->index);
  return S_OK;
}

HRESULT TriangulateObserver::ReactToSplitBar(QORPolyBar2D* bar, QORPolyVertex2D* vertex,
                                             QORPolyBar2D* newBar) {
  newBar->word = bar->word;
  _coordinates.PutOn(vertex->index, BarSupport::FromWord(bar->word));
  // The right side is copied to an int first, because growing `_covers` for newBar would leave a
  // reference into it dangling.
  if (HasCovers()) CoverOf(newBar) = int{CoverOf(bar)};
  return S_OK;
}

/// Either support serves: both name the same line.
HRESULT TriangulateObserver::PrepareToMergeBars(QORPolyBar2D* kept, QORPolyBar2D* gone) {
  // A cover is signed by its bar's direction, so 1 and 1 on opposed bars cancel to 0.
  if (HasCovers()) CoverOf(kept) += (StartVertex(kept) == StartVertex(gone) ? 1 : -1) * CoverOf(gone);
  return S_OK;
}

}  // namespace Poly::MeshArrangement
