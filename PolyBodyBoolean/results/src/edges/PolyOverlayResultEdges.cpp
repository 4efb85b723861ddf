// The second half of VertexAndEdgeBuilder: from the graph of bars to edges.
//
// A chain grows from one bar in both directions as long as the same faces of the result lie around it and it
// stays on the same cells of the operands. The cells may change in one case: where all triangles around the
// chain belong to an operand, or coincide with triangles of it, the chain is an edge of that operand, and
// only that operand's cells count.
#include <algorithm>

#include "PolyOverlayCoTipIterator.h"
#include "PolyOverlayContactClusters.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlayResultServices.h"
#include "PolyOverlayVertexAndEdgeBuilder.h"
#include "QORMathOBB.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyLine.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVertex.h"

namespace PolyOverlay {

namespace {

using OperandIndices = Poly::SmallVector<int, 4>;

template <class Item, std::size_t Count, class Test>
void KeepIf(Poly::SmallVector<Item, Count>& items, const Test& test) {
  const Item* const end =
      std::remove_if(items.begin(), items.end(), [&](const Item& item) { return !test(item); });
  while (items.end() != end) items.pop_back();
}

void Intersect(OperandIndices& operands, const OperandIndices& others) {
  KeepIf(operands, [&](int operand) { return others.Contains(operand); });
}

/// Returns the operand of a triangle and those of the triangles that coincide with it.
OperandIndices GetClusterOperand(const OrientedTriangle& triangle) {
  OperandIndices operands;
  operands.push_back(triangle.face->operand->index);
  if (const QORPolyOverlayTriangle* record = triangle.GetTriangle())
    for (const QORPolyCopatch* side : record->Patches())
      operands.AppendIfNew(side->GetMate()->support->cell->operand->index);
  return operands;
}

/// What lies around a tip or a bar.
struct Surroundings {
  ResultFaces faces;
  OperandIndices operands;  ///< those that have all triangles of the result there
};

Surroundings GetNewFaces(const ResultAssembly& assembly, std::span<const OrientedTriangle> triangles) {
  Surroundings around;
  for (const OrientedTriangle& triangle : triangles) {
    QORPolyFace* const face = ResultAssembly::GetResultFace(triangle);
    if (!face || !assembly.IsKept(triangle.face)) continue;
    if (around.faces.IsEmpty())
      around.operands = GetClusterOperand(triangle);
    else if (!around.operands.empty())
      Intersect(around.operands, GetClusterOperand(triangle));
    around.faces.Insert(face);
  }
  return around;
}

OriginCells GetBarCells(const QORPolyBodyOverlay& overlay, const Bar& key) {
  OriginCells cells;
  QORPolyOverlayCell* const cell = overlay.GetCell(key.cellId);
  cells.Insert(cell);
  if (const QORPolyOverlayBar* bar = cell->GetBar(key.vertex[0], key.vertex[1]))
    CollectContactCells(bar, cells);
  return cells;
}

/// Returns true if the vertex cell is that of the tip or of one that coincides with it.
bool IsAt(const QORPolyBodyOverlay& overlay, const QORPolyOverlayVertex* vertex, const Tip& tip) {
  return vertex &&
         (vertex->id == tip.cellId || (vertex->tip && AreTipsCoincident(vertex->tip, FindTip(overlay, tip))));
}

/// Bars in a row. Bar i runs from tip i to tip i + 1, and so do its uses.
struct Chain {
  std::vector<Tip> tips;
  std::vector<Bar> bars;
  std::vector<BarUses> uses;

  void Reverse() {
    std::reverse(tips.begin(), tips.end());
    std::reverse(bars.begin(), bars.end());
    std::reverse(uses.begin(), uses.end());
    for (BarUses& ofBar : uses)
      for (BarUse& use : ofBar) use.Reverse();
  }
  /// Makes a closed chain start at that tip.
  void Rotate(std::size_t start) {
    tips.pop_back();
    std::rotate(tips.begin(), tips.begin() + start, tips.end());
    tips.push_back(tips.front());
    std::rotate(bars.begin(), bars.begin() + start, bars.end());
    std::rotate(uses.begin(), uses.begin() + start, uses.end());
  }
};

}  // namespace

/// Grows one chain after the other, and makes its edges.
class VertexAndEdgeBuilder::ChainBuilder {
 public:
  explicit ChainBuilder(VertexAndEdgeBuilder& builder)
      : _builder(builder), _assembly(builder._assembly), _overlay(builder._assembly.overlay) {}

