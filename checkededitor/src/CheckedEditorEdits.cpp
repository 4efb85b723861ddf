// A flip or a merge is a replacement: some triangles are removed and others added, step by step, while the
// clashes of each are counted. The sum decides whether the replacement is kept or the steps are undone.

#include <map>

#include "CheckedEditorImpl.h"
#include "PolyComparePoints.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathPlane.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyCellQueries.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORTolerance.h"

using namespace Poly::CheckedEditor;

namespace {

/// Returns the vertex of the first place on that face, or 0.
int FindOnFace(const std::vector<Place>& places, const QORPolyFace* face) {
  // Vertex number 0 stands for "not on this face", which is why ChooseCorners and PlanMerge give
  // up when they get it.
  const auto found =
      std::find_if(places.begin(), places.end(), [face](const Place& p) { return p.face == face; });
  return found == places.end() ? 0 : found->index;
}

// PlanMerge uses this too: once `gone` is replaced by `kept`, a triangle that had both has a
// repeat and collapses.
bool HasRepeat(const Triple& p) { return p[0] == p[1] || p[1] == p[2] || p[2] == p[0]; }

/// Turns the record so that its first side lies on the bar.
void RotateToBar(TriangleRecord& record, const Bar& bar) {
  // Two turns reach each of the three sides. With the bar {P, Q}, (X, P, Q) turns once into (P, Q,
  // X). Points and corners turn together, so that corners[k] stays the vertex of points[k]. The
  // bar has to be a side of the record.
  for (int turn = 0; turn < 2 && Normalized(GetSide(record.points, 0)) != Normalized(bar); ++turn) {
    std::rotate(record.points.begin(), record.points.begin() + 1, record.points.end());
    std::rotate(record.corners.begin(), record.corners.begin() + 1, record.corners.end());
  }
}

// Asks by the mesh's vertices, not by points, since the layer belongs to the one face. The edge
// and the rows are required outputs that nobody reads here.
bool IsSideOnAnEdge(const TriangleRecord& record, int k) {
  QORPolyEdge* edge;
  int rowA, rowB;
  return Poly::IsBarOnAnEdge(*record.face->GetSurfaceVertexCellLayer(), record.corners[k],
                             record.corners[(k + 1) % 3], edge, rowA, rowB);
}

/// Whether a merge would leave a bar of an edge without its triangle in one of the faces. The bars at the
/// point that goes do not count, since they go with it.
bool StripsAnEdge(Point gone, const std::vector<TriangleRecord>& removed,
                  const std::vector<TriangleRecord>& added) {
  // A side is at risk when it lies on an edge and does not touch `gone`. It is covered if some
  // added triangle of the same face holds both of its ends, in whichever direction.
  for (const TriangleRecord& record : removed)
    for (int k = 0; k < 3; ++k) {
      const Bar side = GetSide(record.points, k);
      const auto takesOver = [&](const TriangleRecord& other) {
        return other.face == record.face && Holds(other.points, side.first) &&
               Holds(other.points, side.second);
      };
      if (side.first != gone && side.second != gone && IsSideOnAnEdge(record, k) &&
          std::none_of(added.begin(), added.end(), takesOver))
        return true;
    }
  return false;
}

// `change` is the clashes gained minus the clashes lost: -1 passes, 0 passes only with
// `acceptUnchanged`, and +1 is refused.
bool IsAcceptable(int change, const Editor::OperationOptions& options) {
  return change < 0 || (change == 0 && options.acceptUnchanged);
}

}  // namespace

// ---- single steps ----

HRESULT Editor::AddPoint(QORPolyFace& face, const QORMathPoint& position, Point& point) {
  // The vertex has no triangle yet, so the index is not concerned. A face of another body is
  // refused before its mesh is touched, and on failure `point` is reset.
  int vertex = 0;
  const HRESULT result = face.GetBody() == GetBody() ? face.GetMesh()->AddVertex(position, vertex) : E_FAIL;
  point = SUCCEEDED(result) ? GetFacePoint({vertex, &face}) : Point();
  return result;
}

