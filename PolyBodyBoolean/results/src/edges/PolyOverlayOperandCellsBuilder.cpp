/*
 * Makes the vertices and edges of the result that stem from the operands. Vertices come first,
 * because edges are cut at them and look them up through the faces' vertex cell layers. What no
 * contact touches is copied from the operand's cells, while bars with contacts are joined into
 * chains by ContactEdges, which makes an edge of each. When an operand is merely rebuilt, the
 * contact steps are skipped and the operand steps take everything.
 */
#include "PolyOverlayOperandCellsBuilder.h"

#include <algorithm>

#include "PolyOverlayCoTipIterator.h"
#include "PolyOverlayContactClusters.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayEdgeTangentComputer.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayMarks.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlayResultServices.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayClusterBarConcatenator.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVertex.h"

namespace PolyOverlay {

namespace {

/// Returns true if faces of the result meet or end along the bar.
bool IsEdgeBar(QORPolyOverlayBar* bar) {
  ResultFaces faces;
  // A bar inside a single face has that face on both sides, so it yields neither a count of 1 nor
  // two different faces.
  return GetResultFacesAroundBar(bar, faces) == 1 || faces.Size() > 1;
}

/// The cells and the result faces at a tip or along a bar. An edge goes on as long as they stay the same.
struct Setting {
  Setting() = default;
  explicit Setting(QORPolyOverlayElement* element) {
    CollectContactCells(element, cells);
    if (element->IsTip())
      GetResultFacesAroundTip(element->AsTip(), faces);
    else
      GetResultFacesAroundBar(element->AsBar(), faces);
  }
  // The order of the members does not matter, since they are gathered in whatever order the walk
  // around the element finds them.
  bool operator==(const Setting& other) const {
    return HaveSameMembers(cells, other.cells) && HaveSameMembers(faces, other.faces);
  }

