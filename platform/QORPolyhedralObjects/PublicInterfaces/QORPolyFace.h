#pragma once

#include "PolyBodyInternals.h"
#include "QORPolyCell.h"
#include "QORPolyFacePlaces.h"
#include "QORPolyVolume.h"

/// A piece of a body's skin: a surface with the edges and vertices on its border.
class QOR_EXPORT QORPolyFace final : public QORPolyCell {
 public:
  struct VolumeUse {
    QORPolyVolume* volume;
    int orientation;  ///< as in QORPolyVolume::FaceUse
    int qualifier;
  };

  QORIPolySurface* GetSurface() const { return _surface.get(); }  ///< no reference added
  /// The surface as a triangle mesh, or null.
  QORIPolyMesh* GetMesh() const { return _surface ? _surface->CastToTriMesh() : nullptr; }

  std::span<const VolumeUse> GetVolumeUses() const { return _volumes; }  ///< in order of adding
  std::span<QORPolyEdge* const> GetEdges() const { return _edges; }      ///< in order of adding, each once
  std::span<QORPolyVertex* const> GetVertices() const { return _vertices; }

  /// 1 for a face with material, or the inner side of a skin, behind it; 0 for a wall with the same on both
  /// sides.
  int GetRelativeOrientation() const { return _relativeOrientation; }
  void SetRelativeOrientation(int orientation) { _relativeOrientation = orientation; }

  /// Which edge or vertex a surface vertex lies on.
  zul::SharedPtr<QORIPolySurfaceVertexCellLayer> GetSurfaceVertexCellLayer() const { return _places; }

 private:
  friend class Poly::Bodies::BodySurgery;
  friend class QORPolyBody;
  QORPolyFace(QORPolyBody* body, unsigned tag, QORIPolySurface* surface);
  ~QORPolyFace();

  zul::SharedPtr<QORIPolySurface> _surface;
  std::vector<VolumeUse> _volumes;
  std::vector<QORPolyEdge*> _edges;
  std::vector<QORPolyVertex*> _vertices;
  zul::SharedPtr<QORPolyFacePlaces> _places;
  int _relativeOrientation = 1;
};