// Gives each point its vertex in one face. Without a given face, it takes the one with the lowest
// tag among those that have all three points, so the choice does not depend on the order of the
// places. Where a point has several vertices on the face, the first is taken.
HRESULT Editor::ChooseCorners(TriangleRecord& record) const {
  if (HasRepeat(record.points)) return E_FAIL;
  std::vector<Place> places[3];
  for (int k = 0; k < 3; ++k) GetPointPlaces(record.points[k], places[k]);
  if (!record.face)
    for (const Place& place : places[0])
      if ((!record.face || place.face->GetTag() < record.face->GetTag()) &&
          FindOnFace(places[1], place.face) && FindOnFace(places[2], place.face))
        record.face = place.face;
  for (int k = 0; k < 3; ++k) {
    record.corners[k] = FindOnFace(places[k], record.face);
    if (record.corners[k] == 0) return E_FAIL;
  }
  return S_OK;
}

// Reads the vertices through the corners and not through the handle, so it also serves records
// whose triangle is not yet, or no longer, in the mesh.
Positions Editor::GetPositions(const TriangleRecord& record) const {
  Positions positions;
  for (int k = 0; k < 3; ++k) record.face->GetMesh()->GetVertexPosition(record.corners[k], positions[k]);
  return positions;
}

// Has two modes. Without `count`, one clash refuses the triangle, and success is committed at
// once. With `count`, clashes are accepted and reported, and the index is left pending, so that a
// caller can still roll back.
HRESULT Editor::Add(TriangleRecord& record, int* count) {
  const Positions positions = GetPositions(record);
  // The search comes before the mesh is changed, so a refusal leaves nothing to undo. The
  // insertion into the index comes after, because the handle needs the number that the mesh gives.
  const std::vector<Triangle> clashes = _index.FindClashList(positions, {}, count == nullptr);
  if (!count && !clashes.empty()) return E_FAIL;

  int index;
  const auto [a, b, c] = record.corners;
  if (const HRESULT result = record.face->GetMesh()->AddTriangle(a, b, c, index); FAILED(result))
    return result;
  record.triangle = GetTriangle({index, record.face});
  _index.InsertTriangle(record.triangle, positions, clashes);
  if (count)
    *count = static_cast<int>(clashes.size());
  else
    _index.CommitIndex();
  return S_OK;
}

// `count` gets the number of clashes that go with the triangle. As in Add, the index stays pending
// when there is a count and is committed when there is none.
HRESULT Editor::Remove(const TriangleRecord& record, int* count) {
  _index.RemoveTriangleFromIndex(record.triangle, count);
  if (!count) _index.CommitIndex();
  return record.face->GetMesh()->RemoveTriangle(GetFaceAndIndex(record.triangle).index);
}

// The removal without a count, which turns down a triangle with a shared point. The record is
// filled first, so that the caller still has the points for the observers once the triangle is
// gone.
HRESULT Editor::RemoveAlone(Triangle triangle, TriangleRecord& record) {
  if (FAILED(GetTriangleRecord(triangle, record))) return E_FAIL;
  for (const Point point : record.points)
    if (IsShared(point)) return E_FAIL;
  return Remove(record, nullptr);
}

// Observers are not told of this edit, so a cache of open bars that lives on their messages would
// go stale. It is switched off first, here and in RemoveTriangle. The variants that notify have no
// need of this.
HRESULT Editor::AddTriangle(const Triple& points, Triangle& triangle, int* count, QORPolyFace* face) {
  CacheOpenBars(false);
  TriangleRecord record{{}, points, face};
  HRESULT result = ChooseCorners(record);
  if (SUCCEEDED(result)) result = Add(record, count);
  triangle = record.triangle;
  return result;
}

