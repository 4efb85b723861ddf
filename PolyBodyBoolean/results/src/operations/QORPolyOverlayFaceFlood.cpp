/*
 * Gathers the kept triangles of one face into patches and hands each patch to the body builder.
 * The rules classify the triangles first; then the bars of the kept ones are crossed, by a quick
 * way that needs the mesh alone or by looking at everything around the bar. Neighbours are united
 * where nothing parts them, and elsewhere the bar gets a segment if no edge or point marks it
 * already. The states, seams and patches belong to the current face and are set anew by AddFace.
 */
#include "QORPolyOverlayFaceFlood.h"

#include <algorithm>

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlayResultServices.h"
#include "PolyOverlayTriangleState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayBodyBuilder.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"

using namespace PolyOverlay;

QORPolyOverlayOperatorBodyBuilder::FaceFlood::FaceFlood(QORPolyOverlayOperatorBodyBuilder& rules,
                                                        QORPolyOverlayBodyBuilder& builder)
    : _rules(rules),
      _builder(builder),
      _comparesFiliation(rules._overlay->GetOptions().DoBuildTopoConsistentFiliation()) {}

HRESULT QORPolyOverlayOperatorBodyBuilder::FaceFlood::AddFace(QORPolyOverlayFace* face) {
  _face = face;
  _seams.RemoveAll();
  if (face->origin)
    for (const QORPolyEdge* const edge : face->origin->CastToFace()->GetEdges())
      if (WasSeamOfTexture(*edge)) _seams.Insert(edge);
  HRESULT code = ClassifyAll();
  FindPlainBars();
  _patches = Poly::DisjointSets(static_cast<int>(_states.size()));
  // Number 0 is no triangle. Rejected triangles start no crossing and are never united, so they
  // stay alone in their sets.
  for (int triangle = 1; triangle < std::ssize(_states) && SUCCEEDED(code); ++triangle)
    if (_states[triangle].side != 0) code = CrossBars(triangle);
  return FAILED(code) ? code : AddPatches();
}

HRESULT QORPolyOverlayOperatorBodyBuilder::FaceFlood::ClassifyAll() {
  // This also clears the handled bars of the previous face. Triangles that are not in play keep
  // side 0, like rejected ones.
  _states.assign(_face->mesh->GetMaxTriangleIndex() + 1, {});
  for (const int triangle : QORIPolyMeshTriangleIterator(*_face->mesh)) {
    if (!IsInPlay(_face, triangle)) continue;
    int side = 0, position = Exterior;
    HRESULT code = _rules.ClassifyTriangle(_face, triangle, side, position);
    if (SUCCEEDED(code) && side == 0) code = _rules.UniteRejectedVolumes(_face, triangle);
    if (FAILED(code)) return code;
    // The rules may return any number, but IsConsistent compares signs, so 5 becomes 1 and -3
    // becomes -1.
    _states[triangle].side = static_cast<std::int8_t>(side < 0 ? -1 : side > 0);
  }
  return S_OK;
}

void QORPolyOverlayOperatorBodyBuilder::FaceFlood::FindPlainBars() {
  // The stored bars are moved out, so they serve for one visit of the face. Where there are none,
  // they are built from the face.
  _plainBars = _face->id < _rules._plainBars.size() ? std::move(_rules._plainBars[_face->id]) : PlainBars();
  if (!_plainBars.IsBuilt()) _plainBars.Build(*_face);
  _hasTip.assign(_face->mesh->GetMaxVertexIndex() + 1, false);
  _face->tips.ForEach([&](int vertex, const QORPolyOverlayTip*) { _hasTip[vertex] = true; });
}

// ---- bars ----

