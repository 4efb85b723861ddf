/*
 * Decides whether a bar may collapse, which end survives and where it goes. The cells that hold
 * the two ends, with the locks set by the filters, give a first choice of survivor and ratio. The
 * computer turns the ratio into a point, and the filters then judge the whole position. When a
 * ratio of 0.5 is refused, the first end and then the second are tried.
 */
#include "QORPolyBodyBarCollapseFilterSet.h"

#include "MeshPositions.h"
#include "QORPolyCellQueries.h"

using FilterSet = QORPolyBodyBarCollapseFilterSet;

namespace {

/// An end of a bar, in the lowest cell that has it.
struct End {
  QORPolyCell* cell = nullptr;
  int number = 0;
  bool isLocked = false;
};

bool AreNeighbors(const QORIPolyCurve& curve, int a, int b) {
  return curve.GetNextVertex(a) == b || curve.GetPreviousVertex(a) == b;
}

/// Whether the vertex on an edge is the next one to a body vertex at an end of that edge.
bool IsNextTo(const End& onEdge, const End& corner) {
  const QORPolyEdge* const edge = onEdge.cell->CastToEdge();
  if (!edge) return false;
  const QORIPolyCurve& curve = *Poly::GetCurve(edge);
  if (edge->GetStartVertex() == corner.cell)
    return AreNeighbors(curve, curve.GetFirstVertex(), onEdge.number);
  return edge->GetEndVertex() == corner.cell && AreNeighbors(curve, curve.GetLastVertex(), onEdge.number);
}

}  // namespace

bool FilterSet::IsAFuturCandidate(const Bar_Data& bar) const {
  return members.All([&](Filter& filter) { return filter.IsAFuturCandidate(bar); });
}

bool FilterSet::ComputeCollapsePosition(const Bar_Data& bar, bool& keepFirst, double& ratio) const {
  keepFirst = true;
  QORPolyFace* face;
  End first, second;
  if (FAILED(bar.GetFirstFaceInformation(face, first.number, second.number))) return false;
  const auto places = face->GetSurfaceVertexCellLayer();
  for (End* const end : {&first, &second}) {
    // The number goes in as the face's and comes out as the one within the cell, which the locks
    // and curves need.
    if (FAILED(places->GetCell(end->number, end->cell, end->number))) return false;
    end->isLocked =
        members.Any([end](Filter& filter) { return filter.IsVertexLock(end->number, *end->cell); });
  }
  if (first.isLocked && second.isLocked) return false;

  const auto keep = [&](bool theFirst) {
    keepFirst = theFirst;
    ratio = theFirst ? 0 : 1;
  };
  const int ofFirst = first.cell->GetDimension(), ofSecond = second.cell->GetDimension();
  switch (ofFirst + ofSecond) {
    case 0:  // two body vertices
      return false;
    case 1:  // a body vertex and a vertex on an edge
      keep(first.isLocked);
      // A locked vertex on the edge cannot give way: if it is the first, the body vertex is passed
      // as `onEdge`, has no edge to cast to, and the bar is refused.
      return ofFirst == 1 && !first.isLocked ? IsNextTo(first, second) : IsNextTo(second, first);
    case 3:  // a vertex inside the face goes to the one on an edge
      keep(ofFirst < ofSecond);
      return !(keepFirst ? second : first).isLocked;
    // The sum is 2 for two vertices on edges (1 + 1) or a body vertex and one inside the face (0 +
    // 2), and 4 for two inside the face.
    default:
      keep(!second.isLocked);
      if (!first.isLocked && !second.isLocked) ratio = 0.5;
      // Two vertices on edges must be neighbors on the same edge, or the collapse would pull
      // separate parts of the boundary together.
      return ofFirst != 1 ||
             (first.cell == second.cell &&
              AreNeighbors(*Poly::GetCurve(first.cell->CastToEdge()), first.number, second.number));
  }
}

HRESULT FilterSet::ComputeCollapsePoint(const Bar_Data& bar, double ratio, QORMathPoint& point) const {
  QORPolyFace* face;
  int first, second;
  if (FAILED(bar.GetFirstFaceInformation(face, first, second)) || !face->GetMesh()) return E_FAIL;
  return _computer->CalculatePoint(bar, ratio, *face, BarOps::MeshPositions(*face->GetMesh()), point);
}

bool FilterSet::IsAccepted(const Bar_Data& bar, BarOps::CollapsePosition& position) const {
  // The point comes first because a filter may read what the computer left behind, as
  // QORPolyBodyBarCollapseQMFilter does through GetLastCost.
  return SUCCEEDED(ComputeCollapsePoint(bar, position.ratio, position.point)) &&
         members.All([&](Filter& filter) {
           return filter.IsEligibleBarToCollapse(bar, position.keepFirst, position.ratio, position.point);
         });
}

bool FilterSet::IsCollapseEligible(const Bar_Data& bar, BarOps::CollapsePosition& position) const {
  if (!ComputeCollapsePosition(bar, position.keepFirst, position.ratio)) return false;
  if (IsAccepted(bar, position)) return true;
  // Any other ratio already stands for the one end that the cells and locks allow, so nothing else
  // is left to try.
  if (position.ratio != 0.5) return false;
  for (const bool keepFirst : {true, false}) {
    position.keepFirst = keepFirst;
    position.ratio = keepFirst ? 0 : 1;
    if (IsAccepted(bar, position)) return true;
  }
  return false;
}
