/*
 * Runs exact Booleans, winding rules and envelopes on meshes, and turns failures into an HRESULT.
 * The public methods differ in how they fill the operands and in which pipeline step they start;
 * RunOn wraps both in the same rounding mode, checkpoint and error handling. The operands have to
 * be filled before the pipeline is started, and the working mesh is what the checkpoint guards.
 */
#include "QORPolyExactBoolean3D.h"

#include "PolyBoolean3DOperands.h"
#include "PolyBoolean3DPipeline.h"
#include "PolyExceptionHR.h"
#include "QORExpRounding.h"
#include "QORMathDebug.h"
#include "QORPolyMeshCheckpoint.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyMeshTriangleMultiplicityLayer.h"
#include "QORTolerance.h"

using Poly::Boolean3D::Operands;
using Poly::Boolean3D::Pipeline;
using Operation = QORPolyBoolean::BooleanOperation;

QORPolyExactBoolean3D::QORPolyExactBoolean3D(const QORSoftwareConfiguration*, const QORTolerance* tolerance)
    : _snap(tolerance ? tolerance->GetLengthEpsilon() : 0.0) {
  // The variable is read once per process, so changing it later has no effect on new objects.
  static const bool isSerial = QORMathDebug::_integerGetEnv("QORPolyMeshArrangementDisableMultithread") != 0;
  _mode = isSerial ? Poly::CallingThread : Poly::AllThreads;
}

/// What all runs have in common: `steps` fills the operands and starts the pipeline.
template <class Steps>
HRESULT QORPolyExactBoolean3D::RunOn(QORIPolyMesh& working, const Steps& steps, bool renumbers) const try {
  // Locals go in reverse order, so the rounding mode outlasts the checkpoint and the pipeline goes
  // before its operands. An exception skips Keep, and the checkpoint is destroyed before the
  // handler returns the failure code. Exceptions of other types pass through to the caller.
  const QORExpRounding nearest;
  QORPolyMeshCheckpoint checkpoint(working, renumbers);
  Operands operands(working, _mode);
  Pipeline pipeline(operands, _snap, _mode);
  steps(operands, pipeline);
  checkpoint.Keep();
  return S_OK;
} catch (const Poly::ExceptionHR& failure) {
  return failure.code;
}

HRESULT QORPolyExactBoolean3D::Run(Operation operation, const QORIPolyMesh& first,
                                   const QORMathTransformation* firstPosition, const QORIPolyMesh& second,
                                   const QORMathTransformation* secondPosition, QORIPolyMesh& working,
                                   zul::SharedPtr<QORPolyBody>* result) {
  // The working mesh is either the first operand itself, which then cannot be moved, or an empty
  // mesh. Anything else is refused before the checkpoint is made.
  if (&first == &working ? firstPosition != nullptr : working.GetNbTriangles() != 0) return E_INVALIDARG;
  return RunOn(working, [&](Operands& operands, Pipeline& pipeline) {
    operands.CopyMeshes(first, firstPosition, second, secondPosition);
    pipeline.RunOperation(operation, result);
  });
}

zul::SharedPtr<QORPolyBody> QORPolyExactBoolean3D::Run(Operation operation, const QORIPolyMesh& first,
                                                       const QORMathTransformation* firstPosition,
                                                       const QORIPolyMesh& second,
                                                       const QORMathTransformation* secondPosition) {
  const auto working = zul::SharedPtr<QORIPolyMesh>::Attach(QORPolyMeshImpl::New());
  // The status of the run is not passed on: the pointer starts empty and stays so if the run ends
  // before setting it.
  zul::SharedPtr<QORPolyBody> result;
  Run(operation, first, firstPosition, second, secondPosition, *working, &result);
  return result;
}

HRESULT QORPolyExactBoolean3D::Run(Operation operation, QORIPolyMesh& mesh,
                                   zul::SharedPtr<QORPolyBody>* result) {
  // With no operation and no multiplicity layer, the whole mesh counts as the first operand
  // through {1, 0}. Otherwise the mesh itself has to tell the operands apart.
  return RunOn(mesh, [&](Operands& operands, Pipeline& pipeline) {
    // The arrangement alone need not tell the operands apart.
    if (operation == QORPolyBoolean::eBooleanNone && !QORPolyMeshTriangleMultiplicityLayer::Find(mesh))
      operands.CopyMesh(mesh, nullptr, {1, 0});
    else
      operands.CopyWorkingMesh();
    pipeline.RunOperation(operation, result);
  });
}

HRESULT QORPolyExactBoolean3D::Run(WindingRule& rule, QORIPolyMesh& mesh,
                                   zul::SharedPtr<QORPolyBody>* result) {
  return RunOn(mesh, [&](Operands& operands, Pipeline& pipeline) {
    operands.CopyWorkingMesh();
    pipeline.ProcessArrangement(rule, result);
  });
}

HRESULT QORPolyExactBoolean3D::RunEnvelopComputation(QORIPolyMesh& mesh,
                                                     zul::SharedPtr<QORPolyBody>* result) {
  return RunOn(
      mesh,
      [&](Operands& operands, Pipeline& pipeline) {
        // An envelope has no second operand, so the triangles are all entered with {1, 0}, even if
        // the mesh has a multiplicity layer.
        operands.CopyMesh(mesh, nullptr, {1, 0});
        pipeline.KeepEnvelope(result);
      },
      /*renumbers=*/true);
}
