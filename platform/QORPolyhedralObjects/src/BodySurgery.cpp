// A body says in two ways where its cells lie. An edge has a *use* for each face around it, with a curve on
// the mesh of that face. The number of a point in these curves, its *row*, is the same in all of them. The
// other way round, each face knows for the vertices of its mesh on which edge or body vertex they lie, and at
// which row: that is the *place* of a vertex. Edits have to keep both in step, and these are their single
// steps.

#include "BodySurgery.h"

#include <algorithm>
#include <utility>

#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyLine.h"
#include "QORPolyMeshCurve.h"
#include "QORPolySurfaceVertex.h"

using namespace Poly::Bodies;

namespace {

// A null map keeps the number. Numbers below 1, which stand for no vertex, pass unchanged, so a
// map is never asked about them.
int Mapped(const BodySurgery::VertexMap& map, int vertex) { return map && vertex > 0 ? map(vertex) : vertex; }

// Gives 0 for a point that is not a surface vertex, such as the free point of a vertex without a
// face.
int SurfaceVertexOf(const QORPolyVertex::PointUse& use) {
  const auto* const point = QORPolySurfaceVertex::Cast(use.point.get());
  return point ? point->GetSurfaceVertex() : 0;
}

}  // namespace

// ---- places ----

std::vector<QORPolyFacePlaces*> BodySurgery::GetPlaces(const QORIPolySurface& mesh) {
  // Several faces can lie on one mesh, and each has its own layer of places there, so one vertex
  // may have a place in more than one of them.
  std::vector<QORPolyFacePlaces*> places;
  for (const auto& layer : mesh.GetLayers())
    if (layer->GetClassId() == QORPolyFacePlaces::ClassId)
      places.push_back(static_cast<QORPolyFacePlaces*>(layer.get()));
  return places;
}

bool BodySurgery::HasPlace(const QORIPolySurface& mesh, int vertex) {
  return std::ranges::any_of(GetPlaces(mesh), [vertex](const auto* places) { return places->Find(vertex); });
}

// Edge and face go in first, because TakePlace reads both from the line.
void BodySurgery::Attach(QORPolySurfaceVertexLine& line, QORPolyEdge& edge, QORPolyFace& face) {
  line._edge = &edge;
  line._face = &face;
  for (const int row : QORPolyCurveVertexIterator(line)) TakePlace(line, row, line.GetSurfaceVertex(row));
}

// LeavePlace still needs the line's edge and face, so they are cleared last.
void BodySurgery::Detach(QORIPolyCurve* curve, const QORPolyEdge& edge) {
  const auto* const line = QORPolySurfaceVertexLine::Cast(curve);
  if (!line || line->_edge != &edge) return;
  for (const int row : QORPolyCurveVertexIterator(*line)) LeavePlace(*line, row, line->GetSurfaceVertex(row));
  Abandon(curve, edge);
}

void BodySurgery::Abandon(QORIPolyCurve* curve, const QORPolyEdge& edge) {
  auto* const line = QORPolySurfaceVertexLine::Cast(curve);
  if (!line || line->_edge != &edge) return;
  line->_edge = nullptr;
  line->_face = nullptr;
}

// A place that exists already wins. That keeps the corners of a face on their body vertices when
// the curves of the edges that end there are attached afterwards.
void BodySurgery::TakePlace(const QORPolySurfaceVertexLine& line, int row, int vertex) {
  if (line._face && vertex > 0 && !line._face->_places->Find(vertex))
    line._face->_places->Set(vertex, line._edge, row);
}

