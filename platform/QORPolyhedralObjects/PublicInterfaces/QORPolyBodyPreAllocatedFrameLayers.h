/*
 * Keeps vertex layers in three maps, one each for positions, normals and texture coordinates,
 * keyed by face tag and frame. The `Get...` methods go through `FindOrMake`, which fills a missing
 * entry and raises the frame count; the `Find...` methods only look up. Tags are unique only
 * within one body, so one object must serve one body: faces of two bodies could share a key.
 */
#pragma once

#include <map>

#include "QORPolyBody.h"
#include "QORPolyVertexArrayLayer.h"

/// Vertex data of a body that changes from frame to frame, as in an animation: positions, normals and texture
/// coordinates by face and frame. Frames count from 1; a layer is made when it is first asked for.
class QOR_EXPORT QORPolyBodyPreAllocatedFrameLayers final : public QORPolyRefCounted {
 public:
  zul::SharedPtr<QORIPolySurfaceVertexPositionLayer> GetVertexPositionLayer(const QORPolyFace& face,
                                                                            int frame) {
    return FindOrMake(_positions, {}, face, frame);
  }
  zul::SharedPtr<QORIPolySurfaceVertexNormalLayer> GetVertexNormalLayer(const QORPolyFace& face, int frame) {
    return FindOrMake(_normals, Poly::LayerClass::VertexNormal, face, frame);
  }
  zul::SharedPtr<QORIPolySurfaceVertexTextureCoordLayer> GetVertexTextureCoordLayer(const QORPolyFace& face,
                                                                                    int frame) {
    return FindOrMake(_textures, Poly::LayerClass::VertexTextureCoord, face, frame);
  }
  /// These make nothing: null when the layer was never asked for.
  const QORIPolySurfaceVertexPositionLayer* FindVertexPositionLayer(const QORPolyFace& face,
                                                                    int frame) const {
    return Find(_positions, face, frame);
  }
  const QORIPolySurfaceVertexNormalLayer* FindVertexNormalLayer(const QORPolyFace& face, int frame) const {
    return Find(_normals, face, frame);
  }
  const QORIPolySurfaceVertexTextureCoordLayer* FindVertexTextureCoordLayer(const QORPolyFace& face,
                                                                            int frame) const {
    return Find(_textures, face, frame);
  }
  // The highest frame asked for so far through any of the three `Get...` methods, not a count of
  // layers: asking first for frame 5 gives 5, though frames 1 to 4 have none.
  int GetNbFrames() const { return _nbFrames; }

 private:
  template <class Value>
  using Layers =
      std::map<std::pair<unsigned, int>, zul::SharedPtr<QORIPolyVertexLayer<Value>>>;  ///< by tag and frame

  template <class Value>
  static const QORIPolyVertexLayer<Value>* Find(const Layers<Value>& layers, const QORPolyFace& face,
                                                int frame) {
    const auto found = layers.find({face.GetTag(), frame});
    // The map keeps its reference; the caller gets a plain pointer without one.
    return found == layers.end() ? nullptr : found->second.get();
  }
  template <class Value>
  zul::SharedPtr<QORIPolyVertexLayer<Value>> FindOrMake(Layers<Value>& layers, const QORPolyClassId& id,
                                                        const QORPolyFace& face, int frame) {
    // Refused before anything is touched, so a frame of 0 or less leaves the count and the maps as
    // they were.
    if (frame < 1) return nullptr;
    _nbFrames = std::max(_nbFrames, frame);
    // A missing key gets a null entry here; the reference lets the new layer be stored in the map
    // itself.
    auto& layer = layers[{face.GetTag(), frame}];
    if (!layer)
      layer = zul::SharedPtr<QORIPolyVertexLayer<Value>>::Attach(new QORPolyVertexArrayLayer<Value>(id));
    return layer;
  }

  int _nbFrames = 0;
  Layers<QORMathPoint> _positions;
  Layers<QORMathVector> _normals;
  Layers<QORMathPoint2D> _textures;
};
using QORIPolyBodyFrameLayers = QORPolyBodyPreAllocatedFrameLayers;
