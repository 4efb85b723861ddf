#include "QORPolyOverlayFaceFlood.h"

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlayTriangleState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayBodyBuilder.h"
#include "QORPolyOverlayFace.h"

using namespace PolyOverlay;

QORPolyOverlayOperatorBodyBuilder::FaceFlood::FaceFlood(QORPolyOverlayOperatorBodyBuilder& rules,
                                                        QORPolyOverlayBodyBuilder& builder)
    : _rules(rules),
      _builder(builder),
      _comparesFiliation(rules._overlay->GetOptions().DoBuildTopoConsistentFiliation()) {}

HRESULT QORPolyOverlayOperatorBodyBuilder::FaceFlood::AddFace(QORPolyOverlayFace* face) {
  _face = face;
  HRESULT code = ClassifyAll();
  FindSharedVertices();
  for (std::size_t triangle = 1; triangle < _states.size() && SUCCEEDED(code); ++triangle)
    if (_states[triangle].side != 0 && !_states[triangle].isVisited)
      code = AddPatch(static_cast<int>(triangle));
  return code;
}

HRESULT QORPolyOverlayOperatorBodyBuilder::FaceFlood::ClassifyAll() {
  _states.assign(_face->mesh->GetMaxTriangleIndex() + 1, {});
  for (const int triangle : QORIPolyMeshTriangleIterator(*_face->mesh)) {
    if (IsTriangleKept(_face, triangle)) continue;
    int side = 0, position = Exterior;
    HRESULT code = _rules.ClassifyTriangle(_face, triangle, side, position);
    if (SUCCEEDED(code) && side == 0) code = _rules.UniteRejectedVolumes(_face, triangle);
    if (FAILED(code)) return code;
    _states[triangle].side = static_cast<std::int8_t>(side < 0 ? -1 : side > 0);
  }
  return S_OK;
}

void QORPolyOverlayOperatorBodyBuilder::FaceFlood::FindSharedVertices() {
  _isShared.assign(_face->mesh->GetMaxVertexIndex() + 1, false);
  for (unsigned i = 0; i < _face->tips.Size(); ++i) _isShared[_face->tips.GetKey(i)] = true;
  if (_face->vertexCells->IsEmpty()) return;
  for (const int vertex : QORIPolySurfaceVertexIterator(*_face->mesh))
    if (_face->vertexCells->Find(vertex)) _isShared[vertex] = true;
}

HRESULT QORPolyOverlayOperatorBodyBuilder::FaceFlood::AddPatch(int seed) {
  int side = 0, position = Exterior;
  HRESULT code = _rules.ClassifyTriangle(_face, seed, side, position);
  if (SUCCEEDED(code)) code = _rules.RecordKeptVolumes(_face, seed, side, position);
  if (_comparesFiliation) GetTriangleFiliationSet(_face, seed, _seedFiliation);

  _stack.clear();
  Visit(seed);
  while (!_stack.empty() && SUCCEEDED(code)) {
    const int triangle = _stack.back();
    _stack.pop_back();
    int vertices[3];
    _face->mesh->GetTriangle(triangle, vertices);
    _builder.AddTriangle(triangle, vertices, _states[triangle].side);
    for (int corner = 0; corner < 3 && SUCCEEDED(code); ++corner) {
      if (_states[triangle].handledBars & (1 << corner)) continue;
      const OrientedTriangle current(_face, triangle, vertices, corner);
      if (!CrossPlainBar(current)) code = CrossBar(current);
    }
  }
  return FAILED(code) ? code : _builder.BuildFaces(_face, position == Interior);
}

void QORPolyOverlayOperatorBodyBuilder::FaceFlood::Visit(int triangle) {
  if (_states[triangle].isVisited) return;
  _states[triangle].isVisited = true;
  _stack.push_back(triangle);
}

bool QORPolyOverlayOperatorBodyBuilder::FaceFlood::IsConsistent(const OrientedTriangle& current,
                                                                const OrientedTriangle& next) {
  // Neighbours that are turned alike run along their common bar in opposite directions.
  if (next.face != _face ||
      _states[next.triangle].side * -next.GetOrientation() != _states[current.triangle].side)
    return false;
  return !_comparesFiliation || (SUCCEEDED(GetTriangleFiliationSet(_face, next.triangle, _filiation)) &&
                                 _filiation == _seedFiliation);
}

/// Nearly all bars lie inside the face, away from all contacts, between two triangles. Such a bar is crossed
/// here, with the mesh alone. Returns false, having done nothing, for all others.
bool QORPolyOverlayOperatorBodyBuilder::FaceFlood::CrossPlainBar(const OrientedTriangle& current) {
  const int a = current.vertex[0], b = current.vertex[1];
  int first = 0, second = 0;
  if ((_isShared[a] && _isShared[b]) || FAILED(_face->mesh->GetTriangleNeighborsOfBar(a, b, first, second)) ||
      !second)
    return false;

  const int triangle = first == current.triangle ? second : first;
  int vertices[3];
  _face->mesh->GetTriangle(triangle, vertices);
  const int corner = vertices[0] == b ? 0 : vertices[1] == b ? 1 : 2;
  if (vertices[(corner + 1) % 3] != a) return false;
  OrientedTriangle next(_face, triangle, vertices, corner);
  std::swap(next.vertex[0], next.vertex[1]);
  next.code |= OrientedTriangle::ReversedBit;
  if (!IsConsistent(current, next) || !_rules.CanMergeAcrossBar(false, current, {&next, 1}, {})) return false;

  _states[triangle].handledBars |= 1 << corner;
  Visit(triangle);
  return true;
}

HRESULT QORPolyOverlayOperatorBodyBuilder::FaceFlood::CrossBar(const OrientedTriangle& current) {
  const int a = current.vertex[0], b = current.vertex[1];
  const QORPolyOverlayTip *const tipA = _face->GetTip(a), *const tipB = _face->GetTip(b);
  if (tipA && tipB && FindLinkingPoint(tipA, tipB)) return S_FALSE;
  int edgeA = 0, edgeB = 0;
  if (FindEdgeOfBar(_face, a, b, edgeA, edgeB)) return S_FALSE;

  if (const HRESULT code = SortTrianglesAround(current); FAILED(code)) return code;
  QORPolyOverlayBar* bar = _face->GetBar(a, b);
  const bool hasSegment = bar && bar->segments;
  if (_kept.size() == 1 && IsConsistent(current, _kept[0]) &&
      _rules.CanMergeAcrossBar(hasSegment, current, _kept, _others)) {
    Visit(_kept[0].triangle);
    return S_OK;
  }
  if (hasSegment) return S_FALSE;
  if (!bar) bar = _face->GetOrAddBar(a, b);
  return bar && GetBarSegment(bar) ? S_FALSE : E_FAIL;
}

HRESULT QORPolyOverlayOperatorBodyBuilder::FaceFlood::SortTrianglesAround(const OrientedTriangle& current) {
  _kept.clear();
  _others.clear();
  _orbit.Init(_face, current.vertex[0], current.vertex[1]);
  for (const OrientedTriangle& around : _orbit) {
    int side = 0, position = Exterior;
    if (around.face == _face) {
      _states[around.triangle].handledBars |= 1 << (around.code & OrientedTriangle::RotationMask);
      if (around.triangle == current.triangle) continue;
      side = _states[around.triangle].side;
    } else if (!IsTriangleKept(around.face, around.triangle)) {
      if (const HRESULT code = _rules.ClassifyTriangle(around.face, around.triangle, side, position);
          FAILED(code))
        return code;
    }
    (side ? _kept : _others).push_back(around);
  }
  return S_OK;
}
