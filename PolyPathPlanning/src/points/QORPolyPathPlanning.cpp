#include "QORPolyPathPlanning.h"

#include <algorithm>
#include <cmath>

#include "PolyPathPlanningSkins.h"
#include "QORIPolyMesh.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyPathPlanningSearch.h"
#include "QORTolerance.h"

using namespace Poly::Planning;

namespace {

/// Shares of the effort that a search may take.
constexpr double Whole = 1, Little = 0.25;

}  // namespace

QORPolyPathPlanning::QORPolyPathPlanning() = default;
QORPolyPathPlanning::~QORPolyPathPlanning() = default;

void QORPolyPathPlanning::SetGeometry(const QORRawCollPV& bodies) {
  _bodies.clear();
  for (int i = 1; i < bodies.Size(); i += 2) {
    if (!bodies[i]) continue;
    const auto* const placement = static_cast<const QORMathTransformation*>(bodies[i + 1]);
    _bodies.push_back({.body = static_cast<QORPolyBody*>(bodies[i]),
                       .placement = placement ? *placement : QORMathTransformation(),
                       .extent = {},
                       .skins = nullptr});
  }
  _extent = {};
  _explored.clear();
  _path.reset();
}

HRESULT QORPolyPathPlanning::Run(const QORMathPoint& start, const QORMathPoint& target, double tolerance) {
  // Shares of the size of the scene. Nobody sees a difference between ways that keep less distance than the
  // finest.
  constexpr double Coarse = 1.0 / 64, Finest = 1e-5;
  _path.reset();
  if (!(tolerance > 0)) tolerance = 1.0;
  if (!start.IsFinite() || !target.IsFinite() || std::isinf(tolerance)) return E_FAIL;
  if (_extent.IsEmpty() && !MeasureBodies()) return E_FAIL;
  QORMathBox space = _extent;
  space.AddInside(QORMathBox(start, target));
  // Walls that are thinner than the numbers can tell would let ways through.
  const double reach = std::max(space.GetLow().ToVector().Norm(), space.GetHigh().ToVector().Norm());
  if (!(tolerance > reach * QORGetDefaultTolerance().GetNumericEpsilon())) return E_OUTOFMEMORY;

  const double size = space.GetDiagonal().Norm(), finest = Finest * size;
  if (tolerance > finest) {
    HRESULT result = Search(start, target, {tolerance, tolerance}, Little);
    if (result == S_OK) return S_OK;
    if (!AreSeparated(start, target)) {
      const HRESULT finer = SearchTightly(start, target, tolerance);
      if (finer == S_OK) return S_OK;
      if (result == E_OUTOFMEMORY) result = finer;
    }
    _path.reset();
    if (result != E_OUTOFMEMORY) return result;
  }
  // To explore the scene in pieces that small takes too much. But a way that keeps more distance will do, and
  // gets better as long as that takes little. Each step takes at least so many times as much as the one
  // before as it is finer.
  constexpr int Step = 4;
  HRESULT result = S_FALSE;
  for (double wider = Coarse * size; wider > 2 * std::max(tolerance, finest) && result != E_OUTOFMEMORY;
       wider /= Step) {
    result = Search(start, target, {wider, wider}, _path ? Little : Whole);
    if (_path && _nbItems > QORPolyPathPlanningBIHTree::SizeFor(Little) / Step) break;
  }
  if (_path) return S_OK;
  return Search(start, target, {tolerance, tolerance}, tolerance > finest ? Whole : Little);
}

/// Returns false if a corner is not finite.
bool QORPolyPathPlanning::MeasureBodies() {
  QORMathBox extent;
  double box[6];
  _nbTriangles = 0;
  for (PlacedBody& placed : _bodies) {
    placed.extent = {};
    for (const QORPolyFace* face : placed.body->GetFaces()) {
      const HRESULT result = QORBIHContent::GetBoxFromPolyMesh(face->GetMesh(), &placed.placement, box);
      if (result == E_FAIL) return false;
      if (result != S_OK) continue;
      placed.extent.AddInside(QORBIHContent::ToMathBox(box));
      _nbTriangles += face->GetMesh()->GetNbTriangles();
    }
    extent.AddInside(placed.extent);
  }
  _extent = extent;
  return true;
}

/// Returns true if the surface of a body is closed around one of the points only.
bool QORPolyPathPlanning::AreSeparated(const QORMathPoint& start, const QORMathPoint& target) {
  return std::ranges::any_of(_bodies, [&](PlacedBody& placed) {
    if (!placed.extent.IsContaining(start) && !placed.extent.IsContaining(target)) return false;
    if (!placed.skins) placed.skins = std::make_shared<ClosedSkins>(*placed.body, placed.placement);
    return placed.skins->Separate(start, target);
  });
}

