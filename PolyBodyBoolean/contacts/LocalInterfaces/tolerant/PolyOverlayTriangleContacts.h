#pragma once

#include <span>

#include "PolyOverlayRecords.h"

class QORPolyOverlayReclassifier;
class QORPolyTriangleIntersector;
class QORPolyTriangleSegmentIntersector;

// Turns what the exact intersectors have found into contacts, one pair of triangles at a time. The face of
// the lower operand gets side 0. What was added before a failure stays. Functions without a
// code throw `Poly::ExceptionHR`.
namespace PolyOverlay {

class NearbyPointFinder;

/// Two triangles of face cells, in the order in which the intersector got them.
struct FaceTrianglePair {
  /// Reads vertices and positions from the faces.
  HRESULT Load();

  QORPolyOverlayFace* faces[2] = {};
  int triangles[2] = {};
  int vertices[2][3] = {};
  QORMathPoint positions[2][3];
};

struct TriangleContactOptions {
  /// Moves the sides of each point before it is added.
  const QORPolyOverlayReclassifier* reclassifier = nullptr;
  const NearbyPointFinder* registry = nullptr;  ///< the points with which new ones are merged
  /// Leaves out what a neighbour that lies in one plane with the other triangle is responsible for.
  bool testsOwnership = false;
};

/// Writes a prototype for each of the intersector's points, at most six, and returns those.
std::span<QORPolyOverlayPoint> GetTriangleIntersectionPoints(const QORPolyTriangleIntersector& intersector,
                                                             const FaceTrianglePair& pair,
                                                             std::span<QORPolyOverlayPoint, 6> points);
/// The same for a triangle and a bar of another face or edge. Returns no points if one of them has no
/// position.
std::span<QORPolyOverlayPoint> GetTriangleSegmentIntersectionPoints(
    const QORPolyTriangleSegmentIntersector& intersector, QORPolyOverlayFace* face, int triangle,
    const int vertices[3], QORPolyOverlayCell* barCell, const int barVertices[2],
    std::span<QORPolyOverlayPoint, 2> points);

/// Adds all corners and edges of the overlap of two triangles of one plane, and a patch if it has an area.
void AddCoplanarTriangleContacts(const QORPolyTriangleIntersector& intersector, const FaceTrianglePair& pair,
                                 const TriangleContactOptions& options);
/// Adds the contacts of any two triangles. Of an overlap in one plane, only the patch is added, and the
/// corners and edges on the borders of the faces.
void AddTriangleContacts(const QORPolyTriangleIntersector& intersector, const FaceTrianglePair& pair,
                         const TriangleContactOptions& options);
void AddContactsFromPoints(std::span<QORPolyOverlayPoint> points, bool coplanar, const FaceTrianglePair& pair,
                           const TriangleContactOptions& options);

/// Adds a point, or returns one of the registry that lies close by and can stand for it.
QORPolyOverlayPoint* AddOrMergeContactPoint(QORPolyBodyOverlay& overlay, const NearbyPointFinder& registry,
                                            const QORPolyOverlayPoint& prototype);

/// Return false for a contact inside both faces at which a neighbour of one triangle lies in the plane of the
/// other.
bool IsContactPointOwned(const QORPolyOverlayPoint& point, const FaceTrianglePair& pair);
bool IsContactSegmentOwned(const QORPolyOverlayPoint& p, const QORPolyOverlayPoint& q,
                           const FaceTrianglePair& pair);

/// Writes the numbers in the face of the ends of the bar under a side, or that of its tip and 0, or two
/// zeros.
void GetSupportVertexNumbers(const QORPolyOverlayFace* face, const QORPolyCopoint& side, int& first,
                             int& second);
/// Writes the ends of the bar that holds both sides. Returns false if there is none.
bool GetBarOfSides(const QORPolyOverlayFace* face, const QORPolyCopoint& p, const QORPolyCopoint& q, int& a,
                   int& b);

}  // namespace PolyOverlay
