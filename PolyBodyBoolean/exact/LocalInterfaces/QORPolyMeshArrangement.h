#pragma once

#include <array>
#include <iosfwd>
#include <span>
#include <vector>

#include "PolyExactExplicitPoint.h"
#include "PolyMeshArrangementContact.h"
#include "PolyMeshArrangementFiliation.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyMeshArrangementTree.h"
#include "PolyThreadMode.h"
#include "QORSharedPtr.h"

/// The exact arrangement of triangles: wherever they meet they are cut, until any two of the pieces have
/// nothing in common but corners and edges.
///
/// New points are exact points; a piece on which several triangles lie, in one plane, comes once and carries
/// the sum of their multiplicities; where that is 0 it is left out, unless the caller keeps it. Nothing here
/// depends on a tolerance or on the number of threads. Failures are thrown as Poly::ExceptionHR.
class QORPolyMeshArrangement {
 public:
  struct Piece {
    std::array<int, 3> corners;  ///< input points first, then new ones
    Poly::WindingPair multiplicity;
    int origin;  ///< the triangle from which it was cut and like which it turns
  };

  /// `timing` receives a line for each stage; null: none.
  QORPolyMeshArrangement(Poly::MeshArrangement::MeshAccess triangles, Poly::ThreadMode mode,
                         std::ostream* timing = nullptr);

  const Poly::MeshArrangement::MeshAccess& GetTriangles() const { return _triangles; }
  const Poly::MeshArrangement::TriangleTree& GetTree() const { return _tree; }

  int GetNbPieces() const { return static_cast<int>(_pieces.size()); }
  const Piece& GetPiece(int piece) const { return _pieces[piece]; }
  std::span<const Piece> GetPieces() const { return _pieces; }
  /// The pieces cut from a triangle stand side by side: the first of them.
  int GetFirstPiece(int triangle) const { return _firstPieces[triangle]; }

  int GetNbPoints() const { return static_cast<int>(_triangles.points.size() + _newPoints.size()); }
  bool IsInputPoint(int point) const { return point < static_cast<int>(_triangles.points.size()); }
  /// The nearest doubles for a new point.
  const QORMathPoint& GetPosition(int point) const {
    return IsInputPoint(point) ? _triangles.points[point] : _newPositions[NewIndex(point)];
  }
  const Poly::Exact::Point& GetNewPoint(int point) const { return *_newPoints[NewIndex(point)]; }

  /// Only when it was asked for.
  const Poly::MeshArrangement::Filiation& GetFiliation() const { return _filiation; }

  /// A point of the arrangement, old or new, as the exact predicates take it. For the stack.
  class ExactPoint {
   public:
    ExactPoint(const QORPolyMeshArrangement& arrangement, int point)
        : _explicit(arrangement.GetPosition(point)),
          _point(arrangement.IsInputPoint(point) ? &_explicit : &arrangement.GetNewPoint(point)) {}
    ExactPoint(const ExactPoint&) = delete;
    ExactPoint& operator=(const ExactPoint&) = delete;
    operator const Poly::Exact::Point&() const { return *_point; }

   private:
    Poly::Exact::UncachedExplicitPoint _explicit;
    const Poly::Exact::Point* _point;
  };

 private:
  struct CutTriangles;

  Poly::MeshArrangement::TriangleTree CreateBVH() const;
  std::vector<Poly::MeshArrangement::Contact> ComputeIntersections() const;
  void CutAll(CutTriangles&);
  void NumberNewPoints(CutTriangles&);
  void Assemble(const CutTriangles&);
  void TellFiliation(const CutTriangles&);
  std::size_t NewIndex(int point) const { return point - _triangles.points.size(); }

  Poly::MeshArrangement::MeshAccess _triangles;
  Poly::ThreadMode _mode;
  std::ostream* _timing;
  Poly::MeshArrangement::TriangleTree _tree;
  std::vector<Piece> _pieces;
  std::vector<int> _firstPieces;  ///< by triangle; one more at the end
  std::vector<zul::SharedPtr<const Poly::Exact::Point>> _newPoints;
  std::vector<QORMathPoint> _newPositions;
  Poly::MeshArrangement::Filiation _filiation;
};
