/*
 * Runs Boolean operations on triangle meshes and leaves the result in a working mesh, on request
 * also as a body. Each Run supplies a way to add operands and a choice of regions, and Combine
 * does the rest: it arranges all triangles, picks the boundary of the chosen regions, writes it to
 * the mesh and builds the volumes. Inner failures travel as ExceptionHR and come back as an
 * HRESULT.
 */
#include "QORPolyExactBoolean3D.h"

#include <functional>

#include "PolyBoolean3DBoundary.h"
#include "PolyBoolean3DOperands.h"
#include "PolyExceptionHR.h"
#include "QORExpRounding.h"
#include "QORGetEnv.h"
#include "QORPolyMeshArrangement.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyMeshTriangleMultiplicityLayer.h"
#include "QORPolySubMesh.h"
#include "QORTolerance.h"

using namespace Poly;
using namespace Poly::Boolean3D;

namespace {

using Operation = QORPolyBoolean::BooleanOperation;

bool IsKnown(Operation operation) {
  return operation >= QORPolyBoolean::eBooleanNone &&
         operation <= QORPolyBoolean::eBooleanSymmetricDifference;
}

void Check(HRESULT code) {
  if (FAILED(code)) ThrowExceptionHR(code);
}

/// Puts triangles into the working mesh in place of its own. What is still there keeps its number.
class MeshWriter {
 public:
  // _isKept covers the triangle numbers in use at this moment, so the writer must be made before
  // any triangle is added.
  MeshWriter(QORIPolyMesh& mesh, const Operands& operands, const QORPolyMeshArrangement& arrangement)
      : _mesh(mesh),
        _operands(operands),
        _arrangement(arrangement),
        _isKept(mesh.GetMaxTriangleIndex() + 1) {}

  /// `origin`: the point of the arrangement, which may have moved.
  int AddVertex(const QORMathPoint& position, int origin) {
    // The number 0 means that the working mesh has no vertex for this point yet, as for a
    // crossing. A vertex that exists is moved only if its position has changed.
    int vertex = _arrangement.IsInputPoint(origin) ? _operands.vertexNumbers[origin] : 0;
    if (vertex == 0)
      Check(_mesh.AddVertex(position, vertex));
    else if (position != _arrangement.GetPosition(origin))
      Check(_mesh.SetVertexPosition(vertex, position));
    return vertex;
  }
  int AddTriangle(const std::array<int, 3>& vertices, int piece) {
    const int origin = _arrangement.GetPiece(piece).origin;
    // Only a piece with the very corners of its origin can take over the old triangle number.
    // Parts of a cut triangle get new ones.
    const bool isWhole = _arrangement.GetPiece(piece).corners == _arrangement.GetTriangles().corners[origin];
    int triangle = isWhole ? _operands.triangleNumbers[origin] : 0;
    if (triangle == 0) {
      Check(_mesh.AddTriangle(vertices[0], vertices[1], vertices[2], triangle));
      return triangle;
    }
    _isKept[triangle] = true;
    std::array<int, 3> present;
    Check(_mesh.GetTriangle(triangle, present.data()));
    // The corners can differ in number or order although the triangle is whole, for example when
    // the result needs it turned round.
    if (present != vertices) Check(_mesh.UpdateTriangle(triangle, vertices.data()));
    return triangle;
  }
  // Call this after the last AddTriangle, as any old triangle not taken over by then is removed.
  void Finish() {
    for (int triangle = 1; triangle < static_cast<int>(_isKept.size()); ++triangle)
      if (!_isKept[triangle] && _mesh.IsTriangle(triangle)) Check(_mesh.RemoveTriangle(triangle, true));
  }

