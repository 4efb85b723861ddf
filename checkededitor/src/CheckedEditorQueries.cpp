/*
 * Answers questions about a body's triangles, points and bars without changing the mesh. A point
 * can have a place in several faces, so neighbour questions gather its places, ask the face meshes
 * with their local indices, and turn the answers back into body-wide triangles. Bar questions
 * build on this: they list triangle sides, sort them with direction ignored, and count how many
 * fall on one bar. Open bars can also come from a cache that observes the editor and is rebuilt on
 * demand.
 */
#include <numeric>

#include "CheckedEditorImpl.h"
#include "QORIPolyCurve.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathConstants.h"
#include "QORMathPlane.h"
#include "QORPolyCellQueries.h"

using namespace Poly::CheckedEditor;

namespace {

std::span<QORPolyFace* const> GetFaces(const QORPolyBody* body) {
  return body ? body->GetFaces() : std::span<QORPolyFace* const>();
}

/// Calls `visit(first, count)` for each run of cobars that lie on one bar.
template <class Visit>
void ForEachRun(std::vector<Bar>& cobars, const Visit& visit) {
  // Direction is ignored in the comparison alone, so the sides keep their own direction, and the
  // stable sort keeps those of one bar in the order they came in.
  std::stable_sort(cobars.begin(), cobars.end(),
                   [](const Bar& a, const Bar& b) { return Normalized(a) < Normalized(b); });
  for (std::size_t first = 0, end = 0; first < cobars.size(); first = end) {
    while (end < cobars.size() && Normalized(cobars[end]) == Normalized(cobars[first])) ++end;
    visit(cobars.begin() + first, end - first);
  }
}

/// Returns the bars that have one triangle in this mesh, in time proportional to its size.
std::vector<std::pair<int, int>> FindBorder(const QORIPolyMesh& mesh) {
  const auto forEachSide = [&](const auto& visit) {
    for (int triangle = 1, c[3], last = mesh.GetMaxTriangleIndex(); triangle <= last; ++triangle)
      if (SUCCEEDED(mesh.GetTriangle(triangle, c)))
        for (int k = 0; k < 3; ++k) visit(std::min(c[k], c[(k + 1) % 3]), std::max(c[k], c[(k + 1) % 3]));
  };
  // The upper ends of the sides, in one row for each lower end.
  const int nbVertices = mesh.GetMaxVertexIndex();
  std::vector<std::size_t> starts(nbVertices + 2);
  forEachSide([&](int low, int) { ++starts[low]; });
  // After the sum, starts[low] is the end of its row, and each store below steps it down until it
  // is the row's start. Sides (1,2), (1,3) and (2,3) give the sums 2, 3, 3 for vertices 1 to 3,
  // which finish as 0, 2, 3.
  std::partial_sum(starts.begin(), starts.end(), starts.begin());
  std::vector<int> highs(starts.back());
  forEachSide([&](int low, int high) { highs[--starts[low]] = high; });

  std::vector<std::pair<int, int>> border;
  std::vector<int> counts(nbVertices + 1);
  for (int low = 1; low <= nbVertices; ++low) {
    const std::span<const int> row(highs.data() + starts[low], starts[low + 1] - starts[low]);
    for (const int high : row) ++counts[high];
    // Taking a count also clears it for the next row. In the row 5, 7, 5 the first 5 reads 2, the
    // 7 reads 1 and is border, and the second 5 reads 0.
    for (const int high : row)
      if (std::exchange(counts[high], 0) == 1) border.emplace_back(low, high);
  }
  return border;
}

}  // namespace

QORPolyBodyCheckedEditor::Impl::Impl(QORPolyExactArithmetic::Mode mode, const QORTolerance& tolerance)
    : _tolerance(tolerance), _index(*this, QORPolyExactArithmetic(mode)) {}

QORPolyBodyCheckedEditor::Impl::~Impl() = default;

// The open bar cache stays registered whatever the caller asks, because GetOpenBars goes on using
// _openBars and needs it to hear of edits.
void Editor::UnRegisterObserver(Observer& observer) {
  const auto found = std::find(_observers.begin(), _observers.end(), &observer);
  if (found != _observers.end() && &observer != _openBars) _observers.erase(found);
}

// ---- points and triangles ----

std::size_t Editor::GetNbTriangles() const {
  std::size_t count = 0;
  for (const QORPolyFace* const face : GetFaces(GetBody())) count += face->GetMesh()->GetNbTriangles();
  return count;
}

