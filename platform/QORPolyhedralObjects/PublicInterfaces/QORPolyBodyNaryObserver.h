#pragma once

#include <span>

#include "QORPolyBodyOperandInfo.h"

/// Hears from which operand cells the cells of a result come. `Begins` comes first, then the cells, then
/// `Result` when there is a body, then `Ends`.
class QOR_EXPORT QORPolyBodyNaryObserver {
 public:
  using Origins = std::span<const QORPolyBodyOperandCell>;

  virtual ~QORPolyBodyNaryObserver() = default;
  /// Whether `AddTriangle` is wanted, too.
  virtual bool RequestGeometryEvents() const { return false; }

  virtual void Begins(std::span<const QORPolyBodyOperandInfo> /*operands*/) {}
  virtual void EndVertex(QORPolyVertex* /*result*/, Origins) {}
  virtual void EndEdge(QORPolyEdge* /*result*/, Origins) {}
  /// Before `EndFace` of its face: a triangle of the result and the one that it comes from.
  virtual void AddTriangle(int /*triangle*/, QORPolyFace* /*origin*/, int /*originTriangle*/) {}
  virtual void EndFace(QORPolyFace* /*result*/, Origins) {}
  virtual void EndVolume(QORPolyVolume* /*result*/, Origins) {}
  virtual void Result(QORPolyBody* /*body*/, const QORMathTransformation* /*transformation*/) {}
  virtual void Ends(HRESULT) {}
};