HRESULT QORPolyOverlayOperatorBodyBuilder::FaceFlood::CrossBars(int triangle) {
  OrientedTriangle current;
  current.face = _face;
  current.triangle = triangle;
  _face->mesh->GetTriangle(triangle, current.vertex);
  // The rotation brings each bar in turn to the first two places: (4, 7, 9) gives 4-7, then 7-9,
  // then 9-4. The code counts the rotations.
  for (current.code = 0; current.code < 3; ++current.code) {
    // A set bit means that the bar was already settled from another triangle.
    const bool isHandled = _states[triangle].handledBars & (1 << current.code);
    if (!isHandled && !CrossPlainBar(current))
      if (const HRESULT code = CrossBar(current); FAILED(code)) return code;
    std::rotate(current.vertex, current.vertex + 1, current.vertex + 3);
  }
  return S_OK;
}

// A neighbour with side 1 and orientation -1 gives 1 and fits a current side of 1; with
// orientation 1 it gives -1 and does not. A rejected neighbour gives 0 and never fits, since the
// current triangle is kept. The face is compared first because the states cover this face alone.
bool QORPolyOverlayOperatorBodyBuilder::FaceFlood::IsConsistent(const OrientedTriangle& current,
                                                                const OrientedTriangle& next) {
  // Neighbours that are turned alike run along their common bar in opposite directions.
  if (next.face != _face ||
      _states[next.triangle].side * -next.GetOrientation() != _states[current.triangle].side)
    return false;
  if (!_comparesFiliation) return true;
  GetTriangleFiliationSet(_face, current.triangle, _filiations[0]);
  GetTriangleFiliationSet(_face, next.triangle, _filiations[1]);
  return _filiations[0] == _filiations[1];
}

/// Nearly all bars lie inside the face, away from all contacts, between two triangles. Such a bar is crossed
/// here, with the mesh alone. Returns false, having done nothing, for all others.
bool QORPolyOverlayOperatorBodyBuilder::FaceFlood::CrossPlainBar(const OrientedTriangle& current) {
  const PlainBars::Side across = _plainBars.GetAcross(current.triangle, static_cast<int>(current.code));
  // No triangle across means that the bar is not plain, and CrossBar has to deal with it.
  if (across.triangle == 0) return false;
  // The bar may have got a contact since it was found to be plain.
  if (_hasTip[current.vertex[0]] && _hasTip[current.vertex[1]] &&
      HasContact(current.vertex[0], current.vertex[1]))
    return false;

  int vertices[3];
  _face->mesh->GetTriangle(across.triangle, vertices);
  OrientedTriangle next = current;
  next.triangle = across.triangle;
  // Edge e runs from corner e to the next, so the corner opposite is e + 2, modulo 3. For edge 2,
  // between corners 2 and 0, that is corner 1. The other two vertices are copied from the current
  // triangle, as they are shared.
  next.vertex[2] = vertices[(across.edge + 2) % 3];
  next.code = across.edge | OrientedTriangle::ReversedBit;
  if (!IsConsistent(current, next) || !_rules.CanMergeAcrossBar(false, current, {&next, 1}, {})) return false;

  // Marking the neighbour's bar keeps it from being crossed a second time from there.
  _states[next.triangle].handledBars |= 1 << across.edge;
  _patches.Unite(current.triangle, next.triangle);
  return true;
}

/// Returns true if a segment lies on the bar between two tips, or if a point joins them.
bool QORPolyOverlayOperatorBodyBuilder::FaceFlood::HasContact(int a, int b) const {
  const QORPolyOverlayBar* const bar = _face->GetBar(a, b);
  return (bar && bar->segments) || FindLinkingPoint(_face->GetTip(a), _face->GetTip(b));
}

