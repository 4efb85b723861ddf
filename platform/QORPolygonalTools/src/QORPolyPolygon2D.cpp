/*
 * Holds the vertices, bars, loops and faces of a planar graph and offers the checked edits on
 * them. An edit first tests that the elements it was given belong to this polygon, then opens a
 * PolygonGraph2D on it, which does the linking by element numbers and collects the result code.
 * The flag `_isOrdered` is dropped here when the contents are cleared or a vertex moves, and
 * operators that need an ordered graph sweep again then.
 */
#include "QORPolyPolygon2D.h"

#include <algorithm>
#include <new>

#include "PolygonGraph2D.h"
#include "QORPolyPolygonTools2D.h"

using namespace Poly::Planar;

QORPolyPolygon2D::QORPolyPolygon2D() = default;
QORPolyPolygon2D::~QORPolyPolygon2D() = default;

// Gives null instead of throwing when there is no memory for the object.
QORPolyPolygon2D* QORPolyPolygon2D::New() { return new (std::nothrow) QORPolyPolygon2D; }

// Registered observers stay registered.
void QORPolyPolygon2D::Clear() {
  _vertices.Clear();
  _bars.Clear();
  _loops.Clear();
  _faces.Clear();
  _vertexCount = _barCount = _faceCount = 0;
  _isOrdered = false;
}

HRESULT QORPolyPolygon2D::AddVertex(const QORMathPoint2D& position, QORPolyVertex2D*& vertex) {
  PolygonGraph2D graph(*this);
  vertex = &graph.Vertex(graph.AddVertex(position));
  return graph.code;
}

HRESULT QORPolyPolygon2D::AddBar(QORPolyVertex2D* start, QORPolyVertex2D* end, QORPolyBar2D*& bar) {
  bar = nullptr;
  if (!Holds(_vertices, start) || !Holds(_vertices, end)) return E_INVALIDARG;
  PolygonGraph2D graph(*this);
  bar = &graph.Bar(graph.AddBar(start->index, end->index));
  return graph.code;
}

HRESULT QORPolyPolygon2D::RemoveBar(QORPolyBar2D* bar) {
  if (!Holds(_bars, bar)) return E_INVALIDARG;
  PolygonGraph2D graph(*this);
  graph.RemoveBar(bar->index);
  return graph.code;
}

// Replaces the two bars that meet at the vertex not kept by a single bar from the kept vertex to
// the far one. S_FALSE means that nothing was changed.
HRESULT QORPolyPolygon2D::CollapseBar(QORPolyBar2D* bar, QORPolyVertex2D* kept) {
  if (!Holds(_bars, bar) || !Holds(_vertices, kept)) return E_FAIL;
  if (bar->ends[0].vertex != kept->index && bar->ends[1].vertex != kept->index) return E_FAIL;
  PolygonGraph2D graph(*this);
  // Ends are numbered 2 * bar and 2 * bar + 1. If bar 5 starts at the kept vertex, `gone` is 11,
  // its end at the other vertex.
  const int gone = 2 * bar->index + (bar->ends[0].vertex == kept->index), other = graph.End(gone).next;
  // The ring at the vertex must hold exactly two ends, this bar's and one other; a dangling bar or
  // a branching is refused.
  if (other == gone || graph.End(other).next != gone) return S_FALSE;
  const int far = graph.VertexBeyond(other);
  // A second bar between the same two vertices would arise, or one from the kept vertex to itself.
  if (far == kept->index || QORPolyPolygonTools2D::GetBar(kept, GetVertex(far))) return S_FALSE;

  // An odd `other` means that the old bar ends at the vertex given up, so the new one must end at
  // the kept vertex. The direction has to stay, since the multiplicities are copied unchanged.
  QORPolyBar2D& added =
      graph.Bar(other & 1 ? graph.AddBar(far, kept->index) : graph.AddBar(kept->index, far));
  std::copy_n(graph.Bar(other >> 1).multiplicity, 2, added.multiplicity);
  graph.RemoveBar(other >> 1);
  graph.RemoveBar(bar->index);
  graph.ClearFaces();  // Their loops ran along these bars.
  return graph.code;
}

HRESULT QORPolyPolygon2D::RemoveVertex(QORPolyVertex2D* vertex) {
  if (!Holds(_vertices, vertex)) return E_INVALIDARG;
  // A vertex that still has a bar is left alone.
  if (vertex->end) return S_FALSE;
  PolygonGraph2D graph(*this);
  graph.RemoveVertex(vertex->index);
  return graph.code;
}

HRESULT QORPolyPolygon2D::SetVertexPosition(QORPolyVertex2D* vertex, const QORMathPoint2D& position) {
  if (!Holds(_vertices, vertex)) return E_INVALIDARG;
  vertex->position = position;
  // The move may make bars cross or turn faces over, so the order found by a sweep no longer
  // holds.
  _isOrdered = false;
  return S_OK;
}

// Looks at face 1 only, and gives null if that is missing or bounded.
QORPolyFace2D* QORPolyPolygon2D::GetOuterHoleFace() const {
  QORPolyFace2D* face = GetFace(1);
  return face && face->isUnbounded ? face : nullptr;
}

void QORPolyPolygon2D::RegisterObserver(QORPolyPolygonObserver2D* observer) {
  if (observer) _observers.push_back(observer);
}

// Removes one entry only: an observer registered twice must be unregistered twice.
void QORPolyPolygon2D::UnregisterObserver(QORPolyPolygonObserver2D* observer) {
  const auto found = std::find(_observers.begin(), _observers.end(), observer);
  if (found != _observers.end()) _observers.erase(found);
}

QORPolyVertex2D* Poly::StartVertex(const QORPolyBar2D* bar) {
  return bar->owner->GetVertex(bar->ends[0].vertex);
}
QORPolyVertex2D* Poly::EndVertex(const QORPolyBar2D* bar) {
  return bar->owner->GetVertex(bar->ends[1].vertex);
}
