#include "QORPolyOverlayMakeManifold.h"

#include <algorithm>
#include <map>

#include "PolyDisjointSets.h"
#include "PolyHWOPatches.h"
#include "PolyOverlayCellWalks.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayElementsList.h"
#include "PolyOverlayImplicitElements.h"
#include "PolyOverlayIncidentCells.h"
#include "PolyOverlayResultServices.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayMakeManifoldFaceOperator.h"
#include "QORPolyOverlayOperandEditor.h"

using namespace PolyOverlay;

namespace {

/// An edge, or one orbit of it, in a form that outlives it.
struct EdgePlan {
  struct Line {
    QORPolyFace* face;
    std::vector<int> vertices;
    int side;
  };

  QORPolyVertex *start, *end;
  QORPolyEdge* origin;
  std::vector<Line> lines;
};

/// The orbit 0 stands for all.
EdgePlan PlanEdge(const QORPolyOverlayEdge& edge, int orbit) {
  const QORPolyEdge& cell = *edge.GetPolyEdge();
  EdgePlan plan{cell.GetStartVertex(), cell.GetEndVertex(), static_cast<QORPolyEdge*>(edge.origin), {}};
  for (const QORPolyEdge::Use& use : cell.GetUses()) {
    const QORPolySurfaceVertexLine* const line = QORPolySurfaceVertexLine::Cast(use.curve.get());
    if (!use.face || !line || (orbit != 0 && use.orbit != orbit)) continue;
    plan.lines.push_back({use.face, {}, use.side});
    for (const int row : QORPolyCurveVertexIterator(*line))
      plan.lines.back().vertices.push_back(line->GetSurfaceVertex(row));
  }
  return plan;
}

HRESULT MakeEdge(QORPolyOverlayOperand& operand, const EdgePlan& plan) {
  QORPolyEdge* edge = nullptr;
  for (const EdgePlan::Line& line : plan.lines) {
    const auto curve = NewSurfaceVertexLine(line.face->GetSurface(), line.vertices, {});
    if (!curve) return E_FAIL;
    if (edge ? FAILED(operand.editable->FaceAddEdge(line.face, edge, curve.get(), line.side))
             : !(edge =
                     operand.editable->MakeFaceEdge(line.face, plan.start, plan.end, curve.get(), line.side)))
      return E_FAIL;
  }
  return !edge || operand.AddEdgeCell(edge, plan.origin) ? S_OK : E_FAIL;
}

}  // namespace

QORPolyOverlayMakeManifold::QORPolyOverlayMakeManifold(QORPolyBodyOverlay& overlay)
    : _overlay(overlay), _operands(overlay.GetOperands().begin(), overlay.GetOperands().end()) {}

QORPolyOverlayMakeManifold::QORPolyOverlayMakeManifold(QORPolyOverlayOperand& operand)
    : _overlay(*operand.overlay), _operands{&operand} {}

HRESULT QORPolyOverlayMakeManifold::Run() {
  for (QORPolyOverlayOperand* operand : _operands)
    if (!operand->BuildPolyBody()) return E_FAIL;
  HRESULT code = RunFaces(false);
  if (SUCCEEDED(code)) code = RunEdges();
  return FAILED(code) ? code : RunVertices();
}

HRESULT QORPolyOverlayMakeManifold::RunFaces(bool repairFlag) {
  Poly::Overlay::ElementsList elements(_overlay);
  elements.recordsPoints = repairFlag;
  std::shared_ptr<ITrianglesPatches> patches;
  const auto cells =
      _operands.size() == 1 ? Poly::HWO::CellPredicate(*_operands.front()) : Poly::HWO::CellPredicate();
  HRESULT code = Poly::HWO::GetPatchCPMB(_overlay, cells, {}, {}, {}, patches);
  for (const QORPolyOverlayOperand* operand : _operands)
    for (QORPolyOverlayFace* face : operand->faces)
      if (SUCCEEDED(code)) code = FaceOperator(*patches, face, repairFlag).Run();
  elements.DetachObserver();
  return SUCCEEDED(code) && repairFlag ? AddImplicitElements(_overlay, elements.addedPoints) : code;
}

HRESULT QORPolyOverlayMakeManifold::RunEdges() {
  HRESULT code = S_OK;
  for (const QORPolyOverlayOperand* operand : _operands) {
    if (SUCCEEDED(code)) code = ForEachOperandEdgeCell(operand, RemoveInnerEdge);
    if (SUCCEEDED(code)) code = ForEachOperandEdgeCell(operand, SplitEdgeByOrbits);
  }
  return code;
}

HRESULT QORPolyOverlayMakeManifold::RunVertices() {
  HRESULT code = S_OK;
  for (const QORPolyOverlayOperand* operand : _operands) {
    const std::vector<QORPolyOverlayVertex*> vertices = operand->vertices;  // a split adds some
    for (QORPolyOverlayVertex* vertex : vertices)
      if (SUCCEEDED(code)) code = SplitVertexByOrbits(vertex);
  }
  return code;
}

