// Finds the images of the ids before anything is cut, and ties them afterwards.
#include <algorithm>

#include "ExactConformityIdToCV.h"
#include "PolyExceptionHR.h"
#include "PolyForEachRange.h"
#include "PolyOverlayImplicitElements.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentMerge.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayPermanentMesh.h"
#include "QORPolySqDistanceMin.h"

using namespace PolyOverlay;
using Poly::ThrowIfFailed;
using IdToCV = QORPolyOverlayExactConformity::IdToCV;

// Rounds the positions of all ids before it registers anything, since places on bars and in
// triangles are measured from these positions. Ids up to the number of mesh vertices belong to
// those vertices, and the arrangement's new ones follow directly. Slot 0 of the tables stays
// unused.
IdToCV::IdToCV(QORPolyBodyOverlay& overlay, const QORPolyOverlayPermanentMesh& mesh,
               const Triangulator& triangulator, const std::vector<std::shared_ptr<Observer>>& observers)
    : _overlay(overlay),
      _mesh(mesh),
      _triangulator(triangulator),
      _observers(observers),
      _firstNewId(mesh.GetNbVertices() + 1),
      _positions(triangulator.GetLastVertexId() + 1),
      _images(_positions.size()),
      _idOfVertex(_firstNewId) {
  Tell(&Observer::ReactToNbIds, triangulator.GetLastVertexId());
  constexpr std::size_t IdsPerTask = 256;
  const auto round = [&](std::size_t begin, std::size_t end, unsigned) {
    // A task writes only the positions in its own range, so the tasks need no lock between them.
    for (int id = std::max(1, static_cast<int>(begin)); id < static_cast<int>(end); ++id)
      if (IsNew(id))
        _positions[id] = triangulator.GetNewVertexPoint(id)->GetApproximation();
      else
        mesh.GetVertexPosition(id, _positions[id]);
  };
  Poly::ForEachRange(_positions.size(), IdsPerTask, round, overlay.GetThreadMode());

  triangulator.ForEachVertexFiliation([&](int id, Triangulator::Filiation elements) {
    Tell(&Observer::ReactToBeginId, id);
    for (const Poly::MeshElement32 element : elements) RegisterElement(id, element);
    Tell(&Observer::ReactToEndId);
  });
}

void IdToCV::RegisterElement(int id, Poly::MeshElement32 element) {
  // Vertices at one position share an id: if 4 and 9 coincide under id 4, entry 9 holds 4.
  // `ReplaceTriangle` needs this to recognise the corners of a triangle among the vertices of its
  // pieces.
  if (element.IsVertex()) _idOfVertex[element.GetIndex()] = id;
  ThrowIfFailed(_mesh.VisitVertexElements(element, [&](QORPolyOverlayCell* cell, int vertex) {
    Tell(&Observer::ReactToIdxFromVertex, *cell, vertex);
    Register(id, cell, vertex);
    return S_OK;
  }));
  ThrowIfFailed(_mesh.VisitBarElements(element, [&](QORPolyOverlayCell* cell, int a, int b) {
    Tell(&Observer::ReactToIdxFromBar, *cell, a, b);
    RegisterOnBar(id, cell, a, b);
    return S_OK;
  }));
  ThrowIfFailed(_mesh.VisitTriangleElements(element, [&](QORPolyOverlayFace* face, int triangle, int) {
    Tell(&Observer::ReactToIdxFromTriangle, *face, triangle);
    RegisterInTriangle(id, face, triangle);
    return S_OK;
  }));
}

IdToCV::Image* IdToCV::FindImage(int id, const QORPolyOverlayFace* face) {
  for (Image& image : _images[id])
    if (image.cell == face) return &image;
  return nullptr;
}

// Keeps one image per face and lets the smallest real vertex win: 0, 7 and 5 registered in turn
// leave 5. A 0 never displaces a vertex, so a place inside a bar or triangle takes over a vertex
// that the face already has for this id. Other cells get a further image on each call.
void IdToCV::Register(int id, QORPolyOverlayCell* cell, int vertex) {
  Image* const inFace = cell->AsFace() ? FindImage(id, cell->AsFace()) : nullptr;
  if (!inFace)
    _images[id].push_back({cell, vertex});
  else if (vertex != 0 && (inFace->vertex == 0 || vertex < inFace->vertex))
    inFace->vertex = vertex;
}

