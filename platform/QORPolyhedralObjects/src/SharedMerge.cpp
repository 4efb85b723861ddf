/*
 * Merges two neighbouring vertices, kept and removed, in the meshes, lines and cells that share
 * them. SharedBar gathers the bar between them, Plan turns it into vertex pairs and folds or
 * refuses, and Run makes the edit: it warns observers, deletes an edge that consists of the bar
 * alone, hands over places, moves triangles and settles the position. For curve vertices,
 * RemoveLeftovers then deletes the removed mesh vertices, joins edges that now coincide and
 * deletes faces without triangles. Cells that may vanish on the way are remembered by tag, not by
 * pointer.
 */
#include "SharedMerge.h"

#include <algorithm>

#include "BodySurgery.h"
#include "PolyDeleteWholeFace.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyCellQueries.h"
#include "QORPolySurfaceVertex.h"
#include "SharedPoint.h"

using namespace Poly::Bodies;

namespace {

QORMathPoint PositionOf(const QORIPolyMesh& mesh, int vertex) {
  QORMathPoint position;
  mesh.GetVertexPosition(vertex, position);
  return position;
}

bool HasOneBar(const QORIPolyCurve& curve) {
  return curve.GetNextVertex(curve.GetFirstVertex()) == curve.GetLastVertex();
}

/// The edge under a bar of a face's mesh, or null.
QORPolyEdge* FindEdge(const QORPolyFacePlaces& places, int a, int b) {
  QORPolyEdge* edge;
  int atA, atB;
  return Poly::IsBarOnAnEdge(places, a, b, edge, atA, atB) ? edge : nullptr;
}

template <class Cell>
Cell* FindCell(const QORPolyBody& body, int dimension, unsigned tag) {
  return static_cast<Cell*>(body.FindCell(dimension, tag));
}

/// The surface vertices at the ends of a line.
std::pair<int, int> GetEnds(const QORPolySurfaceVertexLine& line) {
  return {line.GetSurfaceVertex(line.GetFirstVertex()), line.GetSurfaceVertex(line.GetLastVertex())};
}

/// A new line for a line of one bar, in the same direction or against it.
zul::SharedPtr<QORPolySurfaceVertexLine> CopyBar(const QORPolySurfaceVertexLine& line, bool reversed) {
  const auto copy =
      zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(line.GetSurface()));
  // Vertices and layer values are both taken in the order of rows, so swapping this pair turns
  // both.
  int rows[] = {line.GetFirstVertex(), line.GetLastVertex()};
  if (reversed) std::swap(rows[0], rows[1]);
  for (const int row : rows) copy->AppendSurfaceVertex(line.GetSurfaceVertex(row));
  for (const auto& layer : line.GetLayers())
    if (const auto extract = layer->Extract(rows, {})) copy->AddLayer(extract.get());
  if (const auto tangents = copy->GetVertexTangentLayer(); tangents && reversed)
    for (const int row : QORPolyCurveVertexIterator(*copy)) {
      QORMathVector tangent;
      tangents->Get(row, tangent);
      tangents->Set(row, -tangent);
    }
  return copy;
}

/// Takes from an edge of one bar the lines that have no triangle any more, and those that repeat another.
void DropIdleLines(QORPolyBody& body, QORPolyEdge& edge) {
  // This is a copy, since FaceRemoveEdge changes the edge's own list during the loop.
  const std::vector<QORPolyEdge::Use> uses(edge.GetUses().begin(), edge.GetUses().end());
  std::vector<std::pair<const QORPolyFace*, std::pair<int, int>>> met;
  QORRawCollint triangles;
  for (const QORPolyEdge::Use& use : uses) {
    const auto* const line = QORPolySurfaceVertexLine::Cast(use.curve.get());
    if (!line || !use.face) continue;
    const std::pair<int, int> ends = GetEnds(*line);
    // The ends are compared in order, so on one face a line from 4 to 9 does not repeat one from 9
    // to 4.
    const std::pair<const QORPolyFace*, std::pair<int, int>> bar(use.face, ends);
    use.face->GetMesh()->GetTriangleNeighborsOfBar(ends.first, ends.second, triangles);
    if (triangles.IsEmpty() || std::find(met.begin(), met.end(), bar) != met.end())
      body.FaceRemoveEdge(use.face, &edge, line);
    met.push_back(bar);
  }
}

