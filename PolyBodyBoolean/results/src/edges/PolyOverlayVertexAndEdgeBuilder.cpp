// The graph of bars and the vertices. The chains are in PolyOverlayResultEdges.cpp.
#include "PolyOverlayVertexAndEdgeBuilder.h"

#include <algorithm>

#include "PolyDisjointSets.h"
#include "PolyOverlayCoTipIterator.h"
#include "PolyOverlayContactClusters.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayMarks.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlayResultServices.h"
#include "PolyOverlayRoundedSurface.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyCellQueries.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVertex.h"
#include "QORPolyPoint.h"

namespace PolyOverlay {

namespace {

/// The triangles of a result around one tip, and the bars from the tip by which they hang together.
class TipStar {
 public:
  /// `first` and `second` represent the two other corners.
  void AddTriangle(QORPolyFace* face, const Tip& first, const Tip& second) {
    // Both spokes carry the same number, which is also the triangle's index in _faces and its
    // element in _joined.
    const int triangle = static_cast<int>(_faces.size());
    _faces.push_back(face);
    _spokes.push_back({first, triangle});
    _spokes.push_back({second, triangle});
  }

  /// Returns true if all triangles hang together.
  bool IsOneFan() {
    // All triangles on a bar are united whatever their face. If triangles 0, 1 and 2 have the
    // other corners (p,q), (q,r) and (s,t), the bar to q unites 0 and 1 while 2 stays apart, so
    // the answer is false.
    Join([this](std::span<const Spoke> bar) {
      for (const Spoke& spoke : bar) _joined.Unite(bar[0].triangle, spoke.triangle);
    });
    // This relies on triangle 0 representing its own set. An empty star counts as one fan.
    for (std::size_t i = 0; i < _faces.size(); ++i)
      if (_joined.Find(static_cast<int>(i)) != 0) return false;
    return true;
  }

  /// Returns true if the triangles of some face lie in several sheets. A sheet crosses a bar that has just
  /// two triangles, or just two of one face.
  bool HasSplitFace() {
    // A spoke is joined only if it has exactly one partner. Triangles of faces A, A, B, B on a bar
    // give the pairs A-A and B-B; with A, A, A, B each A has two partners and B has none, so
    // nothing is joined.
    Join([this](std::span<const Spoke> bar) {
      for (const Spoke& spoke : bar) {
        const auto isPartner = [&](const Spoke& other) {
          return &other != &spoke && (bar.size() == 2 || _faces[other.triangle] == _faces[spoke.triangle]);
        };
        if (std::count_if(bar.begin(), bar.end(), isPartner) == 1)
          _joined.Unite(spoke.triangle, std::find_if(bar.begin(), bar.end(), isPartner)->triangle);
      }
    });
    // Comparing with the first triangle of the same face is enough. Two parts of a face may also
    // be connected by way of another face's triangles.
    for (std::size_t i = 0; i < _faces.size(); ++i) {
      const auto first = std::find(_faces.begin(), _faces.end(), _faces[i]) - _faces.begin();
      if (_joined.Find(static_cast<int>(i)) != _joined.Find(static_cast<int>(first))) return true;
    }
    return false;
  }

 private:
  // The end must stay the first member: the defaulted comparison sorts by it first, and Join needs
  // spokes with equal ends side by side.
  struct Spoke {
    Tip end;
    int triangle;
    auto operator<=>(const Spoke&) const = default;
  };

  /// Starts with each triangle by itself, and hands the triangles of each bar to `joinAlong`.
  template <class JoinAlong>
  void Join(const JoinAlong& joinAlong) {
    // Fresh sets let HasSplitFace and IsOneFan run one after the other on the same star, though
    // they join by different rules.
    _joined = Poly::DisjointSets(static_cast<int>(_faces.size()));
    std::sort(_spokes.begin(), _spokes.end());
    for (const Spoke* first = _spokes.begin(); first != _spokes.end();) {
      const Spoke* end = first;
      while (end != _spokes.end() && end->end == first->end) ++end;
      joinAlong(std::span(first, end));
      first = end;
    }
  }

