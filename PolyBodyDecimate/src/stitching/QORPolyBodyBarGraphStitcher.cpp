// Nodes at exactly the same position are merged, and then each two bars between the same nodes that have one
// triangle each. `EqualNodes` finds equal positions by their hashes, in linear time.
// The bars of sheets that face opposite ways cannot be merged, so `BalanceSheets` then turns some over.

#include "QORPolyBodyBarGraphStitcher.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "PolyDecimateGraph.h"
#include "PolyDisjointSets.h"
#include "PolyMap.h"
#include "PolyMeshShells.h"
#include "PolySmallVector.h"
#include "PolyWeldPoints.h"
#include "QORPolyBodyBarGraphCollapser.h"
#include "QORPolyBodyBarGraphManifolds.h"
#include "SheetBalance.h"

using namespace Poly::Decimate;
using GraphStitcher = QORPolyBodyBarGraphStitcher;

namespace {

/// The nodes of a graph, listed by their exact positions.
class EqualNodes {
 public:
  // The lists are a snapshot: merging nodes later does not update them, and nodes added later have
  // no entry. With nodes 2, 5 and 9 at one point, `_first` is 2 for all three, while `_next` leads
  // from 2 to 5 to 9 and ends with 0.
  explicit EqualNodes(const Graph& graph) : _first(graph.GetMaxNodeIndex() + 1), _next(_first.size()) {
    std::vector<QORMathPoint> positions;
    for (const int node : Nodes(graph)) positions.push_back(graph.GetPosition(node));
    const std::vector<int> places = Poly::WeldPoints(positions);
    std::vector<int> last(positions.size());
    std::size_t i = 0;
    for (const int node : Nodes(graph)) {
      // `i` runs along with the nodes, so this loop has to visit them in the same order as the one
      // that filled `positions`. The exchange yields the node seen last at this place, or 0 for
      // the first one.
      const int previous = std::exchange(last[places[i++]], node);
      _first[node] = previous ? _first[previous] : node;
      if (previous) _next[previous] = node;
    }
  }
  /// The lowest node at the position of this one, and the next higher one or 0. They may be gone by now.
  int GetFirst(int node) const { return _first[node]; }
  int GetNext(int node) const { return _next[node]; }

  /// The lowest node below this one, at its position, that is still there and passes the test; else 0.
  template <class Test>
  int FindEarlier(const Graph& graph, int node, const Test& test) const {
    // The walk ends at the node itself, so a pair is only ever found from its higher node, and the
    // lower one is kept.
    for (int other = GetFirst(node); other != node; other = GetNext(other))
      if (graph.IsNodeValid(other) && test(other)) return other;
    return 0;
  }

