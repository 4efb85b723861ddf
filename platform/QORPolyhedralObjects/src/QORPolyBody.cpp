/*
 * Builds and takes apart a body of volumes, faces, edges and vertices, which it owns and deletes.
 * Links are kept on both sides: an edge or vertex records each use with its face and geometry,
 * while the face lists that edge or vertex once, however many uses it has there. The Make methods
 * append a cell with a rising tag and tell the observers once it is linked; the Delete methods
 * tell them first, then undo the links, and free the cell last. Whenever the uses of an edge or
 * the volumes of its faces change, RenewOrbits groups the uses afresh.
 */
#include "QORPolyBody.h"

#include <algorithm>

#include "BodySurgery.h"
#include "FacesAroundEdge.h"
#include "PolyDisjointSets.h"
#include "QORIPolyMesh.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyObserver.h"
#include "QORPolyLine.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"
#include "SharedBar.h"

using namespace Poly::Bodies;

namespace {

// Finds the cell by binary search, which works because new cells are appended with rising tags.
// The cell must be in the list, or another one would be erased.
template <class Cell>
void EraseCell(std::vector<Cell*>& cells, const Cell* cell) {
  cells.erase(std::lower_bound(cells.begin(), cells.end(), cell,
                               [](const Cell* a, const Cell* b) { return a->GetTag() < b->GetTag(); }));
}

/// Takes out the last entry that fits. Cells are taken apart from the end of their lists.
template <class Item, class Test>
bool EraseLast(std::vector<Item>& items, Test test) {
  const auto found = std::find_if(items.rbegin(), items.rend(), test);
  if (found == items.rend()) return false;
  // A reverse iterator's base lies one item behind the item it shows, hence the step before taking
  // it. In a, b, a the last a is found and base gives index 2.
  items.erase(std::next(found).base());
  return true;
}

// Does nothing if the cell is not in the list.
template <class Cell>
void EraseLast(std::vector<Cell*>& cells, Cell* cell) {
  EraseLast(cells, [cell](const Cell* held) { return held == cell; });
}

/// Whether a vertex number, 0 for none, may be one of the surface.
bool IsInRange(const QORIPolySurface& surface, int vertex) {
  // A surface that is no mesh gives no upper limit to test against.
  const QORIPolyMesh* const mesh = surface.CastToTriMesh();
  return vertex >= 0 && (!mesh || vertex <= mesh->GetMaxVertexIndex());
}

/// Whether two uses of an edge have a volume in common, or both none.
bool BelongTogether(const QORPolyEdge::Use& a, const QORPolyEdge::Use& b) {
  const auto volumesOf = [](const QORPolyEdge::Use& use) {
    return use.face ? use.face->GetVolumeUses() : std::span<const QORPolyFace::VolumeUse>();
  };
  const auto ofA = volumesOf(a), ofB = volumesOf(b);
  // A use without a face counts like one whose face has no volume, so two such uses go together,
  // but never with one that has a volume.
  if (ofA.empty() || ofB.empty()) return ofA.empty() && ofB.empty();
  for (const auto& use : ofA)
    for (const auto& other : ofB)
      if (use.volume == other.volume) return true;
  return false;
}

/// Whether all surface vertices that the edges and vertices of a face use are vertices of another surface,
/// when they are seen through the map.
bool FitsOn(const QORPolyFace& face, const QORRawCollint* map, const QORIPolySurface& surface) {
  const auto fits = [&](int vertex) {
    // 0 stands for no vertex and is not looked up in the map. A number beyond the end of the map
    // does not fit, whereas an entry of 0 does.
    if (!map || vertex == 0) return IsInRange(surface, vertex);
    return vertex <= map->Size() && IsInRange(surface, (*map)[vertex]);
  };
  for (const QORPolyVertex* const vertex : face.GetVertices())
    for (const auto& use : vertex->GetPointUses())
      if (const auto* const point = QORPolySurfaceVertex::Cast(use.point.get());
          use.face == &face && point && !fits(point->GetSurfaceVertex()))
        return false;
  for (const QORPolyEdge* const edge : face.GetEdges())
    for (const auto& use : edge->GetUses())
      if (const auto* const line = QORPolySurfaceVertexLine::Cast(use.curve.get()); use.face == &face && line)
        for (const int row : QORPolyCurveVertexIterator(*line))
          if (!fits(line->GetSurfaceVertex(row))) return false;
  return true;
}

bool LiesOn(const QORPolySurfaceVertex* point, const QORPolyFace& face) {
  return point && point->GetSurface() == face.GetSurface() && point->GetSurfaceVertex() != 0 &&
         IsInRange(*face.GetSurface(), point->GetSurfaceVertex());
}

// The function keeps the pointer, so the map must outlive it. Numbers beyond its end give 0.
BodySurgery::VertexMap AsFunction(const QORRawCollint* map) {
  if (!map) return {};
  return [map](int vertex) { return vertex <= map->Size() ? (*map)[vertex] : 0; };
}

/// A cell that has been made must not get lost because its list cannot grow.
template <class List>
List& WithRoom(List& cells) {
  // The list is grown before the argument of emplace_back is evaluated, so the cell is not yet
  // made if memory runs out. From empty, the room asked for is 1, then 3, then 7.
  if (cells.size() == cells.capacity()) cells.reserve(2 * cells.size() + 1);
  return cells;
}

using Observer = QORPolyBodyObserver;

}  // namespace