HRESULT Editor::RemoveTriangle(Triangle triangle, int* count) {
  CacheOpenBars(false);
  TriangleRecord record;
  if (!count) return RemoveAlone(triangle, record);
  return SUCCEEDED(GetTriangleRecord(triangle, record)) ? Remove(record, count) : E_FAIL;
}

// Takes no face, so ChooseCorners picks one. Observers hear of the triangle after it is in both
// the mesh and the index, and hear nothing on failure.
HRESULT Editor::AddTriangleNotifyObservers(const Triple& points, Triangle& triangle, int* count) {
  TriangleRecord record{{}, points};
  HRESULT result = ChooseCorners(record);
  if (SUCCEEDED(result)) result = Add(record, count);
  triangle = record.triangle;
  if (SUCCEEDED(result))
    TellObservers([&](Observer& observer) { observer.ReactToAddTriangle(points.data(), record.triangle); });
  return result;
}

HRESULT Editor::RemoveTriangleNotifyObservers(Triangle triangle) {
  TriangleRecord record;
  const HRESULT result = RemoveAlone(triangle, record);
  if (SUCCEEDED(result))
    TellObservers(
        [&](Observer& observer) { observer.ReactToRemoveTriangle(triangle, record.points.data()); });
  return result;
}

// ---- moving a point ----

HRESULT Editor::SetPointPosition(Point point, const QORMathPoint& position, int* count) {
  std::vector<Place> places;
  GetPointPlaces(point, places);
  QORPolyCell* cell;
  int number;
  QORMathPoint former;
  // These checks come before the index or the mesh is touched, so their early returns need no
  // undoing.
  if (places.empty() || FAILED(GetCellAndIndex(point, cell, number)) ||
      FAILED(GetPointPosition(point, former)))
    return E_FAIL;
  if (!position.IsFinite()) return E_INVALIDARG;

  // The triangles leave the tree and come back one by one, so that each pair of them is tested once.
  const std::vector<Triangle> around = GetTriangleNeighbors(point);
  // Marks the state to which RollBackIndex returns if the move fails.
  _index.CommitIndex();
  for (const Triangle triangle : around) _index.RemoveTriangleFromIndex(triangle, nullptr);
  HRESULT result = Poly::MovePoint(cell, number, position);
  std::size_t nbInserted = 0, nbClashes = 0;
  // With triangles A, B and C around the point, A is tested without B and C, B with A back, and C
  // with both. `nbInserted` also counts the triangle that clashed, since the increment runs before
  // the condition: if B ends the loop, it is 2, and both are discarded below.
  for (Positions positions; nbInserted < around.size() && SUCCEEDED(result); ++nbInserted) {
    GetTrianglePositions(around[nbInserted], positions);
    const std::vector<Triangle> clashes = _index.FindClashList(positions, {}, count == nullptr);
    _index.InsertTriangle(around[nbInserted], positions, clashes);
    nbClashes += clashes.size();
    if (!count && nbClashes > 0) result = E_FAIL;
  }

  if (FAILED(result)) {
    // The order matters. The triangles at the new position leave the index, then the point goes
    // back, and only then are positions read again for the reinsertion. The handles are the same
    // before and after, since the mesh kept its triangles.
    for (std::size_t i = 0; i < nbInserted; ++i) _index.DiscardTriangle(around[i]);
    Poly::MovePoint(cell, number, former);
    for (const Triangle triangle : around)
      if (Positions positions; SUCCEEDED(GetTrianglePositions(triangle, positions)))
        _index.ReinsertTriangle(triangle, triangle, positions);
    _index.RollBackIndex();
    return result;
  }
  _index.CommitIndex();
  if (count) *count = static_cast<int>(nbClashes);
  return S_OK;
}

