/*
 * Prints what happens to a bar graph and checks it along the way, with one observer each for the
 * graph, its collapses, the steps and the whole run. The graph observer checks the nodes and bars
 * touched by each change and marks itself dirty, which makes its next full check worth doing. The
 * run observer creates a graph observer for the first graph it is told of and reports on the
 * bodies before and after. The level decides how much is printed: below Detailed, two kinds of
 * node typing errors are left out.
 */
#include "PolyDecimateDebugObservers.h"

#include <new>
#include <ostream>

#include "PolyDecimateGraph.h"
#include "QORPolyBody.h"
#include "QORPolyBodyBarGraphChecker.h"
#include "QORPolyBodyDiagnosis.h"
#include "QORPolyBodyQueries.h"
#include "QORZULOutput.h"

using namespace Poly::Decimate;
using GraphChecker = QORPolyBodyBarGraphChecker;

namespace {

constexpr int Detailed = 2;  ///< the level from which on everything is printed

std::ostream& Out() { return QORZULOutput::GetOut(); }

// Below Detailed the two hints on node types are masked out, so a node with no other error counts
// as sound.
unsigned ByLevel(unsigned mask, int level) {
  return level >= Detailed ? mask
                           : mask & ~(GraphChecker::ShouldBeVertexNode | GraphChecker::ShouldBeEdgeNode);
}

void PrintErrors(unsigned mask) {
  // The order of the lines has to match the bits of the checker's mask, lowest bit first: a mask
  // of 5 prints the first and the third line.
  static constexpr const char* Lines[] = {">>   Boundary-bar error.",
                                          ">>   Edge-bar error.",
                                          ">>   Adjacencies around loops are inconsistent.",
                                          ">>   Loop is open.",
                                          ">>   A node has a missing adjacent face.",
                                          ">>   Face with bad surface-vertex.",
                                          ">>   A node should be typed as a vertex-node.",
                                          ">>   A node should be typed as an edge-node."};
  if (mask) Out() << ">> Body Bar Graph is KO.\n";
  for (const char* const line : Lines) {
    if (mask & 1) Out() << line << '\n';
    mask >>= 1;
  }
}

void PrintFanEntry(const Graph& graph, int node, int bar) {
  const int left = graph.GetAdjacentFace(node, bar), right = graph.GetAdjacentFaceCW(node, bar);
  if (left) {
    Out() << "         Loop:";
    // Walks around the loop that starts with this bar. Each side should name the same face as the
    // first one; a side that does not is marked in the output.
    for (QORPolyBarGraphNodeBarLoopIterator side(graph, node, bar); !side.End(); ++side)
      Out() << " (N" << side.GetNode() << ", B" << side.GetBar() << ")"
            << (graph.GetAdjacentFace(side.GetNode(), side.GetBar()) == left ? "" : " *Bad Adjacency*");
    Out() << '\n';
  }
  // Index 0 stands for a missing face, as on the open side of a boundary bar.
  const auto name = [](int face) { return face ? std::to_string(face) : "none"; };
  Out() << "       B" << bar << (graph.IsBoundaryBar(bar) ? "b " : "  ") << "N" << graph.GetMate(bar, node)
        << "; "
        << "LA " << name(left) << "; RA " << name(right) << '\n';
}

void PrintNode(const Graph& graph, int node) {
  Out() << ">> Begin Node " << node;
  if (graph.IsNodeValid(node)) {
    const Graph::Type type = graph.GetNodeType(node);
    int nbFans = 0;
    for (int fan = graph.GetFirstFan(node); fan; fan = graph.GetNextFan(node, fan)) ++nbFans;
    Out() << (type == Graph::Vertex ? " (vertex-node)"
              : type == Graph::Edge ? " (edge-node)"
                                    : " (face-node)")
          << "\n   " << graph.GetNbBars(node) << " Bars; " << nbFans << " Fans \n";
  } else {
    Out() << " INVALID\n";
  }
  for (int fan = graph.GetFirstFan(node); fan; fan = graph.GetNextFan(node, fan)) {
    Out() << "     Begin Fan\n";
    int bar = fan;
    do {
      PrintFanEntry(graph, node, bar);
      // The walk ends with 0 at the end of an open fan, or back at the first bar of a closed one.
      // The value left in bar tells the two apart below.
      bar = graph.NextBarInFan(node, bar);
    } while (bar && bar != fan);
    Out() << "     End Fan" << (bar ? " (closed)" : " (open)") << '\n';
  }
  Out() << ">> End Node " << node << '\n';
}

/// Returns true, after printing it, if the node has errors or loops that are no triangles. Loops of two bars
/// alone are worth the whole node only `withDegenerate`.
bool ReportNode(const Graph& graph, int node, int level, bool withDegenerate) {
  GraphChecker::Loops loops;
  unsigned mask = 0;
  GraphChecker::CheckNodeAdjacencies(graph, node, loops, mask);
  // Triangular loops are the normal case. Longer ones make a node bad just as errors do, while
  // loops of two bars are reported without counting as bad.
  const bool isBad = ByLevel(mask, level) || loops.longer;
  if (!isBad && !loops.degenerate) return false;
  Out() << ">> Node " << node << ": " << loops.degenerate << " degenerate loop(s); " << loops.triangular
        << " triangular loop(s); " << loops.longer << " other loop(s)\n";
  if (isBad || withDegenerate) PrintNode(graph, node);
  return true;
}

void ReportGraph(const Graph& graph, int level, const char* verdict) {
  Out() << "   Bar Graph: " << graph.GetNbNodes() << " Nodes, " << graph.GetNbBars() << " Bars\n";
  bool isSound = true;
  // ReportNode stands before the && so that it also runs, and prints, for the nodes after the
  // first bad one.
  for (const int node : Nodes(graph)) isSound = !ReportNode(graph, node, level, true) && isSound;
  Out() << verdict << (isSound ? "OK" : "KO") << '\n';
}

/// A body is known by its address.
void ReportBody(const QORPolyBody& body) {
  Out() << "     QORPolyBody ID " << &body << "\n       " << body.GetNbVertices() << " Vertices; "
        << body.GetNbEdges() << " Edges; " << body.GetNbFaces() << " Faces\n       "
        << Poly::GetNbFacets(body) << " Facets\n";
  const HRESULT validity = Poly::IsValid(body);
  // A success code other than S_OK still leads to the list of errors; only a failure code adds the
  // last line, which calls the body invalid.
  if (validity == S_OK) return;
  // It has a diagnosis then, so asking for it changes nothing.
  const QORPolyBodyDiagnosis& diagnosis = *Poly::GetDiagnosis(const_cast<QORPolyBody&>(body));
  Out() << "       " << diagnosis.GetErrors().size() << " Cell Errors\n";
  if (diagnosis.HasFatalErrors())
    Out() << "       QORPolyBody (ID " << &body << ") has a bad error (invalid QORPolyBody)\n";
  if (FAILED(validity)) Out() << "       Invalid QORPolyBody\n";
}

}  // namespace