  Poly::SmallVector<QORPolyFace*, 16> _faces;  ///< by triangle
  Poly::DisjointSets _joined;                  ///< of triangles
  Poly::SmallVector<Spoke, 32> _spokes;
};

}  // namespace

VertexAndEdgeBuilder::VertexAndEdgeBuilder(ResultAssembly& assembly, bool strictContinuation)
    : _assembly(assembly),
      _strictContinuation(strictContinuation),
      _keptOperandsOnly(
          assembly.overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::BuilderWithoutConformalOverlay)),
      _splitsWithinOneFace(
          assembly.overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::NonManifoldInEdge)) {}

// S_FALSE from a step counts as success and is turned into S_OK at the end; the first failure
// skips the remaining steps.
HRESULT VertexAndEdgeBuilder::Run() {
  HRESULT code = BuildBarGraphFromEdges();
  if (SUCCEEDED(code)) code = BuildBarGraphFromSegments();
  if (SUCCEEDED(code)) code = BuildNonManifoldVertices();
  if (SUCCEEDED(code)) code = BuildIndependentVertices();
  if (SUCCEEDED(code)) code = BuildEdges();
  return FAILED(code) ? code : S_OK;
}

// ---- clusters ----

bool VertexAndEdgeBuilder::TakesPart(const QORPolyOverlayCell* cell) const {
  return !_keptOperandsOnly || _assembly.IsKept(cell);
}

// Coinciding vertices share a key, since the lowest member of their cluster that takes part stands
// for all. Without a tip record the vertex is its own key. EnterBar and GetOrMakeVertex check the
// key for null.
Tip VertexAndEdgeBuilder::GetTip(const QORPolyOverlayCell* cell, int vertex) const {
  QORPolyOverlayTip* const tip = cell->GetTip(vertex);
  if (!tip) return MakeTipKey(cell, vertex);
  return Tip(GetMinTip(tip, [this](QORPolyOverlayElement* member) { return TakesPart(member->cell); }));
}

// If the surface has a target for the vertex, the key is taken there, so that bars stay attached
// to a vertex that has gone onto another.
Tip VertexAndEdgeBuilder::GetEnd(const QORPolyOverlayCell* cell, int vertex) const {
  if (_assembly.surface)
    if (const RoundedSurface::Place* target = _assembly.surface->FindTarget(*cell, vertex)) {
      cell = target->face;
      vertex = target->vertex;
    }
  return GetTip(cell, vertex);
}

// One independent member is enough for the whole cluster; a vertex without a tip record is tested
// alone.
bool VertexAndEdgeBuilder::HasIndepInCluster(const Tip& tip) const {
  if (!_isIndependentTip) return false;
  QORPolyOverlayTip* const record = FindTip(_assembly.overlay, tip);
  if (!record) return _isIndependentTip(tip);
  const TipClusterIterator members(record);
  return std::any_of(members.begin(), members.end(),
                     [&](QORPolyOverlayTip* member) { return _isIndependentTip(Tip(member)); });
}

bool VertexAndEdgeBuilder::HasIndepInCluster(QORPolyOverlayBar* bar) const {
  if (!_isIndependentBar) return false;
  // The cluster may hold elements other than bars, so IsBar has to be tested before AsBar.
  const BarClusterIterator members(bar);
  return std::any_of(members.begin(), members.end(), [&](QORPolyOverlayElement* member) {
    return member->IsBar() && _isIndependentBar(Bar(member->AsBar()));
  });
}

// ---- the graph ----

HRESULT VertexAndEdgeBuilder::EnterBar(QORPolyOverlayCell* cell, int a, int b, bool isFree) {
  const Bar key(cell, a, b);
  // The ends are read from the key, not from a and b, so that ends[i] belongs to key.vertex[i]. A
  // free bar keeps its own tips and does not follow the surface.
  const auto getEnd = [&](int vertex) { return isFree ? GetTip(cell, vertex) : GetEnd(cell, vertex); };
  const GraphBar bar{key, {getEnd(key.vertex[0]), getEnd(key.vertex[1])}};
  if (bar.ends[0].IsNull() || bar.ends[1].IsNull()) return E_FAIL;
  // The faces have made one vertex of the ends of such a bar, or one has gone onto the other.
  if (bar.ends[0] == bar.ends[1]) return S_FALSE;
  for (const Tip& end : bar.ends) {
    _barsOfTip.Insert(end, {});
    TipBars& bars = *_barsOfTip.Find(end);
    // The index is that of the bar pushed after the loop, so the push must stay last. A third bar
    // at a tip raises the count to 3 but is not recorded in firstTwo.
    if (bars.count < 2) bars.firstTwo[bars.count] = static_cast<int>(_bars.size());
    ++bars.count;
  }
  _bars.push_back(bar);
  return S_OK;
}

