#include "QORPolyInterferenceSelfClearanceObserver.h"

#include <algorithm>

#include "QORPolyBodyQueries.h"
#include "QORPolyClashInterf.h"
#include "QORPolyInterferenceList.h"
#include "QORPolySubMesh.h"

namespace {

/// Numbers from 0 that are joined to groups, each named by its lowest number.
class Groups {
 public:
  explicit Groups(std::size_t count) : _lower(count) {
    for (std::size_t i = 0; i < count; ++i) _lower[i] = i;
  }
  std::size_t Find(std::size_t i) {
    while (_lower[i] != i) i = _lower[i] = _lower[_lower[i]];
    return i;
  }
  void Join(std::size_t i, std::size_t j) {
    i = Find(i), j = Find(j);
    _lower[std::max(i, j)] = std::min(i, j);
  }

 private:
  std::vector<std::size_t> _lower;  ///< of the same group, or itself
};

}  // namespace

void QORPolyInterferenceSelfClearanceObserver::AddIntersection(QORCellId* firstFace, int firstTriangle,
                                                               QORCellId* secondFace, int secondTriangle,
                                                               const QORListValQORMathPoint& points) {
  if (!firstFace || !secondFace || !firstFace->GetCell() || !secondFace->GetCell()) return;
  Pair& pair = _pairs.emplace_back();
  pair.triangles[0] = {firstFace->GetCell()->GetTag(), firstTriangle};
  pair.triangles[1] = {secondFace->GetCell()->GetTag(), secondTriangle};
  pair.isCrossing = points.Size() == 2;
  if (pair.isCrossing) pair.segment = {points[1], points[2]};
}

HRESULT QORPolyInterferenceSelfClearanceObserver::CreateInterferences(
    zul::SharedPtr<QORPolyInterferenceList>& list, QORIPolyInterference::GranularityLevel level,
    const QORMathTransformation* position, int objectId) const {
  if (!_body) return E_INVALIDARG;

  std::vector<Triangle> triangles;
  for (const Pair& pair : _pairs) triangles.insert(triangles.end(), pair.triangles, pair.triangles + 2);
  std::sort(triangles.begin(), triangles.end());
  triangles.erase(std::unique(triangles.begin(), triangles.end()), triangles.end());
  const auto placeOf = [&](const Triangle& triangle) {
    return std::lower_bound(triangles.begin(), triangles.end(), triangle) - triangles.begin();
  };
  const auto faceOf = [&](const Triangle& triangle) -> QORPolyFace* {
    QORPolyCell* const cell = _body->FindCell(2, triangle.face);
    return cell ? cell->CastToFace() : nullptr;
  };

  Groups groups(triangles.size());
  if (level == QORIPolyInterference::OnePerObjects) {
    for (std::size_t i = 1; i < triangles.size(); ++i) groups.Join(0, i);
  } else {  // a region holds what meets and what has a corner in common
    for (const Pair& pair : _pairs) groups.Join(placeOf(pair.triangles[0]), placeOf(pair.triangles[1]));
    std::vector<std::pair<std::array<double, 3>, std::size_t>> corners;
    for (std::size_t i = 0; i < triangles.size(); ++i) {
      QORMathPoint p[3];
      const QORPolyFace* const face = faceOf(triangles[i]);
      if (!face || FAILED(face->GetMesh()->GetTrianglePoints(triangles[i].number, p[0], p[1], p[2])))
        continue;
      for (const QORMathPoint& corner : p) corners.push_back({{corner.x, corner.y, corner.z}, i});
    }
    std::sort(corners.begin(), corners.end());
    for (std::size_t i = 1; i < corners.size(); ++i)
      if (corners[i].first == corners[i - 1].first) groups.Join(corners[i].second, corners[i - 1].second);
  }

  struct Record {
    std::unique_ptr<QORPolyClashInterf> clash;
    QORMapOfBodyFaceToMesh triangles;
  };
  std::vector<Record> records(triangles.size());  // of each group, at its first triangle
  const double sag = QORPolyGetSag(*_body);
  for (std::size_t i = 0; i < triangles.size(); ++i) {
    Record& record = records[groups.Find(i)];
    if (!record.clash) {
      record.clash = std::make_unique<QORPolyClashInterf>(objectId, objectId, sag, sag);
      record.clash->SetFirstPosition(position);
    }
    const std::pair key(_body.get(), static_cast<const QORPolyFace*>(faceOf(triangles[i])));
    if (!key.second) continue;
    if (!record.triangles.Contains(key))
      record.triangles.Insert(
          key, zul::SharedPtr<QORPolySubMesh>::Attach(QORPolySubMesh::New(key.second->GetMesh())));
    QORPolySubMesh::Cast(record.triangles.Find(key)->get())->AddParentTriangle(triangles[i].number);
  }
  for (const Pair& pair : _pairs)
    if (pair.isCrossing)
      records[groups.Find(placeOf(pair.triangles[0]))].clash->AddIntersectionSegment(pair.segment[0],
                                                                                     pair.segment[1]);
  for (Record& record : records) {
    if (!record.clash) continue;
    record.clash->SetFirstInterferingTriangles(std::move(record.triangles));
    if (!list) list = zul::MakeShared<QORPolyInterferenceList>();
    list->AddInterference(std::move(record.clash));
  }
  return S_OK;
}
