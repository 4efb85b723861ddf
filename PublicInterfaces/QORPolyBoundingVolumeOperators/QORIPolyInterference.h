#pragma once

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
  enum GranularityLevel : int {
    OnePerObjects = 0,  ///< one record for two objects
    OnePerRegion = 1,   ///< one for each group of adjacent triangles
  };

  virtual ~QORIPolyInterference() = default;
  QORIPolyInterference(const QORIPolyInterference&) = delete;
  QORIPolyInterference& operator=(const QORIPolyInterference&) = delete;

  virtual InterferenceType GetInterferenceType() const = 0;
  virtual int GetFirstInterferingObjectId() const = 0;
  virtual int GetSecondInterferingObjectId() const = 0;
  /// Distance between the object's triangles and its true shape.
  virtual double GetFirstObjectAccuracy() const = 0;
  virtual double GetSecondObjectAccuracy() const = 0;
  /// Makes the first object the second one, with all that belongs to it; only the positions and, in a
  /// contact, the refined areas stay where they are.
  virtual void SwapInterferingObjects() = 0;

  // What follows stays the record's, and is null when unknown.

  /// The triangles that take part, in the frame of their object, and those that do not. The maps may be
  /// changed.
  virtual QORMapOfBodyFaceToMesh* GetFirstInterferingTriangles() const = 0;
  virtual QORMapOfBodyFaceToMesh* GetSecondInterferingTriangles() const = 0;
  virtual QORMapOfBodyFaceToMesh* GetFirstRemainingTriangles() const = 0;
  virtual QORMapOfBodyFaceToMesh* GetSecondRemainingTriangles() const = 0;
  virtual const QORPolyInterferingPointList* GetFirstInterferingPoints() const = 0;
  virtual const QORPolyInterferingPointList* GetSecondInterferingPoints() const = 0;
  virtual const QORMathTransformation* GetFirstPosition() const = 0;
  virtual const QORMathTransformation* GetSecondPosition() const = 0;

 protected:
  QORIPolyInterference() = default;
};
