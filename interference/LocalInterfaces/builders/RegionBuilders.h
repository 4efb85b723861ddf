#pragma once

#include "QORPolyInterfBuilderV2.h"

// The four builders of regions differ only in how far they look and in the group that they give a pair to.

/// Regions of triangles that meet.
class QORPolyClashInterfBuilderV2 final : public QORPolyInterfBuilderV2 {
 public:
  QORPolyClashInterfBuilderV2(const Settings& settings, const QORTolerance& tolerance)
      : QORPolyInterfBuilderV2(settings, tolerance) {}
  Answer DoProcessTriangles(Triangle& first, Triangle& second) override;

 private:
  Answer ProcessInputs(Tree& first, Tree& second) override;
  Answer ProcessPolyBodies(Body&, Body&) override { return Answer::Enter; }
};

/// Regions of triangles within the clearance; one in which any two meet is a clash.
class QORPolyClashClearanceInterfBuilderV2 final : public QORPolyInterfBuilderV2 {
 public:
  QORPolyClashClearanceInterfBuilderV2(const Settings& settings, const QORTolerance& tolerance)
      : QORPolyInterfBuilderV2(settings, tolerance) {}
  Answer DoProcessTriangles(Triangle& first, Triangle& second) override;

 private:
  Answer ProcessInputs(Tree& first, Tree& second) override;
  Answer ProcessPolyBodies(Body&, Body&) override { return BeginNearBodies(); }
};

/// Regions of triangles that touch; one that still crosses when pulled back is a clash.
class QORPolyClashContactInterfBuilderV2 : public QORPolyInterfBuilderV2 {
 public:
  QORPolyClashContactInterfBuilderV2(const Settings& settings, const QORTolerance& tolerance)
      : QORPolyInterfBuilderV2(settings, tolerance) {}
  Answer DoProcessTriangles(Triangle& first, Triangle& second) override;
  bool ComputeAccurateNormals() const override { return true; }
  bool ComputeInterfNormals() const override { return _settings.topologicalContacts; }

 private:
  Answer ProcessInputs(Tree& first, Tree& second) override;
  Answer ProcessPolyBodies(Body&, Body&) override { return BeginNearBodies(); }
};

/// The same, and regions within the clearance that are not just the rim of one of those.
class QORPolyClashContactClearanceInterfBuilderV2 final : public QORPolyClashContactInterfBuilderV2 {
 public:
  using QORPolyClashContactInterfBuilderV2::QORPolyClashContactInterfBuilderV2;
  Answer DoProcessTriangles(Triangle& first, Triangle& second) override;
};
