#pragma once

#include "PolyMap.h"
#include "QORPolyBodyPreAllocatedFrameLayers.h"

/// Makes one body that carries several frames of vertex data, as an animation of the same faces: frame 1
/// gives the faces and triangles, and each frame its positions, normals and texture coordinates.
class QOR_EXPORT QORPolyBodyMultiLayerBuilder {
 public:
  /// Faces of later frames are matched to those of frame 1 by the identifier of their surface, those without
  /// one by their position in the body. E_FAIL, with nothing added, when a face finds no partner with as many
  /// vertices, or when two faces have the same identifier.
  HRESULT Concatenate(const QORPolyBody& body, int frame);

  /// E_FAIL before the first frame.
  HRESULT BuildPolyBody(zul::SharedPtr<QORPolyBody>& body,
                        zul::SharedPtr<QORIPolyBodyFrameLayers>& layers) const;

 private:
  /// The identifier, or 0 and the position.
  using Key = std::pair<unsigned, int>;

  zul::SharedPtr<QORPolyBody> _body;
  zul::SharedPtr<QORIPolyBodyFrameLayers> _layers;
  Poly::Map<Key, QORPolyFace*> _faces;
};
