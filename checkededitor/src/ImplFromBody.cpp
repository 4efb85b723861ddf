/*
 * Gives the points and triangles of a body handles that are the same from whichever face they are
 * reached. A handle joins the number of a registered cell with an index inside that cell, so cells
 * must be registered before handles can be made for them. On the way out, GetFacePoint and
 * GetPoint find the one cell that owns a vertex; on the way back, GetCellAndIndex checks a handle
 * and GetPointPlaces lists the mesh vertices it stands for. The merge functions at the end use
 * both ways to keep edges and meshes in step.
 */
#include "ImplFromBody.h"

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyCellQueries.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"

namespace Poly::CheckedEditor {
namespace {

// The upper 32 bits of a handle hold the index and the lower 32 the cell number: cell 5 with index
// 7 gives 7 * 2^32 + 5 = 30064771077.
constexpr int HalfWidth = 32;

int GetIndex(std::uint64_t handle) { return static_cast<int>(handle >> HalfWidth); }

/// Returns the body vertex at a vertex of the edge's curve, or null between the ends.
QORPolyVertex* GetVertexAtRow(const QORPolyEdge& edge, const QORIPolyCurve& curve, int row) {
  if (row == curve.GetFirstVertex()) return edge.GetStartVertex();
  return row == curve.GetLastVertex() ? edge.GetEndVertex() : nullptr;
}

}  // namespace

ImplFromBody::ImplFromBody(QORPolyBody& body, const QORTolerance& tolerance,
                           QORPolyBodyUnaryObserver* observer, QORPolyExactArithmetic::Mode mode)
    : Editor(mode, tolerance) {
  const HRESULT result = body.GetNbVolumes() > 1 ? MakeEditableBodyWithVolumes(body, observer)
                                                 : MakeEditableBody(body, observer);
  if (SUCCEEDED(result)) return;
  // A copy that fails leaves an empty editor, not a half-made one: without cells no handle
  // resolves, and without a body no points are listed.
  _cells.clear();
  _workingFaces.RemoveAll();
  _body.Reset();
}

// ---- handles ----

void ImplFromBody::Register(QORPolyCell& cell) {
  if (cell.GetTag() >= _cellNumbers.size()) _cellNumbers.resize(cell.GetTag() + 1);
  // A second call for the same cell changes nothing, which keeps the handles already given out.
  // Numbers start at 1, so that 0 can mean an unregistered cell.
  if (_cellNumbers[cell.GetTag()] != 0) return;
  _cells.push_back(&cell);
  _cellNumbers[cell.GetTag()] = static_cast<std::uint32_t>(_cells.size());
}

std::uint64_t ImplFromBody::MakeHandle(const QORPolyCell* cell, int index) const {
  if (!cell || index < 0 || cell->GetBody() != GetBody() || cell->GetTag() >= _cellNumbers.size()) return 0;
  const std::uint32_t number = _cellNumbers[cell->GetTag()];
  return number == 0 ? 0 : static_cast<std::uint64_t>(index) << HalfWidth | number;
}

QORPolyCell* ImplFromBody::GetCell(std::uint64_t handle) const {
  // The cast drops the index. The slot found may hold null, since DeleteBorderEdge empties it
  // along with the edge so that other cells keep their numbers.
  const auto number = static_cast<std::uint32_t>(handle);
  return number >= 1 && number <= _cells.size() ? _cells[number - 1] : nullptr;
}

Place ImplFromBody::GetFaceAndIndex(Triangle triangle) const {
  QORPolyCell* const cell = GetCell(triangle.GetValue());
  return cell && cell->CastToFace() ? Place{GetIndex(triangle.GetValue()), cell->CastToFace()} : Place();
}

Point ImplFromBody::GetFacePoint(const Place& place) const {
  // While a hole is being filled, a vertex copied into the fill face answers with the handle of
  // its original point, so this must come before the layer is asked.
  if (place.face && place.face == _fillFace)
    if (const auto found = _copiedPoints.find(place.index); found != _copiedPoints.end())
      return found->second;
  QORPolyCell* cell;
  int number;
  if (!place.face || FAILED(place.face->GetSurfaceVertexCellLayer()->GetCell(place.index, cell, number)))
    return {};
  return MakeHandle(cell, cell->CastToVertex() ? 0 : number);
}

Point ImplFromBody::GetPoint(QORPolyCell& cell, int index) const {
  if (cell.CastToFace()) return GetFacePoint({index, cell.CastToFace()});
  if (cell.CastToVertex()) return MakeHandle(&cell, 0);
  const QORPolyEdge* const edge = cell.CastToEdge();
  const QORIPolyCurve* const curve = edge ? GetCurve(edge) : nullptr;
  if (!curve) return {};
  // The ends of a curve belong to body vertices, so a point where several edges meet has the same
  // handle from each of them.
  const QORPolyVertex* const end = GetVertexAtRow(*edge, *curve, index);
  return end ? MakeHandle(end, 0) : MakeHandle(edge, index);
}

HRESULT ImplFromBody::GetCellAndIndex(Point point, QORPolyCell*& cell, int& index) const {
  cell = GetCell(point.GetValue());
  index = GetIndex(point.GetValue());
  // A point has one handle only: other spellings name nothing.
  bool exists = cell && GetPoint(*cell, index) == point;
  QORMathPoint position;
  if (exists && cell->CastToFace()) exists = cell->CastToFace()->GetMesh()->IsVertex(index);
  // The curve cannot be null here: GetPoint would have returned the null point, which differs from
  // any handle that has a cell.
  if (exists && cell->CastToEdge())
    exists = SUCCEEDED(GetCurve(cell->CastToEdge())->GetVertexPosition(index, position));
  if (exists) return S_OK;
  cell = nullptr;
  index = 0;
  return E_FAIL;
}

// A point inside a face has one place. A point on an edge can have one for each use of the edge by
// a face, and a body vertex one for each of its point uses in a face. An unknown handle leaves the
// list empty.
void ImplFromBody::GetPointPlaces(Point point, std::vector<Place>& places) const {
  places.clear();
  QORPolyCell* cell;
  int index;
  if (FAILED(GetCellAndIndex(point, cell, index))) return;
  if (cell->CastToFace()) places.push_back({index, cell->CastToFace()});
  if (cell->CastToEdge())
    for (const QORPolyEdge::Use& use : cell->CastToEdge()->GetUses())
      if (const auto* const line = use.face ? QORIPolySurfaceVertexLine::Cast(use.curve.get()) : nullptr)
        if (const int vertex = line->GetSurfaceVertex(index)) places.push_back({vertex, use.face});
  if (cell->CastToVertex())
    for (const QORPolyVertex::PointUse& use : cell->CastToVertex()->GetPointUses())
      if (const auto* const held = use.face ? QORPolySurfaceVertex::Cast(use.point.get()) : nullptr)
        places.push_back({held->GetSurfaceVertex(), use.face});
  if (const auto found = _copies.find(point); found != _copies.end())
    places.push_back({found->second, _fillFace});
}

IteratorPtr<Point> ImplFromBody::GetPointIterator() const {
  std::vector<Point> points, inner;
  if (!_body) return MakeIterator(points);
  for (QORPolyFace* const face : _body->GetFaces())
    for (const int vertex : QORIPolySurfaceVertexIterator(face->GetMesh())) {
      const Point point = GetFacePoint({vertex, face});
      (GetCell(point.GetValue()) == face ? inner : points).push_back(point);
    }
  // Points on edges and body vertices turn up once for each place they have in a face, so repeats
  // are dropped. Points inside a face occur once and need no check.
  SortUnique(points);
  std::set<Point> listed(points.begin(), points.end());
  points.insert(points.end(), inner.begin(), inner.end());

  for (QORPolyEdge* const edge : _body->GetEdges()) {
    const QORIPolyCurve* const curve = GetCurve(edge);
    // Edges with a face were covered by the meshes above. The free edges left over may still share
    // their ends with points already listed.
    if (!curve || GetAdjacentFace(edge)) continue;
    const auto list = [&](int row) {
      if (const Point point = GetPoint(*edge, row); listed.insert(point).second) points.push_back(point);
    };
    list(curve->GetFirstVertex());
    list(curve->GetLastVertex());
    for (const int row : QORPolyCurveVertexIterator(*curve)) list(row);
  }
  return MakeIterator(std::move(points));
}

Place ImplFromBody::GetWorkingTriangle(const Place& place) const {
  QORPolyFace* working;
  if (!_workingFaces.Locate(place.face, working)) return place;
  const auto renumbered = _formerTriangles.find(working->GetTag());
  if (renumbered == _formerTriangles.end()) return {place.index, working};
  const std::vector<int>& former = renumbered->second;
  // The former numbers must ascend for this search. With {2, 5, 9}, former triangle 5 is found at
  // offset 1 and becomes 2, while 4 is absent and gives an empty place.
  const auto found = std::lower_bound(former.begin(), former.end(), place.index);
  if (found == former.end() || *found != place.index) return {};
  return {static_cast<int>(found - former.begin()) + 1, working};
}

// ---- merges on edges ----

bool ImplFromBody::CanMerge(Point gone, Point kept) const {
  // The handle must be valid. Points inside a face pass at once; body vertices and points on edges
  // without a face are refused.
  QORPolyCell* const cell = GetCell(gone.GetValue());
  if (cell->CastToFace()) return true;
  if (!cell->CastToEdge() || !GetAdjacentFace(cell->CastToEdge())) return false;
  const QORIPolyCurve& curve = *GetCurve(cell->CastToEdge());
  const int row = GetIndex(gone.GetValue());
  int before = curve.GetPreviousVertex(row), after = curve.GetNextVertex(row);
  if (curve.IsClosed() && !before) before = curve.GetLastVertex();
  if (curve.IsClosed() && !after) after = curve.GetFirstVertex();
  if (!before || !after) return false;

  // The edge gets a bar between the two neighbours. A triangle that lies there already has to go with the
  // point.
  const Bar shortcut(GetPoint(*cell, before), GetPoint(*cell, after));
  // A merge has to run along the edge: with gone at row 4 between rows 3 and 5, kept must be the
  // point at 3 or 5.
  if (shortcut.first == shortcut.second || (kept != shortcut.first && kept != shortcut.second)) return false;
  const std::vector<Triangle> triangles = GetTriangleNbrsOfBar(shortcut);
  return triangles.empty() ||
         (triangles.size() == 2 && TriangleExists({shortcut.first, shortcut.second, gone}) &&
          GetFaceAndIndex(triangles[0]).face == GetFaceAndIndex(triangles[1]).face);
}

// Takes the vertex out of the line of each face that uses the edge, so that the rows of these
// lines still match. A point that is not on an edge is left alone.
void ImplFromBody::TakeOffEdge(Point point) {
  if (const QORPolyEdge* const edge = GetCell(point.GetValue())->CastToEdge())
    for (const QORPolyEdge::Use& use : edge->GetUses())
      if (auto* const line = QORPolySurfaceVertexLine::Cast(use.curve.get()))
        line->RemoveVertex(GetIndex(point.GetValue()));
}

}  // namespace Poly::CheckedEditor
