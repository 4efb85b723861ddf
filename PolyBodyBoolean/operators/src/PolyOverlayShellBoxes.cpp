#include "PolyOverlayShellBoxes.h"

#include <algorithm>
#include <array>
#include <unordered_map>
#include <vector>

#include "PolyDisjointSets.h"
#include "PolyWeldPoints.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathBox.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

std::vector<QORMathBox> GetShellBoxes(const QORPolyOverlayOperand& operand, Poly::ThreadMode mode) {
  std::vector<QORMathPoint> points;
  std::vector<std::array<int, 3>> triangles;
  for (const QORPolyOverlayFace* face : operand.faces) {
    const auto first = static_cast<int>(points.size()) - 1;  // vertices count from 1
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      auto& [a, b, c] = triangles.emplace_back();
      if (FAILED(face->mesh->GetTriangle(triangle, a, b, c))) return {};
      for (int* corner : {&a, &b, &c}) *corner += first;
    }
    for (int vertex = 1; vertex <= face->mesh->GetMaxVertexIndex(); ++vertex)
      face->mesh->GetVertexPosition(vertex, points.emplace_back());
  }
  const std::vector<int> places = Poly::WeldPoints(points, mode);
  Poly::DisjointSets shells(static_cast<int>(points.size()));
  for (const auto& corners : triangles)
    for (const int k : {1, 2}) shells.Unite(places[corners[0]], places[corners[k]]);
  std::unordered_map<int, QORMathBox> boxes;
  for (const auto& corners : triangles) {
    QORMathBox& box = boxes[shells.Find(places[corners[0]])];
    for (const int corner : corners) box.AddInside(points[places[corner]]);
  }
  std::vector<QORMathBox> list;
  for (const auto& [shell, box] : boxes) list.push_back(box);
  return list;
}

}  // namespace

bool DoShellBoxesMeet(const QORPolyOverlayOperand& operand, Poly::ThreadMode mode) {
  std::vector<QORMathBox> boxes = GetShellBoxes(operand, mode);
  QORMathBox all;
  for (const QORMathBox& box : boxes) all.AddInside(box);
  int axis = 0;
  for (const int other : {1, 2})
    if (all.GetDiagonal()[other] > all.GetDiagonal()[axis]) axis = other;
  std::ranges::sort(boxes, {}, [axis](const QORMathBox& box) { return box.GetLow()[axis]; });
  for (auto box = boxes.begin(); box != boxes.end(); ++box)
    for (auto next = box + 1; next != boxes.end() && next->GetLow()[axis] <= box->GetHigh()[axis]; ++next)
      if (box->IsIntersecting(*next)) return true;
  return false;
}

}  // namespace PolyOverlay
