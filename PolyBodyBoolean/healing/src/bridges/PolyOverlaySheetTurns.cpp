#include "PolyOverlaySheetTurns.h"

#include <algorithm>
#include <tuple>
#include <utility>
#include <vector>

#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

std::vector<SheetMember> FindSheets(const QORPolyBodyOverlay& overlay) {
  struct Side {
    std::pair<Tip, Tip> bar;
    int triangle;
    bool isReversed;
  };
  std::vector<Triangle> triangles;
  std::vector<Side> sides;
  for (const Triangle& triangle : OverlayFaceIterator(overlay)) {
    Tip corners[3];
    if (FAILED(GetTriangleTipHandles(overlay, triangle, corners))) continue;
    for (int i = 0; i < 3; ++i) {
      const Tip &a = corners[i], &b = corners[(i + 1) % 3];
      sides.push_back({std::minmax(a, b), static_cast<int>(triangles.size()), b < a});
    }
    triangles.push_back(triangle);
  }
  std::ranges::sort(sides, {}, [](const Side& side) { return std::tuple(side.bar, side.triangle); });

  struct Neighbour {
    int triangle;
    bool isTurned;
  };
  std::vector<std::vector<Neighbour>> neighbours(triangles.size());
  for (std::size_t first = 0, end; first < sides.size(); first = end) {
    for (end = first + 1; end < sides.size() && sides[end].bar == sides[first].bar;) ++end;
    const Side &a = sides[first], &b = sides[end - 1];
    if (end - first != 2) continue;
    const bool isTurned = a.isReversed == b.isReversed;
    neighbours[a.triangle].push_back({b.triangle, isTurned});
    neighbours[b.triangle].push_back({a.triangle, isTurned});
  }

  std::vector<SheetMember> members;
  std::vector<bool> isVisited(triangles.size());
  int nbSheets = 0;
  for (std::size_t start = 0; start < triangles.size(); ++start) {
    if (isVisited[start]) continue;
    std::vector<Neighbour> sheet{{static_cast<int>(start), false}};
    isVisited[start] = true;
    for (std::size_t i = 0; i < sheet.size(); ++i)
      for (const Neighbour& next : neighbours[sheet[i].triangle]) {
        if (isVisited[next.triangle]) continue;
        isVisited[next.triangle] = true;
        sheet.push_back({next.triangle, sheet[i].isTurned != next.isTurned});
      }
    const auto nbTurned = std::ranges::count(sheet, true, &Neighbour::isTurned);
    const bool turnsFewer = 2 * nbTurned <= std::ssize(sheet);
    for (const Neighbour& own : sheet)
      members.push_back({triangles[own.triangle], nbSheets, own.isTurned == turnsFewer});
    ++nbSheets;
  }
  return members;
}

HRESULT UnifyTurns(const QORPolyBodyOverlay& overlay) {
  for (const auto& [triangle, sheet, isTurned] : FindSheets(overlay)) {
    if (!isTurned) continue;
    QORPolyOverlayFace* const face = overlay.GetFace(triangle.cellId);
    QORPolyMeshImpl* const mesh = face->RebuildEditableMesh();
    int corners[3];
    if (!mesh || FAILED(mesh->GetTriangle(triangle.triangle, corners))) return E_FAIL;
    std::swap(corners[1], corners[2]);
    if (const HRESULT code = mesh->UpdateTriangle(triangle.triangle, corners); FAILED(code)) return code;
    // What the triangle bounds stays on its side.
    const int operand = face->operand->index;
    SetTriangleFirstWN(face, triangle.triangle, -GetTriangleFirstWN(face, triangle.triangle, operand),
                       operand);
  }
  return S_OK;
}

}  // namespace PolyOverlay