  HRESULT BuildFrom(GraphBar& seed) {
    _chain.tips.assign(1, seed.ends[1]);
    _chain.bars.clear();
    _chain.uses.clear();
    _isStopped = false;
    _keepsCells = true;
    _seedCells = GetBarCells(_overlay, seed.key);
    const EdgeOrbit orbit = GetOrbit(seed, seed.ends[1]);
    _around = GetSurroundings(orbit, _seedCells);
    Append(seed, orbit);

    Grow(seed);
    _chain.Reverse();
    Grow(seed);
    return _chain.tips.front() == _chain.tips.back() ? BuildLoop() : BuildEdge(0, _chain.bars.size());
  }

 private:
  // ---- growing ----

  EdgeOrbit GetOrbit(const GraphBar& bar, const Tip& from) const {
    const int first = bar.ends[0] == from ? 0 : 1;
    return EdgeOrbit(_overlay.GetCell(bar.key.cellId), bar.key.vertex[first], bar.key.vertex[1 - first]);
  }

  /// An operand counts for a bar only if the bar lies on an edge of one of those that have all its triangles.
  Surroundings GetSurroundings(const EdgeOrbit& orbit, const OriginCells& cells) const {
    Surroundings around = GetNewFaces(_assembly, orbit);
    const auto isTheirEdge = [&](const QORPolyOverlayCell* cell) {
      return cell->GetDimension() != 2 && around.operands.Contains(cell->operand->index);
    };
    if (std::none_of(cells.begin(), cells.end(), isTheirEdge)) around.operands.clear();
    return around;
  }

  void Append(GraphBar& bar, const EdgeOrbit& orbit) {
    bar.isUsed = true;
    _chain.tips.push_back(bar.ends[bar.ends[0] == _chain.tips.back()]);
    _chain.bars.push_back(bar.key);
    _assembly.AppendBarUses(orbit, _chain.uses.emplace_back());
  }

  /// Appends bars to the chain, whose last bar is `last`, as long as it can go on.
  void Grow(const GraphBar& last) {
    for (const GraphBar* current = &last;;) {
      const Tip tip = _chain.tips.back();
      const TipBars& bars = *_builder._barsOfTip.Find(tip);
      if (bars.count != 2 || !CanChainThroughTip(tip) ||
          !Matches(GetNewFaces(_assembly, CoTipIterator(_overlay, tip))))
        break;

      GraphBar* const first = &_builder._bars[bars.firstTwo[0]];
      GraphBar* const next = first == current ? &_builder._bars[bars.firstTwo[1]] : first;
      if (next->isUsed) return;
      const EdgeOrbit orbit = GetOrbit(*next, tip);
      const OriginCells cells = GetBarCells(_overlay, next->key);
      if (!Matches(GetSurroundings(orbit, cells)) || !AllowsCells(cells)) break;
      Append(*next, orbit);
      current = next;
    }
    _isStopped = true;
  }

  /// Returns true if the faces are those of the chain, whose operands are then narrowed down.
  bool Matches(const Surroundings& around) {
    if (!HaveSameMembers(around.faces, _around.faces)) return false;
    Intersect(_around.operands, around.operands);
    return true;
  }

  bool AllowsCells(const OriginCells& cells) {
    const bool areSame = HaveSameMembers(cells, _seedCells);
    _keepsCells = _keepsCells && areSame;
    if (_keepsCells || _around.operands.empty()) return areSame;

    const auto hasChanged = [](const OriginCells& some, const OriginCells& others, int operand) {
      return std::any_of(some.begin(), some.end(), [&](QORPolyOverlayCell* cell) {
        return cell->operand->index == operand && !others.Contains(cell);
      });
    };
    KeepIf(_around.operands, [&](int operand) {
      return !hasChanged(cells, _seedCells, operand) && !hasChanged(_seedCells, cells, operand);
    });
    return !_around.operands.empty();
  }

  bool CanChainThroughTip(const Tip& key) const {
    if (_builder._vertices.Contains(key)) return false;
    const QORPolyOverlayCell* const cell = _overlay.GetCell(key.cellId);
    const QORPolyOverlayTip* const tip = cell->GetTip(key.vertex);
    if (!tip || !tip->points) return cell->GetDimension() != 0;

    const auto endsChains = [&](const QORPolyOverlayCell* member) {
      if (member->GetDimension() == 0) return _builder._strictContinuation || member->operand->index == 0;
      return _builder._strictContinuation && member != cell && LeavesBorderOfSkin(member, key);
    };
    if (endsChains(cell)) return false;
    for (const QORPolyCopoint* side : tip->Points())
      if (endsChains(side->GetMate()->support->cell)) return false;
    return true;
  }

