#pragma once

#include <mutex>
#include <utility>
#include <vector>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeys.h"
#include "QORPolyBodyGeoCheckerObserver.h"
#include "QORPolyBodySelfClearanceObserver.h"

namespace Poly::HWO {

/// Turns what a check of one operand against itself reports into contacts of the overlay. Reports are only
/// noted, from any thread; `Flush` enters them in the order of their keys.
class SelfIntersectionObserver final : public QORPolyBodySelfClearanceObserver {
 public:
  enum Mode : unsigned { Intersections = 0x1, Clearances = 0x2 };

  SelfIntersectionObserver(QORPolyBodyOverlay& overlay, unsigned operandIndex, unsigned mode)
      : _overlay(overlay), _operandIndex(operandIndex), _mode(mode) {}

  void AddClearance(QORCellId* firstFace, int firstTriangle, const QORMathPoint&, QORCellId* secondFace,
                    int secondTriangle, const QORMathPoint&, double) override;
  void AddIntersection(QORCellId* firstFace, int firstTriangle, QORCellId* secondFace, int secondTriangle,
                       const QORListValQORMathPoint&) override;
  /// The same for cells of the caller's body or of the working body. `kind` is one `Mode`.
  void AddPair(Mode kind, const QORPolyCell* firstFace, int firstTriangle, const QORPolyCell* secondFace,
               int secondTriangle);

  /// Triangles that meet get their exact contacts. Those that come close get a patch if they cover each
  /// other, corner by corner, within the overlaying tolerance.
  HRESULT Flush();

 private:
  using Pairs = std::vector<std::pair<PolyOverlay::Triangle, PolyOverlay::Triangle>>;

  QORPolyBodyOverlay& _overlay;
  unsigned _operandIndex;
  unsigned _mode;
  std::mutex _mutex;
  Pairs _intersections, _clearances;
};

/// The same for the checker of whole bodies.
class OperandGeoCheckerObserver final : public QORPolyBodyGeoCheckerObserver {
 public:
  OperandGeoCheckerObserver(QORPolyBodyOverlay& overlay, unsigned operandIndex);

  using QORPolyBodyGeoCheckerObserver::AddClearance;
  using QORPolyBodyGeoCheckerObserver::AddIntersection;
  void AddIntersection(QORPolyFace* firstFace, QORIPolyMesh*, int firstTriangle, QORPolyFace* secondFace,
                       QORIPolyMesh*, int secondTriangle, const QORListValQORMathPoint&) override {
    _pairs->AddPair(SelfIntersectionObserver::Intersections, firstFace, firstTriangle, secondFace,
                    secondTriangle);
  }
  void AddClearance(QORPolyFace* firstFace, QORIPolyMesh*, int firstTriangle, const QORMathPoint&,
                    QORPolyFace* secondFace, QORIPolyMesh*, int secondTriangle, const QORMathPoint&,
                    double) override {
    _pairs->AddPair(SelfIntersectionObserver::Clearances, firstFace, firstTriangle, secondFace,
                    secondTriangle);
  }

  HRESULT Flush() { return _pairs->Flush(); }

 private:
  zul::SharedPtr<SelfIntersectionObserver> _pairs;
};

}  // namespace Poly::HWO
