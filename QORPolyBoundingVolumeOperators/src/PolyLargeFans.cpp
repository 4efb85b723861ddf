/*
 * Looks in each face of a tree for vertices where at least 64 triangles meet, and marks those that
 * lie side by side there with the number of their fan. The constructor has AddFace mark single
 * triangles first and then sums the marks up for each leaf, so that two leaves can be compared by
 * one number each. Without a fan both tables stay empty.
 */
#include "PolyLargeFans.h"

#include <algorithm>
#include <array>
#include <map>

#include "PolyTriangleFan.h"
#include "QORPolyBVHDescentSelf.h"
#include "QORPolyFace.h"

using namespace Poly::SelfChecks;

LargeFans::LargeFans(const QORBVHTree& tree) : _tree(&tree) {
  for (int i = 0; i < tree.GetNbNodes(); ++i)
    if (QORPolyBVHDescentSelf::IsFace(tree.GetNode(i))) AddFace(tree.GetNode(i));
  // GetFans points into the table of items, so the loop below must not run while that is empty.
  if (IsEmpty()) return;
  _ofLeaves.resize(tree.GetNbNodes());
  for (int i = 0; i < tree.GetNbNodes(); ++i) {
    const QORBVHNodeConst& node = tree.GetNode(i);
    if (!node.IsLeaf()) continue;
    const std::span fans(GetFans(node), tree.GetItems(node).size());
    // A leaf gets a number only if its triangles agree: marks 2, 2, 2 give 2, while 2, 2, 0 leave
    // the 0 from the resize.
    if (std::ranges::count(fans, fans[0]) == std::ssize(fans)) _ofLeaves[i] = fans[0];
  }
}

void LargeFans::AddFace(const QORBVHNodeConst& node) {
  constexpr int Large = 64;
  const std::span<const QORBVHItem> items = _tree->GetItems(node);
  const QORIPolyMesh& mesh = *QORPolyBVHDescentSelf::GetFace(node)->GetMesh();
  std::vector<std::array<int, 3>> corners(items.size());
  // Vertices are numbered from 1, so slot 0 stays unused.
  std::vector<int> nbTriangles(mesh.GetMaxVertexIndex() + 1);
  for (std::size_t i = 0; i < items.size(); ++i) {
    mesh.GetTriangle(items[i].number, corners[i].data());
    for (const int vertex : corners[i]) ++nbTriangles[vertex];
  }
  if (std::ranges::none_of(nbTriangles, [](int count) { return count >= Large; })) return;

  std::vector<QORMathPoint> points(nbTriangles.size());
  for (std::size_t vertex = 1; vertex < points.size(); ++vertex)
    if (nbTriangles[vertex]) mesh.GetVertexPosition(static_cast<int>(vertex), points[vertex]);
  struct Candidate {
    Poly::TriangleFan fan;
    std::vector<int> items;
  };
  std::map<int, Candidate> candidates;  // by vertex
  for (std::size_t i = 0; i < items.size(); ++i)
    for (int k = 0; k < 3; ++k) {
      if (nbTriangles[corners[i][k]] < Large) continue;
      Candidate& candidate = candidates[corners[i][k]];
      // Taking the other two corners in cyclic order keeps the triangle's orientation: for k = 2
      // they are corners 0 and 1.
      candidate.fan.Add(corners[i][(k + 1) % 3], corners[i][(k + 2) % 3]);
      // Filled in step with the fan, so that an index from FindSideBySide leads back to the item.
      candidate.items.push_back(static_cast<int>(i));
    }

  // The items of all nodes lie in one array, so this offset turns a place within the face into one
  // within the tree.
  const std::size_t first = items.data() - _tree->GetItems(*_tree->GetRoot()).data();
  for (const auto& [vertex, candidate] : candidates) {
    const std::vector<int> sideBySide = candidate.fan.FindSideBySide(points, points[vertex]);
    if (sideBySide.empty()) continue;
    _ofItems.resize(_tree->GetItems(*_tree->GetRoot()).size());
    ++_nbFans;
    // A triangle between two middles counts for one of them.
    for (const int i : sideBySide) _ofItems[first + candidate.items[i]] = _nbFans;
  }
}
