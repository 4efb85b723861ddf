#pragma once

#include <array>
#include <atomic>
#include <compare>
#include <memory>
#include <mutex>
#include <vector>

#include "PolyMeshArrangementContactGraph.h"
#include "PolyMeshArrangementSeams.h"
#include "PolyMeshArrangementVertexKey.h"
#include "PolyThreadMode.h"
#include "QORBVHTree.h"
#include "QORMathBox.h"
#include "QORSharedPtr.h"

namespace Poly::MeshArrangement {

class IntersectionSearch;
class TriangleTree;
class Triangulator;
class VerticalLine;

/// The arrangement of a mesh for somebody who needs a part of it: a triangle is searched for contacts and cut
/// when he first asks for its pieces. These have no numbers that hold for the whole mesh; they find each
/// other by the ends of their edges. Any number of threads may ask at once.
class LazyPieces {
 public:
  /// A corner of a piece.
  struct Vertex {
    VertexKey key;
    QORMathBox box;  ///< around the exact point
  };
  /// The pieces of a triangle that others touch. Where triangles of one plane overlap, the one with the
  /// smallest number has the piece.
  struct CutTriangle {
    struct Edge {
      int from, to, piece;
      auto operator<=>(const Edge&) const = default;
    };
    std::vector<Vertex> vertices;  ///< by ascending x
    /// By vertex: bit i says that neighbour i may hold it. Empty where there are too many neighbours.
    std::vector<std::uint64_t> holders;
    double width = 0;  ///< of the widest box of a vertex along x
    std::vector<std::array<int, 3>> pieces;
    std::vector<char> marks;          ///< by piece, for whoever asks for them
    std::vector<Edge> edges;          ///< ascending
    std::vector<int> neighbours;      ///< other triangles that meet it in more than a point
    std::vector<int> overlaps;        ///< those that overlap it in its plane
    zul::SharedPtr<QORBVHTree> tree;  ///< over the pieces, where there are many
  };
  /// Piece 0 of a triangle that nothing touches is all of it.
  struct Place {
    int triangle, piece;
  };
  /// A piece on an edge.
  struct EdgeUse {
    Place place;
    int edge;        ///< of the piece: it runs from this corner to the next
    bool isForward;  ///< whether it runs along the edge in question, not against it
  };

  LazyPieces(const MeshAccess& mesh, const TriangleTree& tree, const IntersectionSearch& search,
             ThreadMode mode);
  ~LazyPieces();

  /// Calls `visit` for the edges between the same two points as this one, itself among them. Edge 3 * t + k
  /// runs from corner k of triangle t to the next.
  template <class Visit>
  void ForEachSameEdge(int edge, const Visit& visit) const {
    for (int same = _firstOnLine[_lineOf[edge]]; same >= 0; same = _nextOnLine[same]) visit(same);
  }

  /// Returns one of these edges, the same for all of them.
  int GetFirstSameEdge(int edge) const { return _firstOnLine[_lineOf[edge]]; }

  /// Returns null for a triangle that nothing touches.
  CutTriangle* CutOnDemand(int triangle);
  /// The same for a triangle that was cut already, else null.
  CutTriangle* GetCut(int triangle) const { return _cuts[triangle].get(); }

  Vertex GetVertex(const Place& place, int corner) const;
  /// Lists all other pieces on an edge of this one.
  void FindOthersOnEdge(const Place& place, int edge, std::vector<EdgeUse>& others);
  /// Returns the piece through which a line runs that crosses the triangle, or -1 where another triangle of
  /// the plane has it.
  int FindPieceOn(const VerticalLine& line, const CutTriangle* cut) const;

  /// Returns all contacts between triangles that are marked, in an order that hangs on the marks alone.
  std::vector<Contact> CollectContacts(const std::vector<char>& isMarked, ThreadMode mode);

 private:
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
  std::unique_ptr<CutTriangle> Cut(int triangle);
  void AddPieces(Triangulator& triangulator, CutTriangle& cut) const;
  QORPolyBoxf GetBox(const CutTriangle& cut, int piece) const;

  void FindHolders(CutTriangle& cut) const;
  /// Returns false only if the triangle cannot hold the point.
  bool MayHold(int triangle, const Vertex& vertex) const;
  void AppendUses(int triangle, const Vertex& p, const Vertex& q, std::vector<EdgeUse>& uses);
  /// Returns the number of a point among the vertices, or -1.
  int FindVertex(const CutTriangle& cut, const Vertex& vertex) const;

  std::mutex& MutexOf(int number) { return _mutexes[number % std::size(_mutexes)]; }

  const MeshAccess& _mesh;
  const TriangleTree& _tree;
  const IntersectionSearch& _search;
  const ContactGraph _noContacts;
  const Seams _noSeams;
  double _size = 0;                       ///< the largest coordinate
  std::vector<int> _lineOf, _nextOnLine;  ///< by edge
  std::vector<int> _firstOnLine;          ///< the first edge between two points
  std::vector<int> _leafOf;               ///< by triangle
  std::vector<Leaf> _leaves;              ///< by node of the tree
  std::vector<char> _isTouched;           ///< by triangle, once its leaf is done
  std::vector<std::atomic<bool>> _isCut;  ///< by triangle
  std::vector<std::unique_ptr<CutTriangle>> _cuts;
  std::vector<std::unique_ptr<Triangulator>> _triangulators;  ///< by thread
  std::mutex
      _mutexes[1024];  ///< for leaves and triangles, each for many that have little to do with each other
};

}  // namespace Poly::MeshArrangement