  /// Returns true if the cell is an edge of a surface, and the first bar at the tip touches other cells than
  /// that.
  bool LeavesBorderOfSkin(const QORPolyOverlayCell* cell, const Tip& tip) const {
    constexpr unsigned facesAndSolids = QORPolyOverlayOperand::FreeFaces | QORPolyOverlayOperand::Solids;
    if (cell->GetDimension() != 1 ||
        (cell->operand->dimensions & facesAndSolids) != QORPolyOverlayOperand::FreeFaces)
      return false;
    const Bar& first = _builder._bars[_builder._barsOfTip.Find(tip)->firstTwo[0]].key;
    if (const QORPolyOverlayBar* bar = FindBar(_overlay, first))
      for (const QORPolyCosegment* side : bar->Segments())
        if (side->GetMate()->support->cell != cell) return true;
    return false;
  }

  // ---- closed chains ----

  /// A loop becomes two edges.
  HRESULT BuildLoop() {
    const std::size_t nbBars = _chain.bars.size();
    std::size_t cut = (nbBars + 1) / 2;
    if (_overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::EdgeLoopCutStabilization)) {
      const auto [start, farthest] = FindExtremeTips();
      _chain.Rotate(start);
      if (farthest != start) cut = (farthest + nbBars - start) % nbBars;
    }
    const HRESULT code = BuildEdge(0, cut);
    return FAILED(code) ? code : BuildEdge(cut, nbBars);
  }

  /// Returns the two tips of a loop that lie farthest apart along its main axis, so that the cuts do not
  /// depend on where the walk began. A tip that stops chains stays the first of them.
  std::pair<std::size_t, std::size_t> FindExtremeTips() const {
    std::vector<QORMathPoint> positions;
    for (std::size_t i = 0; i < _chain.bars.size(); ++i)
      positions.push_back(GetTipHandlePosition(_overlay, _chain.tips[i]));
    const QORMathVector axis = QORMathOBB(positions).GetDirection(0);
    std::vector<double> heights;
    for (const QORMathPoint& position : positions) {
      const double height = (position - positions.front()) * axis;
      heights.push_back(_isStopped ? std::abs(height) : height);
    }
    return {std::min_element(heights.begin(), heights.end()) - heights.begin(),
            std::max_element(heights.begin(), heights.end()) - heights.begin()};
  }

  // ---- edges ----

  /// Makes the edge of the chain between two of its tips.
  HRESULT BuildEdge(std::size_t first, std::size_t last) {
    const std::span<const Tip> tips = std::span(_chain.tips).subspan(first, last - first + 1);
    const std::span<const Bar> bars = std::span(_chain.bars).subspan(first, last - first);
    QORPolyVertex *start = nullptr, *end = nullptr;
    HRESULT code = _builder.GetOrMakeVertex(tips.front(), start, false);
    if (SUCCEEDED(code)) code = _builder.GetOrMakeVertex(tips.back(), end, false);
    if (FAILED(code)) return code;

    OriginCells origins;
    const EdgeCells common = GetCommonEdgeCells(bars, origins);
    const std::vector<QORMathVector> tangents =
        common.empty() ? std::vector<QORMathVector>() : GetTangents(common[0], tips);
    QORPolyEdge* edge = nullptr;
    code = _assembly.MakeFaceEdge(std::span(_chain.uses).subspan(first, last - first), start, end, tangents,
                                  edge);
    if (FAILED(code)) return code;
    if (!edge) {
      edge = MakeCurveEdge(tips, start, end, tangents);
      if (!edge) return E_FAIL;
      if (_builder._observer) _builder._observer->ReactToNewIndepEdge(bars, edge);
    }

    if (!_assembly.observer) return S_OK;
    _assembly.ReportEdge(edge, origins);
    for (const QORPolyOverlayEdge* cell : common)
      if (const int orientation = GetOrientationOfCopy(cell, tips))
        _assembly.ReportUneditedEdge(edge, cell, orientation);
    return S_OK;
  }

  using EdgeCells = Poly::SmallVector<QORPolyOverlayEdge*, 2>;

