// Tells the caller's observers from which cells of the operand those of the result come.

#include "QORPolyBodyOffsetThicknessImpl.h"
#include "QORPolyBodyUnaryObserver.h"
#include "QORPolyCellQueries.h"
#include "QORPolySurfaceVertex.h"

// Vertices and edges go to the plain observer only, faces to both. The work needs _workCells, the
// face copies and the border faces to be complete.
void QORPolyBodyOffsetThicknessImpl::ReportFiliation(bool isMirrored) {
  if (!_observer && !_advancedObserver) return;
  if (_observer) {
    for (QORPolyVertex* const vertex : _moving->GetVertices()) ReportVertex(*vertex);
    // Edges without a work edge have no origin to name and are passed over.
    for (QORPolyEdge* const edge : _moving->GetEdges())
      if (_workCells.contains(edge)) ReportEdge(*edge);
  }
  for (int sheet = 0; sheet < _nbSheets; ++sheet)
    for (const WorkFace& face : _faces) ReportSheetFace(face, sheet);
  for (const BorderFace& border : _borderFaces) ReportBorderFace(border, isMirrored);
}

// Looks up the operand's cell by dimension and tag. A cell the operand doesn't have falls back on
// a face next to it, so the answer for an edge or vertex may be a face, and callers have to check
// its kind. A face that isn't found gives null.
QORPolyCell* QORPolyBodyOffsetThicknessImpl::GetOriginCell(QORPolyCell* workCell) const {
  if (!workCell) return nullptr;
  if (QORPolyCell* const origin = _input->FindCell(workCell->GetDimension(), workCell->GetTag()))
    return origin;
  if (const QORPolyEdge* const edge = workCell->CastToEdge())
    return GetOriginCell(Poly::GetAdjacentFace(edge));
  const QORPolyVertex* const vertex = workCell->CastToVertex();
  return vertex && !vertex->GetPointUses().empty() ? GetOriginCell(vertex->GetPointUses().front().face)
                                                   : nullptr;
}

QORPolyCellPoint QORPolyBodyOffsetThicknessImpl::GetOriginPoint(const WorkFace& face, int vertex) const {
  QORPolyCell* cell = nullptr;
  int number = 0;
  // Surface vertices count from 1 and the table from 0: vertex 3 of the copy reads
  // inputVertices[2], its number on the operand's face. The layer then names the cell that owns
  // this point, which may be of lower dimension than the face.
  GetOriginCell(face.face)->CastToFace()->GetSurfaceVertexCellLayer()->GetCell(face.inputVertices[vertex - 1],
                                                                               cell, number);
  return {cell, QORPolyMeshPointDef(number)};
}

void QORPolyBodyOffsetThicknessImpl::ReportVertex(QORPolyVertex& vertex) {
  QORPolyCell* origin = GetOriginCell(_workCells.at(&vertex));
  QORPolyCellPoint point{origin, QORPolyMeshPointDef(1)};
  // Without an origin vertex, the point is traced through the first face use instead, and the
  // origin becomes whichever cell owns that point.
  if (!origin || !origin->CastToVertex()) {  // it was made here, on a face of its sheet
    const QORPolyVertex::PointUse& use = vertex.GetPointUses().front();
    point = GetOriginPoint(GetWorkFace(use.face),
                           QORPolySurfaceVertex::Cast(use.point.get())->GetSurfaceVertex());
    origin = point.cell;
  }
  // The point is handed over only on request, but the origin is named at the end in either case.
  _observer->BeginVertex(_observer->RequestGeometryEvents() ? &point : nullptr);
  _observer->EndVertex(GetResultCell(vertex, _moving->GetVertices(), _result->GetVertices()), origin);
}

