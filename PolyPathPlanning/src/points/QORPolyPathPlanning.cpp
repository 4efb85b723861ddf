#include "QORPolyPathPlanning.h"

#include <cmath>

#include "QORIPolyMesh.h"
#include "QORPolyPathPlanningSearch.h"
#include "QORTolerance.h"

using namespace Poly::Planning;

namespace {

bool AreFinite(const std::vector<QORPolyPathPlanning::PlacedBody>& bodies) {
  QORBIHContent::Box box;
  for (const auto& [body, placement] : bodies) {
    if (!body) continue;
    for (const QORPolyFace* face : body->GetFaces())
      if (QORBIHContent::GetBoxFromPolyMesh(face->GetMesh(), &placement, box) == E_FAIL) return false;
  }
  return true;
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
  if (!(tolerance > 0)) tolerance = 1.0;
  if (!start.IsFinite() || !target.IsFinite() || std::isinf(tolerance)) return E_FAIL;
  HRESULT result = PrepareTree(QORMathBox(start, target), tolerance);
  if (FAILED(result)) return result;

  auto path = std::make_unique<QORPolyPathPlanningPath>();
  result = QORPolyPathPlanningSearch(*_tree, start, target).Run(*path);
  if (result == S_OK) {
    path->Minimize();
    _path = std::move(path);
  }
  if (!_tree->IsExhausted()) return result;
  _tree.reset();
  return _path ? S_OK : E_OUTOFMEMORY;
}

/// Keeps the tree if it can serve this run.
HRESULT QORPolyPathPlanning::PrepareTree(const QORMathBox& ends, double tolerance) {
  if (_tree && _tolerance == tolerance) {
    const QORMathBox box = QORBIHContent::ToMathBox(_tree->GetGlobalBox());
    if (box.IsContaining(ends.GetLow()) && box.IsContaining(ends.GetHigh())) return S_OK;
  }
  _tree.reset();
  if (!AreFinite(_bodies)) return E_FAIL;
  const auto content = zul::MakeShared<QORBIHContent>(_bodies, tolerance);
  QORMathBox space = QORBIHContent::ToMathBox(content->GetContentBox());
  space.AddInside(ends);
  // Walls that are thinner than the numbers can tell would let ways through.
  const double reach = std::max(space.GetLow().ToVector().Norm(), space.GetHigh().ToVector().Norm());
  if (!(tolerance > reach * QORGetDefaultTolerance().GetNumericEpsilon())) return E_OUTOFMEMORY;
  space.Inflate(3 * tolerance);  // ways also lead around the outside of all bodies
  content->ExtandBox(QORBIHContent::ToLimits(space));
  _tree = std::make_unique<QORPolyPathPlanningBIHTree>();
  _tolerance = tolerance;
  return _tree->Build(content.get());
}
