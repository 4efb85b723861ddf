/*
 * Builds an overlay from a list of operands and gives their faces a first jump. The placement of
 * the first operand serves as common frame: the others are placed relative to it, one box is taken
 * over all of them, and that box sizes the arithmetic before the overlay is created and filled.
 * The jumps come in a separate step, on an overlay that already has its operands. They are set by
 * face, then corrected for shells that are inside out, and only then are duplicate triangles
 * removed.
 */
#include "PolyOverlayCreation.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "PolyOverlayCleanUps.h"
#include "PolyOverlayRelativeTransformation.h"
#include "PolyOverlayShellTurning.h"
#include "QORAssert.h"
#include "QORMathConstants.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBoxf.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyFaceIteratorImpl.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

// One NaN or infinity among the twelve coefficients is enough to fail. An inverse that was left
// unwritten is caught here too, since ComputeRelativeTransformation fills it with NaN beforehand.
bool IsFinite(const QORMathTransformation& transformation) {
  double coefficients[12];
  transformation.GetCoefficients(coefficients);
  return std::ranges::all_of(coefficients, [](double value) { return std::isfinite(value); });
}

/// Beyond that, areas and volumes no longer fit into numbers.
bool IsWithinReach(const QORMathPoint& point) {
  // A NaN coordinate fails as well, because each comparison with it is false.
  return std::abs(point.x) <= QORMathInfinite && std::abs(point.y) <= QORMathInfinite &&
         std::abs(point.z) <= QORMathInfinite;
}

/// Tells the arithmetic how large coordinates get, and puts the box on its grid.
void FitArithmetic(QORPolyExactArithmetic& arithmetic, const QORPolyBodyOverlayOptions& options,
                   QORMathBox& box) {
  // The range of the options counts for gridded arithmetic only. With a range of 100 and a box
  // from -250 to 40 the largest coordinate is 250; with a box from -20 to 40 it stays 100.
  double largest = options.DoGriddedArithmetic() ? options.GetArithmeticRange() : 0;
  // Without any extent the arithmetic keeps the limit it came with, even if the options give a
  // range.
  if (box.IsEmpty()) return;
  QORMathPoint low = box.GetLow(), high = box.GetHigh();
  for (int axis = 0; axis < 3; ++axis)
    largest = std::max({largest, std::abs(low[axis]), std::abs(high[axis])});
  arithmetic.SetMaxCoord(QORPolyBoxf::RoundUp(largest));
  arithmetic.Normalize(low);
  arithmetic.Normalize(high);
  box = QORMathBox(low, high);
}

/// The jump of a face for its own operand, or nothing when it is to stay as it is.
std::optional<int> GetMultiplicity(const QORPolyFace& face, bool volumesOnly) {
  // In a body without volumes the orientation of the face decides, unless only volumes count.
  if (face.GetBody()->GetNbVolumes() == 0) return volumesOnly ? 0 : face.GetRelativeOrientation();
  const std::span<const QORPolyFace::VolumeUse> uses = face.GetVolumeUses();
  if (uses.empty()) return volumesOnly ? 0 : 1;
  if (uses.back().qualifier == Poly::BothSidesOrbit) return 0;
  // With more than two uses, or the same volume twice, one number per face is not derived here.
  // The empty result makes InitializeJumps leave the jump untouched, which is not the same as
  // setting it to 0.
  if (uses.size() > 2 || (uses.size() == 2 && uses[0].volume == uses[1].volume)) return std::nullopt;
  return QORPolyFaceIteratorImpl::GetBodyUse(face).orientation;
}

}  // namespace

