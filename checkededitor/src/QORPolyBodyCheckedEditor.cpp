/*
 * Forwards the public interface to an implementation that the constructor chooses: one works on a
 * copy of a lone mesh, the other on a body of the caller. Adding or removing a triangle and moving
 * a point go through the variants that notify observers, while questions about distances, spheres
 * and rays go to the spatial index. Results that come as lists are wrapped into iterators. Several
 * methods succeed with an empty result, so a caller must look at the output and not at the return
 * code alone.
 */
#include "QORPolyBodyCheckedEditor.h"

#include "ImplFromBody.h"
#include "MeshImpl.h"
#include "QORIPolyMesh.h"

using namespace Poly::CheckedEditor;

QORPolyBodyCheckedEditor::QORPolyBodyCheckedEditor(const QORIPolyMesh& mesh, const QORTolerance& tolerance,
                                                   QORPolyExactArithmetic::Mode mode)
    : _impl(std::make_unique<MeshImpl>(mesh, tolerance, mode)) {}

QORPolyBodyCheckedEditor::QORPolyBodyCheckedEditor(QORPolyBody& body, const QORTolerance& tolerance,
                                                   QORPolyBodyUnaryObserver* observer,
                                                   QORPolyExactArithmetic::Mode mode)
    : _impl(std::make_unique<ImplFromBody>(body, tolerance, observer, mode)) {}

// Defined here because the unique pointer needs the complete type of the implementation to delete
// it.
QORPolyBodyCheckedEditor::~QORPolyBodyCheckedEditor() = default;

// ---- edits ----

HRESULT QORPolyBodyCheckedEditor::AddTriangle(const Point points[3], Triangle& triangle) {
  // The null counter makes this the checked way to add a triangle; ForceAddTriangle passes a
  // counter instead.
  return _impl->AddTriangleNotifyObservers({points[0], points[1], points[2]}, triangle, nullptr);
}

// Takes the counter that lets clashing triangles in, but does not hand the number on. The cache is
// committed after a failure too, and the result returned is that of the edit.
HRESULT QORPolyBodyCheckedEditor::ForceAddTriangle(const Point points[3], Triangle& triangle) {
  int nbClashes;
  const HRESULT result =
      _impl->AddTriangleNotifyObservers({points[0], points[1], points[2]}, triangle, &nbClashes);
  _impl->CommitCache();
  return result;
}

HRESULT QORPolyBodyCheckedEditor::RemoveTriangle(Triangle triangle) {
  return _impl->RemoveTriangleNotifyObservers(triangle);
}

// Uses the default options. Code that works on the implementation directly can set a judge there,
// as the removal of slivers does to have useless flips taken back.
HRESULT QORPolyBodyCheckedEditor::FlipBar(const Bar& bar) {
  Impl::OperationOptions options;
  return _impl->FlipBar(bar, options);
}

HRESULT QORPolyBodyCheckedEditor::MergePoints(Point gone, Point kept) {
  Impl::OperationOptions options;
  return _impl->MergePoints(gone, kept, options);
}

HRESULT QORPolyBodyCheckedEditor::SetPointPosition(Point point, const QORMathPoint& position) {
  return _impl->SetPointPositionNotifyObservers(point, position, nullptr);
}

HRESULT QORPolyBodyCheckedEditor::RemoveDuplicateMicroTopology() {
  return _impl->RemoveDuplicateMicroTopology();
}

HRESULT QORPolyBodyCheckedEditor::CheckValidity() { return _impl->GetSpatialIndex().CheckValidity(); }

// ---- questions ----

HRESULT QORPolyBodyCheckedEditor::GetPointPosition(Point point, QORMathPoint& position) const {
  return _impl->GetPointPosition(point, position);
}

// The caller provides room for three points, which stay untouched on failure.
HRESULT QORPolyBodyCheckedEditor::GetTrianglePoints(Triangle triangle, Point points[3]) const {
  Triple found;
  const HRESULT result = _impl->GetTrianglePoints(triangle, found);
  if (SUCCEEDED(result)) std::copy(found.begin(), found.end(), points);
  return result;
}

// As with GetTrianglePoints, the array is written on success only.
HRESULT QORPolyBodyCheckedEditor::GetTrianglePositions(Triangle triangle, QORMathPoint positions[3]) const {
  Positions found;
  const HRESULT result = _impl->GetTrianglePositions(triangle, found);
  if (SUCCEEDED(result)) std::copy(found.begin(), found.end(), positions);
  return result;
}

// The position is read just to learn whether the point exists. An unknown point gives E_FAIL and a
// reset iterator, while a point that exists gives S_OK even if no triangle uses it.
HRESULT QORPolyBodyCheckedEditor::GetTriangleNeighbors(Point point, IteratorPtr<Triangle>& triangles) const {
  triangles.Reset();
  if (QORMathPoint position; FAILED(GetPointPosition(point, position))) return E_FAIL;
  triangles = MakeIterator(_impl->GetTriangleNeighbors(point));
  return S_OK;
}

