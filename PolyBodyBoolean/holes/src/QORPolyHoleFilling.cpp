/*
 * Closes holes with an advancing front and then smooths the patch. The caller adds boundaries
 * first; Run puts their nodes into the mesh and the front, queues the best candidate of each node,
 * and applies one popped step after another until the queue is empty. After each step the nodes
 * around it are rated again. Fairing comes last and relies on the vertex numbers that were written
 * into the boundaries at the start. RestoreMissingFaces goes another way and does not read the
 * added boundaries.
 */
#include "QORPolyHoleFilling.h"

#include <algorithm>
#include <array>

#include "CloseHoles.h"
#include "QORFrontRule.h"
#include "QORIPolyHoleBoundary.h"
#include "QORIPolyMesh.h"
#include "QORMathDebug.h"
#include "QORPolyMeshQueries.h"
#include "QORProgressCallback.h"
#include "QORZULOutput.h"

using namespace QORPolyHoleFillingUtils;

namespace {

/// Stops the front after so many steps, to look at it on its way; 0 lets it finish.
const int DebugStepLimit = QORMathDebug::_integerGetEnv("PolyHoleFilling_DbgVqe3");

/// The three rules, and the queue in which each node has the best of their candidates.
class Candidates {
 public:
  Candidates(QORIPolyMesh& mesh, QORFront& front)
      : _front(front), _close(mesh, front), _insert(mesh, front), _split(mesh, front), _queue(front) {}

  HRESULT PushBestAt(int nodeId);
  bool Pop(Candidate& candidate) { return _queue.Pop(candidate); }
  /// Rates the nodes again that a step may have concerned: those along the front and those nearby.
  HRESULT UpdateCandidatesAround(int nodeId, double radius);

 private:
  QORFront& _front;
  QORCloseAngle _close;
  QORInsertPoint _insert;
  QORSplitFront _split;
  CandidateQueue _queue;
  std::vector<QORFront::Node*> _near;
  std::vector<int> _ids;

  /// The better candidate of the first two rules. It hangs on the nodes along the front alone, which most
  /// steps nearby leave as they are.
  struct AlongFront {
    // Only the first entry becomes -1 and the others 0. That is enough: ids are not negative, so
    // the first comparison in PushBestAt cannot match.
    std::array<int, QORFrontRule::Stretch::Size> nodes{-1};  ///< by id, for which it was found
    Candidate best;
  };
  std::vector<AlongFront> _alongFront;  ///< by node id
};

// The node must still be in the front. The ids from its predecessor onwards serve as a key: while
// they stay the same, the stored result of the first two rules is used again, and only the split
// is rated anew.
HRESULT Candidates::PushBestAt(int nodeId) {
  const QORFront::Node* node = _front.NodeOfId(nodeId)->prev;
  decltype(AlongFront::nodes) nodes;
  for (int& id : nodes) id = std::exchange(node, node->next)->id;
  // Steps may have made new nodes since the table last grew.
  if (nodeId >= std::ssize(_alongFront)) _alongFront.resize(_front.GetNbIds());
  auto& [knownNodes, known] = _alongFront[nodeId];
  Candidate candidate;
  if (nodes != knownNodes) {
    if (const HRESULT result = _close.EvaluateCandidate(nodeId, known); FAILED(result)) return result;
    if (const HRESULT result = _insert.EvaluateCandidate(nodeId, candidate); FAILED(result)) return result;
    if (candidate.score > known.score) known = candidate;
    // Stored only once both rules have succeeded, so that a failure does not leave a half-rated
    // entry with a matching key.
    knownNodes = nodes;
  }
  if (const HRESULT result = _split.EvaluateCandidate(nodeId, candidate); FAILED(result)) return result;
  // At equal scores the earlier rule wins: closing before inserting, and both before splitting.
  _queue.Push(candidate.score > known.score ? candidate : known);
  return S_OK;
}

HRESULT Candidates::UpdateCandidatesAround(int nodeId, double radius) {
  constexpr int StepsBack = 3, NbSuccessors = 6;
  // The step may have removed this node. Then the search starts where the front's current node was
  // left. If there is none, S_FALSE counts as success and the run goes on.
  if (QORFront::Node* const node = _front.NodeOfId(nodeId)) _front.current = node;
  if (!_front.current) return S_FALSE;

  // Going back first makes the successors asked for below cover both sides of the node.
  for (int step = 0; step < StepsBack; ++step) _front.current = _front.current->prev;
  _front.NodesNear(radius, _near, NbSuccessors);
  _ids.clear();
  for (const QORFront::Node* const node : _near) _ids.push_back(node->id);
  std::sort(_ids.begin(), _ids.end());
  for (const int id : _ids)
    if (const HRESULT result = PushBestAt(id); FAILED(result)) return result;
  return S_OK;
}

}  // namespace

// Keeps only the address, so the boundary must outlive Run, which also writes vertex numbers into
// it.
HRESULT QORPolyHoleFilling::AddBoundary(QORIPolyHoleBoundary& boundary) {
  if (boundary.GetNbNodes() < 1) return E_INVALIDARG;
  _boundaries.push_back(&boundary);
  return S_OK;
}

