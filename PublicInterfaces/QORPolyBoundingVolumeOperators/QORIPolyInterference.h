#pragma once

#include <optional>

#include "QORMapOfBodyFaceToMesh.h"
#include "QORMathTransformation.h"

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
  virtual InterferenceType GetInterferenceType() const = 0;

  int GetFirstInterferingObjectId() const { return _first.id; }
  int GetSecondInterferingObjectId() const { return _second.id; }
  /// Distance between the object's triangles and its true shape.
  double GetFirstObjectAccuracy() const { return _first.accuracy; }
  double GetSecondObjectAccuracy() const { return _second.accuracy; }

  /// The triangles that take part, in the frame of their object.
  const QORMapOfBodyFaceToMesh& GetFirstInterferingTriangles() const { return _first.triangles; }
  void SetFirstInterferingTriangles(QORMapOfBodyFaceToMesh triangles) {
    _first.triangles = std::move(triangles);
  }
  /// Null when unknown.
  const QORMathTransformation* GetFirstPosition() const {
    return _first.position ? &*_first.position : nullptr;
  }
  void SetFirstPosition(const QORMathTransformation* position) {
    _first.position = position ? std::optional(*position) : std::nullopt;
  }

 protected:
  QORIPolyInterference(int firstId, int secondId, double firstAccuracy, double secondAccuracy)
      : _first{firstId, firstAccuracy}, _second{secondId, secondAccuracy} {}

 private:
  struct Object {
    int id;
    double accuracy;
    QORMapOfBodyFaceToMesh triangles{};
    std::optional<QORMathTransformation> position{};
  };
  Object _first, _second;
};
using QORPolyInterferenceImpl = QORIPolyInterference;
