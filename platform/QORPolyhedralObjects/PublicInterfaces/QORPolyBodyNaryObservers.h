#pragma once

#include <vector>

#include "QORPolyBodyNaryObserver.h"

/// Several observers in the place of one. Each hears every event, in the order in which they were added;
/// points and triangles only if it requests them.
class QOR_EXPORT QORPolyBodyNaryObservers final : public QORPolyBodyNaryObserver {
 public:
  /// Not owned. Null adds nothing.
  void Add(QORPolyBodyNaryObserver* observer);

  bool RequestGeometryEvents() const override;
  /// The answer of the first observer that knows the operand.
  int GetIndexOfOperandFromTag(int tag) const override;

  void Begins(Operands operands) override;
  void Result(QORPolyBody* body, const QORMathTransformation* transformation) override;
  void Ends(HRESULT code) override;

  void BeginVertex(Points points) override;
  void EndVertex(QORPolyVertex* result, Origins origins) override;
  void BeginEdge() override;
  void AppendCurveVertex(int vertex, Points points) override;
  void EndEdge(QORPolyEdge* result, Origins origins) override;
  void BeginFace() override;
  void AddSurfaceVertex(int vertex, Points points) override;
  void AddTriangle(int triangle, QORPolyFace* origin, int originTriangle) override;
  void EndFace(QORPolyFace* result, Origins origins) override;
  void BeginVolume() override;
  void EndVolume(QORPolyVolume* result, Origins origins) override;

  void UneditedSurface(QORPolyFace* result, QORPolyFace* origin, QORPolyBody* operand, int tag,
                       int orientation, const QORMapOfIntToInt& vertices) override;
  void UneditedCurves(QORPolyEdge* result, QORPolyEdge* origin, QORPolyBody* operand, int tag,
                      int orientation) override;
  void UneditedPoints(QORPolyVertex* result, QORPolyVertex* origin, QORPolyBody* operand, int tag) override;

 private:
  template <class... Arguments, class... Given>
  void Tell(void (QORPolyBodyNaryObserver::*event)(Arguments...), Given&&... arguments) const {
    for (QORPolyBodyNaryObserver* const observer : _observers) (observer->*event)(arguments...);
  }
  template <class... Arguments, class... Given>
  void TellGeometry(void (QORPolyBodyNaryObserver::*event)(Arguments...), Given&&... arguments) const {
    for (QORPolyBodyNaryObserver* const observer : _observers)
      if (observer->RequestGeometryEvents()) (observer->*event)(arguments...);
  }

  std::vector<QORPolyBodyNaryObserver*> _observers;
};
