#pragma once

#include <array>
#include <vector>

#include "QORPolyCollisionContactData.h"
#include "QORPolyCollisionInterf.h"

/// Makes the contact points of two colliding bodies: from vertices of one inside the other, and from pairs of
/// cut edges. A point lies on the second body, and its direction is that in which the first one has to go.
class QORPolyCollisionContactCollector {
 public:
  /// `size` is that of the smaller body; segments up to `epsilon` have no length.
  void StartBodies(double size, double epsilon);
  /// The normals, of length 1, are those of the triangles that cross there.
  void AddSegment(const std::array<QORMathPoint, 2>& segment, const QORMathVector& firstNormal,
                  const QORMathVector& secondNormal);

  /// All points get the direction across the intersection curves, and the depth of the deepest one. Returns
  /// false, with nothing added, when the curves are too short to tell a direction.
  bool ComputePointsAlongOneDirection(QORPolyCollisionContactData& first, QORPolyCollisionContactData& second,
                                      QORPolyCollisionInterf& record) const;
  /// Each point gets its own shortest way out; those that are too deep to be trusted become warning points.
  void ComputeSeparatePoints(QORPolyCollisionContactData& first, QORPolyCollisionContactData& second,
                             QORPolyCollisionInterf& record) const;

 private:
  using Data = QORPolyCollisionContactData;
  using ContactPoint = QORPolyCollisionInterf::ContactPoint;

  QORMathVector ComputeCollisionDirection() const;
  /// Returns the largest depth.
  double CastVertices(Data& from, const Data& onto, const QORMathVector& direction) const;
  /// The pairs of edges that are about as deep as `depth`, which they may raise.
  std::vector<ContactPoint> CastEdges(const Data& first, const Data& second, const QORMathVector& direction,
                                      double& depth) const;
  /// Returns the largest depth of a contact point.
  double AddVertexPoints(Data& from, const Data& onto, bool isFirst, QORPolyCollisionInterf& record) const;
  bool CanTouch(const Data& data, const Data::Edge& edge) const;
  std::optional<ContactPoint> FindEdgePoint(const Data& first, const Data::Edge& a, const Data& second,
                                            const Data::Edge& b) const;
  bool IsLongEnough(const Data::Edge& edge) const { return edge.way.Norm() > 10 * _epsilon; }

  double _epsilon = 0.0;
  double _depthTolerance = 0.0;  ///< points that are less deep than the deepest by this much still count
  double _contactLimit = 0.0;    ///< deeper points are warnings
  std::vector<std::array<QORMathPoint, 2>> _segments;
  QORMathVector _accumulator;  ///< of the differences of the normals, weighted by length
};