  OriginCells cells;
  ResultFaces faces;
};

/// Returns the vertex of the result at one end of a bar, or null.
QORPolyVertex* FindVertex(const BarUses& uses, int end) {
  for (const BarUse& use : uses) {
    QORPolyCell* cell = nullptr;
    int number = 0;
    // The layer may also hold a cell that is no vertex, in which case the search goes on with the
    // next use.
    use.face->GetSurfaceVertexCellLayer()->GetCell(use.vertex[end], cell, number);
    if (cell && cell->CastToVertex()) return cell->CastToVertex();
  }
  return nullptr;
}

}  // namespace

HRESULT OperandCellsBuilder::Run() {
  const QORPolyBodyOverlay& overlay = _assembly.overlay;
  HRESULT code = S_OK;
  for (const int index : _assembly.keptOperands)
    if (SUCCEEDED(code)) code = BuildOperandVertices(*overlay.GetOperand(index));
  if (SUCCEEDED(code) && !_assembly.rebuildsOperand) code = BuildOverlayVertices();
  for (const int index : _assembly.keptOperands)
    for (QORPolyOverlayEdge* edge : overlay.GetOperand(index)->edges)
      if (SUCCEEDED(code)) code = BuildOperandEdge(edge);
  if (SUCCEEDED(code) && !_assembly.rebuildsOperand) code = BuildOverlayEdges();
  // The steps may return S_FALSE when there was nothing to do, which callers need not see.
  return FAILED(code) ? code : S_OK;
}

// ---- vertices ----

HRESULT OperandCellsBuilder::BuildOperandVertices(const QORPolyOverlayOperand& operand) {
  for (QORPolyOverlayVertex* cell : operand.vertices) {
    // A vertex that something touches is made together with all that lies there.
    if (!_assembly.rebuildsOperand && cell->tip && cell->tip->points) continue;
    QORPolyVertex* vertex = nullptr;
    const HRESULT code = _assembly.GetOrMakeFaceVertex(TipTriangleIterator(cell, 0), vertex);
    if (FAILED(code)) return code;
    OriginCells origins;
    origins.Insert(cell);
    // S_FALSE counts as success but leaves nothing to report.
    if (code == S_OK) _assembly.ReportVertex(vertex, origins);
  }
  return S_OK;
}

HRESULT OperandCellsBuilder::BuildOverlayVertices() {
  Marks visited;
  for (QORPolyOverlayTip* tip : _assembly.overlay.Tips()) {
    // Coincident tips share one vertex, so the whole cluster is marked with its first kept tip.
    // Tips of operands that are not kept do not start a cluster.
    if (!_assembly.IsKept(tip->cell) || visited.Has(tip)) continue;
    MarkTipCluster(tip, visited);
    if (const HRESULT code = BuildOverlayVertex(tip); FAILED(code)) return code;
  }
  return S_OK;
}

HRESULT OperandCellsBuilder::BuildOverlayVertex(QORPolyOverlayTip* tip) {
  const Setting atTip(tip);
  if (atTip.faces.IsEmpty()) return S_FALSE;
  int nbEdgeBars = 0;
  bool differs = false;
  // The bar of a wire that lies there has no faces around it.
  const auto isKept = [this](QORPolyOverlayElement* element) { return _assembly.IsKept(element->cell); };
  for (QORPolyOverlayBar* bar : ConnectedElementIterator(tip, isKept)) {
    if (!IsEdgeBar(bar)) continue;
    ++nbEdgeBars;
    differs = differs || Setting(bar) != atTip;
  }
  // No vertex is needed where an edge just passes through, or inside one cell and one face. If the
  // tip and both its edge bars lie on cells {F, G} with the same faces, the edge goes on. If one
  // bar lies on {F, G} but the tip on {E, G}, the settings differ and a vertex is made.
  if (!differs && (nbEdgeBars == 2 || (atTip.cells.Size() < 2 && atTip.faces.Size() < 2))) return S_FALSE;
  QORPolyVertex* vertex = nullptr;
  return BuildPolyVertex(tip, nbEdgeBars == 0, vertex);
}

HRESULT OperandCellsBuilder::BuildPolyVertex(QORPolyOverlayTip* tip, bool withoutEdgeBar,
                                             QORPolyVertex*& vertex) {
  const Setting atTip(tip);
  const bool isOperandVertex = std::any_of(atTip.cells.begin(), atTip.cells.end(),
                                           [](const auto* cell) { return cell->GetDimension() == 0; });
  // A tip without edge bars still needs its vertex if several faces meet there or an operand has a
  // vertex there. ContactEdges passes false for withoutEdgeBar, so the ends of its edges count as
  // needed.
  const bool isNeeded = !withoutEdgeBar || atTip.faces.Size() > 1 || isOperandVertex;
  const HRESULT code = _assembly.GetOrMakeFaceVertex(CoTipIterator(tip), vertex, isNeeded);
  if (code == S_OK) _assembly.ReportVertex(vertex, atTip.cells);
  return code;
}

// ---- the edges of the operands ----

/// The edge is cut wherever the result has a vertex on it. Its bars with contacts are left to
/// `BuildOverlayEdges`.
HRESULT OperandCellsBuilder::BuildOperandEdge(QORPolyOverlayEdge* edge) {
  if (!edge->curve) return S_FALSE;
  std::vector<int> rows;  // the curve vertices of the piece so far
  std::vector<BarUses> piece;
  const auto endPiece = [&] {
    const HRESULT code = piece.empty() ? S_OK : MakePiece(edge, rows, piece);
    rows.clear();
    piece.clear();
    return code;
  };

  for (const int a : QORPolyCurveVertexIterator(*edge->curve)) {
    int previous = 0, b = 0;
    edge->GetCurveNeighbours(a, previous, b);
    // Index 0 means that there is no next vertex, so the end of an open curve is reached.
    if (!b) break;
    // When the operand is rebuilt, contacts are ignored and the bar is handled like an untouched
    // one.
    const QORPolyOverlayBar* const bar = _assembly.rebuildsOperand ? nullptr : edge->GetBar(a, b);
    BarUses uses;
    if (!bar || !bar->segments) _assembly.AppendBarUses(EdgeTriangles(edge, a, b), uses);
    if (!uses.empty()) {
      // The first bar of a piece adds both its ends, so rows holds one entry more than piece.
      if (rows.empty()) rows.push_back(a);
      rows.push_back(b);
      piece.push_back(uses);
    }
    // A piece ends before a bar that has no uses, or at b if the result has a vertex there. With
    // curve vertices 1 to 5 and a result vertex at 3, the pieces have rows {1, 2, 3} and {3, 4,
    // 5}.
    if (uses.empty() || FindVertex(uses, 1))
      if (const HRESULT code = endPiece(); FAILED(code)) return code;
  }
  return endPiece();
}

HRESULT OperandCellsBuilder::MakePiece(QORPolyOverlayEdge* edge, std::span<const int> rows,
                                       std::span<const BarUses> uses) {
  // Only where the operand's edge has no vertex may the piece do without.
  QORPolyVertex *const start = FindVertex(uses.front(), 0), *const end = FindVertex(uses.back(), 1);
  if ((!start && edge->GetStartVertexCell()) || (!end && edge->GetEndVertexCell())) return E_FAIL;

  std::vector<QORMathVector> tangents;
  // There is one tangent for each row, in the direction of the curve; the list stays empty if the
  // curve has no layer.
  if (const auto layer = edge->curve->GetVertexTangentLayer())
    for (const int row : rows) layer->Get(row, tangents.emplace_back());
  QORPolyEdge* made = nullptr;
  if (const HRESULT code = _assembly.MakeFaceEdge(uses, start, end, tangents, made); FAILED(code))
    return code;

  OriginCells origins;
  origins.Insert(edge);
  _assembly.ReportEdge(made, origins);
  // A piece that covers only part of the curve is no copy of the edge: 2 of 4 bars do not qualify.
  // The orientation is 1 because pieces follow the curve.
  if (_assembly.IsUnedited(edge) && std::ssize(uses) == edge->GetNbCurveBars())
    _assembly.ReportUneditedEdge(made, edge, 1);
  return S_OK;
}

// ---- the edges along the contacts ----

/// Makes an edge of each chain of bars that it is told.
class OperandCellsBuilder::ContactEdges final : public QORPolyOverlayClusterBarConcatenator::Receiver {
 public:
  explicit ContactEdges(OperandCellsBuilder& builder) : _builder(builder), _assembly(builder._assembly) {}

