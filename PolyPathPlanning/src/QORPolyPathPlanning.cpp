/*
 * Finds a short way from a start to a target through the free cells of a tree that divides the
 * space around triangulated bodies. SetGeometry takes the bodies, Run builds or reuses the tree
 * over them, and Search explores it with a priority queue. The places where consecutive cells
 * touch become the path, whose points are pulled tight at the end. The tree can serve several
 * runs, while the path is dropped when the next one begins.
 */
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
  // Boxes that span x from 0 to 2 and from 2 to 5 give 2 for both limits of x. Cross recognizes
  // the axis to pass through by this exact equality.
  const QORMathPoint &p = a.GetLow(), &q = b.GetLow(), &r = a.GetHigh(), &s = b.GetHigh();
  return {{std::max(p.x, q.x), std::max(p.y, q.y), std::max(p.z, q.z)},
          {std::min(r.x, s.x), std::min(r.y, s.y), std::min(r.z, s.z)}};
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
  // This form of the test catches NaN as well as zero and negative values.
  if (!(tolerance > 0)) tolerance = 1.0;
  try {
    // An existing tree will do if it has the same tolerance and its box 0 holds both ends.
    if (!_tree || _tree->GetTolerance() != tolerance || !_tree->GetBox(0).IsContaining(start) ||
        !_tree->GetBox(0).IsContaining(target))
      _tree = std::make_unique<QORBIHTree>(GetTriangles(_bodies), QORMathBox(start, target), tolerance);
    return Search(start, target);
  } catch (const std::bad_alloc&) {
    // Memory may run out in the middle of an expansion, so the next Run starts with a new tree.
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
    // The queue keeps its largest element on top, so the comparison is turned round to bring up
    // the smallest estimate. Ties are settled by the numbers of the cells, which keeps the result
    // repeatable.
    bool operator<(const Open& o) const {
      return std::tuple(estimate, cell, way.from) > std::tuple(o.estimate, o.cell, o.way.from);
    }
  };
  std::unordered_map<int, Reached> reached;
  std::priority_queue<Open> open;
  // If the way to the previous entry is 3, the step to the new one 2 and the target 4 away from
  // there, the length is 5 and the estimate 9.
  const auto push = [&](int cell, int from) {
    const Reached& before = reached.at(from);
    const QORMathPoint entry = QORPolyPathPlanningPath::Cross(
        before.entry, target, Common(_tree->GetBox(from), _tree->GetBox(cell)));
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
    // A cell can wait in the queue several times, once for each neighbor that offered it. The
    // first to come up wins.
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
  // Each entry was chosen without regard to the sides after it. This shifts the points, but the
  // sequence of cells stays.
  _path->Minimize();
  return S_OK;
}