HRESULT Editor::SetPointPositionNotifyObservers(Point point, const QORMathPoint& position, int* count) {
  QORMathPoint former;
  HRESULT result = GetPointPosition(point, former);
  if (SUCCEEDED(result)) result = SetPointPosition(point, position, count);
  if (SUCCEEDED(result))
    TellObservers([&](Observer& observer) { observer.ReactToSetPointPosition(point, former, position); });
  return result;
}

// ---- replacements ----

void Editor::RemoveStep(const TriangleRecord& record, Replacement& steps) {
  // An empty `removed` marks the first step, so a replacement has to begin with a removal. Refuse
  // uses the same test to know whether there is a commit to roll back to.
  if (steps.removed.empty()) _index.CommitIndex();  // a rollback must not lose what went before
  int count = 0;
  Remove(record, &count);
  steps.change -= count;
  steps.removed.push_back(record);
}

// The record is a copy because Add writes the new handle into it. It is listed only on success, so
// that Refuse does not take out a triangle that was not made. Removals that lose 1 and 2 clashes
// and additions that gain 0 and 1 give a change of -2.
HRESULT Editor::AddStep(TriangleRecord record, Replacement& steps) {
  int count = 0;
  const HRESULT result = Add(record, &count);
  if (FAILED(result)) return result;
  steps.change += count;
  steps.added.push_back(record);
  return result;
}

// The mesh may give the triangle another number, so the index and the observers are told which
// handle replaces the former one. The corner vertices must still exist, which is why points are
// retired only after a merge is kept.
HRESULT Editor::UnremoveTriangle(TriangleRecord record) {
  int index;
  const auto [a, b, c] = record.corners;
  if (const HRESULT result = record.face->GetMesh()->AddTriangle(a, b, c, index); FAILED(result))
    return result;
  const Triangle triangle = GetTriangle({index, record.face});
  _index.ReinsertTriangle(record.triangle, triangle, GetPositions(record));
  TellObservers([&](Observer& observer) { observer.ReactToRenameTriangle(record.triangle, triangle); });
  return S_OK;
}

// Undoes the steps in reverse: first the additions, then the removals, and the index last. It
// carries on after a failure to restore as much as it can, and returns a failure even when all
// went back. Observers have not yet heard of the steps, so they are told only of new handles.
HRESULT Editor::Refuse(const Replacement& steps) {
  HRESULT result = S_OK;
  for (const TriangleRecord& record : steps.added) {
    _index.DiscardTriangle(record.triangle);
    result =
        FirstFailure(result, record.face->GetMesh()->RemoveTriangle(GetFaceAndIndex(record.triangle).index));
  }
  for (const TriangleRecord& record : steps.removed) result = FirstFailure(result, UnremoveTriangle(record));
  if (!steps.removed.empty()) _index.RollBackIndex();
  return FirstFailure(result, E_FAIL);
}

// Called once all steps are done, so an observer that queries the editor sees the finished
// replacement even while it hears of the first removal.
void Editor::Tell(const Replacement& steps) const {
  for (const TriangleRecord& gone : steps.removed)
    TellObservers(
        [&](Observer& observer) { observer.ReactToRemoveTriangle(gone.triangle, gone.points.data()); });
  for (const TriangleRecord& made : steps.added)
    TellObservers(
        [&](Observer& observer) { observer.ReactToAddTriangle(made.points.data(), made.triangle); });
}

// S_OK means that the replacement stands, S_FALSE that the judge turned it down and it was taken
// back.
HRESULT Editor::Keep(const Replacement& steps, const OperationOptions& options) {
  _index.CommitIndex();
  if (!options.judge || options.judge(steps.removed, steps.added)) return S_OK;

  // The observers know of the replacement by now, so it is undone by an opposite one, which they
  // are told of like any other. AddStep counts clashes instead of refusing them, so former
  // triangles that clashed can return.
  Replacement back;
  HRESULT result = S_FALSE;
  for (const TriangleRecord& record : steps.added) RemoveStep(record, back);
  for (const TriangleRecord& record : steps.removed) result = FirstFailure(result, AddStep(record, back));
  _index.CommitIndex();
  Tell(back);
  return FAILED(result) ? result : S_FALSE;
}