  /// Returns the edges on which all the bars lie, by id. `origins` gets all cells on which one of them lies.
  EdgeCells GetCommonEdgeCells(std::span<const Bar> bars, OriginCells& origins) const {
    EdgeCells common;
    for (QORPolyOverlayCell* cell : GetBarCells(_overlay, bars.front())) {
      origins.Insert(cell);
      if (QORPolyOverlayEdge* const edge = cell->AsEdge()) common.push_back(edge);
    }
    for (std::size_t i = 1; i < bars.size() && !_keepsCells; ++i) {
      const OriginCells cells = GetBarCells(_overlay, bars[i]);
      for (QORPolyOverlayCell* cell : cells) origins.Insert(cell);
      KeepIf(common, [&](QORPolyOverlayEdge* edge) { return cells.Contains(edge); });
    }
    std::sort(common.begin(), common.end(), [](const auto* a, const auto* b) { return a->id < b->id; });
    return common;
  }

  /// Returns the tangents of an operand's edge at the tips, turned in the direction of the chain; none when
  /// its curve has none.
  std::vector<QORMathVector> GetTangents(QORPolyOverlayEdge* edge, std::span<const Tip> tips) const {
    const auto layer = edge->curve->GetVertexTangentLayer();
    if (!layer) return {};
    std::vector<QORMathVector> tangents(tips.size());
    for (std::size_t i = 0; i < tips.size(); ++i) {
      layer->Get(FindCurveVertex(edge, tips[i]), tangents[i]);
      const std::size_t from = i == 0 ? 0 : i - 1;
      if (tangents[i] *
              (GetTipHandlePosition(_overlay, tips[from + 1]) - GetTipHandlePosition(_overlay, tips[from])) <
          0)
        tangents[i] = -tangents[i];
    }
    return tangents;
  }

  int FindCurveVertex(const QORPolyOverlayEdge* edge, const Tip& key) const {
    const QORPolyOverlayCell* const cell = _overlay.GetCell(key.cellId);
    QORPolyOverlayTip* const tip = cell->GetTip(key.vertex);
    if (!tip) return edge->GetVertexIndex(cell, key.vertex);
    for (const QORPolyOverlayTip* member : TipClusterIterator(tip))
      if (member->cell->operand == edge->operand)
        if (const int vertex = edge->GetVertexIndexOfElement(member)) return vertex;
    return 0;
  }

  QORPolyEdge* MakeCurveEdge(std::span<const Tip> tips, QORPolyVertex* start, QORPolyVertex* end,
                             std::span<const QORMathVector> tangents) const {
    const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
    const auto layer = tangents.empty() ? nullptr : line->AddVertexTangentLayer();
    for (std::size_t i = 0; i < tips.size(); ++i) {
      if (FAILED(line->AppendVertex(GetTipHandlePosition(_overlay, tips[i])))) return nullptr;
      if (layer) layer->Set(line->GetLastVertex(), tangents[i]);
    }
    return _assembly.body->MakeEdge(line.get(), start, end);
  }

  /// Returns +1 or -1 when the tips are just the points of an edge that the overlay has left as it was, else
  /// 0.
  int GetOrientationOfCopy(const QORPolyOverlayEdge* edge, std::span<const Tip> tips) const {
    if (!_assembly.IsUnedited(edge)) return 0;
    const QORPolyOverlayVertex *const start = edge->GetStartVertexCell(), *const end =
                                                                              edge->GetEndVertexCell();
    const int orientation = IsAt(_overlay, start, tips.front()) && IsAt(_overlay, end, tips.back())   ? 1
                            : IsAt(_overlay, start, tips.back()) && IsAt(_overlay, end, tips.front()) ? -1
                                                                                                      : 0;
    return orientation && edge->curve->GetNbVertices() == std::ssize(tips) ? orientation : 0;
  }

  VertexAndEdgeBuilder& _builder;
  ResultAssembly& _assembly;
  const QORPolyBodyOverlay& _overlay;

  Chain _chain;
  Surroundings _around;     ///< of the whole chain
  OriginCells _seedCells;   ///< of the bar from which the chain has grown
  bool _keepsCells = true;  ///< no bar with other cells has been met
  bool _isStopped = false;  ///< the chain has ended somewhere for another reason than that it is closed
};

HRESULT VertexAndEdgeBuilder::BuildEdges() {
  ChainBuilder chains(*this);
  for (GraphBar& bar : _bars)
    if (!bar.isUsed)
      if (const HRESULT code = chains.BuildFrom(bar); FAILED(code)) return code;
  return S_OK;
}

}  // namespace PolyOverlay