// ---- the graph ----

using GraphObserver = QORPolyBodyBarGraphDebugObserver;

GraphObserver::QORPolyBodyBarGraphDebugObserver(Graph& graph, int level) : _graph(graph), _level(level) {
  // The address tells several observers apart in the output and pairs START with END.
  Out() << ">> START QORPolyBodyBarGraphDebugObserver " << this << '\n';
  FullCheck();
  _graph.RegisterObserver(this);
}

GraphObserver::~QORPolyBodyBarGraphDebugObserver() {
  // The graph must still exist at this point, as it is used here and once more by the last check.
  _graph.UnregisterObserver(this);
  // An exception that left the destructor would end the program, so running out of memory only
  // costs the last check.
  try {
    FullCheck();
  } catch (const std::bad_alloc&) {
    // The last check is left out.
  }
  Out() << ">> END QORPolyBodyBarGraphDebugObserver " << this << '\n';
}

void GraphObserver::FullCheck() {
  // Reading the flag also clears it, so a second call without a change in between prints nothing.
  if (!std::exchange(_isDirty, false)) return;
  Out() << ">> QORPolyBodyBarGraphDebugObserver " << this << ": Full check of QORPolyBodyBarGraph. \n";
  GraphChecker::Loops loops;
  unsigned mask = 0;
  GraphChecker::CheckBarGraph(_graph, loops, mask);
  const auto print = [&](const char* finding) {
    Out() << ">> Body Bar Graph (" << _graph.GetNbNodes() << " nodes, " << _graph.GetNbBars() << " bars) "
          << finding << '\n';
  };
  if (loops.degenerate) print("has degenerate loops.");
  if (loops.triangular) print("has triangular loops.");
  if (loops.longer) print("has loops with more than three segments.");
  // Finding no loop at all gets a line of its own, since silence could be taken for a check that
  // did not run.
  if (!loops.degenerate && !loops.triangular && !loops.longer) print("has no loop.");
  PrintErrors(ByLevel(mask, _level));
}