 private:
  QORIPolyMesh& _mesh;
  const Operands& _operands;
  const QORPolyMeshArrangement& _arrangement;
  std::vector<bool> _isKept;
};

/// A volume for each part of space but the unbounded one, also for those that hold no material. Faces run
/// between parts, their normals out of the material.
zul::SharedPtr<QORPolyBody> MakeBody(const Boundary& boundary, QORIPolyMesh& mesh,
                                     const std::vector<int>& meshTriangles) {
  auto body = QORPolyBody::NewNative(true);
  if (meshTriangles.empty()) return body;
  std::vector<QORPolyFace*> faces;
  // A single shell can use the mesh itself as its face; several need a sub-mesh each to keep their
  // triangles apart.
  if (boundary.shells.size() <= 1) {
    faces.push_back(body->MakeFace(&mesh));
  } else {
    std::vector<zul::SharedPtr<QORPolySubMesh>> parts;
    for (std::size_t i = 0; i < boundary.shells.size(); ++i)
      parts.push_back(zul::SharedPtr<QORPolySubMesh>::Attach(QORPolySubMesh::New(&mesh)));
    for (std::size_t i = 0; i < meshTriangles.size(); ++i)
      parts[boundary.triangles[i].shell]->AddParentTriangle(meshTriangles[i]);
    for (const auto& part : parts) faces.push_back(body->MakeFace(part.get()));
  }

  // Entry 0 stays null. It stands for the unbounded part, which the loop below skips.
  std::vector<QORPolyVolume*> volumes(boundary.parts.size());
  for (std::size_t i = 1; i < volumes.size(); ++i) {
    volumes[i] = body->MakeVolume();
    if (!boundary.parts[i].isInside) volumes[i]->SetFlags(Poly::VoidVolume);
  }
  for (std::size_t i = 0; i < boundary.shells.size(); ++i) {
    // A shell is added once for each bounded part beside it. In a hollow block the outer shell
    // goes only to the material, with orientation 1. The cavity shell goes to the material as an
    // inner orbit with 1, and to the void volume as its outer orbit with -1.
    const auto add = [&](int part, int orientation) {
      const bool isOuter = boundary.parts[part].outerShell == static_cast<int>(i);
      if (part != 0)
        Check(body->VolumeAddFace(volumes[part], faces[i], orientation, isOuter ? OuterOrbit : InnerOrbit));
    };
    add(boundary.shells[i].inside, 1);
    add(boundary.shells[i].outside, -1);
  }
  return body;
}

/// Chooses the regions of the result.
using Choice = std::function<std::vector<bool>(const Regions&)>;

// The result refers to the rule without copying it, so the rule must outlive every call of the
// choice.
Choice ChooseBy(const QORPolyExactBoolean3D::WindingRule& rule) {
  return [&rule](const Regions& regions) {
    const std::vector<WindingPair> windings = regions.ComputeWindings();
    if (windings.empty()) ThrowExceptionHR(E_FAIL);
    std::vector<bool> isInside;
    for (WindingPair winding : windings) isInside.push_back(rule.IsInside(winding.first, winding.second));
    // Overrides the rule for the unbounded region, which would otherwise give a result without an
    // outer boundary.
    isInside[0] = false;  // nothing reaches to infinity
    return isInside;
  };
}

class OperationRule final : public QORPolyExactBoolean3D::WindingRule {
 public:
  explicit OperationRule(Operation operation) : _operation(operation) {}
  // Windings (1, 1) are inside for union and intersection but not for the other two operations;
  // (2, 0) is inside for all except intersection.
  bool IsInside(int first, int second) const override {
    switch (_operation) {
      case QORPolyBoolean::eBooleanUnion:
        return first > 0 || second > 0;
      case QORPolyBoolean::eBooleanIntersection:
        return first > 0 && second > 0;
      case QORPolyBoolean::eBooleanSubtraction:
        return first > 0 && second == 0;
      case QORPolyBoolean::eBooleanSymmetricDifference:
        return (first > 0) != (second > 0);
      case QORPolyBoolean::eBooleanNone:
        break;
    }
    return false;
  }
  // An empty choice makes Combine take the whole arrangement. Otherwise the choice refers to this
  // object, which therefore has to stay alive.
  Choice GetChoice() const { return _operation == QORPolyBoolean::eBooleanNone ? Choice() : ChooseBy(*this); }

 private:
  Operation _operation;
};

const auto addWorkingMesh = [](Operands& operands) { operands.AddWorkingMesh(); };

/// Leaves the result in the working mesh. `addOperands` fills them; without a choice the whole arrangement is
/// the result.
template <class AddOperands>
HRESULT Combine(const AddOperands& addOperands, const Choice& choose, double snap, ThreadMode mode,
                QORIPolyMesh& working, zul::SharedPtr<QORPolyBody>* result) try {
  const QORExpRounding nearest;
  Operands operands(working, mode);
  addOperands(operands);
  operands.Finish();
  // Only the triangles are moved away; the writer still needs the vertex and triangle numbers left
  // in operands.
  const QORPolyMeshArrangement arrangement(std::move(operands.triangles), mode);
  Boundary boundary;
  if (choose) {
    const Regions regions(arrangement, mode);
    boundary = MakeBoundary(arrangement, regions, choose(regions), snap);
  } else {
    boundary = TakeEverything(arrangement);
  }

  // Writing starts once the boundary is complete, because it changes the mesh from which operands
  // may have been read.
  MeshWriter writer(working, operands, arrangement);
  std::vector<int> vertices, triangles;
  for (std::size_t i = 0; i < boundary.points.size(); ++i)
    vertices.push_back(writer.AddVertex(boundary.points[i], boundary.origins[i]));
  for (const Boundary::Triangle& triangle : boundary.triangles) {
    const auto [a, b, c] = triangle.corners;
    triangles.push_back(writer.AddTriangle({vertices[a], vertices[b], vertices[c]}, triangle.piece));
  }
  writer.Finish();
  // Without a choice the triangles do not bound a chosen region, so each one is given the
  // multiplicities of both operands for the caller to interpret.
  if (!choose) {
    const auto layer = QORPolyMeshTriangleMultiplicityLayer::New(working);
    for (std::size_t i = 0; i < triangles.size(); ++i) {
      const WindingPair multiplicity = arrangement.GetPiece(boundary.triangles[i].piece).multiplicity;
      Check(layer->Set(triangles[i], multiplicity.first, multiplicity.second));
    }
  }
  if (result) *result = MakeBody(boundary, working, triangles);
  return S_OK;
} catch (const ExceptionHR& failure) {
  // Only ExceptionHR is turned into a code; other exceptions pass through to the caller.
  return failure.code;
}

}  // namespace