QORPolyBody::QORPolyBody(bool withVolumes) : _hasVolumes(withVolumes) {}

zul::SharedPtr<QORPolyBody> QORPolyBody::New(bool withVolumes) {
  return zul::MakeShared<QORPolyBody>(withVolumes);
}

zul::SharedPtr<QORPolyBody> QORPolyBody::NewNative(bool withVolumes) {
  auto body = New(withVolumes);
  body->_attributes = zul::MakeShared<QORPolyBodyNativeAttributes>();
  return body;
}

QORPolyBody::~QORPolyBody() { DropCells(0, 0, 0, 0); }

// Keeps the first cells of each list, as many as the counts say, and deletes the rest. The counts
// must not exceed the sizes, since resize would fill up with null pointers. No observer is told
// here.
void QORPolyBody::DropCells(std::size_t nbVolumes, std::size_t nbFaces, std::size_t nbEdges,
                            std::size_t nbVertices) {
  // Curves are shared and may outlive the edge, so they are dealt with while the edges still
  // exist.
  for (std::size_t i = nbEdges; i < _edges.size(); ++i)
    for (const auto& use : _edges[i]->_uses) BodySurgery::Abandon(use.curve.get(), *_edges[i]);
  const auto drop = [](auto& cells, std::size_t first) {
    for (std::size_t i = first; i < cells.size(); ++i) delete cells[i];
    cells.resize(first);
  };
  drop(_volumes, nbVolumes);
  drop(_faces, nbFaces);
  drop(_edges, nbEdges);
  drop(_vertices, nbVertices);
}

// ---- building ----

QORPolyFace* QORPolyBody::MakeFace(QORIPolySurface* surface) {
  if (!surface) return nullptr;
  if (_attributes) _attributes->check.reset();
  QORPolyFace* const face = WithRoom(_faces).emplace_back(new QORPolyFace(this, ++_lastTag, surface));
  BodySurgery::Tell(*this, &Observer::ReactToMakeFace, *face);
  return face;
}

// Tells no observer, so that the callers can link the vertex first.
QORPolyVertex* QORPolyBody::NewVertex() {
  return WithRoom(_vertices).emplace_back(new QORPolyVertex(this, ++_lastTag, 0));
}

QORPolyVertex* QORPolyBody::MakeVertex(QORIPolyPoint* point) {
  QORPolyVertex* const vertex = NewVertex();
  // A point use without a face belongs to the vertex itself.
  if (point) vertex->_points.push_back({nullptr, point});
  BodySurgery::Tell(*this, &Observer::ReactToMakeVertex, *vertex);
  return vertex;
}