HRESULT VertexAndEdgeBuilder::BuildBarGraphFromEdges() {
  for (QORPolyOverlayEdge* edge : CollectEdgeCells(_assembly.overlay))
    if (TakesPart(edge))
      if (const HRESULT code = EnterBarsOfEdge(edge); FAILED(code)) return code;
  return S_OK;
}

HRESULT VertexAndEdgeBuilder::EnterBarsOfEdge(QORPolyOverlayEdge* edge) {
  const QORIPolyCurve* const curve = edge->curve.get();
  if (!curve) return E_FAIL;
  const bool wasSeam = edge->origin && WasSeamOfTexture(*edge->origin->CastToEdge());
  ResultFaces faces;
  for (const int a : QORPolyCurveVertexIterator(*curve)) {
    int previous = 0, b = 0;
    edge->GetCurveNeighbours(a, previous, b);
    // A zero b means that the curve ends here: an open curve 4, 9, 7 gives the bars 4-9 and 9-7,
    // and vertex 7 stops the loop.
    if (!b) break;
    // A bar with contacts is judged together with those that coincide with it.
    if (const QORPolyOverlayBar* bar = edge->GetBar(a, b); bar && bar->segments) continue;
    const int nbTriangles = GetResultFaces(EdgeOrbit(edge, a, b), faces);
    // A former texture seam with the same face on both sides gives no edge.
    if (wasSeam && nbTriangles == 2 && faces.Size() == 1) continue;
    const bool isFree = nbTriangles == 0;
    if (isFree && !(_isIndependentBar && _isIndependentBar(Bar(edge, a, b)))) continue;
    if (const HRESULT code = EnterBar(edge, a, b, isFree); FAILED(code)) return code;
  }
  return S_OK;
}

HRESULT VertexAndEdgeBuilder::BuildBarGraphFromSegments() {
  const auto takesPart = [this](QORPolyOverlayElement* member) { return TakesPart(member->cell); };
  Marks visited;
  for (QORPolyOverlayBar* bar : _assembly.overlay.Bars()) {
    // TakesPart is tested before anything is marked, so a bar that takes no part cannot hide the
    // rest of its cluster. Marking then limits each cluster to one graph bar.
    if (!bar->segments || !TakesPart(bar->cell) || visited.Has(bar)) continue;
    for (const QORPolyOverlayElement* member : BarClusterIterator(bar)) visited.Set(member);
    if (IsSegmentEdgeless(bar)) continue;
    ResultFaces faces;
    const bool isFree = HasIndepInCluster(bar) && GetResultFacesAroundBar(bar, faces) == 0;
    // The lowest member that takes part is entered, whichever member the loop reached first.
    const QORPolyOverlayBar* const representative = GetMinBar(bar, takesPart);
    const auto [a, b] = representative->vertex;
    if (const HRESULT code = EnterBar(representative->cell, a, b, isFree); FAILED(code)) return code;
  }
  return S_OK;
}

bool VertexAndEdgeBuilder::IsSegmentEdgeless(QORPolyOverlayBar* bar) const {
  if (HasIndepInCluster(bar)) return false;
  ResultFaces faces;
  const int nbTriangles = GetResultFacesAroundBar(bar, faces);
  // Within one face, two triangles need no edge, a single one is a border and does, and four do
  // only if _splitsWithinOneFace is set. No triangles give no edge; two faces always give one.
  return faces.Size() < 2 && nbTriangles != 1 && !(_splitsWithinOneFace && nbTriangles > 2);
}

// ---- vertices ----

HRESULT VertexAndEdgeBuilder::BuildNonManifoldVertices() {
  QORPolyVertex* made = nullptr;
  for (const QORPolyOverlayOperand* operand : _assembly.overlay.GetOperands())
    for (const QORPolyOverlayVertex* vertex : operand->vertices) {
      // Vertices with contacts are left to the loop over the tips below, which judges a cluster as
      // a whole.
      if ((vertex->tip && vertex->tip->HasContacts()) || Poly::GetValence(vertex->GetPolyVertex()) > 0)
        continue;
      if (const HRESULT code = GetOrMakeVertex(Tip(vertex, 0), made, true); FAILED(code)) return code;
    }

  Marks visited;
  for (QORPolyOverlayTip* tip : _assembly.overlay.Tips()) {
    if (visited.Has(tip)) continue;
    MarkTipCluster(tip, visited);
    if (IsManifoldTip(tip)) continue;
    if (const HRESULT code = GetOrMakeVertex(Tip(tip), made, true); FAILED(code)) return code;
  }
  return S_OK;
}