// Returns S_OK if the triangles were united and S_FALSE if the bar parts them. Both let CrossBars
// go on; a failure ends the face.
HRESULT QORPolyOverlayOperatorBodyBuilder::FaceFlood::CrossBar(const OrientedTriangle& current) {
  const int a = current.vertex[0], b = current.vertex[1];
  const QORPolyOverlayTip *const tipA = _face->GetTip(a), *const tipB = _face->GetTip(b);
  if (tipA && tipB && FindLinkingPoint(tipA, tipB)) return S_FALSE;
  int edgeA = 0, edgeB = 0;
  const QORPolyOverlayEdge* const edge = FindEdgeOfBar(_face, a, b, edgeA, edgeB);
  // An edge of the face parts patches and needs no new segment. A texture seam is the exception,
  // and patches may join across it.
  if (edge && !_seams.Contains(edge->origin)) return S_FALSE;

  if (const HRESULT code = SortTrianglesAround(current); FAILED(code)) return code;
  QORPolyOverlayBar* bar = _face->GetBar(a, b);
  const bool hasSegment = bar && bar->segments;
  // With no other kept triangle the surface ends at the bar, and with two or more it branches, so
  // exactly one is needed to merge.
  if (_kept.size() == 1 && IsConsistent(current, _kept[0]) &&
      _rules.CanMergeAcrossBar(hasSegment, current, _kept, _others)) {
    _patches.Unite(current.triangle, _kept[0].triangle);
    return S_OK;
  }
  if (hasSegment) return S_FALSE;
  // A bar that parts patches must have a segment, and the face cannot be built if none can be had.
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
      // The mask drops the reversed bit and leaves the rotation, which is the number of the bar in
      // that triangle. The current triangle is marked as well, before it is left out of the lists.
      _states[around.triangle].handledBars |= 1 << (around.code & OrientedTriangle::RotationMask);
      if (around.triangle == current.triangle) continue;
      side = _states[around.triangle].side;
    } else if (IsInPlay(around.face, around.triangle)) {
      // The states do not cover other faces, so their triangles are classified on the spot. One
      // that is not in play keeps side 0 and goes to the others.
      if (const HRESULT code = _rules.ClassifyTriangle(around.face, around.triangle, side, position);
          FAILED(code))
        return code;
    }
    (side ? _kept : _others).push_back(around);
  }
  return S_OK;
}

// ---- patches ----

HRESULT QORPolyOverlayOperatorBodyBuilder::FaceFlood::AddPatches() {
  // The triangles of each patch are strung up behind its seed, from the highest down.
  const std::vector<int>& seeds = _patches.FindAll();
  const int end = static_cast<int>(_states.size());
  // Zero ends a chain. For the triangles 2, 5 and 8 with seed 2, 8 is hung behind 2 and then 5 is
  // put between them, which gives 2, 5, 8, 0.
  std::vector<int> next(end);
  for (int triangle = end - 1; triangle > 0; --triangle)
    if (const int seed = seeds[triangle]; seed != triangle)
      next[triangle] = std::exchange(next[seed], triangle);

  HRESULT code = S_OK;
  for (int seed = 1; seed < end && SUCCEEDED(code); ++seed)
    if (_states[seed].side != 0 && seeds[seed] == seed) code = AddPatch(seed, next);
  return code;
}

HRESULT QORPolyOverlayOperatorBodyBuilder::FaceFlood::AddPatch(int seed, const std::vector<int>& next) {
  int side = 0, position = Exterior;
  // The states hold no position, so the seed is classified again and speaks for its whole patch.
  HRESULT code = _rules.ClassifyTriangle(_face, seed, side, position);
  if (SUCCEEDED(code)) code = _rules.RecordKeptVolumes(_face, seed, side, position);
  if (FAILED(code)) return code;
  std::size_t size = 0;
  for (int triangle = seed; triangle != 0; triangle = next[triangle]) ++size;
  _builder.ReserveTriangles(size);
  for (int triangle = seed; triangle != 0; triangle = next[triangle]) {
    int vertices[3];
    _face->mesh->GetTriangle(triangle, vertices);
    // The side is passed for each triangle, because signs within a patch differ where neighbours
    // are turned against each other.
    _builder.AddTriangle(triangle, vertices, _states[triangle].side);
  }
  return _builder.BuildFaces(_face, position == Interior);
}