// ---- flips ----

double Editor::GetNoiseAngle() const {
  // In radians. An angular tolerance of 1e-6 gives 0.01. Triangles with a smaller angle count as
  // slivers, and the limit for turning over in a flip derives from it too.
  constexpr double NoisePerTolerance = 1e4;
  return NoisePerTolerance * _tolerance.GetAngularTolerance();
}

// The cosine between two normals can drop by 2 at most, from 1 to -1. A noise angle of 0.01 gives
// about 1.9999, so only a flat pair that becomes almost fully folded reaches the limit.
double Editor::GetMaxDotProductChange() const { return 2.0 * std::cos(GetNoiseAngle()); }

// On success the records read (P, Q, X) and (Q, P, Y), in one face and with the bar as first side.
// FlipBar relies on this layout.
HRESULT Editor::GetFlipRecords(const Bar& bar, TriangleRecord& first, TriangleRecord& second) const {
  const std::vector<Triangle> triangles = GetTriangleNbrsOfBar(bar);
  if (triangles.size() != 2 || FAILED(GetTriangleRecord(triangles[0], first)) ||
      FAILED(GetTriangleRecord(triangles[1], second)) || first.face != second.face)
    return E_FAIL;
  RotateToBar(first, bar);
  RotateToBar(second, bar);
  // Neighbours that are oriented alike run along their bar in opposite directions; a pair that
  // runs the same way is refused. So are two triangles on the same three points, which would leave
  // no new bar to flip to.
  if (second.points[1] != first.points[0] || second.points[2] == first.points[2]) return E_FAIL;

  // An edge may have one face on both sides, and its bars have to stay.
  return IsSideOnAnEdge(first, 0) ? E_FAIL : S_OK;
}

HRESULT Editor::FlipBar(const Bar& bar, OperationOptions& options) {
  // The triangles (P, Q, X) and (Q, P, Y) become (P, Y, X) and (Q, X, Y).
  constexpr double FoldedCosine = -0.5;
  // The new bar from Y to X must not have triangles yet, or the flip would give it more than two.
  TriangleRecord first, second;
  if (FAILED(GetFlipRecords(bar, first, second)) ||
      !GetTriangleNbrsOfBar({second.points[2], first.points[2]}).empty())
    return E_FAIL;

  const auto [p, q, x] = GetPositions(first);
  const QORMathPoint y = GetPositions(second)[2];
  // Cosines between the normals of the two triangles, before and after: 1 is flat and -1 is folded
  // back. For P (0,0), Q (4,0), X (5,1), Y (5,-1), the new bar passes beyond Q: `before` is 1,
  // `after` is -1, and the drop of 2 is refused.
  const double before = ((y - p) ^ (q - p)).Normalized() * ((q - p) ^ (x - p)).Normalized();
  const double after = ((y - p) ^ (x - p)).Normalized() * ((q - y) ^ (x - y)).Normalized();
  // A flat pair must not be turned over. The other way round, a flip lays a fold flat.
  if (before - after >= GetMaxDotProductChange() || (options.checkFolding && after < FoldedCosine))
    return E_FAIL;

  // Replaces the second point by the other's third: (P, Q, X) gives (P, Y, X), and (Q, P, Y) gives
  // (Q, X, Y). The other's corner can be used as it is, because both records are in the same face.
  const auto turn = [](TriangleRecord record, const TriangleRecord& other) {
    record.points[1] = other.points[2];
    record.corners[1] = other.corners[2];
    return record;
  };
  Replacement steps;
  // Both old triangles go before a new one comes, so that the new ones are not tested against
  // triangles that are about to vanish.
  RemoveStep(first, steps);
  RemoveStep(second, steps);
  HRESULT result = AddStep(turn(first, second), steps);
  if (SUCCEEDED(result)) result = AddStep(turn(second, first), steps);
  // Set before the decision, so the caller can read the change of a refused flip too.
  options.intersectionChange = steps.change;
  if (FAILED(result) || !IsAcceptable(steps.change, options)) return Refuse(steps);

  Tell(steps);
  TellObservers([&](Observer& observer) { observer.ReactToFlipBar(bar); });
  return Keep(steps, options);
}