/// Takes from a vertex its points on a face at which no triangle is left, with the mesh's vertices there. The
/// vertex goes when it has nothing left.
void DropIdlePoints(QORPolyBody& body, QORPolyFace& face, QORPolyVertex* vertex) {
  // This is a copy, because DeleteFaceVertex changes the list and may end the vertex itself.
  const std::vector<QORPolyVertex::PointUse> uses(vertex->GetPointUses().begin(),
                                                  vertex->GetPointUses().end());
  QORRawCollint triangles;
  for (const QORPolyVertex::PointUse& use : uses) {
    if (use.face != &face) continue;
    const int place = QORPolySurfaceVertex::Cast(use.point.get())->GetSurfaceVertex();
    face.GetMesh()->GetTriangleNeighborsOfVertex(place, triangles);
    if (!triangles.IsEmpty()) continue;
    body.DeleteFaceVertex(&face, vertex, use.point.get());
    face.GetMesh()->RemoveVertex(place);
  }
}

}  // namespace

HRESULT SharedMerge::MergeMeshVertices(QORPolyMeshImpl& mesh, int kept, int removed) {
  SharedMerge merge;
  if (!merge._bar.Find(mesh, kept, removed)) return E_FAIL;
  // With no edge under the bar, merging two vertices that both lie on cells would pinch the face
  // together. One of them alone may lie on a cell.
  if (merge._bar.edges.empty() && BodySurgery::HasPlace(mesh, kept) && BodySurgery::HasPlace(mesh, removed))
    return E_FAIL;
  // An edge of a single bar would vanish in the merge; only MergeCurveVertices takes that case.
  return merge.Plan() && !merge._isWholeEdge ? merge.Run() : E_FAIL;
}

HRESULT SharedMerge::MergeCurveVertices(QORPolyEdge& edge, int kept, int removed) {
  SharedMerge merge;
  if (!merge._bar.Find(edge, kept, removed) || !merge.Plan()) return E_FAIL;
  const HRESULT result = merge.Run();
  return FirstFailure(result, merge.RemoveLeftovers());
}

// ---- before anything changes ----

bool SharedMerge::Plan() {
  const auto isWhole = [](const SharedBar::OnLine& on) { return HasOneBar(*on.line); };
  _isWholeEdge = std::ranges::any_of(_bar.lines, isWhole);
  // The edge can vanish only if the bar is the whole of every line, so a mix of whole and longer
  // lines is refused.
  if (_isWholeEdge && !std::ranges::all_of(_bar.lines, isWhole)) return false;
  for (const SharedBar::InMesh& bar : _bar.bars) {
    AddPair(bar);
    if (!_bar.edges.empty() && !FindFolds(bar)) return false;
  }
  const SharedBar::InMesh& first = _bar.bars.front();
  // Whatever stores the removed vertex's point will go to the kept position, so this has to be
  // possible before anything is changed.
  return !BodySurgery::HasPlace(*first.mesh, first.b) ||
         SharedPoint(*first.mesh, first.b).CanMoveTo(PositionOf(*first.mesh, first.a));
}

void SharedMerge::AddPair(const SharedBar::InMesh& bar) {
  Pair pair{bar.mesh, bar.a, bar.b};
  // Earlier pairs will have merged before this one, so its numbers follow them. After the pair 5
  // and 9, where 9 goes into 5, a bar from 9 to 12 becomes the pair 5 and 12. A bar that keeps 6
  // and also removes 9 becomes the pair 5 and 6, so that 6 goes into 5 too. A pair whose ends are
  // already one is dropped.
  for (const Pair& earlier : _pairs) {
    if (earlier.mesh != pair.mesh) continue;
    if (pair.kept == earlier.removed) pair.kept = earlier.kept;
    // Both sides of a seam share its tip: what they keep becomes one as well.
    if (pair.removed == earlier.removed) pair = {pair.mesh, earlier.kept, pair.kept};
  }
  if (pair.kept != pair.removed) _pairs.push_back(pair);
}