QORPolyExactBoolean3D::QORPolyExactBoolean3D(const QORSoftwareConfiguration*, const QORTolerance* tolerance)
    : _snap(tolerance ? tolerance->GetLengthEpsilon() : 0.0) {
  // The variable is read once for the whole process, so changing it later has no effect.
  static const bool isSerial = QORGetEnvInteger("QORPolyMeshArrangementDisableMultithread") != 0;
  _mode = isSerial ? CallingThread : AllThreads;
}

HRESULT QORPolyExactBoolean3D::Run(Operation operation, const QORIPolyMesh& first,
                                   const QORMathTransformation* firstPosition, const QORIPolyMesh& second,
                                   const QORMathTransformation* secondPosition, QORIPolyMesh& working,
                                   zul::SharedPtr<QORPolyBody>* result) {
  if (!IsKnown(operation)) return E_FAIL;
  // The first operand may be the working mesh itself, but then without a transformation. Otherwise
  // the working mesh must start without triangles, since Combine would not count them as input.
  if (&first == &working ? firstPosition != nullptr : working.GetNbTriangles() != 0) return E_INVALIDARG;
  const auto addOperands = [&](Operands& operands) {
    // The pairs keep the operands apart: the first counts in the first winding, the second in the
    // other.
    operands.Add(first, firstPosition, {1, 0});
    operands.Add(second, secondPosition, {0, 1});
  };
  const OperationRule rule(operation);
  return Combine(addOperands, rule.GetChoice(), _snap, _mode, working, result);
}

zul::SharedPtr<QORPolyBody> QORPolyExactBoolean3D::Run(Operation operation, const QORIPolyMesh& first,
                                                       const QORMathTransformation* firstPosition,
                                                       const QORIPolyMesh& second,
                                                       const QORMathTransformation* secondPosition) {
  const auto working = zul::SharedPtr<QORIPolyMesh>::Attach(QORPolyMeshImpl::New());
  zul::SharedPtr<QORPolyBody> result;
  // The code is not passed on. Combine sets the body last, so a reported failure leaves it null.
  Run(operation, first, firstPosition, second, secondPosition, *working, &result);
  return result;
}

HRESULT QORPolyExactBoolean3D::Run(Operation operation, QORIPolyMesh& mesh,
                                   zul::SharedPtr<QORPolyBody>* result) {
  if (!IsKnown(operation)) return E_FAIL;
  const OperationRule rule(operation);
  return Combine(addWorkingMesh, rule.GetChoice(), _snap, _mode, mesh, result);
}

// The caller's rule is used directly, so there is no operation to check.
HRESULT QORPolyExactBoolean3D::Run(const WindingRule& rule, QORIPolyMesh& mesh,
                                   zul::SharedPtr<QORPolyBody>* result) {
  return Combine(addWorkingMesh, ChooseBy(rule), _snap, _mode, mesh, result);
}

HRESULT QORPolyExactBoolean3D::RunEnvelopComputation(QORIPolyMesh& mesh,
                                                     zul::SharedPtr<QORPolyBody>* result) {
  const auto addOperands = [&](Operands& operands) {
    operands.Add(mesh, nullptr, {1, 0});
    // Faces whose multiplicities cancel to zero are normally dropped in the triangulator; here
    // they still enclose space and must stay.
    operands.triangles.keepsCancelled = true;
  };
  // Counting every bounded region as inside leaves only the surface that borders on the unbounded
  // one.
  const auto allButOutside = [](const Regions& regions) {
    std::vector<bool> isInside(regions.Size(), true);
    isInside[0] = false;
    return isInside;
  };
  return Combine(addOperands, allButOutside, _snap, _mode, mesh, result);
}
