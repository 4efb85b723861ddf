/*
 * Edits a polygon's elements by number and keeps, for each vertex, a circular list of the bar ends
 * that lie at it. An end is the number 2 * bar + side, so `end ^ 1` is the other end of the same
 * bar. Edits that observers hear of start with PrepareEdit, which throws on a frozen graph and
 * otherwise marks the order as lost; Link and Unlink then repair the rings. Removed elements only
 * get index 0 and their slot stays, so a walk over the numbers has to test the index.
 */
#include "PolygonGraph2D.h"

using namespace Poly::Planar;

SweepMemory2D& PolygonGraph2D::Memory() {
  if (!_polygon._memory) _polygon._memory = std::make_unique<SweepMemory2D>();
  return *_polygon._memory;
}

// Puts the end at the back of the vertex's ring, just before the first one, which stays first.
// This is the order of insertion, not of angle.
void PolygonGraph2D::Link(int end, int vertex) {
  BarEnd& self = End(end);
  int& first = Vertex(vertex).end;
  self.vertex = vertex;
  if (first == 0) {
    first = self.next = self.prev = end;
    return;
  }
  BarEnd& after = End(first);
  self.next = first;
  self.prev = after.prev;
  // Has to come before `after.prev` is overwritten, as it still needs the old last end. In a ring
  // of one, that is the first end itself.
  End(after.prev).next = end;
  after.prev = end;
}

// The end keeps its own vertex, next and prev, so it has to be linked anew or its bar forgotten.
void PolygonGraph2D::Unlink(int end) {
  const BarEnd& self = End(end);
  int& first = Vertex(self.vertex).end;
  if (first == end) first = self.next == end ? 0 : self.next;
  End(self.prev).next = self.next;
  End(self.next).prev = self.prev;
}

int PolygonGraph2D::AddVertex(const QORMathPoint2D& position) {
  PrepareEdit();
  QORPolyVertex2D& vertex = _polygon._vertices.Add();
  vertex.owner = &_polygon;
  vertex.position = position;
  ++_polygon._vertexCount;
  const int number = vertex.index;
  Tell(&QORPolyPolygonObserver2D::ReactToAddVertex, &vertex);
  return number;
}

// Fills in the ends' vertices but puts them into no ring and tells nobody; AddBar and SplitBar do
// both afterwards.
QORPolyBar2D& PolygonGraph2D::NewBar(int start, int end) {
  QORPolyBar2D& bar = _polygon._bars.Add();
  bar.owner = &_polygon;
  bar.ends[0].vertex = start;
  bar.ends[1].vertex = end;
  ++_polygon._barCount;
  return bar;
}

int PolygonGraph2D::AddBar(int start, int end) {
  PrepareEdit();
  const int bar = NewBar(start, end).index;
  Link(2 * bar, start);
  Link(2 * bar + 1, end);
  TellAddedBar(bar);
  return bar;
}

void PolygonGraph2D::Forget(int bar) {
  Unlink(2 * bar);
  Unlink(2 * bar + 1);
  Bar(bar).index = 0;
  --_polygon._barCount;
}

void PolygonGraph2D::RemoveBar(int bar) {
  PrepareEdit();
  TellRemovedBar(bar);
  Forget(bar);
}

void PolygonGraph2D::RemoveVertex(int vertex) {
  PrepareEdit();
  Tell(&QORPolyPolygonObserver2D::PrepareToRemoveVertex, &Vertex(vertex));
  Vertex(vertex).index = 0;
  --_polygon._vertexCount;
}

void PolygonGraph2D::RemoveBarAndVertices(int bar) {
  const int start = VertexAt(2 * bar), end = VertexAt(2 * bar + 1);
  RemoveBar(bar);
  for (const int vertex : {start, end})
    if (!Vertex(vertex).end) RemoveVertex(vertex);
}