bool SharedMerge::FindFolds(const SharedBar::InMesh& bar) {
  QORRawCollint neighbors;
  bar.mesh->GetVertexNeighborsOfVertex(bar.b, neighbors);
  for (const QORPolyFacePlaces* const places : BodySurgery::GetPlaces(*bar.mesh)) {
    const QORPolyFace& face = *places->GetFace();
    _faces.emplace_back(face.GetBody(), face.GetTag());
    // An apex matters only if edges run to it from both ends of the bar, for these would come to
    // lie on each other. That is accepted just when the bar is a whole edge, the two are different
    // edges of one bar each, and the apex lies on a body vertex, as in a triangular face whose
    // three edges are single bars.
    for (const int apex : neighbors) {
      QORPolyCell* const under = apex == bar.a ? nullptr : places->Find(apex);
      const QORPolyEdge* const removed = under ? FindEdge(*places, bar.b, apex) : nullptr;
      const QORPolyEdge* const kept = removed ? FindEdge(*places, bar.a, apex) : nullptr;
      if (!kept) continue;
      const auto isOneBar = [&face](const QORPolyEdge* edge) {
        return HasOneBar(*Poly::GetCurve(edge, &face));
      };
      if (!_isWholeEdge || kept == removed || !under->CastToVertex() || !isOneBar(kept) || !isOneBar(removed))
        return false;
      _folds.push_back({face.GetBody(), face.GetTag(), kept->GetTag(), removed->GetTag(), under->GetTag()});
    }
  }
  return true;
}

// ---- the edit ----

HRESULT SharedMerge::Run() {
  HRESULT result = S_OK;
  for (const SharedBar::OnLine& on : _bar.lines)
    BodySurgery::Tell(*on.line, &QORIPolyCurveObserver::PrepareToMergeVertices, on.a, on.b);
  for (const Pair& pair : _pairs)
    result = FirstFailure(result, BodySurgery::Tell(*pair.mesh, &QORIPolyMeshObserver::PrepareToMergeVertices,
                                                    pair.kept, pair.removed));

  // The edges leave the body here, but _bar.lines holds shared pointers, so their lines can still
  // be edited and told below.
  if (_isWholeEdge) DeleteEdges();
  HandOverPlaces();
  for (const Pair& pair : _pairs)
    result = FirstFailure(result, pair.mesh->MoveTriangles(pair.kept, pair.removed));
  for (const SharedBar::OnLine& on : _bar.lines)
    BodySurgery::Tell(*on.line, &QORIPolyCurveObserver::ReactToMergeVertices, on.a, on.b);

  // There is at least one pair, as SharedBar accepts only bars with two different ends. Copies of
  // the point that still lie where the removed vertex was now go to the kept position.
  const Pair& first = _pairs.front();
  if (BodySurgery::HasPlace(*first.mesh, first.kept))
    result = FirstFailure(result,
                          SharedPoint(*first.mesh, first.kept).MoveTo(PositionOf(*first.mesh, first.kept)));
  // A step may succeed with another code, such as S_FALSE from MoveTo when nothing had to move;
  // the merge still returns S_OK.
  return FAILED(result) ? result : S_OK;
}

void SharedMerge::DeleteEdges() {
  for (SharedBar::OnEdge& on : _bar.edges) {
    QORPolyBody& body = *on.edge->GetBody();
    QORPolyVertex* kept = on.edge->GetStartVertex();
    QORPolyVertex* removed = on.edge->GetEndVertex();
    const auto line = std::ranges::find_if(on.edge->GetUses(), [](const QORPolyEdge::Use& use) {
      return QORPolySurfaceVertexLine::Cast(use.curve.get()) != nullptr;
    });
    // The start vertex belongs to the line's first row, so the two change roles if a is at the
    // other end. Both are read before DeleteEdge; a closed edge has one vertex and nothing to
    // merge.
    if (on.a != line->curve->GetFirstVertex()) std::swap(kept, removed);
    body.DeleteEdge(on.edge);
    if (kept && removed && kept != removed) Poly::Merge(body, kept, removed);
  }
}

