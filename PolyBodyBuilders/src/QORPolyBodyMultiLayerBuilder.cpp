/*
 * Gathers bodies frame by frame into one body plus layers that hold the positions, normals and
 * texture coordinates of each frame. Faces are made once and afterwards recognised by a key of
 * mesh identifier and occurrence, so a later frame has to bring the same faces with the same
 * vertex counts. Concatenate first reads and matches a whole body and only then writes.
 * BuildPolyBody hands out the result so far.
 */
#include "QORPolyBodyMultiLayerBuilder.h"

#include "PolyMeshArrays.h"
#include "QORPolyMathSurfaceSupport.h"
#include "QORPolySurfaceQueries.h"

namespace {

template <class Value>
void CopyLayer(const zul::SharedPtr<QORIPolyVertexLayer<Value>>& from,
               const zul::SharedPtr<QORIPolyVertexLayer<Value>>& to, int nbVertices) {
  if (!from) return;
  for (int vertex = 1; vertex <= nbVertices; ++vertex) {
    Value value;
    from->Get(vertex, value);
    to->Set(vertex, value);
  }
}

void SetIdentifier(QORIPolyMesh& mesh, unsigned identifier) {
  const auto support = zul::MakeShared<QORPolyMathSurfaceSupport>();
  support->identifier = identifier;
  mesh.AddLayer(support.get());
}

}  // namespace

int QORPolyBodyMultiLayerBuilder::Progress::Count(unsigned identifier) const {
  const int* const count = byIdentifier.Find(identifier);
  return count ? *count : 0;
}

void QORPolyBodyMultiLayerBuilder::Progress::Add(unsigned identifier) {
  byIdentifier.Update(identifier, Count(identifier) + 1);
  ++nbFaces;
}

HRESULT QORPolyBodyMultiLayerBuilder::SetMeshImplentation(MeshImplementation_T kind) {
  _kind = kind;
  return S_OK;
}

HRESULT QORPolyBodyMultiLayerBuilder::Concatenate(const QORPolyBody& body,
                                                  const QORMathTransformation* transformation, int frame) {
  if (frame < 1) return E_INVALIDARG;
  struct Part {
    zul::SharedPtr<QORPolyMeshImpl> mesh;  ///< vertices numbered without gaps, as they are in frame 1
    Key key;
    QORPolyFace* face;
  };
  // The parts are matched before anything is written, so a body that fails here leaves the faces
  // and layers as they were.
  std::vector<Part> parts;
  _frames.Insert(frame, Progress());
  Progress &before = *_frames.Find(frame), added;
  // A later frame that already has all its faces starts over, so its values can be written again.
  // Frame 1 never starts over: more bodies there mean more faces.
  if (frame > 1 && before.nbFaces == _faces.Size()) before = Progress();
  for (const QORPolyFace* const face : body.GetFaces()) {
    const auto mesh = face->GetMesh() ? Poly::CopyMesh(*face->GetMesh(), transformation) : nullptr;
    if (!mesh) return E_FAIL;
    unsigned identifier = 0;
    QORPolyGetID(*face->GetMesh(), identifier);
    // Faces that share an identifier are told apart by their order: identifiers 7, 7, 0 give the
    // keys (7, 0), (7, 1), (0, 0). Later frames must therefore bring them in the same order.
    const Key key{identifier, before.Count(identifier) + added.Count(identifier)};
    added.Add(identifier);
    QORPolyFace* known = nullptr;
    if (frame > 1 &&
        (!_faces.Locate(key, known) || known->GetMesh()->GetNbVertices() != mesh->GetNbVertices()))
      return E_FAIL;
    parts.push_back({mesh, key, known});
  }

  if (!_body) {
    _body = QORPolyBody::NewNative();
    _layers = zul::MakeShared<QORIPolyBodyFrameLayers>();
  }
  for (Part& part : parts) {
    before.Add(part.key.first);
    if (!part.face) {
      if (part.key.first) SetIdentifier(*part.mesh, part.key.first);
      if (_kind == CompactMesh) part.mesh->Freeze();
      part.face = _body->MakeFace(part.mesh.get());
      _faces.Insert(part.key, part.face);
    }
    const int nbVertices = part.mesh->GetNbVertices();
    CopyLayer(part.mesh->GetVertexPositionLayer(), _layers->GetVertexPositionLayer(*part.face, frame),
              nbVertices);
    CopyLayer(part.mesh->GetVertexNormalLayer(), _layers->GetVertexNormalLayer(*part.face, frame),
              nbVertices);
    CopyLayer(part.mesh->GetVertexTextureCoordLayer(), _layers->GetVertexTextureCoordLayer(*part.face, frame),
              nbVertices);
  }
  return S_OK;
}

// Shares the builder's own objects, so a later Concatenate still adds to them. Before there is a
// body, both come back null with E_FAIL.
HRESULT QORPolyBodyMultiLayerBuilder::BuildPolyBody(zul::SharedPtr<QORPolyBody>& body,
                                                    zul::SharedPtr<QORIPolyBodyFrameLayers>& layers) const {
  body = _body;
  layers = _layers;
  return _body ? S_OK : E_FAIL;
}
