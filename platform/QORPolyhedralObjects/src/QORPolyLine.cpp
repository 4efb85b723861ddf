/*
 * A curve that owns its positions. `_positions` and `_isRemoved` are indexed by vertex number less
 * one, while `_rows` alone knows the order along the curve, so an insertion or removal moves no
 * other number. Edits tell the observers, most of them both before and after the change.
 */
#include "QORPolyLine.h"

#include "BodySurgery.h"

using namespace Poly::Bodies;

using CurveObserver = QORIPolyCurveObserver;

QORPolyLine* QORPolyLine::New() { return new QORPolyLine; }

QORPolyLine* QORPolyLine::New(const QORIPolyCurve* source) {
  if (!source) return nullptr;
  // The shared pointer frees the unfinished line on an early return; `Detach` hands it to the
  // caller.
  auto line = zul::SharedPtr<QORPolyLine>::Attach(new QORPolyLine);
  // A line of the same class is copied with its numbers and its gaps. Any other curve is numbered
  // anew in the order of its walk.
  if (const auto* const same = dynamic_cast<const QORPolyLine*>(source)) {
    // The copy has the same order, but starts without the counts of curves that use each row.
    line->_rows = zul::SharedPtr<QORPolyCurveRows>::Attach(same->_rows->NewUnfilledCopy());
    line->_positions = same->_positions;
    line->_isRemoved = same->_isRemoved;
    line->AddCopies(source->GetLayers());
    return line.Detach();
  }
  std::vector<int> vertices;
  for (const int vertex : QORPolyCurveVertexIterator(*source)) {
    QORMathPoint position;
    if (FAILED(source->GetVertexPosition(vertex, position)) || FAILED(line->AppendVertex(position)))
      return nullptr;
    vertices.push_back(vertex);
  }
  line->SetClosed(source->IsClosed());
  // The list of old numbers tells each layer which values to take and in which order; a layer that
  // returns nothing is left out.
  for (const auto& layer : source->GetLayers())
    if (const auto extract = layer->Extract(vertices, {})) line->AddLayer(extract.get());
  return line.Detach();
}

HRESULT QORPolyLine::AppendVertex(const QORMathPoint& position) {
  if (!position.IsFinite()) return E_INVALIDARG;
  BodySurgery::Tell(*this, &CurveObserver::PrepareToAppendVertex, GetLastVertex());
  _positions.push_back(position);
  _isRemoved.push_back(false);
  // The row is appended while the arguments are evaluated, so the vertex is complete when
  // observers hear of it.
  BodySurgery::Tell(*this, &CurveObserver::ReactToAppendVertex, _rows->Append());
  return S_OK;
}

HRESULT QORPolyLine::InsertVertex(const QORMathPoint& position, int before, int& vertex) {
  vertex = 0;
  // The bar before the first vertex can only be the closing one, which comes from the last vertex.
  const int previous = before == GetFirstVertex() ? GetLastVertex() : GetPreviousVertex(before);
  if (!IsBar(previous, before) || !position.IsFinite()) return E_INVALIDARG;
  BodySurgery::Tell(*this, &CurveObserver::PrepareToSplitBar, previous, before);
  _positions.push_back(position);
  _isRemoved.push_back(false);
  vertex = _rows->Insert(GetNextVertex(previous));
  // The layers get their values for the new vertex before observers can ask for them.
  for (const auto& layer : GetLayers()) layer->SplitBar(previous, before, vertex);
  BodySurgery::Tell(*this, &CurveObserver::ReactToSplitBar, previous, before, vertex);
  return S_OK;
}

HRESULT QORPolyLine::GetVertexPosition(int vertex, QORMathPoint& position) const {
  if (!IsVertex(vertex)) return E_FAIL;
  position = _positions[vertex - 1];
  return S_OK;
}

HRESULT QORPolyLine::SetVertexPosition(int vertex, const QORMathPoint& position) {
  if (!IsVertex(vertex)) return E_FAIL;
  if (!position.IsFinite()) return E_INVALIDARG;
  _positions[vertex - 1] = position;
  BodySurgery::Tell(*this, &CurveObserver::ReactToSetVertexPosition, vertex, position);
  return S_OK;
}

HRESULT QORPolyLine::SplitBar(int a, int b, int& vertex) {
  vertex = 0;
  // Callers may name the ends in either order, but `InsertVertex` needs the later one as `before`.
  if (!IsBar(a, b)) std::swap(a, b);
  if (!IsBar(a, b)) return E_FAIL;
  // Halving before adding keeps the sum of two very large coordinates finite.
  return InsertVertex(_positions[a - 1] * 0.5 + _positions[b - 1] * 0.5, b, vertex);
}

HRESULT QORPolyLine::MergeVertices(int kept, int removed) {
  // Only neighbours along the curve can be merged, in either order.
  if (!IsBar(kept, removed) && !IsBar(removed, kept)) return E_FAIL;
  BodySurgery::Tell(*this, &CurveObserver::PrepareToMergeVertices, kept, removed);
  _rows->Remove(removed);
  // The position stays in its array and is only marked, so that higher numbers keep their meaning.
  _isRemoved[removed - 1] = true;
  BodySurgery::Tell(*this, &CurveObserver::ReactToMergeVertices, kept, removed);
  return S_OK;
}
