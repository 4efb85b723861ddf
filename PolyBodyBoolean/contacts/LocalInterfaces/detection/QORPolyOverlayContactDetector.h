#pragma once

#include <array>

#include "PolyOverlayGeometryRecords.h"
#include "PolyOverlayNonTolerantContactInfo.h"
#include "QORPolyTriangleIntersector.h"

/// Finds where two elements of an overlay touch: a tip, bar or triangle (side 0) and a triangle (side 1).
///
/// With a tolerance, every corner, edge and inside of the one is tried against those of the other, the lowest
/// first, and each pair that is that close gives a point.
///
/// Without a tolerance only two triangles have contacts, and these are exact. Vertices and edges that the two
/// share are no contact by themselves, and a point that the overlay has already is named instead of computed.
/// The detector only reads the overlay: each thread has its own, and uses it for pair after pair. It expects
/// the rounding mode to be nearest.
class QORPolyOverlayContactDetector {
 public:
  explicit QORPolyOverlayContactDetector(const QORPolyBodyOverlay& overlay);

  /// 0 asks for exact contacts.
  void SetTolerance(double tolerance) { _tolerance = tolerance; }
  double GetTolerance() const { return _tolerance; }
  /// These two and `SkipVertexProximity` matter only with a tolerance.
  void SetFlags(bool checksOrder, bool) { _checksOrder = checksOrder; }
  void SetNoPolygonOrdering(bool on) { _noPolygonOrdering = on; }
  /// While this is on, an overlap with an area is no contact.
  void SetDropMultiPoint(bool on) { _dropsMultiPoint = on; }

  /// While this is on, a single point or segment that the overlay has already is no contact.
  void SetDropKnownPoint(bool on) { _dropsKnownPoint = on; }

  bool SkipVertexProximity = false;
  bool NoFlatnessTest = false;     ///< `SetSide` then takes no element for flat
  bool ComputeOrientation = true;  ///< whether a record tells how two triangles of one plane turn
  /// Without a tolerance `SetSide` then accepts a flat side 1, which is looked at only if the pair may touch.
  bool DefersFlatnessTest = false;

  /// Returns S_FALSE for an element without length or area, which has no contacts, and E_FAIL for a missing
  /// argument or a triangle whose cell is no face.
  HRESULT SetSide(int side, QORPolyOverlayCell* cell, int nbVertices, int number, const int* vertices,
                  const QORMathPoint* positions);
  template <int NbVertices>
  HRESULT SetSide(int side, const PolyOverlay::GeometryRecord<NbVertices>& record) {
    return SetSide(side, record.cell, NbVertices, record.number, record.vertices, record.positions);
  }

  /// These three return S_OK for a contact and S_FALSE for none. Only S_OK changes the argument.
  HRESULT Run();
  HRESULT ComputeContact(PolyOverlay::ContactRecord& record);
  HRESULT ComputeLocationCodes(Poly::Overlay::NonTolerantContactInfo& info);
  /// Forgets the points that `Run` has found.
  void Clear();

  /// Returns true if a segment runs between two points along an element of each operand.
  static bool HasSegment(const QORPolyOverlayPoint* from, const QORPolyOverlayPoint* to,
                         const QORPolyOverlayElement* a, const QORPolyOverlayElement* b);

 private:
  // The steps of `Run` throw `Poly::ExceptionHR`.

  struct Side : PolyOverlay::ContactSide {
    QORPolyOverlayCell* cell = nullptr;
    bool isFlat = false;
    QORMathPoint positions[3];
    /// The element's vertex at each corner of the triangle that the intersector got; shared ones come first.
    std::array<int, 3> order;
  };

  bool IsFlat(const Side& side) const;
  bool IsSameVertex(int first, int second) const;
  int MoveSharedVerticesFirst();
  bool MoveEqualCornerFirst();
  bool AreFirstCornersJoined() const;
  bool SharesDoubledEdge(int nbShared) const;
  bool AreClearlySideBySide(int nbShared) const;
  void FindPoints();
  void IntersectTriangles();
  void AddPoint(QORPolyIntersectionPoint found, int index);
  QORMathPoint GetNearestPosition(QORPolyIntersectionPoint place) const;
  bool IsKnownContact() const;
  bool AddKnownPoint(QORPolyIntersectionPoint place);

  // The search within a tolerance. `s` is the side of the corner or edge, the other side is 1 - s.
  struct Edge;
  Edge GetEdge(int s, int k) const;
  void FindNearFeatures();
  bool IsSettled(QORPolyIntersectionPoint place);
  void TestCorners(int first, int second);
  void TestCornerAndEdge(int s, int corner, int edge);
  void TestCornerAndTriangle(int s, int corner);
  void TestEdges(int first, int second);
  void TestEdgeAndTriangle(int s, int edge);

  // The order of the corners of an overlap that was found within a tolerance.
  std::vector<QORMathPoint2D> GetParameters(int s) const;
  void OrderPolygon();
  void OrientPolygon();

  QORPolyExactArithmetic _arithmetic;
  QORPolyTriangleIntersector _intersector;
  double _tolerance = 0;
  bool _checksOrder = false, _noPolygonOrdering = false, _dropsMultiPoint = false, _wantsCodesOnly = false;
  bool _dropsKnownPoint = false;
  Side _sides[2];
  int _viewAxis = 2;  ///< the one nearest to the normal of side 0
  std::vector<PolyOverlay::ContactPointRecord> _points;
  int _orientation = 0;
  bool _isAmbiguous = false;
  bool _crossesStrictly;  ///< an edge that only touches a triangle is left to the tests of corners and edges
  double _reach = 0;      ///< the tolerance, widened by what the quick tests in doubles can be wrong by
  QORMathVector _normals[2];
};
