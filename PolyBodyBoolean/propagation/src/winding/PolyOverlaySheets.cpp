/*
 * Numbers the sheets of a whole overlay and visits the bars at which they meet. Build splits the
 * faces in parallel and then numbers the sheets one face after the other, so the numbers do not
 * depend on the threads. An untouched face that needs no split is kept as one sheet, listed with
 * triangle 0. Find and GetTriangles translate between triangles and numbers, and ForEachBar uses
 * both the sheets and the plain bars, so Build must run first.
 */
#include "PolyOverlaySheets.h"

#include <algorithm>

#include "PolyIndexLoops.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayWholeFaces.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORIPolySurfaceVertexLine.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

void OverlaySheets::Build(QORPolyBodyOverlay& overlay, Poly::FunctionRef<bool(Face*, int triangle)> accepts,
                          bool hasToSeeBorders, Poly::ThreadMode mode) {
  plainBars.assign(overlay.GetMaxCellId() + 1, {});
  _sheets.assign(plainBars.size(), {});
  _numbers.assign(plainBars.size(), NoSheet);
  _first.clear();
  const std::vector<Face*> faces = CollectFaceCells(overlay);
  // Threads write neighbouring entries at the same time. A vector of bool would pack them into
  // shared words, and writes would be lost.
  std::vector<char> isAccepted(faces.size(), true);
  Poly::ForEachIndex(faces.size(), 1, mode, [&](int i) {
    Face* const face = faces[i];
    const bool isWhole = face->IsUntouched();
    // An untouched face is accepted or refused as a whole, so triangle 0 is asked for it.
    isAccepted[i] = face->mesh->GetNbTriangles() > 0 && (!isWhole || accepts(face, 0));
    if (!isAccepted[i]) return;
    PlainBars bars;
    bars.Build(*face);
    PlainSheets sheets;
    sheets.Build(*face, bars, [&](int triangle) { return isWhole || accepts(face, triangle); });
    // The walk over the edges of an untouched face sees no other borders.
    if (isWhole && sheets.GetNbSheets() <= 1 && !(hasToSeeBorders && bars.HasBorderWithoutEdge())) return;
    plainBars[face->id] = std::move(bars);
    _sheets[face->id] = std::move(sheets);
  });

  for (std::size_t i = 0; i < faces.size(); ++i) {
    if (!isAccepted[i]) continue;
    Face* const face = faces[i];
    const PlainSheets& sheets = _sheets[face->id];
    // The count so far is the number of the face's first sheet. If a whole face has 0, a face with
    // three sheets gets 1 to 3 and the next one starts at 4; sheet 2 of the middle face is then 1
    // + 2 = 3.
    _numbers[face->id] = GetCount();
    if (!sheets.IsBuilt()) {
      _first.emplace_back(face, 0);
      continue;
    }
    SpreadOverTriangles(face);
    for (int sheet = 0; sheet < sheets.GetNbSheets(); ++sheet)
      _first.emplace_back(face, sheets.GetTriangles(sheet)[0]);
  }
}

int OverlaySheets::Find(const Face* face, int triangle) const {
  const int first = _numbers[face->id];
  if (first == NoSheet || !_sheets[face->id].IsBuilt()) return first;
  const int sheet = _sheets[face->id].GetSheet(triangle);
  return sheet == NoSheet ? NoSheet : first + sheet;
}

std::span<const int> OverlaySheets::GetTriangles(int sheet) const {
  static constexpr int WholeFace = 0;
  const auto& [face, triangle] = _first[sheet];
  // The span for a whole face holds just the 0, not the triangles. It points to a static value and
  // so stays valid after the return.
  if (triangle == 0) return {&WholeFace, 1};
  return _sheets[face->id].GetTriangles(sheet - _numbers[face->id]);
}

// The span given to the visitor lies in a buffer that the next bar overwrites, so it must not be
// kept.
void OverlaySheets::ForEachBar(Poly::FunctionRef<void(std::span<const OrientedTriangle>)> visit) const {
  std::vector<std::vector<bool>> isDone(_sheets.size());  // by the id of the face and 3 * triangle + edge
  std::vector<OrientedTriangle> onBar;
  const auto visitBar = [&](Face* face, int a, int b) {
    onBar.clear();
    for (const OrientedTriangle& around : EdgeOrbit(face, a, b))
      if (Find(around.face, around.triangle) != NoSheet) onBar.push_back(around);
    // A bar between whole faces belongs to the one with the lowest id, and one that reaches others to these.
    const auto isAhead = [&](const OrientedTriangle& around) {
      return _sheets[around.face->id].IsBuilt() || around.face->id < face->id;
    };
    if (!_sheets[face->id].IsBuilt() && std::ranges::any_of(onBar, isAhead)) return;
    for (const OrientedTriangle& around : onBar)
      if (std::vector<bool>& done = isDone[around.face->id]; _sheets[around.face->id].IsBuilt()) {
        // The flags of a face get their size when a bar first reaches it; later calls change
        // nothing.
        done.resize(3 * (around.face->mesh->GetMaxTriangleIndex() + std::size_t{1}));
        // Marks the sides of all triangles on the bar, also in other faces, so that the bar is not
        // visited again from there. Edge 2 of triangle 7 has the index 23.
        done[3 * around.triangle + (around.code & OrientedTriangle::RotationMask)] = true;
      }
    if (!onBar.empty()) visit(onBar);
  };

  for (int sheet = 0; sheet < GetCount(); ++sheet) {
    const auto& [face, first] = _first[sheet];
    if (first == 0) {
      for (const QORPolyEdge* edge : face->GetPolyFace()->GetEdges())
        if (const QORIPolySurfaceVertexLine* const line = face->GetEdgeLineOfPolyEdge(edge)) {
          // An untouched face is the same all along an edge, so the first bar of the line stands
          // for the whole edge.
          const int start = line->GetFirstVertex();
          visitBar(face, line->GetSurfaceVertex(start), line->GetSurfaceVertex(line->GetNextVertex(start)));
        }
      continue;
    }
    // The reference stays valid while visitBar resizes the flags. They may still be empty, which
    // is why the size is tested before each look.
    const std::vector<bool>& done = isDone[face->id];
    for (const int triangle : GetTriangles(sheet))
      for (int edge = 0; edge < 3; ++edge) {
        const std::size_t side = 3 * triangle + edge;
        const int across = plainBars[face->id].GetAcross(triangle, edge).triangle;
        // A side with a neighbour across a plain bar lies inside the sheet, so only the sides on
        // its border are left.
        if (_sheets[face->id].GetSheet(across) != NoSheet || (side < done.size() && done[side])) continue;
        const OrientedTriangle corners(face, triangle, edge);
        visitBar(face, corners.vertex[0], corners.vertex[1]);
      }
  }
}

}  // namespace PolyOverlay