HRESULT QORPolyOverlayMakeManifold::RemoveInnerEdge(QORPolyOverlayEdge* edge) {
  for (const EdgePlan::Line& line : PlanEdge(*edge, 0).lines)
    if (line.vertices.size() >= 2 &&
        EdgeTriangles(edge->operand->FindFace(line.face), line.vertices[0], line.vertices[1]).size() >= 2)
      return QORPolyOverlayOperandEditor::DeleteEdge(edge, /*keepContacts=*/false);
  return S_FALSE;
}

HRESULT QORPolyOverlayMakeManifold::SplitEdgeByOrbits(QORPolyOverlayEdge* edge) {
  const int nbOrbits = edge->GetPolyEdge()->GetNbOrbits();
  if (nbOrbits < 2 || edge->GetPolyEdge()->GetUses().size() <= 2) return S_FALSE;
  std::vector<EdgePlan> plans;
  for (int orbit = 1; orbit <= nbOrbits; ++orbit) plans.push_back(PlanEdge(*edge, orbit));
  QORPolyOverlayOperand& operand = *edge->operand;
  HRESULT code = QORPolyOverlayOperandEditor::DeleteEdge(edge, /*keepContacts=*/false);
  for (const EdgePlan& plan : plans)
    if (SUCCEEDED(code)) code = MakeEdge(operand, plan);
  return code;
}

HRESULT QORPolyOverlayMakeManifold::SplitVertexByOrbits(QORPolyOverlayVertex* vertex) {
  QORPolyVertex* const old = vertex->GetPolyVertex();
  std::vector<std::pair<QORPolyFace*, int>> points;
  for (const QORPolyVertex::PointUse& use : old->GetPointUses())
    if (use.face)
      points.emplace_back(use.face, QORPolySurfaceVertex::Cast(use.point.get())->GetSurfaceVertex());
  const auto findPoint = [&](const QORPolyFace* face) {
    return static_cast<int>(std::find_if(points.begin(), points.end(),
                                         [face](const auto& point) { return point.first == face; }) -
                            points.begin());
  };

  const int count = static_cast<int>(points.size());
  Poly::DisjointSets orbits(count);
  std::vector<EdgePlan> edges;
  for (const QORPolyOverlayEdge* edge : VertexEdgeCellIterator(vertex)) {
    const EdgePlan& plan = edges.emplace_back(PlanEdge(*edge, 0));
    if (plan.lines.empty()) return S_FALSE;  // A wire would lose its end.
    for (const EdgePlan::Line& line : plan.lines) {
      if (findPoint(line.face) == count) return S_FALSE;
      orbits.Unite(findPoint(plan.lines[0].face), findPoint(line.face));
    }
  }
  std::map<int, QORPolyVertex*> vertexOfOrbit;
  for (int i = 0; i < count; ++i) vertexOfOrbit[orbits.Find(i)] = nullptr;
  if (vertexOfOrbit.size() < 2) return S_FALSE;

  // The old vertex takes its edges along, so these are made again.
  QORPolyOverlayOperand& operand = *vertex->operand;
  QORPolyVertex* const origin = static_cast<QORPolyVertex*>(vertex->origin);
  for (EdgePlan& plan : edges)
    for (QORPolyVertex** end : {&plan.start, &plan.end})
      if (*end == old) *end = nullptr;
  HRESULT code = QORPolyOverlayOperandEditor::DeleteVertex(vertex, /*keepContacts=*/false);
  for (int i = 0; i < count && SUCCEEDED(code); ++i) {
    const auto point = zul::SharedPtr<QORPolySurfaceVertex>::Attach(
        QORPolySurfaceVertex::New(points[i].first->GetSurface(), points[i].second));
    QORPolyVertex*& made = vertexOfOrbit[orbits.Find(i)];
    if (made)
      code = operand.editable->FaceAddVertex(points[i].first, made, point.get());
    else if (!(made = operand.editable->MakeFaceVertex(points[i].first, point.get())))
      code = E_FAIL;
  }
  for (const auto& [orbit, made] : vertexOfOrbit)
    if (SUCCEEDED(code) && !operand.AddVertexCell(made, origin)) code = E_FAIL;
  for (EdgePlan& plan : edges) {
    const EdgePlan::Line& line = plan.lines[0];
    const int point = findPoint(line.face);
    if (line.vertices.front() == points[point].second) plan.start = vertexOfOrbit[orbits.Find(point)];
    if (line.vertices.back() == points[point].second) plan.end = vertexOfOrbit[orbits.Find(point)];
    if (SUCCEEDED(code)) code = MakeEdge(operand, plan);
  }
  return code;
}
