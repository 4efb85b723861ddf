// Where just two triangles meet at a bar, they are neighbours, and a flood over neighbours gives a *sheet*.
// On the way it notes who turns otherwise than the first triangle, and in the end the fewer are to turn over.
// Vertices tell first who meets, since solids that lie on each other mostly have vertices of their own. Sides
// that are left then meet where they lie in the same place, as in files that give each triangle its own
// corners. Triangles on the same three places are *copies*, and stand side by side once they are sorted by
// these. Both take n log n steps for n triangles.

#include "PolyOverlaySheetTurns.h"

#include <algorithm>
#include <array>
#include <iterator>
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
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyWeldPoints.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayOperandEditor.h"

namespace PolyOverlay {

std::vector<SheetMember> FindSheets(const QORPolyBodyOverlay& overlay) {
  std::vector<Triangle> triangles;
  std::vector<Tip> tips;  // of the corners, three for each triangle
  std::vector<QORMathPoint> points;
  for (const Triangle& triangle : OverlayFaceIterator(overlay)) {
    Tip ownTips[3];
    QORMathPoint ownPoints[3];
    if (FAILED(GetTriangleTipHandles(overlay, triangle, ownTips)) ||
        FAILED(GetTrianglePositions(overlay, triangle, ownPoints)))
      continue;
    triangles.push_back(triangle);
    tips.insert(tips.end(), ownTips, ownTips + 3);
    points.insert(points.end(), ownPoints, ownPoints + 3);
  }

  struct Neighbour {
    int triangle = -1;
    bool isTurned = false;
  };
  std::vector<std::array<Neighbour, 3>> neighbours(triangles.size());  // by side
  const auto joinPairs = [&](const std::vector<int>& numbers) {
    Poly::TriangleList corners(triangles.size());
    for (std::size_t i = 0; i < corners.size(); ++i) std::copy_n(&numbers[3 * i], 3, corners[i].begin());
    Poly::BarTriangles(corners, static_cast<int>(numbers.size()))
        .ForEachBar([&](int, int, Poly::BarTriangles::Sides sides) {
          std::vector<Poly::BarTriangles::Side> open;
          std::ranges::copy_if(sides, std::back_inserter(open), [&](const auto& side) {
            return neighbours[side.triangle][side.corner].triangle < 0;
          });
          if (open.size() != 2) return;
          const bool isTurned = open[0].isForward == open[1].isForward;
          neighbours[open[0].triangle][open[0].corner] = {open[1].triangle, isTurned};
          neighbours[open[1].triangle][open[1].corner] = {open[0].triangle, isTurned};
        });
  };
  std::vector<Tip> sorted = tips;
  std::ranges::sort(sorted);
  std::vector<int> numbers(tips.size());
  std::ranges::transform(tips, numbers.begin(), [&sorted](const Tip& tip) {
    return static_cast<int>(std::ranges::lower_bound(sorted, tip) - sorted.begin());
  });
  joinPairs(numbers);
  joinPairs(Poly::WeldPoints(points, overlay.GetThreadMode()));

  std::vector<SheetMember> members;
  std::vector<bool> isVisited(triangles.size());
  int nbSheets = 0;
  for (std::size_t start = 0; start < triangles.size(); ++start) {
    if (isVisited[start]) continue;
    std::vector<Neighbour> sheet{{static_cast<int>(start), false}};
    isVisited[start] = true;
    for (std::size_t i = 0; i < sheet.size(); ++i)
      for (const Neighbour& next : neighbours[sheet[i].triangle]) {
        if (next.triangle < 0 || isVisited[next.triangle]) continue;
        isVisited[next.triangle] = true;
        sheet.push_back({next.triangle, sheet[i].isTurned != next.isTurned});
      }
    const auto nbTurned = std::ranges::count(sheet, true, &Neighbour::isTurned);
    const bool turnsFewer = 2 * nbTurned <= std::ssize(sheet);
    const bool isClosed = std::ranges::all_of(sheet, [&](const Neighbour& own) {
      return std::ranges::none_of(neighbours[own.triangle],
                                  [](const Neighbour& next) { return next.triangle < 0; });
    });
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
    members.push_back({{}, triangle, 0, false, 1});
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
    if (members[i].place == i || areWalls[regions.Find(members[i].place)]) continue;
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
