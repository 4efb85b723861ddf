#pragma once

#include "QORPolyBodyNaryObserver.h"

/// The same for operations on one body: each cell and point has one origin, or none (null). The forms with
/// lists pass their first entry on.
class QOR_EXPORT QORPolyBodyUnaryObserver : public QORPolyBodyNaryObserver {
 public:
  virtual void Begins(QORPolyBody* /*operand*/, const QORMathTransformation* /*transformation*/) {}
  virtual void BeginVertex(const QORPolyCellPoint* /*origin*/) {}
  virtual void AppendCurveVertex(int /*vertex*/, const QORPolyCellPoint* /*origin*/) {}
  virtual void AddSurfaceVertex(int /*vertex*/, const QORPolyCellPoint* /*origin*/) {}
  virtual void EndVertex(QORPolyVertex* /*result*/, QORPolyCell* /*origin*/) {}
  virtual void EndEdge(QORPolyEdge* /*result*/, QORPolyCell* /*origin*/) {}
  virtual void EndFace(QORPolyFace* /*result*/, QORPolyCell* /*origin*/) {}
  virtual void EndVolume(QORPolyVolume* /*result*/, QORPolyCell* /*origin*/) {}

  void Begins(Operands operands) override {
    if (!operands.empty()) Begins(operands.front().body, operands.front().transformation);
  }
  void BeginVertex(Points points) override { BeginVertex(First(points)); }
  void AppendCurveVertex(int vertex, Points points) override { AppendCurveVertex(vertex, First(points)); }
  void AddSurfaceVertex(int vertex, Points points) override { AddSurfaceVertex(vertex, First(points)); }
  void EndVertex(QORPolyVertex* result, Origins origins) override { EndVertex(result, First(origins)); }
  void EndEdge(QORPolyEdge* result, Origins origins) override { EndEdge(result, First(origins)); }
  void EndFace(QORPolyFace* result, Origins origins) override { EndFace(result, First(origins)); }
  void EndVolume(QORPolyVolume* result, Origins origins) override { EndVolume(result, First(origins)); }

  int GetIndexOfOperandFromTag(int) const override { return 0; }
  QORPolyBodyUnaryObserver* CastAsUnaryObserver() final { return this; }

 private:
  static QORPolyCell* First(Origins origins) { return origins.empty() ? nullptr : origins.front().cell; }
  static const QORPolyCellPoint* First(Points points) {
    return points.empty() || !points.front().cell ? nullptr : &points.front();
  }
};
