#pragma once

#include <memory>
#include <vector>

#include "QORPolyBody.h"
#include "QORPolyMeshImpl.h"

namespace Poly::DirectBoolean {

/// All faces of a body in one mesh.
///
/// The result of a boolean remembers its own: the next one then need not gather the triangles, and the mesh
/// knows which of them are apart. It holds the surfaces of the faces, which are frozen, so that a body whose
/// faces have other surfaces by now, or others than these, is seen to have changed.
class FlatBody final : public QORIPolyLayer {
 public:
  static constexpr QORPolyClassId ClassId{"5B0C1A52-7E0F-4C5A-9A51-2A0B6D1E0042"};
  QORPolyClassId GetClassId() const override { return ClassId; }

  struct Face {
    zul::SharedPtr<QORIPolySurface> surface;
    /// By vertex of the surface: its vertex in the mesh, or 0. Parts of one mesh share the list.
    std::shared_ptr<const std::vector<int>> vertices;
  };

  /// What the body remembers, or a new one. Failures are thrown as ExceptionHR.
  static zul::SharedPtr<const FlatBody> Of(const QORPolyBody& body);

  zul::SharedPtr<QORPolyMeshImpl> mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  std::vector<int> origins;  ///< by triangle of the mesh, from 0: the place of its face
  std::vector<Face> faces;   ///< in the order of the body

 private:
  bool IsStillThatOf(const QORPolyBody& body) const;
  void Fill(const QORPolyBody& body);
};

/// Returns true for a surface that nobody can edit, so that bodies may share it.
bool IsFrozen(QORIPolySurface* surface);

}  // namespace Poly::DirectBoolean