HRESULT QORPolyHoleFilling::Run(QORIPolyMesh& mesh) {
  if (!Poly::IsEditable(&mesh)) return E_FAIL;
  QORFront front(mesh.GetVertexPositionConstLayer());
  HRESULT result = AddBoundariesToMeshAndFront(mesh, front);
  if (SUCCEEDED(result)) {
    if (_observer) _observer->BeginHoleFilling(mesh);
    result = AFMGeom(mesh, front);
  }
  // Set after a failure, too. AFMGeom also succeeds when the candidates run out early, so only
  // this count tells whether a successful run has closed everything.
  _nbOpenSides = front.GetNbNodes();
  if (SUCCEEDED(result)) {
    if (_observer) _observer->EndHoleFilling();
    result = Fair(mesh);
  }
  if (_progress) _progress->SetProgress(100.0, 100.0);
  return result;
}

HRESULT QORPolyHoleFilling::RestoreMissingFaces(QORIPolyMesh& mesh) {
  return Poly::IsEditable(&mesh) ? Poly::Holes::CloseHoles(mesh, _progress, _nbOpenSides) : E_FAIL;
}

HRESULT QORPolyHoleFilling::Fair(QORIPolyMesh& mesh) const {
  QORProgressCallback progress(_progress, 80.0, 100.0);
  // A copy, so that the boundaries of one run do not pile up in the member.
  QORPolyMeshOptimizer optimizer = _optimizer;
  optimizer.SetObserver(_observer);
  optimizer.SetProgressCallback(progress);
  for (const QORIPolyHoleBoundary* const boundary : _boundaries) optimizer.AddBoundaryInformation(*boundary);
  return optimizer.Run(mesh);
}

HRESULT QORPolyHoleFilling::AddBoundariesToMeshAndFront(QORIPolyMesh& mesh, QORFront& front) {
  for (QORIPolyHoleBoundary* const boundary : _boundaries)
    if (const HRESULT result = AddBoundaryToMeshAndFront(mesh, *boundary, front); FAILED(result))
      return result;
  return S_OK;
}

HRESULT QORPolyHoleFilling::AddBoundaryToMeshAndFront(QORIPolyMesh& mesh, QORIPolyHoleBoundary& boundary,
                                                      QORFront& front) {
  const auto normals = mesh.GetVertexNormalLayer();
  if (!normals) return E_FAIL;
  front.current = nullptr;
  HRESULT result = S_OK;
  for (int node = 0; node < boundary.GetNbNodes() && SUCCEEDED(result); ++node) {
    int vertex = boundary.GetMeshIndex(node);
    // Vertices count from 1, so 0 marks a node without one. A node that has a vertex keeps its
    // position, but its normal is overwritten below.
    if (vertex == 0) {
      result = mesh.AddVertex(boundary.GetPosition(node), vertex);
      boundary.SetMeshIndex(node, vertex);
    }
    if (SUCCEEDED(result)) result = front.AddNode(vertex);
    if (SUCCEEDED(result)) result = normals->Set(vertex, boundary.GetNormal(node));
  }
  return result;
}

HRESULT QORPolyHoleFilling::AFMGeom(QORIPolyMesh& mesh, QORFront& front) {
  QORProgressCallback progress(_progress, 0.0, 80.0);
  const int nbNodes = front.GetNbNodes();
  Candidates candidates(mesh, front);
  HRESULT result = front.BuildTree();
  for (int id = 0; id < front.GetNbIds() && SUCCEEDED(result); ++id)
    if (front.NodeOfId(id)) result = candidates.PushBestAt(id);
  if (FAILED(result)) return result;

  if (DebugStepLimit != 0)
    QORZULOutput::GetOut() << "WARNING : DBG VQE3 ACTIVATED, only " << DebugStepLimit
                           << " iterations in the hole filling"
                           << "\n";
  Candidate step;
  for (int nbSteps = 0; (DebugStepLimit == 0 || nbSteps < DebugStepLimit) && candidates.Pop(step);
       ++nbSteps) {
    result = step.rule->Apply(step);
    if (SUCCEEDED(result)) result = candidates.UpdateCandidatesAround(step.nodeId, step.radius);
    // A step that concerns two places has both rated again.
    if (SUCCEEDED(result) && step.secondNodeId != -1)
      result = candidates.UpdateCandidatesAround(step.secondNodeId, step.radius);
    if (_observer) _observer->ReactToStep();
    if (FAILED(result)) return result;
    // With 40 nodes at the start and 30 left, this reports 25 percent of the front's own share. A
    // refusal by the callback ends the run.
    if (!progress.SetProgress(100.0 * (nbNodes - front.GetNbNodes()) / nbNodes, 100.0)) return E_ABORT;
  }
  return progress.SetProgress(100.0, 100.0) ? S_OK : E_ABORT;
}
