#pragma once

#include <functional>
#include <memory>

#include "PolyOverlayTrianglePairOperators.h"

class QORBVHNodeConst;
class QORBVHNodePairDescent;
class QORMathTransformation;
class QORPolyOverlayDebug;

/// Descends two trees over faces of an overlay, or one tree with itself, and hands each two triangles of
/// different faces whose boxes meet to an operator that enters their contacts. It works on the calling
/// thread.
///
/// The trees are built over overlay cells or over the callers' bodies. Transformations and the debug context
/// may be null.
class QORPolyOverlayIntersector {
 public:
  /// Gives the index of the operand to which the tree of side 0 or 1 belongs.
  using GetIdOperand = std::function<int(int side)>;
  /// False leaves out a pair of nodes with all that is below it.
  using PairFilter = std::function<bool(const QORBVHNodeConst&, const QORBVHNodeConst&)>;

  virtual ~QORPolyOverlayIntersector() = default;

  virtual std::unique_ptr<PolyOverlay::TrianglePairOperator> CreateTriangleIntersector(
      QORPolyBodyOverlay& overlay) const = 0;
  virtual bool IsTolerant() const = 0;
  virtual void BeginStage(QORPolyOverlayDebug* debug) const;
  virtual void EndStage(QORPolyOverlayDebug* debug, QORPolyBodyOverlay& overlay, HRESULT status) const;

  HRESULT Run(const QORBVHNodeConst& first, const QORBVHNodeConst& second,
              const QORBVHNodePairDescent& descent, const GetIdOperand& operandOf,
              QORPolyBodyOverlay& overlay, QORPolyOverlayDebug* debug) const;
  HRESULT Run(const QORBVHNodeConst& first, const QORMathTransformation* firstTransformation,
              const QORBVHNodeConst& second, const QORMathTransformation* secondTransformation,
              const GetIdOperand& operandOf, QORPolyBodyOverlay& overlay, QORPolyOverlayDebug* debug) const;
  HRESULT Run(const QORBVHNodeConst& first, const QORMathTransformation* firstTransformation,
              const QORBVHNodeConst& second, const QORMathTransformation* secondTransformation,
              const PairFilter& filter, const GetIdOperand& operandOf, QORPolyBodyOverlay& overlay,
              QORPolyOverlayDebug* debug) const;

 private:
  HRESULT Descend(const QORBVHNodeConst& first, const QORBVHNodeConst& second,
                  const QORBVHNodePairDescent& descent, const PairFilter& filter,
                  const GetIdOperand& operandOf, QORPolyBodyOverlay& overlay,
                  QORPolyOverlayDebug* debug) const;
};

/// Finds where triangles cross.
class QORPolyOverlayExactIntersector final : public QORPolyOverlayIntersector {
 public:
  /// The mode is that of `PolyOverlay::OverlayTriangleIntersector`.
  explicit QORPolyOverlayExactIntersector(unsigned mode) : _mode(mode) {}

  std::unique_ptr<PolyOverlay::TrianglePairOperator> CreateTriangleIntersector(
      QORPolyBodyOverlay& overlay) const override;
  bool IsTolerant() const override { return false; }

 private:
  unsigned _mode;
};

/// Finds the triangles that lie on each other within the tolerance.
class QORPolyOverlayTolerantIntersector final : public QORPolyOverlayIntersector {
 public:
  std::unique_ptr<PolyOverlay::TrianglePairOperator> CreateTriangleIntersector(
      QORPolyBodyOverlay& overlay) const override;
  bool IsTolerant() const override { return true; }
};