void GraphObserver::CheckNode(int node, int checks) {
  // Set even if the node turns out to be invalid, so that the next FullCheck looks at the whole
  // graph.
  _isDirty = true;
  if (!_graph.IsNodeValid(node)) {
    Out() << ">> Body Bar Graph, a call was made with an invalid node: " << node << '\n';
    return;
  }
  GraphChecker::Loops loops;
  unsigned mask = 0, faceMask = 0;
  // The checks are bits and can be combined. If neither is given, only the validity of the node is
  // tested, and both masks stay 0.
  if (checks & Adjacencies) GraphChecker::CheckNodeAdjacencies(_graph, node, loops, mask);
  if (checks & Faces) GraphChecker::CheckAdjacentFaceSurfaceVertex(_graph, node, faceMask);
  // The watched node is printed at every check, with or without errors, which lets its history be
  // followed through a run.
  if (ByLevel(mask, _level) || node == watchedNode) PrintNode(_graph, node);
  PrintErrors(ByLevel(mask, _level));
  // Face errors have a mask of their own: they are printed at every level but do not cause the
  // node to be printed.
  PrintErrors(faceMask);
}

void GraphObserver::CheckBar(int bar) {
  _isDirty = true;
  if (!_graph.IsBarValid(bar))
    Out() << ">> Body Bar Graph, a call was made with an invalid bar: " << bar << '\n';
}

HRESULT GraphObserver::ReactToAddNode(QORPolyBarGraph&, int node) {
  CheckNode(node, Validity);
  return S_OK;
}

HRESULT GraphObserver::PrepareToRemoveNode(QORPolyBarGraph&, int node) {
  CheckNode(node, Validity);
  return S_OK;
}

HRESULT GraphObserver::ReactToAddBar(QORPolyBarGraph&, int node1, int node2, int bar) {
  for (const int node : {node1, node2}) CheckNode(node, Validity);
  CheckBar(bar);
  return S_OK;
}

HRESULT GraphObserver::PrepareToRemoveBar(QORPolyBarGraph&, int bar) {
  CheckBar(bar);
  return S_OK;
}

HRESULT GraphObserver::PrepareToMergeNodes(QORPolyBarGraph&, int kept, int removed) {
  // Both nodes are checked before the merge and the kept one after it, so an error that appears
  // only afterwards points to the merge itself.
  for (const int node : {kept, removed}) CheckNode(node, Adjacencies | Faces);
  return S_OK;
}

HRESULT GraphObserver::ReactToMergeNodes(QORPolyBarGraph&, int kept, int) {
  // The other node is left out, since the merge has used it up.
  CheckNode(kept, Adjacencies | Faces);
  return S_OK;
}

HRESULT GraphObserver::PrepareToMergeBars(QORPolyBarGraph&, int node1, int kept, int node2, int removed) {
  for (const int bar : {kept, removed}) CheckBar(bar);
  for (const int node : {node1, node2}) CheckNode(node, Adjacencies);
  return S_OK;
}

HRESULT GraphObserver::ReactToSplitBar(QORPolyBarGraph&, int, int node, int) {
  CheckNode(node, Adjacencies);
  return S_OK;
}

// ---- collapses ----

using CollapseObserver = QORPolyBodyBarGraphCollapserDebugObserver;