QORPolyVertex* QORPolyBody::MakeFaceVertex(QORPolyFace* face, QORPolySurfaceVertex* point) {
  if (!Owns(face) || !LiesOn(point, *face)) return nullptr;
  QORPolyVertex* const vertex = NewVertex();
  // Linked before the observers are told, so they see the vertex with its point on the face.
  FaceAddVertex(face, vertex, point);
  BodySurgery::Tell(*this, &Observer::ReactToMakeVertex, *vertex);
  return vertex;
}

QORPolyEdge* QORPolyBody::NewEdge(QORPolyVertex* start, QORPolyVertex* end) {
  auto* const edge = WithRoom(_edges).emplace_back(new QORPolyEdge(this, ++_lastTag, 1));
  edge->_start = start;
  edge->_end = end;
  // A closed edge, with the same vertex at both ends, is entered there twice. DeleteEdge takes it
  // out once per end to match.
  if (start) start->_edges.push_back(edge);
  if (end) end->_edges.push_back(edge);
  return edge;
}

QORPolyEdge* QORPolyBody::MakeEdge(QORIPolyCurve* curve, QORPolyVertex* start, QORPolyVertex* end) {
  if (!curve || (start && !Owns(start)) || (end && !Owns(end))) return nullptr;
  QORPolyEdge* const edge = NewEdge(start, end);
  // The only use of the edge, so it makes up orbit 1 without a call to RenewOrbits.
  edge->_uses.push_back({.face = nullptr, .curve = curve, .side = 0, .orbit = 1});
  BodySurgery::Tell(*this, &Observer::ReactToMakeEdge, *edge);
  return edge;
}

QORPolyEdge* QORPolyBody::MakeFaceEdge(QORPolyFace* face, QORPolyVertex* start, QORPolyVertex* end,
                                       QORIPolyCurve* curve, int side) {
  // All checks are made before the edge exists, because a refusal later would leave an edge
  // without any use in the body.
  if ((start && !Owns(start)) || (end && !Owns(end)) || !CanBorder(face, curve)) return nullptr;
  QORPolyEdge* const edge = NewEdge(start, end);
  FaceAddEdge(face, edge, curve, side);  // the first curve of an edge is never refused
  BodySurgery::Tell(*this, &Observer::ReactToMakeEdge, *edge);
  return edge;
}

QORPolyVolume* QORPolyBody::MakeVolume() {
  if (!_hasVolumes) return nullptr;
  QORPolyVolume* const volume = WithRoom(_volumes).emplace_back(new QORPolyVolume(this, ++_lastTag, 3));
  BodySurgery::Tell(*this, &Observer::ReactToMakeVolume, *volume);
  return volume;
}

HRESULT QORPolyBody::FaceAddVertex(QORPolyFace* face, QORPolyVertex* vertex, QORPolySurfaceVertex* point) {
  if (!Owns(face) || !Owns(vertex) || !LiesOn(point, *face)) return E_INVALIDARG;
  const int place = point->GetSurfaceVertex();
  // The place already leads to this vertex, so a second point use would add nothing.
  if (face->_places->Find(place) == vertex) return S_FALSE;
  // Asked of the shorter list: a vertex may lie on very many faces, and a face may have very many vertices.
  const bool isKnown = face->_vertices.size() < vertex->_points.size()
                           ? std::ranges::find(face->_vertices, vertex) != face->_vertices.end()
                           : BodySurgery::IsOn(vertex->_points, face);
  // The question whether the vertex is known must be settled before this, as the new use would
  // answer it with yes.
  vertex->_points.push_back({face, point});
  if (!isKnown) face->_vertices.push_back(vertex);
  // If another vertex held this place, the place now leads to the new one; the point use of the
  // other is not removed here.
  face->_places->Set(place, vertex);
  return S_OK;
}

