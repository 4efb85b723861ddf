#include "QORPolyPathPlanning.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <queue>
#include <tuple>
#include <unordered_map>

#include "QORBIHTree.h"
#include "QORIPolyMesh.h"
#include "QORIPolyMeshTriangleIterator.h"

namespace {

/// Where two boxes touch: flat on one axis.
QORMathBox Common(const QORMathBox& a, const QORMathBox& b) {
  const QORMathPoint &p = a.GetLow(), &q = b.GetLow(), &r = a.GetHigh(), &s = b.GetHigh();
  return {{std::max(p.x, q.x), std::max(p.y, q.y), std::max(p.z, q.z)},
          {std::min(r.x, s.x), std::min(r.y, s.y), std::min(r.z, s.z)}};
}

/// The point of a flat box over which the way from a to b is short: on the straight line if that goes through
/// it. Otherwise the limits that it misses are kept one after the other, and the rest follows as if the way
/// were folded flat along the limit.
QORMathPoint Cross(const QORMathPoint& a, const QORMathPoint& b, const QORMathBox& side) {
  const QORMathPoint &low = side.GetLow(), &high = side.GetHigh();
  const int flat = low.x == high.x ? 0 : low.y == high.y ? 1 : 2;
  const int u = (flat + 1) % 3, v = (flat + 2) % 3;
  const auto between = [](double p, double q, double fromP, double toQ) {
    return fromP + toQ > 0 ? (p * toQ + q * fromP) / (fromP + toQ) : p;
  };
  double fromA = std::abs(a[flat] - low[flat]), toB = std::abs(b[flat] - low[flat]);
  QORMathPoint x = low;
  x[u] = between(a[u], b[u], fromA, toB), x[v] = between(a[v], b[v], fromA, toB);
  for (const auto& [outside, other] : {std::pair(u, v), {v, u}}) {
    const double kept = std::clamp(x[outside], low[outside], high[outside]);
    if (kept == x[outside]) continue;
    x[outside] = kept;
    x[other] =
        between(a[other], b[other], std::hypot(fromA, a[outside] - kept), std::hypot(toB, b[outside] - kept));
    x[other] = std::clamp(x[other], low[other], high[other]);
  }
  return x;
}

std::vector<QORBIHTree::Triangle> GetTriangles(const std::vector<QORPolyPathPlanning::PlacedBody>& bodies) {
  std::vector<QORBIHTree::Triangle> triangles;
  for (const auto& [body, placement] : bodies) {
    if (!body) continue;
    for (const QORPolyFace* face : body->GetFaces()) {
      const QORIPolyMesh* mesh = face->GetMesh();
      if (!mesh) continue;
      for (const int triangle : QORIPolyMeshTriangleIterator(*mesh)) {
        QORMathPoint a, b, c;
        mesh->GetTrianglePoints(triangle, a, b, c);
        triangles.push_back({placement * a, placement * b, placement * c});
      }
    }
  }
  return triangles;
}

}  // namespace

double QORPolyPathPlanningPath::GetLength() const {
  double length = 0;
  for (int i = 1; i < Size(); ++i) length += GetPoint(i - 1).DistanceTo(GetPoint(i));
  return length;
}

void QORPolyPathPlanningPath::Minimize() {
  // Every point moves to its best place between its neighbours, until nothing gains any more.
  double before = GetLength();
  for (int sweep = 0; sweep < 10 * Size(); ++sweep) {
    for (int i = 1; i + 1 < Size(); ++i)
      _elements[i].point = Cross(_elements[i - 1].point, _elements[i + 1].point, _elements[i].box);
    for (int i = Size() - 2; i > 0; --i)
      _elements[i].point = Cross(_elements[i - 1].point, _elements[i + 1].point, _elements[i].box);
    const double length = GetLength();
    if (!(length < before * (1 - 1e-9))) break;
    before = length;
  }
}

QORPolyPathPlanning::QORPolyPathPlanning() = default;
QORPolyPathPlanning::~QORPolyPathPlanning() = default;

void QORPolyPathPlanning::SetGeometry(std::vector<PlacedBody> bodies) {
  _bodies = std::move(bodies);
  _tree.reset();
  _path.reset();
}

HRESULT QORPolyPathPlanning::Run(const QORMathPoint& start, const QORMathPoint& target, double tolerance) {
  _path.reset();
  if (!start.IsFinite() || !target.IsFinite()) return E_FAIL;
  if (!(tolerance > 0)) tolerance = 1.0;
  try {
    if (!_tree || _tree->GetTolerance() != tolerance || !_tree->GetBox(0).IsContaining(start) ||
        !_tree->GetBox(0).IsContaining(target))
      _tree = std::make_unique<QORBIHTree>(GetTriangles(_bodies), QORMathBox(start, target), tolerance);
    return Search(start, target);
  } catch (const std::bad_alloc&) {
    _tree.reset();
    return E_OUTOFMEMORY;
  }
}

/// Best first: by the length of the way into a cell and from there straight to the target. Cells are divided
/// when it is their turn, so space is explored only where a short way might lead.
HRESULT QORPolyPathPlanning::Search(const QORMathPoint& start, const QORMathPoint& target) {
  const int startCell = _tree->Locate(start), targetCell = _tree->Locate(target);
  if (startCell < 0 || targetCell < 0) return E_FAIL;

  struct Reached {
    int from;
    QORMathPoint entry;
    double length;  ///< of the way to the entry
  };
  struct Open {
    double estimate;
    int cell;
    Reached way;
    bool operator<(const Open& o) const {
      return std::tuple(estimate, cell, way.from) > std::tuple(o.estimate, o.cell, o.way.from);
    }
  };
  std::unordered_map<int, Reached> reached;
  std::priority_queue<Open> open;
  const auto push = [&](int cell, int from) {
    const Reached& before = reached.at(from);
    const QORMathPoint entry = Cross(before.entry, target, Common(_tree->GetBox(from), _tree->GetBox(cell)));
    const double length = before.length + before.entry.DistanceTo(entry);
    open.push({length + entry.DistanceTo(target), cell, {from, entry, length}});
  };
  open.push({0, startCell, {-1, start, 0}});
  while (!open.empty() && !reached.count(targetCell)) {
    const auto [estimate, cell, way] = open.top();
    open.pop();
    const QORBIHTree::State state = _tree->Expand(cell);
    if (state == QORBIHTree::Divided)
      for (const int part : _tree->GetParts(cell))
        if (_tree->ShareSide(part, way.from)) push(part, way.from);
    if (state != QORBIHTree::Free || !reached.insert({cell, way}).second) continue;
    for (const int neighbor : _tree->GetNeighbors(cell))
      if (!reached.count(neighbor)) push(neighbor, cell);
  }
  if (!reached.count(targetCell)) return S_FALSE;

  std::vector<int> cells;
  for (int cell = targetCell; cell >= 0; cell = reached.at(cell).from) cells.push_back(cell);
  std::reverse(cells.begin(), cells.end());
  _path = std::make_unique<QORPolyPathPlanningPath>();
  _path->Append({{start, start}, start});
  for (size_t i = 1; i < cells.size(); ++i)
    _path->Append({Common(_tree->GetBox(cells[i - 1]), _tree->GetBox(cells[i])), reached.at(cells[i]).entry});
  _path->Append({{target, target}, target});
  _path->Minimize();
  return S_OK;
}
