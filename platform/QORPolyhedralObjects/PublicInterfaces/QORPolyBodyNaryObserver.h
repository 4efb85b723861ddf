#pragma once

#include <span>

#include "QORPolyBodyOperandInfo.h"
#include "QORPolyCellPoint.h"

class QORPolyBodyBinaryObserver;
class QORPolyBodyUnaryObserver;

/// Hears from which operand cells the cells of a result come. `Begins` comes first, then the cells, then
/// `Result` when there is a body, then `Ends`. Each cell stands between its `Begin...` and its `End...`. An
/// operator that has to try another way calls `Begins` again: forget then what you have heard before.
class QOR_EXPORT QORPolyBodyNaryObserver {
 public:
  using Operands = std::span<const QORPolyBodyOperandInfo>;
  using Origins = std::span<const QORPolyBodyOperandCell>;
  /// Where a point of the result lies on the operands, in their order. An entry without a cell stands for an
  /// operand on which it does not lie; those at the end may be missing.
  using Points = std::span<const QORPolyCellPoint>;

  virtual ~QORPolyBodyNaryObserver() = default;

  /// Whether the points of `BeginVertex`, `AppendCurveVertex`, `AddSurfaceVertex` and `AddTriangle` are
  /// wanted.
  virtual bool RequestGeometryEvents() const { return false; }
  /// The position, from 0, of the operand with that tag; -1 when the observer does not know it.
  virtual int GetIndexOfOperandFromTag(int /*tag*/) const { return -1; }

  virtual void Begins(Operands) {}
  virtual void Result(QORPolyBody* /*body*/, const QORMathTransformation* /*transformation*/) {}
  virtual void Ends(HRESULT) {}

  virtual void BeginVertex(Points) {}
  virtual void EndVertex(QORPolyVertex* /*result*/, Origins) {}

  virtual void BeginEdge() {}
  virtual void AppendCurveVertex(int /*vertex*/, Points) {}
  virtual void EndEdge(QORPolyEdge* /*result*/, Origins) {}

  virtual void BeginFace() {}
  virtual void AddSurfaceVertex(int /*vertex*/, Points) {}
  /// A triangle of the result and the one that it comes from.
  virtual void AddTriangle(int /*triangle*/, QORPolyFace* /*origin*/, int /*originTriangle*/) {}
  virtual void EndFace(QORPolyFace* /*result*/, Origins) {}

  virtual void BeginVolume() {}
  virtual void EndVolume(QORPolyVolume* /*result*/, Origins) {}

  /// After the `End...` of a cell that has the whole geometry of one operand cell. `tag` is that of the
  /// operand; orientation -1 says that the result is turned over. `vertices` gives the vertex of the result's
  /// mesh for each vertex of the origin's.
  virtual void UneditedSurface(QORPolyFace* /*result*/, QORPolyFace* /*origin*/, QORPolyBody* /*operand*/,
                               int /*tag*/, int /*orientation*/, const QORMapOfIntToInt& /*vertices*/) {}
  virtual void UneditedCurves(QORPolyEdge* /*result*/, QORPolyEdge* /*origin*/, QORPolyBody* /*operand*/,
                              int /*tag*/, int /*orientation*/) {}
  virtual void UneditedPoints(QORPolyVertex* /*result*/, QORPolyVertex* /*origin*/, QORPolyBody* /*operand*/,
                              int /*tag*/) {}

  /// The observer itself, or null when it is of another kind.
  virtual QORPolyBodyUnaryObserver* CastAsUnaryObserver() { return nullptr; }
  virtual QORPolyBodyBinaryObserver* CastAsBinaryObserver() { return nullptr; }
};