bool QORPolyBody::CanBorder(const QORPolyFace* face, QORIPolyCurve* curve) const {
  // A curve without a first vertex is empty and cannot bound anything.
  if (!Owns(face) || !curve || curve->GetFirstVertex() == 0) return false;
  const auto* const line = QORIPolySurfaceVertexLine::Cast(curve);
  if (!line) return true;
  // Surface vertex numbers only mean something on their own surface, so the line has to lie on
  // that of the face.
  if (line->GetSurface() != face->GetSurface()) return false;
  for (const int row : QORPolyCurveVertexIterator(*line))
    if (!IsInRange(*face->GetSurface(), line->GetSurfaceVertex(row))) return false;
  return true;
}

HRESULT QORPolyBody::FaceAddEdge(QORPolyFace* face, QORPolyEdge* edge, QORIPolyCurve* curve, int side) {
  if (!Owns(edge) || !CanBorder(face, curve)) return E_INVALIDARG;
  auto* const line = QORPolySurfaceVertexLine::Cast(curve);
  for (const auto& use : edge->_uses) {
    if (use.curve == curve) return S_FALSE;
    const auto* const other = QORPolySurfaceVertexLine::Cast(use.curve.get());
    if (!line || !other) continue;
    // Joined before the use is entered, so a refusal leaves the lists of edge and face as they
    // were.
    if (FAILED(line->Join(*other))) return E_FAIL;
    break;  // all others are joined already
  }
  // Asked of the edge, as a face may have very many of them.
  const bool isKnown = BodySurgery::IsOn(edge->_uses, face);
  edge->_uses.push_back({.face = face, .curve = curve, .side = side, .orbit = 0});
  // May reorder the uses, so no reference or index into them holds beyond this call.
  RenewOrbits(*edge);
  if (!isKnown) face->_edges.push_back(edge);
  if (!line) return S_OK;

  // The ends are points of the body vertices on this face; what is between them belongs to the edge.
  const auto addEnd = [&](QORPolyVertex* vertex, int row) {
    // A row counts along the line, while the place is a vertex number of the surface.
    const int place = line->GetSurfaceVertex(row);
    // Nothing is added where the edge has no vertex at this end, the row has no surface vertex, or
    // the place already leads to the right body vertex.
    if (vertex && place && face->_places->Find(place) != vertex)
      FaceAddVertex(
          face, vertex,
          zul::SharedPtr<QORPolySurfaceVertex>::Attach(QORPolySurfaceVertex::New(face->GetSurface(), place))
              .get());
  };
  addEnd(edge->_start, line->GetFirstVertex());
  addEnd(edge->_end, line->GetLastVertex());
  BodySurgery::Attach(*line, *edge, *face);
  return S_OK;
}

// The same face may be added to a volume more than once, for instance with both orientations. Each
// call makes one entry on either side.
HRESULT QORPolyBody::VolumeAddFace(QORPolyVolume* volume, QORPolyFace* face, int orientation, int qualifier) {
  if (!Owns(volume) || !Owns(face) || orientation < -1 || orientation > 1) return E_INVALIDARG;
  volume->_faces.push_back({face, orientation, qualifier});
  face->_volumes.push_back({volume, orientation, qualifier});
  // Volumes decide which uses of an edge belong together, so a new one can change the orbits.
  for (QORPolyEdge* const edge : face->_edges) RenewOrbits(*edge);
  return S_OK;
}

HRESULT QORPolyBody::VolumeAddVertex(QORPolyVolume* volume, QORPolyVertex* vertex) {
  if (!Owns(volume) || !Owns(vertex)) return E_INVALIDARG;
  // A vertex belongs to one volume at most. It is left where it is even if another volume is asked
  // for.
  if (vertex->_volume) return S_FALSE;
  volume->_vertices.push_back(vertex);
  vertex->_volume = volume;
  return S_OK;
}

HRESULT QORPolyBody::ReplaceSurface(QORPolyFace* face, QORIPolySurface* surface, const QORRawCollint* map) {
  // Everything the edges and vertices use is tested first, so that no cell is moved when one of
  // them does not fit.
  if (!Owns(face) || !surface || !FitsOn(*face, map, *surface)) return E_INVALIDARG;
  BodySurgery::ReplaceSurface(*face, *surface, AsFunction(map));
  return S_OK;
}