/// Finds a way that leads through openings only a little wider than what passes, which the usual boxes around
/// slanted walls fill. Much finer ones everywhere would take too long. But most walls of a scene lie along
/// three directions, and turned into these it takes few boxes, however fine. That shows where a way leads, if
/// there is one, and only along it the scene itself is explored as finely.
HRESULT QORPolyPathPlanning::SearchTightly(const QORMathPoint& start, const QORMathPoint& target,
                                           double tolerance) {
  // Boxes reach beyond their distance by the diagonal of a cell at most. So this view leaves the middle of
  // openings free that are this many times as wide as what passes.
  const auto viewThrough = [&](double opening, double distance, const QORMathTransformation& turn) {
    return View{distance * tolerance, (opening - distance) * tolerance / std::sqrt(3), turn};
  };
  // Wide openings are found for sure, and narrow ones are not even tried: a way that leads through one of
  // them in the turned scene might find it filled in the other.
  constexpr double Wide = 1.2, Narrow = 1.1;
  // Where next to nothing could pass, larger cells tell so sooner.
  constexpr double NextToNothing = 1.0 / 8;
  const QORMathTransformation turn = LayWallsAlongAxes();
  for (const double distance : {NextToNothing, Narrow})
    if (const HRESULT result = Search(start, target, viewThrough(Wide, distance, turn), Little);
        result != S_OK)
      return result;

  QORMathTransformation back;
  turn.ComputeInverse(back);
  std::vector<QORMathPoint> line;
  for (const QORPolyPathPlanningPathElement& element : *_path) line.push_back(back * element.point);
  return Search(start, target, viewThrough(Narrow, 1, {}), Little, std::move(line));
}

/// Returns a rotation that lays the largest triangle across the first axis, and of the others the one that
/// counts most across the third.
QORMathTransformation QORPolyPathPlanning::LayWallsAlongAxes() const {
  const auto forEachNormal = [&](auto visit) {
    for (const PlacedBody& placed : _bodies)
      for (const QORPolyFace* face : placed.body->GetFaces())
        if (const QORIPolyMesh* const mesh = face->GetMesh())
          for (const int triangle : QORIPolyMeshTriangleIterator(*mesh)) {
            QORMathPoint corners[3];
            mesh->GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
            for (QORMathPoint& corner : corners) corner = placed.placement * corner;
            visit((corners[1] - corners[0]) ^ (corners[2] - corners[0]));
          }
  };
  const auto keepLonger = [](QORMathVector& longest, const QORMathVector& vector) {
    if (vector * vector > longest * longest) longest = vector;
  };
  QORMathVector first, second;
  forEachNormal([&](const QORMathVector& normal) { keepLonger(first, normal); });
  forEachNormal([&](const QORMathVector& normal) { keepLonger(second, first ^ normal); });
  if (!(second * second > 0)) return {};
  first = first * (1 / first.Norm()), second = second * (1 / second.Norm());
  const QORMathVector third = first ^ second;
  return {
      QORMath3x3Matrix(first.x, first.y, first.z, second.x, second.y, second.z, third.x, third.y, third.z),
      {}};
}

/// Finds a way in a view of the scene. It comes out turned as the view is. With a line, the search keeps near
/// it.
HRESULT QORPolyPathPlanning::Search(const QORMathPoint& start, const QORMathPoint& target, const View& view,
                                    double effort, std::vector<QORMathPoint> line) {
  const QORMathPoint from = view.turn * start, to = view.turn * target;
  const QORPolyPathPlanningBIHTree& tree = GetTree({from, to}, view, effort);
  auto path = std::make_unique<QORPolyPathPlanningPath>();
  QORPolyPathPlanningSearch search(tree, from, to);
  // To look for closed surfaces takes about as long as a step for each triangle.
  search.AskAfter(_nbTriangles, [&] { return AreSeparated(start, target); });
  search.StayNear(std::move(line), view.distance / 2);
  const HRESULT result = search.Run(*path);
  if (result == S_OK) {
    path->Minimize();
    _path = std::move(path);
  }
  _nbItems = tree.Size();
  if (!tree.IsExhausted()) return result;
  std::erase_if(_explored, [&](const Exploration& explored) { return explored.tree.get() == &tree; });
  return result == S_OK ? S_OK : E_OUTOFMEMORY;
}

/// Returns a tree of this view that contains the ends of a way. Those of earlier searches are kept while they
/// leave room for it.
const QORPolyPathPlanningBIHTree& QORPolyPathPlanning::GetTree(const QORMathBox& ends, const View& view,
                                                               double effort) {
  std::size_t nbItems = QORPolyPathPlanningBIHTree::SizeFor(effort);
  for (const auto& [known, tree] : _explored) {
    const QORMathBox box = QORBIHContent::ToMathBox(tree->GetGlobalBox());
    if (known == view && box.IsContaining(ends.GetLow()) && box.IsContaining(ends.GetHigh())) return *tree;
    nbItems += tree->Size();
  }
  if (nbItems > QORPolyPathPlanningBIHTree::SizeFor(Whole)) _explored.clear();

  QORRawCollPV bodies;
  std::vector<QORMathTransformation> placements;
  placements.reserve(_bodies.size());
  for (const PlacedBody& placed : _bodies) {
    placements.push_back(view.turn * placed.placement);
    bodies.Append(placed.body.get());
    bodies.Append(&placements.back());
  }
  const auto content = zul::MakeShared<QORBIHContent>(bodies, view.distance, view.cellWidth);
  QORMathBox space = ends;
  space.AddInside(QORBIHContent::ToMathBox(content->GetContentBox()));
  space.Inflate(4 * view.distance);  // ways also lead around the outside of all bodies
  content->ExtandBox(QORBIHContent::ToLimits(space).data());
  auto tree = std::make_unique<QORPolyPathPlanningBIHTree>(effort);
  tree->Build(content.get());
  _explored.push_back({view, std::move(tree)});
  return *_explored.back().tree;
}
