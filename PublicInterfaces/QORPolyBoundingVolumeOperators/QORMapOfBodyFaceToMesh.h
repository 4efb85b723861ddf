#pragma once

#include "PolyMap.h"
#include "QORIPolyMesh.h"
#include "QORPolyBody.h"

/// Some triangles of each of some faces, in the order of their insertion. It holds the meshes, not the
/// bodies.
class QORMapOfBodyFaceToMesh {
 public:
  /// Walk over a map, which has to outlive it.
  class Iterator {
   public:
    explicit Iterator(const QORMapOfBodyFaceToMesh& map) : _map(&map) {}
    void Begin() { _position = 0; }
    bool End() const { return _position >= _map->Size(); }
    Iterator& operator++() {
      ++_position;
      return *this;
    }
    const QORPolyBody* GetBody() const { return _map->_meshes.GetKey(_position).first; }
    const QORPolyFace* GetFace() const { return _map->_meshes.GetKey(_position).second; }
    QORIPolyMesh* GetMesh() const { return _map->_meshes.GetValue(_position).get(); }

   private:
    const QORMapOfBodyFaceToMesh* _map;
    unsigned _position = 0;
  };

  /// S_FALSE, with nothing changed, when the face is there already.
  HRESULT Insert(const QORPolyBody* body, const QORPolyFace* face, QORIPolyMesh* mesh) {
    return _meshes.Insert({body, face}, mesh);
  }
  /// False, with nothing written, when the face is not there.
  bool Locate(const QORPolyBody* body, const QORPolyFace* face, zul::SharedPtr<QORIPolyMesh>& mesh) const {
    return _meshes.Locate({body, face}, mesh);
  }
  unsigned Size() const { return _meshes.Size(); }
  bool IsEmpty() const { return _meshes.IsEmpty(); }

 private:
  Poly::Map<std::pair<const QORPolyBody*, const QORPolyFace*>, zul::SharedPtr<QORIPolyMesh>> _meshes;
};
