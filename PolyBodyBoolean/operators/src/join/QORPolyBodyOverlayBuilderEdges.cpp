/*
 * Overlays two bodies by sewing their free border edges. The edges go into one tree, the stitcher
 * makes contacts between those that it finds close together there, and the faces are then
 * triangulated anew around the contacts. The overlay stays in the builder, where RunPairwise picks
 * it up to make a body, along with the face orientations if it asked for them.
 */
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayFaceTrees.h"
#include "PolyOverlayStageRuns.h"
#include "QORBVHTree.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayBuilder.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayEdgeStitcher.h"
#include "QORPolyOverlayTip.h"

using namespace PolyOverlay;
namespace Debug = Poly::Overlay::Debug;

HRESULT QORPolyBodyOverlayBuilder::RunOverlayingEdgeEdge(const QORPolyBody& first,
                                                         const QORMathTransformation* firstTransformation,
                                                         int firstTag, const QORPolyBody& second,
                                                         const QORMathTransformation* secondTransformation,
                                                         int secondTag, QORMapOfPtrToInt* orientations) {
  Reset();
  HRESULT code = CreateOverlay(first, firstTransformation, firstTag, second, secondTransformation, secondTag);
  if (FAILED(code)) return code;

  if (_debug) _debug->BeginStage(Debug::eOverlay, Debug::eBVH);
  const zul::SharedPtr<QORBVHTree> tree =
      BuildOperandBVHTree(*_overlay, 1, CellVolumeKind::OrientedBox, 0, 0, IsFreeBorderEdge, AllOperands);
  if (_debug) _debug->EndStage(Debug::eOverlay, Debug::eBVH, _overlay.get(), tree ? S_OK : E_FAIL);
  if (!tree) return _result = E_FAIL;

  QORPolyOverlayEdgeStitcher stitcher(*_options);
  // Has to precede the stitching, while RelateFaces below needs the finished contacts. Without a
  // map to fill, both are left out.
  if (orientations) stitcher.BuildFaceGraph(*_overlay);
  // Gives the tips of one cluster a common position, so that the triangulation sees sewn corners
  // at one place although their coordinates may differ within the tolerance.
  const QORPolyOverlayTriangulatorN::TipPosition position = [](const QORPolyOverlayTip& tip) {
    return GetClusterReferencePosition(const_cast<QORPolyOverlayTip*>(&tip));
  };
  code = stitcher.StitchEdgesInTree(*_overlay, *tree, _debug);
  if (SUCCEEDED(code)) code = Triangulate(*_overlay, &position, _debug);
  if (SUCCEEDED(code)) code = PostProcessContacts(*_overlay, nullptr, _debug);
  // An edge that is too short to be stitched by itself has got its ends from its neighbours.
  if (SUCCEEDED(code)) code = CompleteTipContacts(*_overlay, AddImplicitSegmentsAndPatches);
  if (SUCCEEDED(code) && orientations) {
    stitcher.RelateFaces(*_overlay);
    code = stitcher.GetFaceOrientations(*orientations);
  }
  return _result = code;
}
