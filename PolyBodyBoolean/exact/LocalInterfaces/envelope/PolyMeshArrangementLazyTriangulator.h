#pragma once

#include <array>
#include <atomic>
#include <bit>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "PolyBoolean3DArrangementMesh.h"
#include "PolyMeshArrangementContactGraph.h"
#include "PolyMeshArrangementSeams.h"
#include "PolyThreadMode.h"
#include "QORBVHTree.h"
#include "QORMathBox.h"
#include "QORSharedPtr.h"

namespace Poly::MeshArrangement {

class IntersectionSearch;
class TriangleTree;
class Triangulator;
class VerticalLine;

/// Arranges a mesh for somebody who needs a part of it: searches a triangle for contacts and cuts it only
/// when he asks for that. The pieces go into an arrangement mesh. Triangles are numbered as there.
class LazyTriangulator {
 public:
  /// What is known about a triangle that others touch. Where triangles of one plane overlap, the one with the
  /// smallest number has the piece.
  struct CutTriangle {
    std::vector<int> neighbours;  ///< other triangles that meet it in more than a point
    /// By edge of a piece: bit i says that neighbour i may hold it. Where there are too many neighbours, they
    /// have a tree instead.
    std::vector<std::uint64_t> holders;
    zul::SharedPtr<QORBVHTree> neighbourTree;
    mutable std::once_flag treeIsMade;
    mutable zul::SharedPtr<QORBVHTree> tree;  ///< over the pieces, once somebody looks for one
  };

  LazyTriangulator(const MeshAccess& mesh, const TriangleTree& tree, const IntersectionSearch& search,
                   Boolean3D::ArrangementMesh& pieces, ThreadMode mode);
  ~LazyTriangulator();

  /// Cuts a triangle if others touch it. Any number of threads may do this at once, but only one of them for
  /// each triangle.
  void TriangulateTriangle(int triangle);
  /// Returns null for a triangle that nothing touches or that was not cut yet.
  const CutTriangle* GetCut(int triangle) const { return _cuts[triangle - 1].get(); }

  /// Calls `visit` for the triangles of the mesh that may have pieces on this edge, but for the one that has
  /// the piece itself.
  template <class Visit>
  void ForEachHolderOfEdge(int piece, int edge, const Visit& visit) const;

  /// Returns the piece of a triangle through which a line runs that crosses it, or 0 where another triangle
  /// of the plane has it.
  int FindPieceOn(const VerticalLine& line, int triangle) const;

 private:
  /// A corner of a piece.
  struct Vertex {
    int number;
    QORMathBox box;  ///< around the exact point
  };
  /// The triangles in a leaf of the tree are searched together.
  struct Leaf {
    struct Stretch {
      int leaf, begin, end;
    };
    std::atomic<bool> isDone = false;
    std::vector<Contact> contacts;
    std::vector<Stretch> stretches;  ///< of the contacts, by the other leaf
  };

  void SearchOnDemand(int leaf);
  void Search(int leaf);
  void AddPieces(int triangle, Triangulator& triangulator, CutTriangle& cut);
  void FindHolders(const std::vector<Vertex>& vertices, const std::vector<std::array<int, 3>>& pieces,
                   CutTriangle& cut) const;
  /// Returns false only if the triangle cannot hold the point.
  bool MayHold(int triangle, const QORMathBox& point) const;
  std::vector<int> FindHoldersInTree(int piece, int edge, const CutTriangle& cut) const;
  zul::SharedPtr<QORBVHTree> MakeTreeOfPieces(int triangle) const;
  QORMathBox GetBoxOfVertex(int vertex) const;

  const MeshAccess& _mesh;
  const TriangleTree& _tree;
  const IntersectionSearch& _search;
  Boolean3D::ArrangementMesh& _pieces;
  const ContactGraph _noContacts;
  const Seams _noSeams;
  double _size = 0;              ///< the largest coordinate
  std::vector<int> _leafOf;      ///< by triangle
  std::vector<Leaf> _leaves;     ///< by node of the tree
  std::vector<char> _isTouched;  ///< by triangle, once its leaf is done
  std::vector<std::unique_ptr<CutTriangle>> _cuts;
  std::vector<std::unique_ptr<Triangulator>> _triangulators;  ///< by thread
  std::mutex _mutexes[1024];  ///< each for many leaves that have little to do with each other
};

template <class Visit>
void LazyTriangulator::ForEachHolderOfEdge(int piece, int edge, const Visit& visit) const {
  const int triangle = _pieces.GetBaseTriangle(piece);
  const CutTriangle* const cut = GetCut(triangle);
  if (!cut) {
    const std::array<int, 3> corners = _pieces.GetCorners(triangle);
    _pieces.ForEachFacetOfBar(corners[edge], corners[(edge + 1) % 3], [&](int other) {
      if (other != triangle && _pieces.IsBase(other)) visit(other);
    });
  } else if (cut->neighbourTree) {
    for (const int other : FindHoldersInTree(piece, edge, *cut)) visit(other);
  } else {
    std::uint64_t left = cut->holders[3 * (piece - _pieces.GetReplacement(triangle).first) + edge];
    for (; left != 0; left &= left - 1) visit(cut->neighbours[std::countr_zero(left)]);
  }
}

}  // namespace Poly::MeshArrangement
