#pragma once

/// Names the kinds of meshes that an operator can put under the faces of its result.
class QORPolyMeshTypeVisitor {
 public:
  enum MeshType {
    Editable = 0,
    Compact = 1  ///< frozen, so that copies of the body share them
  };
};