void QORPolyBodyOffsetThicknessImpl::ReportEdge(QORPolyEdge& edge) {
  QORPolyCell* const origin = GetOriginCell(_workCells.at(&edge));
  QORPolyEdge* const result = GetResultCell(edge, _moving->GetEdges(), _result->GetEdges());
  _observer->BeginEdge();
  const QORIPolyCurve* const originCurve = origin ? Poly::GetCurve(origin->CastToEdge()) : nullptr;
  if (_observer->RequestGeometryEvents() && originCurve && Poly::GetCurve(result))
    for (QORPolyCurveVertexIterator vertex(*Poly::GetCurve(result)), from(*originCurve);
         !vertex.End() && !from.End(); ++vertex, ++from) {
      const QORPolyCellPoint point{origin, QORPolyMeshPointDef(*from)};
      _observer->AppendCurveVertex(*vertex, &point);
    }
  _observer->EndEdge(result, origin);
}

void QORPolyBodyOffsetThicknessImpl::ReportSheetFace(const WorkFace& face, int sheet) {
  QORPolyFace* const origin = GetOriginCell(face.face)->CastToFace();
  QORPolyFace* const result = GetResultCell(*face.copies[sheet], _moving->GetFaces(), _result->GetFaces());
  if (_observer) _observer->BeginFace();
  if (_advancedObserver) _advancedObserver->BeginFace();
  for (int vertex = 1; _observer && vertex <= static_cast<int>(face.inputVertices.size()); ++vertex) {
    const QORPolyCellPoint point = GetOriginPoint(face, vertex);
    _observer->AddSurfaceVertex(vertex, &point);
  }
  int triangle = 0;
  // Triangles of the copy are numbered from 1 in the order of inputTriangles, so this holds only
  // while the copies keep that order.
  for (const int originTriangle : face.inputTriangles) {
    ++triangle;
    if (_observer) _observer->AddTriangle(triangle, origin, originTriangle);
    if (_advancedObserver)
      _advancedObserver->AddTriangle(triangle, origin, originTriangle, sheet == 0 ? 1 : -1);
  }
  if (_observer) _observer->EndFace(result, origin);
  if (_advancedObserver) _advancedObserver->EndFace(result, origin);
}

void QORPolyBodyOffsetThicknessImpl::ReportBorderFace(const BorderFace& border, bool isMirrored) {
  // By the orientation (along, against) and the cut (from the second sheet, from the first), for both
  // triangles.
  constexpr int Codes[2][2][2][2] = {{{{3, 2}, {1, 5}}, {{4, 2}, {0, 5}}},
                                     {{{3, 1}, {2, 4}}, {{5, 1}, {0, 4}}}};
  // Mirroring reverses the sense: a negative orientation counts as against, but in a mirrored body
  // as along.
  const bool isAgainst = (border.orientation < 0) != isMirrored;
  QORPolyFace* const origin = GetOriginCell(border.workFace->face)->CastToFace();
  QORPolyFace* const result = GetResultCell(*border.face, _moving->GetFaces(), _result->GetFaces());
  QORPolyEdge* const inputEdge = GetOriginCell(border.workEdge)->CastToEdge();
  // If the lookup fell back on a face, the cast gives null and the work edge itself is reported.
  QORPolyEdge* const edge = inputEdge ? inputEdge : border.workEdge;

  if (_observer) _observer->BeginFace();
  if (_advancedObserver) _advancedObserver->BeginBorderFace(edge);
  int triangle = 0;
  for (const BorderFace::Quad& quad : border.quads)
    for (const auto& codes : Codes[isAgainst][quad.isCutFromFirstSheet]) {
      ++triangle;
      if (_observer)
        _observer->AddTriangle(triangle, origin, border.workFace->inputTriangles[quad.triangle - 1]);
      if (_advancedObserver)
        _advancedObserver->AddBorderTriangle(triangle, edge, quad.curveVertex, codes[0], codes[1]);
    }
  if (_observer) _observer->EndFace(result, origin);
  if (_advancedObserver) _advancedObserver->EndBorderFace(result, edge);
}
