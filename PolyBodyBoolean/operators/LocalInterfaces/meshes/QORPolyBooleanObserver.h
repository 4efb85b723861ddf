#pragma once

/// Hears from `QORPolyBooleanOper` where the result comes from. Operands are 0 and 1; the numbers of an
/// operand are those that its mesh had before the run.
class QORPolyBooleanObserver {
 public:
  virtual ~QORPolyBooleanObserver() = default;

  /// A vertex of an operand is this one of the result. Vertices at one position become one.
  virtual void ReactToVertexTransfer(int operand, int vertex, int resultVertex) = 0;
  /// A triangle of the result is all (`isWhole`) or a part of a triangle of an operand.
  virtual void ReactToTriangleTransfer(int operand, int triangle, int resultTriangle, bool isWhole,
                                       bool isTurned) = 0;
};
