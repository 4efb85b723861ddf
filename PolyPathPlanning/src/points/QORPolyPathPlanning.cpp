#include "QORPolyPathPlanning.h"

#include <algorithm>

#include "Placements.h"
#include "PolyPathPlanningCellTree.h"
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
                       .placement = OrIdentity(placement),
                       .extent = {},
                       .skins = nullptr});
  }
  _extent = {};
  _tree.reset();
  _cellTree.reset();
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
  HRESULT result = tolerance > finest ? Search(start, target, space, tolerance, Little) : E_OUTOFMEMORY;
  if (result == E_OUTOFMEMORY) {
    // To explore the scene in pieces that small takes too much. But a way that keeps more distance will do,
    // and gets better as long as that takes little. Each step takes at least so many times as much as the one
    // before as it is finer.
    constexpr int Step = 4;
    result = S_FALSE;
    for (double wider = Coarse * size; wider > 2 * std::max(tolerance, finest) && result != E_OUTOFMEMORY;
         wider /= Step) {
      result = Search(start, target, space, wider, _path ? Little : Whole);
      if (_path && (!_tree || _tree->Size() > QORPolyPathPlanningBIHTree::SizeFor(Little) / Step)) break;
    }
    if (!_path) Search(start, target, space, tolerance, Whole);
  }
  // The boxes of the tree fill many openings that are only a little wider than what passes, so they cannot
  // rule out a way.
  return _path ? S_OK : SearchTightly(start, target, space, tolerance);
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

/// Finds a way that keeps this distance.
HRESULT QORPolyPathPlanning::Search(const QORMathPoint& start, const QORMathPoint& target,
                                    const QORMathBox& space, double tolerance, double effort) {
  PrepareTree(space, tolerance, effort);
  auto path = std::make_unique<QORPolyPathPlanningPath>();
  // To look for closed surfaces takes about as long as a step for each triangle.
  QORPolyPathPlanningSearch search(*_tree, start, target);
  search.AskAfter(_nbTriangles, [&] { return AreSeparated(start, target); });
  const HRESULT result = search.Run(*path);
  if (result == S_OK) {
    path->Minimize();
    _path = std::move(path);
  }
  if (!_tree->IsExhausted()) return result;
  _tree.reset();
  return result == S_OK ? S_OK : E_OUTOFMEMORY;
}

/// Finds a way that keeps this distance, also through openings that are only a little wider.
HRESULT QORPolyPathPlanning::SearchTightly(const QORMathPoint& start, const QORMathPoint& target,
                                           QORMathBox space, double tolerance) {
  if (!_cellTree || _cellTree->GetDistance() != tolerance || !_cellTree->GetSpace().IsContaining(start) ||
      !_cellTree->GetSpace().IsContaining(target)) {
    space.Inflate(4 * tolerance);  // ways also lead around the outside of all bodies
    if (!CellTree::CanDivide(space, tolerance)) return E_OUTOFMEMORY;
    std::vector<CellTree::Triangle> walls;
    walls.reserve(_nbTriangles);
    for (const PlacedBody& placed : _bodies)
      for (const QORPolyFace* face : placed.body->GetFaces())
        if (const QORIPolyMesh* const mesh = face->GetMesh())
          for (const int triangle : QORIPolyMeshTriangleIterator(*mesh)) {
            QORMathPoint corners[3];
            mesh->GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
            for (QORMathPoint& corner : corners) corner = placed.placement * corner;
            walls.emplace_back(corners);
          }
    _cellTree = std::make_unique<CellTree>(std::move(walls), tolerance, space);
  }
  if (!_cellTree->HasRoomAt(start) || !_cellTree->HasRoomAt(target)) return E_FAIL;
  if (AreSeparated(start, target)) return S_FALSE;
  auto path = std::make_unique<QORPolyPathPlanningPath>();
  const HRESULT result = _cellTree->FindWay(start, target, *path);
  if (result == S_OK) {
    path->Minimize();
    _path = std::move(path);
  }
  if (result == E_OUTOFMEMORY || _cellTree->Size() > QORPolyPathPlanningBIHTree::SizeFor(Whole))
    _cellTree.reset();
  return result;
}

/// Keeps the tree if it can serve this search.
void QORPolyPathPlanning::PrepareTree(QORMathBox space, double tolerance, double effort) {
  if (_tree && _tolerance == tolerance) {
    const QORMathBox box = QORBIHContent::ToMathBox(_tree->GetGlobalBox());
    if (box.IsContaining(space.GetLow()) && box.IsContaining(space.GetHigh())) return;
  }
  _tree.reset();
  QORRawCollPV bodies;
  for (PlacedBody& placed : _bodies) {
    bodies.Append(placed.body.get());
    bodies.Append(&placed.placement);
  }
  const auto content = zul::MakeShared<QORBIHContent>(bodies, tolerance);
  space.Inflate(4 * tolerance);  // ways also lead around the outside of all bodies
  content->ExtandBox(QORBIHContent::ToLimits(space).data());
  _tree = std::make_unique<QORPolyPathPlanningBIHTree>(effort);
  _tolerance = tolerance;
  _tree->Build(content.get());
}