HRESULT QORPolyBody::MoveFaceCells(QORPolyFace* from, QORPolyFace* to, const QORRawCollint* map) {
  // The vertices are tested against the surface of the receiving face, where the mapped numbers
  // will be used.
  if (!Owns(from) || !Owns(to) || !FitsOn(*from, map, *to->GetSurface())) return E_INVALIDARG;
  BodySurgery::MoveFaceCells(*from, from->GetSurface(), *to, AsFunction(map));
  return S_OK;
}

// The new vertex goes in front of row `before`. If the edge has surface lines, the first of them
// decides: its rows are meant by `before` and by the returned number, and the bar is split through
// SharedBar for the edge. Otherwise the first curve must be a QORPolyLine.
HRESULT QORPolyBody::InsertEdgeVertex(QORPolyEdge* edge, int before, const QORMathPoint& position,
                                      int& vertex) {
  vertex = 0;
  if (!Owns(edge) || edge->_uses.empty() || !position.IsFinite()) return E_INVALIDARG;
  for (const auto& use : edge->_uses) {
    const auto* const line = QORPolySurfaceVertexLine::Cast(use.curve.get());
    if (!line) continue;
    // In front of the first row lies the last one, as on a closed line. IsBar then refuses the
    // pair if no bar joins them.
    const int previous =
        before == line->GetFirstVertex() ? line->GetLastVertex() : line->GetPreviousVertex(before);
    if (!line->IsBar(previous, before)) return E_INVALIDARG;
    SharedBar shared;
    if (!shared.Find(*edge, previous, before)) return E_FAIL;
    const HRESULT result = shared.Split(position, false);
    vertex = shared.lines.front().middle;
    return result;
  }
  auto* const wire = dynamic_cast<QORPolyLine*>(edge->_uses.front().curve.get());
  return wire ? wire->InsertVertex(position, before, vertex) : E_FAIL;
}

void QORPolyBody::RenewOrbits(QORPolyEdge& edge) {
  // Faces that share a volume belong together; those without a volume two and two.
  auto& uses = edge._uses;
  // The usual small cases need no grouping. A single use is compared with itself and always
  // passes; two uses of different volumes go on to the full way.
  if (uses.size() <= 2 && (uses.empty() || BelongTogether(uses.front(), uses.back()))) {
    for (auto& use : uses) use.orbit = 1;
    return;
  }
  const int count = static_cast<int>(uses.size());
  Poly::DisjointSets groups(count);
  QORMapOfPtrToInt firstUseOfVolume;
  std::vector<int> free;  // those without a volume
  for (int i = 0; i < count; ++i) {
    const QORPolyFace* const face = uses[i].face;
    if (face && !face->_volumes.empty()) {
      // The first use met for a volume stands for it, and later ones are united with it. Volumes
      // A, B, A, B give the groups 0, 2 and 1, 3, and a face with two volumes draws both groups
      // together.
      for (const auto& use : face->_volumes)
        if (firstUseOfVolume.Insert(use.volume, i) == S_FALSE)
          groups.Unite(*firstUseOfVolume.Find(use.volume), i);
    } else {
      free.push_back(i);
    }
  }
  // A single use without a volume has no partner and stays an orbit of its own.
  if (free.size() >= 2)
    for (const auto& [use, next] : PairAroundEdge(edge, free)) groups.Unite(use, next);
  int orbits = 0;
  // Relies on Find giving the lowest index of a group, whose orbit is then set before the others
  // read it. For the groups 0, 2 and 1, 3 the orbits become 1, 2, 1, 2.
  for (int i = 0; i < count; ++i) uses[i].orbit = groups.Find(i) == i ? ++orbits : uses[groups.Find(i)].orbit;
  // Brings the uses of an orbit next to each other. The sort is stable, so their order within the
  // orbit is kept.
  std::stable_sort(uses.begin(), uses.end(), [](const auto& a, const auto& b) { return a.orbit < b.orbit; });
}