 private:
  std::vector<int> _first, _next;
};

/// That of the node's first corner.
int GetSurfaceVertex(const Graph& graph, int node) {
  // A node without a fan has no corner to take data from, and gives 0.
  const int fan = graph.GetFirstFan(node);
  return fan ? graph.GetSurfaceVertexCW(node, fan) : 0;
}

// Earlier merges may have taken either node away, which is no failure. If the collapse leaves the
// kept node without bars, it goes too, so that no loose node stays behind.
HRESULT MergeAndTidy(Graph& graph, QORPolyBodyBarGraphCollapser& collapser, int kept, int merged) {
  if (!graph.IsNodeValid(kept) || !graph.IsNodeValid(merged)) return S_FALSE;
  const HRESULT result = collapser.Collapse(kept, merged);
  const bool isLeftOver = result == S_OK && graph.GetNbBars(kept) == 0;
  return isLeftOver ? graph.RemoveNode(kept) : result;
}

// Needs a layer of normals. Each listed node counts once, whatever the size of its triangles: (1,
// 0, 0) and (0, 1, 0) give about (0.71, 0.71, 0) at both.
void AverageNormals(Graph& graph, const std::vector<int>& nodes) {
  DataVector& normals = *graph.GetSurfaceLayers().FindLayer(DataVector::Normals);
  QORMathVector sum;
  for (const int node : nodes)
    if (const QORMathVector* const normal = normals.Get(0, GetSurfaceVertex(graph, node))) sum += *normal;
  for (const int node : nodes) normals.Set(0, GetSurfaceVertex(graph, node), sum.Normalized());
}

/// Makes edge bars of the face bars on which a wire bar lies, and takes that one away.
HRESULT AbsorbWireBar(Graph& graph, const EqualNodes& equal, int wire) {
  const int a = graph.Node0(wire), b = graph.Node1(wire);
  // A vertex passes on its cell first, as it ranks above an edge. A node that is still of type
  // `Face` after that becomes an edge node with the cell of the wire bar; nodes of edges and
  // vertices keep what they have.
  const auto takeOver = [&](int node, int from) {
    if (graph.GetNodeType(from) == Graph::Vertex && graph.GetNodeType(node) != Graph::Vertex)
      graph.UpdateVertexNode(node, graph.GetNodeCell(from));
    if (graph.GetNodeType(node) == Graph::Face) graph.UpdateEdgeNode(node, graph.GetBarCell(wire));
  };
  bool isAbsorbed = false;
  // Two nodes lie at the same place exactly if their first nodes agree, so bars are found even
  // where nodes were not merged. The search goes on after a hit, since both sides of an open seam
  // may lie under the wire.
  for (int x = equal.GetFirst(a); x; x = equal.GetNext(x))
    for (const int bar : BarsAt(graph, x)) {
      const int y = graph.GetMate(bar, x);
      if (graph.IsEdgeBar(bar) || equal.GetFirst(y) != equal.GetFirst(b)) continue;
      graph.UpdateEdgeBar(bar, graph.GetBarCell(wire));
      takeOver(x, a);
      takeOver(y, b);
      isAbsorbed = true;
    }
  // Without a face bar beneath it the wire bar stays. `S_FALSE` counts as success, so the caller
  // goes on with the next one.
  if (!isAbsorbed) return S_FALSE;
  HRESULT result = graph.RemoveBar(wire);
  // Only now that the bar is gone can its ends turn out to be unused.
  for (const int node : {a, b})
    if (graph.GetNbBars(node) == 0) result = FirstFailure(result, graph.RemoveNode(node));
  return result;
}

}  // namespace

// Each step builds on the one before: equal nodes and bars within faces are joined first, then
// edge bars divide the faces, and only then are borders stitched across faces. Turning comes after
// that, as it needs sheets that are closed. Steps that find nothing to do may return `S_FALSE`,
// which does not stop the run.
HRESULT GraphStitcher::Run(Graph& graph, bool flip, bool insideFaces, const MakeEdgeBarParameter& edgeBars,
                           bool notFullEdges, bool differentNormals) {
  _flip = flip;
  _insideFaces = insideFaces;
  _differentNormals = differentNormals;
  if (graph.GetNbFrames() != 1) return S_FALSE;
  QORSetOfInt stitched;
  HRESULT result = StitchFaceAndWireBars(graph);
  if (SUCCEEDED(result)) result = SplitFacesAtEdgeBars(graph, edgeBars, notFullEdges);
  if (SUCCEEDED(result)) result = StitchManifolds(graph, stitched);
  if (SUCCEEDED(result)) TurnOutwards(graph);
  if (SUCCEEDED(result)) result = MakeEdgeManifolds(graph);
  return SUCCEEDED(result) ? graph.DefragmentNode() : result;
}

// ---- within faces ----

