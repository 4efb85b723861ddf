#include "PolyBoolean3DPipeline.h"

#include "PolyBoolean3DBoundary.h"
#include "PolyBoolean3DMeshWriter.h"
#include "PolyBoolean3DOperands.h"
#include "PolyBoolean3DPropagator.h"
#include "PolyBoolean3DResultBody.h"
#include "PolyBoolean3DSimplifier.h"
#include "PolyExceptionHR.h"
#include "PolyStageTimer.h"
#include "QORIPolyMesh.h"
#include "QORPolyMeshArrangement.h"

namespace Poly::Boolean3D {

namespace {

using WindingRule = QORPolyExactBoolean3D::WindingRule;

struct UnionRule final : WindingRule {
  bool IsInside(int first, int second) override { return first > 0 || second > 0; }
};
struct IntersectionRule final : WindingRule {
  bool IsInside(int first, int second) override { return first > 0 && second > 0; }
};
struct DifferenceRule final : WindingRule {
  bool IsInside(int first, int second) override { return first > 0 && second == 0; }
};
struct SymmetricDifferenceRule final : WindingRule {
  bool IsInside(int first, int second) override { return (first > 0) != (second > 0); }
};

/// Tells for each region whether the rule takes it. The unbounded one never belongs to a result.
std::vector<bool> ChooseRegions(const Propagator& propagator, WindingRule& rule) {
  const std::vector<WindingPair> windings = propagator.PropagateWinding();
  std::vector<bool> isInside(windings.size());
  for (std::size_t region = 1; region < windings.size(); ++region)
    isInside[region] = rule.IsInside(windings[region].first, windings[region].second);
  return isInside;
}

Boundary Classify(const QORPolyMeshArrangement& arrangement, WindingRule& rule, ThreadMode mode) {
  const Propagator propagator(arrangement, mode);
  return ApplyClassification(arrangement, propagator, ChooseRegions(propagator, rule), mode);
}

/// Returns the surface between the unbounded region and all others.
Boundary PropagateOnBoundary(const QORPolyMeshArrangement& arrangement, ThreadMode mode,
                             std::ostream* timing) {
  const StageTimer timer("Boolean3D::PropagateOnBoundary", timing);
  const Propagator propagator(arrangement, mode);
  std::vector<bool> isInside(propagator.GetNbRegions(), true);
  isInside[0] = false;
  return ApplyClassification(arrangement, propagator, isInside, mode);
}

}  // namespace

std::unique_ptr<Pipeline::WindingRule> Pipeline::NewRule(QORPolyBoolean::BooleanOperation operation) {
  switch (operation) {
    case QORPolyBoolean::eBooleanNone:
      break;
    case QORPolyBoolean::eBooleanUnion:
      return std::make_unique<UnionRule>();
    case QORPolyBoolean::eBooleanIntersection:
      return std::make_unique<IntersectionRule>();
    case QORPolyBoolean::eBooleanSubtraction:
      return std::make_unique<DifferenceRule>();
    case QORPolyBoolean::eBooleanSymmetricDifference:
      return std::make_unique<SymmetricDifferenceRule>();
  }
  ThrowExceptionHR(E_FAIL);
}

void Pipeline::RunOperation(QORPolyBoolean::BooleanOperation operation, zul::SharedPtr<QORPolyBody>* result) {
  if (operation == QORPolyBoolean::eBooleanNone)
    KeepArrangement(result);
  else
    ProcessArrangement(*NewRule(operation), result);
}

void Pipeline::ProcessArrangement(WindingRule& rule, zul::SharedPtr<QORPolyBody>* result) {
  Combine(rule, [&](const Boundary& boundary, const QORPolyMeshArrangement&, const MeshWriter& writer) {
    writer.WriteMultiplicities();
    if (result) *result = BuildResultBody(boundary, _operands.GetWorkingMesh(), writer.GetTriangleNumbers());
  });
}

void Pipeline::Combine(WindingRule& rule, const Finish& finish) {
  QORPolyMeshArrangement arrangement(_operands.TakeTriangles(), _mode, _timing);
  const StageTimer timer("Boolean3D::ProcessArrangement", _timing);
  _operands.RememberApart(arrangement);
  Boundary boundary = Classify(arrangement, rule, _mode);
  arrangement.DropTree();
  Round(boundary, arrangement);

  MeshWriter writer(_operands, arrangement, boundary);
  writer.WriteTriangles();
  writer.RememberApart(_mode);
  finish(boundary, arrangement, writer);
}

void Pipeline::KeepEnvelope(zul::SharedPtr<QORPolyBody>* result) {
  MeshArrangement::MeshAccess triangles = _operands.TakeTriangles();
  triangles.keepsCancelled = true;  // a wall is a wall however its triangles turn
  triangles.dropsHidden = true;
  QORPolyMeshArrangement arrangement(std::move(triangles), _mode, _timing);
  Boundary boundary = PropagateOnBoundary(arrangement, _mode, _timing);
  arrangement.DropTree();
  Round(boundary, arrangement);

  MeshWriter writer(_operands, arrangement, boundary);
  writer.WriteTriangles();
  writer.Compact();
  if (result) *result = BuildResultBody(boundary, _operands.GetWorkingMesh(), writer.GetTriangleNumbers());
}

void Pipeline::KeepArrangement(zul::SharedPtr<QORPolyBody>* result) {
  const QORPolyMeshArrangement arrangement(_operands.TakeTriangles(), _mode, _timing);
  Boundary boundary = TakeEverything(arrangement);
  AddVerticesWithCoords(boundary, arrangement, 0.0, _mode);

  MeshWriter writer(_operands, arrangement, boundary);
  writer.WriteTriangles();
  writer.WriteMultiplicities();
  if (!result) return;
  QORIPolyMesh& mesh = _operands.GetWorkingMesh();
  const zul::SharedPtr<QORPolyBody> body = QORPolyBody::NewNative(false);
  if (mesh.GetNbTriangles() > 0) body->MakeFace(&mesh);
  *result = body;
}

void Pipeline::Round(Boundary& boundary, const QORPolyMeshArrangement& arrangement) const {
  const StageTimer timer("Boolean3D::AddVerticesWithCoords", _timing);
  AddVerticesWithCoords(boundary, arrangement, _snap, _mode);
  Simplify(boundary, arrangement, _operands.GetPositions(), _mode);
}

}  // namespace Poly::Boolean3D