// Both ends must exist, but the bar need not: two points that no triangle joins still give S_OK.
HRESULT QORPolyBodyCheckedEditor::GetTriangleNeighbors(const Bar& bar,
                                                       IteratorPtr<Triangle>& triangles) const {
  triangles.Reset();
  for (const Point point : {bar.first, bar.second})
    if (QORMathPoint position; FAILED(GetPointPosition(point, position))) return E_FAIL;
  triangles = MakeIterator(_impl->GetTriangleNbrsOfBar(bar));
  return S_OK;
}

// The iterator comes from the implementation itself. For a lone mesh it walks over the live mesh,
// not over a list made beforehand.
void QORPolyBodyCheckedEditor::GetPointIterator(IteratorPtr<Point>& points) const {
  points = _impl->GetPointIterator();
}

void QORPolyBodyCheckedEditor::GetTriangleIterator(IteratorPtr<Triangle>& triangles) const {
  triangles = _impl->GetTriangleIterator();
}

void QORPolyBodyCheckedEditor::GetBarIterator(IteratorPtr<Bar>& bars) const {
  bars = MakeIterator(_impl->GetBars());
}

void QORPolyBodyCheckedEditor::GetOpenBarIterator(IteratorPtr<Bar>& bars) const {
  bars = MakeIterator(_impl->GetOpenBars(false));
}

HRESULT QORPolyBodyCheckedEditor::GetAClosestPoint(const QORMathPoint& point, PositionOnTriangle& closest,
                                                   double& distance) {
  return _impl->GetSpatialIndex().GetAClosestPoint(point, closest, distance);
}

// Packing the corners into Positions selects the search from a triangle instead of the one from a
// point.
HRESULT QORPolyBodyCheckedEditor::GetAClosestPoint(const QORMathPoint triangle[3],
                                                   PositionOnTriangle& closest, double& distance) {
  return _impl->GetSpatialIndex().GetAClosestPoint(Positions{triangle[0], triangle[1], triangle[2]}, closest,
                                                   distance);
}

void QORPolyBodyCheckedEditor::GetTrianglesInSphere(const QORMathPoint& center, double radius,
                                                    IteratorPtr<Triangle>& triangles) {
  triangles = MakeIterator(_impl->GetSpatialIndex().GetTrianglesInSphere(center, radius));
}

// A ray that hits nothing also gives S_OK, so the iterator has to be asked.
HRESULT QORPolyBodyCheckedEditor::Pick(const QORMathPoint& origin, const QORMathVector& direction,
                                       IteratorPtr<PositionOnTriangle>& hits) {
  hits = MakeIterator(_impl->GetSpatialIndex().CastRay(origin, direction));
  return S_OK;
}

// ---- the edited body ----

HRESULT QORPolyBodyCheckedEditor::GetCellAndIndex(Point point, QORPolyCell*& cell, int& index) const {
  return _impl->GetCellAndIndex(point, cell, index);
}

// Returns S_OK for an unknown triangle as well, with a null face; callers must test the face
// before they use the index.
HRESULT QORPolyBodyCheckedEditor::GetFaceAndIndex(Triangle triangle, QORPolyFace*& face, int& index) const {
  Place place = _impl->GetFaceAndIndex(triangle);
  // The implementation may name a face without looking at the index, as the one for a lone mesh
  // does. The mesh is therefore asked here, and a miss clears face and index together so that they
  // never disagree.
  if (!place.face || !place.face->GetMesh()->IsTriangle(place.index)) place = {};
  face = place.face;
  index = place.index;
  return S_OK;
}

Point QORPolyBodyCheckedEditor::GetPoint(QORPolyCell& cell, int index) {
  return _impl->GetPoint(cell, index);
}

Triangle QORPolyBodyCheckedEditor::GetTriangle(QORPolyFace& face, int index) {
  return _impl->GetTriangle({index, &face});
}

// Can be null, as when a lone mesh could not be copied. Filling holes and removing slivers test
// for this before they start.
const QORPolyBody* QORPolyBodyCheckedEditor::GetBody() const { return _impl->GetBody(); }

// ---- observers ----

HRESULT QORPolyBodyCheckedEditor::RegisterObserver(Observer& observer) {
  _impl->RegisterObserver(observer);
  return S_OK;
}

HRESULT QORPolyBodyCheckedEditor::UnRegisterObserver(Observer& observer) {
  _impl->UnRegisterObserver(observer);
  return S_OK;
}

void QORPolyBodyCheckedEditor::SetCachingStatus(bool on) { _impl->CacheOpenBars(on); }
