#include "PolyBoolean3DPipeline.h"

#include <algorithm>
#include <array>
#include <optional>

#include "PolyBoolean3DBoundary.h"
#include "PolyBoolean3DMeshWriter.h"
#include "PolyBoolean3DOperands.h"
#include "PolyBoolean3DPropagator.h"
#include "PolyBoolean3DResultBody.h"
#include "PolyBoolean3DSimplifier.h"
#include "PolyExceptionHR.h"
#include "PolyMeshShells.h"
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

/// Where a solid encloses a place less than never, as some do that cross themselves, and another one holds
/// that place, the counts add up to 0, but the numbers do not.
struct UnionOfManyRule final : WindingRule {
  bool IsInside(int count, int sumOfNumbers) override {
    return count > 0 || (count == 0 && sumOfNumbers != 0);
  }
};

/// Keeps what bounds the regions that the rule takes. The unbounded one never belongs to a result. Returns
/// nothing if an operand encloses a place less than never, and the caller does not accept that.
std::optional<Boundary> Classify(const QORPolyMeshArrangement& arrangement, WindingRule& rule,
                                 bool acceptsNegative, ThreadMode mode) {
  const Propagator propagator(arrangement, mode);
  const std::vector<WindingPair> windings = propagator.PropagateWinding();
  const auto isNegative = [](const WindingPair& winding) { return winding.first < 0 || winding.second < 0; };
  if (!acceptsNegative && std::ranges::any_of(windings, isNegative)) return std::nullopt;
  std::vector<bool> isInside(windings.size());
  for (std::size_t region = 1; region < windings.size(); ++region)
    isInside[region] = rule.IsInside(windings[region].first, windings[region].second);
  return ApplyClassification(arrangement, propagator, isInside, mode);
}

/// Returns, by region, whether it belongs to a solid and lies on this side of a sheet.
std::vector<bool> ChooseSide(const Propagator& propagator, bool inFront) {
  struct Touch {
    bool inFront = false, behind = false;  ///< the sheet, where it bounds the region
  };
  const std::vector<WindingPair> windings = propagator.PropagateWinding(/*ignoresSecond=*/true);
  std::vector<Touch> touches(windings.size());
  for (int patch = 0; patch < propagator.GetNbPatches(); ++patch) {
    const int jump = propagator.GetMultiplicity(patch).second;
    if (jump == 0) continue;
    touches[propagator.InFrontOf(patch)].inFront |= jump > 0;
    touches[propagator.InFrontOf(patch)].behind |= jump < 0;
    touches[propagator.Behind(patch)].inFront |= jump < 0;
    touches[propagator.Behind(patch)].behind |= jump > 0;
  }
  std::vector<bool> isInside(windings.size());
  for (std::size_t region = 0; region < windings.size(); ++region) {
    if (windings[region].first == 0) continue;
    const Touch& touch = touches[region];
    // Where the sheet ends in the solid, the same region lies on its two sides. One that it does not touch may
    // share an edge with one that it does, and at some levels goes with it.
    if (windings[region].first != 1 || touch.inFront == touch.behind) ThrowExceptionHR(E_FAIL);
    isInside[region] = touch.inFront == inFront;
  }
  return isInside;
}

/// Gives the shells of each operand that are inside out the opposite multiplicities. Returns false if there
/// are none.
bool TurnShellsOutwards(MeshArrangement::MeshAccess& triangles) {
  bool hasTurned = false;
  for (int first = 0, next = 0; first < triangles.Size(); first = next) {
    const WindingPair operand = triangles.multiplicities[first];
    std::vector<std::array<QORMathPoint, 3>> corners;
    for (; next < triangles.Size() && triangles.multiplicities[next] == operand; ++next)
      corners.push_back({triangles.Corner(next, 0), triangles.Corner(next, 1), triangles.Corner(next, 2)});
    const std::vector<char> isTurned = FindTurnedTriangles(corners);
    for (std::size_t i = 0; i < isTurned.size(); ++i)
      if (isTurned[i]) {
        triangles.multiplicities[first + i] = operand * -1;
        hasTurned = true;
      }
  }
  return hasTurned;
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

std::unique_ptr<Pipeline::WindingRule> Pipeline::NewUnionOfManyRule() {
  return std::make_unique<UnionOfManyRule>();
}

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
  MeshArrangement::MeshAccess copied = _operands.TakeTriangles();
  // Among many, the sums do not tell whether one is inside out.
  if (_operands.AreMoreThanTwo()) TurnShellsOutwards(copied);
  auto arrangement = std::make_unique<QORPolyMeshArrangement>(std::move(copied), _mode, _timing);
  const StageTimer timer("Boolean3D::ProcessArrangement", _timing);
  _operands.RememberApart(*arrangement);
  std::optional<Boundary> boundary =
      Classify(*arrangement, rule, !_operands.AreSolids() || _operands.AreMoreThanTwo(), _mode);
  if (!boundary) {
    MeshArrangement::MeshAccess triangles = arrangement->GetTriangles();
    if (TurnShellsOutwards(triangles))
      arrangement = std::make_unique<QORPolyMeshArrangement>(std::move(triangles), _mode, _timing);
    boundary = Classify(*arrangement, rule, true, _mode);
  }
  Write(*boundary, *arrangement, finish);
}

void Pipeline::Split(bool inFront, const Finish& finish) {
  QORPolyMeshArrangement arrangement(_operands.TakeTriangles(), _mode, _timing);
  const StageTimer timer("Boolean3D::Split", _timing);
  _operands.RememberApart(arrangement);
  const Propagator propagator(arrangement, _mode);
  Boundary boundary = ApplyClassification(arrangement, propagator, ChooseSide(propagator, inFront), _mode);
  Write(boundary, arrangement, finish);
}

void Pipeline::Write(Boundary& boundary, QORPolyMeshArrangement& arrangement, const Finish& finish) const {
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
  writer.WriteOneOperand();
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
