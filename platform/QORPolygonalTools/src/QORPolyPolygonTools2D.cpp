/*
 * Answers questions about neighbouring elements by walking the bars round a vertex or along a
 * loop, without changing the polygon.
 */
#include "QORPolyPolygonTools2D.h"

#include "QORPolyLoopBarIter2D.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyVertexBarIter2D.h"

// Finds a bar in either direction, or null. A bar between the two vertices stands in both rings,
// so the search may stop as soon as one ring is used up.
QORPolyBar2D* QORPolyPolygonTools2D::GetBar(const QORPolyVertex2D* a, const QORPolyVertex2D* b) {
  // Both rings in step, so that the smaller one decides the cost.
  for (QORPolyVertexBarIter2D atA(a), atB(b); !atA.End() && !atB.End(); ++atA, ++atB)
    for (QORPolyBar2D* bar : {*atA, *atB}) {
      const int start = bar->ends[0].vertex, end = bar->ends[1].vertex;
      if ((start == a->index && end == b->index) || (start == b->index && end == a->index)) return bar;
    }
  return nullptr;
}

// Gives the face on the left of the bar as seen from the vertex, or null. The vertex must be an
// end of the bar: any other is treated as end 1.
QORPolyFace2D* QORPolyPolygonTools2D::GetFace(const QORPolyVertex2D* vertex, const QORPolyBar2D* bar) {
  const QORPolyBar2D::End& end = bar->ends[bar->ends[0].vertex == vertex->index ? 0 : 1];
  const QORPolyLoop2D* loop = bar->owner->GetLoop(end.loop);
  return loop ? bar->owner->GetFace(loop->face) : nullptr;
}

bool QORPolyPolygonTools2D::GetTriangularFace(const QORPolyFace2D* face,
                                              std::array<QORPolyVertex2D*, 3>& corners) {
  const QORPolyLoop2D* loop = face->owner->GetLoop(face->firstLoop);
  // A second loop means that something lies inside the face.
  if (!loop || loop->nextInFace) return false;
  QORPolyLoopBarIter2D bars(loop);
  for (QORPolyVertex2D*& corner : corners) {
    if (bars.End()) return false;
    corner = bars.GetVertex();
    ++bars;
  }
  // Bars left over mean more than three corners. On failure `corners` may already be partly
  // overwritten.
  return bars.End();
}
