#pragma once

#include "QORMath3x3Matrix.h"
#include "QORPolyPPTopologicalSpace.h"

/// Rotations in space, as three angles in radians or as a unit quaternion. Distances are the angle of the
/// turn from one orientation to the other.
class QOR_EXPORT QORPolyPPTopologicalSpaceSO3 : public QORPolyPPTopologicalSpace {
 public:
  enum RotationType {
    EulerZYX = 0,    ///< Rz(first) Ry(second) Rx(third), the second from -pi/2 to pi/2
    EulerZXZ = 1,    ///< Rz(first) Rx(second) Rz(third), the second from 0 to pi
    Quaternion = 2,  ///< w, x, y, z; limits do not apply
  };

  QORPolyPPTopologicalSpaceSO3(QORPolyUniformRandomGenerator& generator, RotationType type);
  QORPolyPPTopologicalSpaceSO3(const QORPolyPPTopologicalSpaceSO3& other,
                               QORPolyUniformRandomGenerator& generator);

  RotationType GetRotationType() const { return _type; }
  /// Takes half of the moving body's extents along x, y and z, which turn the way that the body's outside
  /// travels into an angle about each axis.
  void SetMaximumRadius(double a, double b, double c);
  /// Takes one radius for all axes, by which the samplers turn lengths into angles.
  void SetMaximumRadius(double radius) { _maximumRadius = radius; }
  /// Returns the distances from the x, y and z axis to the farthest corner of the body's box.
  const QORMathVector& GetAxisRadii() const { return _axisRadii; }

  using QORPolyPPTopologicalSpace::ClampToLimits;
  using QORPolyPPTopologicalSpace::Clone;
  using QORPolyPPTopologicalSpace::GetRandomPoint;
  using QORPolyPPTopologicalSpace::Interpolate;
  using QORPolyPPTopologicalSpace::SqDistance;
  void GetRandomPoint(double* point) const override;
  void GetRandomPoint(const double* low, const double* high, double margin, double* point) const override;
  /// Turns the centre about a random direction by `rotationLength`.
  void GetRandomPoint(const double* center, double rMin, double rMax, double ratio, double& rotationLength,
                      double* point) const override;
  void GetRandomPoint(const double* center, double rMin, double rMax, QORPolyConcentricIterator* iterator,
                      double ratio, double& rotationLength, double* rotation, double* point) const override;
  double SqDistance(const double* a, const double* b) const override;
  double SqDistanceInterval(int index, double x, double low, double high) const override;
  /// Writes the rotation matrix, scaled so that images of small turns are as far apart as the turns are
  /// large.
  void GetImage(const double* point, double* image) const override;
  unsigned GetImageDimension() const override { return 9; }
  /// Turns at constant speed about a fixed axis, the shorter way round; angles that leave their limits on the
  /// way stay at the limit.
  void Interpolate(const double* a, const double* b, double t, double* result) const override;
  bool HasStraightSegments() const override;
  HRESULT ClampToLimits(double* point) const override;
  std::unique_ptr<QORPolyPPTopologicalSpace> Clone(QORPolyUniformRandomGenerator& generator) const override {
    return std::make_unique<QORPolyPPTopologicalSpaceSO3>(*this, generator);
  }

  /// Writes the angles of a rotation matrix. Where the middle angle leaves only the sum or difference of the
  /// outer ones open, the third is 0. This is not for quaternions, which take four values.
  static HRESULT Convert(RotationType type, const QORMath3x3Matrix& matrix, double& first, double& second,
                         double& third);
  /// `fourth` is read for quaternions only.
  static void Convert(RotationType type, double first, double second, double third, double fourth,
                      QORMath3x3Matrix& matrix);
  void Convert(const double* point, QORMath3x3Matrix& matrix) const;
  void Convert(const Point& point, QORMath3x3Matrix& matrix) const { Convert(point.data(), matrix); }
  HRESULT Convert(const QORMath3x3Matrix& matrix, double& first, double& second, double& third) const {
    return Convert(_type, matrix, first, second, third);
  }
  /// Writes the coordinates of a rotation matrix, for every type.
  void Convert(const QORMath3x3Matrix& matrix, double* point) const;

 private:
  /// Returns the middle angles that tell all orientations apart.
  Interval MiddleAngles() const;
  struct UnitQuaternion;
  UnitQuaternion ConvertToQuaternion(const double* point) const;
  /// Keeps the limits.
  void ConvertFromQuaternion(const UnitQuaternion& q, double* point) const;
  void SampleAngles(const Interval (&angles)[3], double* point) const;

  RotationType _type;
  double _maximumRadius = 1.0;
  QORMathVector _axisRadii{1.0, 1.0, 1.0};
};