// The distance between the old bar and the one that would replace it. It is 0 for a flat pair
// whose diagonals cross, and 1 for (0,0,0)-(1,1,0) against (0,1,1)-(1,0,1). QORdoubleMax means
// that there is no such pair or that a bar has no length.
double Editor::GetFlipBarDeformation(const Bar& bar) const {
  const std::vector<Triangle> triangles = GetTriangleNbrsOfBar(bar);
  if (triangles.size() != 2) return QORdoubleMax;
  QORMathPoint p, q, c, d;
  GetPointPosition(bar.first, p);
  GetPointPosition(bar.second, q);
  GetPointPosition(GetNonBarPoint(triangles[0], bar), c);
  GetPointPosition(GetNonBarPoint(triangles[1], bar), d);
  if (p.SquareDistanceTo(q) == 0.0 || c.SquareDistanceTo(d) == 0.0) return QORdoubleMax;
  return std::sqrt(QORPolyMathGeoDistanceUtil::SqDistanceMin_LineLine({p, q}, {c, d}));
}

// ---- merges ----

HRESULT Editor::PlanMerge(Point gone, Point kept, std::vector<TriangleRecord>& removed,
                          std::vector<TriangleRecord>& added) const {
  // Only plans, and changes neither mesh nor index. Each triangle at `gone` is to be removed, and
  // comes back with `kept` in its place unless it collapses or meets a twin.
  for (const Triangle triangle : GetTriangleNeighbors(gone))
    GetTriangleRecord(triangle, removed.emplace_back());
  // A copy, because `removed` grows with twins while the loop below runs.
  const std::vector<TriangleRecord> around = removed;
  std::vector<Place> places;
  GetPointPlaces(kept, places);

  // On a seam `kept` has several vertices in one face: the right one shares a triangle with that of `gone`.
  const auto findVertex = [&](const QORPolyFace* face, int goneVertex) {
    for (const TriangleRecord& other : around)
      if (other.face == face && Holds(other.points, kept) &&
          other.corners[FindCorner(other.points, gone)] == goneVertex)
        return other.corners[FindCorner(other.points, kept)];
    return FindOnFace(places, face);
  };
  for (TriangleRecord record : around) {
    const int corner = FindCorner(record.points, gone);
    record.points[corner] = kept;
    // (gone, kept, A) would become (kept, kept, A), so it is removed without a successor.
    if (HasRepeat(record.points)) continue;
    record.corners[corner] = findVertex(record.face, record.corners[corner]);
    if (record.corners[corner] == 0) return E_FAIL;

    // If (gone, A, B) becomes (kept, A, B) and that triangle exists already, the two cancel each
    // other: the twin is removed as well and nothing is added.
    TriangleRecord twin;
    if (FAILED(GetTriangleRecord(GetTriangleFromPoints(record.points), twin))) {
      added.push_back(record);
      continue;
    }
    // Across an edge or a seam, the neighbours of the two would meet where nothing joins their meshes.
    if (twin.face != record.face ||
        !std::is_permutation(twin.corners.begin(), twin.corners.end(), record.corners.begin()))
      return E_FAIL;
    const auto isTwin = [&](const TriangleRecord& other) { return other.triangle == twin.triangle; };
    // Two triangles at `gone` may have the same twin, which must be removed just once.
    if (std::none_of(removed.begin(), removed.end(), isTwin)) removed.push_back(twin);
  }
  return StripsAnEdge(gone, removed, added) ? E_FAIL : S_OK;
}

