/*
 * Connects the vertices and bars of an edge's curve with the vertex cells at its ends and with the
 * faces around it. Tips and bars attached to the edge are also entered in the tables of those
 * faces, under each face's own vertex numbers, so both sides have to change together. A curve end
 * belongs to its vertex cell if the operand has one, and the other curve vertices stay with the
 * edge. The edge observes its curve, and the observer has to be moved whenever the curve is bound
 * again.
 */
#include "QORPolyOverlayEdge.h"

#include "PolyOverlayEdgeCurveObserver.h"
#include "PolyOverlayIncidentCells.h"
#include "QORPolyCellQueries.h"
#include "QORPolyVertexArrayLayer.h"
#include "RecordMaps.h"

using namespace PolyOverlay;

QORPolyOverlayEdge::QORPolyOverlayEdge(QORPolyOverlayOperand* operand_, QORPolyCell* edge,
                                       QORPolyCell* origin_, unsigned id_)
    : QORPolyOverlayCell(operand_, edge, origin_, id_),
      _listener(std::make_unique<EdgeCurveObserver>(*this)) {
  if (flags & HasEditableBody) flags |= Editable;
  BindCurve();
}

// The listener dies with this cell while the curve may live on, so it must be unregistered first.
QORPolyOverlayEdge::~QORPolyOverlayEdge() {
  if (curve) curve->UnregisterObserver(_listener.get());
}

// Can run again after the geometry is replaced: the old curve loses the listener before the new
// one gets it. HasFaces is worked out afresh, in both directions.
void QORPolyOverlayEdge::BindCurve() {
  if (curve) curve->UnregisterObserver(_listener.get());
  curve = Poly::GetCurve(GetPolyEdge());
  if (curve) curve->RegisterObserver(_listener.get());
  flags = Poly::GetAdjacentFace(GetPolyEdge()) ? flags | HasFaces : flags & ~HasFaces;
}

// ---- numbers ----

int QORPolyOverlayEdge::GetVertexIndex(const QORPolyOverlayCell* other, int vertex) const {
  // A face vertex is first traced to the cell that owns it, which also turns its number into the
  // owner's. The result may be this edge, one of its ends, or a cell that has no place here and
  // gives 0.
  if (other && other->AsFace()) other = other->GetOwnerOfVertex(vertex);
  if (other == this) return vertex;
  return other ? GetEndVertexIndex(other->AsVertex()) : 0;
}

// Handles an edge that begins and ends at one vertex while its curve has separate first and last
// numbers. The vertex cell then always translates to the first number, which is wrong for the last
// bar. With curve vertices 1 to 5, the last bar arrives as 4 and 1; since 4 precedes the tail, the
// 1 becomes 5.
void QORPolyOverlayEdge::GetVertexIndicesOfEnds(const QORPolyOverlayElement* first,
                                                const QORPolyOverlayElement* second, int& a, int& b) const {
  QORPolyOverlayCell::GetVertexIndicesOfEnds(first, second, a, b);
  const QORPolyVertex* const start = GetPolyEdge()->GetStartVertex();
  if (!curve || curve->IsClosed() || !start || start != GetPolyEdge()->GetEndVertex()) return;
  const int head = curve->GetFirstVertex(), tail = curve->GetLastVertex();
  const int beforeTail = curve->GetPreviousVertex(tail);
  if (a == head && b == beforeTail) a = tail;
  if (b == head && a == beforeTail) b = tail;
}

QORPolyOverlayCell* QORPolyOverlayEdge::GetOwnerOfVertex(int& vertex) const {
  QORPolyOverlayVertex* end = nullptr;
  if (curve && vertex == curve->GetFirstVertex())
    end = GetStartVertexCell();
  else if (curve && vertex == curve->GetLastVertex())
    end = GetEndVertexCell();
  // Without a cell for the end in the operand, the edge remains the owner and the number is left
  // as it was.
  if (!end) return const_cast<QORPolyOverlayEdge*>(this);
  vertex = 0;
  return end;
}

HRESULT QORPolyOverlayEdge::GetBarVertices(int bar, int& a, int& b) const {
  const BarTable::Entry* const entry = bars.Get(bar);
  if (!entry) return E_FAIL;
  // A record keeps its direction, also when new vertices have come between its ends.
  if (entry->bar) {
    a = entry->bar->vertex[0];
    b = entry->bar->vertex[1];
    return S_OK;
  }
  // The table stores only the lower and higher number, so the direction comes from the curve. On a
  // closed curve 1 to 5, the bar 1-5 has 1 following 5 and is returned as 5, 1, while the bar 2-3
  // is returned as 2, 3. If both neighbours are the low vertex, the order stays low to high.
  int previous = 0, next = 0;
  GetCurveNeighbours(entry->high, previous, next);
  const bool runsDown = next == entry->low && previous != entry->low;
  a = runsDown ? entry->high : entry->low;
  b = runsDown ? entry->low : entry->high;
  return S_OK;
}

