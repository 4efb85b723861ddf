// The sides of all triangles are sorted by their bars: where just two meet, they are neighbours, and a flood
// over neighbours gives a *sheet*. On the way it notes who turns otherwise than the first triangle, and in
// the end the fewer are to turn over. Triangles on the same three places are *copies*, and stand side by side
// once they are sorted by these. Both take n log n steps for n triangles.
//
// Some triangles stand for those of several faces, as in a wall that two solids share. Their *list* says how
// often each face lies there, and which way round.

#include "PolyOverlaySheetTurns.h"

#include <algorithm>
#include <array>
#include <functional>
#include <set>
#include <span>
#include <tuple>
#include <utility>
#include <vector>

#include "PolyBarTriangles.h"
#include "PolyDisjointSets.h"
#include "PolyMeshShells.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTriangleListTable.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVolumeFiliation.h"
#include "PolyWeldPoints.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayOperandEditor.h"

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
    const bool isClosed = std::ranges::all_of(
        sheet, [&](const Neighbour& own) { return neighbours[own.triangle].size() == 3; });
    for (const Neighbour& own : sheet)
      members.push_back({triangles[own.triangle], nbSheets, own.isTurned == turnsFewer, isClosed});
    ++nbSheets;
  }
  return members;
}

HRESULT UnifyTurns(const QORPolyBodyOverlay& overlay, std::span<const SheetMember> sheets) {
  for (const auto& [triangle, sheet, isTurned, isInClosed] : sheets) {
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

HRESULT TurnTrianglesOutwards(const QORPolyBodyOverlay& overlay) {
  std::vector<SheetMember> members;
  std::vector<std::array<QORMathPoint, 3>> points;
  for (const Triangle& triangle : OverlayFaceIterator(overlay)) {
    std::array<QORMathPoint, 3> corners;
    if (!IsInPlay(overlay, triangle) || FAILED(GetTrianglePositions(overlay, triangle, corners.data())))
      continue;
    members.push_back({triangle, 0, false});
    points.push_back(corners);
  }
  const std::vector<char> isInsideOut = Poly::FindTurnedTriangles(points, /*doubtsOpen=*/true);
  for (std::size_t i = 0; i < members.size(); ++i) members[i].isTurned = isInsideOut[i] != 0;
  return UnifyTurns(overlay, members);
}

HRESULT RemoveCopies(const QORPolyBodyOverlay& overlay) {
  struct Member {
    std::array<int, 3> corners;  // numbers of positions
    Triangle triangle;
    int place;  // the number of the first member with these corners
    bool hasCopies;
    int turns;  // how many lie here, less those that turn the other way
  };
  std::vector<Member> members;
  std::vector<QORMathPoint> points;
  for (const Triangle& triangle : OverlayFaceIterator(overlay)) {
    QORMathPoint corners[3];
    if (!IsInPlay(overlay, triangle) || FAILED(GetTrianglePositions(overlay, triangle, corners))) continue;
    // Copies on the same vertices are one triangle already, which has a list.
    QORPolyOverlayFace* const face = overlay.GetFace(triangle.cellId);
    FiliationList sheets;
    GetTriangleOwnFiliation(face, triangle.triangle, sheets);
    int turns = 0;
    for (const FiliationEntry& sheet : sheets) turns += sheet.second;
    members.push_back({{}, triangle, 0, face->lists && face->lists->HasList(triangle.triangle), turns});
    points.insert(points.end(), corners, corners + 3);
  }
  const std::vector<int> numbers = Poly::WeldPoints(points, overlay.GetThreadMode());
  for (std::size_t i = 0; i < members.size(); ++i) {
    auto& corners = members[i].corners;
    std::copy_n(&numbers[3 * i], 3, corners.begin());
    std::rotate(std::begin(corners), std::ranges::min_element(corners), std::end(corners));
    if (corners[1] > corners[2]) {
      std::swap(corners[1], corners[2]);
      members[i].turns *= -1;
    }
  }
  std::ranges::sort(members, {},
                    [](const Member& member) { return std::tuple(member.corners, member.triangle); });
  for (int i = 0; i < std::ssize(members); ++i) {
    const bool isCopy = i > 0 && members[i].corners == members[i - 1].corners;
    members[i].place = isCopy ? members[i - 1].place : i;
    if (!isCopy) continue;
    members[members[i].place].hasCopies = true;
    members[members[i].place].turns += members[i].turns;
  }
  if (std::ranges::none_of(members, &Member::hasCopies)) return S_FALSE;

  // Places with copies that hang together belong to one wall, or to none.
  Poly::TriangleList places(members.size());
  for (int i = 0; i < std::ssize(members); ++i)
    if (members[i].place == i) places[i] = members[i].corners;
  Poly::DisjointSets regions(static_cast<int>(members.size()));
  std::vector<int> ends;
  const auto hasCopies = [&](const auto& side) { return members[side.triangle].hasCopies; };
  Poly::BarTriangles(places, static_cast<int>(points.size()))
      .ForEachBar([&](int, int, Poly::BarTriangles::Sides sides) {
        const auto first = std::ranges::find_if(sides, hasCopies);
        if (first == sides.end()) return;
        for (const auto& side : sides)
          if (hasCopies(side)) regions.Unite(first->triangle, side.triangle);
        if (sides.size() > 2 && !std::ranges::all_of(sides, hasCopies)) ends.push_back(first->triangle);
      });
  std::vector<bool> areWalls(members.size());
  for (const int place : ends) areWalls[regions.Find(place)] = true;
  // An insert fills its cavity, unless all triangles are there once for each side.
  const auto isPlace = [&](const Member& member) { return &member == &members[member.place]; };
  if (std::ranges::any_of(members, [&](const Member& own) { return isPlace(own) && !own.hasCopies; }))
    for (const Member& own : members)
      if (isPlace(own) && own.hasCopies && own.turns == 0) areWalls[regions.Find(own.place)] = true;

  HRESULT code = S_OK;
  std::set<unsigned> emptied;
  for (int i = 0; i < std::ssize(members) && SUCCEEDED(code); ++i) {
    const auto& [face, triangle] = members[i].triangle;
    if (!members[members[i].place].hasCopies || areWalls[regions.Find(members[i].place)]) continue;
    if (members[i].place == i) {
      if (const auto& lists = overlay.GetFace(face)->lists) lists->ClearList(triangle);
      continue;
    }
    QORPolyMeshImpl* const mesh = overlay.GetFace(face)->RebuildEditableMesh();
    code = mesh ? mesh->RemoveTriangle(triangle) : E_FAIL;
    if (mesh && mesh->GetNbTriangles() == 0) emptied.insert(face);
  }
  for (const unsigned id : emptied)
    if (QORPolyOverlayCell* cell = overlay.GetCell(id); SUCCEEDED(code))
      code = QORPolyOverlayOperandEditor::DeleteCell(cell, /*keepContacts=*/false);
  return code;
}

}  // namespace PolyOverlay
