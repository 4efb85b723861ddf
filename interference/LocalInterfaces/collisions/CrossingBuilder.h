#pragma once

#include "CrossedSurface.h"
#include "QORIPolyInterfBuilder.h"
#include "QORIPolyInterfInputFacesFilter.h"
#include "QORPolyPenetrationDataOper.h"

namespace Poly::Interferences {

/// What the collision and the ACM operator ask of their builders.
struct CrossingSettings {
  bool detectsInclusion = false, checksWaterTightness = false, looksInsideOpenObjects = false;
  bool oneDirection = true;
  const QORPolyPenetrationDataOper* penetrationOper = nullptr;
  zul::SharedPtr<QORIPolyInterfInputFacesFilter> facesFilter;
};

/// Decides whether two bodies collide, and finds the region of each that has entered the other. Derived
/// builders make their record of that, one for each pair of bodies.
class CrossingBuilder : public QORIPolyInterfBuilder {
 public:
  bool ProcessBaseSurfacesPair() const override { return bool(_crossing.facesFilter); }
  Answer ProcessBaseSurfaces(const QORPolyFace& first, const QORPolyFace& second) override;
  Answer DoProcessTriangles(Triangle& first, Triangle& second) override;
  Answer EndProcessPolyBodies() override;
  Answer EndProcessInputs() override { return Answer::Continue; }

 protected:
  CrossingBuilder(const CrossingSettings& settings, const QORTolerance& tolerance);

  virtual void StartBodies() = 0;
  /// Two triangles cross along this segment.
  virtual void AddSegment(const Segment&, const TrianglePair&) {}
  /// The record that the caller's penetration operator gave, if it is to be reported.
  virtual std::unique_ptr<QORIPolyInterference> Adopt(std::unique_ptr<QORPolyCollisionInterf>) {
    return nullptr;
  }
  /// Of the current bodies, whose regions are built unless one includes the other. Null for no record.
  virtual std::unique_ptr<QORIPolyInterference> MakeRecord(bool isInclusion) = 0;

  const CrossingSettings _crossing;
  CrossedSurface _surfaces[2];
  double _size = 0.0;  ///< the diagonal of the smaller one of the bodies' boxes
  double _parameterTolerance = 0.0;

 private:
  Answer ProcessInputs(Tree& first, Tree& second) override;
  Answer ProcessPolyBodies(Body& first, Body& second) override;

  double _cutTolerance = 0.0;
  bool _isCollisionFound = false;
};

}  // namespace Poly::Interferences
