#pragma once

#include <map>
#include <vector>

#include "PolyOverlayCellEditObserver.h"
#include "PolyOverlayContactRecord.h"
#include "PolyOverlayElementObserver.h"
#include "PolyOverlayElementsList.h"
#include "QORPolyOverlayTriangulatorN.h"

// What a tolerant pass has done to the triangles, so that the next one knows where to look.
namespace Poly::HWO {

/// Keeps the marks of the triangles, and lets them follow the edits of the overlay for as long as it lives.
class PassTracker final : PolyOverlay::CellEditObserver, PolyOverlay::ElementObserver {
 public:
  enum Mark : unsigned {
    Disturbed = 0x1,        ///< a corner has moved, or the normal has turned
    DoublyDisturbed = 0x2,  ///< both
    InContact = 0x4,        ///< it shares an area with another triangle
  };

  /// The tips that get a point are entered among the changed tips of the list.
  PassTracker(QORPolyBodyOverlay& overlay, Poly::Overlay::ElementsList& elements);
  ~PassTracker() override;
  PassTracker(const PassTracker&) = delete;
  PassTracker& operator=(const PassTracker&) = delete;

  void Add(const PolyOverlay::Triangle& triangle, Mark mark) { _marks[triangle] |= mark; }
  /// Returns true if the triangle has one of the marks.
  bool Has(const PolyOverlay::Triangle& triangle, unsigned marks) const;
  unsigned Count(Mark mark) const;
  void Clear() { _marks.clear(); }
  /// Hands the marks of one triangle on to another one.
  void Rename(const PolyOverlay::Triangle& former, const PolyOverlay::Triangle& triangle);
  void DisturbAround(QORPolyOverlayCell* cell, int vertex);

  /// While this is on, to take a point between two distant tips away disturbs the triangles around them.
  bool watchesRemovedPoints = false;

 private:
  void PrepareToRemoveTriangle(QORPolyOverlayFace* face, int triangle) override;
  void ReactToUpdateTriangle(QORPolyOverlayFace* face, int formerTriangle, int triangle, int, int) override;
  void AddPoint(QORPolyOverlayPoint* point) override;
  void RemovePoint(QORPolyOverlayPoint* point) override;

  QORPolyBodyOverlay& _overlay;
  Poly::Overlay::ElementsList& _elements;
  std::map<PolyOverlay::Triangle, unsigned> _marks;
};

/// Notes the areas that contacts cover on each triangle, and marks the pieces of the triangle that overlap
/// one.
class ContactPolygonStore final : public QORPolyOverlayTriangulatorN::Observer {
 public:
  ContactPolygonStore(const QORPolyBodyOverlay& overlay, PassTracker& tracker)
      : _overlay(overlay), _tracker(tracker) {}

  /// The contact must have been registered.
  void AddPolygon(const PolyOverlay::ContactRecord& contact, int side);
  /// Marks the triangles with polygons that have not been cut, and forgets all.
  void Flush();

 private:
  using Polygon = std::vector<QORMathPoint>;

  void PrepareToReplaceTriangle(QORPolyOverlayFace* face, int triangle,
                                const QORPolyPolygon2D& pieces) override;
  void ReactToNewTriangle(QORPolyOverlayFace* face, int triangle) override;

  const QORPolyBodyOverlay& _overlay;
  PassTracker& _tracker;
  std::map<PolyOverlay::Triangle, std::vector<Polygon>> _polygons;
  // Of the triangle that is being replaced:
  bool _isWhole = false;
  QORMathVector _normal;
  std::vector<Polygon> _current;
};

/// Watches the triangles whose corners move while it lives.
class NormalTurnWatch final : PolyOverlay::CellEditObserver {
 public:
  /// The later the pass, the more a normal may turn.
  NormalTurnWatch(QORPolyBodyOverlay& overlay, PassTracker& tracker, unsigned pass);
  ~NormalTurnWatch() override;
  NormalTurnWatch(const NormalTurnWatch&) = delete;
  NormalTurnWatch& operator=(const NormalTurnWatch&) = delete;

  /// Marks those whose normal has turned by now.
  void MarkTurnedTriangles();

 private:
  void PrepareToRemoveTriangle(QORPolyOverlayFace* face, int triangle) override;
  void PrepareToSetVertexPosition(QORPolyOverlayCell* cell, int vertex) override;
  void ReactToSetVertexPosition(QORPolyOverlayCell* cell, int vertex) override;
  void ReactToUpdateTriangle(QORPolyOverlayFace* face, int formerTriangle, int triangle, int, int) override;
  void ReactToRenameTriangle(QORPolyOverlayFace* face, int triangle, int formerTriangle) override;

  QORPolyBodyOverlay& _overlay;
  PassTracker& _tracker;
  std::map<PolyOverlay::Triangle, QORMathVector> _normals;  ///< as they were before the first move
  QORMathPoint _formerPosition;
  double _leastCosine;
};

}  // namespace Poly::HWO