// Weighs the two ends by the distance from `a`: on a bar of length 4, a position 1 away gives t =
// sqrt(1 / 16) = 0.25 and the weights 0.75 and 0.25. Rounding can push the position past `b`,
// hence the limit of 1. A bar without length yields `a`.
QORPolyCellPoint IdToCV::LocateOnBar(int id, const QORPolyOverlayCell* cell, int a, int b) const {
  QORMathPoint from, to;
  ThrowIfFailed(FirstFailure(cell->GetVertexPosition(a, from), cell->GetVertexPosition(b, to)));
  const double square = from.SquareDistanceTo(to);
  const double t =
      square > 0 ? std::min(1.0, std::sqrt(from.SquareDistanceTo(GetPosition(id)) / square)) : 0.0;
  return {cell->cell, QORPolyMeshPointDef(a, b, 1 - t, t)};
}

// On an edge the id is only noted, because its vertex does not exist until `SplitEdgeBar` makes it
// and adds the image. In a face the image is registered at once with vertex 0.
void IdToCV::RegisterOnBar(int id, QORPolyOverlayCell* cell, int a, int b) {
  _barsToSplit.Insert(Bar(cell, a, b));
  if (cell->AsEdge()) {
    std::vector<int>& ids = _idsOnEdgeBars[Bar(cell, a, b)];
    // All elements of an id are registered before the next id begins, so a look at the last entry
    // is enough to drop a repeat.
    if (ids.empty() || ids.back() != id) ids.push_back(id);
    return;
  }
  _facePlaces.push_back({id, cell->AsFace(), LocateOnBar(id, cell, a, b)});
  Register(id, cell, 0);
}

// Takes the weights from the closest point of the triangle, because a rounded position need not
// lie in its plane. They serve later to interpolate a normal.
void IdToCV::RegisterInTriangle(int id, QORPolyOverlayFace* face, int triangle) {
  int v[3];
  QORMathPoint p[3];
  ThrowIfFailed(GetTriangleVerticesAndPositions(face, triangle, v, p));
  double square = 0, w[3] = {1, 0, 0};
  Poly::SqDistanceMin::PointTriangle(GetPosition(id), p[0], p[1], p[2], square, w[0], w[1], w[2], HUGE_VAL);
  _facePlaces.push_back(
      {id, face, {face->cell, QORPolyMeshPointDef(triangle, v[0], v[1], v[2], w[0], w[1], w[2])}});
  Register(id, face, 0);
}

// Relies on `Subdivide` having replaced the 0 of each face image by a vertex, since the tips are
// made from these numbers.
void IdToCV::MergeImages() {
  _overlay.SwitchToExactArithmetic();
  std::vector<QORPolyOverlayTip*> allTips;
  KeySet<QORPolyOverlayTip*> tips;
  for (int id = 1; id < std::ssize(_images); ++id) {
    auto& images = _images[id];
    if (images.size() == 1) Tell(&Observer::ReactToSingleImage, id, *images[0].cell, images[0].vertex);
    // Faces that share a vertex may have got the same bars and pieces there, which have to be tied as well.
    if (images.size() == 1 && !images[0].cell->AsFace())
      allTips.push_back(images[0].cell->GetOrAddTip(images[0].vertex));
    if (images.size() < 2) continue;
    // Sorting by tip key makes the order in which tips and points are created independent of the
    // order of registration.
    std::sort(images.begin(), images.end(),
              [](const Image& a, const Image& b) { return Tip(a.cell, a.vertex) < Tip(b.cell, b.vertex); });
    tips.RemoveAll();
    for (const Image& image : images) {
      QORPolyOverlayTip* tip = image.cell->GetOrAddTip(image.vertex);
      if (!tip) Poly::ThrowExceptionHR(E_FAIL);
      tips.Insert(tip);
    }
    QORPolyOverlayPoint* point = nullptr;
    // Every pair is tied directly, not just neighbours in the list: three tips give the points
    // 0-1, 0-2 and 1-2.
    for (unsigned i = 0; i < tips.Size(); ++i)
      for (unsigned j = i + 1; j < tips.Size(); ++j)
        ThrowIfFailed(AddPermanentPoint(_overlay, tips[i], tips[j], point));
    allTips.insert(allTips.end(), tips.begin(), tips.end());
    Tell(&Observer::ReactToMergedTips, id, tips);
  }
  // Comes after the loop because a bar or triangle can be tied only when the tips at all its
  // corners are.
  ThrowIfFailed(AddImplicitElementsOnTips(_overlay, allTips));
}
