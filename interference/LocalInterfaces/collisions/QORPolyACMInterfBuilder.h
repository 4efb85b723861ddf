#pragma once

#include "CrossingBuilder.h"

/// Makes a record of the triangles of each of two colliding bodies that cross the other or lie in it.
class QORPolyACMInterfBuilder final : public Poly::Interferences::CrossingBuilder {
 public:
  QORPolyACMInterfBuilder(const Poly::Interferences::CrossingSettings& settings,
                          const QORTolerance& tolerance)
      : CrossingBuilder(settings, tolerance) {}

  Answer ProcessSurfaces(Surface& first, Surface& second) override {
    Mesh *const a = first.CastAsDecoMesh(), *const b = second.CastAsDecoMesh();
    if (a && b) {
      _meshes[0].Insert(a);
      _meshes[1].Insert(b);
    }
    return Answer::Enter;
  }

 private:
  void StartBodies() override {
    for (Poly::Set<Mesh*>& meshes : _meshes) meshes.RemoveAll();
  }
  std::unique_ptr<QORIPolyInterference> MakeRecord(bool isInclusion) override;
  void FillRecord(int side, QORPolyACMInterf& record) const;
  /// Whether a region of so many triangles is large enough for groups to pay.
  bool NeedsGroups(int side, unsigned nbTriangles) const;

  Poly::Set<Mesh*> _meshes[2];  ///< that the descent has met in the current bodies
};