void SharedMerge::HandOverPlaces() {
  struct Place {
    QORPolyFace* face;
    QORPolyCell* cell;
    int row;
    const Pair* pair;
  };
  // A row takes its places with it, so they are read first.
  std::vector<Place> given;
  for (const Pair& pair : _pairs)
    for (const QORPolyFacePlaces* const places : BodySurgery::GetPlaces(*pair.mesh)) {
      Place place{.face = places->GetFace(), .cell = nullptr, .row = 0, .pair = &pair};
      if (!places->Find(pair.removed)) continue;
      places->GetCell(pair.removed, place.cell, place.row);
      given.push_back(place);
    }
  for (const SharedBar::OnLine& on : _bar.lines) on.line->RemoveVertex(on.b);
  for (const Place& place : given)
    BodySurgery::HandOverPlace(*place.face, *place.cell, place.row, place.pair->kept, place.pair->removed);
}

void SharedMerge::JoinEdges(const Fold& fold) {
  QORPolyBody& body = *fold.body;
  // Both are looked up by tag, because an earlier fold may have deleted either edge.
  auto* kept = FindCell<QORPolyEdge>(body, 1, fold.keptEdge);
  auto* removed = FindCell<QORPolyEdge>(body, 1, fold.removedEdge);
  if (!kept) return;
  if (removed && removed != kept) {
    const auto startsAtApex = [&fold](const QORPolyEdge* edge) {
      return edge->GetStartVertex() && edge->GetStartVertex()->GetTag() == fold.apex;
    };
    // If one edge runs from the apex and the other towards it, the copied lines must be turned.
    const bool reversed = startsAtApex(kept) != startsAtApex(removed);
    for (const QORPolyEdge::Use& use : removed->GetUses())
      if (const auto* const line = QORPolySurfaceVertexLine::Cast(use.curve.get()); line && use.face)
        body.FaceAddEdge(use.face, kept, CopyBar(*line, reversed).get(), use.side);
    body.DeleteEdge(removed);
  }
  DropIdleLines(body, *kept);

  // The ends are read before the edge may go, and an edge that ends where it starts gives its
  // vertex once.
  std::vector<QORPolyVertex*> ends = {kept->GetStartVertex()};
  if (kept->GetEndVertex() != ends.front()) ends.push_back(kept->GetEndVertex());
  if (kept->GetUses().empty()) body.DeleteEdge(kept);
  QORPolyFace& face = *FindCell<QORPolyFace>(body, 2, fold.face);
  // A face without triangles is left to RemoveLeftovers, which deletes it whole.
  for (QORPolyVertex* const end : ends)
    if (end && face.GetMesh()->GetNbTriangles() > 0) DropIdlePoints(body, face, end);
}

HRESULT SharedMerge::RemoveLeftovers() {
  HRESULT result = S_OK;
  for (const Pair& pair : _pairs) result = FirstFailure(result, pair.mesh->RemoveVertex(pair.removed));
  for (std::size_t i = 0; i < _folds.size(); ++i) {
    JoinEdges(_folds[i]);
    // If this fold put edge 8 into edge 5, a later fold that names 8 now means 5. Its two edges
    // may then be the same one, for which JoinEdges copies nothing and only drops what is idle.
    for (std::size_t later = i + 1; later < _folds.size(); ++later)
      for (unsigned* const tag : {&_folds[later].keptEdge, &_folds[later].removedEdge})
        if (*tag == _folds[i].removedEdge && _folds[later].body == _folds[i].body) *tag = _folds[i].keptEdge;
  }
  // This comes last, since JoinEdges still needs the face of its fold.
  for (const auto& [body, tag] : _faces)
    if (auto* const face = FindCell<QORPolyFace>(*body, 2, tag);
        face && face->GetMesh()->GetNbTriangles() == 0)
      Poly::DeleteWholeFace(*body, face);
  return result;
}
