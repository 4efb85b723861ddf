#include "QORPolyBodyMultiLayerBuilder.h"

#include "QORMathTransformation.h"
#include "QORPolyMathSurfaceSupport.h"
#include "QORPolyMeshCopier.h"
#include "QORPolyMeshImpl.h"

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

}  // namespace

HRESULT QORPolyBodyMultiLayerBuilder::Concatenate(const QORPolyBody& body,
                                                  const QORMathTransformation* transformation, int frame) {
  if (frame < 1) return E_INVALIDARG;
  struct Part {
    zul::SharedPtr<QORPolyMeshImpl> mesh;  ///< vertices numbered without gaps, as they are in frame 1
    Key key;
    QORPolyFace* face;
  };
  std::vector<Part> parts;
  auto counts = _counts;
  for (const QORPolyFace* const face : body.GetFaces()) {
    const QORIPolyMesh* const source = face->GetMesh();
    if (!source) return E_FAIL;
    const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(
        QORPolyMeshImpl::New(Poly::DoublePrecision, source->GetVertexNormalLayer() != nullptr));
    if (source->GetVertexTextureCoordLayer()) mesh->AddVertexTextureCoordLayer();
    if (FAILED(QORPolyMeshCopier::Copy(*source, transformation, *mesh))) return E_FAIL;

    const auto support = QORPolyMathSurfaceSupport::Find(*source);
    const unsigned identifier = support ? support->identifier : 0;
    counts.Insert({frame, identifier}, 0);
    const Key key{identifier, (*counts.Find({frame, identifier}))++};
    QORPolyFace* known = nullptr;
    if (frame > 1 &&
        (!_faces.Locate(key, known) || known->GetMesh()->GetNbVertices() != mesh->GetNbVertices()))
      return E_FAIL;
    parts.push_back({mesh, key, known});
  }

  _counts = std::move(counts);
  if (!_body) {
    _body = QORPolyBody::NewNative();
    _layers = zul::MakeShared<QORIPolyBodyFrameLayers>();
  }
  for (Part& part : parts) {
    if (!part.face) {
      part.mesh->Freeze();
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

HRESULT QORPolyBodyMultiLayerBuilder::BuildPolyBody(zul::SharedPtr<QORPolyBody>& body,
                                                    zul::SharedPtr<QORIPolyBodyFrameLayers>& layers) const {
  body = _body;
  layers = _layers;
  return _body ? S_OK : E_FAIL;
}