  HRESULT GetResult() const { return _result; }

  /// A chain runs along the tangents, where the operands give some.
  int GetDirection(QORPolyOverlayBar* bar) override {
    // This setting is what CanContinue compares with and what BuildEdge reports as origins, so it
    // must hold for the whole chain.
    _setting = Setting(bar);
    _hasTangents = _tangents.SetCellsFromSet({_setting.cells.begin(), _setting.cells.end()});
    // The first segment with two sides decides. Its orientation is turned into that of the bar: if
    // the tangent runs against the segment (-1) and the segment does not begin at tip 0 (-1), the
    // product is 1 and the chain leaves from tip 0.
    for (const QORPolyCosegment* side : bar->Segments())
      if (_hasTangents && !side->GetSegment()->IsSingleSided())
        return _tangents.GetSegmentOrientation(side->GetSegment()) *
               (side->GetBeginCopoint()->support == bar->GetTip(0) ? 1 : -1);
    return 1;
  }

  bool CanContinue(QORPolyOverlayTip* tip, QORPolyOverlayBar* bar) override {
    // Both are compared with the bar that started the chain and not with the preceding one, so
    // small changes cannot add up along the way.
    return Setting(bar) == _setting && Setting(tip) == _setting;
  }

  void AddTipAndBar(QORPolyOverlayTip* tip, QORPolyOverlayBar* bar) override {
    _tips.push_back(tip);
    _bars.push_back(bar);
  }

  void EndChain() override {
    // The entry of _bars at the last tip is not read, since BuildEdge uses the bars from first up
    // to but not including last.
    const std::size_t last = _tips.size() - 1;
    // A closed chain of at least two bars becomes two edges, so that neither begins and ends at
    // the same vertex. For an open chain cut equals last, and the second BuildEdge is skipped.
    const std::size_t cut = last > 1 && _tips.front() == _tips.back() ? FindCut() : last;
    if (SUCCEEDED(_result)) _result = BuildEdge(0, cut);
    if (SUCCEEDED(_result) && cut < last) _result = BuildEdge(cut, last);
    _tips.clear();
    _bars.clear();
  }

 private:
  /// A loop is cut in its middle. If that lies within the tolerance of the first tip, the loop is cut at the
  /// next tip that does not, or at the farthest.
  std::size_t FindCut() const {
    const double tolerance = _assembly.overlay.GetOptions().GetGMResolution();
    // With 9 tips, the first and last being the same, the middle is 4. The search then tries 3, 2,
    // 1 and after that 5, 6, 7, so it stays off both ends. A loop has at least two bars, so middle
    // is at least 1 and middle - 1 cannot wrap around.
    const std::size_t middle = (_tips.size() - 1) / 2;
    std::size_t cut = middle;
    const auto squareDistance = [&](std::size_t i) {
      return _tips[i]->position.SquareDistanceTo(_tips[0]->position);
    };
    const auto isTooNear = [&] { return squareDistance(cut) <= tolerance * tolerance; };
    const auto consider = [&](std::size_t i) {
      // Only a farther tip replaces the cut, so the farthest is left if all lie within the
      // tolerance.
      if (squareDistance(i) > squareDistance(cut)) cut = i;
    };
    for (std::size_t i = middle - 1; i >= 1 && isTooNear(); --i) consider(i);
    for (std::size_t i = middle + 1; i + 1 < _tips.size() && isTooNear(); ++i) consider(i);
    return cut;
  }

