/*
 * Answers the questions a planar sweep asks about one owner triangle, using exact 3D points seen
 * along two of the three axes. Reset chooses those axes and empties the vertex records, so it
 * comes before the other calls. Crossings and merges note on each record the lines it lies on,
 * which lets GetOrientation prove many points collinear without arithmetic.
 */
#include "PolyMeshArrangementCoordinateInterface.h"

#include <algorithm>

#include "PolyExactPredicates.h"
#include "QORPolyPolygon2D.h"

namespace Poly::MeshArrangement {

bool CoordinateInterface::Vertex::LiesOn(BarSupport line) const {
  return std::find(lines.begin(), lines.end(), line) != lines.end();
}

void CoordinateInterface::Reset(int owner) {
  _owner = owner;
  _axes = _mesh.ChooseProjection(owner);
  _vertices.clear();
}

void CoordinateInterface::PutOn(int vertex, BarSupport line) {
  Vertex& v = At(vertex);
  // When the array is full a further line is dropped. That only costs the shortcut in
  // GetOrientation, which then falls back on the exact predicate.
  if (v.nbLines < std::ssize(v.lines) && !v.LiesOn(line)) v.lines[v.nbLines++] = line;
}

void CoordinateInterface::Merge(int kept, int gone) {
  Vertex &a = At(kept), &b = At(gone);
  // The smaller key wins together with its point, so the name of the joined vertex does not depend
  // on which one the graph kept.
  if (b.key < a.key) a.key = b.key, a.point = b.point;
  for (int i = 0; i < b.nbLines; ++i) PutOn(kept, b.lines[i]);
  b.mergedInto = kept;
}

// A mergedInto of 0 ends the chain, so 0 cannot serve as a vertex number.
int CoordinateInterface::GetSurvivor(int vertex) const {
  while (At(vertex).mergedInto) vertex = At(vertex).mergedInto;
  return vertex;
}

int CoordinateInterface::GetOrientation(int a, int b, int c) const {
  const Vertex &p = At(a), &q = At(b), &r = At(c);
  for (int i = 0; i < p.nbLines; ++i)
    if (q.LiesOn(p.lines[i]) && r.LiesOn(p.lines[i])) return 0;
  const auto orient = _axes[1] == 1   ? Exact::Orient2DXY
                      : _axes[0] == 0 ? Exact::Orient2DXZ
                                      : Exact::Orient2DYZ;
  return orient(p.point, q.point, r.point);
}

int CoordinateInterface::CompareX(QORPolyVertex2D* a, QORPolyVertex2D* b) {
  return Exact::CompareAlongAxis(_axes[0], GetPoint(a->index), GetPoint(b->index));
}

int CoordinateInterface::CompareY(QORPolyVertex2D* a, QORPolyVertex2D* b) {
  return Exact::CompareAlongAxis(_axes[1], GetPoint(a->index), GetPoint(b->index));
}

int CoordinateInterface::Orientation(QORPolyVertex2D* a, QORPolyVertex2D* b, QORPolyVertex2D* c) {
  return GetOrientation(a->index, b->index, c->index);
}

QORPolyVertex2D* CoordinateInterface::IsIntersecting(const Bar& lower, const Bar& upper) {
  QORPolyVertex2D* crossing = QORPolyExactCoordinateInterface2D::IsIntersecting(lower, upper);
  if (!crossing) return nullptr;
  const BarSupport first = BarSupport::FromWord(lower.bar->word),
                   second = BarSupport::FromWord(upper.bar->word);
  // The record must exist before PutOn looks it up by the index of the crossing.
  Define(VertexKey::OfCrossing(_owner, first, second));
  PutOn(crossing->index, first);
  PutOn(crossing->index, second);
  return crossing;
}

bool CoordinateInterface::Estimate(QORPolyVertex2D* vertex, QORMathPoint2D& position) {
  const Exact::IntervalCoordinates at = GetPoint(vertex->index).GetIntervalCoordinates();
  for (int i = 0; i < 2; ++i) position[i] = 0.5 * (at[_axes[i]].lower + at[_axes[i]].upper);
  return true;
}

}  // namespace Poly::MeshArrangement
