#pragma once

#include <cmath>

#include "PolyOverlayRecords.h"

class QORPolyBodyOverlayOptions;

/// Moves the sides of a point from a triangle or a bar to an edge or a corner of it that is close. The border
/// of a face or of an edge draws them from farther away than other bars and tips do.
class QORPolyOverlayReclassifier {
 public:
  /// With `exact`, and options that are not tolerant, only a side that lies exactly on the border moves.
  explicit QORPolyOverlayReclassifier(const QORPolyBodyOverlayOptions& options, bool exact = false);

  /// Moves both sides as far as they go, and computes the point's position again. Returns S_FALSE when no
  /// side has moved, and for a pinch point. A stored point that comes to equal another one is removed in its
  /// favour.
  HRESULT ReclassifyTipContact(QORPolyOverlayPoint& point) const;
  /// Moves one side, which lies at `position`, one step. A side that comes to lie on a tip writes its
  /// position.
  HRESULT ReclassifyCopoint(QORPolyCopoint& copoint, QORMathPoint& position) const;

  /// How close a side has to be to a bar or tip of its own cell to be moved there.
  double GetTolerance() const { return std::sqrt(_squaredTolerance); }

  /// These two return null when the position is not close to the border. The element found gets its record.
  QORPolyOverlayTip* FindBarSupport(const QORPolyOverlayBar& bar, const QORMathPoint& position) const;
  QORPolyOverlayElement* FindTriangleSupport(const QORPolyOverlayTriangle& triangle,
                                             const QORMathPoint& position) const;
  /// The distances are those to the whole lines through the edges.
  static void ComputeSquareDistancesToEdges(const QORPolyOverlayTriangle& triangle,
                                            const QORMathPoint& position, double squares[3]);

 private:
  /// Whether a point has moved farther than a change of its supports explains.
  bool IsFar(const QORMathPoint& before, const QORMathPoint& after) const;
  /// Whether a side lies farther than the tolerance from its support, as beyond the end of a bar.
  bool IsBesideSupport(const QORPolyOverlayPoint& point) const;
  QORPolyOverlayElement* FindCellBorder(const QORPolyOverlayTriangle& triangle, const QORMathPoint& position,
                                        const double toEdges[3]) const;
  QORPolyOverlayElement* GetEdgeOrEnd(const QORPolyOverlayTriangle& triangle, int edge,
                                      const QORMathPoint& position) const;

  double _squaredTolerance;
  double _squaredToleranceToCells;  ///< for what belongs to another cell; negative when not tolerant
};