HRESULT GraphStitcher::StitchFaceAndWireBars(Graph& graph) const {
  // Nodes go first, because bars count as twins only if they have the same two nodes.
  if (const HRESULT result = MergeEqualNodes(graph); FAILED(result)) return result;
  QORSetOfInt boundary;
  std::vector<int> wires;
  for (const int bar : Bars(graph))
    if (graph.IsWireBar(bar))
      wires.push_back(bar);
    else if (graph.IsBoundaryBar(bar))
      boundary.Insert(bar);
  if (const HRESULT result = MergeBarPairs(graph, boundary); FAILED(result)) return result;
  if (wires.empty()) return S_FALSE;
  // Listed afresh, since the merges above have removed nodes.
  const EqualNodes equal(graph);
  for (const int wire : wires)
    if (const HRESULT result = AbsorbWireBar(graph, equal, wire); FAILED(result)) return result;
  return S_FALSE;
}

// Joins only nodes inside the same face whose surface data agree. With `_differentNormals`,
// normals may differ, but such nodes are set aside until all others are done: their normals have
// to be averaged while every one of them still exists.
HRESULT GraphStitcher::MergeEqualNodes(Graph& graph) const {
  const EqualNodes equal(graph);
  QORPolyBodyBarGraphCollapser collapser(graph, true, false);
  const auto agree = [&](int a, int b, int types) {
    return graph.GetSurfaceLayers().HaveEqualData(GetSurfaceVertex(graph, a), GetSurfaceVertex(graph, b),
                                                  types);
  };
  const int types =
      _differentNormals ? DataVector::Doubles | DataVector::TextureCoordinates : DataVector::AllTypes;
  Poly::Map<int, std::vector<int>> withOtherNormals;  // by the node that stays
  for (const int node : Nodes(graph)) {
    if (graph.GetNodeType(node) != Graph::Face) continue;
    const int kept = equal.FindEarlier(graph, node, [&](int other) {
      return graph.GetNodeType(other) == Graph::Face && graph.GetNodeCell(other) == graph.GetNodeCell(node) &&
             agree(other, node, types);
    });
    if (!kept) continue;
    if (!agree(kept, node, DataVector::Normals)) {
      withOtherNormals.Insert(kept, {kept});
      withOtherNormals.Find(kept)->push_back(node);
    } else if (const HRESULT result = MergeAndTidy(graph, collapser, kept, node); FAILED(result)) {
      return result;
    }
  }
  // If 7 and 9 differ from 3 in their normals, the list is 3, 7, 9: all get the mean, then 7 and 9
  // are merged into 3. A node with the same normal as 3 was merged before, and so adds no weight.
  for (unsigned i = 0; i < withOtherNormals.Size(); ++i) {
    const std::vector<int>& nodes = withOtherNormals.GetValue(i);
    AverageNormals(graph, nodes);
    for (std::size_t k = 1; k < nodes.size(); ++k)
      if (const HRESULT result = MergeAndTidy(graph, collapser, nodes[0], nodes[k]); FAILED(result))
        return result;
  }
  return S_OK;
}

/// Merges each of the bars with its twin, where there are exactly two. Triangles that face opposite ways
/// share no bar, unless one of them can be turned.
HRESULT GraphStitcher::MergeBarPairs(Graph& graph, const QORSetOfInt& bars) const {
  HRESULT result = S_FALSE;
  QORRawCollint twins;
  const auto hasOneTriangle = [&](int bar) { return graph.IsBoundaryBar(bar) && !graph.IsWireBar(bar); };
  /// The node from which the triangle of a bar lies on the left.
  const auto getStart = [&](int bar) {
    return graph.GetAdjacentFace(graph.Node0(bar), bar) ? graph.Node0(bar) : graph.Node1(bar);
  };
  const auto mergePairs = [&] {
    for (const int bar : bars) {
      // Of two twins that were both in the set, one may be gone through the merge of the other.
      if (!graph.IsBarValid(bar)) continue;
      graph.FindBars(graph.Node0(bar), graph.Node1(bar), twins);
      // `twins` counts from 1. With three or more bars between the nodes it is open which two
      // belong together, so none is merged.
      if (twins.Size() != 2 || !hasOneTriangle(twins[1]) || !hasOneTriangle(twins[2])) continue;
      // Triangles that face the same way run against each other along their common line. If one
      // has its bar from node 4 to 8 and the other from 8 to 4, the starts differ and they fit; if
      // both start at 4, one of them is upside down.
      const int start = getStart(twins[1]), end = getStart(twins[2]);
      if (start != end) result = graph.MergeBars(start, twins[1], end, twins[2]);
      if (FAILED(result)) return;
    }
  };
  mergePairs();
  // Turning sheets reverses the starts of their bars, so pairs that were refused in the first pass
  // may fit in a second one.
  if (SUCCEEDED(result) && _flip && !bars.IsEmpty() && BalanceSheets(graph, _tolerance)) mergePairs();
  return result;
}

