#pragma once

#include <memory>

#include "QORPolyBodyBarVertexDataComputer.h"
#include "QORPolyBodyQuadricEngine.h"
#include "QORPolyQMSolver.h"

/// Takes the ratio 0.5 to mean the place of least quadric error, and any other as an end of the bar.
class QORPolyBodyBarCollapseQMComputer final : public QORPolyBodyBarVertexDataComputer {
 public:
  explicit QORPolyBodyBarCollapseQMComputer(QORPolyBody& body);

  HRESULT CalculatePoint(const QORPolyBodyBarLight& bar, double ratio, const QORPolyFace& face,
                         const QORIPolySurfaceVertexPositionConstLayer& layer, QORMathPoint& point) override;
  /// At the place of least error the normal is that of the quadrics, whose length is near 1.
  HRESULT CalculateNormal(const QORPolyBodyBarLight& bar, double ratio, const QORPolyFace& face,
                          const QORIPolySurfaceVertexNormalConstLayer& layer, QORMathVector& normal) override;

  /// The error at the point that was calculated last.
  double GetLastCost() const { return _last.cost; }

 private:
  enum class Kind { FirstEnd, Middle, SecondEnd, Optimal };
  struct Placement {
    Kind kind = Kind::FirstEnd;
    QORMathPoint point;
    double cost = -1;
    QORMathVector normal = {};  ///< only at the optimal point
  };

  void LoadSolver(const QORPolyFace& face, int first, int second);
  Placement PlaceAt(Kind kind, const QORMathPoint& point) const;
  Placement PlaceAtBestOfThree(const QORMathPoint& first, const QORMathPoint& second) const;
  Placement PlaceAtOptimum(const QORMathPoint& first, const QORMathPoint& second) const;

  QORPolyBodyQuadricEngine _engine;
  std::unique_ptr<QORPolyQMSolver> _solver;

  // The last placement, and what it holds for.
  Placement _last;
  QORPolyBodyBarLight _lastBar;
  double _lastRatio = 0;
  unsigned _lastVersion = 0;
};
