#pragma once

#include <vector>

#include "PolyMap.h"
#include "QORPolyInterferenceDecoratedMesh.h"

/// The triangles of one object in one region, by their decorated meshes.
class QORPolyInterfFaceTriangleSets {
 public:
  using Triangle = QORPolyInterfDecoratedTriangle;

  /// A triangle that is there already changes nothing.
  void Add(const Triangle& triangle);
  void AddAll(const QORPolyInterfFaceTriangleSets& other);
  bool Contains(const Triangle& triangle) const;
  /// Whether the triangle is there, or has a corner whose squared distance to a corner of one that is there
  /// is below the bound.
  bool IsTriangleNearSet(const Triangle& triangle, double squareBound) const;

  const QORPolyBoxf& GetBox() const { return _box; }
  int GetCount() const { return _count; }
  /// Mesh after mesh, in the order in which they came.
  std::vector<const Triangle*> GetTriangles() const;

 private:
  /// None larger than a leaf.
  Poly::Map<QORPolyInterferenceDecoratedMesh*, std::vector<const Triangle*>> _sets;
  QORPolyBoxf _box;
  int _count = 0;
};

/// The triangles of both objects in one region.
struct QORPolyInterfTrianglePairSets {
  QORPolyInterfFaceTriangleSets sides[2];

  void Add(const QORPolyInterfDecoratedTriangle& first, const QORPolyInterfDecoratedTriangle& second) {
    sides[0].Add(first);
    sides[1].Add(second);
  }
  void AddAll(const QORPolyInterfTrianglePairSets& other) {
    sides[0].AddAll(other.sides[0]);
    sides[1].AddAll(other.sides[1]);
  }
};
