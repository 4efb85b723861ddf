#include "QORPolyPathPlanning.h"

#include "QORIPolyMesh.h"
#include "QORPolyPathPlanningSearch.h"
#include "QORTolerance.h"

using namespace Poly::Planning;

QORPolyPathPlanning::QORPolyPathPlanning() = default;
QORPolyPathPlanning::~QORPolyPathPlanning() = default;

void QORPolyPathPlanning::SetGeometry(const QORRawCollPV& bodies) {
  _bodies.clear();
  for (int i = 1; i < bodies.Size(); i += 2) {
    if (!bodies[i]) continue;
    const auto* const placement = static_cast<const QORMathTransformation*>(bodies[i + 1]);
    _bodies.push_back(
        {static_cast<QORPolyBody*>(bodies[i]), placement ? *placement : QORMathTransformation()});
  }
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
  QORRawCollPV bodies;
  for (auto& [body, placement] : _bodies) {
    double box[6];
    for (const QORPolyFace* face : body->GetFaces())
      if (QORBIHContent::GetBoxFromPolyMesh(face->GetMesh(), &placement, box) == E_FAIL) return E_FAIL;
    bodies.Append(body.get());
    bodies.Append(&placement);
  }
  const auto content = zul::MakeShared<QORBIHContent>(bodies, tolerance);
  QORMathBox space = QORBIHContent::ToMathBox(content->GetContentBox());
  space.AddInside(ends);
  // Walls that are thinner than the numbers can tell would let ways through.
  const double reach = std::max(space.GetLow().ToVector().Norm(), space.GetHigh().ToVector().Norm());
  if (!(tolerance > reach * QORGetDefaultTolerance().GetNumericEpsilon())) return E_OUTOFMEMORY;
  space.Inflate(3 * tolerance);  // ways also lead around the outside of all bodies
  content->ExtandBox(QORBIHContent::ToLimits(space).data());
  _tree = std::make_unique<QORPolyPathPlanningBIHTree>();
  _tolerance = tolerance;
  return _tree->Build(content.get());
}
