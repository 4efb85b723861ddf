/*
 * Saves the state of a mesh when constructed and puts it back when destroyed, unless the mesh has
 * been frozen by then. The arrays wait in a second mesh that serves only as storage. For a mesh of
 * another class nothing is saved or restored.
 */
#include "QORPolyMeshCheckpoint.h"

#include <utility>

QORPolyMeshCheckpoint::QORPolyMeshCheckpoint(QORIPolyMesh& mesh, bool mayBeRenumbered)
    : _mesh(dynamic_cast<QORPolyMeshImpl*>(&mesh)) {
  if (!_mesh) return;
  _arrays = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  _arrays->_triangles = _mesh->_triangles;
  _arrays->_positions = _mesh->_positions;
  _arrays->_removedVertices = _mesh->_removedVertices;
  _arrays->_parentTriangles = _mesh->_parentTriangles;
  _arrays->_nbTriangles = _mesh->_nbTriangles;
  _arrays->_nbVertices = _mesh->_nbVertices;
  _arrays->_nbInitialTriangles = _mesh->_nbInitialTriangles;
  _layers = _mesh->GetLayers();
  if (!mayBeRenumbered) return;
  // Renumbering rewrites the values inside the layers, so then the saved list needs copies.
  // Otherwise, and for a layer that cannot be cloned, it holds the same object as the mesh.
  for (zul::SharedPtr<QORIPolyLayer>& layer : _layers)
    if (const auto copy = layer->Clone()) layer = copy;
}

QORPolyMeshCheckpoint::~QORPolyMeshCheckpoint() {
  if (!_mesh || _mesh->IsFrozen()) return;
  _mesh->_triangles = std::move(_arrays->_triangles);
  _mesh->_positions = std::move(_arrays->_positions);
  _mesh->_removedVertices = std::move(_arrays->_removedVertices);
  _mesh->_parentTriangles = std::move(_arrays->_parentTriangles);
  _mesh->_nbTriangles = _arrays->_nbTriangles;
  _mesh->_nbVertices = _arrays->_nbVertices;
  _mesh->_nbInitialTriangles = _arrays->_nbInitialTriangles;
  // Both are derived from the triangles as edited and do not fit the restored ones.
  _mesh->_rows.Drop();
  _mesh->_apart.Clear();
  _mesh->RestoreLayers(_layers);
}