void PolygonGraph2D::MergeVertices(int kept, int gone) {
  PrepareEdit();
  Tell(&QORPolyPolygonObserver2D::PrepareToMergeVertices, &Vertex(kept), &Vertex(gone));
  // Unlink moves the ring's first end on, and to 0 after the last one, which ends the loop. A bar
  // between the two vertices survives with both ends at `kept`, so without length.
  while (const int end = Vertex(gone).end) {
    Unlink(end);
    Link(end, kept);
  }
  Vertex(gone).index = 0;
  --_polygon._vertexCount;
}

// With keptEnd 6, bar 3 keeps its end 6 and farSide is 1. If the new bar is 8, end 17 takes over
// the far vertex, while ends 16 and 7 meet at the given one. Both pieces run the same way, so the
// multiplicities are copied without a change of sign.
int PolygonGraph2D::SplitBar(int keptEnd, int vertex) {
  PrepareEdit();
  const int bar = keptEnd >> 1, farSide = ~keptEnd & 1, far = VertexBeyond(keptEnd);
  Tell(&QORPolyPolygonObserver2D::PrepareToSplitBar, &Bar(bar));
  QORPolyBar2D& piece = farSide ? NewBar(vertex, far) : NewBar(far, vertex);
  const int number = piece.index;
  for (int operand : {0, 1}) piece.multiplicity[operand] = Bar(bar).multiplicity[operand];
  // Unlink finds the ring through the end's vertex, so this comes before the end is linked
  // elsewhere.
  Unlink(2 * bar + farSide);
  Link(2 * number + farSide, far);
  Link(2 * number + (farSide ^ 1), vertex);
  Link(2 * bar + farSide, vertex);
  Tell(&QORPolyPolygonObserver2D::ReactToSplitBar, &Bar(bar), &Vertex(vertex), &Bar(number));
  return number;
}

void PolygonGraph2D::MergeBars(int kept, int gone) {
  PrepareEdit();
  Tell(&QORPolyPolygonObserver2D::PrepareToMergeBars, &Bar(kept), &Bar(gone));
  // A bar that runs the other way counts negatively: 1 and 1 in opposite directions give 0, and
  // the kept bar stays even then. Both must join the same two vertices.
  const int sign = VertexAt(2 * kept) == VertexAt(2 * gone) ? 1 : -1;
  for (int operand : {0, 1}) Bar(kept).multiplicity[operand] += sign * Bar(gone).multiplicity[operand];
  Forget(gone);
}

void PolygonGraph2D::WriteTriangle(const std::array<int, 3>& ends, int loop) {
  for (int side = 0; side < 3; ++side) {
    const int end = ends[side], following = ends[side == 2 ? 0 : side + 1];
    // In the ring at each corner, the arriving end follows directly after the leaving one, which
    // is the order that a walk along the loop relies on. The first ends of the vertices are not
    // touched.
    End(end ^ 1).prev = following;
    BarEnd& next = End(following);
    next.next = end ^ 1;
    next.loop = loop;
  }
  Loop(loop).end = ends[0];
}

// The bar ends keep their old loop numbers; the caller has to reset them.
void PolygonGraph2D::ClearFaces() {
  _polygon._loops.Clear();
  _polygon._faces.Clear();
  _polygon._faceCount = 0;
}

void PolygonGraph2D::RemoveFace(int face) {
  for (int loop = Face(face).firstLoop; loop; loop = Loop(loop).nextInFace) Loop(loop).index = 0;
  Face(face).index = 0;
  --_polygon._faceCount;
}

QORPolyFace2D& PolygonGraph2D::NewFace() {
  QORPolyFace2D& face = _polygon._faces.Add();
  face.owner = &_polygon;
  ++_polygon._faceCount;
  return face;
}

QORPolyLoop2D& PolygonGraph2D::NewLoop() {
  QORPolyLoop2D& loop = _polygon._loops.Add();
  loop.owner = &_polygon;
  return loop;
}