CollapseObserver::QORPolyBodyBarGraphCollapserDebugObserver(int level) : _level(level) {
  Out() << ">> START QORPolyBodyBarGraphCollapserDebugObserver " << this << " (level " << level << ")\n";
}

CollapseObserver::~QORPolyBodyBarGraphCollapserDebugObserver() {
  Out() << ">> END QORPolyBodyBarGraphCollapserDebugObserver " << this << '\n';
}

void CollapseObserver::PrepareToCollapse(const Graph& graph, int kept, int merged) {
  // Sound nodes print nothing, and loops of two bars give a single line instead of the whole node.
  for (const int node : {kept, merged}) ReportNode(graph, node, _level, false);
}

void CollapseObserver::ReactToCollapse(const Graph& graph, int kept, int) {
  ReportNode(graph, kept, _level, false);
}

// ---- steps ----

using StepObserver = QORPolyBodyBarGraphDecimatorDebugObserver;

StepObserver::QORPolyBodyBarGraphDecimatorDebugObserver(int level) : _level(level) {
  Out() << ">> START QORPolyBodyBarGraphDecimatorDebugObserver " << this << " (level " << level << ")\n";
  if (level >= Detailed) Out() << "  Printing Bar with cost and square length... \n";
}

StepObserver::~QORPolyBodyBarGraphDecimatorDebugObserver() {
  Out() << ">> END QORPolyBodyBarGraphDecimatorDebugObserver " << this << '\n';
}

void StepObserver::PrepareToCollapseBars(const QORRawCollint&) {
  // Steps are counted at every level, but the number is printed only at Detailed.
  ++_nbSteps;
  // The line is left open, and PrepareToCollapseBar completes it: step 3 with bar 12 gives ">>
  // Step 3, Bar 12" followed by its cost and squared length. A step without a bar leaves it
  // unfinished.
  if (_level >= Detailed) Out() << ">> Step " << _nbSteps;
}

void StepObserver::PrepareToCollapseBar(unsigned bar, double cost, double squareLength) {
  if (_level >= Detailed) Out() << ", Bar " << bar << " " << cost << " " << squareLength << '\n';
}

// ---- the decimator ----

using RunObserver = QORPolyBodyDecimatorDebugObserver;

RunObserver::QORPolyBodyDecimatorDebugObserver(int level) : _level(level) {
  Out() << ">> START QORPolyBodyDecimatorDebugObserver " << this << " (level " << level << ")\n";
}

RunObserver::~QORPolyBodyDecimatorDebugObserver() {
  // The graph observer is a member and goes after this body, so its last check and its END line
  // follow this one.
  Out() << ">> END QORPolyBodyDecimatorDebugObserver " << this << '\n';
}

void RunObserver::ReactToNewBarGraph(Graph& graph) {
  // Only the first graph is observed; later ones are ignored while that observer exists.
  if (!_graphObserver) _graphObserver = std::make_unique<GraphObserver>(graph, _level);
}

void RunObserver::PrepareToInitialize(const QORPolyBody& body, const QORIPolyBodyFrameLayers*,
                                      const QORMathTransformation*) {
  Out() << ">> QORPolyBodyDecimatorDebugObserver::PrepareToInitialize \n   Checking input QORPolyBody\n";
  ReportBody(body);
}

void RunObserver::PrepareToStitch(const Graph& graph) {
  Out() << ">> Begin Stitching\n";
  // The same report before and after stitching shows whether a bad node was there already or came
  // with the stitching.
  ReportGraph(graph, _level, "   Stitching: Input graph is ");
}

void RunObserver::ReactToStitch(const Graph& graph) {
  Out() << ">> End Stitching\n";
  ReportGraph(graph, _level, "   Stitching: Output graph is ");
}

void RunObserver::ReactToFinalize(const QORPolyBody* result, const QORIPolyBodyFrameLayers*) {
  Out() << ">> QORPolyBodyDecimatorDebugObserver::ReactToFinalize \n   Checking output QORPolyBody\n";
  // There may be no resulting body, and then only the heading is printed.
  if (result) ReportBody(*result);
}
