#pragma once

#include "QORMathPoint.h"
#include "QORPolyOverlayCoelement.h"
#include "QORResult.h"

/// A side of a point: its support, where on it the point lies, and the position as seen from there.
class QORPolyCopoint : public QORPolyOverlayCoelement {
 public:
  enum Known : unsigned { PositionKnown = 0x1, WeightsKnown = 0x2 };

  unsigned known = 0;
  /// Barycentric coordinates: two on a bar, three on a triangle. On a tip or bar of an edge the third place
  /// may hold the parameter along the edge's curve.
  double weight[3] = {0, 0, 0};
  QORMathPoint position;  ///< valid with PositionKnown

  // These two are defined with QORPolyOverlayPoint.
  inline QORPolyOverlayPoint* GetPoint() const;
  inline QORPolyCopoint* GetMate() const;
  QORPolyCopoint* GetNext() const { return static_cast<QORPolyCopoint*>(next); }
  QORPolyCopoint* GetPrevious() const { return static_cast<QORPolyCopoint*>(previous); }

  /// The stored position. A side that has none answers with that of its tip, else with that of its point.
  const QORMathPoint& GetPosition() const { return known & PositionKnown ? position : GetBorrowedPosition(); }
  /// The point's position then no longer follows its supports.
  void SetPosition(const QORMathPoint& newPosition);

  /// Writes (1, 0, 0) on a tip, (c0, c1, 0) on a bar and all three on a triangle. Returns S_FALSE, with three
  /// zeros, when they are not known.
  HRESULT GetBarycentricCoordinates(double& c0, double& c1, double& c2) const;
  /// Sets support and weights in a prototype. With `recomputePosition` the position becomes the weighted sum
  /// of the support's vertices, with the weights as they are given.
  void SetSupportAndCoordinates(QORPolyOverlayElement* element, const double coordinates[3],
                                bool recomputePosition);

  /// Stores `target` as the position, and as weights those of the support's point nearest to it, clamped to
  /// the inside. A stored side keeps the list of its bar in order. Returns S_FALSE without a support.
  HRESULT ProjectOnSupport(const QORMathPoint& target);
  /// Writes the position that the weights give on the support; S_FALSE when they give none.
  HRESULT ComputePosition(QORMathPoint& result) const;

  /// Takes support, weights and position of `other`, but neither its owner nor its place in a list.
  void CopyFrom(const QORPolyCopoint& other);

 private:
  const QORMathPoint& GetBorrowedPosition() const;
};
