/*
 * Collects the triangle pairs that a self-check reports and turns them into clash records.
 * AddIntersection numbers the triangles through AddTriangle and stores pairs of these numbers.
 * CreateInterferences then makes one record for all of them or one per connected region, with the
 * triangles and crossing segments that belong to it. It reads the collected data without a lock,
 * so it must not run while a check is still reporting.
 */
#include "QORPolyInterferenceSelfClearanceObserver.h"

#include <algorithm>
#include <numeric>

#include "PolySet.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyClashInterf.h"
#include "QORPolyInterferenceList.h"
#include "QORPolySubMesh.h"

namespace {

/// Numbers from 0 that are joined to groups, each named by its lowest number.
class Groups {
 public:
  explicit Groups(int count) : _lower(count) { std::iota(_lower.begin(), _lower.end(), 0); }
  int Find(int i) {
    while (_lower[i] != i) i = _lower[i] = _lower[_lower[i]];
    return i;
  }
  void Join(int i, int j) {
    i = Find(i), j = Find(j);
    // The higher root is hung below the lower one, so no entry exceeds its own index. That rules
    // out cycles and makes the root the lowest number of the group.
    _lower[std::max(i, j)] = std::min(i, j);
  }

 private:
  std::vector<int> _lower;  ///< of the same group, or itself
};

}  // namespace

void QORPolyInterferenceSelfClearanceObserver::AddIntersection(QORCellId* firstFace, int firstTriangle,
                                                               QORCellId* secondFace, int secondTriangle,
                                                               const QORListValQORMathPoint& points) {
  // AddTriangle locks the same mutex again, so it has to be one that a thread can lock repeatedly.
  const std::lock_guard lock(_mutex);
  int first, second;
  if (!firstFace || !secondFace || FAILED(AddTriangle(*firstFace, firstTriangle, first)) ||
      FAILED(AddTriangle(*secondFace, secondTriangle, second)))
    return;
  // AddTriangle counts from 1, while pairs hold indices into _triangles, which start at 0.
  _pairs.push_back({first - 1, second - 1, {}});
  // Two points are a crossing segment. A single touching point or the six corners of an overlap
  // give none, but the pair still joins its triangles to one region.
  if (points.Size() == 2) _pairs.back().segment = {points[1], points[2]};
}

HRESULT QORPolyInterferenceSelfClearanceObserver::AddTriangle(const QORPolyCellId& id, int triangle,
                                                              int& number) {
  const std::lock_guard lock(_mutex);
  number = 0;
  QORPolyCell* const cell = id.GetCell();
  const QORPolyFace* const face = cell ? cell->CastToFace() : nullptr;
  if (!face || face->GetBody() != _body.get() || !face->GetMesh() || !face->GetMesh()->IsTriangle(triangle))
    return E_INVALIDARG;
  // A known triangle keeps its number. S_FALSE is no failure, so AddIntersection carries on with
  // it.
  if (_numbers.Locate({face, triangle}, number)) return S_FALSE;
  _triangles.push_back({face, triangle});
  number = static_cast<int>(_triangles.size());
  return _numbers.Insert({face, triangle}, number);
}

std::vector<int> QORPolyInterferenceSelfClearanceObserver::FindRegions() const {
  const int count = static_cast<int>(_triangles.size());
  Groups groups(count);
  // Triangles belong together if they were reported as a pair or have a corner in the same place.
  // With pairs 0-1 and 2-3 and a corner common to 1 and 2, all four form region 0.
  for (const Pair& pair : _pairs) groups.Join(pair.first, pair.second);

  std::vector<std::pair<std::array<double, 3>, int>> corners;
  for (int i = 0; i < count; ++i) {
    QORMathPoint p[3];
    if (FAILED(_triangles[i].face->GetMesh()->GetTrianglePoints(_triangles[i].number, p[0], p[1], p[2])))
      continue;
    for (const QORMathPoint& corner : p) corners.push_back({{corner.x, corner.y, corner.z}, i});
  }
  // Sorting puts equal corners side by side, so comparing neighbours is enough. Positions are
  // compared instead of vertex numbers, which would not match between the meshes of different
  // faces.
  std::sort(corners.begin(), corners.end());
  for (std::size_t i = 1; i < corners.size(); ++i)
    if (corners[i].first == corners[i - 1].first) groups.Join(corners[i].second, corners[i - 1].second);

  std::vector<int> regions(count);
  for (int i = 0; i < count; ++i) regions[i] = groups.Find(i);
  return regions;
}

HRESULT QORPolyInterferenceSelfClearanceObserver::CreateInterferences(
    zul::SharedPtr<QORPolyInterferenceList>& list, QORIPolyInterference::GranularityLevel level,
    const QORMathTransformation* position, int objectId) const {
  if (!_body) return E_INVALIDARG;
  // Other levels are not an error, but add no records.
  if (level != QORIPolyInterference::OnePerObjects && level != QORIPolyInterference::OnePerRegion)
    return S_OK;
  const std::vector<int> recordOf =
      level == QORIPolyInterference::OnePerRegion ? FindRegions() : std::vector<int>(_triangles.size(), 0);

  struct Record {
    std::unique_ptr<QORPolyClashInterf> clash;
    std::unique_ptr<QORMapOfBodyFaceToMesh> triangles;
  };
  // Regions are named by their lowest triangle, so recordOf {0, 0, 2, 0, 2} fills records 0 and 2
  // and leaves the others empty.
  std::vector<Record> records(_triangles.size());  // each at its first triangle
  const double sag = QORPolyGetSag(*_body);
  for (std::size_t i = 0; i < _triangles.size(); ++i) {
    Record& record = records[recordOf[i]];
    if (!record.clash)
      record = {std::make_unique<QORPolyClashInterf>(objectId, objectId, sag, sag),
                std::make_unique<QORMapOfBodyFaceToMesh>()};
    const auto& [face, triangle] = _triangles[i];
    zul::SharedPtr<QORIPolyMesh> part;
    // One partial mesh per face and record, made when its first triangle turns up. AddTriangle has
    // already filtered out repeats, so no triangle is added to it twice.
    if (!record.triangles->Locate(_body.get(), face, part)) {
      part = zul::SharedPtr<QORIPolyMesh>::Attach(QORPolySubMesh::New(face->GetMesh()));
      record.triangles->Insert(_body.get(), face, part.get());
    }
    QORPolySubMesh::Cast(part.get())->AddParentTriangle(triangle);
  }
  Poly::Set<std::pair<int, int>> crossing;  // A further check reports the same pairs again.
  // Ordering the two numbers makes (3, 1) and (1, 3) the same entry. The record of the first
  // triangle serves for both, since a pair is always within one region.
  for (const auto& [first, second, segment] : _pairs)
    if (segment && crossing.Insert(std::minmax(first, second)) == S_OK)
      records[recordOf[first]].clash->AddIntersectionSegment((*segment)[0], (*segment)[1]);

  for (auto& [clash, triangles] : records) {
    // Skips the places that are not the first triangle of a region.
    if (!clash) continue;
    clash->SetFirstPosition(position);
    clash->SetFirstInterferingTriangles(std::move(triangles));
    // Created at the first record, so a null list stays null when nothing was found. An existing
    // list is added to.
    if (!list) list = zul::MakeShared<QORPolyInterferenceList>();
    list->AddInterference(std::move(clash));
  }
  return S_OK;
}
