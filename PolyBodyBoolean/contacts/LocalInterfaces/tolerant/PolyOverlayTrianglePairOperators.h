#pragma once

#include <optional>

#include "PolyOverlayKeys.h"
#include "PolyOverlayNearbyPointFinder.h"
#include "PolyOverlayTriangleContacts.h"
#include "PolyOverlayWalk.h"
#include "QORPolyOverlayReclassifier.h"
#include "QORPolyTriangleIntersector.h"

// What a descent of two trees does with each pair of triangles that it finds.
namespace PolyOverlay {

class TrianglePairOperator {
 public:
  virtual ~TrianglePairOperator() = default;

  /// Enters what the two triangles have in common into the overlay.
  virtual HRESULT Process(const FaceTrianglePair& pair) = 0;
  /// Whether triangles that only come within the overlaying tolerance are of interest.
  virtual bool IsTolerant() const = 0;
  virtual bool HandlesCoplanarPairs() const = 0;
};

/// Intersects exactly. In a tolerant overlay the points are then moved to nearby borders, and merged with
/// those that the overlay had when the operator was made.
class OverlayTriangleIntersector final : public TrianglePairOperator {
 public:
  /// Without either bit, triangles of one plane are passed over.
  enum Mode : unsigned {
    CoplanarBorders = 0x1,   ///< see `AddTriangleContacts`
    CoplanarPolygons = 0x2,  ///< see `AddCoplanarTriangleContacts`
  };

  OverlayTriangleIntersector(QORPolyBodyOverlay& overlay, unsigned mode);

  HRESULT Process(const FaceTrianglePair& pair) override;
  bool IsTolerant() const override { return false; }
  bool HandlesCoplanarPairs() const override { return _mode & (CoplanarBorders | CoplanarPolygons); }

 private:
  std::optional<QORPolyOverlayReclassifier> _reclassifier;
  std::optional<NearbyPointFinder> _points;
  QORPolyTriangleIntersector _intersector;
  unsigned _mode;
};

/// Ties triangles that lie on each other, within the tolerance, by a patch without a border.
class CoplanarPatchOperator final : public TrianglePairOperator {
 public:
  explicit CoplanarPatchOperator(const QORPolyBodyOverlayOptions& options) : _options(options) {}

  HRESULT Process(const FaceTrianglePair& pair) override;
  bool IsTolerant() const override { return true; }
  bool HandlesCoplanarPairs() const override { return true; }

 private:
  const QORPolyBodyOverlayOptions& _options;
};

/// Reads the two triangles and hands them to the operator.
HRESULT IntersectFaceTriangles(TrianglePairOperator& operation, QORPolyOverlayFace* const faces[2],
                               const int triangles[2]);

/// The triangles of the same operand that share a side with a triangle, those of its own face first.
class AdjacentTriangleList : public Walk<Triangle, 8> {  // spare
 public:
  AdjacentTriangleList(QORPolyOverlayFace* face, int triangle);
  explicit AdjacentTriangleList(const QORPolyOverlayTriangle* triangle)
      : AdjacentTriangleList(triangle->GetFace(), triangle->index) {}
};

/// The sides of the points that lie on a triangle: inside it, on its three bars, and at its corners.
class FaceTriangleElementIterator : public Walk<QORPolyCopoint*, 16> {
 public:
  FaceTriangleElementIterator(const QORPolyOverlayFace* face, int triangle);
};

}  // namespace PolyOverlay
