#pragma once

#include <vector>

#include "QORIPolyMesh.h"

/// How often each triangle of a mesh belongs to the surface of a first and of a second operand. Negative
/// numbers stand for triangles that are turned over.
class QOR_EXPORT QORPolyMeshTriangleMultiplicityLayer final : public QORIPolyLayer {
 public:
  static constexpr QORPolyClassId ClassId{"5B0C1A52-7E0F-4C5A-9A51-2A0B6D1E0010"};

  /// Hangs a new layer on the mesh, in place of one that is there.
  static zul::SharedPtr<QORPolyMeshTriangleMultiplicityLayer> New(QORIPolyMesh& mesh);
  /// Null when the mesh has none.
  static zul::SharedPtr<QORPolyMeshTriangleMultiplicityLayer> Find(const QORIPolyMesh& mesh);

  /// E_FAIL for triangles above the highest one that was written.
  HRESULT Get(int triangle, int& first, int& second) const;
  /// Triangles below that were never written have (0, 0).
  HRESULT Set(int triangle, int first, int second);

  QORPolyClassId GetClassId() const override { return ClassId; }
  zul::SharedPtr<QORIPolyLayer> Clone() const override;
  void Compact(const QORRawCollint& vertices, const QORRawCollint& triangles) override;

 private:
  struct Pair {
    int first = 0, second = 0;
  };
  std::vector<Pair> _pairs;  ///< of triangle t at t - 1
};