// Only a place with this very edge and row is given up; one that belongs to a body vertex or to
// another row stays. An edge can have two lines on one face, and where both pass through the
// vertex at this row, the other one keeps the place alive.
void BodySurgery::LeavePlace(const QORPolySurfaceVertexLine& line, int row, int vertex) {
  if (!line._face) return;
  QORPolyFacePlaces& places = *line._face->_places;
  const QORPolyFacePlaces::Place* const place = places._places.Find(vertex);
  if (!place || place->cell != line._edge || place->row != row) return;
  for (const QORPolyEdge::Use& use : line._edge->_uses)
    if (const auto* const other = QORPolySurfaceVertexLine::Cast(use.curve.get());
        other && other != &line && other->_face == line._face && other->GetSurfaceVertex(row) == vertex)
      return;
  places.Remove(vertex);
}

void BodySurgery::HandOverPlace(QORPolyFace& face, QORPolyCell& cell, int row, int kept, int removed) {
  // Besides `row`, both ends of each line are looked at, since an edge that meets a body vertex
  // has it at its first or last row, whatever `row` says. Rows that do not show `removed` stay
  // untouched.
  const auto handOver = [&](const QORPolyEdge& edge) {
    for (const QORPolyEdge::Use& use : edge._uses)
      if (auto* const line = QORPolySurfaceVertexLine::Cast(use.curve.get()); line && use.face == &face)
        for (const int at : {row, line->GetFirstVertex(), line->GetLastVertex()})
          if (line->GetSurfaceVertex(at) == removed) line->Write(at, kept);
  };
  if (QORPolyVertex* const vertex = cell.CastToVertex()) {
    face._places->Set(kept, vertex);
    for (const QORPolyVertex::PointUse& use : vertex->_points)
      if (use.face == &face && SurfaceVertexOf(use) == removed)
        QORPolySurfaceVertex::Cast(use.point.get())->_vertex = kept;
    // The vertex may have had points at both `kept` and `removed` on this face; they have just
    // become equal.
    DropDoublePoints(*vertex);
    for (const QORPolyEdge* const edge : vertex->_edges) handOver(*edge);
  } else {
    handOver(*cell.CastToEdge());
  }
  face._places->Remove(removed);
}

// ---- geometry ----

void BodySurgery::Write(QORPolyMeshImpl& mesh, int vertex, const QORMathPoint& position) {
  mesh.Move(vertex, position);
}

void BodySurgery::Write(QORPolyLine& line, int vertex, const QORMathPoint& position) {
  // Vertices count from 1, positions from 0.
  line._positions[vertex - 1] = position;
}

// The position that an attached point holds itself is dropped first, so that GetPosition asks what
// carries the point. Only if that fails or gives another position is the new one set.
void BodySurgery::Write(QORIPolyPoint& point, const QORMathPoint& position) {
  if (auto* const attached = dynamic_cast<QORPolyAttachedPoint*>(&point)) attached->_own.reset();
  QORMathPoint now;
  if (FAILED(point.GetPosition(now)) || now != position) point.SetPosition(position);
}

// ---- cells ----

void BodySurgery::ReplaceSurface(QORPolyFace& face, QORIPolySurface& surface, const VertexMap& map) {
  // The old places hold numbers of the former surface. That surface is kept alive until the cells
  // have moved, because MoveOnto recognises curves on it by its address.
  face._places->Clear();
  const zul::SharedPtr<QORIPolySurface> former = std::exchange(face._surface, &surface);
  if (QORPolyBodyNativeAttributes* const attributes = face.GetBody()->GetAttributes())
    attributes->check.reset();
  MoveFaceCells(face, former.get(), face, map);
}

