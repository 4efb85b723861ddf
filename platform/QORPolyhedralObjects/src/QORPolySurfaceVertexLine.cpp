/*
 * Represents a curve as a sequence of surface vertices, whose positions stay in the mesh. The
 * order of the curve's vertices is kept in rows that several lines can share, so that matching
 * lines on different surfaces use the same vertex numbers. Each line has its own table from row to
 * surface vertex, with -1 for a row it doesn't use. Changes to single entries go through Write,
 * which keeps table and rows in step, while Join moves a whole line to another's rows.
 */
#include "QORPolySurfaceVertexLine.h"

#include <utility>

#include "BodySurgery.h"
#include "QORIPolyMesh.h"

using namespace Poly::Bodies;

QORPolySurfaceVertexLine* QORPolySurfaceVertexLine::New(QORIPolySurface* surface) {
  if (!surface) return nullptr;
  auto* const line = new QORPolySurfaceVertexLine;
  line->_surface = surface;
  return line;
}

// The surface vertex numbers are copied unchanged, so the new surface must number its vertices
// like the source's. With a sibling the copy shares the sibling's rows; otherwise it gets rows of
// its own in the source's order.
QORPolySurfaceVertexLine* QORPolySurfaceVertexLine::New(const QORPolySurfaceVertexLine& source,
                                                        QORIPolySurface* surface,
                                                        const QORPolySurfaceVertexLine* sibling) {
  if (!surface) return nullptr;
  std::vector<int> vertices = source._vertices;
  auto line = zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(new QORPolySurfaceVertexLine(
      sibling ? sibling->_rows : zul::SharedPtr<QORPolyCurveRows>::Attach(source._rows->NewUnfilledCopy())));
  line->_surface = surface;
  line->_vertices = std::move(vertices);
  for (const int row : QORPolyCurveVertexIterator(source)) line->_rows->Fill(row);
  return line.Detach();
}

QORPolySurfaceVertexLine::~QORPolySurfaceVertexLine() {
  // Rows that no other line shares go away with this one, so there is nothing to withdraw from
  // them.
  if (_rows->GetRefCount() == 1) return;
  for (const int row : QORPolyCurveVertexIterator(*this)) _rows->Forget(row);
}

// Sets, replaces or, with -1, clears the entry of a row. Rows count from 1, entries from 0.
void QORPolySurfaceVertexLine::Write(int row, int surfaceVertex) {
  // The table can be shorter than the shared rows: with 3 entries, writing row 5 adds two, and row
  // 4 stays unused at -1.
  if (row > static_cast<int>(_vertices.size())) _vertices.resize(row, -1);
  const int before = _vertices[row - 1];
  if (before == surfaceVertex) return;
  if (before < 0) _rows->Fill(row);  // first, as it may run out of memory
  _vertices[row - 1] = surfaceVertex;
  if (surfaceVertex < 0) _rows->Leave(row);
  if (before > 0) BodySurgery::LeavePlace(*this, row, before);
  BodySurgery::TakePlace(*this, row, surfaceVertex);
}

HRESULT QORPolySurfaceVertexLine::AppendSurfaceVertex(int surfaceVertex) {
  if (surfaceVertex < 0) return E_INVALIDARG;
  // Observers hear of the append before and after it, but not of one refused for a negative
  // number.
  BodySurgery::Tell(*this, &QORIPolyCurveObserver::PrepareToAppendVertex, GetLastVertex());
  const int vertex = InsertSurfaceVertex(surfaceVertex, 0);
  BodySurgery::Tell(*this, &QORIPolyCurveObserver::ReactToAppendVertex, vertex);
  return S_OK;
}

// Inserts in front of the given vertex, or at the end if that is 0; returns 0 if the input is
// refused.
int QORPolySurfaceVertexLine::InsertSurfaceVertex(int surfaceVertex, int before) {
  if (surfaceVertex < 0 || (before && !IsVertex(before))) return 0;
  // Another line may already have a row at this place that is unused here; taking it keeps the
  // lines matched. Only if the next row is the given vertex itself, or there is none at the end,
  // is a new row made.
  int row = _rows->GetNext(before ? GetPreviousVertex(before) : GetLastVertex());
  if (row == before) row = _rows->Insert(before);
  Write(row, surfaceVertex);
  return row;
}

HRESULT QORPolySurfaceVertexLine::RemoveVertex(int vertex) {
  if (!IsVertex(vertex)) return E_INVALIDARG;
  Write(vertex, -1);
  return S_OK;
}

HRESULT QORPolySurfaceVertexLine::SetSurfaceVertex(int vertex, int surfaceVertex) {
  if (!IsVertex(vertex) || surfaceVertex < 0) return E_INVALIDARG;
  Write(vertex, surfaceVertex);
  return S_OK;
}

