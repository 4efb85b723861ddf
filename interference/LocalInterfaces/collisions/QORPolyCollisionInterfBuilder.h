/*
 * Feeds the segments along which triangles cross to a collector that starts afresh for each pair
 * of bodies.
 */
#pragma once

#include "CrossingBuilder.h"
#include "NormalClusters.h"
#include "QORPolyCollisionContactCollector.h"

/// Makes a record with the contact points of two colliding bodies.
class QORPolyCollisionInterfBuilder final : public Poly::Interferences::CrossingBuilder {
 public:
  QORPolyCollisionInterfBuilder(const Poly::Interferences::CrossingSettings& settings,
                                const QORTolerance& tolerance)
      : CrossingBuilder(settings, tolerance) {}

  // With one direction for all points, vertices need no normals of their own.
  bool NeedsPermanentAccurateNormals() const override { return !_crossing.oneDirection; }

 private:
  // The base class must have set both values for the current bodies by now.
  void StartBodies() override { _collector.StartBodies(_size, _parameterTolerance); }
  void AddSegment(const Segment& segment, const TrianglePair& pair) override {
    // Length 1 leaves the weighting to the segment's length; a triangle without area gives the
    // zero vector.
    _collector.AddSegment(segment, Poly::Interferences::GetUnitNormal(pair.corners[0].data()),
                          Poly::Interferences::GetUnitNormal(pair.corners[1].data()));
  }
  std::unique_ptr<QORIPolyInterference> Adopt(std::unique_ptr<QORPolyCollisionInterf> record) override {
    // Handing it back gets it reported; the inherited version returns null instead.
    return record;
  }
  std::unique_ptr<QORIPolyInterference> MakeRecord(bool isInclusion) override;

  QORPolyCollisionContactCollector _collector;
};