// Expects that no triangle uses the point any more. The places are collected first, while the
// point still has them all, and it leaves its edge before its vertices are deleted.
void Editor::RetirePoint(Point point) {
  std::vector<Place> places;
  GetPointPlaces(point, places);
  TakeOffEdge(point);
  for (const Place& place : places) place.face->GetMesh()->RemoveVertex(place.index);
}

HRESULT Editor::MergePoints(Point gone, Point kept, OperationOptions& options) {
  QORMathPoint position;
  // The position is not used; the calls only make sure that both points exist.
  if (FAILED(GetPointPosition(gone, position)) || FAILED(GetPointPosition(kept, position))) return E_FAIL;
  if (gone == kept) return S_OK;
  std::vector<TriangleRecord> removed, added;
  if (!CanMerge(gone, kept) || FAILED(PlanMerge(gone, kept, removed, added))) return E_FAIL;

  Replacement steps;
  for (const TriangleRecord& record : removed) RemoveStep(record, steps);
  // Additions can only raise the sum, so it is at its lowest here. If nothing that was removed
  // clashed, the sum is 0, and without `acceptUnchanged` the merge is refused before a triangle is
  // added.
  bool isPossible = !options.checkIntersections || IsAcceptable(steps.change, options);
  bool isManifold = true;
  for (std::size_t i = 0; i < added.size() && isPossible; ++i) {
    isPossible = SUCCEEDED(AddStep(added[i], steps));
    // Only bars of added triangles can have gained one, so testing these is enough. The result
    // counts only with `checkIntersections`; without it, just a failed addition refuses the merge.
    for (int k = 0; k < 3 && isManifold; ++k)
      isManifold = GetTriangleNbrsOfBar(GetSide(added[i].points, k)).size() <= 2;
  }
  options.intersectionChange = steps.change;
  if (!isPossible || (options.checkIntersections && !(isManifold && IsAcceptable(steps.change, options))))
    return Refuse(steps);

  Tell(steps);
  TellObservers([&](Observer& observer) { observer.ReactToMergePoints(gone, kept); });
  const HRESULT result = Keep(steps, options);
  // After S_FALSE the triangles at `gone` are back, so its vertices have to stay.
  if (result != S_OK) return result;

  RetirePoint(gone);
  // Two triangles that have cancelled each other may have been the last ones at their points.
  for (const TriangleRecord& twin : removed)
    for (const Point point : twin.points)
      if (!Holds(twin.points, gone) && !IsShared(point) && GetTriangleNeighbors(point).empty())
        RetirePoint(point);
  return S_OK;
}

// Collects the planes of the triangles and looks through slivers, whose own planes are unreliable,
// to their neighbours. Returns false when the planes cannot describe the surroundings, as at an
// open bar; `planes` may then be partly filled.
bool Editor::CollectSupportPlanes(const std::vector<Triangle>& triangles, int depth,
                                  std::vector<Triangle>& visited, std::vector<QORMathPlane>& planes) const {
  constexpr int MostSliversInARow = 5;
  // The first call has depth 0, so five slivers in a row are passed, and a sixth ends the search.
  if (depth > MostSliversInARow) return false;
  for (const Triangle triangle : triangles) {
    // Keeps neighbouring slivers from calling each other endlessly, and a plane from being counted
    // twice.
    if (std::find(visited.begin(), visited.end(), triangle) != visited.end()) continue;
    visited.push_back(triangle);
    if (GetMinAngle(triangle) < GetNoiseAngle()) {
      const std::vector<Triangle> neighbors = GetTriangleBarNeighbors(triangle);
      if (neighbors.size() < 3 || !CollectSupportPlanes(neighbors, depth + 1, visited, planes)) return false;
      continue;
    }
    Positions p;
    GetTrianglePositions(triangle, p);
    planes.emplace_back(p[0], p[1], p[2]);
    for (const Bar& bar : GetTriangleBars(triangle))
      if (GetTriangleNbrsOfBar(bar).size() < 2) return false;
  }
  return true;
}

