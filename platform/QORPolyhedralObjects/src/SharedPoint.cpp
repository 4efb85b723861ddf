/*
 * Finds the copies of one point and moves them together. The Add methods call each other, from
 * cells to meshes and curves and back, until nothing new turns up; AddUnlessKnown ends this
 * recursion, as a cell, mesh vertex or curve vertex is followed only the first time. MoveTo
 * checks, writes all copies and only then tells observers, so that they find the point in one
 * place.
 */
#include "SharedPoint.h"

#include <algorithm>

#include "BodySurgery.h"
#include "QORPolyLine.h"
#include "QORPolyMeshQueries.h"
#include "QORPolySubMesh.h"
#include "QORPolySurfaceVertex.h"

using namespace Poly::Bodies;

namespace {

/// Returns true if the item is new.
template <class Item>
bool AddUnlessKnown(std::vector<Item>& items, const Item& item) {
  if (std::find(items.begin(), items.end(), item) != items.end()) return false;
  items.push_back(item);
  return true;
}

template <class Image>
bool LiesElsewhere(const Image& image, const QORMathPoint& position) {
  QORMathPoint now;
  return SUCCEEDED(image.owner->GetVertexPosition(image.number, now)) && now != position;
}

}  // namespace

SharedPoint::SharedPoint(QORPolyCell& cell, int number) { Add(cell, number); }
SharedPoint::SharedPoint(QORIPolyMesh& mesh, int vertex) { Add(&mesh, vertex); }

void SharedPoint::Add(QORPolyCell& cell, int number) {
  // A body vertex is entered with 0 whatever the number, so that it cannot be entered twice.
  if (!AddUnlessKnown(_cells, {&cell, cell.CastToVertex() ? 0 : number})) return;
  if (QORPolyVertex* const vertex = cell.CastToVertex()) AddVertex(*vertex);
  if (QORPolyEdge* const edge = cell.CastToEdge()) AddEdgeVertex(*edge, number);
  if (const QORPolyFace* const face = cell.CastToFace()) {
    Add(face->GetMesh(), number);
    QORPolyCell* under;
    // number goes in as the mesh vertex and comes out as the number on the cell under it.
    if (SUCCEEDED(face->GetSurfaceVertexCellLayer()->GetCell(number, under, number))) Add(*under, number);
  }
}

void SharedPoint::Add(QORIPolyMesh* mesh, int vertex) {
  while (const auto* const part = QORPolySubMesh::Cast(mesh)) mesh = part->GetParent();
  // The order of these tests matters: a mesh that is not editable is still entered, so that
  // CanMoveTo can refuse it, but its places are not searched. The vertex keeps its number from
  // part to parent.
  if (!mesh || !vertex || !AddUnlessKnown(_meshes, {mesh, vertex}) || !Poly::IsEditable(mesh)) return;
  for (const QORPolyFacePlaces* const places : BodySurgery::GetPlaces(*mesh)) {
    QORPolyCell* cell;
    int number;
    if (places->Find(vertex) && SUCCEEDED(places->GetCell(vertex, cell, number))) Add(*cell, number);
  }
}

void SharedPoint::AddVertex(QORPolyVertex& vertex) {
  for (const QORPolyVertex::PointUse& use : vertex.GetPointUses()) {
    _points.push_back(use.point.get());
    if (const auto* const point = QORPolySurfaceVertex::Cast(use.point.get()))
      Add(point->GetSurface()->CastToTriMesh(), point->GetSurfaceVertex());
  }
  for (const QORPolyEdge* const edge : vertex.GetEdges())
    for (const QORPolyEdge::Use& use : edge->GetUses()) {
      if (edge->GetStartVertex() == &vertex) AddCurveVertex(*use.curve, use.curve->GetFirstVertex());
      // A closed curve ends where it starts, so its first vertex is enough.
      if (edge->GetEndVertex() == &vertex && !use.curve->IsClosed())
        AddCurveVertex(*use.curve, use.curve->GetLastVertex());
    }
}

void SharedPoint::AddEdgeVertex(QORPolyEdge& edge, int row) {
  // Beside lines, other curves have numbers of their own.
  const auto isLine = [](const QORPolyEdge::Use& use) {
    return QORPolySurfaceVertexLine::Cast(use.curve.get());
  };
  const bool hasLines = std::ranges::any_of(edge.GetUses(), isLine);
  for (const QORPolyEdge::Use& use : edge.GetUses()) {
    if (hasLines && !isLine(use)) continue;
    AddCurveVertex(*use.curve, row);
    if (edge.GetStartVertex() && row == use.curve->GetFirstVertex()) Add(*edge.GetStartVertex(), 0);
    if (edge.GetEndVertex() && row == use.curve->GetLastVertex() && !use.curve->IsClosed())
      Add(*edge.GetEndVertex(), 0);
  }
}

void SharedPoint::AddCurveVertex(QORIPolyCurve& curve, int row) {
  const auto* const line = QORIPolySurfaceVertexLine::Cast(&curve);
  // Other kinds of curve are left out. From a line the search goes on in the mesh that its
  // vertices belong to.
  if (!(line || dynamic_cast<QORPolyLine*>(&curve)) || !AddUnlessKnown(_curves, {&curve, row})) return;
  if (line) Add(line->GetSurface()->CastToTriMesh(), line->GetSurfaceVertex(row));
}

bool SharedPoint::CanMoveTo(const QORMathPoint& position) const {
  // A mesh that cannot be edited is no obstacle if its vertex already lies at the position.
  return std::ranges::none_of(_meshes, [&](const Image<QORIPolyMesh>& image) {
    return LiesElsewhere(image, position) && !Poly::IsEditable(image.owner);
  });
}

HRESULT SharedPoint::MoveTo(QORMathPoint position) const {
  if (!CanMoveTo(position)) return E_FAIL;
  // Both lists are filled before the first write. A line follows its mesh, so afterwards it would
  // no longer count as moved and its observers would hear nothing.
  std::vector<Image<QORPolyMeshImpl>> meshes;
  std::vector<Image<QORIPolyCurve>> curves;
  // CanMoveTo has shown that the meshes chosen here are editable, which the cast relies on.
  for (const auto& image : _meshes)
    if (LiesElsewhere(image, position))
      meshes.push_back({static_cast<QORPolyMeshImpl*>(image.owner), image.number});
  for (const auto& image : _curves)
    if (LiesElsewhere(image, position)) curves.push_back(image);

  bool hasMoved = !meshes.empty() || !curves.empty();
  for (const auto& image : meshes) BodySurgery::Write(*image.owner, image.number, position);
  // Lines on a mesh have moved with it; only a QORPolyLine needs a write of its own.
  for (const auto& image : curves)
    if (auto* const free = dynamic_cast<QORPolyLine*>(image.owner))
      BodySurgery::Write(*free, image.number, position);
  for (QORIPolyPoint* const point : _points) {
    QORMathPoint before;
    // A point that already lies there is skipped; one whose position cannot be read is written.
    if (SUCCEEDED(point->GetPosition(before)) && before == position) continue;
    BodySurgery::Write(*point, position);
    hasMoved = true;
  }

  HRESULT result = hasMoved ? S_OK : S_FALSE;
  for (const auto& image : meshes)
    result =
        FirstFailure(result, BodySurgery::Tell(*image.owner, &QORIPolyMeshObserver::ReactToSetVertexPosition,
                                               image.number, position));
  for (const auto& image : curves)
    BodySurgery::Tell(*image.owner, &QORIPolyCurveObserver::ReactToSetVertexPosition, image.number, position);
  return result;
}