HRESULT QORPolyOverlayEdge::GetVertexPosition(int vertex, QORMathPoint& position) const {
  return curve ? curve->GetVertexPosition(vertex, position) : E_FAIL;
}

// ---- records ----

QORPolyOverlayTip* QORPolyOverlayEdge::GetTip(int vertex) const { return tips.Find(vertex); }

QORPolyOverlayBar* QORPolyOverlayEdge::GetBar(int bar) const {
  const BarTable::Entry* const entry = bars.Get(bar);
  return entry ? entry->bar : nullptr;
}

QORPolyOverlayTip* QORPolyOverlayEdge::GetOrAddTip(int vertex) {
  QORPolyOverlayTip* const tip = GetTip(vertex);
  return tip ? tip : AddTipOnOwner(*this, vertex);
}

// A record is made only for a number the bar table already knows; another number gives null.
QORPolyOverlayBar* QORPolyOverlayEdge::GetOrAddBar(int number) {
  QORPolyOverlayBar* bar = GetBar(number);
  if (!bar && bars.Get(number)) GetOverlay().AddBarFromCell(this, number, bar);
  return bar;
}

HRESULT QORPolyOverlayEdge::AttachTip(QORPolyOverlayTip* tip) {
  MirrorTip(tip->index, tip);
  tips.Set(tip->index, tip);
  return S_OK;
}

HRESULT QORPolyOverlayEdge::DetachTip(QORPolyOverlayTip* tip) {
  MirrorTip(tip->index, nullptr);
  tips.Set(tip->index, nullptr);
  return S_OK;
}

HRESULT QORPolyOverlayEdge::AttachBar(QORPolyOverlayBar* bar) {
  // The entry must exist before mirroring, because MirrorBar dereferences it without a test.
  if (!bars.SetBar(bar->index, bar)) return E_FAIL;
  MirrorBar(bar->index, bar);
  return S_OK;
}

HRESULT QORPolyOverlayEdge::DetachBar(QORPolyOverlayBar* bar) {
  // Another record may hold this number by now, and it must not be cleared from the edge or its
  // faces.
  if (GetBar(bar->index) != bar) return S_FALSE;
  MirrorBar(bar->index, nullptr);
  bars.SetBar(bar->index, nullptr);
  return S_OK;
}

void QORPolyOverlayEdge::MirrorTip(int vertex, QORPolyOverlayTip* value) const {
  ForEachFaceVertex(*this, vertex,
                    [value](QORPolyOverlayFace* face, int faceVertex) { face->tips.Set(faceVertex, value); });
}

void QORPolyOverlayEdge::MirrorBar(int number, QORPolyOverlayBar* value) const {
  const BarTable::Entry entry = *bars.Get(number);
  ForEachEdgeLine(*this, [&](QORPolyOverlayFace* face, const QORPolySurfaceVertexLine& line) {
    // The entry holds curve numbers; each line turns them into surface vertices of its face.
    // Attaching creates a missing face entry, detaching removes the entry entirely.
    const int a = line.GetSurfaceVertex(entry.low), b = line.GetSurfaceVertex(entry.high);
    if (value)
      face->bars.SetBar(face->bars.FindOrAdd(a, b), value);
    else
      face->bars.Remove(face->bars.Find(a, b));
  });
}

HRESULT QORPolyOverlayEdge::DetachAll() {
  const HRESULT result = RemoveOwnRecords(*this, tips.GetRecords());
  // The bars are removed even if removing the tips failed.
  return FirstFailure(result, RemoveOwnRecords(*this, bars.GetBars()));
}

void QORPolyOverlayEdge::MarkTouched() {
  // The early return keeps repeated calls from going through the faces again.
  if (flags & Touched) return;
  flags |= Touched;
  for (QORPolyOverlayFace* const face : EdgeOrbitFaceIterator(this)) face->MarkTouched();
}

// ---- the ends ----