// The root of the summed squares of the distances from `kept` to the planes around `gone`:
// distances of 3 and 4 give 5. It is 0 where `kept` lies in all these planes. Without usable
// planes, the length of the bar stands in.
double Editor::GetMergePointsDeformation(Point gone, Point kept) const {
  std::vector<Triangle> visited;
  std::vector<QORMathPlane> planes;
  if (!CollectSupportPlanes(GetTriangleNeighbors(gone), 0, visited, planes))
    return GetBarLength({gone, kept});
  QORMathPoint position;
  GetPointPosition(kept, position);
  double sum = 0.0;
  for (const QORMathPlane& plane : planes) sum += plane.DistanceTo(position) * plane.DistanceTo(position);
  return std::sqrt(sum);
}

// Within a surface, the rings around the two ends share just the two points opposite the bar. A
// further common point R, without a triangle on the bar and R, would make the merge pinch the
// surface there. The intersection needs both lists in ascending order.
bool Editor::MergeChangesTopology(const Bar& bar) const {
  const std::vector<Point> first = GetEnds(ComputeBoundary(GetTriangleNeighbors(bar.first)));
  const std::vector<Point> second = GetEnds(ComputeBoundary(GetTriangleNeighbors(bar.second)));
  std::vector<Point> common;
  std::set_intersection(first.begin(), first.end(), second.begin(), second.end(), std::back_inserter(common));
  return common.size() != 2;
}

// ---- duplicates ----

HRESULT Editor::RemoveDuplicateMicroTopology(QORPolyFace& face) {
  const QORIPolyMesh& mesh = *face.GetMesh();
  const auto isLeftOf = [](const QORMathPoint& p, const QORMathPoint& q) {
    return Poly::CompareLeftRight(p, q) < 0;
  };
  // Ordered by position, so a vertex finds the first one at the same place without a comparison of
  // all pairs.
  std::map<QORMathPoint, int, decltype(isLeftOf)> firstAt(isLeftOf);
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
    QORMathPoint position;
    if (const HRESULT result = mesh.GetVertexPosition(vertex, position); FAILED(result)) return result;
    const auto [first, isNew] = firstAt.try_emplace(position, vertex);
    if (isNew) continue;
    if (!mesh.IsVertex(first->second))
      first->second = vertex;  // it has gone with two triangles that cancelled
    OperationOptions options(false, true, false);
    // The result is not checked: a pair whose merge is refused stays as two vertices, and the pass
    // goes on.
    MergePoints(GetFacePoint({vertex, &face}), GetFacePoint({first->second, &face}), options);
  }

  // Has to follow the merges, since only then do triangles at the same place share their points.
  // The sorted key ignores direction, so (1, 2, 3) and (3, 2, 1) are duplicates, and the one met
  // first stays.
  std::set<Triple> seen;
  for (const int index : QORIPolyMeshTriangleIterator(mesh)) {
    const Triangle triangle = GetTriangle({index, &face});
    // With a count, since the twin that stays keeps the edges and vertices that they touch in place.
    int count;
    if (Triple points; SUCCEEDED(GetTrianglePoints(triangle, points)) && !seen.insert(Sorted(points)).second)
      RemoveTriangle(triangle, &count);
  }
  // Removals with a count leave the index pending, so it is committed here, once for the whole
  // face.
  CommitCache();
  return S_OK;
}

// Works face by face, so points at the same position in different faces are not merged. A failure
// stops the loop, and faces already treated keep their changes.
HRESULT Editor::RemoveDuplicateMicroTopology() {
  if (!_body) return E_FAIL;
  for (QORPolyFace* const face : _body->GetFaces())
    if (const HRESULT result = RemoveDuplicateMicroTopology(*face); FAILED(result)) return result;
  return S_OK;
}
