#pragma once

#include <optional>

#include "BuilderSettings.h"
#include "PolySet.h"
#include "QORPolyContactInterf.h"
#include "QORPolyInterfRefinedAreaComputer.h"

namespace Poly::Interferences {

/// Gathers, for the record of a contact or of a clearance, the triangles of two objects that are near each
/// other, and the parts of them that are.
class NearTriangles {
 public:
  using Triangle = QORPolyInterfDecoratedTriangle;

  NearTriangles(const BuilderSettings::Nearness& wishes, const QORTolerance& tolerance)
      : _wishes(wishes), _areas(tolerance) {}

  void Reset() {
    for (auto& triangles : _triangles) triangles.RemoveAll();
    _areas.Reset();
  }
  void SetDistance(double distance) { _areas.SetDistance(distance); }

  /// Whether a further pair can add anything.
  bool WantsAll() const { return (_wishes.meshes && _wishes.isWhole) || _wishes.refinedAreas; }
  /// Whether this one can.
  bool Wants(const Triangle& first, const Triangle& second) const {
    return _wishes.refinedAreas ||
           (WantsTriangles() && !(_triangles[0].Contains(&first) && _triangles[1].Contains(&second)));
  }
  void Add(const Triangle& first, const Triangle& second);
  /// All of the one is near all of the other.
  void AddWhole(QORPolyInterferenceDecoratedMesh& first, QORPolyInterferenceDecoratedMesh& second);

  const Poly::Set<const Triangle*> (&GetTriangles() const)[2] { return _triangles; }
  void Fill(QORPolyContactInterf& record);

 private:
  bool WantsTriangles() const { return _wishes.meshes && (_wishes.isWhole || _triangles[0].IsEmpty()); }

  BuilderSettings::Nearness _wishes;
  Poly::Set<const Triangle*> _triangles[2];
  QORPolyInterfRefinedAreaComputer _areas;
};

}  // namespace Poly::Interferences
