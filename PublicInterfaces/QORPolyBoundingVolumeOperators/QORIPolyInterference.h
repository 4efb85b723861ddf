#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "QORMapOfBodyFaceToMesh.h"
#include "QORMathTransformation.h"

/// Points that take part in an interference, each with a value of whoever found it.
using QORPolyInterferingPointList = std::vector<std::pair<QORMathPoint, double>>;

/// One place, or all places, where two objects of a scene, or an object and itself, interfere. What kind of
/// interference it is decides which class it has.
class QOR_EXPORT QORIPolyInterference {
 public:
  enum InterferenceType { None = 0, Clash = 1, Contact = 2, Clearance = 3, Collision = 5, ACM = 6 };
  enum GranularityLevel {
    OnePerObjects = 0,  ///< one record for two objects
    OnePerRegion = 1,   ///< one for each group of adjacent triangles
  };

  virtual ~QORIPolyInterference() = default;
  QORIPolyInterference(const QORIPolyInterference&) = delete;
  QORIPolyInterference& operator=(const QORIPolyInterference&) = delete;
  virtual InterferenceType GetInterferenceType() const = 0;

  int GetFirstInterferingObjectId() const { return _first.id; }
  int GetSecondInterferingObjectId() const { return _second.id; }
  /// Distance between the object's triangles and its true shape.
  double GetFirstObjectAccuracy() const { return _first.accuracy; }
  double GetSecondObjectAccuracy() const { return _second.accuracy; }
  void UpdateAccuracy(double first, double second) { _first.accuracy = first, _second.accuracy = second; }

  /// Makes the first object the second one, with all that belongs to it; only the positions and, in a
  /// contact, the refined areas stay where they are.
  virtual void SwapInterferingObjects() { std::swap(_first, _second); }

  /// The triangles that take part, in the frame of their object, and those that do not.
  const QORMapOfBodyFaceToMesh& GetFirstInterferingTriangles() const { return _first.interfering; }
  const QORMapOfBodyFaceToMesh& GetSecondInterferingTriangles() const { return _second.interfering; }
  const QORMapOfBodyFaceToMesh& GetFirstRemainingTriangles() const { return _first.remaining; }
  const QORMapOfBodyFaceToMesh& GetSecondRemainingTriangles() const { return _second.remaining; }
  const QORPolyInterferingPointList& GetFirstInterferingPoints() const { return _first.points; }
  const QORPolyInterferingPointList& GetSecondInterferingPoints() const { return _second.points; }
  /// Null when unknown.
  const QORMathTransformation* GetFirstPosition() const { return _positions[0] ? &*_positions[0] : nullptr; }
  const QORMathTransformation* GetSecondPosition() const { return _positions[1] ? &*_positions[1] : nullptr; }

  void SetFirstInterferingTriangles(QORMapOfBodyFaceToMesh map) { _first.interfering = std::move(map); }
  void SetSecondInterferingTriangles(QORMapOfBodyFaceToMesh map) { _second.interfering = std::move(map); }
  void SetFirstRemainingTriangles(QORMapOfBodyFaceToMesh map) { _first.remaining = std::move(map); }
  void SetSecondRemainingTriangles(QORMapOfBodyFaceToMesh map) { _second.remaining = std::move(map); }
  void SetFirstInterferingPoints(QORPolyInterferingPointList points) { _first.points = std::move(points); }
  void SetSecondInterferingPoints(QORPolyInterferingPointList points) { _second.points = std::move(points); }
  void SetFirstPosition(const QORMathTransformation* position) { SetPosition(0, position); }
  void SetSecondPosition(const QORMathTransformation* position) { SetPosition(1, position); }

 protected:
  QORIPolyInterference(int firstId, int secondId, double firstAccuracy, double secondAccuracy)
      : _first{firstId, firstAccuracy}, _second{secondId, secondAccuracy} {}

 private:
  void SetPosition(int side, const QORMathTransformation* position) {
    _positions[side] = position ? std::optional(*position) : std::nullopt;
  }

  struct Object {
    int id;
    double accuracy;
    QORMapOfBodyFaceToMesh interfering{}, remaining{};
    QORPolyInterferingPointList points{};
  };
  Object _first, _second;
  std::optional<QORMathTransformation> _positions[2];
};
using QORPolyInterferenceImpl = QORIPolyInterference;
