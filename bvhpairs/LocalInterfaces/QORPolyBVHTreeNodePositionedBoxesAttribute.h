#pragma once

#include <array>
#include <span>
#include <vector>

#include "QORBVHNodeConst.h"
#include "QORIPolyMesh.h"
#include "QORMathBox.h"
#include "QORMathTransformation.h"

/// The triangles of one node where they are placed, each with its box. Descents give the same node several
/// times in a row: it is placed once for all of them, and anew as soon as node or position differ.
class QORPolyBVHTreeNodePositionedBoxesAttribute {
 public:
  using Triangle = std::array<QORMathPoint, 3>;

  /// A leaf of a tree of faces.
  void SetPosition(const QORBVHNodeConst& leaf, const QORMathTransformation& position);
  /// A whole mesh. False when a coordinate is not finite.
  bool SetPosition(const QORIPolyMesh& mesh, const QORMathTransformation& position);

  int GetNbTriangles() const { return static_cast<int>(_triangles.size()); }
  std::span<const Triangle> GetTrianglesBuffer() const { return _triangles; }
  /// In the same order, and the box around all.
  const QORMathBox* GetBoxes(QORMathBox& around) const {
    around = _around;
    return _boxes.data();
  }

 private:
  /// False when the triangles are there already.
  bool Restart(const void* source, const QORMathTransformation& position);
  void Add(const QORIPolyMesh& mesh, int triangle);

  const void* _source = nullptr;
  QORMathTransformation _position;
  std::vector<Triangle> _triangles;
  std::vector<QORMathBox> _boxes;
  QORMathBox _around;
  bool _isFinite = true;
};
