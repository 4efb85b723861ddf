#pragma once

#include "QORPolyBody.h"

class QORPolyBodyGeometryLayer;

/// Makes a body of a plain triangle mesh, or of loose triangles: finds the faces in it, and the edges and
/// vertices where they meet or end. A face that meets itself along the seam of a texture, or along a crease
/// that ends inside it, has an edge there and keeps the values of both sides.
///
///     const auto body = QORPolyBodyFromMeshBuilder(QORPolyBodyFromMeshBuilder::Forms).Run(mesh);
class QOR_EXPORT QORPolyBodyFromMeshBuilder {
 public:
  enum Mode {
    /// Faces end where normals or texture coordinates jump: where the mesh has several vertices at one
    /// position that differ in them. In a mesh without both, such vertices do the same where the surface
    /// turns sharply; so do loose triangles. With a normal for each facet, every facet would be a face: use
    /// the other mode. Open borders have edges, too.
    Discontinuities = 0,
    /// Each region that lies on one plane, cylinder, cone or sphere is a face; so is each connected part of
    /// the rest. Flat sides that meet at less than 35 degrees count as strips of a curved surface when six or
    /// more lie in a row, or three to five of like size that bend one way.
    /// `QORPolyBodyFromTrianglesBuilder` makes them faces.
    Forms = 1
  };
  explicit QORPolyBodyFromMeshBuilder(int mode) : _mode(mode) {}

  /// The mesh stays as it is. `forms`, when given, receives the form of each face and edge; it is of kind
  /// `Other` wherever none was recognised.
  ///
  /// 1 when the body is made but some triangles had to be left out: those with two corners at one position,
  /// and those that repeat another one. E_FAIL, without a body, for an unknown mode and for a mesh that has
  /// no triangles or cannot be read.
  HRESULT Run(const QORIPolyMesh& mesh, zul::SharedPtr<QORPolyBody>& body,
              QORPolyBodyGeometryLayer* forms = nullptr) const;
  /// The same; null when it fails.
  zul::SharedPtr<QORPolyBody> Run(const QORIPolyMesh& mesh, QORPolyBodyGeometryLayer* forms = nullptr) const;

 private:
  int _mode;
};
