/*
 * Locks the vertices that an observer reports as new, by looking up the edge or face that holds
 * them in a table numbered once at construction.
 */
#include "QORPolyBody.h"
#include "QORPolyBodyBarCollapse.h"
#include "QORPolyBodyNewVerticesObserver.h"

namespace {

class QORPolyBodyBarCollapseLockVerticesFilter final : public QORPolyBodyBarCollapse::Filter {
 public:
  QORPolyBodyBarCollapseLockVerticesFilter(const QORPolyBody* body, QORPolyBodyNewVerticesObserver* observer)
      : _observer(observer) {
    if (!body) return;
    for (int i = 1; i <= body->GetNbFaces(); ++i) _positions.Insert(body->GetFace(i), i);
    for (int i = 1; i <= body->GetNbEdges(); ++i) _positions.Insert(body->GetEdge(i), i);
  }

  bool IsVertexLock(int vertex, const QORPolyCell& cell) override {
    const int* const position = _positions.Find(&cell);
    // Body vertices are not in the table, nor is a cell that joined the body after construction,
    // so their vertices count as unlocked here.
    if (!position || !_observer) return false;
    // Edge 1 and face 1 both have position 1, so the dimension has to choose the list.
    return cell.GetDimension() == 1 ? _observer->IsNewEdgeVertex(*position, vertex)
                                    : _observer->IsNewFaceVertex(*position, vertex);
  }

 private:
  zul::SharedPtr<QORPolyBodyNewVerticesObserver> _observer;
  Poly::Map<const QORPolyCell*, int> _positions;  ///< of the faces and edges in their lists, from 1
};

}  // namespace

QORPolyBodyBarCollapse::Filter* QORPolyBodyBarCollapse::Filter::CreateLockVerticesFilter(
    const QORPolyBody* body, QORPolyBodyNewVerticesObserver* observer) {
  return new QORPolyBodyBarCollapseLockVerticesFilter(body, observer);
}