std::vector<Triangle> Editor::GetTriangles() const {
  std::vector<Triangle> triangles;
  triangles.reserve(GetNbTriangles());
  for (QORPolyFace* const face : GetFaces(GetBody()))
    for (const int index : QORIPolyMeshTriangleIterator(face->GetMesh()))
      triangles.push_back(GetTriangle({index, face}));
  return triangles;
}

IteratorPtr<Triangle> Editor::GetTriangleIterator() const { return MakeIterator(GetTriangles()); }

// True for a point that belongs to an edge or vertex of the body; a point that cannot be found
// gives false.
bool Editor::IsShared(Point point) const {
  QORPolyCell* cell;
  int index;
  return SUCCEEDED(GetCellAndIndex(point, cell, index)) && !cell->CastToFace();
}

// A face mesh is asked first. The body vertex or edge curve serves for a point that has no place
// in a face, and without either the result is E_FAIL.
HRESULT Editor::GetPointPosition(Point point, QORMathPoint& position) const {
  std::vector<Place> places;
  GetPointPlaces(point, places);
  if (!places.empty())
    return places.front().face->GetMesh()->GetVertexPosition(places.front().index, position);

  QORPolyCell* cell;
  int index;
  if (FAILED(GetCellAndIndex(point, cell, index))) return E_FAIL;
  if (cell->CastToVertex()) return Poly::GetPosition(cell->CastToVertex(), position);
  const QORIPolyCurve* const curve = cell->CastToEdge() ? Poly::GetCurve(cell->CastToEdge()) : nullptr;
  return curve ? curve->GetVertexPosition(index, position) : E_FAIL;
}

// The corners are mesh indices local to the face, and the points are their body-wide counterparts
// in the same order. On failure the points, triangle and face stay as they were, but the corners
// may have been written.
HRESULT Editor::GetTriangleRecord(Triangle triangle, TriangleRecord& record) const {
  const Place place = GetFaceAndIndex(triangle);
  if (!place.face || FAILED(place.face->GetMesh()->GetTriangle(place.index, record.corners.data())))
    return E_FAIL;
  record.triangle = triangle;
  record.face = place.face;
  for (int k = 0; k < 3; ++k) record.points[k] = GetFacePoint({record.corners[k], place.face});
  return S_OK;
}

HRESULT Editor::GetTrianglePoints(Triangle triangle, Triple& points) const {
  TriangleRecord record;
  const HRESULT result = GetTriangleRecord(triangle, record);
  if (SUCCEEDED(result)) points = record.points;
  return result;
}

HRESULT Editor::GetTrianglePositions(Triangle triangle, Positions& p) const {
  const Place place = GetFaceAndIndex(triangle);
  return place.face ? place.face->GetMesh()->GetTrianglePoints(place.index, p[0], p[1], p[2]) : E_FAIL;
}

HRESULT Editor::GetTriangleNormal(Triangle triangle, QORMathVector& normal) const {
  normal = GetScaledNormal(triangle).Normalized();
  return normal == QORMathVector() ? E_FAIL : S_OK;
}

// The length is twice the area: corners (0,0,0), (2,0,0) and (0,3,0) give (0,0,6) for an area of
// 3.
QORMathVector Editor::GetScaledNormal(Triangle triangle) const {
  Positions p;
  GetTrianglePositions(triangle, p);
  return (p[1] - p[0]) ^ (p[2] - p[1]);
}

double Editor::GetMinAngle(Triangle triangle) const {
  Positions p;
  GetTrianglePositions(triangle, p);
  const double atFirst = (p[1] - p[0]).GetAngleTo(p[2] - p[0]),
               atSecond = (p[1] - p[0]).GetAngleTo(p[1] - p[2]);
  return std::min({atFirst, atSecond, QORPI - atFirst - atSecond});
}

QORMathPoint Editor::EvaluateBarycentricCoordinate(Triangle triangle, const QORMathPoint& weights) const {
  Positions p;
  GetTrianglePositions(triangle, p);
  return p[0] * weights.x + p[1] * weights.y + p[2] * weights.z;
}

QORMathPoint2D Editor::ProjectPointOntoPlane(Point point, const QORMathPlane& plane) const {
  QORMathPoint position;
  GetPointPosition(point, position);
  QORMathPoint2D projected;
  plane.Project(position, projected.x, projected.y);
  return projected;
}

double Editor::GetBarLength(const Bar& bar) const {
  QORMathPoint first, second;
  GetPointPosition(bar.first, first);
  GetPointPosition(bar.second, second);
  return first.DistanceTo(second);
}

// ---- neighbours ----