// Returns S_FALSE for an empty list and leaves `overlay` and `frame` alone. Otherwise `frame`
// points to the first operand's own transformation, or is null if it has none, so the caller must
// keep that object alive. It is set even when a later check returns E_FAIL.
HRESULT ComputeOverlayRange(std::shared_ptr<QORPolyBodyOverlayOptions> options,
                            std::span<const QORPolyBodyOperandInfo> operands,
                            std::shared_ptr<QORPolyExactArithmetic> arithmetic,
                            std::shared_ptr<QORPolyBodyOverlay>& overlay, const QORMathTransformation*& frame,
                            QORPolyOverlayDebug* debug) {
  if (operands.empty()) return S_FALSE;
  frame = operands.front().transformation;
  if (!options || !arithmetic || (frame && !IsFinite(*frame))) return E_FAIL;
  // The comparison is negated so that a NaN tolerance is refused along with one that is too large.
  if (options->DoTolerant() && (arithmetic->GetMode() == QORPolyExactArithmetic::IntegerGrid ||
                                !(std::abs(options->GetOverlayingTolerance()) <= QORMathInfinite)))
    return E_FAIL;

  std::vector<QORPolyBodyOperandInfo> placed(operands.begin(), operands.end());
  // Sized in full before the loop, because `placed` keeps pointers to these elements and a growing
  // vector would move them.
  std::vector<QORMathTransformation> placements(placed.size());
  QORSetOfInt tags;
  QORMathBox box;
  for (std::size_t i = 0; i < placed.size(); ++i) {
    QORPolyBodyOperandInfo& operand = placed[i];
    // If both transformations are equal, nothing is written and the placement stays the identity.
    // If the frame moves by 10 along x and the operand by 15, the placement moves by 5.
    ComputeRelativeTransformation(frame, operand.transformation, placements[i]);
    // Tags must differ between operands: inserting one a second time does not give S_OK.
    if (!operand.body || !IsFinite(placements[i]) || tags.Insert(operand.tag) != S_OK) return E_FAIL;
    // Only the exact identity is left out: for a small body even a tiny move is a large one.
    operand.transformation = placements[i] == QORMathTransformation() ? nullptr : &placements[i];
    QORPolyGetBoundingBox(*operand.body, operand.transformation, box);
  }
  if (!box.IsEmpty() && !(IsWithinReach(box.GetLow()) && IsWithinReach(box.GetHigh()))) return E_FAIL;
  FitArithmetic(*arithmetic, *options, box);

  // The box is on the grid by now. Options and arithmetic are moved away here, so neither
  // parameter can be used further down.
  overlay = std::make_shared<QORPolyBodyOverlay>(std::move(options), box, std::move(arithmetic));
  if (debug) {
    debug->BeginOverlay(*overlay);
    for (const QORPolyBodyOperandInfo& operand : placed)
      debug->CaptureOperand(*operand.body, operand.transformation);
  }
  return overlay->AddOperands(placed);
}

HRESULT ComputeOverlayRange(std::shared_ptr<QORPolyBodyOverlayOptions> options,
                            std::span<const QORPolyBodyOperandInfo> operands,
                            std::shared_ptr<QORPolyBodyOverlay>& overlay, const QORMathTransformation*& frame,
                            QORPolyOverlayDebug* debug) {
  // Null options pass through as floating arithmetic, and the call below then answers with E_FAIL.
  // The mode has to be read before `options` is moved from.
  const bool isGridded = options && options->DoGriddedArithmetic();
  auto arithmetic = std::make_shared<QORPolyExactArithmetic>(isGridded ? QORPolyExactArithmetic::IntegerGrid
                                                                       : QORPolyExactArithmetic::Floating);
  return ComputeOverlayRange(std::move(options), operands, std::move(arithmetic), overlay, frame, debug);
}

// `volumesOnly` does not apply to operands of solids. `searchesAll` skips the quick look and runs
// the full search on each operand, whatever its dimensions.
void InitializeJumps(QORPolyBodyOverlay& overlay, bool volumesOnly, bool searchesAll) {
  for (const QORPolyOverlayOperand* const operand : overlay.GetOperands())
    for (QORPolyOverlayFace* const face : operand->faces)
      if (const std::optional<int> multiplicity = GetMultiplicity(
              *face->GetPolyFace(), volumesOnly && operand->dimensions != QORPolyOverlayOperand::Solids))
        face->jump[operand->index] = *multiplicity;
  // This needs a pass of its own after the jumps are set: the search leaves out triangles whose
  // jump is 0, and takes the orientation of the others from its sign.
  for (QORPolyOverlayOperand* const operand : overlay.GetOperands())
    if (searchesAll ||
        (operand->dimensions == QORPolyOverlayOperand::Solids && MayHaveShellInsideOut(*operand)))
      TurnShellsOutwards(*operand);
}

void InitializeMultiplicities(QORPolyBodyOverlay& overlay, bool volumesOnly) {
  InitializeJumps(overlay, volumesOnly, /*searchesAll=*/false);
  // Each of many equal triangles would be cut along all others.
  for (const QORPolyOverlayOperand* const operand : overlay.GetOperands())
    for (QORPolyOverlayFace* const face : operand->faces) {
      // Only the assertion reads the code, hence `maybe_unused` for builds in which it expands to
      // nothing.
      [[maybe_unused]] const HRESULT code = RemoveDuplicateTriangles(face);
      QOR_ASSERT(SUCCEEDED(code));
    }
}

}  // namespace PolyOverlay