HRESULT VertexAndEdgeBuilder::BuildIndependentVertices() {
  if (!_isIndependentTip) return S_OK;
  // Only a vertex cell can stand free.
  QORPolyVertex* made = nullptr;
  // Passing false for faceOnly lets GetOrMakeVertex create a free vertex where no face supplies
  // one.
  for (const QORPolyOverlayOperand* operand : _assembly.overlay.GetOperands())
    for (const QORPolyOverlayVertex* vertex : operand->vertices)
      if (const Tip key(vertex, 0); _isIndependentTip(key))
        if (const HRESULT code = GetOrMakeVertex(key, made, false); FAILED(code)) return code;
  return S_OK;
}

/// Returns false if faces of the result touch at the tip without a bar there that joins them.
bool VertexAndEdgeBuilder::IsManifoldTip(QORPolyOverlayTip* tip) const {
  const CoTipIterator around(tip);
  ResultFaces faces;
  GetResultFaces(around, faces);
  if (faces.Size() < 2 && !_splitsWithinOneFace) return true;

  TipStar star;
  for (const OrientedTriangle& triangle : around)
    if (QORPolyFace* const face = ResultAssembly::GetResultFace(triangle))
      star.AddTriangle(face, GetTip(triangle.face, triangle.vertex[1]),
                       GetTip(triangle.face, triangle.vertex[2]));
  if (_splitsWithinOneFace && star.HasSplitFace()) return false;
  // A single face has passed once the split test is behind it; several faces must also form one
  // fan.
  return faces.Size() < 2 || star.IsOneFan();
}

HRESULT VertexAndEdgeBuilder::GetOrMakeVertex(const Tip& tip, QORPolyVertex*& vertex, bool faceOnly) {
  vertex = nullptr;
  QORPolyOverlayCell* const cell = _assembly.overlay.GetCell(tip.cellId);
  if (!cell) return S_FALSE;
  const Tip key = GetTip(cell, tip.vertex);
  if (key.IsNull()) return faceOnly ? S_FALSE : E_FAIL;
  // Coinciding tips get the vertex made for the first of them, and the observer below hears of it
  // just once.
  if (_vertices.Locate(key, vertex)) return S_OK;

  HRESULT code = _assembly.GetOrMakeFaceVertex(CoTipIterator(cell, tip.vertex), vertex);
  // S_FALSE without a vertex means that no face supplied one. With faceOnly set, that S_FALSE goes
  // back to the caller and nothing is stored.
  if (code == S_FALSE && !vertex && !faceOnly) code = MakeFreeVertex(tip, vertex);
  if (code != S_OK) return code;

  _vertices.Insert(key, vertex);
  if (_assembly.observer) {
    OriginCells origins;
    origins.Insert(cell);
    if (const QORPolyOverlayTip* record = cell->GetTip(tip.vertex)) CollectContactCells(record, origins);
    _assembly.ReportVertex(vertex, origins);
  }
  return S_OK;
}

/// An independent vertex gets a point of its own; the end of a wire has its position from the curve.
HRESULT VertexAndEdgeBuilder::MakeFreeVertex(const Tip& tip, QORPolyVertex*& vertex) {
  if (!HasIndepInCluster(tip)) {
    vertex = _assembly.body->MakeVertex();
    return S_OK;
  }
  QORMathPoint position;
  if (FAILED(_assembly.overlay.GetCell(tip.cellId)->GetVertexPosition(tip.vertex, position))) return E_FAIL;
  vertex =
      _assembly.body->MakeVertex(zul::SharedPtr<QORPolyPoint>::Attach(QORPolyPoint::New(position)).get());
  // Only independent vertices are announced here, before GetOrMakeVertex enters them in _vertices;
  // a vertex made above without a point is not.
  if (_observer) _observer->ReactToNewIndepVertex(tip, vertex);
  return S_OK;
}

}  // namespace PolyOverlay
