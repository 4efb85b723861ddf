#pragma once

#include "PolyMap.h"
#include "QORPolyBodyPreAllocatedFrameLayers.h"

class QORMathTransformation;

/// Makes one body that carries several frames of vertex data, as an animation of the same faces does: frame 1
/// gives the faces and triangles, and each frame its positions, normals and texture coordinates.
class QOR_EXPORT QORPolyBodyMultiLayerBuilder {
 public:
  /// Adds the faces of a body to a frame, moved if told so. A frame may consist of several bodies.
  ///
  /// A face of a later frame belongs to the face of frame 1 with the same surface identifier; of several with
  /// one identifier, or without any, the first belongs to the first, and so on. E_FAIL, with nothing added,
  /// when there is no such face or when it has another number of vertices.
  HRESULT Concatenate(const QORPolyBody& body, const QORMathTransformation* transformation, int frame);

  /// E_FAIL before frame 1.
  HRESULT BuildPolyBody(zul::SharedPtr<QORPolyBody>& body,
                        zul::SharedPtr<QORIPolyBodyFrameLayers>& layers) const;

 private:
  /// Surface identifier, or 0, and how many faces with the same one come before.
  using Key = std::pair<unsigned, int>;

  zul::SharedPtr<QORPolyBody> _body;
  zul::SharedPtr<QORIPolyBodyFrameLayers> _layers;
  Poly::Map<Key, QORPolyFace*> _faces;
  Poly::Map<std::pair<int, unsigned>, int> _counts;  ///< faces so far, by frame and identifier
};
