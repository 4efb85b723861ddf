#pragma once

#include <array>
#include <memory>
#include <vector>

#include "PolyFittedPair.h"
#include "PolyMeshArrangementContact.h"
#include "PolyThreadMode.h"

class QORPolyTriangleIntersector;

namespace Poly::MeshArrangement {

class TriangleTree;

/// Finds where the triangles of a mesh meet, by descending their tree against itself. Equal positions have to
/// be one point, and every triangle has to have an area.
class IntersectionSearch {
 public:
  IntersectionSearch(const MeshAccess& mesh, const TriangleTree& tree, ThreadMode mode);

  /// All contacts, the smaller triangle first, in the order of their triangles: the result must not depend on
  /// what was known beforehand.
  std::vector<Contact> Run() const;
  /// Lists the leaves of the tree whose triangles may meet those of this one, itself among them.
  void FindNearLeaves(const QORBVHNodeConst& leaf, std::vector<const QORBVHNodeConst*>& near) const;
  /// Appends the contacts between two leaves, or inside one. Any number of threads may ask.
  void ProcessLeafPair(const QORBVHNodeConst& a, const QORBVHNodeConst& b,
                       std::vector<Contact>& contacts) const;

 private:
  /// Makes fitted boxes if those along the axes prune badly, as they do among long slanted triangles.
  void FitIfItPays();
  bool DoAxesPruneBadly() const;
  /// The contacts of the triangles that are not in the tree.
  std::vector<Contact> SearchApart() const;
  /// Appends those of some of them, which go down the tree together.
  void SearchStretch(std::span<const QORBVHItem> apart, std::vector<Contact>& contacts) const;
  void FindHubs();
  void FindOrigins();
  /// Whether all triangles below both nodes are known to be apart.
  bool AreApart(const QORBVHNodeConst& a, const QORBVHNodeConst& b) const;
  /// Whether one simple fan holds all triangles below both nodes.
  bool ShareHub(const QORBVHNodeConst& a, const QORBVHNodeConst& b) const;
  bool AreApart(int a, int b) const;
  bool ShareSimpleFan(int a, int b) const;
  void ClassifyTrianglePair(int a, int b, QORPolyTriangleIntersector& intersector,
                            std::vector<Contact>& contacts) const;
  /// Whether the other triangle touches the plane in this corner alone.
  bool IsOnOneSideOf(int triangle, int other, int corner) const;

  const MeshAccess& _mesh;
  const TriangleTree& _tree;
  ThreadMode _mode;
  std::vector<char> _isSimpleFan;  ///< by point
  std::vector<char> _origins;      ///< by tree node: those of all triangles below; empty: nothing is known
  std::unique_ptr<Clashes::PolyFittedTree> _fittedTree;
  std::unique_ptr<Clashes::PolyFittedPair> _fitted;  ///< the tree with itself; null where it would not pay
  /// By tree node, with `_fitted` only: the corners with a simple fan that all triangles below have; else -1.
  std::vector<std::array<int, 3>> _hubs;
};

}  // namespace Poly::MeshArrangement
