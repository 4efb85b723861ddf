/*
 * Gives volumes to a solid body that has none. The body goes alone into an overlay, a winding
 * number pass runs over it with volumes flagged, and a body builder then makes the faces anew.
 * While faces are added, the ids of the regions on their inner side gather in one set, which is
 * merged into the volumes of the result at the end. The order is fixed: a face can be parted by
 * regions only after the propagation has succeeded.
 */
#include "QORPolyBodyWithVolumesConvertor.h"

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCreation.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayResultServices.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVolumeFiliation.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyOverlayBodyBuilder.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayWNPropagator.h"

using namespace PolyOverlay;

namespace {

/// Adds a face, and notes the regions beside it that are inside. One mesh may hold several shells; the face
/// is then parted, as each of its pieces bounds other regions.
HRESULT AddFace(QORPolyOverlayBodyBuilder& builder, QORPolyOverlayFace* face, QORSetOfInt& inside) {
  // By the regions at the back and in front.
  std::map<std::pair<unsigned, unsigned>, std::vector<int>> pieces;
  for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
    if (IsInPlay(face, triangle))
      pieces[{GetTriangleBackVolume(face, triangle), GetTriangleFrontVolume(face, triangle)}].push_back(
          triangle);
  // The regions are equal within a group, so the first triangle is asked for the winding numbers
  // of all of them.
  for (const auto& [regions, triangles] : pieces) {
    int back = 0, front = 0;
    if (FAILED(GetTriangleSecondAndTotalWN(face, triangles.front(), 0, back, front))) return E_FAIL;
    // Back 1 and front 0 give -1, back 0 and front 1 give 1. Equal numbers give 1 as well.
    const int orientation = front < back ? -1 : 1;
    const TrianglePosition position = ClassifyWNPair(back, front);
    CollectVolumeIdsBySide(orientation, position, static_cast<int>(regions.first),
                           static_cast<int>(regions.second), inside);
    if (face->IsUntouched()) return builder.AddFaceFromMesh(face, orientation, position == Interior);
    for (const int triangle : triangles) {
      int vertices[3];
      face->mesh->GetTriangle(triangle, vertices);
      builder.AddTriangle(triangle, vertices, orientation);
    }
    // Each group is built before triangles of the next are added, so that pieces bounding
    // different regions do not end in one face.
    if (const HRESULT code = builder.BuildFaces(face, position == Interior); FAILED(code)) return code;
  }
  return S_OK;
}

// The code carries the first failure through: later faces are skipped, and the body begun is
// abandoned instead of ended.
HRESULT BuildResult(QORPolyBody*& result, QORPolyBodyOverlay& overlay, const QORMathTransformation* frame,
                    QORPolyBodyNaryObserver* observer) {
  QORPolyOverlayBodyBuilder builder(overlay, frame, observer, /*removeSmallCells=*/false, nullptr);
  QORSetOfInt operands, inside;
  CollectOperandIds(overlay, operands);
  const int dimension = GetMaxOperandDimension(overlay);
  // Indexed by dimension: a maximum of 3 gives {false, false, false, true}, and one below 2 leaves
  // all four false.
  const bool dimensions[4] = {false, false, dimension == 2, dimension == 3};
  HRESULT code =
      builder.BeginBody(operands, dimensions, /*rebuildOperand=*/false, /*native=*/true, /*solid=*/true);
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay))
    if (SUCCEEDED(code)) code = AddFace(builder, face, inside);
  // Without a single inner region there is no volume to make, which counts as a failure.
  if (SUCCEEDED(code))
    code = inside.IsEmpty() ? E_FAIL : builder.MergeVolumes(QORMapOfIntToInt(), inside, QORSetOfInt());
  return FAILED(code) ? builder.AbandonBody(code) : builder.EndBody(result);
}

}  // namespace

HRESULT QORPolyBodyWithVolumesConvertor::Run(const QORPolyBody& body,
                                             const QORMathTransformation* transformation,
                                             QORPolyBody*& result, QORPolyBodyNaryObserver* observer) const {
  // S_FALSE passes the SUCCEEDED test but leaves result as it was, so a caller must tell it from
  // S_OK.
  if (body.GetNbVolumes() > 0 || QORPolyIsSolidBody(body) != S_OK) return S_FALSE;
  const auto options = std::make_shared<QORPolyBodyOverlayOptions>();
  options->SetSoftwareConfiguration(_configuration.get());
  options->SetKeepAllInnerSurfaces(true);
  // The operand record wants a mutable pointer, hence the cast. The body is operand 0 under tag 0.
  const QORPolyBodyOperandInfo operand{const_cast<QORPolyBody*>(&body), transformation, 0};
  std::shared_ptr<QORPolyBodyOverlay> overlay;
  const QORMathTransformation* frame = nullptr;
  if (const HRESULT code = ComputeOverlayRange(options, {&operand, 1}, overlay, frame, nullptr); FAILED(code))
    return code;
  InitializeMultiplicities(*overlay, /*volumesOnly=*/false);
  // The result has the faces of the solid, which would look into its volumes.
  if (overlay->GetOperand(0)->flags & QORPolyOverlayOperand::InsideOut) return E_FAIL;
  QORPolyOverlayWNPropagator propagator(*overlay, nullptr);
  propagator.FlagVolumes = true;
  if (FAILED(propagator.Run())) return E_FAIL;
  return BuildResult(result, *overlay, frame, observer);
}

// The code of the other overload is dropped. As result starts null, the pointer is empty when that
// overload returns S_FALSE.
zul::SharedPtr<QORPolyBody> QORPolyBodyWithVolumesConvertor::Run(const QORPolyBody& body,
                                                                 const QORMathTransformation* transformation,
                                                                 QORPolyBodyNaryObserver* observer) const {
  QORPolyBody* result = nullptr;
  Run(body, transformation, result, observer);
  return zul::SharedPtr<QORPolyBody>::Attach(result);
}
