#pragma once

#include "QORPolyBodyNaryObserver.h"

/// The same for operations on two bodies: each cell and point has an origin in either operand, or none
/// (null). The forms with lists pass on the first entry of each operand. They know the operands by the tags
/// that `Begins` has named; without that call, 1 and 2.
class QOR_EXPORT QORPolyBodyBinaryObserver : public QORPolyBodyNaryObserver {
 public:
  virtual void Begins(QORPolyBody* /*first*/, const QORMathTransformation* /*ofFirst*/,
                      QORPolyBody* /*second*/, const QORMathTransformation* /*ofSecond*/) {}
  virtual void BeginVertex(const QORPolyCellPoint* /*onFirst*/, const QORPolyCellPoint* /*onSecond*/) {}
  virtual void AppendCurveVertex(int /*vertex*/, const QORPolyCellPoint* /*onFirst*/,
                                 const QORPolyCellPoint* /*onSecond*/) {}
  virtual void AddSurfaceVertex(int /*vertex*/, const QORPolyCellPoint* /*onFirst*/,
                                const QORPolyCellPoint* /*onSecond*/) {}
  virtual void EndVertex(QORPolyVertex* /*result*/, QORPolyCell* /*inFirst*/, QORPolyCell* /*inSecond*/) {}
  virtual void EndEdge(QORPolyEdge* /*result*/, QORPolyCell* /*inFirst*/, QORPolyCell* /*inSecond*/) {}
  virtual void EndFace(QORPolyFace* /*result*/, QORPolyCell* /*inFirst*/, QORPolyCell* /*inSecond*/) {}
  virtual void EndVolume(QORPolyVolume* /*result*/, QORPolyCell* /*inFirst*/, QORPolyCell* /*inSecond*/) {}

  void Begins(Operands operands) override;
  void BeginVertex(Points points) override;
  void AppendCurveVertex(int vertex, Points points) override;
  void AddSurfaceVertex(int vertex, Points points) override;
  void EndVertex(QORPolyVertex* result, Origins origins) override;
  void EndEdge(QORPolyEdge* result, Origins origins) override;
  void EndFace(QORPolyFace* result, Origins origins) override;
  void EndVolume(QORPolyVolume* result, Origins origins) override;

  int GetIndexOfOperandFromTag(int tag) const override;
  QORPolyBodyBinaryObserver* CastAsBinaryObserver() final { return this; }

 private:
  QORPolyCell* CellOf(Origins origins, int operand) const;

  int _tags[2] = {1, 2};
};
