/*
 * Stores what is known about the two objects of an interference and answers the read methods of
 * the interface from it. The setters for triangles and points take ownership, while those for
 * positions make a copy. The getters only lend: their pointers are null until something has been
 * set, and the caller must not delete them. Derived classes pass the numbers and accuracies to the
 * constructor and override the kind.
 */
#pragma once

#include <memory>

#include "QORIPolyInterference.h"

/// What interferences of all kinds know about their two objects.
class QOR_EXPORT QORPolyInterferenceImpl : public QORIPolyInterference {
 public:
  using Triangles = std::unique_ptr<QORMapOfBodyFaceToMesh>;
  using Points = std::unique_ptr<QORPolyInterferingPointList>;

  // A derived class has to override this with its own kind, because typed lists select by this
  // answer.
  InterferenceType GetInterferenceType() const override { return None; }
  int GetFirstInterferingObjectId() const override { return _first.id; }
  int GetSecondInterferingObjectId() const override { return _second.id; }
  double GetFirstObjectAccuracy() const override { return _first.accuracy; }
  double GetSecondObjectAccuracy() const override { return _second.accuracy; }
  void SwapInterferingObjects() override { std::swap(_first, _second); }
  QORMapOfBodyFaceToMesh* GetFirstInterferingTriangles() const override { return _first.interfering.get(); }
  QORMapOfBodyFaceToMesh* GetSecondInterferingTriangles() const override { return _second.interfering.get(); }
  QORMapOfBodyFaceToMesh* GetFirstRemainingTriangles() const override { return _first.remaining.get(); }
  QORMapOfBodyFaceToMesh* GetSecondRemainingTriangles() const override { return _second.remaining.get(); }
  const QORPolyInterferingPointList* GetFirstInterferingPoints() const override {
    return _first.points.get();
  }
  const QORPolyInterferingPointList* GetSecondInterferingPoints() const override {
    return _second.points.get();
  }
  const QORMathTransformation* GetFirstPosition() const override { return _firstPosition.get(); }
  const QORMathTransformation* GetSecondPosition() const override { return _secondPosition.get(); }

  // Changes only the two stored numbers; triangles and points that were set earlier stay as they
  // are.
  void UpdateAccuracy(double first, double second) { _first.accuracy = first, _second.accuracy = second; }
  // Null makes it unknown again.
  void SetFirstInterferingTriangles(Triangles triangles) { _first.interfering = std::move(triangles); }
  void SetSecondInterferingTriangles(Triangles triangles) { _second.interfering = std::move(triangles); }
  void SetFirstRemainingTriangles(Triangles triangles) { _first.remaining = std::move(triangles); }
  void SetSecondRemainingTriangles(Triangles triangles) { _second.remaining = std::move(triangles); }
  void SetFirstInterferingPoints(Points points) { _first.points = std::move(points); }
  void SetSecondInterferingPoints(Points points) { _second.points = std::move(points); }
  // The caller keeps its transformation and may change or destroy it afterwards. The copy is made
  // before the old one is deleted, so even the pointer from GetFirstPosition() can be passed in.
  void SetFirstPosition(const QORMathTransformation* position) { _firstPosition = Copy(position); }
  void SetSecondPosition(const QORMathTransformation* position) { _secondPosition = Copy(position); }

 protected:
  QORPolyInterferenceImpl(int firstId, int secondId, double firstAccuracy, double secondAccuracy)
      : _first{firstId, firstAccuracy}, _second{secondId, secondAccuracy} {}

 private:
  using Position = std::unique_ptr<QORMathTransformation>;
  struct Object {
    int id;
    double accuracy;
    // The empty braces let the constructor give only number and accuracy; these members then start
    // as null, which means unknown.
    Triangles interfering{}, remaining{};
    Points points{};
  };

  static Position Copy(const QORMathTransformation* position) {
    return position ? std::make_unique<QORMathTransformation>(*position) : nullptr;
  }

  Object _first, _second;
  Position _firstPosition, _secondPosition;
};