int QORPolyOverlayEdge::GetEndVertexIndex(const QORPolyOverlayVertex* vertex) const {
  if (!curve) return 0;
  // The start is tested first, so a vertex at both ends gives the first curve vertex.
  // GetVertexIndicesOfEnds relies on this.
  return IsStartVertex(vertex) ? curve->GetFirstVertex() : IsEndVertex(vertex) ? curve->GetLastVertex() : 0;
}

bool QORPolyOverlayEdge::IsStartVertex(const QORPolyOverlayVertex* vertex) const {
  return vertex && vertex->cell == GetPolyEdge()->GetStartVertex();
}

bool QORPolyOverlayEdge::IsEndVertex(const QORPolyOverlayVertex* vertex) const {
  return vertex && vertex->cell == GetPolyEdge()->GetEndVertex();
}

QORPolyOverlayVertex* QORPolyOverlayEdge::GetStartVertexCell() const {
  return operand->FindVertex(GetPolyEdge()->GetStartVertex());
}

QORPolyOverlayVertex* QORPolyOverlayEdge::GetEndVertexCell() const {
  return operand->FindVertex(GetPolyEdge()->GetEndVertex());
}

// ---- the curve ----

int QORPolyOverlayEdge::GetNbCurveBars() const {
  const int nbVertices = curve ? curve->GetNbVertices() : 0;
  // Five vertices make five bars on a closed curve and four on an open one. The test for zero
  // keeps an empty curve from giving -1.
  return nbVertices == 0 || curve->IsClosed() ? nbVertices : nbVertices - 1;
}

// Without a curve the outputs are not written, so callers set them to 0 beforehand. On a closed
// curve the first and last vertices become neighbours.
void QORPolyOverlayEdge::GetCurveNeighbours(int vertex, int& previous, int& next) const {
  if (!curve) return;
  previous = curve->GetPreviousVertex(vertex);
  next = curve->GetNextVertex(vertex);
  if (!curve->IsClosed()) return;
  if (vertex == curve->GetFirstVertex()) previous = curve->GetLastVertex();
  if (vertex == curve->GetLastVertex()) next = curve->GetFirstVertex();
}

int QORPolyOverlayEdge::GetNextVertexFromFaces(int vertex) const {
  // The lines of all faces number their vertices as the curve does.
  int previous = 0, next = 0;
  if (flags & HasFaces) GetCurveNeighbours(vertex, previous, next);
  // An edge without faces, or a vertex with no successor, gives back the vertex itself.
  return next ? next : vertex;
}

// Built on first request: each vertex gets the sum of the straight distances up to it. For a
// closed square of side 2 with vertices 1 to 4, the loop stores 0, 2, 4 and 6, and then vertex 1
// is overwritten with 8.
QORIPolyCurveVertexWLayer* QORPolyOverlayEdge::GetCurveParameterLayer() {
  if (_parameters || !curve) return _parameters.get();
  const auto lengths = zul::MakeShared<QORPolyVertexArrayLayer<double>>(Poly::LayerClass::VertexDoubles);
  double length = 0;
  QORMathPoint previous, position;
  curve->GetVertexPosition(curve->GetFirstVertex(), previous);
  for (const int vertex : QORPolyCurveVertexIterator(*curve)) {
    curve->GetVertexPosition(vertex, position);
    length += previous.DistanceTo(position);
    lengths->Set(vertex, length);
    previous = position;
  }
  // A closed curve ends where it began, so its first vertex holds the whole length.
  if (curve->IsClosed() && SUCCEEDED(curve->GetVertexPosition(curve->GetFirstVertex(), position)))
    lengths->Set(curve->GetFirstVertex(), length + previous.DistanceTo(position));
  _parameters = lengths;
  return _parameters.get();
}

QORIPolyCurve* QORPolyOverlayEdge::MakeEditable() {
  if (IsEditable()) return curve.get();
  // The edge becomes editable only after all its faces have. If one fails, those already rebuilt
  // stay so, and a later call passes over them quickly.
  for (QORPolyOverlayFace* const face : EdgeOrbitFaceIterator(this))
    if (!face->RebuildEditableMesh()) return nullptr;
  flags |= Editable;
  return curve.get();
}

bool QORPolyOverlayEdge::IsWire() const { return curve && !(flags & HasFaces); }

bool QORPolyOverlayEdge::IsNonManifold() const {
  // A use on both sides counts twice: one such use gives 2 and is still manifold, and adding one
  // single-sided use gives 3 and is not.
  constexpr int BothSides = 3;
  int nbSides = 0;
  for (const QORPolyEdge::Use& use : GetPolyEdge()->GetUses()) nbSides += use.side == BothSides ? 2 : 1;
  return nbSides > 2;
}
