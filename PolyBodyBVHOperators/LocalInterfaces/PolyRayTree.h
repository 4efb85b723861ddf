#pragma once

#include <vector>

#include "QORBVHTree.h"
#include "QORMathPoint.h"
#include "QORPolyCellId.h"

class QORIPolyMesh;

namespace Poly::Rays {

/// The triangles of a body's tree in a second tree that is made for rays: whatever face they belong to, they
/// are put together so that a ray meets few boxes, by the surface area heuristic. All numbers are floats, in
/// a frame where the triangles fill the unit ball, so that no body is too large, too small or too far away.
///
/// It takes several times as long to build as the tree itself, so it pays for many rays only.
class PolyRayTree {
 public:
  static constexpr int Width = 8;  ///< so many boxes or triangles are tested at once
  static constexpr int MostLevels = 64;

  struct alignas(64) Node {
    float sides[2][3][Width];  ///< lower and upper limits by axis; not numbers where there is no child
    int children[Width];       ///< a node, or ~g for the group g
  };
  /// Where there are fewer triangles, the other corners are not numbers, and no ray meets them.
  struct alignas(16) Group {
    float corners[3][3][Width];  ///< by corner and coordinate
    int faces[Width];            ///< positions in the list of faces
    int numbers[Width];          ///< of the triangles in the face's mesh
  };
  struct Face {
    QORPolyFace* face;
    const QORIPolyMesh* mesh;
    zul::SharedPtr<QORCellId> id;
  };
  /// They may live longer than the tree, for hits that name them.
  struct Faces final : QORPolyRefCounted {
    std::vector<Face> list;
  };

  /// Leaves without triangles are left out.
  explicit PolyRayTree(const QORBVHTree& tree);

  /// The first is the root; empty if there is nothing to hit.
  const std::vector<Node>& GetNodes() const { return _nodes; }
  const Group& GetGroup(int index) const { return _groups[index]; }
  const Faces& GetFaces() const { return *_faces; }

  // The ball around all triangles, in the frame of the body.
  const QORMathPoint& GetCenter() const { return _center; }
  double GetRadius() const { return _radius; }

 private:
  class Builder;

  std::vector<Node> _nodes;
  std::vector<Group> _groups;
  zul::SharedPtr<Faces> _faces = zul::MakeShared<Faces>();
  QORMathPoint _center;
  double _radius = 0.0;
};

}  // namespace Poly::Rays