// Pairs the vertices of both lines in order and takes over the other's rows and numbers. A line
// that belongs to an edge, or differs in vertex count or closedness, is refused before anything
// changes.
HRESULT QORPolySurfaceVertexLine::Join(const QORPolySurfaceVertexLine& other) {
  if (_rows == other._rows) return S_OK;
  if (_edge || GetNbVertices() != other.GetNbVertices() || IsClosed() != other.IsClosed()) return E_FAIL;
  // Both tables are indexed by the new row. If this line uses rows 1 and 2 and the other 1 and 3,
  // formerRows becomes 1 0 2, with 0 where this line has no vertex.
  std::vector<int> vertices(other._rows->GetHighest(), -1), formerRows(vertices.size());
  bool keepsNumbers = true;
  for (int own = GetFirstVertex(), row = other.GetFirstVertex(); own;
       own = GetNextVertex(own), row = other.GetNextVertex(row)) {
    vertices[row - 1] = _vertices[own - 1];
    formerRows[row - 1] = own;
    keepsNumbers = keepsNumbers && own == row;
    _rows->Forget(own);
    other._rows->Fill(row);
  }
  _vertices = std::move(vertices);
  _rows = other._rows;
  // If every vertex kept its number, the layers still fit as they are.
  if (keepsNumbers) return S_OK;
  for (const auto& layer : GetLayers())
    if (const auto renumbered = layer->Extract(formerRows, {})) {
      RemoveLayer(layer.get());
      AddLayer(renumbered.get());
    }
  return S_OK;
}

HRESULT QORPolySurfaceVertexLine::SetVertexPosition(int vertex, const QORMathPoint& position) {
  QORIPolyMesh* const mesh = _surface->CastToTriMesh();
  const HRESULT result = mesh ? mesh->SetVertexPosition(GetSurfaceVertex(vertex), position) : E_FAIL;
  // Observers are told only once the mesh has accepted the move.
  if (SUCCEEDED(result))
    BodySurgery::Tell(*this, &QORIPolyCurveObserver::ReactToSetVertexPosition, vertex, position);
  return result;
}

HRESULT QORPolySurfaceVertexLine::SplitBar(int a, int b, int& vertex) {
  vertex = 0;
  // The ends may come in either order; from here on b follows a.
  if (!IsBar(a, b)) std::swap(a, b);
  QORIPolyMesh* const mesh = _surface->CastToTriMesh();
  if (!IsBar(a, b) || !mesh) return E_FAIL;
  // The mesh knows the lines of edges and edits them itself.
  if (!_edge) BodySurgery::Tell(*this, &QORIPolyCurveObserver::PrepareToSplitBar, a, b);
  int middle;
  const HRESULT result = mesh->SplitBar(GetSurfaceVertex(a), GetSurfaceVertex(b), middle);
  if (!middle) return result;
  // In an edge's line the mesh has already placed the new vertex, so it is found right after a.
  // Otherwise it is inserted there now.
  vertex = _edge ? GetNextVertex(a) : InsertSurfaceVertex(middle, GetNextVertex(a));
  if (_edge) return result;
  for (const auto& layer : GetLayers()) layer->SplitBar(a, b, vertex);
  BodySurgery::Tell(*this, &QORIPolyCurveObserver::ReactToSplitBar, a, b, vertex);
  return result;
}

HRESULT QORPolySurfaceVertexLine::MergeVertices(int kept, int removed) {
  QORIPolyMesh* const mesh = _surface->CastToTriMesh();
  if (!(IsBar(kept, removed) || IsBar(removed, kept)) || !mesh) return E_FAIL;
  if (!_edge) BodySurgery::Tell(*this, &QORIPolyCurveObserver::PrepareToMergeVertices, kept, removed);
  const HRESULT result = mesh->MergeVertices(GetSurfaceVertex(kept), GetSurfaceVertex(removed));
  // A line without an edge still has to drop the removed vertex itself, and does so only after the
  // mesh has merged the two.
  if (_edge || FAILED(result)) return result;
  RemoveVertex(removed);
  BodySurgery::Tell(*this, &QORIPolyCurveObserver::ReactToMergeVertices, kept, removed);
  return result;
}

// Gives 0 for a vertex the line doesn't have, so the -1 of unused rows doesn't get out.
int QORPolySurfaceVertexLine::GetSurfaceVertex(int vertex) const {
  return IsVertex(vertex) ? _vertices[vertex - 1] : 0;
}

HRESULT QORPolySurfaceVertexLine::GetVertexPosition(int vertex, QORMathPoint& position) const {
  const QORIPolyMesh* const mesh = _surface->CastToTriMesh();
  return mesh ? mesh->GetVertexPosition(GetSurfaceVertex(vertex), position) : E_FAIL;
}
