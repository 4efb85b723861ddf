#pragma once

#include <array>
#include <map>
#include <memory>

#include "PolyOverlayKeys.h"
#include "QORPolyCellContactTriangleOverlap.h"

class QORPolyExactArithmetic;
class QORPolyPolygon2D;
class QORPolyVertex2D;

/// Finds out which part of a triangle each cell covers that touches it, and gathers the results of all
/// triangles that one thread works on.
///
/// The parts are drawn in the plane of the triangle's weights: the corners lie at (0, 0), (1, 0) and (0, 1).
class QORPolyCellContactTriangleOverlap::FaceOverlapQuery {
 public:
  using ContactPoint = PolyOverlay::CellContact::ContactPoint;

  /// A stretch of the border of what is covered, or of a line along which the cells only touch.
  struct Piece {
    ContactPoint ends[2];
    int count;  ///< +1: the covered part lies on the left of the way from end 0 to end 1; -1: on the right
    bool isCurve;
  };
  /// What was found on one of the two cells. A border between two triangles that are both covered comes
  /// twice, with opposite counts.
  struct SideResult {
    std::vector<Piece> pieces;
    std::vector<PolyOverlay::Triangle> coveredTriangles;
  };

  explicit FaceOverlapQuery(const QORPolyBodyCellContactOptions& options);
  FaceOverlapQuery(FaceOverlapQuery&&) noexcept;
  ~FaceOverlapQuery();

  HRESULT Compute(const QORPolyExactArithmetic& arithmetic, TriangleCellContact& item);

  std::map<CellPair, std::array<SideResult, 2>> results;

 private:
  /// From the tip with the lower id to the other; `multiplicity` is the winding number on its left minus that
  /// on its right.
  struct BoundaryEdge {
    QORPolyOverlayTip *first, *second;
    int multiplicity;
  };

  HRESULT GetTriangleParameters(QORPolyOverlayTip* tip, double& u, double& v) const;
  HRESULT MakeConvexPolygon(const QORPolyExactArithmetic& arithmetic, Tips& polygon) const;
  void AddBoundaryEdge(QORPolyOverlayTip* a, QORPolyOverlayTip* b, int multiplicity);
  HRESULT AddBoundarySegment(QORPolyOverlayTip* a, QORPolyOverlayTip* b, int multiplicity);
  HRESULT CollectBoundary(const std::vector<Tips>& polygons);
  HRESULT DrawBoundary(const QORPolyExactArithmetic& arithmetic);
  HRESULT ProcessCoplanarPolygons(const QORPolyExactArithmetic& arithmetic, const TriangleCellContact& item);
  ContactPoint GetContactPoint(const QORPolyVertex2D* vertex) const;
  void CollectPieces(SideResult& side) const;

  const QORPolyBodyCellContactOptions& _options;
  // Of the triangle at hand. Side k runs from corner k to the next one.
  QORPolyOverlayTriangle* _triangle = nullptr;
  QORPolyOverlayTip* _corners[3] = {};
  QORPolyOverlayBar* _sides[3] = {};
  std::vector<BoundaryEdge> _boundary;
  std::unique_ptr<QORPolyPolygon2D> _polygon;
};
