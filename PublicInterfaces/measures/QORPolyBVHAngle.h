#pragma once

#include <optional>

#include "QORPolyBVHMeasureBetween.h"

/// The angle between two straight edges, two flat faces, or one of each, given by the trees over bodies that
/// have no other face or edge.
///
/// Two lines that cross make four angles, and so do two planes. The selection points tell which one is meant:
/// each lies on its line or plane, in the frame of its tree, and chooses its side. Between what is parallel
/// the angle is 0.
class QOR_EXPORT QORPolyBVHAngle final : public QORPolyBVHMeasureBetween {
 public:
  explicit QORPolyBVHAngle(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : QORPolyBVHMeasureBetween(nullptr, tolerance) {}

  /// Returns E_INVALIDARG for a tree that is missing or does not name exactly one face or edge. In the second
  /// case the operand loses its selection point, so that no run measures the old one by mistake.
  HRESULT SetOperands(QORBVHTree* first, const QORMathPoint& pointOnFirst, QORBVHTree* second,
                      const QORMathPoint& pointOnSecond,
                      const QORMathTransformation* positionOfFirst = nullptr,
                      const QORMathTransformation* positionOfSecond = nullptr);
  HRESULT SetFirstOperand(QORBVHTree* tree, const QORMathPoint& point,
                          const QORMathTransformation* position = nullptr);
  HRESULT SetSecondOperand(QORBVHTree* tree, const QORMathPoint& point,
                           const QORMathTransformation* position = nullptr);
  // These keep the selection points.
  using QORPolyBVHMeasureBetween::SetFirstOperand;
  using QORPolyBVHMeasureBetween::SetOperands;
  using QORPolyBVHMeasureBetween::SetSecondOperand;

  void SetSelectionPoints(const QORMathPoint& first, const QORMathPoint& second) {
    _pointOnFirst = first, _pointOnSecond = second;
  }
  void SetFirstSelectionPoint(const QORMathPoint& point) { _pointOnFirst = point; }
  void SetSecondSelectionPoint(const QORMathPoint& point) { _pointOnSecond = point; }

  using QORPolyBVHMeasureBetween::Run;
  /// Measures the angle. Returns E_FAIL without both selection points, and E_INVALIDARG if one of them is not
  /// finite or an operand is missing, not straight (within 1.8 degrees) or not flat (within the resolution).
  HRESULT Run() override;
  /// Forgets the operands and the result, but keeps the selection points.
  void Reboot() override;
  void Reboot(bool forgetsSelectionPoints);

  /// Returns the angle, from 0 to pi or to 180 degrees; -1 as long as there is no result.
  double GetAngle(bool inRadians) const;
  /// Gives the angle in radians, the selection points, and NoDistance as the type. Returns E_FAIL as long as
  /// there is no result.
  HRESULT GetResult(double& angle, QORMathPoint& first, QORMathPoint& second,
                    DistanceType& type) const override;
  /// An angle has no support cells, so both become null. Returns S_FALSE, or E_FAIL as long as there is no
  /// result.
  HRESULT GetResultSupportCells(zul::SharedPtr<QORCellId>& first,
                                zul::SharedPtr<QORCellId>& second) const override;
  /// Returns true if `a` is the smaller angle, and always as long as there is no result.
  bool BetterMeasure(double a, double b) const override { return _angle < 0 || a < b; }

 private:
  std::optional<QORMathPoint> _pointOnFirst, _pointOnSecond;
  double _angle = -1;
};