// ---- edges ----

HRESULT GraphStitcher::MakeEdgeBars(Graph& graph, const MakeEdgeBarParameter& parameter, QORSetOfInt& bars) {
  // A negative angle switches the test by angle off.
  if (parameter.angle < 0 && !parameter.mergedNodeBars) return S_FALSE;
  for (const int bar : Bars(graph)) {
    if (graph.IsEdgeBar(bar)) continue;
    const int a = graph.Node0(bar), b = graph.Node1(bar);
    const bool isStitched = graph.IsMergedBar(bar) && graph.IsMergedNode(a) && graph.IsMergedNode(b);
    // One reason is enough: the bar and both its nodes came from merging, or the surface bends
    // there by at least the given angle. With a limit of 0.5, a bar at 0.7 becomes an edge bar and
    // one at 0.3 does not.
    if (!(parameter.mergedNodeBars && isStitched) &&
        !(parameter.angle >= 0 && GetDihedralAngle(graph, bar) >= parameter.angle))
      continue;
    graph.UpdateEdgeBar(bar, 0);
    // Only bars made here are listed, so `RemoveInnerEdgeBars` cannot undo edges that were there
    // before.
    bars.Insert(bar);
    for (const int node : {a, b})
      if (graph.GetNodeType(node) == Graph::Face) graph.UpdateEdgeNode(node, 0);
  }
  return S_OK;
}

HRESULT GraphStitcher::RemoveInnerEdgeBars(Graph& graph, const QORSetOfInt& bars) {
  for (const int bar : bars) {
    // An edge bar with the same face on both sides separates nothing. The test for 0 spares bars
    // that have no triangle on one side.
    const int face = graph.GetAdjacentFace(graph.Node0(bar), bar);
    if (face && face == graph.GetAdjacentFace(graph.Node1(bar), bar)) graph.UpdateFaceBar(bar, face, false);
  }
  return S_OK;
}

HRESULT GraphStitcher::MakeFaceManifolds(Graph& graph) {
  return QORPolyBodyBarGraphManifolds::GroupFacetsIntoFaceSets(graph);
}