  HRESULT BuildEdge(std::size_t first, std::size_t last) {
    QORPolyVertex *start = nullptr, *end = nullptr;
    // Both vertices must exist before MakeFaceEdge, which takes them as the ends of the edge.
    HRESULT code = _builder.BuildPolyVertex(_tips[first], false, start);
    if (SUCCEEDED(code)) code = _builder.BuildPolyVertex(_tips[last], false, end);
    if (FAILED(code)) return code;

    std::vector<BarUses> chain;
    for (std::size_t i = first; i < last; ++i) {
      const QORPolyOverlayBar* const bar = _bars[i];
      // The bar may belong to another cell than the tip, so its ends are matched by coincidence
      // and not by pointer. The orbit then runs from tip i to tip i + 1 in every entry of the
      // chain.
      const int from = AreTipsCoincident(_tips[i], bar->GetTip(0)) ? 0 : 1;
      _assembly.AppendBarUses(EdgeOrbit(bar->cell, bar->vertex[from], bar->vertex[1 - from]),
                              chain.emplace_back());
    }
    QORPolyEdge* edge = nullptr;
    code = _assembly.MakeFaceEdge(chain, start, end, GetTangents(first, last), edge);
    // Success without an edge is passed on as it is, and there is nothing to report then.
    if (FAILED(code) || !edge) return code;

    _assembly.ReportEdge(edge, _setting.cells);
    for (QORPolyOverlayCell* cell : _setting.cells) {
      QORPolyOverlayEdge* const origin = cell->AsEdge();
      if (!origin || !_assembly.IsUnedited(origin)) continue;
      // The chain may run against the operand's edge, which the sign tells. An edge whose two ends
      // do not both match was only partly used and is not reported as unedited.
      if (IsTipAtEdgeStart(origin, _tips[first]) && IsTipAtEdgeEnd(origin, _tips[last]))
        _assembly.ReportUneditedEdge(edge, origin, 1);
      else if (IsTipAtEdgeStart(origin, _tips[last]) && IsTipAtEdgeEnd(origin, _tips[first]))
        _assembly.ReportUneditedEdge(edge, origin, -1);
    }
    return S_OK;
  }

  std::vector<QORMathVector> GetTangents(std::size_t first, std::size_t last) const {
    std::vector<QORMathVector> tangents;
    for (std::size_t i = first; i <= last && _hasTangents; ++i) {
      QORMathVector& tangent = tangents.emplace_back();
      // Several points may lie at a tip; the first with two sides that succeeds is enough. If
      // there is none, the tangent keeps its initial value.
      for (const QORPolyCopoint* side : _tips[i]->Points())
        if (!side->GetPoint()->IsSingleSided() &&
            SUCCEEDED(_tangents.ComputeTangent(side->GetPoint(), tangent)))
          break;
      // The first tip is compared with the bar that leaves it, the others with the bar that
      // arrives: from tip 0 to 1 for i = 0, but from 2 to 3 for i = 3. This way the last tip needs
      // no bar beyond it, and the tangents point along the chain.
      const std::size_t from = i == first ? i : i - 1;
      if (tangent * (_tips[from + 1]->position - _tips[from]->position) < 0) tangent = -tangent;
    }
    return tangents;
  }

  OperandCellsBuilder& _builder;
  ResultAssembly& _assembly;
  Setting _setting;  ///< of the bar from which the chain was found
  EdgeTangentComputer _tangents;
  bool _hasTangents = false;
  std::vector<QORPolyOverlayTip*> _tips;
  std::vector<QORPolyOverlayBar*> _bars;  ///< each leaves the tip at its position
  // EndChain cannot return a code, so the first failure is kept here and keeps later chains from
  // being built.
  HRESULT _result = S_OK;
};

HRESULT OperandCellsBuilder::BuildOverlayEdges() {
  ContactEdges edges(*this);
  // The second filter takes just the bars with segments, which BuildOperandEdge leaves out, so no
  // bar is handled by both.
  const HRESULT code = QORPolyOverlayClusterBarConcatenator(&edges).Run(
      _assembly.overlay, [this](QORPolyOverlayElement* element) { return _assembly.IsKept(element->cell); },
      [](QORPolyOverlayBar* bar) { return bar->segments && IsEdgeBar(bar); });
  return FirstFailure(code, edges.GetResult());
}

}  // namespace PolyOverlay
