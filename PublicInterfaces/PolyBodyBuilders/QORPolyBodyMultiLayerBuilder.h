#pragma once

#include "PolyMap.h"
#include "QORPolyBodyPreAllocatedFrameLayers.h"

class QORMathTransformation;

/// Makes one body that carries several frames of vertex data, as an animation of the same faces does: frame 1
/// gives the faces and triangles, and each frame its positions, normals and texture coordinates.
class QOR_EXPORT QORPolyBodyMultiLayerBuilder {
 public:
  enum MeshImplementation_T {
    CompactMesh = 0,  ///< frozen: bodies share it instead of copying it
    StandardMesh = 1  ///< editable
  };

  QORPolyBodyMultiLayerBuilder() = default;
  virtual ~QORPolyBodyMultiLayerBuilder() = default;
  QORPolyBodyMultiLayerBuilder(const QORPolyBodyMultiLayerBuilder&) = delete;
  QORPolyBodyMultiLayerBuilder& operator=(const QORPolyBodyMultiLayerBuilder&) = delete;

  /// The kind of mesh under the faces to come; at first a compact one.
  HRESULT SetMeshImplentation(MeshImplementation_T kind);

  /// Adds the faces of a body to a frame, moved if told so. A frame may consist of several bodies; a later
  /// one that is complete may be given anew.
  ///
  /// A face of a later frame belongs to the face of frame 1 with the same surface identifier; of several with
  /// one identifier, or without any, the first belongs to the first, and so on. E_FAIL, with nothing added,
  /// when there is no such face or when it has another number of vertices.
  HRESULT Concatenate(const QORPolyBody& body, const QORMathTransformation* transformation, int frame);

  /// The faces stand in the order in which frame 1 gave them, and carry their surface identifiers. E_FAIL
  /// before frame 1.
  HRESULT BuildPolyBody(zul::SharedPtr<QORPolyBody>& body,
                        zul::SharedPtr<QORIPolyBodyFrameLayers>& layers) const;

 private:
  /// Surface identifier, or 0, and how many faces with the same one come before.
  using Key = std::pair<unsigned, int>;
  /// How many faces a frame has so far.
  struct Progress {
    unsigned nbFaces = 0;
    Poly::Map<unsigned, int> byIdentifier;

    int Count(unsigned identifier) const;
    void Add(unsigned identifier);
  };

  zul::SharedPtr<QORPolyBody> _body;
  zul::SharedPtr<QORIPolyBodyFrameLayers> _layers;
  Poly::Map<Key, QORPolyFace*> _faces;
  Poly::Map<int, Progress> _frames;
  MeshImplementation_T _kind = CompactMesh;
};
