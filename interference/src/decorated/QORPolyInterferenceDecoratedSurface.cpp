/*
 * Common base of the decorated surfaces, each of which stands for one leaf of a body's tree.
 * CreateSurface picks the kind, a mesh or an analytic surface, by what the leaf's face holds.
 * Accuracy, position and surfacic state are asked from the body each time, so the surfaces keep no
 * copies that could go stale.
 */
#include "QORPolyInterferenceDecoratedSurface.h"

#include "BodyNodes.h"
#include "QORPolyInterfDecoratedPolyBody.h"
#include "QORPolyInterferenceDecoratedCanonic.h"
#include "QORPolyInterferenceDecoratedMesh.h"

using namespace Poly::Interferences;

// A face that is passed in takes precedence over the leaf's owner. The body and the node are kept
// by reference and must outlive the surface.
QORPolyInterferenceDecoratedSurface::QORPolyInterferenceDecoratedSurface(QORPolyInterfDecoratedPolyBody& body,
                                                                         const QORBVHNodeConst& node,
                                                                         QORPolyFace* face)
    : _body(body), _node(node), _face(face ? face : GetOwnerFace(node)) {}

std::unique_ptr<QORPolyInterferenceDecoratedSurface> QORPolyInterferenceDecoratedSurface::CreateSurface(
    QORPolyInterfDecoratedPolyBody& body, const QORBVHNodeConst& leaf, bool computeNormals,
    bool normalClusters, QORPolyFace* face) {
  // The leaf's owner decides on the kind of surface, even if another face is passed in. Callers
  // must expect null for a leaf without a face or a face without a surface.
  const QORPolyFace* const owner = GetOwnerFace(leaf);
  if (!owner || !owner->GetSurface()) return nullptr;
  if (const QORIPolyMesh* const mesh = owner->GetMesh())
    return std::make_unique<QORPolyInterferenceDecoratedMesh>(body, leaf, *mesh, computeNormals,
                                                              normalClusters, face);
  return std::make_unique<QORPolyInterferenceDecoratedCanonic>(body, leaf, *owner->GetSurface(), face);
}

QORIPolySurface* QORPolyInterferenceDecoratedSurface::ConstructFace(const QORBVHNodeConst& node) {
  // Nothing is built here: the surface is the one the node's attribute refers to, or null without
  // an attribute.
  const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(node);
  return attribute ? attribute->GetSurface() : nullptr;
}

void QORPolyInterferenceDecoratedSurface::Accept(QORPolyInterfDecoratedObjectsVisitor& visitor) {
  visitor.Visit(*this);
}

double QORPolyInterferenceDecoratedSurface::GetAccuracy() const { return _body.GetAccuracy(); }

const QORMathTransformation& QORPolyInterferenceDecoratedSurface::GetPosition() const {
  return _body.GetPosition();
}

const QORMathTransformation& QORPolyInterferenceDecoratedSurface::GetTreeTransformation() const {
  return _body.GetTreeTransformation();
}

bool QORPolyInterferenceDecoratedSurface::IsSurfacic() const { return _body.IsSurfacic(); }