// The lists are taken out of `from` before anything is added, as `from` and `to` may be the same
// face. Vertices go before edges: MovePoints sets their places outright, and Attach then leaves
// these alone.
void BodySurgery::MoveFaceCells(QORPolyFace& from, const QORIPolySurface* surface, QORPolyFace& to,
                                const VertexMap& map) {
  const std::vector<QORPolyVertex*> vertices = std::exchange(from._vertices, {});
  const std::vector<QORPolyEdge*> edges = std::exchange(from._edges, {});
  from._places->Clear();
  for (QORPolyVertex* const vertex : vertices) {
    // Asked before the points move, because afterwards the vertex would lie on `to` in any case
    // and never be listed there.
    if (&from == &to || !IsOn(vertex->_points, &to)) to._vertices.push_back(vertex);
    MovePoints(*vertex, from, to, map);
  }
  for (QORPolyEdge* const edge : edges) {
    if (&from == &to || !IsOn(edge->_uses, &to)) to._edges.push_back(edge);
    for (QORPolyEdge::Use& use : edge->_uses) {
      if (use.face != &from) continue;
      use.face = &to;
      // The curve gets its new numbers before Attach reads them to set places.
      MoveOnto(*use.curve, surface, to.GetSurface(), map);
      if (auto* const line = QORPolySurfaceVertexLine::Cast(use.curve.get())) Attach(*line, *edge, to);
    }
    if (&from != &to) QORPolyBody::RenewOrbits(*edge);
  }
}

void BodySurgery::MovePoints(QORPolyVertex& vertex, const QORPolyFace& from, QORPolyFace& to,
                             const VertexMap& map) {
  for (QORPolyVertex::PointUse& use : vertex._points) {
    if (use.face != &from) continue;
    // A use with a face must hold a surface vertex here, since the cast is not checked.
    QORPolySurfaceVertex& point = *QORPolySurfaceVertex::Cast(use.point.get());
    use.face = &to;
    point._surface = to.GetSurface();
    point._vertex = Mapped(map, point._vertex);
    to._places->Set(point._vertex, &vertex);
  }
  // Doubles can arise only when a map sends two vertices to one number or when two faces become
  // one.
  if (map || &from != &to) DropDoublePoints(vertex);
}

// Keeps the first of equal uses. With points at vertices 7, 9 and 7 of one face, the third goes.
// Uses without a face compare equal too, so one free point remains.
void BodySurgery::DropDoublePoints(QORPolyVertex& vertex) {
  auto& points = vertex._points;
  for (auto use = points.begin(); use != points.end();) {
    const auto isSame = [&](const QORPolyVertex::PointUse& other) {
      return other.face == use->face && SurfaceVertexOf(other) == SurfaceVertexOf(*use);
    };
    use = std::any_of(points.begin(), use, isSame) ? points.erase(use) : use + 1;
  }
}

// The rows of a line stay as they are; only the surface vertices behind them change. A curve
// across a mesh is moved only if it lay on `from` and the new surface has triangles.
void BodySurgery::MoveOnto(QORIPolyCurve& curve, const QORIPolySurface* from, QORIPolySurface* to,
                           const VertexMap& map) {
  if (auto* const line = QORPolySurfaceVertexLine::Cast(&curve)) {
    line->_surface = to;
    for (int& vertex : line->_vertices) vertex = Mapped(map, vertex);
  }
  auto* const across = dynamic_cast<QORPolyMeshCurve*>(&curve);
  if (!across || across->_mesh.get() != from || !to->CastToTriMesh()) return;
  across->_mesh = to->CastToTriMesh();
  if (!map) return;
  for (QORPolyMeshPointDef& point : across->_points) {
    // The map knows vertices only, so a triangle number of the former mesh cannot be carried over.
    point.triangle = 0;
    for (int& vertex : point.vertices) vertex = Mapped(map, vertex);
  }
}

// The mesh lets go of the places, so GetPlaces no longer finds them through it, while the face
// keeps its object. Other kinds of surface are left alone.
void BodySurgery::Freeze(QORPolyFace& face) {
  auto* const mesh = dynamic_cast<QORPolyMeshImpl*>(face.GetSurface());
  if (!mesh) return;
  mesh->Freeze();
  mesh->RemoveLayer(face._places.get());
}