void GraphStitcher::TurnOutwards(Graph& graph) const {
  if (!_flip) return;
  struct Facet {
    int sheet;
    std::array<QORMathPoint, 3> corners;
  };
  std::vector<Facet> facets;
  // Triangles that share a bar fall into one sheet, so a shell is one sheet only after its seams
  // have been stitched.
  const Poly::DisjointSets sheets = GroupBarsBySheet(graph);
  graph.ForEachTriangle([&](const Graph::Triangle& triangle) {
    const auto& [a, b, c] = triangle.nodes;
    facets.push_back(
        {sheets.Find(triangle.bars[0]), {graph.GetPosition(a), graph.GetPosition(b), graph.GetPosition(c)}});
  });
  // The volume of a closed sheet does not depend on this point, but one close to the graph keeps
  // the products small and their rounding low.
  const QORMathPoint origin = graph.GetBoundingBox().GetLow();
  std::vector<double> volumes(sheets.Size());
  for (const auto& [sheet, corners] : facets) {
    const auto& [a, b, c] = corners;
    // This is six times the signed volume of the tetrahedron over the triangle. Seen from the
    // origin, corners (1, 0, 0), (0, 1, 0), (0, 0, 1) add 1; with two of them swapped they add -1.
    volumes[sheet] += (a - origin) * ((b - origin) ^ (c - origin));
  }
  // A shell that looks inwards has such a sheet. Most bodies have none, and this is quickly seen.
  if (std::ranges::none_of(volumes, [](double volume) { return volume < 0; })) return;

  // Where solids touch, triangles that follow each other are taken for one solid.
  std::ranges::stable_sort(facets, {}, &Facet::sheet);
  std::vector<std::array<QORMathPoint, 3>> triangles;
  for (const Facet& facet : facets) triangles.push_back(facet.corners);
  const std::vector<char> isTurned = Poly::FindTurnedTriangles(triangles, /*doubtsOpen=*/true);
  // Their common wall may count as a flat shell of its own, which is never inside out.
  std::vector<char> isSheetTurned(sheets.Size());
  // One turned triangle turns its whole sheet, as neighbours across a shared bar must keep facing
  // the same way.
  for (std::size_t i = 0; i < facets.size(); ++i) isSheetTurned[facets[i].sheet] |= isTurned[i];
  QORSetOfInt bars;
  for (const int bar : Bars(graph))
    if (isSheetTurned[sheets.Find(bar)]) bars.Insert(bar);
  if (!bars.IsEmpty()) graph.ReverseSheet(bars);
}

HRESULT GraphStitcher::MakeEdgeManifolds(Graph& graph) {
  return QORPolyBodyBarGraphManifolds::GroupBarsIntoEdgeSets(graph);
}

HRESULT GraphStitcher::SplitFacesAtEdgeBars(Graph& graph, const MakeEdgeBarParameter& parameter,
                                            bool notFullEdges) {
  QORSetOfInt made;
  HRESULT result = MakeEdgeBars(graph, parameter, made);
  if (SUCCEEDED(result)) result = MakeFaceManifolds(graph);
  // Has to follow the grouping into faces, which decides whether a bar has two different faces
  // beside it.
  if (SUCCEEDED(result) && notFullEdges) RemoveInnerEdgeBars(graph, made);
  return result;
}

// ---- between faces ----

HRESULT GraphStitcher::StitchManifolds(Graph& graph, QORSetOfInt& bars) const {
  const EqualNodes equal(graph);
  QORPolyBodyBarGraphCollapser collapser(graph, true, false);
  const auto shareFace = [&](int a, int b) {
    Poly::SmallVector<int, 16> faces;
    // The list may hold 0 for sides without a triangle, hence the test of `face` below: two open
    // sides are no common face.
    for (const int bar : BarsAt(graph, a)) faces.push_back(graph.GetAdjacentFace(a, bar));
    for (const int bar : BarsAt(graph, b))
      if (const int face = graph.GetAdjacentFace(b, bar); face && faces.Contains(face)) return true;
    return false;
  };
  for (const int node : Nodes(graph)) {
    if (!graph.IsBoundaryNode(node)) continue;
    // Unless `_insideFaces` is set, nodes with a common face stay apart, so that a face is not
    // stitched to itself.
    const int kept = equal.FindEarlier(graph, node, [&](int other) {
      return graph.IsBoundaryNode(other) && (_insideFaces || !shareFace(other, node));
    });
    if (!kept) continue;
    // Collected before the collapse, while the bars can still be found at this node. One bar of a
    // pair is enough, since `MergeBarPairs` looks up its twin by the nodes.
    for (const int bar : BarsAt(graph, node))
      if (graph.IsBoundaryBar(bar)) bars.Insert(bar);
    if (const HRESULT result = collapser.Collapse(kept, node); FAILED(result)) return result;
  }
  return MergeBarPairs(graph, bars);
}
