#include "QORPolySurfaceVertexLine.h"

#include "QORIPolyMesh.h"

QORPolySurfaceVertexLine* QORPolySurfaceVertexLine::New(QORIPolySurface* surface) {
  if (!surface) return nullptr;
  auto* const line = new QORPolySurfaceVertexLine;
  line->_surface = surface;
  return line;
}

QORPolySurfaceVertexLine* QORPolySurfaceVertexLine::New(const QORPolySurfaceVertexLine& source,
                                                        QORIPolySurface* surface,
                                                        const QORPolySurfaceVertexLine* sibling) {
  if (!surface) return nullptr;
  auto* const line = new QORPolySurfaceVertexLine(
      sibling ? sibling->_rows
              : zul::SharedPtr<QORPolyCurveRows>::Attach(new QORPolyCurveRows(*source._rows)));
  line->_surface = surface;
  line->_vertices = source._vertices;
  return line;
}

HRESULT QORPolySurfaceVertexLine::AppendSurfaceVertex(int surfaceVertex) {
  return InsertSurfaceVertex(surfaceVertex, 0) ? S_OK : E_INVALIDARG;
}

int QORPolySurfaceVertexLine::InsertSurfaceVertex(int surfaceVertex, int before) {
  if (surfaceVertex < 0 || (before && !(IsRow(before) && IsFilled(before)))) return 0;
  int row = _rows->GetNext(before ? GetPreviousVertex(before) : GetLastVertex());
  if (row == before) row = _rows->Insert(before);
  if (row > static_cast<int>(_vertices.size())) _vertices.resize(row, -1);
  _vertices[row - 1] = surfaceVertex;
  return row;
}

HRESULT QORPolySurfaceVertexLine::RemoveVertex(int vertex) {
  if (!IsRow(vertex) || !IsFilled(vertex)) return E_INVALIDARG;
  _vertices[vertex - 1] = -1;
  return S_OK;
}

HRESULT QORPolySurfaceVertexLine::SetSurfaceVertex(int vertex, int surfaceVertex) {
  if (!IsRow(vertex) || !IsFilled(vertex) || surfaceVertex < 0) return E_INVALIDARG;
  _vertices[vertex - 1] = surfaceVertex;
  return S_OK;
}

HRESULT QORPolySurfaceVertexLine::Join(const QORPolySurfaceVertexLine& other) {
  if (_rows == other._rows) return S_OK;
  if (GetNbVertices() != other.GetNbVertices() || IsClosed() != other.IsClosed()) return E_FAIL;
  std::vector<int> vertices(other._rows->GetHighest(), -1);
  for (int own = GetFirstVertex(), row = other.GetFirstVertex(); own;
       own = GetNextVertex(own), row = other.GetNextVertex(row))
    vertices[row - 1] = _vertices[own - 1];
  _vertices = std::move(vertices);
  _rows = other._rows;
  return S_OK;
}

int QORPolySurfaceVertexLine::GetSurfaceVertex(int vertex) const {
  return IsRow(vertex) && IsFilled(vertex) ? _vertices[vertex - 1] : 0;
}

HRESULT QORPolySurfaceVertexLine::GetVertexPosition(int vertex, QORMathPoint& position) const {
  const QORIPolyMesh* const mesh = _surface->CastToTriMesh();
  return mesh ? mesh->GetVertexPosition(GetSurfaceVertex(vertex), position) : E_FAIL;
}
