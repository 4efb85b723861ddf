#pragma once

#include "QORBVHTree.h"
#include "QORMathTransformation.h"
#include "QORPolyBVHMeasureBetween.h"

/// The angle between two straight edges, two flat faces, or one of each, given by the trees over bodies that
/// have no other face or edge.
///
/// Two lines that cross make four angles, and so do two planes. The selection points tell which one is meant:
/// each chooses the side of its line or plane on which it lies.
class QOR_EXPORT QORPolyBVHAngle {
 public:
  explicit QORPolyBVHAngle(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : _tolerance(tolerance) {}

  /// A selection point stands where it would on the body before that is put into its position. E_INVALIDARG,
  /// and the operand stays as it was, for a tree that is missing or names several faces or edges.
  HRESULT SetOperands(QORBVHTree* first, const QORMathPoint& pointOnFirst, QORBVHTree* second,
                      const QORMathPoint& pointOnSecond,
                      const QORMathTransformation* positionOfFirst = nullptr,
                      const QORMathTransformation* positionOfSecond = nullptr);
  HRESULT SetFirstOperand(QORBVHTree* tree, const QORMathPoint& point,
                          const QORMathTransformation* position = nullptr) {
    return Set(_first, tree, point, position);
  }
  HRESULT SetSecondOperand(QORBVHTree* tree, const QORMathPoint& point,
                           const QORMathTransformation* position = nullptr) {
    return Set(_second, tree, point, position);
  }
  void SetFirstSelectionPoint(const QORMathPoint& point) { _first.point = point; }
  void SetSecondSelectionPoint(const QORMathPoint& point) { _second.point = point; }

  /// E_FAIL when an operand is missing; E_INVALIDARG when one is not straight or not flat.
  HRESULT Run();
  /// From 0 to pi, or to 180 degrees; -1 without result.
  double GetAngle(bool inRadians) const;
  /// In radians, with the selection points. E_FAIL without result.
  HRESULT GetResult(double& angle, QORMathPoint& first, QORMathPoint& second) const;
  void Reboot();

 private:
  struct Operand {
    zul::SharedPtr<QORBVHTree> tree;
    QORMathPoint point;
    QORMathTransformation position;
  };
  HRESULT Set(Operand& operand, QORBVHTree* tree, const QORMathPoint& point,
              const QORMathTransformation* position);

  QORTolerance _tolerance;
  Operand _first, _second;
  double _angle = -1;
};