void BodySurgery::MoveIncidences(QORPolyVertex& kept, QORPolyVertex& merged) {
  for (QORPolyVertex::PointUse& use : std::exchange(merged._points, {})) {
    if (use.face) {
      std::vector<QORPolyVertex*>& ofFace = use.face->_vertices;
      // Where `kept` is on the face already, `merged` only leaves the list; otherwise `kept` takes
      // over its position, so no face lists it twice.
      if (IsOn(kept._points, use.face))
        std::erase(ofFace, &merged);
      else
        std::replace(ofFace.begin(), ofFace.end(), &merged, &kept);
      use.face->_places->Set(SurfaceVertexOf(use), &kept);
    }
    kept._points.push_back(std::move(use));
  }
  DropDoublePoints(kept);
  for (QORPolyEdge* const edge : std::exchange(merged._edges, {})) {
    // Both ends of a loop stand side by side.
    kept._edges.insert(std::find(kept._edges.begin(), kept._edges.end(), edge), edge);
    // Both ends are tested, as a loop at `merged` has to change both.
    if (edge->_start == &merged) edge->_start = &kept;
    if (edge->_end == &merged) edge->_end = &kept;
  }
}

// `row` must be a vertex of the curve, and both halves keep it: rows 1 to 5 cut at 3 give 1 2 3
// and 3 4 5. The half of a surface line is returned uncut, for CutEdge to shorten; that of a free
// line is finished here.
zul::SharedPtr<QORIPolyCurve> BodySurgery::CutCurve(QORIPolyCurve& curve, int row,
                                                    const QORPolySurfaceVertexLine* sibling) {
  if (auto* const line = QORPolySurfaceVertexLine::Cast(&curve)) {
    const auto half = zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(
        QORPolySurfaceVertexLine::New(*line, line->GetSurface(), sibling));
    // Copied before the first half loses its rows, so that the layers still cover the second.
    half->AddCopies(line->GetLayers());
    while (line->GetLastVertex() != row) line->RemoveVertex(line->GetLastVertex());
    return half;
  }
  auto& free = dynamic_cast<QORPolyLine&>(curve);
  const auto half = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New(&free));
  const auto erase = [](QORPolyLine& from, int vertex) {
    from._isRemoved[vertex - 1] = true;
    from._rows->Remove(vertex);
  };
  while (free.GetLastVertex() != row) erase(free, free.GetLastVertex());
  while (half->GetFirstVertex() != row) erase(*half, half->GetFirstVertex());
  return half;
}

QORPolyEdge* BodySurgery::CutEdge(QORPolyEdge& edge, int row, QORPolyVertex& middle) {
  // The second halves of the lines share their rows, so each is whole until all have been made.
  std::vector<QORPolyEdge::Use> halves = edge._uses;
  const QORPolySurfaceVertexLine* sibling = nullptr;
  for (QORPolyEdge::Use& use : halves) {
    use.curve = CutCurve(*use.curve, row, sibling);
    if (const auto* const line = QORPolySurfaceVertexLine::Cast(use.curve.get())) sibling = line;
  }

  QORPolyVertex* const end = std::exchange(edge._end, &middle);
  // A loop stands twice in the list of its vertex. Just one entry goes, and the other remains for
  // the start.
  if (end) end->_edges.erase(std::find(end->_edges.begin(), end->_edges.end(), &edge));
  middle._edges.push_back(&edge);
  QORPolyEdge* const second = edge.GetBody()->NewEdge(&middle, end);
  for (QORPolyEdge::Use& use : halves) {
    // An edge with two uses on one face is listed there once, so this is asked before the use is
    // added.
    if (use.face && !IsOn(second->_uses, use.face)) use.face->_edges.push_back(second);
    second->_uses.push_back(use);
    auto* const line = QORPolySurfaceVertexLine::Cast(use.curve.get());
    if (!line) continue;
    while (line->GetFirstVertex() != row) line->RemoveVertex(line->GetFirstVertex());
    // Attached after shortening, so that only rows from the cut onwards ask for places on the
    // second edge.
    if (use.face) Attach(*line, *second, *use.face);
  }
  return second;
}