std::vector<Triangle> Editor::GetTriangleNeighbors(Point point) const {
  std::vector<Place> places;
  GetPointPlaces(point, places);
  std::vector<Triangle> triangles;
  QORRawCollint around;
  for (const Place& place : places) {
    place.face->GetMesh()->GetTriangleNeighborsOfVertex(place.index, around);
    triangles.reserve(triangles.size() + around.Size());
    for (const int index : around) triangles.push_back(GetTriangle({index, place.face}));
  }
  if (places.size() > 1) SortUnique(triangles);
  return triangles;
}

// Pairs up the places of the two ends that lie in the same face, since a mesh understands its own
// indices alone. The result is sorted and free of duplicates, and it is empty when both ends are
// the same point.
std::vector<Triangle> Editor::GetTriangleNbrsOfBar(const Bar& bar) const {
  std::vector<Triangle> triangles;
  if (bar.first == bar.second) return triangles;
  std::vector<Place> firsts, seconds;
  GetPointPlaces(bar.first, firsts);
  GetPointPlaces(bar.second, seconds);
  QORRawCollint onBar;
  for (const Place& first : firsts)
    for (const Place& second : seconds) {
      if (first.face != second.face) continue;
      first.face->GetMesh()->GetTriangleNeighborsOfBar(first.index, second.index, onBar);
      for (const int index : onBar) triangles.push_back(GetTriangle({index, first.face}));
    }
  SortUnique(triangles);
  return triangles;
}

std::vector<Point> Editor::GetPointNeighbors(Point point) const {
  std::vector<Point> neighbors;
  for (const Triangle triangle : GetTriangleNeighbors(point))
    if (Triple points; SUCCEEDED(GetTrianglePoints(triangle, points)))
      neighbors.insert(neighbors.end(), points.begin(), points.end());
  SortUnique(neighbors);
  std::erase(neighbors, point);
  return neighbors;
}

// The list is raw: it holds the triangle itself, and a neighbour across a bar comes once for each
// shared corner. A caller that needs a set has to filter it, as RegionGrowTriangles does.
std::vector<Triangle> Editor::GetTriangleNeighbors(Triangle triangle) const {
  std::vector<Triangle> neighbors;
  if (Triple points; SUCCEEDED(GetTrianglePoints(triangle, points)))
    for (const Point point : points)
      for (const Triangle neighbor : GetTriangleNeighbors(point)) neighbors.push_back(neighbor);
  return neighbors;
}

std::vector<Triangle> Editor::GetTriangleBarNeighbors(Triangle triangle) const {
  std::vector<Triangle> neighbors;
  for (const Bar& bar : GetTriangleBars(triangle))
    for (const Triangle neighbor : GetTriangleNbrsOfBar(bar))
      if (neighbor != triangle) neighbors.push_back(neighbor);
  return neighbors;
}

Triangle Editor::GetTriangleFromPoints(const Triple& points) const {
  const Bar bar(points[0], points[1]);
  for (const Triangle triangle : GetTriangleNbrsOfBar(bar))
    if (GetNonBarPoint(triangle, bar) == points[2]) return triangle;
  return {};
}

// The bar must be a side of the triangle, because the third corner is returned without a check.
// For corners 4, 7, 9 and the bar (4, 9) the answer is 7.
Point Editor::GetNonBarPoint(Triangle triangle, const Bar& bar) const {
  Triple points;
  GetTrianglePoints(triangle, points);
  for (const int k : {0, 1})
    if (points[k] != bar.first && points[k] != bar.second) return points[k];
  return points[2];
}

Point Editor::GetCommonPointOfBars(const Bar& a, const Bar& b) {
  for (const Point point : {a.first, a.second})
    if (point == b.first || point == b.second) return point;
  return {};
}

// Spreads in rings from the seed and from whatever region already holds, which together form ring
// 0. The accept function is called before the check against region, so it also sees members,
// repeats and a triangle paired with itself. Growth ends because a new ring takes in only
// triangles that region lacks.
void Editor::RegionGrowTriangles(Triangle seed, const std::function<bool(Triangle, Triangle, int)>& accept,
                                 std::set<Triangle>& region) const {
  std::set<Triangle> front = region;
  front.insert(seed);
  for (int ring = 0; !front.empty(); ++ring) {
    region.insert(front.begin(), front.end());
    std::set<Triangle> next;
    for (const Triangle triangle : front)
      for (const Triangle neighbor : GetTriangleNeighbors(triangle))
        if (accept(triangle, neighbor, ring) && !region.contains(neighbor)) next.insert(neighbor);
    front = std::move(next);
  }
}

// ---- bars ----

