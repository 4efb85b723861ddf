/*
 * Divides the faces of a body along those of its edges whose curves run on the meshes of the
 * faces. The body is taken apart into a skin without these edges and a wire made of them, the
 * splitter cuts the skin with the wire, and the pieces of both sides are copied into one compact
 * body with new vertex normals. A failure gives a null pointer, and a body without such edges
 * comes back as a shared copy.
 */
#include "QORPolyBodyWithMeshCurvesSplitter.h"

#include <vector>

#include "PolyMap.h"
#include "PolySet.h"
#include "QORIPolyMeshCurve.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyNormalComputer.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodySplitter.h"
#include "QORPolyCellQueries.h"
#include "QORTolerance.h"

namespace {

using BodyPtr = zul::SharedPtr<QORPolyBody>;

bool IsFullyOnMesh(const QORIPolyMeshCurve& curve) {
  QORMathPoint position;
  for (const int vertex : QORPolyCurveVertexIterator(curve))
    if (FAILED(curve.GetVertexPosition(vertex, position))) return false;
  return true;
}

/// The faces keep the edges and vertices between them, or the skin would fall apart.
BodyPtr MakeSkin(const QORPolyBody& body) {
  struct FacesOnly final : QORPolyBodyCopier::Filter {
    bool operator()(const QORPolyCell& cell) const override {
      // True leaves the cell out. An edge goes when no face adjoins it or its curve runs on a
      // mesh, a vertex when no face uses it. A face is neither, gets false and stays.
      const QORPolyEdge* const edge =
          cell.GetDimension() == 1 ? static_cast<const QORPolyEdge*>(&cell) : nullptr;
      if (edge) return !Poly::GetAdjacentFace(edge) || QORIPolyMeshCurve::Cast(Poly::GetCurve(edge));
      const QORPolyVertex* const vertex =
          cell.GetDimension() == 0 ? static_cast<const QORPolyVertex*>(&cell) : nullptr;
      return vertex && std::ranges::none_of(vertex->GetPointUses(),
                                            [](const auto& use) { return use.face != nullptr; });
    }
  } leavesOut;
  const BodyPtr skin = QORPolyBody::NewNative(false);
  if (FAILED(QORPolyBodyCopier().DoCopy(body, nullptr, *skin, nullptr, &leavesOut))) return nullptr;
  // The copy is declared a skin even if the body was a solid, because the splitter lets a wire cut
  // nothing else.
  skin->GetAttributes()->dimensions[2] = true;
  skin->GetAttributes()->dimensions[3] = false;
  return skin;
}

BodyPtr MakeWire(const std::vector<const QORPolyEdge*>& edges) {
  const BodyPtr wire = QORPolyBody::NewNative(false);
  Poly::Map<const QORPolyVertex*, QORPolyVertex*> copies;
  const auto copy = [&](const QORPolyVertex* vertex) -> QORPolyVertex* {
    if (!vertex) return nullptr;
    // Edges that share a vertex get the same copy of it, or the wire would fall apart into single
    // edges.
    if (!copies.Contains(vertex)) copies.Insert(vertex, wire->MakeVertex());
    return *copies.Find(vertex);
  };
  for (const QORPolyEdge* edge : edges) {
    QORPolyVertex* const start = copy(edge->GetStartVertex());
    // Without a start vertex the end is not looked at, and the edge is made with neither.
    if (!wire->MakeEdge(Poly::GetCurve(edge), start, start ? copy(edge->GetEndVertex()) : nullptr))
      return nullptr;
  }
  wire->GetAttributes()->dimensions[1] = true;
  return wire;
}

}  // namespace

BodyPtr QORPolyBodyWithMeshCurvesSplitter::Run(const QORPolyBody& body) {
  Poly::Set<const QORIPolyMesh*> meshes;
  for (const QORPolyFace* face : body.GetFaces()) meshes.Insert(face->GetMesh());
  std::vector<const QORPolyEdge*> edges;
  for (const QORPolyEdge* edge : body.GetEdges())
    for (const QORPolyEdge::Use& use : edge->GetUses()) {
      const QORIPolyMeshCurve* const curve = QORIPolyMeshCurve::Cast(use.curve.get());
      if (!curve) continue;
      // One edge with a second use, a curve on a mesh that no face has, or a vertex without a
      // position makes the whole call fail. The limit of one use also keeps an edge from being
      // collected twice.
      if (edge->GetUses().size() != 1 || !meshes.Contains(curve->GetMesh()) || !IsFullyOnMesh(*curve))
        return nullptr;
      edges.push_back(edge);
    }
  if (edges.empty()) return QORPolyBodyCopier(QORPolyBodyCopier::Shared).DoCopy(body);

  const BodyPtr skin = MakeSkin(body), wire = MakeWire(edges);
  if (!skin || !wire) return nullptr;
  const QORTolerance tolerance;
  QORPolyBodyOverlayOptions options = _options;
  // The options get the address of the tolerance, which is therefore declared before the splitter
  // and outlives it.
  options.SetGMTolerance(&tolerance);
  QORPolyBodySplitter splitter(&options);
  // The 0 makes the wire the tool. S_FALSE passes this check but leaves no pieces, so the result
  // is null then too.
  if (FAILED(splitter.Run(*skin, nullptr, *wire, nullptr, 0))) return nullptr;
  const BodyPtr pieces = splitter.GetResult(nullptr, QORPolyBodySplitter::eBothSides, 0);
  const BodyPtr result = pieces ? QORPolyBodyCopier(QORPolyBodyCopier::Compact).DoCopy(*pieces) : nullptr;
  // MakeSkin cleared the mark of a solid, so it has to be settled anew from the shape.
  if (result) Poly::LetShapeTellSolid(*result);
  return result && SUCCEEDED(QORPolyBodyNormalComputer::ComputeVertexNormals(*result)) ? result : nullptr;
}
