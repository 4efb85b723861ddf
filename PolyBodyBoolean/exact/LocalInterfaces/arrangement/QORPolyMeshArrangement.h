#pragma once

#include <array>
#include <iosfwd>
#include <memory>
#include <span>
#include <vector>

#include "PolyMeshArrangementMeshAccess.h"
#include "PolyMeshArrangementPiece.h"
#include "PolyMeshArrangementTree.h"
#include "PolyMeshArrangementVertexPoint.h"
#include "PolyThreadMode.h"
#include "PolyUnsetArray.h"

namespace Poly::MeshArrangement {
class ContactGraph;
class IntersectionSearch;
}  // namespace Poly::MeshArrangement

/// The exact arrangement of triangles: wherever they meet they are cut, until any two of the pieces have
/// nothing in common but corners and edges.
///
/// New points are exact points; a piece on which several triangles lie, in one plane, comes once and carries
/// the sum of their multiplicities; where that is 0 it is left out, unless the caller keeps it. It may reach
/// across the edges inside a flat face that covers it, see `Seams`. Nothing here depends on a tolerance or on
/// the number of threads. Failures are thrown as Poly::ExceptionHR.
class QORPolyMeshArrangement {
 public:
  using Piece = Poly::MeshArrangement::Piece;

  /// No two of the points may be equal, and every triangle has to have an area. `timing` receives a line for
  /// each stage; null: none.
  QORPolyMeshArrangement(Poly::MeshArrangement::MeshAccess triangles, Poly::ThreadMode mode,
                         std::ostream* timing = nullptr);

  /// Whether the environment's "QORPolyMeshDisableCoplanarOptim" is a number other than 0, read once.
  /// Triangles that others cover wholly then go through the planar graph like all that are cut, and the edges
  /// inside flat faces cut what they overlap like all others.
  static bool IsCoplanarOptimDisabled();

  const Poly::MeshArrangement::MeshAccess& GetTriangles() const { return _triangles; }
  const Poly::MeshArrangement::TriangleTree& GetTree() const { return *_tree; }
  /// For who needs no more rays: frees a fifth of the memory.
  void DropTree() { _tree.reset(); }

  int GetNbPieces() const { return static_cast<int>(_pieces.size()); }
  const Piece& GetPiece(int piece) const { return _pieces[piece]; }
  std::span<const Piece> GetPieces() const { return _pieces; }
  /// Returns true if the piece is all of its triangle: nothing has cut that.
  bool IsWhole(const Piece& piece) const {
    const auto [a, b, c] = _triangles.corners[piece.origin];  // for whole arrays, compilers call memcmp
    return piece.corners[0] == a && piece.corners[1] == b && piece.corners[2] == c;
  }
  /// The pieces cut from a triangle stand side by side: the first of them.
  int GetFirstPiece(int triangle) const { return _firstPieces[triangle]; }

  /// Whether an input triangle has more in common with another one than corners and edges.
  bool IsTouched(int triangle) const { return _touches[triangle] != 0; }
  /// Whether it has that with a triangle of its own mesh.
  bool IsTouchedByOwnMesh(int triangle) const { return _touches[triangle] & ByOwnMesh; }

  /// The input points come first, then the new ones.
  int GetNbPoints() const { return static_cast<int>(_triangles.points.size() + _newKeys.size()); }
  bool IsInputPoint(int point) const { return point < static_cast<int>(_triangles.points.size()); }
  /// The nearest doubles for a new point.
  const QORMathPoint& GetPosition(int point) const {
    return IsInputPoint(point) ? _triangles.points[point] : _newPositions[NewIndex(point)];
  }

  /// The input elements that meet in a point.
  Poly::MeshArrangement::VertexKey GetKey(int point) const {
    return IsInputPoint(point) ? Poly::MeshArrangement::VertexKey::OfInput(point) : _newKeys[NewIndex(point)];
  }
  std::array<Poly::MeshArrangement::VertexKey, 3> GetCornerKeys(int piece) const {
    const auto [a, b, c] = _pieces[piece].corners;
    return {GetKey(a), GetKey(b), GetKey(c)};
  }

  /// A point of the arrangement, old or new, as the exact predicates take it. For the stack.
  struct ExactPoint : Poly::MeshArrangement::VertexPoint {
    ExactPoint(const QORPolyMeshArrangement& arrangement, int point)
        : VertexPoint(arrangement._triangles, arrangement.GetKey(point)) {}
  };

 private:
  struct Batch;
  enum Touch : char { ByOtherMesh = 1, ByOwnMesh = 2 };

  std::unique_ptr<const Poly::MeshArrangement::TriangleTree> CreateBVH() const;
  Poly::MeshArrangement::ContactGraph ComputeIntersections() const;
  void NoteTouches(const Poly::MeshArrangement::ContactGraph& contacts);
  /// Leaves out triangles that are hidden, as far as it pays to find them.
  void FillMeshWithoutHidden();
  /// Takes only the pieces that part the exterior from all else.
  void FillMeshWithOuterTriangles(const Poly::MeshArrangement::IntersectionSearch& search);
  /// Returns the contacts that are left.
  Poly::MeshArrangement::ContactGraph DropEnclosedTriangles(
      const Poly::MeshArrangement::IntersectionSearch& search);
  std::vector<Batch> RunTriangulation(const Poly::MeshArrangement::ContactGraph& contacts) const;
  void FillMesh(const Poly::MeshArrangement::ContactGraph& contacts, std::vector<Batch> batches);
  void NumberNewPoints(std::vector<Batch>& batches);

  std::size_t NewIndex(int point) const { return point - _triangles.points.size(); }

  Poly::MeshArrangement::MeshAccess _triangles;
  Poly::ThreadMode _mode;
  std::ostream* _timing;
  std::unique_ptr<const Poly::MeshArrangement::TriangleTree> _tree;  ///< until it is dropped
  std::vector<char> _isDropped;                                      ///< by triangle; empty: none
  std::vector<char> _touches;  ///< by triangle; empty if triangles may be left out
  Poly::UnsetArray<Piece> _pieces;
  std::vector<int> _firstPieces;  ///< by triangle; one more at the end
  std::vector<Poly::MeshArrangement::VertexKey> _newKeys;
  std::vector<QORMathPoint> _newPositions;
};