std::vector<Bar> Editor::GetTriangleBars(Triangle triangle, bool keepOrientation) const {
  Triple points;
  if (FAILED(GetTrianglePoints(triangle, points))) return {};
  std::vector<Bar> bars{GetSide(points, 0), GetSide(points, 1), GetSide(points, 2)};
  if (!keepOrientation) std::transform(bars.begin(), bars.end(), bars.begin(), Normalized);
  return bars;
}

// Without distinct, a bar comes once for each of its triangles. With both flags set, the two
// directions of a bar count as different and both stay.
std::vector<Bar> Editor::ComputeBars(bool keepOrientation, bool distinct) const {
  std::vector<Bar> bars;
  for (const Triangle triangle : GetTriangles())
    for (const Bar& bar : GetTriangleBars(triangle, keepOrientation)) bars.push_back(bar);
  if (distinct) SortUnique(bars);
  return bars;
}

std::vector<Bar> Editor::GetCobars(const Bar& bar) const {
  std::vector<Bar> cobars;
  for (const Triangle triangle : GetTriangleNbrsOfBar(bar))
    for (const Bar& side : GetTriangleBars(triangle, true))
      if (Normalized(side) == Normalized(bar)) cobars.push_back(side);
  return cobars;
}

// Bits 0, 1 and 2 of kinds ask for bars with one, two, and three or more triangles; ends tells
// where the first two groups stop. With kinds 5 and bars of 1, 2 and 4 triangles, the pair is
// dropped, ends becomes {1, 1} and five cobars come back.
std::vector<Bar> Editor::GetCobarsSorted(int kinds, std::size_t ends[2]) const {
  std::vector<Bar> cobars = GetCobars(), groups[3];
  ForEachRun(cobars, [&](auto first, std::size_t count) {
    const std::size_t group = std::min<std::size_t>(count, 3) - 1;
    if (kinds & 1 << group) groups[group].insert(groups[group].end(), first, first + count);
  });
  for (const int group : {1, 2}) {
    ends[group - 1] = groups[0].size();
    groups[0].insert(groups[0].end(), groups[group].begin(), groups[group].end());
  }
  return groups[0];
}

// A bar inside the set is met more than once and drops out: two triangles with a common bar have
// six sides, of which four are returned. A triangle listed twice loses its whole boundary.
std::vector<Bar> Editor::ComputeBoundary(const std::vector<Triangle>& triangles) const {
  std::vector<Bar> bars, boundary;
  for (const Triangle triangle : triangles)
    for (const Bar& bar : GetTriangleBars(triangle)) bars.push_back(bar);
  ForEachRun(bars, [&](auto first, std::size_t count) {
    if (count == 1) boundary.push_back(*first);
  });
  return boundary;
}

std::vector<Bar> Editor::FindOpenBars() const {
  std::vector<Bar> bars;
  for (QORPolyFace* const face : GetFaces(GetBody()))
    for (const auto& [low, high] : FindBorder(*face->GetMesh())) {
      const Bar bar = MakeBar(GetFacePoint({low, face}), GetFacePoint({high, face}));
      // A bar on the border of one mesh may go on in another face, but not if neither end lies on
      // an edge or vertex. Such a bar is open without the costlier search for its triangles.
      const bool mayHaveOthers = IsShared(bar.first) || IsShared(bar.second);
      if (!mayHaveOthers || GetTriangleNbrsOfBar(bar).size() == 1) bars.push_back(bar);
    }
  SortUnique(bars);
  return bars;
}

// The cache is made on the first call after caching was switched on. The observer list has to keep
// it alive, since _openBars is a plain pointer and the local owner ends with its block.
std::vector<Bar> Editor::GetOpenBars(bool oriented) {
  if (_cachesOpenBars && !_openBars) {
    const auto cache = zul::MakeShared<OpenBarCache>(*this);
    RegisterObserver(*cache);
    _openBars = cache.get();
  }
  if (_openBars && !_openBars->IsValid()) _openBars->Rebuild();
  std::vector<Bar> bars = _openBars ? _openBars->GetOpenBars() : FindOpenBars();
  // An open bar has exactly one triangle, so front() exists and carries the direction of that
  // triangle.
  if (oriented)
    for (Bar& bar : bars) bar = GetCobars(bar).front();
  return bars;
}

// Before a cache exists this just notes the choice for the next GetOpenBars. An existing cache
// stays registered: switching off marks it invalid, and switching on rebuilds it at once unless it
// is still valid.
void Editor::CacheOpenBars(bool on) {
  if (!_openBars)
    _cachesOpenBars = on;
  else if (!on)
    _openBars->Invalidate();
  else if (!_openBars->IsValid())
    _openBars->Rebuild();
}