// ---- taking apart ----

HRESULT QORPolyBody::FaceRemoveVertex(QORPolyFace* face, QORPolyVertex* vertex, const QORIPolyPoint* point) {
  if (!Owns(face) || !Owns(vertex)) return E_INVALIDARG;
  // Any point of the same place will do.
  const auto* const wanted = QORPolySurfaceVertex::Cast(const_cast<QORIPolyPoint*>(point));
  const auto isWanted = [&](const QORPolyVertex::PointUse& use) {
    if (use.face != face) return false;
    const auto* const held = QORPolySurfaceVertex::Cast(use.point.get());
    // Without a point the first use on this face is taken.
    return !point || use.point == point ||
           (wanted && held && held->GetSurfaceVertex() == wanted->GetSurfaceVertex());
  };
  const auto found = std::find_if(vertex->_points.begin(), vertex->_points.end(), isWanted);
  if (found == vertex->_points.end()) return E_FAIL;
  if (const auto* const held = QORPolySurfaceVertex::Cast(found->point.get())) {
    const int place = held->GetSurfaceVertex();
    // The place may lead to another vertex by now, and then it must stay.
    if (face->_places->Find(place) == vertex) face->_places->Remove(place);
    // An edge that still ends there takes the place over.
    for (const QORPolyEdge* const edge : vertex->_edges)
      for (const auto& use : edge->_uses)
        if (const auto* const line = QORPolySurfaceVertexLine::Cast(use.curve.get());
            line && use.face == face)
          for (const int row : {line->GetFirstVertex(), line->GetLastVertex()})
            if (line->GetSurfaceVertex(row) == place) BodySurgery::TakePlace(*line, row, place);
  }
  vertex->_points.erase(found);
  // The face lists the vertex once, so the entry goes only with the last point there.
  if (!BodySurgery::IsOn(vertex->_points, face)) EraseLast(face->_vertices, vertex);
  return S_OK;
}

HRESULT QORPolyBody::FaceRemoveEdge(QORPolyFace* face, QORPolyEdge* edge, const QORIPolyCurve* curve) {
  if (!Owns(face) || !Owns(edge)) return E_INVALIDARG;
  const auto found = std::find_if(edge->_uses.begin(), edge->_uses.end(), [&](const auto& use) {
    return use.face == face && (!curve || use.curve == curve);
  });
  if (found == edge->_uses.end()) return E_FAIL;
  // Comes before the erase, which drops the edge's hold on the curve.
  BodySurgery::Detach(found->curve.get(), *edge);
  edge->_uses.erase(found);
  RenewOrbits(*edge);
  // An edge may run along the same face twice; it stays in the face's list until the second use is
  // gone too.
  if (!BodySurgery::IsOn(edge->_uses, face)) EraseLast(face->_edges, edge);
  return S_OK;
}

HRESULT QORPolyBody::VolumeRemoveFace(QORPolyVolume* volume, QORPolyFace* face) {
  if (!Owns(volume) || !Owns(face)) return E_INVALIDARG;
  // Entries for one pair are made together on both sides, so the last one here and the last one
  // below come from the same VolumeAddFace call.
  if (!EraseLast(volume->_faces, [&](const auto& use) { return use.face == face; })) return E_FAIL;
  EraseLast(face->_volumes, [&](const auto& use) { return use.volume == volume; });
  for (QORPolyEdge* const edge : face->_edges) RenewOrbits(*edge);
  return S_OK;
}

// The vertex itself is deleted, and the caller's pointer set to null, only when it has neither
// points nor edges left. Otherwise just the use on this face goes.
HRESULT QORPolyBody::DeleteFaceVertex(QORPolyFace* face, QORPolyVertex*& vertex, const QORIPolyPoint* point) {
  const HRESULT result = FaceRemoveVertex(face, vertex, point);
  return SUCCEEDED(result) && vertex->_points.empty() && vertex->_edges.empty() ? DeleteVertex(vertex)
                                                                                : result;
}

