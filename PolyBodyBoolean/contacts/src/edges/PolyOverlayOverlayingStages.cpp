/*
 * Lays the edges or vertices of one operand on the faces of the other. RunStage handles the debug
 * stage and the one or two directions; for each direction, TriangleSearch walks the other
 * operand's box tree and hands nearby triangles, leaf by leaf, to an EdgeImprint or a
 * VertexPointLocator. Tree and operand index have to fit together: operand 1 is laid on the first
 * tree, operand 0 on the second.
 */
#include "PolyOverlayOverlayingStages.h"

#include "PolyExceptionHR.h"
#include "PolyOverlayEdgeImprint.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTreeLeaves.h"
#include "PolyOverlayVertexPointLocator.h"
#include "QORBVHTree.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVertex.h"

namespace PolyOverlay {

namespace {

namespace Debug = Poly::Overlay::Debug;

/// Finds the triangles of one operand whose boxes come within the tolerance of a box.
class TriangleSearch {
 public:
  TriangleSearch(const QORPolyBodyOverlay& overlay, int operand, const QORBVHNodeConst& root)
      : _root(root),
        _leaves(overlay.GetOperand(operand)),
        _tolerance(overlay.GetOptions().GetOverlayingTolerance()) {}

  /// Calls `visit(face, triangles)` for each leaf that has some.
  template <class Visitor>
  void Run(const QORMathBox& box, const Visitor& visit) {
    // Walks the tree with its own stack instead of recursion. A node out of reach is dropped with
    // all nodes below it.
    for (_pending.assign(1, &_root); !_pending.empty();) {
      const QORBVHNodeConst& node = *_pending.back();
      _pending.pop_back();
      if (!box.IsIntersecting(QORMathBox(node.GetBox()), _tolerance)) continue;
      for (const QORBVHNodeConst& child : node.GetChildren()) _pending.push_back(&child);
      if (!node.IsLeaf()) continue;
      QORPolyOverlayFace* const face = _leaves.GetFace(node);
      // Every leaf reached must belong to a face; throwing here lets CodeOf in the caller turn it
      // into a failure code.
      if (!face) Poly::ThrowExceptionHR(E_FAIL);
      _triangles.clear();
      // The box of a leaf is only a rough test, so its triangles are tested one by one.
      for (const TreeLeaves::Item& item : _leaves.Read(node, *face).items)
        if (box.IsIntersecting(item.box, _tolerance)) _triangles.push_back(item.triangle);
      if (!_triangles.empty()) visit(face, _triangles);
    }
  }

 private:
  const QORBVHNodeConst& _root;
  TreeLeaves _leaves;
  double _tolerance;
  // Both buffers are kept between runs. A visitor must not start another run on the same object or
  // hold on to the span it gets, since each leaf refills _triangles.
  std::vector<const QORBVHNodeConst*> _pending;
  std::vector<int> _triangles;
};

/// Lays the second operand on the first tree, then the first one on the second tree if that is given.
HRESULT RunStage(QORPolyBodyOverlay& overlay, const QORBVHTree& first, const QORBVHTree* second,
                 unsigned stage, HRESULT (*lay)(QORPolyBodyOverlay&, int, const QORBVHNodeConst&),
                 QORPolyOverlayDebug* debug) {
  if (debug) debug->BeginStage(Debug::eOverlay, stage);
  // A missing root gives S_FALSE, which counts as success, so the second direction is still tried.
  // The code returned is that of the last direction run.
  HRESULT code = first.GetRoot() ? lay(overlay, 1, *first.GetRoot()) : S_FALSE;
  if (SUCCEEDED(code) && second && second->GetRoot()) code = lay(overlay, 0, *second->GetRoot());
  if (debug) debug->EndStage(Debug::eOverlay, stage, &overlay, code);
  return code;
}

}  // namespace

HRESULT OverlayEdgesOnFaces(QORPolyBodyOverlay& overlay, const QORBVHTree& first, const QORBVHTree& second,
                            QORPolyOverlayDebug* debug) {
  return RunStage(overlay, first, &second, Debug::eOverlayingEdges, OverlayOperandEdgesOnFaces, debug);
}

HRESULT OverlayOperand1EdgesOnFaces(QORPolyBodyOverlay& overlay, const QORBVHTree& first,
                                    QORPolyOverlayDebug* debug) {
  return RunStage(overlay, first, nullptr, Debug::eOverlayingEdges, OverlayOperandEdgesOnFaces, debug);
}

HRESULT OverlayVerticesOnFaces(QORPolyBodyOverlay& overlay, const QORBVHTree& first, const QORBVHTree& second,
                               QORPolyOverlayDebug* debug) {
  return RunStage(overlay, first, &second, Debug::eOverlayingVertices, OverlayOperandVerticesOnFaces, debug);
}

HRESULT OverlayOperandEdgesOnFaces(QORPolyBodyOverlay& overlay, int index, const QORBVHNodeConst& otherRoot) {
  const QORPolyOverlayOperand* const operand = overlay.GetOperand(index);
  if (!operand || operand->edges.empty()) return S_FALSE;
  TriangleSearch search(overlay, 1 - index, otherRoot);
  EdgeImprint imprint(overlay);
  const auto lay = [&](QORPolyOverlayEdge* edge) {
    imprint.SetEdge(edge->GetPolyEdge(), index);
    // Each bar searches for itself: the box of a long edge would hold most of the other operand.
    for (const int vertex : QORPolyCurveVertexIterator(*edge->curve)) {
      int previous = 0, next = 0;
      edge->GetCurveNeighbours(vertex, previous, next);
      if (next == 0) break;
      QORMathBox box;
      // The box spans just the two ends of the bar; the search widens it by the tolerance.
      for (const int end : {vertex, next}) box.AddInside(GetCellVertexPosition(edge, end));
      search.Run(box, [&](QORPolyOverlayFace* face, std::span<const int> triangles) {
        imprint.AddFacePoints(face, triangles, vertex);
      });
    }
    // SetEdge asserts that no contacts are left, so each edge has to be finished before the next.
    imprint.Finalize();
  };
  const HRESULT code = Poly::CodeOf([&] {
    for (QORPolyOverlayEdge* edge : operand->edges)
      if (edge->curve) lay(edge);
  });
  // A failure in the middle of an edge skips Finalize, so the contacts gathered so far are dropped
  // here.
  if (FAILED(code)) imprint.Cancel();
  return code;
}

HRESULT OverlayOperandVerticesOnFaces(QORPolyBodyOverlay& overlay, int index,
                                      const QORBVHNodeConst& otherRoot) {
  const QORPolyOverlayOperand* const operand = overlay.GetOperand(index);
  if (!operand || operand->vertices.empty()) return S_FALSE;
  TriangleSearch search(overlay, 1 - index, otherRoot);
  VertexPointLocator locator(overlay);
  return Poly::CodeOf([&] {
    for (const QORPolyOverlayVertex* vertex : operand->vertices) {
      locator.SetVertex(vertex->GetPolyVertex(), index);
      // A box of no size works because the tolerance gives it its reach: at a tolerance of 0.01,
      // triangle boxes up to 0.01 away are found.
      search.Run(QORMathBox(vertex->position, vertex->position),
                 [&](QORPolyOverlayFace* face, std::span<const int> triangles) {
                   for (const int triangle : triangles) locator.TestTriangle(face, triangle);
                 });
    }
  });
}

}  // namespace PolyOverlay