// Deletes the edge with its last use. Its end vertices stay in the body.
HRESULT QORPolyBody::DeleteFaceEdge(QORPolyFace* face, QORPolyEdge*& edge, const QORIPolyCurve* curve) {
  const HRESULT result = FaceRemoveEdge(face, edge, curve);
  return SUCCEEDED(result) && edge->_uses.empty() ? DeleteEdge(edge) : result;
}

HRESULT QORPolyBody::DeleteVolume(QORPolyVolume*& volume) {
  if (!Owns(volume)) return E_INVALIDARG;
  // Told first, while the volume still has its faces and vertices. These stay in the body and only
  // lose their link to it.
  BodySurgery::Tell(*this, &Observer::PrepareToDeleteVolume, *volume);
  while (!volume->_faces.empty()) VolumeRemoveFace(volume, volume->_faces.back().face);
  for (QORPolyVertex* const vertex : volume->_vertices) vertex->_volume = nullptr;
  EraseCell(_volumes, volume);
  delete std::exchange(volume, nullptr);
  return S_OK;
}

HRESULT QORPolyBody::DeleteFace(QORPolyFace*& face) {
  if (!Owns(face)) return E_INVALIDARG;
  // The edges are taken off before the vertices, because FaceRemoveVertex hands a place on to
  // edges that still end there. An edge with two uses on this face takes two rounds. Edges and
  // vertices stay in the body, even if no use is left.
  BodySurgery::Tell(*this, &Observer::PrepareToDeleteFace, *face);
  while (!face->_volumes.empty()) VolumeRemoveFace(face->_volumes.back().volume, face);
  while (!face->_edges.empty()) FaceRemoveEdge(face, face->_edges.back(), nullptr);
  while (!face->_vertices.empty()) FaceRemoveVertex(face, face->_vertices.back(), nullptr);
  if (_attributes) _attributes->check.reset();
  EraseCell(_faces, face);
  delete std::exchange(face, nullptr);
  return S_OK;
}

HRESULT QORPolyBody::DeleteEdge(QORPolyEdge*& edge) {
  if (!Owns(edge)) return E_INVALIDARG;
  BodySurgery::Tell(*this, &Observer::PrepareToDeleteEdge, *edge);
  // The last use is read anew in each round, since RenewOrbits may have reordered the rest. A use
  // without a face has no face list to mend and is simply dropped.
  while (!edge->_uses.empty())
    if (QORPolyFace* const face = edge->_uses.back().face)
      FaceRemoveEdge(face, edge, edge->_uses.back().curve.get());
    else
      edge->_uses.pop_back();
  // For a closed edge both rounds meet the same vertex and remove its two entries.
  for (QORPolyVertex* const vertex : {edge->_start, edge->_end})
    if (vertex) EraseLast(vertex->_edges, edge);
  EraseCell(_edges, edge);
  delete std::exchange(edge, nullptr);
  return S_OK;
}

HRESULT QORPolyBody::DeleteVertex(QORPolyVertex*& vertex) {
  if (!Owns(vertex)) return E_INVALIDARG;
  BodySurgery::Tell(*this, &Observer::PrepareToDeleteVertex, *vertex);
  // Each round removes at least one point use. Edges that end here can take over a place for the
  // moment, as they are not yet parted from the vertex.
  while (!vertex->_points.empty())
    if (QORPolyFace* const face = vertex->_points.back().face)
      FaceRemoveVertex(face, vertex, vertex->_points.back().point.get());
    else
      vertex->_points.pop_back();
  // The edges stay in the body with an open end. A closed edge is listed twice here, and its
  // second round finds nothing to change.
  for (QORPolyEdge* const edge : vertex->_edges) {
    if (edge->_start == vertex) edge->_start = nullptr;
    if (edge->_end == vertex) edge->_end = nullptr;
  }
  if (vertex->_volume) EraseLast(vertex->_volume->_vertices, vertex);
  EraseCell(_vertices, vertex);
  delete std::exchange(vertex, nullptr);
  return S_OK;
}
